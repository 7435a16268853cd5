#include <algorithm>
#include <span>

#include "core/api_client/addresses.h"
#include "core/base/log.h"
#include "core/cache/meta.h"
#include "core/features/owed.h"
#include "core/features/sync/pass.h"

namespace features {
namespace {

using api_client::ApiError;
using core::ErrorCategory;
using model::SyncOp;
using Batch = std::span<const SyncOp>;

constexpr std::uint32_t largest_batch = 500;

// The service knows a repeated request by it. Edits that were refused go out under new keys.
std::string key_of(std::uint64_t generation, Batch batch) {
  core::Blake3 hash;
  char bytes[8];
  for (char& byte : bytes) byte = static_cast<char>(generation), generation >>= 8;
  hash.add({bytes, sizeof bytes});
  for (const SyncOp& op : batch) hash.add(op.op_id.text());
  return "push-" + core::hex(hash.digest()).substr(0, 32);
}

std::vector<cache::Owed> owed_after_sending(const service::Account& account, Batch batch) {
  std::vector<cache::Owed> all = sent_words(account, batch);
  for (const SyncOp& op : batch) {
    if (may_move_a_work(op)) all.push_back(owed(OwedKind::status, op.entity_id));
    if (op.entity == "highlight" && op.kind == model::OpKind::create && op.value["book_id"].is_null())
      all.push_back(owed(OwedKind::lost_highlights));
    if (op.entity == "book" && op.kind == model::OpKind::delete_)
      all.push_back(owed(OwedKind::deleted_book, op.entity_id));
  }
  return all;
}

void send(SyncPass& pass, Batch batch) {
  cache::Cache& cache = *pass.account.cache;
  const auto answer = pass.ask<model::PushResult>(
      {.method = "POST",
       .address = "/v1/sync/ops",
       .body = api_client::json_body(model::PushOps{cache.replica_id(), {batch.begin(), batch.end()}}),
       .idempotency_key = key_of(cache.push_generation(), batch)});
  std::vector<core::Id> ids;
  for (const SyncOp& op : batch) ids.push_back(op.op_id);
  take_part(pass.account);
  cache.set_meta(cache::meta::speaks, "1");
  cache.ack_pushed(ids, owed_after_sending(pass.account, batch));
  pass.result.pushed += answer.accepted;
  pass.result.push_duplicates += answer.duplicates;
}

// The service knows the key of a new highlight already, under another id.
bool repoint(SyncPass& pass, Batch batch, const ApiError& error) {
  if (!error.is_problem("source-key-conflict")) return false;
  const core::Id refused = core::Id::parse(error.extension_str("op_id").value_or(""));
  const core::Id to = core::Id::parse(error.extension_str("existing_entity_id").value_or(""));
  const auto op = std::ranges::find(batch, refused, &SyncOp::op_id);
  if (!refused || !to || op == batch.end() || op->entity != "highlight" || op->entity_id == to.text()) return false;
  if (!pass.account.cache->highlight(to)) pull(pass);  // another computer has just made it
  const auto moved = pass.account.cache->repoint_highlight(core::Id::parse(op->entity_id), to, refused);
  core::log(core::Level::info, "qvl_core", "highlight source_key conflict: re-pointed queued ops",
            {{"from", op->entity_id}, {"to", to.text()}, {"moved", moved}});
  ++pass.result.repointed;
  return true;
}

// What a refused request says about the edits in it.
enum class Refusal {
  of_edits,  // some of them will never be taken
  for_now,   // none is taken as things stand here; what others did can still come in
  of_all     // nothing about them
};

Refusal classify(const ApiError& error) {
  if (error.retry_after) return Refusal::of_all;
  if (error.error().cause == core::Cause::wrong_clock) return Refusal::for_now;
  if (error.status == 413 && error.error().category != ErrorCategory::quota_exceeded) return Refusal::of_edits;
  // Without the service's own words, a page or a missing address is a proxy's, or that of a wrong server.
  if (!error.problem && (error.status == 404 || error.is_page)) return Refusal::of_all;
  switch (error.error().category) {
    case ErrorCategory::conflict:
    case ErrorCategory::forbidden:
    case ErrorCategory::quota_exceeded: return Refusal::for_now;
    case ErrorCategory::invalid_input:
    case ErrorCategory::not_found: return Refusal::of_edits;
    case ErrorCategory::unauthenticated:
    case ErrorCategory::rate_limited:
    case ErrorCategory::internal:
    case ErrorCategory::unavailable: break;
  }
  return Refusal::of_all;
}

// Whether this computer's clock is behind what the service has. What seems to be ahead may have gone out then, its
// answer lost, and others have it with the stamp that it had.
bool is_slow(const SyncPass& pass) {
  const auto seen = model::Hlc::parse(pass.account.cache->get_meta(cache::meta::newest_from_service).value_or(""));
  return seen && seen->ms > pass.clock.unix_ms();
}

}  // namespace

std::exception_ptr push(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  if (!is_slow(pass)) cache.restamp();
  const std::uint64_t total = cache.pending_summary().queued;
  for (std::uint64_t taken = 0;;) {
    core::check(pass.stop);
    pass.accounts.check(pass.account);
    const cache::PendingBatch batch = cache.pending_batch(largest_batch);
    pass.result.parked += batch.parked;
    if (batch.ops.empty()) return {};
    pass.report({model::Progress::Phase::pushing, std::min(taken, total), total});
    taken += batch.ops.size();

    for (std::vector<Batch> parts{batch.ops}; !parts.empty();) {
      const Batch part = parts.back();
      parts.pop_back();
      try {
        send(pass, part);
      } catch (const ApiError& error) {
        if (error.is_client_error()) cache.next_push_generation();
        if (repoint(pass, part, error)) break;  // the queue has changed
        if (error.error().cause == core::Cause::wrong_clock && cache.restamp()) break;
        const Refusal refusal = classify(error);
        if (refusal == Refusal::for_now) return std::current_exception();
        if (refusal == Refusal::of_all) throw;
        if (part.size() > 1) {
          const std::size_t half = part.size() / 2;
          parts.push_back(part.subspan(half));
          parts.push_back(part.first(half));
          continue;
        }
        cache.park(part[0].op_id, readable(error.error()));
        ++pass.result.parked;
        core::log(core::Level::warn, "qvl_core", "server rejected op; parked",
                  {{"op_id", part[0].op_id.text()}, {"error", error}});
      }
    }
  }
}

}  // namespace features
