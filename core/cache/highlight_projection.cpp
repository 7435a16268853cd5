/*
 * Turns the state of a highlight into what lists and search read: its row, its tags and its entry
 * in the full-text index. `project_highlight` builds the highlight anew, compares it with the
 * document stored last time and writes only the parts that differ. The created and deleted marks
 * are read from the row, so they must be written before it is called. Review times are recorded
 * apart from this, one by one.
 */
#include <algorithm>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/cache/entity_rows.h"
#include "core/cache/projection.h"
#include "core/sync/highlight.h"
#include "core/sync/locator.h"
#include "core/sync/review.h"

namespace cache {
namespace {

using model::Highlight;

// What stands. The document only when the highlight was there: all columns and texts stand beside it then.
struct Stored {
  bool is_created = false, is_deleted = false;
  std::string document;
  std::optional<std::string> modified;
};

// A row that is not live gives an empty document, so nothing is taken to stand beside it and a
// highlight that comes back is written in full.
Stored stored_highlight(core::Database& database, std::string_view id) {
  core::Statement row = database.query(
      "SELECT created_hlc IS NOT NULL, deleted, iif(live, doc, ''), modified_hlc FROM highlights WHERE id = ?", id);
  if (!row.next()) return {};
  return {row.integer(0) != 0, row.integer(1) != 0, std::string(row.text(2)), row.optional_text(3)};
}

// The text of a full-text table lies in its table "_content", where c0 is the id. Only there a row is found quickly.
void delete_texts(core::Database& database, std::string_view id) {
  database.run("DELETE FROM highlight_tags WHERE highlight_id = ?", id);
  database.run("DELETE FROM highlights_fts WHERE rowid IN (SELECT id FROM highlights_fts_content WHERE c0 = ?)", id);
}

// All old tags go first, so that dropped ones do not linger. The lower-case form is stored beside
// the tag as it was written.
void write_tags(core::Database& database, std::string_view id, const std::vector<std::string>& tags) {
  database.run("DELETE FROM highlight_tags WHERE highlight_id = ?", id);
  for (const std::string& tag : tags)
    database.run("INSERT OR IGNORE INTO highlight_tags(highlight_id, tag, tag_fold) VALUES (?, ?, ?)", id, tag,
                 core::lower(tag));
}

// The inner SELECT finds the row that the highlight has in the index. For a new highlight it gives
// null, and SQLite picks a row number.
void write_texts(core::Database& database, std::string_view id, const Highlight& highlight) {
  // In place, since each DELETE makes SQLite write out the changes of the text index that it has collected.
  database.run(
      "REPLACE INTO highlights_fts(rowid, id, text, note, source_title, tags) "
      "VALUES ((SELECT id FROM highlights_fts_content WHERE c0 = ?1), ?1, ?2, ?3, ?4, ?5)",
      id, highlight.text, highlight.note.value_or(""), highlight.source_title.value_or(""),
      core::joined(highlight.tags, " "));
}

bool has_same_texts(const Highlight& a, const Highlight& b) {
  return std::tie(a.text, a.note, a.source_title, a.tags) == std::tie(b.text, b.note, b.source_title, b.tags);
}

// Compares what `write_row` stores, apart from the favourite mark and the due date, which
// `project_highlight` updates by themselves. A column added there must be added here too, or its
// changes can go unwritten.
bool has_same_origin(const Highlight& a, const Highlight& b) {
  const auto columns = [](const Highlight& of) {
    return std::tie(of.book_id, of.source, of.source_key, of.source_title, of.kind, of.hidden_at_source,
                    of.highlighted_at, of.location, of.deleted);
  };
  return columns(a) == columns(b);
}

std::optional<std::string> due(const Highlight& highlight) {
  return highlight.review ? std::optional(highlight.review->due) : std::nullopt;
}

// The deleted mark decides first: a deleted row gets live 0 whatever it had. Otherwise 2 stays 2,
// and 0 becomes 1 again.
void write_row(core::Database& database, std::string_view id, const Highlight& highlight,
               const std::optional<std::string>& modified, std::string_view document) {
  // A live value of 2 hides a highlight whose deletion can still be undone.
  database.run(
      "UPDATE highlights SET live = CASE WHEN deleted <> 0 THEN 0 WHEN live = 2 THEN 2 ELSE 1 END, book_id = ?2, "
      "source = ?3, source_key = nullif(?4, ''), source_title = ?5, kind = ?6, favourite = ?7, hidden_at_source = ?8, "
      "due = ?9, highlighted_at = ?10, loc_sort = ?11, modified_hlc = ?12, doc = ?13 WHERE id = ?1",
      id, highlight.book_id ? std::optional(highlight.book_id->text()) : std::nullopt, highlight.source,
      highlight.source_key, highlight.source_title.value_or(""), highlight.kind, highlight.favourite,
      highlight.hidden_at_source, due(highlight), highlight.highlighted_at,
      highlight.location ? core::sync::sort_key(*highlight.location) : std::nullopt, modified, document);
}

}  // namespace

// The steps build on each other: read what stands, build the new highlight, stop if nothing
// changed, then write the row and after it the tags and texts.
void project_highlight(core::Database& database, std::string_view id) {
  const Stored before = stored_highlight(database, id);
  const model::Id known = model::Id::parse(id);
  if (!before.is_created || !known) return;  // there are no rows yet

  const model::EntityState state = read_entity(database, id);
  Highlight highlight = core::sync::read_highlight(known, state);
  // `read_entity` leaves `deleted` empty, so the mark has to come from the row.
  highlight.deleted = before.is_deleted;
  std::optional<model::Hlc> newest;
  // An empty optional sorts below any stamp, so the first field always replaces it. Only fields
  // count: a change to a set alone does not move this stamp.
  for (const auto& [name, field] : state.fields) newest = std::max(newest, std::optional(field.hlc));
  const auto modified = newest ? std::optional(newest->text()) : std::nullopt;
  const std::string document = json::encode(highlight);
  // Both are compared, because a field written again with the same value moves the stamp but may
  // leave the document as it was.
  if (document == before.document && modified == before.modified) return;

  // What stays the same is left alone: these rows lie in many indexes.
  std::optional<Highlight> old(std::in_place);
  json::Error unread;
  // An empty or unreadable document leaves `old` without a value, and every part below is then
  // written afresh.
  if (!json::decode(before.document, *old, unread)) old.reset();
  if (!old || !has_same_origin(*old, highlight)) {
    write_row(database, id, highlight, modified, document);
  } else {
    // Enough for a changed note, for example: the document and stamp are updated here and the text
    // index further down, but no other column.
    database.run("UPDATE highlights SET modified_hlc = ?2, doc = ?3 WHERE id = ?1", id, modified, document);
    if (old->favourite != highlight.favourite || due(*old) != due(highlight))
      database.run("UPDATE highlights SET favourite = ?2, due = ?3 WHERE id = ?1", id, highlight.favourite,
                   due(highlight));
  }
  // Tags and texts go, while the row stays with its document, so that a deleted highlight can
  // still be shown.
  if (highlight.deleted) return delete_texts(database, id);
  if (!old || old->tags != highlight.tags) write_tags(database, id, highlight.tags);
  if (!old || !has_same_texts(*old, highlight)) write_texts(database, id, highlight);
}

// A value that yields no review time leaves no row. The operation's id is stored with the time,
// and a row that is already there is kept.
void record_review(core::Database& database, std::string_view op_id, std::string_view hlc, const json::Value& value) {
  if (const auto at = core::sync::review_time(hlc, value))
    database.run("INSERT OR IGNORE INTO highlight_reviews(op_id, at) VALUES (?, ?)", op_id, *at);
}

}  // namespace cache
