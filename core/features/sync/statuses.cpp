#include <mutex>
#include <set>

#include "core/api_client/shelves.h"
#include "core/base/log.h"
#include "core/features/social/work_shelf.h"
#include "core/features/sync/pass.h"
#include "core/json/codec.h"
#include "core/sync/op.h"

namespace features {
namespace {

using core::Id;
using Ids = std::vector<std::string>;  // of books and works, the newest first

constexpr std::string_view note = "sync.moved_statuses";
constexpr int most_asked = 25;  // in one pass; the next one goes on

Ids noted(const cache::Cache& cache) {
  Ids ids;
  json::Error none;
  return json::decode(cache.get_meta(note).value_or("[]"), ids, none) ? ids : Ids();
}

bool may_move_a_work(const model::SyncOp& op) {
  if (op.entity != "book" && op.entity != "shelved_work") return false;
  return op.field == "reading_status" || op.field == "finished_at" || op.field == "catalog_link";
}

void tell(const SyncPass& pass, const Id& work) {
  const auto status = pass.ask<model::ReadingStatus>(api_client::my_work_shelf(work));
  const model::WorkShelf said = work_shelf(status);
  const auto now = where_it_stands(pass.account, pass.clock, work, said);
  FormerAudience former(*pass.account.cache, work);
  model::WorkShelf wanted = now.value_or(said);
  wanted.audience = now ? former.get().value_or(said.audience) : model::Audience::private_;
  if (wanted == said) return;
  if (!now) former.keep(said.audience);
  model::PutReadingStatus put{.shelf = wanted.shelf,
                              .finished_on = wanted.finished_on,
                              .audience = wanted.audience,
                              .started_on = status.started_on};
  if (status.edition) put.edition_id = status.edition->id;
  if (wanted.shelf == said.shelf) put.progress_percent = status.progress_percent;
  pass.ask<model::ReadingStatus>(api_client::set_work_shelf(work, put));
  if (now) former.forget();
}

// Also by the reader's own changes while a pass runs.
void change_note(cache::Cache& cache, const std::set<std::string>& moved, const std::set<std::string>& told) {
  static std::mutex one_at_a_time;
  const std::lock_guard alone(one_at_a_time);
  Ids ids(moved.begin(), moved.end());
  for (std::string& id : noted(cache))
    if (!moved.contains(id) && !told.contains(id)) ids.push_back(std::move(id));
  cache.set_meta(note, json::encode(ids));
}

}  // namespace

void note_status(cache::Cache& cache, const Id& work) { change_note(cache, {work.text()}, {}); }

void note_statuses(cache::Cache& cache, std::span<const model::SyncOp> ops) {
  std::set<std::string> moved;
  for (const model::SyncOp& op : ops)
    if (may_move_a_work(op)) moved.insert(op.entity_id);
  if (!moved.empty()) change_note(cache, moved, {});
}

void end_status_from(const SyncPass& pass, const Id& book, const Id& work) {
  cache::Cache& cache = *pass.account.cache;
  const auto fields = cache.entity_state(book.text()).fields;
  const auto status = fields.find("reading_status");
  if (status == fields.end()) return;
  if (!work_reading(pass.account, work)) {
    model::SyncOp none = core::sync::set_field("shelved_work", work.text(), "reading_status", {});
    // Older than that of the book, which speaks again if it is matched to this work after all.
    none.hlc = model::Hlc{status->second.hlc.ms - 1, 0, cache.replica_id()}.text();
    cache.record({std::move(none)});
  }
  note_status(cache, work);
}

void tell_statuses(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  const Ids ids = noted(cache);
  auto next = ids.begin();
  try {
    for (int asked = 0; next != ids.end() && asked < most_asked; ++next) {
      const Id id = Id::parse(*next);
      const auto book = cache.book(id);
      const Id work = book ? book->work_id.value_or(Id()) : id;
      if (!work || !work_reading(pass.account, work)) continue;
      ++asked;
      try {
        tell(pass, work);
      } catch (const api_client::ApiError& error) {
        // The work has no status there, or the reader no profile. Whatever else is refused would be so again.
        if (!error.is_client_error() || error.status == 401 || error.status == 429) throw;
      }
    }
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, "qvl_core", "couldn't tell the service where works stand", {{"error", error}});
  }
  if (next != ids.begin()) change_note(cache, {}, {ids.begin(), next});
}

}  // namespace features
