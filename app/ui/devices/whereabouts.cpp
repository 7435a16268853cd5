/*
 * Answers views from a cache while they are drawn and asks the device client for what is out of
 * date. Each entry remembers the version at which it was last asked for; changed() raises the
 * version, so the next read asks again and still returns the old answer. An answer raises
 * answers_, which the reading views follow, and they draw again. Presence is asked for in batches,
 * one at a time, plans each by their own job.
 */
#include "app/ui/devices/whereabouts.h"

#include <algorithm>

namespace app {

// Erasing must come before the new version: at version 3, a book last asked at 2 wasn't read since
// the last change and goes, while one asked at 3 stays with its old copies. After the increment no
// entry would match and all would go.
void Whereabouts::changed() {
  std::erase_if(presence_, [this](const auto& book) { return book.second.asked != version_.peek(); });  // out of sight
  version_ = version_.peek() + 1;
}

const std::vector<model::BookDevicePresence>& Whereabouts::presence(const core::Id& book) {
  static_cast<void>(*answers_);
  Presence& known = presence_[book];
  // Marks the book as asked at this version and compares the version it had before. A new entry
  // has -1 and so is always asked for; a second read at the same version returns here.
  if (std::exchange(known.asked, version_) == *version_) return known.copies;
  wanted_.insert(book);
  // In the next turn, when all rows in sight have been drawn.
  if (!std::exchange(is_asking_, true))
    job_.run(core::Call<void>(core::Result<void>()), [this](const auto&) { askPresence(); });
  return known.copies;
}

// Takes the wanted books as one batch and calls itself after the answer, for books that were
// wanted meanwhile. is_asking_ falls only when none are left, so presence() doesn't start a second
// round beside a running one.
void Whereabouts::askPresence() {
  is_asking_ = !wanted_.empty();
  if (!is_asking_) return;
  const std::vector<core::Id> books(wanted_.begin(), wanted_.end());
  wanted_.clear();
  job_.run(client_.presence(books), [this, books](const core::Result<std::vector<model::BookDevicePresence>>& copies) {
    for (const core::Id& book : books) presence_[book].copies.clear();
    if (copies)
      for (const model::BookDevicePresence& copy : *copies) presence_[copy.book_id].copies.push_back(copy);
    answered();
    askPresence();
  });
}

const model::DeviceSendPlan* Whereabouts::plan(const std::vector<core::Id>& books, const std::string& device) {
  constexpr std::size_t kept = 16;  // more than a window shows at once: toolbar, inspector and menu, for each reader
  static_cast<void>(*answers_);
  const auto found =
      std::ranges::find_if(plans_, [&](const Plan& plan) { return plan.device == device && plan.books == books; });
  // A hit moves to the front, so the plan dropped at the back is the one unread for longest.
  // Splicing keeps the list node in place, and the reference that the job's callback holds stays
  // good while the entry is in the list.
  found == plans_.end() ? void(plans_.emplace_front(books, device)) : plans_.splice(plans_.begin(), plans_, found);
  if (plans_.size() > kept) plans_.pop_back();
  Plan& plan = plans_.front();
  if (std::exchange(plan.asked, version_) != *version_) {
    plan.job.cancel();
    plan.job.run(client_.sendPlan(device, books), [this, &plan](core::Result<model::DeviceSendPlan> answer) {
      // A failure or an equal answer leaves the old plan and doesn't wake the views.
      if (!answer || plan.answer == *answer) return;
      plan.answer = *std::move(answer);
      answered();
    });
  }
  return plan.answer ? &*plan.answer : nullptr;
}

}  // namespace app
