/*
 * Stamps and checks new edits, applies them to the local tables and queues them in pending_ops.
 * The whole list is checked before the transaction starts, so one refused edit keeps all of them
 * out, and the error names every refusal. Applying, queueing and the owed notes share that
 * transaction; the signal goes out only after its commit.
 */
#include <algorithm>
#include <span>
#include <utility>

#include "core/base/error.h"
#include "core/cache/apply.h"
#include "core/cache/cache.h"
#include "core/sync/reading.h"
#include "core/sync/validate.h"

namespace cache {

using model::Edited;

static bool is_progress(const model::SyncOp& op) {
  return op.entity == "reading_event" || core::sync::is_progress_field(op.field.value_or(""));
}

void Cache::record(std::vector<model::SyncOp> edits, std::span<const Owed> owed) {
  if (edits.empty()) return owe(owed);
  auto writer = writer_.lock();
  core::Database& database = writer->database;
  const std::uint64_t wall = clock_.unix_ms();
  // The service counts time as its stamps do, also when this computer's clock is slow.
  const std::uint64_t now = std::max(wall, writer->stamps.ms());
  std::vector<core::FieldIssue> issues;
  for (model::SyncOp& op : edits) {
    if (!op.op_id) op.op_id = Id::at(wall);
    // Parsed before a missing stamp is filled in, because only a stamp that the edit brought along
    // is observed below.
    const auto own = model::Hlc::parse(op.hlc);
    if (op.hlc.empty()) op.hlc = writer->stamps.tick(wall).text();
    if (auto refusal = core::sync::validate_client_op(op, replica_id_, now))
      issues.push_back({op.field.value_or("op"), std::move(refusal->message)});
    else if (own)
      writer->stamps.observe(*own, 0);  // what follows is newer
  }
  if (!issues.empty()) throw core::Failure(core::CoreError::invalid(std::move(issues)));

  core::Transaction transaction(database);
  // Recording the same op_id again neither applies nor queues it twice.
  std::erase_if(edits, [&](const model::SyncOp& op) {
    return database.query("SELECT 1 FROM applied_ops WHERE op_id = ?", op.op_id.text()).next();
  });
  // A few at a time, so that thousands of edits find the rows that they share still at hand.
  for (std::span<const model::SyncOp> rest = edits; !rest.empty();) {
    // 130 edits go as 64, 64 and 2.
    const auto next = rest.first(std::min<std::size_t>(rest.size(), 64));
    rest = rest.subspan(next.size());
    apply(database, next, Malformed::fails);
    for (const model::SyncOp& op : next)
      database.run("INSERT OR IGNORE INTO pending_ops(op_id, hlc, entity_id, body) VALUES (?, ?, ?, ?)",
                   op.op_id.text(), op.hlc, op.entity_id, json::encode(op));
  }
  write_owed(database, owed);
  transaction.commit();
  // Nothing is sent when all edits were known already. One other edit among progress edits makes
  // it Edited::library.
  if (!edits.empty()) edited.send(std::ranges::all_of(edits, is_progress) ? Edited::progress : Edited::library);
}

}  // namespace cache
