/*
 * Changes a work's shelf, finish day and rating at the service, then brings the library to say the
 * same. A change is first noted as an owed SentShelf, then sent, then recorded in the library,
 * after which its note is struck out. If the run breaks off or the library can't be written, the
 * note stays, and hear_sent_shelf takes it up in a sync: it asks the service what has arrived and
 * finishes or undoes the rest. Where the two sides differ, where_it_stands puts the library's word
 * before the service's answer.
 */
#include "core/features/social/work_shelf.h"

#include <algorithm>

#include "core/api_client/catalog.h"
#include "core/api_client/reviews.h"
#include "core/api_client/shelves.h"
#include "core/base/log.h"
#include "core/base/time.h"
#include "core/cache/meta.h"
#include "core/features/catalog/work.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/shelved_works.h"
#include "core/features/sync/pass.h"
#include "core/interface/social.h"
#include "core/json/codec.h"
#include "core/model/social/rating.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace features {

// What is on its way to the service, from before it goes out until the library has heard of it too.
struct SentShelf {
  std::string since;  // what the library says of the work later than this stands
  model::Shelf shelf{};
  std::optional<std::string> finished_on;
  std::optional<core::Id> book;
  std::optional<std::int64_t> half_stars;  // rated, and read with that
  // Empty when the work had no rating before; taking back then means deleting the new one.
  std::optional<model::PutRating> former_rating;
  bool is_refused = false;  // as read, so the former rating comes back
};
JSON_DECLARE(SentShelf);
// note_of writes this form and hear_sent_shelf reads it back, so a field left out here is lost
// between the two.
JSON_DOCUMENT(SentShelf, F(since), F(shelf), F(finished_on), F(book), F(half_stars), F(former_rating), F(is_refused))

namespace {

using core::Id;
using model::Shelf;
using model::WorkShelf;
using Day = std::optional<std::string>;

constexpr std::string_view log_target = "qvl_core::rate_read";

// Stops an empty id before a request is made with it.
void check_work(const Id& work) {
  if (!work) throw core::Failure(core::ErrorCategory::not_found, "That book isn't in the catalog.");
}

// No day is allowed and stays none, and `today` isn't even parsed then. Otherwise `today`, which
// comes from the caller and not from the clock, is what the day is checked against.
Day checked_day(const Day& day, const std::string& today) {
  if (!day) return {};
  const auto now = core::parse_day(today);
  if (!now) throw invalid("finished_on", "That isn't a date.");
  const auto checked = model::check_read_on(*day, *now);
  if (!checked) throw invalid("finished_on", std::string(checked.error()));
  return *checked;
}

// Points into `state`, so it must not outlive it. Null when the status was never set.
const model::FieldState* status_of(const model::EntityState& state) {
  const auto status = state.fields.find("reading_status");
  return status == state.fields.end() ? nullptr : &status->second;
}

// The later of the newest stamp known and the clock. If the clock has fallen behind, say 10:00
// against a newest stamp of 10:05, the stamp of 10:05 is taken, so that what the library already
// said doesn't pass for later than the change.
std::string stamp_now(const Asking& service) {
  const std::string newest = service.account->cache->get_meta(cache::meta::newest_stamp).value_or("");
  return std::max(newest, model::Hlc{service.context.clock.unix_ms()}.text());
}

cache::Owed note_of(const Id& work, const SentShelf& sent) {
  return owed(OwedKind::sent_shelf, work.text(), json::encode(sent));
}

// Nothing: all is done. The service may have accepted the change, so a full disk must not fail it; an older note stays.
void note(const Asking& service, const Id& work, const std::optional<SentShelf>& sent) try {
  cache::Cache& cache = *service.account->cache;
  sent ? cache.owe({{note_of(work, *sent)}}) : strike_out(cache, OwedKind::sent_shelf, work.text());
} catch (const core::Failure& error) {
  // Swallowed here, so callers can't tell whether the note was written or struck out.
  core::log(core::Level::warn, log_target, "couldn't note how far a change has come", {{"error", error}});
}

bool is_noted(const Asking& service, const Id& work) {
  return std::ranges::count(all_owed(*service.account->cache, OwedKind::sent_shelf), work.text(), &cache::Owed::about);
}

// Notes first what `send` sends.
template <class Send>
auto send_noted(const Asking& service, const Id& work, const SentShelf& sent, const Send& send) {
  // Not through note(), which swallows failures: if the note can't be written, the exception
  // leaves here and nothing is sent. After a success the note stays, and the caller strikes it out
  // once the library knows.
  service.account->cache->owe({{note_of(work, sent)}});
  try {
    return send();  // noted anew when it fails: a sync may have looked for it before it arrived
  } catch (const core::Failure& failure) {
    // A refusal settles that nothing was changed, so the note goes. After another failure the
    // request may still have arrived, so it stays.
    note(service, work, is_refusal(failure) ? std::nullopt : std::optional(sent));
    throw;
  } catch (const core::Cancelled&) {
    note(service, work, sent);
    throw;
  }
}

// To keep with a work of which the library has no copy. `Service` is an Asking or a SyncPass.
template <class Service>
std::vector<std::string> work_authors(const Service& service, service::Account& account, const Id& work) {
  try {
    if (const auto stored = cached_catalog_work(account, work)) return stored->authors;
    // With a copy in the library the authors aren't needed, which saves a request.
    if (standing(account, work).copy) return {};
    return model::catalog_work(service.template ask<model::Work>(api_client::catalog_work(work)), {}).authors;
  } catch (const std::exception&) { return {}; }  // cancelled too: the library must hear of the change all the same
}

// The audience kept from a status removed earlier goes before the one the caller suggests. It has
// to be read before has_told_status, which forgets it; if the request fails, it is still there for
// the next attempt.
model::ReadingStatus put_status(const Asking& service, const Id& work, model::PutReadingStatus wanted,
                                const std::optional<model::Audience>& audience) {
  wanted.audience = FormerAudience(*service.account->cache, work).get();
  if (!wanted.audience) wanted.audience = audience;
  const model::ReadingStatus status = service.ask(api_client::set_work_shelf(work, wanted));
  has_told_status(*service.account->cache, work);
  return status;
}

template <class Service>
void restore_rating(const Service& service, const Id& work, const std::optional<model::PutRating>& former) {
  if (former)
    service.template ask<model::RatingView>(api_client::set_my_rating(work, *former));
  else
    service.template ask<json::Value>(api_client::delete_my_rating(work));
}

// The service has taken a rating, but not that the work is read. Until the old one is back, that is owed.
void take_back_rating(const Asking& service, const Id& work, SentShelf sent) {
  // Noted before the old rating is sent: if that is interrupted, hear_sent_shelf finds the mark
  // and restores the rating instead of shelving the work as read.
  sent.is_refused = true;
  note(service, work, sent);
  try {
    restore_rating(service, work, sent.former_rating);
    note(service, work, {});
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't restore the rating after a failed status write",
              {{"error", error}});
  }
}

// Tells the library what the service says.
void shelve(service::Account& account, const core::Clock& clock, const model::ReadingStatus& status,
            const std::optional<Id>& book, const std::vector<std::string>& authors) {
  // With a book, that copy gets the day and status.shelf isn't passed on, so a book may come only
  // with a work that is read.
  if (book)
    mark_read_on(account, clock, *book, status.finished_on);
  else
    shelve_work(account, clock, status.work.id, status.shelf, status.finished_on, {status.work.title, authors});
}

// False, without a word: the service has accepted it.
bool shelve_locally(const Asking& service, const model::ReadingStatus& status, const std::optional<Id>& book = {}) {
  // Looked up before the edit starts, because it may have to ask the service. The call for a
  // single copy takes no authors.
  const auto authors = book ? std::vector<std::string>() : work_authors(service, *service.account, status.work.id);
  const auto record = [&clock = service.context.clock, account = service.account, status, book, authors](core::Stop) {
    shelve(*account, clock, status, book, authors);
  };
  try {
    // Waits with an empty stop rather than the caller's: the service has the change already, so a
    // cancel must not keep the library from hearing of it.
    service.context.edits.start(record).wait({});
    return true;
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't shelve the work in the library", {{"error", error}});
    return false;
  }
}

// Asks the library alone, as no answer of the service is passed in. Two missing days count as
// equal: read without a day matches a `day` that is empty.
bool is_last_finish(const service::Account& account, const core::Clock& clock, const Id& work, const Day& day) {
  const auto now = where_it_stands(account, clock, work, {});
  return now && now->shelf == Shelf::read && now->finished_on == day;
}

// Checks the input, fetches the old rating and status, then writes in a worker: the rating first,
// then the status, then the library. The old rating is fetched because it must be put back if the
// service refuses the status.
model::RatedAndRead rate_and_mark_read(const Asking& caller, const Id& work, const std::optional<Id>& book,
                                       std::int64_t half_stars, const Day& read_on, bool keeps_day,
                                       const std::string& today) {
  check_work(work);
  const model::PutRating wanted{valid(model::check_rating(half_stars))};
  const Day day = checked_day(read_on, today);

  const auto rated = caller.beside([=](const Asking& same) { return same.ask_if_there(api_client::my_rating(work)); });
  std::optional<model::ReadingStatus> status = caller.ask_if_there(api_client::my_work_shelf(work));
  const std::optional<model::RatingView> before = rated.wait(caller.stop);
  // The last point at which a cancel leaves the service unchanged.
  core::check(caller.stop);

  // Stamped before anything is sent, so that a status set in the library while the requests run
  // counts as later.
  SentShelf sent{stamp_now(caller), Shelf::read, day, book, wanted.half_stars};
  if (before) sent.former_rating = {before->half_stars, before->audience, before->edition_id};

  // From here on it goes forward, also after a cancel: only the service's refusal takes the rating back.
  auto write = [service = caller, work, wanted, sent, keeps_day, status](const core::Stop& program_ends) mutable {
    // Replaces the caller's stop, so that a cancel by the caller doesn't break off the requests
    // between rating and status.
    service.stop = program_ends;
    const Day& day = sent.finished_on;
    const model::RatingView rating =
        send_noted(service, work, sent, [&] { return service.ask(api_client::set_my_rating(work, wanted)); });
    const auto now = where_it_stands(*service.account, service.context.clock, work, status.transform(work_shelf));
    // Rating an abandoned work doesn't turn it into a read one. The rating stands, and nothing
    // more is owed.
    if (now && now->shelf == Shelf::abandoned) {
      note(service, work, {});
      return model::RatedAndRead{rating.half_stars, *now};
    }

    bool is_settled = true;
    // Skipped when the service already has the work as read on this very day.
    if (!status || status->shelf != Shelf::read || status->finished_on != day) {
      const model::Audience audience = status ? status->audience : rating.audience;
      try {
        status = put_status(service, work, {.shelf = Shelf::read, .finished_on = day}, audience);
      } catch (const core::Failure& failure) {
        if (is_refusal(failure)) {
          take_back_rating(service, work, sent);
          throw;
        }
        // Not refused, merely not known to have arrived. The work is treated as read from here on,
        // with an answer built from the rating's, and the note stays so that a sync can settle it.
        is_settled = false;
        status = {.work = rating.work, .shelf = Shelf::read, .finished_on = day, .audience = audience};
      }
    }
    if (!keeps_day) {  // which the library has from one copy, and another may have been read before
      model::ReadingStatus finish = *status;
      // The library gets the day that was asked for, even if the service's answer names another.
      finish.finished_on = day;
      // shelve_locally stands first because `&&` would skip it when is_settled is already false,
      // and the library would miss the finish.
      is_settled = shelve_locally(service, finish, sent.book) && is_settled;
    } else if (!is_last_finish(*service.account, service.context.clock, work, day)) {  // it was removed meanwhile
      // keeps_day was found before the requests went out, hence the second look. The library isn't
      // written; the owed status lets the next sync compare both sides.
      service.account->cache->owe({{owed(OwedKind::status, work.text())}});
    }
    note(service, work, is_settled ? std::nullopt : std::optional(sent));
    return model::RatedAndRead{rating.half_stars, work_shelf(*status)};
  };
  // A cancel ends this wait, not the write itself.
  return caller.context.workers.start(write).wait(caller.stop);
}

// The day on which an e-reader came to the end of what is still being read.
Day end_reached(const service::Account& account, const core::Clock& clock, const Id& work) {
  const core::sync::Standing now = standing(account, work);
  if (now.reading.status != Shelf::reading) return {};
  std::string day = end_of_read(account, clock, now).substr(0, 10);
  // Dates in this form sort as text. An end reached today gives nothing: on 2024-03-06, an end on
  // 2024-03-05 is returned, one on 2024-03-06 is not.
  return day < core::day_text(core::local_day(clock.unix_ms())) ? Day(std::move(day)) : std::nullopt;
}

// The functions given to asking() use the service's context instead of context_, so they don't
// capture `this` and don't depend on how long the client lives. Keep it so when changing them.
class RateRead final : public interface::RateReadClient {
 public:
  explicit RateRead(const Context& context) : context_(context) {}

  std::optional<WorkShelf> whereItStands(const Id& work, const std::optional<WorkShelf>& said) override {
    const auto look = [&](service::Account& account) {
      auto now = where_it_stands(account, context_.clock, work, said);
      // For a work still being read, finished_on carries the day on which it could be said to be
      // finished, or none; it doesn't mean that it is read.
      if (now && now->shelf == Shelf::reading) now->finished_on = end_reached(account, context_.clock, work);
      return now;
    };
    return context_.now(look).value_or(said);
  }
  core::Call<std::optional<WorkShelf>> myWorkShelf(Id work) override {
    return asking(context_, [=](const Asking& service) {
      check_work(work);
      // Returned as the service gives it, without the library's word. If the library has never
      // said anything and no note is waiting, one is left, from which hear_sent_shelf can shelve
      // the work later.
      const auto status = service.ask_if_there(api_client::my_work_shelf(work));
      if (!status) return std::optional<WorkShelf>();
      // Nobody remembers the change: an earlier version has lost its answer.
      if (!work_reading(*service.account, work) && !is_noted(service, work))
        note(service, work, SentShelf{stamp_now(service), status->shelf, status->finished_on});
      return std::optional(work_shelf(*status));
    });
  }

  core::Call<WorkShelf> setWorkShelf(Id work, Shelf shelf, std::optional<WorkShelf> current,
                                     std::string today) override {
    return asking(context_, [=](const Asking& service) {
      check_work(work);
      model::PutReadingStatus wanted{.shelf = shelf, .announce = true};
      if (shelf == Shelf::read) {
        // A work already read keeps its day, even a missing one, so that setting the shelf again
        // doesn't move the finish. Otherwise the end reached on an e-reader goes before today:
        // with today 2024-03-06 and an end on 2024-03-04, the latter is sent.
        const auto now = where_it_stands(*service.account, service.context.clock, work, current);
        wanted.finished_on = checked_day(today, today);
        if (now && now->shelf == shelf)
          wanted.finished_on = now->finished_on;
        else if (const Day end = end_reached(*service.account, service.context.clock, work))
          wanted.finished_on = end;
      }
      const auto audience = current.transform([](const WorkShelf& now) { return now.audience; });
      const model::ReadingStatus status = send_noted(service, work, {stamp_now(service), shelf, wanted.finished_on},
                                                     [&] { return put_status(service, work, wanted, audience); });
      // If the library couldn't be written, the call still succeeds, and the note is left for a
      // sync.
      if (shelve_locally(service, status)) note(service, work, {});
      return work_shelf(status);
    });
  }

  core::Call<model::RatedAndRead> rateAndMarkRead(Id work, std::optional<Id> book, std::int64_t half_stars, Day read_on,
                                                  std::string today) override {
    // Looked up before the call is started: if the library already gives read_on as the finish, it
    // may have it from another copy than `book`, and writing it again would mark this one too.
    // With no answer from the library, the day is written.
    const auto is_kept = [&](service::Account& account) {
      return is_last_finish(account, context_.clock, work, read_on);
    };
    const bool keeps_day = context_.now(is_kept).value_or(false);
    return asking(context_, [=](const Asking& service) {
      return rate_and_mark_read(service, work, book, half_stars, read_on, keeps_day, today);
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::optional<model::BookReading> work_reading(const service::Account& account, const Id& work) {
  core::sync::Standing now = standing(account, work);
  // Asks whether the status was ever set, not what it is: one that was taken away is still the
  // library's word, and where_it_stands makes nothing of it.
  if (!status_of(now.said)) return {};
  return std::move(now.reading);
}

std::optional<WorkShelf> where_it_stands(const service::Account& account, const core::Clock& clock, const Id& work,
                                         const std::optional<WorkShelf>& said) {
  const auto reading = work_reading(account, work);
  if (!reading) return said;
  // A word of a later version, which has told the service what it means.
  if (!reading->status) return standing(account, work).status().is_null() ? std::nullopt : said;
  // Starts from the service's answer to keep its audience, as just the shelf and the day are
  // replaced below.
  WorkShelf now = said.value_or(WorkShelf());
  // If the library says read but has no usable day, the service's day is kept, provided that the
  // service says read as well.
  const bool was_read = said && said->shelf == Shelf::read;
  now.shelf = *reading->status;
  if (now.shelf != Shelf::read) {
    now.finished_on.reset();
  } else if (const auto day = core::parse_day(reading->finished_at.value_or("").substr(0, 10))) {
    // With today 2024-03-06, a finish stamped 2024-03-08 is shown as 2024-03-06.
    now.finished_on = core::day_text(std::min(*day, core::local_day(clock.unix_ms())));  // a clock may have been ahead
  } else if (!was_read) {
    now.finished_on.reset();
  }
  return now;
}

WorkShelf work_shelf(const model::ReadingStatus& status) { return {status.shelf, status.finished_on, status.audience}; }

std::optional<model::Audience> FormerAudience::get() const {
  model::Audience audience{};
  json::Error none;
  const json::Value kept = core::sync::value_of(cache_.entity_state(work_.text()), field);
  // A value that can't be decoded counts as no audience.
  return json::from_value(kept, audience, none) ? std::optional(audience) : std::nullopt;
}

void FormerAudience::keep(std::optional<model::Audience> audience) {
  // Compared first, so that forgetting what was never kept records no change.
  if (audience != get()) cache_.record({core::sync::set_field("shelved_work", work_.text(), field, audience)});
}

void has_told_status(cache::Cache& cache, const Id& work) {
  FormerAudience(cache, work).forget();
  cache.set_meta(cache::meta::speaks, "1");  // whatever others have said meanwhile
  cache.owe({{owed(OwedKind::status, work.text())}});
}

// Nothing means that the service has no such thing. Other errors go on, since they leave open what
// it has, and the note must not be settled on them.
template <class T>
static std::optional<T> ask_if_there(const SyncPass& pass, const api_client::RequestFor<T>& request) {
  try {
    return pass.ask<T>(request);
  } catch (const api_client::ApiError& error) {
    if (error.error().category != core::ErrorCategory::not_found) throw;
    return {};
  }
}

// Returning means that the note needs nothing more; a failure other than a refusal is thrown on to
// the sync.
void hear_sent_shelf(SyncPass& pass, const Id& work, const std::string& details) try {
  service::Account& account = pass.account;
  SentShelf sent;
  json::Error unread;
  if (!json::decode(details, sent, unread)) return;
  std::optional<model::RatingView> rating;
  if (sent.half_stars) {
    rating = ask_if_there(pass, api_client::my_rating(work));
    if (!rating || rating->half_stars != *sent.half_stars) return;  // it has never arrived, or another has followed
    // Reached when the service still has the very rating that was sent, so a newer one isn't
    // overwritten.
    if (sent.is_refused) return restore_rating(pass, work, sent.former_rating);
  }
  const std::optional<model::ReadingStatus> status = ask_if_there(pass, api_client::my_work_shelf(work));
  const auto stands = [&] { return where_it_stands(account, pass.clock, work, status.transform(work_shelf)); };
  // Without a rating, the shelf is the sole sign that the change arrived: if `read` was sent and
  // the service says `reading`, there is nothing to record. With a rating, the status may be
  // missing, as it is sent second.
  if (!rating && (!status || status->shelf != sent.shelf)) return;
  if (const auto now = stands(); rating && now && now->shelf == Shelf::abandoned) return;

  const auto is_later = [&](const model::EntityState& state) {
    const model::FieldState* const said = status_of(state);
    return said && said->hlc.text() > sent.since;
  };
  const core::sync::Standing before = standing(account, work);
  const bool is_known = sent.shelf == Shelf::read && is_last_finish(account, pass.clock, work, sent.finished_on);
  // The library is left alone if its status was set after the change went out, or if it already
  // has this finish.
  if (!is_later(before.said) && !is_known) {
    const model::ReadingStatus said{
        .work = rating ? rating->work : status->work, .shelf = sent.shelf, .finished_on = sent.finished_on};
    const std::vector<std::string> authors = work_authors(pass, account, work);
    pass.edit([&] { shelve(account, pass.clock, said, sent.book, authors); });
  }
  // If there is no status, there is a rating, or the function would have returned above; its
  // audience can therefore be used below. stands() is asked again because the edit may have
  // changed the answer.
  if (status)
    account.cache->owe({{owed(OwedKind::status, work.text())}});
  else if (const auto now = stands())
    pass.ask<model::ReadingStatus>(api_client::set_work_shelf(
        work, {.shelf = now->shelf, .finished_on = now->finished_on, .audience = rating->audience}));
} catch (const core::Failure& failure) {
  if (!is_refusal(failure)) throw;  // else it would be refused again
}

std::unique_ptr<interface::RateReadClient> make_rate_read(const Context& context) {
  return std::make_unique<RateRead>(context);
}

}  // namespace features
