#include "core/api_client/addresses.h"
#include "core/base/log.h"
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

}  // namespace

void pull(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  if (!cache.cursor() && cache.is_empty()) load_snapshot(pass);
  for (bool has_more = true; has_more;) {
    core::check(pass.stop);
    const auto cursor = cache.cursor();
    const auto page =
        pass.ask<model::SyncPage>({.address = api_client::page_address("/v1/sync/ops", cursor, page_size)});
    const cache::Applied applied = cache.apply_remote(page.ops, page.next_cursor);
    pass.result.pulled += applied.applied;
    pass.result.rejected += applied.malformed;
    pass.report({model::Progress::Phase::pulling, pass.result.pulled, {}});
    has_more = page.has_more && page.next_cursor != cursor;  // a page that leads to itself has no next one
  }
}

}  // namespace features
