#include "core/cache/apply.h"
#include "core/cache/cache.h"
#include "core/cache/error.h"

namespace cache {

std::uint32_t Cache::repoint_highlight(const Id& from, const Id& to, const Id& refused_op) {
  if (from == to) throw CacheError::corrupt_op("highlight " + from.text() + ": conflict points at itself");
  auto writer = writer_.lock();
  core::Database& database = writer->database;
  core::Transaction transaction(database);

  std::vector<model::SyncOp> queued;
  for (core::Statement row =
           database.query("SELECT body FROM pending_ops WHERE entity_id = ? ORDER BY hlc, op_id", from.text());
       row.next();) {
    json::Error unread;  // such an edit is parked, and stays so
    if (model::SyncOp op; json::decode(row.text(0), op, unread)) queued.push_back(std::move(op));
  }
  // It was made already, and what the service refused stays out.
  std::erase_if(queued, [&](const model::SyncOp& op) {
    const bool is_done = op.op_id == refused_op || op.kind == model::OpKind::create;
    if (is_done) database.run("DELETE FROM pending_ops WHERE op_id = ?", op.op_id.text());
    return is_done;
  });
  for (model::SyncOp& op : queued) {
    op.entity_id = to.text();
    database.run("UPDATE pending_ops SET entity_id = ?, body = ? WHERE op_id = ?", op.entity_id, json::encode(op),
                 op.op_id.text());
    database.run("DELETE FROM applied_ops WHERE op_id = ?", op.op_id.text());
  }

  for (const char* rows : {"fields WHERE entity_id", "set_adds WHERE entity_id", "set_removes WHERE entity_id",
                           "highlights WHERE id", "highlight_tags WHERE highlight_id"})
    database.run("DELETE FROM " + std::string(rows) + " = ?", from.text());
  database.run("DELETE FROM highlights_fts WHERE rowid IN (SELECT id FROM highlights_fts_content WHERE c0 = ?)",
               from.text());
  apply(database, queued, Malformed::is_skipped);
  transaction.commit();
  return static_cast<std::uint32_t>(queued.size());
}

}  // namespace cache
