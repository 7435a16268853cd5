/*
 * Settles a refused edit of one highlight, from, that conflicts with another one, to. If the
 * refused edit made a highlight that differs from the known one, it gets another source_key and
 * stays in the queue under its own id. Otherwise its creation is dropped, the other waiting edits
 * move to the known highlight, and what that one lacks is added as new edits. The rows of from are
 * then deleted and the moved edits applied. All of it is one transaction, so queue and tables
 * change together.
 */
#include <algorithm>

#include "core/cache/apply.h"
#include "core/cache/cache.h"
#include "core/cache/error.h"
#include "core/cache/projection.h"
#include "core/model/reading/notes.h"
#include "core/sync/edits.h"
#include "core/sync/highlight.h"
#include "core/sync/op.h"

namespace cache {

namespace {

std::string text_in(const json::Value& made, std::string_view field) {
  const std::string* text = made[field].text();
  return text ? *text : "";
}

std::string notes_of_both(const model::Highlight& known, const json::Value& made) {
  return model::joined_notes(known.note.value_or(""), text_in(made, "note"));
}

bool has_edit(const core::sync::Edits& queued, std::string_view field) {
  return std::ranges::any_of(queued, [&](const model::SyncOp& op) { return op.field == field; });
}

// Keys tell where a highlight begins. Another one, or one of another volume, may begin there. Of the same one, either
// has all of the passage that the other has: it may have been lengthened on the e-reader before this computer read it,
// or after. Notes alone, and those that were edited here, must be alike, too.
bool is_same(const model::Highlight& known, const json::Value& made, const core::sync::Edits& queued) {
  using core::sync::normalise_addition;
  // Either way round counts: "one two" and "one two three" match. An empty string is part of any
  // other, so a missing note matches every note.
  const auto is_part = [](const std::string& one, const std::string& other) {
    return one.contains(other) || other.contains(one);
  };
  const std::string text = text_in(made, "text");
  // Differing notes are no obstacle if they can be joined: there is a passage to go by, the known
  // highlight still stands, no waiting edit sets the note, and the joined text is within
  // longest_text.
  const bool can_join = !text.empty() && !known.deleted && !has_edit(queued, "note") &&
                        notes_of_both(known, made).size() <= core::sync::longest_text;
  return is_part(known.text, text) && (can_join || is_part(known.note.value_or(""), text_in(made, "note"))) &&
         normalise_addition(text_in(made, "source_title")) == normalise_addition(known.source_title.value_or(""));
}

// What the known one lacks, unless it has been edited here.
core::sync::Edits lengthen(const model::Highlight& known, const json::Value& made, const core::sync::Edits& queued) {
  core::sync::Edits edits;
  const auto set = [&](const std::string& field, const json::Value& value) {
    if (!value.is_null() && !has_edit(queued, field))
      edits.push_back(core::sync::set_field("highlight", known.id.text(), field, value));
  };
  if (known.deleted) return edits;
  // Sizes are in bytes: 7 for "one two" against 13 for "one two three", so the longer text is set,
  // with its location. A shorter or equal text leaves both as they are.
  if (text_in(made, "text").size() > known.text.size()) set("text", made["text"]), set("location", made["location"]);
  if (const std::string note = notes_of_both(known, made); note != known.note.value_or("")) set("note", note);
  return edits;
}

}  // namespace

std::uint32_t Cache::repoint_highlight(const Id& from, const Id& to, const Id& refused_op) {
  // The rows of from are deleted further down, which here would be those of the target itself.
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
  // The refused edit may be gone from the queue or unreadable. Then is_made_here is false, and
  // refused must not be dereferenced.
  const auto refused = std::ranges::find(queued, refused_op, &model::SyncOp::op_id);
  const bool is_made_here = refused != queued.end() && refused->value.object(),
             is_known = is_made_here && known && is_same(*known, refused->value, queued);
  if (is_made_here && !is_known) {
    json::Value& made = refused->value;
    const std::string taken = text_in(made, "source_key");
    // If key_beside gives back the key that is taken, nothing is rewritten and the edits move to
    // the other highlight as below, but without additions from lengthen.
    const std::string key =
        core::sync::key_beside(taken, text_in(made, "text") + text_in(made, "note") + text_in(made, "source_title"));
    if (key != taken) {
      (*made.object())["source_key"] = key;
      database.run("UPDATE pending_ops SET body = ? WHERE op_id = ?", json::encode(*refused), refused_op.text());
      // The op_id in the condition spares a source_key that a different edit has set since.
      database.run("UPDATE fields SET value = ? WHERE entity_id = ? AND field = 'source_key' AND op_id = ?",
                   json::encode(made["source_key"]), from.text(), refused_op.text());
      project(database, "highlight", from.text());
      transaction.commit();
      return 0;
    }
  }
  // A copy, since refused points into queued and is no longer valid after the erase_if below.
  const json::Value made = is_known ? refused->value : json::Value();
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
    // These edits were applied to from already. Their ids are forgotten so that they can be
    // applied once more, now to the other highlight.
    database.run("DELETE FROM applied_ops WHERE op_id = ?", op.op_id.text());
  }
  // These are new edits, so they get ids and stamps of their own. Being in queued as well, they
  // are applied together with the moved ones.
  for (model::SyncOp& op : is_known ? lengthen(*known, made, queued) : core::sync::Edits()) {
    op.op_id = Id::at(clock_.unix_ms());
    op.hlc = writer->stamps.tick(clock_.unix_ms()).text();
    database.run("INSERT INTO pending_ops(op_id, hlc, entity_id, body) VALUES (?, ?, ?, ?)", op.op_id.text(), op.hlc,
                 op.entity_id, json::encode(op));
    queued.push_back(std::move(op));
  }

  for (const char* rows : {"fields WHERE entity_id", "set_adds WHERE entity_id", "set_removes WHERE entity_id",
                           "highlights WHERE id", "highlight_tags WHERE highlight_id"})
    database.run("DELETE FROM " + std::string(rows) + " = ?", from.text());
  // Goes through the content table because c0 has an index there, while the id column of the
  // full-text table is UNINDEXED and would be scanned.
  database.run("DELETE FROM highlights_fts WHERE rowid IN (SELECT id FROM highlights_fts_content WHERE c0 = ?)",
               from.text());
  apply(database, queued, Malformed::is_skipped);
  transaction.commit();
  // Counts moved and added edits: a refused creation with two later edits and one lengthened text
  // gives 3.
  return static_cast<std::uint32_t>(queued.size());
}

}  // namespace cache
