#include "core/features/social/work_shelf.h"

#include <algorithm>

#include "core/api_client/reviews.h"
#include "core/api_client/shelves.h"
#include "core/base/log.h"
#include "core/base/time.h"
#include "core/features/catalog/work.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/shelved_works.h"
#include "core/features/sync/sync.h"
#include "core/interface/social.h"
#include "core/model/social/rating.h"
#include "core/sync/merge.h"
#include "core/sync/shelved.h"

namespace features {
namespace {

using core::Id;
using model::Shelf;
using model::WorkShelf;
using Day = std::optional<std::string>;

constexpr std::string_view log_target = "qvl_core::rate_read";

void check_work(const Id& work) {
  if (!work) throw core::Failure(core::ErrorCategory::not_found, "That book isn't in the catalog.");
}

Day checked_day(const Day& day, const std::string& today) {
  if (!day) return {};
  const auto now = core::parse_day(today);
  if (!now) throw invalid("finished_on", "That isn't a date.");
  const auto checked = model::check_read_on(*day, *now);
  if (!checked) throw invalid("finished_on", std::string(checked.error()));
  return *checked;
}

const model::FieldState* status_of(const model::EntityState& state) {
  const auto status = state.fields.find("reading_status");
  return status == state.fields.end() ? nullptr : &status->second;
}

// To keep with a work of which the library has no copy.
std::vector<std::string> work_authors(const Asking& service, const Id& work) {
  try {
    if (const auto stored = cached_catalog_work(*service.account, work)) return stored->authors;
    if (library_copy_of(*service.account, work)) return {};
    service.context.accounts.check(*service.account);  // the catalog is asked as whoever is signed in
    return catalog_work(service.context, work, service.stop).authors;
  } catch (const std::exception&) { return {}; }  // cancelled too: the library must hear of the change all the same
}

model::ReadingStatus put_status(const Asking& service, const Id& work, model::PutReadingStatus wanted,
                                const std::optional<model::Audience>& audience) {
  cache::Cache& cache = *service.account->cache;
  FormerAudience former(cache, work);
  wanted.audience = former.get();
  if (!wanted.audience) wanted.audience = audience;
  try {
    const model::ReadingStatus status = service.ask(api_client::set_work_shelf(work, wanted));
    former.forget();
    return status;
  } catch (...) {
    cache.owe({{owed(OwedKind::status, work.text())}});  // it may have arrived, and only the answer was lost
    throw;
  }
}

void restore_rating(const Asking& service, const Id& work, const std::optional<model::RatingView>& before) {
  try {
    if (before)
      service.send(api_client::set_my_rating(work, {before->half_stars, before->audience, before->edition_id}));
    else
      service.send(api_client::delete_my_rating(work));
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't restore the rating after a failed status write",
              {{"error", error}});
  }
}

bool is_last_finish(const service::Account& account, const core::Clock& clock, const Id& work, const Day& day) {
  const auto now = where_it_stands(account, clock, work, {});
  return day && now && now->finished_on == day;
}

model::RatedAndRead rate_and_mark_read(const Asking& caller, const Id& work, const std::optional<Id>& book,
                                       std::int64_t half_stars, const Day& read_on, bool keeps_day,
                                       const std::string& today) {
  check_work(work);
  const model::PutRating wanted{valid(model::check_rating(half_stars))};
  const Day day = checked_day(read_on, today);

  const auto rated = caller.beside([=](const Asking& same) { return same.ask_if_there(api_client::my_rating(work)); });
  std::optional<model::ReadingStatus> status = caller.ask_if_there(api_client::my_work_shelf(work));
  const std::optional<model::RatingView> before = rated.wait(caller.stop);
  core::check(caller.stop);

  // A write that is broken off may have arrived or not. So from here on each is waited for, also after a cancel.
  auto write = [service = caller, work, book, wanted, day, keeps_day, status,
                before](const core::Stop& program_ends) mutable {
    const core::Stop asked_to_stop = std::exchange(service.stop, program_ends);
    const model::RatingView rating = service.ask(api_client::set_my_rating(work, wanted));
    const auto now = where_it_stands(*service.account, service.context.clock, work, status.transform(work_shelf));
    if (now && now->shelf == Shelf::abandoned) return model::RatedAndRead{rating.half_stars, *now};

    if (!status || status->shelf != Shelf::read || status->finished_on != day) {
      try {
        core::check(asked_to_stop);
        status = put_status(service, work, {.shelf = Shelf::read, .finished_on = day},
                            status ? status->audience : rating.audience);
      } catch (...) {
        restore_rating(service, work, before);
        throw;
      }
    }
    if (keeps_day) {  // which the library has from one copy, and another may have been read before
      if (!is_last_finish(*service.account, service.context.clock, work, day))  // that read was removed meanwhile
        service.account->cache->owe({{owed(OwedKind::status, work.text())}});
      return model::RatedAndRead{rating.half_stars, work_shelf(*status)};
    }
    model::ReadingStatus finish = *status;
    finish.finished_on = day;
    shelve_locally(service, finish, book);
    return model::RatedAndRead{rating.half_stars, work_shelf(*status)};
  };
  return caller.context.workers.start(write).wait(caller.stop);
}

// The day on which an e-reader came to the end of what is still being read.
Day end_reached(const service::Account& account, const core::Clock& clock, const Id& work) {
  const core::sync::Standing now = standing(account, library_copy_of(account, work).value_or(work));
  if (now.reading.status != "reading") return {};
  std::string day = end_of_read(account, clock, now).substr(0, 10);
  return day < core::day_text(core::local_day(clock.unix_ms())) ? Day(std::move(day)) : std::nullopt;
}

class RateRead final : public interface::RateReadClient {
 public:
  explicit RateRead(const Context& context) : context_(context) {}

  std::optional<WorkShelf> whereItStands(const Id& work, const std::optional<WorkShelf>& said) override {
    const auto look = [&](service::Account& account) {
      auto now = where_it_stands(account, context_.clock, work, said);
      if (now && now->shelf == Shelf::reading) now->finished_on = end_reached(account, context_.clock, work);
      return now;
    };
    return context_.now(look).value_or(said);
  }
  core::Call<std::optional<WorkShelf>> myWorkShelf(Id work) override {
    return asking(context_, [=](const Asking& service) {
      check_work(work);
      const auto status = service.ask_if_there(api_client::my_work_shelf(work));
      return status ? std::optional(work_shelf(*status)) : std::nullopt;
    });
  }

  core::Call<WorkShelf> setWorkShelf(Id work, Shelf shelf, std::optional<WorkShelf> current,
                                     std::string today) override {
    return asking(context_, [=](const Asking& service) {
      check_work(work);
      model::PutReadingStatus wanted{.shelf = shelf, .announce = true};
      if (shelf == Shelf::read) {
        const auto now = where_it_stands(*service.account, service.context.clock, work, current);
        wanted.finished_on = checked_day(today, today);
        if (now && now->shelf == shelf)
          wanted.finished_on = now->finished_on;
        else if (const Day end = end_reached(*service.account, service.context.clock, work))
          wanted.finished_on = end;
      }
      const model::ReadingStatus status =
          put_status(service, work, wanted, current.transform([](const WorkShelf& now) { return now.audience; }));
      shelve_locally(service, status);
      return work_shelf(status);
    });
  }

  core::Call<model::RatedAndRead> rateAndMarkRead(Id work, std::optional<Id> book, std::int64_t half_stars, Day read_on,
                                                  std::string today) override {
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
  const model::EntityState of_work = account.cache->shelved_work(work).value_or(model::EntityState());
  model::EntityState newest;
  for (const model::BookSummary& copy : account.cache->books_of_work(work)) {
    model::EntityState state = account.cache->book_entity(copy.id).value_or(model::EntityState());
    const model::FieldState *const status = status_of(state), *const before = status_of(newest);
    if (status && (!before || core::sync::is_newer(*status, *before))) newest = std::move(state);
  }
  if (!status_of(newest) && !status_of(of_work)) return {};
  return core::sync::merged_reading(newest, of_work);
}

std::optional<WorkShelf> where_it_stands(const service::Account& account, const core::Clock& clock, const Id& work,
                                         const std::optional<WorkShelf>& said) {
  const auto reading = work_reading(account, work);
  if (!reading) return said;
  if (!reading->status) return {};
  WorkShelf now = said.value_or(WorkShelf());
  const bool was_read = said && said->shelf == Shelf::read;
  json::Error unknown;
  if (!json::from_value(json::Value(*reading->status), now.shelf, unknown)) return said;
  if (now.shelf != Shelf::read) {
    now.finished_on.reset();
  } else if (const auto day = core::parse_day(reading->finished_at.value_or("").substr(0, 10))) {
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
  const auto kept = cache_.get_meta(note_);
  return kept && json::from_value(json::Value(*kept), audience, none) ? std::optional(audience) : std::nullopt;
}

void shelve_locally(const Asking& service, const model::ReadingStatus& status, const std::optional<Id>& book) {
  const model::WorkSnapshot about{status.work.title,
                                  book ? std::vector<std::string>() : work_authors(service, status.work.id)};
  const auto record = [&clock = service.context.clock, account = service.account, status, book, about](core::Stop) {
    if (book)
      mark_read_on(*account, clock, *book, status.finished_on);
    else
      shelve_work(*account, clock, status.work.id, *json::to_value(status.shelf).text(), status.finished_on, about);
  };
  try {
    service.context.edits.start(record).wait({});
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't shelve the work in the library", {{"error", error}});
  }
}

std::unique_ptr<interface::RateReadClient> make_rate_read(const Context& context) {
  return std::make_unique<RateRead>(context);
}

}  // namespace features
