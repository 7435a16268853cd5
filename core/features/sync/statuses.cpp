/*
 * Brings the service's status of one work into line with what the library says about it, and
 * settles what becomes of a status when a book is parted from its work. A pass calls tell_status
 * for each candidate, which maps the id to its work, applies the limit per pass and hands over to
 * tell for the comparison and the request. The audience a work had before it was made private lies
 * in FormerAudience, so it can be given back later.
 */
#include "core/api_client/shelves.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/features/social/work_shelf.h"
#include "core/features/sync/pass.h"
#include "core/sync/op.h"

namespace features {
namespace {

using core::Id;

constexpr int most_told = 25;  // in one pass; the next one goes on

// Sends only a difference: the service's own answer is the base, and the local reading replaces it
// where there is one. With no reading here the shelf stays as it was and just the audience turns
// private. If it was private already, both are equal and nothing is kept, so an audience kept
// earlier isn't overwritten with private.
void tell(const SyncPass& pass, const Id& work) {
  const auto status = pass.ask<model::ReadingStatus>(api_client::my_work_shelf(work));
  const model::WorkShelf said = work_shelf(status);
  const auto now = where_it_stands(pass.account, pass.clock, work, said);
  FormerAudience former(*pass.account.cache, work);
  model::WorkShelf wanted = now.value_or(said);
  wanted.audience = now ? former.get().value_or(said.audience) : model::Audience::private_;
  if (wanted == said) {
    if (now) former.forget();  // the reader may make it private from now on
    return;
  }
  // Kept before the request, because afterwards the service no longer knows the former audience.
  if (!now) former.keep(said.audience);
  model::PutReadingStatus put{.shelf = wanted.shelf,
                              .finished_on = wanted.finished_on,
                              .audience = wanted.audience,
                              .started_on = status.started_on};
  if (status.edition) put.edition_id = status.edition->id;
  // A percentage belongs to the shelf it was reached on, so it isn't carried over to another one.
  if (wanted.shelf == said.shelf) put.progress_percent = status.progress_percent;
  pass.ask<model::ReadingStatus>(api_client::set_work_shelf(work, put));
  if (now) former.forget();
}

}  // namespace

bool may_move_a_work(const model::SyncOp& op) {
  if (op.entity != "book" && op.entity != "shelved_work") return false;
  return op.field == "reading_status" || op.field == "finished_at" || op.field == "catalog_link" ||
         op.field == FormerAudience::field;
}

// Does nothing if the book has no status field or stands for itself. An empty status is recorded
// just where the work has no reading of its own; the work is owed in both cases, so a later pass
// compares it again.
void end_status_from(const service::Account& account, const Id& book, const Id& work) {
  cache::Cache& cache = *account.cache;
  const auto fields = cache.entity_state(book.text()).fields;
  const auto status = fields.find("reading_status");
  if (status == fields.end() || work == book) return;
  if (!work_reading(account, work)) {
    model::SyncOp none = core::sync::set_field("shelved_work", work.text(), "reading_status", {});
    // Older than that of the book, which speaks again if it is matched to this work after all.
    none.hlc = model::Hlc{status->second.hlc.ms - 1, 0, cache.replica_id()}.text();
    cache.record({std::move(none)});
  }
  cache.owe({{owed(OwedKind::status, work.text())}});
}

// False means that this pass takes no more, after a refused push or at the limit; true means that
// the id is dealt with, also when there was nothing to tell or the service refused. Other failures
// leave through the exception.
bool tell_status(SyncPass& pass, const Id& id) {
  if (pass.refused || pass.statuses_told == most_told) return false;
  const Id work = work_of(pass.account, id);
  if ((work == id && pass.account.cache->book(id)) || !work_reading(pass.account, work)) return true;
  ++pass.statuses_told;
  try {
    tell(pass, work);
  } catch (const core::Failure& failure) {
    if (!is_refusal(failure)) throw;  // else the work has no status there, or the reader no profile
  }
  return true;
}

}  // namespace features
