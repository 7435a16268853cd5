/*
 * Keeps the service and this computer in step on how far a reader has come in a club's book.
 * Fetching a club's page leaves a small context in the account's memory, and later calls read or
 * change that context under a lock rather than ask again. Local progress is put together from the
 * copies in the cache and the sections marked by hand, then merged with what the service has.
 * Progress is sent on only where the club shares it, and places less than a minute old are held
 * back from what is sent.
 */
#include "core/features/clubs/context.h"

#include <algorithm>

#include "core/api_client/addresses.h"
#include "core/api_client/clubs.h"
#include "core/base/log.h"
#include "core/features/invalid.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/model/reading/board.h"
#include "core/sync/locator.h"

namespace features {
namespace {

using core::Id;
using model::ClubProgressValue;
using service::ClubContext;

constexpr std::string_view log_target = "qvl_core::clubs";

ClubContext context_of(const model::ClubPage& page) {
  // Progress the service doesn't have stays empty here, and isn't turned into a zero.
  return {page.club, page.pick, page.my_progress ? std::optional(progress_value(*page.my_progress)) : std::nullopt};
}

api_client::Tagged<model::ClubPage> fetch_club(const Asking& service, const Id& club) {
  auto page = service.context.service_for(*service.account)
                  .ask<model::ClubPage>(Errors::club, {.address = club_path(club)}, service.stop);
  // Every fetch replaces the stored context. It is the one place that adds one, as change_context
  // passes over a club it doesn't find.
  service.account->clubs->memory.lock()->contexts[club] = context_of(page.value);
  return page;
}

template <class F>
void change_context(service::Account& account, const Id& club, const F& change) {
  // The lock is held while the change runs, so a change must not take the memory's lock again, as
  // fetch_club and forget_club do.
  auto memory = account.clubs->memory.lock();
  if (const auto found = memory->contexts.find(club); found != memory->contexts.end()) change(found->second);
}

void share(const Asking& service, const Id& club, const Id& pick, const ClubProgressValue& progress) {
  // Sent first: if this throws, the context keeps its old progress.
  service.worded(Errors::social).send(api_client::club_pick_progress(club, pick, progress));
  change_context(*service.account, club, [&](ClubContext& context) {
    // The context holds progress for the current pick alone, so news of an earlier pick from
    // share_earlier, or of a pick that has since changed, leaves it as it is.
    if (context.pick && context.pick->id == pick) context.my_progress = progress;
  });
}

// The club keeps the furthest that it is told, and opens its discussions by it. So it hears nothing of a place where
// the reader has been for less than a minute, as for a look at a later chapter.
std::uint64_t settled_by(const Asking& service) { return service.context.clock.unix_ms() - 60'000; }

bool share_if_ahead(const Asking& service, const model::ClubPage& page) {
  if (!page.pick || !shares_progress(page.club)) return false;
  const auto local = club_local_progress(*service.account, *page.pick, settled_by(service));
  if (!local) return false;
  const auto news = progress_to_share(context_of(page).my_progress, local->progress);
  if (news) share(service, page.club.id, page.pick->id, *news);
  return news.has_value();
}

// A club goes on to its next book before all have finished the last one, or told it so. Their threads open then, too.
bool share_earlier(const Asking& service, const model::ClubPage& page) {
  const auto is_hidden = [&](const model::ClubThread& thread) {
    // Still locked and of another pick than the current one. With no current pick, a locked thread
    // of whichever pick counts.
    return !thread.unlocked && thread.pick_id && (!page.pick || thread.pick_id != page.pick->id);
  };
  // Looked at first, to spare asking the service for the picks when there is nothing to open.
  if (!shares_progress(page.club) || std::ranges::none_of(page.threads, is_hidden)) return false;
  bool has_shared = false;
  for (const model::ClubPick& pick : club_picks(service, page.club.id)) {
    const auto local = club_local_progress(*service.account, pick, settled_by(service));
    const auto opens = [&](const model::ClubThread& thread) {
      return is_hidden(thread) && thread.pick_id == pick.id &&
             thread_unlocked(thread.kind, thread.section_position, schedule_of(pick), local->progress);
    };
    // The test for missing progress has to come first, since opens reads through local.
    if (!local || std::ranges::none_of(page.threads, opens)) continue;
    share(service, page.club.id, pick.id, local->progress);
    has_shared = true;
  }
  return has_shared;
}

// No further than where the reader stood by then.
void settle(const service::Account& account, const Id& copy, model::ReadingProgress& place, std::uint64_t by) {
  // With the clock at 100,000 ms the limit is 40,000: a place from 30,000 stays as it is, one from
  // 70,000 is checked against the events below.
  if (!core::sync::is_reader_progress(place) || core::parse_time(place.updated_at) <= by) return;
  const std::vector<model::ReadingEvent> events = account.cache->reading_events(copy);
  // Takes the first match, so the order in which the cache gives the events decides which one
  // counts.
  const auto stood = std::ranges::find_if(
      events, [by](const auto& event) { return event.percent && core::parse_time(event.at) <= by; });
  // A place of 80 percent that stood at 30 by the limit becomes 30, and 0 if no event is that old.
  // A reader who went back from 30 to 20 stays at 20.
  place.percent = std::min(place.percent, stood == events.end() ? 0 : *stood->percent);
}

// Who reads a book again with the others says so by its status.
ClubProgressValue progress_of(const model::BookReading& reading) {
  ClubProgressValue read{.finished = reading.status == model::Shelf::read};
  // A place from reading the book again is left out, or it would pass for how far the first
  // reading came. The clamp keeps the cast in range, and the cast drops fractions: 99.9 gives 99.
  if (reading.progress && !model::is_read_again(reading, *reading.progress))
    read.percent = static_cast<std::uint8_t>(std::clamp(reading.progress->percent, 0.0, 100.0));
  return read;
}

// A copy or a file that cannot be read takes nothing from what the others say.
template <class F>
void if_readable(const F& read) try {
  // Whatever was set before a failure stays set, so callers go on with what they had. Only
  // core::Failure is caught; other exceptions pass through.
  read();
} catch (const core::Failure& error) {
  core::log(core::Level::warn, log_target, "couldn't read how far the reader has come", {{"error", error}});
}

// The service's and this computer's.
ClubProgressValue progress_in(service::Account& account, const ClubContext& context,
                              std::optional<std::uint64_t> by = {}) {
  const auto local = context.pick ? club_local_progress(account, *context.pick, by) : std::nullopt;
  return further(context.my_progress.value_or(ClubProgressValue()), local ? local->progress : ClubProgressValue());
}

// Copied out under the lock, which ends with this statement, so that callers can build their rows
// without holding it.
std::set<Id> revealed(service::Account& account) { return account.clubs->memory.lock()->revealed; }

}  // namespace

std::string club_path(const Id& club, const std::string& suffix) {
  return api_client::club_address(valid("club_id", club), suffix);
}

std::vector<model::ClubPick> club_picks(const Asking& service, const Id& club) {
  return service.get<model::Page<model::ClubPick>>(club_path(club, "/picks")).items;
}

ClubContext club_context(const Asking& service, const Id& club) {
  std::optional<ClubContext> known;
  change_context(*service.account, club, [&](const ClubContext& context) { known = context; });
  // The lock is already released here, which fetch_club needs, as it takes the lock itself.
  return known ? *std::move(known) : context_of(fetch_club(service, club).value);
}

void forget_club(service::Account& account, const Id& club) { account.clubs->memory.lock()->contexts.erase(club); }

void forget_changed_clubs(service::Account& account, const model::LiveEvent& event) {
  using enum model::ClubChange;
  if (const auto* const news = std::get_if<model::ClubUpdated>(&event)) {
    // Other kinds of change leave the context in place. A forgotten one is fetched again by the
    // next club_context.
    if (news->what == club || news->what == members || news->what == pick) forget_club(account, news->club_id);
  } else if (std::holds_alternative<model::LiveReset>(event)) {
    account.clubs->memory.lock()->contexts.clear();
  }
}

// Merges all copies of the pick's work, then the section marked by hand. With a limit in by, each
// copy counts only as far as it stood then; without one, the newest place counts.
std::optional<model::LocalClubProgress> club_local_progress(service::Account& account, const model::ClubPick& pick,
                                                            std::optional<std::uint64_t> by) {
  model::LocalClubProgress local;
  std::optional<std::uint8_t> farthest;  // in a copy that is being read
  if_readable([&] {
    for (const model::BookSummary& copy : account.cache->books_with({.works = {pick.work.id}})) {
      // The first copy stands in until one that is being read is found, so a finished book still
      // has a copy to open.
      if (!local.book) local.book = copy.id;
      // Guarded one by one, so that a copy that fails doesn't end the loop for the rest.
      if_readable([&] {
        model::BookReading reading = book_reading(account, copy.id);
        if (by && reading.progress) settle(account, copy.id, *reading.progress, *by);
        const ClubProgressValue read = progress_of(reading);
        // An empty farthest is less than every number, so even a copy at 0 percent is taken. Of a
        // finished copy and two at 20 and 45 percent, the last is chosen; on a tie the earlier one
        // stays.
        if (!read.finished && read.percent > farthest) local.book = copy.id, farthest = read.percent;
        local.progress = further(local.progress, read);
      });
    }
    if (!local.book) local.progress = progress_of(standing(account, pick.work.id).reading);  // read on paper
  });
  // Guarded apart from the copies, so the marks count even when the cache can't be read.
  if_readable([&] {
    const model::ClubMarks marks = account.clubs->files.lock()->marks();
    if (marks.contains(pick.id))
      local.progress.through_section =
          static_cast<std::uint32_t>(std::min<std::uint64_t>(marks.at(pick.id), UINT32_MAX));
  });
  return local.book || local.progress != ClubProgressValue() ? std::optional(local) : std::nullopt;
}

std::vector<model::ClubThreadRow> thread_rows(service::Account& account, const ClubContext& context,
                                              const std::vector<model::ClubThread>& threads) {
  return model::thread_rows(threads, context.pick, progress_in(account, context), revealed(account));
}

model::ClubPageData club_page(const Asking& service, const Id& club, const std::string& today,
                              const model::Handle& me) {
  const core::Day day = valid(model::check_day(today, "today"));
  const auto [page, etag] = fetch_club(service, club);
  // Asked without a limit, so readers see their own newest place at once, though share_if_ahead
  // sends only the settled one.
  const auto local = page.pick ? club_local_progress(*service.account, *page.pick) : std::nullopt;
  try {
    share_if_ahead(service, page);
  } catch (const core::Failure& error) {
    core::log(core::Level::debug, log_target, "club progress not shared now", {{"error", error}});
  }
  auto data = page_data(page, local, revealed(*service.account), day, me, service.context.clock.unix_ms());
  data.etag = etag;
  if (data.pick && !data.pick->local_book_id)
    if_readable([&] {
      // Copies already tied to a work are passed over.
      for (const model::BookSummary& copy : service.account->cache->books_suggested(data.pick->work.id))
        if (!copy.work_id) data.pick->possible_copy = copy.id;
    });
  return data;
}

bool sync_club_progress(const Asking& service, const Id& club) {
  const model::ClubPage page = fetch_club(service, club).value;
  const bool is_ahead = share_if_ahead(service, page);
  // share_earlier stands first because a true is_ahead on the left would skip it.
  return share_earlier(service, page) || is_ahead;
}

ClubProgressValue mark_section_read(const Asking& service, const Id& club, const Id& pick, std::uint32_t position) {
  valid("pick_id", pick);
  const ClubContext context = club_context(service, club);
  const bool is_current = context.pick && context.pick->id == pick;
  // Positions count from 0, so a schedule of 5 sections takes 0 to 4. For an earlier pick the
  // schedule isn't at hand, and the position goes unchecked.
  if (is_current && position >= context.pick->sections.size())
    throw invalid("position", "That section isn't in the schedule.");

  ClubProgressValue progress;
  {
    // The lock ends with this block, before progress_in takes it again by way of
    // club_local_progress.
    auto files = service.account->clubs->files.lock();
    model::ClubMarks marks = files->marks();
    // A mark never goes back: 5 stored and 3 given stays 5, and a pick without a mark starts from
    // 0 and becomes 3.
    marks[pick] = std::clamp<std::uint64_t>(marks[pick], position, UINT32_MAX);
    files->write(marks);
    progress.through_section = static_cast<std::uint32_t>(marks[pick]);
  }
  // The context's progress belongs to the current pick, so for an earlier one only the section is
  // told.
  if (is_current) progress = further(progress, progress_in(*service.account, context, settled_by(service)));
  if (!shares_progress(context.club)) return progress;
  try {
    share(service, club, pick, progress);
  } catch (const core::Failure& failure) {  // the mark stands, and the club hears of it with its next page
    // The caller hears of a refusal, but the mark is already written and stays.
    if (is_refusal(failure)) throw;
  }
  return progress;
}

model::MyClubMembership update_membership(const Asking& service, const Id& club,
                                          const model::UpdateMyClubMembership& wish) {
  const auto mine = service.write<model::MyClubMembership>("PATCH", club_path(club, "/membership"), wish);
  change_context(*service.account, club, [&](ClubContext& context) {
    context.club.me = mine;
    if (!mine.share_progress) context.my_progress.reset();
  });
  try {
    // The wish has to ask for sharing and the answer confirm it. A failure here is only logged,
    // since the membership itself has already changed.
    if (wish.share_progress == true && mine.share_progress) sync_club_progress(service, club);
  } catch (const core::Failure& error) {
    core::log(core::Level::debug, log_target, "couldn't share club progress yet", {{"error", error}});
  }
  return mine;
}

}  // namespace features
