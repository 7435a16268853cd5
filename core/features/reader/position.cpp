/*
 * Stores where the reader stands in a book and works out where to start when it is opened again. A
 * page position becomes a locator, which save() skips, holds back as pending or passes to write(),
 * and write() records it with whatever else it changes. reader_resume() weighs this computer's own
 * place against those of other sources. Both sides share the session's saved state, which is
 * reached only under its lock.
 */
#include "core/features/reader/position.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/base/log.h"
#include "core/base/time.h"
#include "core/features/reading/auto_status.h"
#include "core/features/reading/reading.h"
#include "core/sync/edits.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"

namespace features {
namespace {

using core::Id;
using model::Locator;
using model::ReadingProgress;
using namespace std::chrono_literals;

// Counted from the last write. After a write at 100 s, a save at 106 s is deferred with 9 s to go,
// while one at 115 s is written.
constexpr core::Clock::Time interval = 15s;

std::string own_source(const service::Account& account) {
  return core::sync::reader_source(account.cache->replica_id());
}

// Who turns pages while the service is out of reach makes newer places than one that is still on its way. Once it is
// here it stands before them, for one look.
void show_late_place(const ReaderSession& session, std::vector<ReadingProgress>& newest_first, std::string_view own) {
  const auto time = [](const ReadingProgress& place) { return core::parse_time(place.updated_at).value_or(0); };
  auto saved = session.saved.lock();
  const bool is_first = !saved->looked_up_to;
  std::uint64_t& known = is_first ? saved->looked_up_to.emplace(0) : *saved->looked_up_to;
  if (is_first && !newest_first.empty()) known = time(newest_first.front());
  const auto other = std::ranges::find_if(newest_first, [&](const auto& place) { return place.source != own; });
  if (other == newest_first.end() || time(*other) <= known) return;
  known = time(*other);
  // Rotating moves just this one place; the others keep their order.
  std::rotate(newest_first.begin(), other, other + 1);
}

// Records the place, perhaps with a reading event and a change of status, as one set of edits. The
// edit for the place goes in first, so a Failure while working out the rest costs only what hadn't
// been added yet.
model::PositionWritten write(service::Account& account, const core::Clock& clock, const ReaderSession& session,
                             const Locator& place) {
  const Id& book = session.book.id;
  const std::string source = own_source(account);
  const auto after = [&](const std::optional<ReadingProgress>& newest) {
    return core::sync::reader_progress(place, source, core::sync::time_of_place(clock.unix_ms(), newest));
  };
  const ReadingProgress progress = after(book_reading(account, book).progress);
  core::sync::Edits edits{core::sync::set_progress(book, progress)};
  AutoStatus status;
  try {
    if (core::sync::is_worth_logging(progress, account.cache->reading_events(book)))
      edits.push_back(core::sync::create("reading_event", Id::at(clock.unix_ms()).text(),
                                         core::sync::progress_event(book, progress)));
    status = auto_status(account, clock, book, session.book.title, after({}),
                         session.device_name.empty() ? "Quarrendel's reader" : session.device_name);
    std::ranges::copy(status.edits, std::back_inserter(edits));
  } catch (const core::Failure& failure) {  // the place matters more
    core::log(core::Level::warn, "qvl_core", "couldn't tell what a reading position changes", {{"error", failure}});
  }
  // Outside the try block, so a failure to record reaches save(), which then leaves the place
  // pending. tell() follows only once the edits are recorded.
  account.cache->record(std::move(edits));
  tell(account, status);
  return {status.change ? std::optional(status.change->shown) : std::nullopt, status.prompt};
}

model::SaveOutcome save(service::Account& account, const core::Clock& clock, const ReaderSession& session,
                        const Locator& place, bool force) {
  const core::Clock::Time now = clock.now();
  {
    auto saved = session.saved.lock();
    // Back at the stored place there is nothing left to write. Dropping the pending one matters:
    // after A was written and B held back, a return to A must not let a later flush store B.
    if (saved->written == place) {
      saved->pending.reset();
      return model::PositionUnchanged();
    }
    // Set before the write, so that a place whose write throws is still there for the next flush.
    saved->pending = place;
    if (!force && saved->written_at && now - *saved->written_at < interval)
      return model::PositionDeferred{*saved->written_at + interval - now};
  }
  // The lock isn't held during the write. Clearing pending afterwards relies on saves not
  // overlapping, or a newer place could be lost.
  model::PositionWritten written = write(account, clock, session, place);
  auto saved = session.saved.lock();
  saved->written = place;
  saved->written_at = now;
  saved->pending.reset();
  return written;
}

}  // namespace

model::SaveOutcome save_reader_position(service::Account& account, const core::Clock& clock,
                                        const ReaderSession& session, const model::PagePosition& position, bool force) {
  return save(account, clock, session, session.locator(position), force);
}

model::SaveOutcome flush_reader_position(service::Account& account, const core::Clock& clock,
                                         const ReaderSession& session) {
  // Copies the place and lets go of the lock at the end of the line, before save() takes it again.
  const auto pending = session.saved.lock()->pending;
  return pending ? save(account, clock, session, *pending, true) : model::PositionUnchanged();
}

// Gives one of four plans: the own place alone is ResumeHere, neither is ResumeAtStart, both are a
// ResumeOffer, and only one from elsewhere is ResumeJumped.
model::ResumePlan reader_resume(const service::Account& account, const ReaderSession& session,
                                std::optional<std::uint32_t> pages) {
  const auto position = [&](const Locator& place) { return session.describe(session.resolve(place, pages)); };
  const std::string own = own_source(account);
  std::vector<ReadingProgress> sources = book_reading(account, session.book.id).sources;
  show_late_place(session, sources, own);
  const auto [here, elsewhere] = core::sync::resume(sources, own);
  std::optional<model::ReaderPosition> at;
  if (here) {
    at = position(*here);
    auto saved = session.saved.lock();
    // Opening at the own place is no move, so saving that same place later is PositionUnchanged.
    // written_at stays empty, so the first real move is written without waiting.
    if (!saved->written) saved->written = at->locator;
  }
  if (!elsewhere) return at ? model::ResumePlan(model::ResumeHere{*at}) : model::ResumeAtStart();

  const model::ReaderPosition to = position(elsewhere->locator);
  const bool is_reader = core::sync::is_reader_progress(elsewhere->progress);
  const std::string device =
      is_reader ? elsewhere->locator.device.value_or("another device") : source_name(account, elsewhere->progress);
  const std::string label = is_reader ? to.label : progress_label(elsewhere->progress);
  if (at) return model::ResumeOffer{*at, to, device, "Continue from " + device + ", " + label};
  return model::ResumeJumped{to, device, "Picked up where you left off on " + device + ": " + label};
}

}  // namespace features
