/*
 * Sums up one year of reading: what was finished in it, by month, and how that compares with the
 * goal. `reading_year` first goes through the works it is given and takes their sessions out of a
 * map. What is left there belongs to works that are no longer listed, and counts if a title can
 * still be found. The goal is compared last, as the pace depends on the number of reads found.
 */
#include "core/features/reading/year.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/interface/reading.h"
#include "core/sync/layered.h"
#include "core/sync/session.h"
#include "core/sync/settings.h"
#include "core/sync/shelved.h"

namespace features {
namespace {

using core::Id;
using model::EntityState;
using model::GoalPace;
using model::Shelf;

// A goal that is reached counts as met in any year, which also keeps the subtractions below from
// going under zero. Past years can then only be missed, and future ones are on track.
GoalPace pace(std::uint32_t read, std::optional<std::uint32_t> goal, int year, core::Day today) {
  if (!goal) return {};
  if (read >= *goal) return {GoalPace::met};
  using namespace std::chrono;
  const std::chrono::year now = year_month_day(today).year(), asked(year);
  if (now > asked) return {GoalPace::missed, *goal - read};
  if (now < asked) return {GoalPace::on_track};
  // Today counts as a full day, so January 1 is day 1.
  const auto days = (today - core::Day(asked / January / 1)).count() + 1;
  // The division rounds down in the reader's favour. With a goal of 24 on day 100 of 365, 2400 /
  // 365 gives 6: eight reads are ahead by 2, and five are behind by 1.
  const auto expected = static_cast<std::uint32_t>(*goal * days / (asked.is_leap() ? 366 : 365));
  if (read > expected) return {GoalPace::ahead, read - expected};
  if (read < expected) return {GoalPace::behind, expected - read};
  return {GoalPace::on_track};
}

// Of a work without a status or a copy. When its copy was deleted before this read was known there, nobody named it.
std::optional<std::string> title(const service::Account& account, const model::ReadingSession& read) {
  // What the shelved work says of itself comes first; the metadata still stored for the book is
  // the fallback. A book id equal to the work id names no book of its own, so there is nothing to
  // look up.
  if (const auto work = core::sync::read_snapshot(account.cache->shelved_work(read.work_id).value_or(EntityState())))
    return work->title;
  if (!read.book_id || read.book_id == read.work_id) return {};
  const auto copy = core::sync::layered_metadata(account.cache->entity_state(read.book_id->text()));
  return copy ? std::optional(copy->effective.title) : std::nullopt;
}

}  // namespace

model::ReadingYear reading_year(const service::Account& account, int year, core::Day today) {
  return reading_year(account, year, today, reading_works(account));
}

model::ReadingYear reading_year(const service::Account& account, int year, core::Day today,
                                const std::vector<ReadingEntry>& works) {
  std::map<Id, std::vector<model::ReadingSession>> sessions;  // by their works
  for (model::ReadingSession& session : account.cache->all_reading_sessions())
    sessions[session.work_id].push_back(std::move(session));

  const core::sync::IsStored is_stored = [&](const Id& session) { return account.cache->is_session(session); };

  model::ReadingYear result{.year = year};
  const std::string prefix = std::to_string(year) + '-';
  const auto add = [&](model::FinishedBook read) {
    // Cuts the month out of the date: for 2024-03-05 the prefix is "2024-", the two characters
    // after it are "03", and the index is 2. Callers must have checked the prefix.
    ++result.by_month.at(std::stoul(read.finished_on.substr(prefix.size(), 2)) - 1);
    result.finished.push_back(std::move(read));
  };
  for (const ReadingEntry& entry : works) {
    const auto status = entry.reading.status;
    // Adds 1 if the status matches and 0 if not. A work without a status adds to none of the
    // three.
    result.reading_now += status == Shelf::reading;
    result.want_to_read += status == Shelf::want_to_read;
    result.read_all_time += status == Shelf::read;
    // Taking the sessions out of the map keeps the second loop below from counting them again.
    const auto node = sessions.extract(entry.work_id.value_or(entry.id));
    auto others = node ? node.mapped() : std::vector<model::ReadingSession>();
    // Reads told by single copies join the stored sessions before the reads are worked out from
    // both.
    core::sync::add_told(others, entry.told, entry.reading, is_stored);
    for (const model::WorkRead& read : core::sync::reads(std::move(others), entry.reading)) {
      if (read.finished_on && read.finished_on->starts_with(prefix))
        add({entry.id, entry.in_library, entry.title, *read.finished_on});
    }
  }
  for (const auto& [work, reads] : sessions) {
    for (const model::ReadingSession& read : reads) {
      if (!read.finished_on || !read.finished_on->starts_with(prefix)) continue;
      // A read whose title cannot be found is left out, and so does not count towards the goal
      // either.
      if (const auto known = title(account, read)) add({work, false, *known, *read.finished_on});
    }
  }
  // Latest first, and by title within a day. The dates are swapped between the two sides to turn
  // their order round, and compare correctly as text because the year comes first.
  std::ranges::stable_sort(result.finished, [](const model::FinishedBook& a, const model::FinishedBook& b) {
    return std::tie(b.finished_on, a.title) < std::tie(a.finished_on, b.title);
  });
  result.goal = core::sync::reading_goal(account.cache->settings_state(), year);
  result.pace = pace(static_cast<std::uint32_t>(result.finished.size()), result.goal, year, today);
  return result;
}

void set_reading_goal(service::Account& account, int year, std::optional<std::uint32_t> books) {
  auto edit = core::sync::set_reading_goal(year, books);
  // A goal out of range gives no edit, and the failure leaves the stored goal as it was.
  if (!edit) throw invalid("goal", "Choose a goal from 1 to 999 books.");
  account.cache->record({*std::move(edit)});
}

namespace {

using core::Call;
using service::Account;

// Passes calls from the interface on to the functions above, and manual progress to the reading
// feature.
class ReadingYear final : public interface::ReadingYearClient {
 public:
  explicit ReadingYear(const Context& context) : context_(context) {}

  Call<model::ReadingYear> readingYear(int year) override {
    return context_.read([=, &clock = context_.clock](Account& account) {
      // The day is taken when the function runs, in local time, so that the pace changes at the
      // reader's midnight.
      return reading_year(account, year, core::local_day(clock.unix_ms()));
    });
  }
  Call<void> setReadingGoal(int year, std::optional<std::uint32_t> books) override {
    return context_.edit([=](Account& account) { set_reading_goal(account, year, books); });
  }
  Call<void> setManualProgress(Id book, std::uint8_t percent) override {
    return context_.edit(
        [=, &clock = context_.clock](Account& account) { set_manual_progress(account, clock, book, percent); });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::ReadingYearClient> make_reading_year(const Context& context) {
  return std::make_unique<ReadingYear>(context);
}

}  // namespace features
