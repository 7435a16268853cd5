/*
 * Keeps for each key the value the reader wants while the service has yet to confirm it, so that
 * it can be shown at once. A wish moves from `held` to `next` to `sent`: release lets it go, send
 * runs one request per key at a time, and answered records the value or reports the failure.
 * sendAll releases what is held and waits until running_ is back at zero.
 */
#include "app/wishes.h"

#include <algorithm>

namespace app {

static std::string toastOf(const std::string& key) { return "wish-" + key; }

const std::any* Wishes::find(const std::string& key, Moment asked) const {
  version_.get();
  const auto found = entries_.find(key);
  if (found == entries_.end()) return nullptr;
  const Entry& entry = found->second;
  // Newest first, so the reader's last choice hides those before it.
  for (const std::optional<Wish>* wish : {&entry.held, &entry.next, &entry.sent})
    if (*wish) return &(*wish)->value;
  // Data asked for before the acceptance may lack the value. With accepted_at 5, who asked at 4
  // gets it, and who asked at 5 relies on their own data.
  return entry.accepted_at > asked ? &entry.accepted : nullptr;
}

void Wishes::changed() { version_ = version_.peek() + 1; }

void Wishes::accept(Entry& entry, std::any value) {
  entry.accepted = std::move(value);
  entry.accepted_at = ++now_;
  changed();
}

void Wishes::add(const std::string& key, Wish wish) {
  Entry& entry = entries_[key];
  ++entry.wishes;
  entry.held = std::move(wish);
  release(key);
  changed();
}

void Wishes::addHeld(const std::string& key, Wish wish, std::string message) {
  Entry& entry = entries_[key];
  ++entry.wishes;
  entry.held = std::move(wish);
  changed();
  if (!waiting_.empty()) return release(key);  // the account is about to go
  // Refers to the entry itself, which must therefore stay in place while the undo is offered.
  const auto undo = [this, &entry] {
    entry.held.reset();
    changed();
  };
  toasts_.offerUndo(std::move(message), toastOf(key), undo, [this, key] { release(key); });
}

void Wishes::release(const std::string& key) {
  Entry& entry = entries_[key];
  if (!entry.held) return;
  // The inner exchange runs first: with A in `next` and B in `held`, B moves to `next`, `held` is
  // emptied and A is `replaced`.
  const std::optional<Wish> replaced = std::exchange(entry.next, std::exchange(entry.held, std::nullopt));
  toasts_.withdraw(toastOf(key));
  send(key);
  if (replaced && !replaced->request.tells_failure_) replaced->request.replaced_();
}

void Wishes::send(const std::string& key) {
  Entry& entry = entries_[key];
  // A later wish waits in `next` until the running one is answered.
  if (entry.sent || !entry.next) return;
  entry.sent = std::exchange(entry.next, std::nullopt);
  ++running_;
  entry.sent->request.run_(job_, [this, key](const core::CoreError* error, const Action& tell) {
    answered(key, error);
    tell();
    send(key);
    // Counted down after send, so that a following wish of this key keeps the count above zero and
    // sendAll goes on waiting.
    if (--running_ > 0) return;
    for (const Action& step : std::exchange(waiting_, {})) step();
  });
}

void Wishes::answered(const std::string& key, const core::CoreError* error) {
  Entry& entry = entries_[key];
  const Wish wish = *std::exchange(entry.sent, std::nullopt);
  changed();
  if (!error) {
    accept(entry, wish.value);
    return;
  }
  const Action retry = [this, key, wish, wishes = entry.wishes] {
    // Does nothing if the reader has made another wish for this key since, as the count then
    // differs.
    if (entries_[key].wishes == wishes) add(key, wish);
  };
  if (error->is_profile_required() && profileRequired) {
    profileRequired(wish.request.tells_failure_ ? retry : Action());
  } else if (!error->is_cancelled() && wish.request.tells_failure_ && !entry.next) {  // the reader still wants it
    // While sendAll waits, a failed wish is in no entry any more, so unsent() learns of it from
    // here.
    if (!waiting_.empty()) failed_.push_back(wish.request.what_);
    const bool offers_retry = wish.request.offers_retry_ && !entry.held;
    toasts_.failure(model::optimistic_failure(wish.request.what_, *error), offers_retry ? retry : Action());
  }
}

std::vector<std::string> Wishes::unsent() const {
  std::vector<std::string> all = failed_;
  for (const auto& [key, entry] : entries_)
    if (const auto& wish = entry.held ? entry.held : entry.next ? entry.next : entry.sent)
      all.push_back(wish->request.what_);
  std::ranges::sort(all);  // two posts may wait for the same
  all.erase(std::ranges::unique(all).begin(), all.end());
  return all;
}

void Wishes::sendAll(Action answered) {
  failed_.clear();
  for (const auto& [key, entry] : entries_) release(key);
  // With nothing under way no answer would ever come to run the step, so it runs now.
  if (running_ == 0) return answered();
  waiting_.push_back(std::move(answered));
}

}  // namespace app
