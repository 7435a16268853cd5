#include <algorithm>
#include <array>
#include <ranges>
#include <set>
#include <string>

#include "core/api_client/addresses.h"
#include "core/base/log.h"
#include "core/cache/meta.h"
#include "core/features/owed.h"
#include "core/features/sync/pass.h"
#include "core/sync/state.h"

namespace features {
namespace {

constexpr std::uint32_t page_size = 500;
constexpr std::size_t largest_step = 10'000;  // operations that are applied at once
// Some 1,500 books with their highlights. Nothing is seen of a snapshot before all of it is here and stored, which took
// 20 seconds for 20,000 books; of the log, the first books after half a second.
constexpr std::size_t largest_snapshot = 8 << 20;

void load_snapshot(SyncPass& pass) {
  model::Snapshot snapshot;
  try {
    snapshot = pass.ask<model::Snapshot>({.address = "/v1/sync/snapshot", .largest_answer = largest_snapshot});
  } catch (const api_client::ApiError& error) {
    if (!error.is_too_large) throw;
    core::log(core::Level::info, "qvl_core", "the snapshot is too large", {{"error", error}});
    return;  // the whole log brings the same in pages
  }
  const auto count = pass.account.cache->load_snapshot(std::move(snapshot));
  if (!count) return;  // the reader began to edit meanwhile: again the whole log
  pass.result.pulled += *count;
  core::log(core::Level::info, "qvl_core", "bootstrapped from snapshot", {{"entities", *count}});
}

// As one that no longer knows where the last page ended: it has compacted its log, or was restored. A proxy's page says
// nothing of that.
bool may_refuse_cursor(const api_client::ApiError& error) {
  return !error.is_page && std::ranges::count(std::array{400, 404, 409, 410, 422}, error.status) > 0;
}

// A new book is known by its name only after a while. Highlights may come without their book, from a file, say.
bool may_link_highlights(const model::SyncOp& op) {
  const bool is_new = op.kind == model::OpKind::create;
  return op.entity == "book" ? is_new || op.field == "metadata"
                             : op.entity == "highlight" && is_new && op.value["book_id"].is_null();
}

bool names_book(const model::SyncOp& op) {
  return op.entity == "book" ? op.kind == model::OpKind::create || op.field == "metadata"
                             : op.entity == "shelved_work" && op.field == "work";
}

// How far this computer takes part in what comes in: notes of the library's, which cache/meta.h explains.
struct Listener {
  explicit Listener(const cache::Cache& cache)
      : is_new(cache.get_meta(cache::meta::is_new)),
        only_listens(cache.get_meta(cache::meta::only_listens) == "1"),
        speaks(cache.get_meta(cache::meta::speaks)) {}
  const bool is_new, only_listens, speaks;
};

bool is_of_reader(const model::SyncOp& op) {
  const auto stamp = model::Hlc::parse(op.hlc);
  return stamp && !core::sync::is_from_service({.hlc = *stamp});
}

// What is still to be done once all pages are here. The computer on which the reader edits next sees to all that came
// before. Whoever hears of it later could only undo what was decided since, and sees to no more than what was said
// there.
std::vector<cache::Owed> owed_after_page(cache::Cache& cache, std::span<const model::SyncOp> ops,
                                         const Listener& here) {
  std::vector<cache::Owed> all;
  if (here.only_listens) return all;
  const auto is_said_here = [&](const std::string& id) {
    return here.speaks && std::ranges::any_of(cache.entity_state(id).fields, [&](const auto& field) {
             return field.second.hlc.replica == cache.replica_id();
           });
  };
  bool is_seen_to = here.is_new;
  for (const model::SyncOp& op : std::views::reverse(ops)) {  // of several matches, the first is remembered
    if (!cache.is_news(op)) continue;
    is_seen_to = is_seen_to || is_of_reader(op);
    if (!is_seen_to || (here.speaks && !here.is_new)) {
      if (may_link_highlights(op)) all.push_back(owed(OwedKind::lost_highlights));
      if (may_move_a_work(op)) all.push_back(owed(OwedKind::status, op.entity_id));
      if (names_book(op)) all.push_back(owed(OwedKind::returned_book, op.entity_id));
    }
    const bool is_deletion = op.entity == "book" && op.kind == model::OpKind::delete_;
    if (!is_deletion && op.field != "catalog_link") continue;
    const std::string* const work = op.value["work_id"].text();
    if (is_seen_to && !is_said_here(op.entity_id) && !(work && is_said_here(*work))) continue;
    const auto book = cache.book(core::Id::parse(op.entity_id));
    if (is_deletion) {
      if (book) all.push_back(owed(OwedKind::deleted_book, op.entity_id));
      continue;
    }
    const core::Id was = book ? book->work_id.value_or(core::Id()) : core::Id(),
                   now = core::Id::parse(work ? *work : "");
    if (was == now) continue;
    if (now && !book) all.push_back(owed(OwedKind::matched_book, op.entity_id));
    // A book may have had several since the last sync.
    if (was) all.push_back(owed(OwedKind::former_work, op.entity_id + ' ' + was.text(), was.text()));
  }
  if (is_seen_to && !here.speaks && !here.is_new) {  // also to what earlier pages had
    for (const OwedKind kind : {OwedKind::matched_book, OwedKind::former_work, OwedKind::deleted_book,
                                OwedKind::returned_book, OwedKind::status})
      cache.strike_out(all_owed(cache, kind));
    strike_out(cache, OwedKind::lost_highlights, "");  // an import names its book, whose text is only here
  }
  return all;
}

}  // namespace

void pull(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  if (!cache.cursor()) {
    cache.set_meta(cache::meta::is_new, "1");
    if (!cache.get_meta(cache::meta::only_listens) && !cache.get_meta(cache::meta::speaks))
      cache.set_meta(cache::meta::only_listens, "1");
    if (cache.is_empty()) load_snapshot(pass);
  }
  SaidApart apart(pass.account);

  using Page = std::shared_ptr<model::SyncPage>;
  std::set<std::string> cursors;
  // What follows the place `from`: pages of at least so many operations, if there are.
  const auto read = [&](std::optional<std::string> from, std::size_t least, const core::Stop& stop) {
    const Page all = std::make_shared<model::SyncPage>();
    do {
      core::check(stop);
      model::SyncPage next;
      try {
        next = pass.ask<model::SyncPage>({.address = api_client::page_address("/v1/sync/ops", from, page_size)}, stop);
      } catch (const core::Failure&) {
        if (all->ops.empty()) throw;
        break;  // what has come is applied; the next request goes on, or fails, too
      }
      std::ranges::move(next.ops, std::back_inserter(all->ops));
      from = all->next_cursor = std::move(next.next_cursor);
      all->has_more = next.has_more && cursors.insert(*from).second;  // pages that lead in a circle end there
    } while (all->has_more && all->ops.size() < least);
    return all;
  };
  const auto begin = [&] {
    if (const auto cursor = cache.cursor()) try {
        return read(cursor, 0, pass.stop);
      } catch (const api_client::ApiError& error) {
        if (!may_refuse_cursor(error)) throw;
        core::log(core::Level::warn, "qvl_core", "the service refuses the cursor", {{"error", error}});
      }
    const Page first = read({}, 0, pass.stop);  // of the whole log: what is applied already changes nothing
    cache.set_meta(cache::meta::newest_known, cache.get_meta(cache::meta::newest_in_snapshot).value_or(""));
    return first;
  };

  core::Workers ahead;  // what is next comes while this is applied
  std::size_t taken = 0;
  for (Page page = begin(); page;) {
    // Of a long log, each step is as long as all before: the first books are here soon, and what many operations change
    // on the disk is written once.
    taken += page->ops.size();
    core::Work<Page> next;
    if (page->has_more)
      next = ahead.start([&, from = page->next_cursor, least = std::min(taken, largest_step)](const core::Stop& stop) {
        return read(from, least, stop);
      });

    pass.edit([&] {  // a note that was stored in between would take the place of one that comes in
      auto owed = owed_after_page(cache, page->ops, Listener(cache));  // the reader may act meanwhile
      std::ranges::move(apart.see(page->ops), std::back_inserter(owed));
      const cache::Applied applied = cache.apply_remote(page->ops, page->next_cursor, owed);
      pass.result.pulled += applied.applied;
      pass.result.rejected += applied.malformed;
    });
    pass.report({model::Progress::Phase::pulling, pass.result.pulled, {}});
    page = page->has_more ? next.wait(pass.stop) : nullptr;
  }
  cache.delete_meta(cache::meta::newest_known);
  cache.delete_meta(cache::meta::is_new);
}

}  // namespace features
