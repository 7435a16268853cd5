#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "core/api_client/addresses.h"
#include "core/base/log.h"
#include "core/features/highlights/highlights.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/pass.h"

namespace features {
namespace {

constexpr std::uint32_t page_size = 500;

void load_snapshot(SyncPass& pass) {
  const auto count = pass.account.cache->load_snapshot(pass.ask<model::Snapshot>({.address = "/v1/sync/snapshot"}));
  if (!count) return;  // the reader began to edit meanwhile: the whole log brings the same
  pass.result.pulled += *count;
  core::log(core::Level::info, "qvl_core", "bootstrapped from snapshot", {{"entities", *count}});
}

// What follows the last page. A service that no longer knows where that was, as after its own restore, is asked for the
// whole log: what is applied already changes nothing.
model::SyncPage next_page(SyncPass& pass, bool& is_whole_log) {
  const auto ask = [&](const std::optional<std::string>& cursor) {
    is_whole_log |= !cursor;
    return pass.ask<model::SyncPage>({.address = api_client::page_address("/v1/sync/ops", cursor, page_size)});
  };
  const auto cursor = pass.account.cache->cursor();
  try {
    return ask(cursor);
  } catch (const api_client::ApiError& error) {
    if (!cursor || !error.problem || (error.status != 400 && error.status != 410)) throw;
    core::log(core::Level::warn, "qvl_core", "the service refuses the cursor", {{"error", error}});
  }
  return ask({});
}

// A new book is known by its name only after a while.
bool tells_of_book(const model::SyncOp& op) {
  return op.entity == "book" && (op.kind == model::OpKind::create || op.field == "metadata");
}

// Books that are about to get another match, and its stamp.
void note_matched(const cache::Cache& cache, std::span<const model::SyncOp> ops,
                  std::map<core::Id, std::string>& matched) {
  for (const model::SyncOp& op : ops) {
    const std::string* work = op.field == "catalog_link" ? op.value["work_id"].text() : nullptr;
    if (!work) continue;
    const core::Id id = core::Id::parse(op.entity_id);
    const auto book = cache.book(id);
    if (!book || book->work_id != core::Id::parse(*work)) matched.emplace(id, op.hlc);
  }
}

// "Not This Book": with the works that these were taken for.
void note_unmatched(const cache::Cache& cache, std::span<const model::SyncOp> ops,
                    std::map<core::Id, core::Id>& unmatched) {
  for (const model::SyncOp& op : ops) {
    if (op.field != "catalog_link" || !op.value.is_null()) continue;
    const auto book = cache.book(core::Id::parse(op.entity_id));
    if (book && book->work_id) unmatched.emplace(book->id, *book->work_id);
  }
}

}  // namespace

void pull(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  if (!cache.cursor() && cache.is_empty()) load_snapshot(pass);
  bool brings_book = pass.result.pulled > 0;
  bool is_whole_log = false;
  std::map<core::Id, std::string> matched;
  std::map<core::Id, core::Id> unmatched;
  std::set<core::Id> deleted;
  NotesApart notes(cache);
  std::set<std::string> cursors{cache.cursor().value_or("")};
  try {
    for (bool has_more = true; has_more;) {
      core::check(pass.stop);
      const model::SyncPage page = next_page(pass, is_whole_log);
      if (!is_whole_log) notes.see(page.ops), note_unmatched(cache, page.ops, unmatched);  // else it is long ago
      note_statuses(cache, page.ops);
      note_matched(cache, page.ops, matched);
      for (const model::SyncOp& op : page.ops)
        if (op.entity == "book" && op.kind == model::OpKind::delete_ && !is_whole_log &&
            cache.book(core::Id::parse(op.entity_id)))
          deleted.insert(core::Id::parse(op.entity_id));
      const cache::Applied applied = cache.apply_remote(page.ops, page.next_cursor);
      pass.result.pulled += applied.applied;
      pass.result.rejected += applied.malformed;
      pass.report({model::Progress::Phase::pulling, pass.result.pulled, {}});
      has_more = page.has_more && cursors.insert(page.next_cursor).second;  // pages that lead in a circle end there
      brings_book |= std::ranges::any_of(page.ops, tells_of_book);
    }
  } catch (...) {
    notes.join(false);
    throw;
  }
  notes.join(true);
  if (brings_book) link_lost_highlights(pass.account);
  for (const auto& [book, since] : matched) {
    cache.record(keep_overtaken_read(pass.account, book));
    keep_overtaken_note(cache, book, since);
  }
  for (const auto& [book, work] : unmatched) end_status_from(pass, book, work);
  for (const core::Id& book : deleted) cache.record(keep_unheard_read(pass.account, book));
}

}  // namespace features
