#include <algorithm>

#include "core/cache/apply.h"
#include "core/cache/cache.h"
#include "core/cache/error.h"
#include "core/cache/projection.h"
#include "core/sync/highlight.h"

namespace cache {

namespace {

std::string text_in(const json::Value& made, std::string_view field) {
  const std::string* text = made[field].text();
  return text ? *text : "";
}

// Keys tell where a highlight begins. Another one, or one of another volume, may begin there.
bool has_all_of(const model::Highlight& known, const json::Value& made) {
  using core::sync::normalise_addition;
  const std::string note = text_in(made, "note");
  return known.text.contains(text_in(made, "text")) && (note.empty() || note == known.note) &&
         normalise_addition(text_in(made, "source_title")) == normalise_addition(known.source_title.value_or(""));
}

}  // namespace

std::uint32_t Cache::repoint_highlight(const Id& from, const Id& to, const Id& refused_op) {
  if (from == to) throw CacheError::corrupt_op("highlight " + from.text() + ": conflict points at itself");
  const auto known = highlight(to);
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
  const auto refused = std::ranges::find(queued, refused_op, &model::SyncOp::op_id);
  if (refused != queued.end() && refused->value.object() && !(known && has_all_of(*known, refused->value))) {
    json::Value& made = refused->value;
    const std::string taken = text_in(made, "source_key");
    const std::string key =
        core::sync::key_beside(taken, text_in(made, "text") + text_in(made, "note") + text_in(made, "source_title"));
    if (key != taken) {
      (*made.object())["source_key"] = key;
      database.run("UPDATE pending_ops SET body = ? WHERE op_id = ?", json::encode(*refused), refused_op.text());
      database.run("UPDATE fields SET value = ? WHERE entity_id = ? AND field = 'source_key' AND op_id = ?",
                   json::encode(made["source_key"]), from.text(), refused_op.text());
      project(database, "highlight", from.text());
      transaction.commit();
      return 0;
    }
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
