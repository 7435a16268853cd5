/*
 * Brings the database of the cache to the newest schema. Numbered steps run first, each in a
 * transaction of its own together with the version that it reaches, so a stop between two steps
 * loses nothing. A last transaction follows on every call, also when no step was due: it sets up
 * what needs no version and renews rows that older programs wrote. Markers in the meta table tell
 * which of that costly work is still to be done. They change in the same transaction as the work,
 * so a failure leaves them as they were and the next call tries again.
 */
#include "core/cache/schema.h"

#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "core/base/log.h"
#include "core/cache/error.h"
#include "core/cache/projection.h"
#include "core/cache/text.h"

namespace cache {
namespace {

// Tells migrate what else a step calls for, in the step's own transaction. With log_again the
// cursor is cleared at once. With projection only a note is left, so that a database which passes
// several such steps has its rows made anew once, at the end.
enum class After {
  nothing,
  log_again,  // the step adds kinds of entities: the service's log is read from its start, for what was passed over
  projection  // the rows for lists and searches are made anew
};
// The SQL may be empty. Such a step raises the version only for the sake of its After value.
struct Step {
  const char* sql;
  After after = After::nothing;
};

// Step N leads to version N. Steps that were released never change; the texts "IF NOT EXISTS" of the first one are for
// databases that older programs made without a version.
constexpr Step steps[] = {
    {R"(
CREATE TABLE IF NOT EXISTS meta(key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS books(id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS fields(
  entity_id TEXT NOT NULL, field TEXT NOT NULL, value TEXT NOT NULL, hlc TEXT NOT NULL, op_id TEXT NOT NULL,
  PRIMARY KEY (entity_id, field));
CREATE TABLE IF NOT EXISTS applied_ops(op_id TEXT PRIMARY KEY);
CREATE VIRTUAL TABLE IF NOT EXISTS books_fts USING fts5(id UNINDEXED, title, authors);
)"},
    {R"(
ALTER TABLE books ADD COLUMN title TEXT NOT NULL DEFAULT '';
ALTER TABLE books ADD COLUMN title_fold TEXT NOT NULL DEFAULT '';
ALTER TABLE books ADD COLUMN sort_title TEXT NOT NULL DEFAULT '';
ALTER TABLE books ADD COLUMN authors TEXT NOT NULL DEFAULT '';
ALTER TABLE books ADD COLUMN author_sort TEXT NOT NULL DEFAULT '';
ALTER TABLE books ADD COLUMN series TEXT;
ALTER TABLE books ADD COLUMN series_fold TEXT;
ALTER TABLE books ADD COLUMN series_index REAL;
ALTER TABLE books ADD COLUMN language_fold TEXT;
ALTER TABLE books ADD COLUMN publisher_fold TEXT;
ALTER TABLE books ADD COLUMN published_fold TEXT;
ALTER TABLE books ADD COLUMN description_fold TEXT;
ALTER TABLE books ADD COLUMN status_fold TEXT;
ALTER TABLE books ADD COLUMN media_type_fold TEXT;
ALTER TABLE books ADD COLUMN size INTEGER;
ALTER TABLE books ADD COLUMN blake3 TEXT;
ALTER TABLE books ADD COLUMN created_hlc TEXT;
ALTER TABLE books ADD COLUMN modified_hlc TEXT;
ALTER TABLE books ADD COLUMN doc TEXT NOT NULL DEFAULT '{}';
CREATE TABLE book_authors(
  book_id TEXT NOT NULL, position INTEGER NOT NULL, name TEXT NOT NULL, name_fold TEXT NOT NULL, sort TEXT NOT NULL,
  PRIMARY KEY (book_id, position));
CREATE INDEX book_authors_name ON book_authors(name_fold);
CREATE TABLE set_adds(
  entity_id TEXT NOT NULL, field TEXT NOT NULL, element TEXT NOT NULL, tag TEXT NOT NULL,
  PRIMARY KEY (entity_id, field, tag));
CREATE INDEX set_adds_element ON set_adds(entity_id, field, element);
CREATE TABLE set_removes(
  entity_id TEXT NOT NULL, field TEXT NOT NULL, tag TEXT NOT NULL, PRIMARY KEY (entity_id, field, tag));
CREATE TABLE book_sets(
  book_id TEXT NOT NULL, field TEXT NOT NULL, element TEXT NOT NULL, element_fold TEXT NOT NULL,
  PRIMARY KEY (book_id, field, element));
CREATE INDEX book_sets_fold ON book_sets(field, element_fold);
CREATE TABLE pending_ops(
  op_id TEXT PRIMARY KEY, hlc TEXT NOT NULL, entity_id TEXT NOT NULL, body TEXT NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0, last_error TEXT, parked INTEGER NOT NULL DEFAULT 0);
CREATE INDEX pending_ops_hlc ON pending_ops(parked, hlc);
CREATE INDEX pending_ops_entity ON pending_ops(entity_id);
CREATE TABLE blobs(
  hash TEXT PRIMARY KEY, kind TEXT NOT NULL, size INTEGER NOT NULL, book_id TEXT, pinned INTEGER NOT NULL DEFAULT 0,
  pending_upload INTEGER NOT NULL DEFAULT 0, last_access INTEGER NOT NULL);
CREATE INDEX blobs_lru ON blobs(pinned, pending_upload, last_access);
CREATE INDEX blobs_book ON blobs(book_id);
CREATE TABLE smart_shelves(
  id TEXT PRIMARY KEY, name TEXT NOT NULL, query TEXT NOT NULL, sort TEXT NOT NULL DEFAULT 'title',
  position INTEGER NOT NULL DEFAULT 0);
DROP TABLE books_fts;
CREATE VIRTUAL TABLE books_fts USING fts5(
  id UNINDEXED, title, authors, series, tags, description, tokenize = 'unicode61 remove_diacritics 2');
)",
     After::projection},
    {"", After::projection},
    {R"(
CREATE TABLE highlights(
  id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT, modified_hlc TEXT,
  live INTEGER NOT NULL DEFAULT 0, book_id TEXT, source TEXT NOT NULL DEFAULT '', source_key TEXT,
  kind TEXT NOT NULL DEFAULT 'highlight', favourite INTEGER NOT NULL DEFAULT 0,
  hidden_at_source INTEGER NOT NULL DEFAULT 0, due TEXT, highlighted_at TEXT, loc_sort REAL,
  source_title TEXT NOT NULL DEFAULT '', doc TEXT NOT NULL DEFAULT '{}');
CREATE INDEX highlights_book ON highlights(live, book_id);
CREATE INDEX highlights_source_key ON highlights(source_key);
CREATE INDEX highlights_due ON highlights(live, due);
CREATE TABLE highlight_tags(
  highlight_id TEXT NOT NULL, tag TEXT NOT NULL, tag_fold TEXT NOT NULL, PRIMARY KEY (highlight_id, tag));
CREATE INDEX highlight_tags_fold ON highlight_tags(tag_fold);
CREATE VIRTUAL TABLE highlights_fts USING fts5(
  id UNINDEXED, text, note, source_title, tags, tokenize = 'unicode61 remove_diacritics 2');
)",
     After::log_again},
    {R"(
CREATE TABLE reading_events(
  id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT, live INTEGER NOT NULL DEFAULT 0,
  book_id TEXT, at TEXT, doc TEXT NOT NULL DEFAULT '{}');
CREATE INDEX reading_events_book ON reading_events(live, book_id);
CREATE TABLE settings(id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT);
)",
     After::log_again},
    {"", After::projection},
    {R"(
CREATE TABLE page_cache(
  account TEXT NOT NULL, kind TEXT NOT NULL, key TEXT NOT NULL, body TEXT NOT NULL, size INTEGER NOT NULL,
  fetched_at INTEGER NOT NULL, last_access INTEGER NOT NULL, PRIMARY KEY (account, kind, key));
CREATE INDEX page_cache_lru ON page_cache(last_access);
)"},
    {"CREATE TABLE shelved_works(id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT);",
     After::log_again},
    {R"(
CREATE TABLE highlight_reviews(op_id TEXT PRIMARY KEY, at INTEGER NOT NULL);
CREATE INDEX highlight_reviews_at ON highlight_reviews(at);
)",
     After::log_again},
    {"CREATE TABLE collections(id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT);",
     After::log_again},
    {"CREATE TABLE reading_sessions(id TEXT PRIMARY KEY, deleted INTEGER NOT NULL DEFAULT 0, created_hlc TEXT);",
     After::log_again},
    {"", After::projection},
};
// Follows from the length of the table, now 12. A new step therefore belongs at the end: one put
// in between would shift the numbers of those behind it, and databases that are past that number
// would never run it.
constexpr std::int64_t newest = std::size(steps);

// The ids of edits that wait for the service stay known: they are applied already.
constexpr const char* read_log_again = R"(
DELETE FROM meta WHERE key = 'sync.cursor';
DELETE FROM applied_ops WHERE op_id NOT IN (SELECT op_id FROM pending_ops);
)";

// Stands while the rows for lists and searches are older than the schema.
constexpr const char* note_projection = "INSERT OR REPLACE INTO meta(key, value) VALUES ('schema.project', '1');";

// One letter is in most books. Without an index of its own, each search for it gathers thousands of words. As other
// indexes, this one needs no version.
constexpr const char* index_letters = R"(
ALTER TABLE books_fts RENAME TO books_fts_before;
CREATE VIRTUAL TABLE books_fts USING fts5(
  id UNINDEXED, title, authors, series, tags, description, prefix = '1', tokenize = 'unicode61 remove_diacritics 2');
INSERT INTO books_fts(rowid, id, title, authors, series, tags, description)
  SELECT rowid, id, title, authors, series, tags, description FROM books_fts_before;
DROP TABLE books_fts_before;
)";

// Older programs sorted "Émile" behind "Zola", and Persian letters behind the Arabic ones. They can still read what
// this leaves.
constexpr const char* fold_names = R"(
UPDATE books SET sort_title = folded(sort_title) WHERE length(sort_title) < length(CAST(sort_title AS BLOB));
UPDATE books SET author_sort = folded(author_sort) WHERE length(author_sort) < length(CAST(author_sort AS BLOB));
)";

// What older programs don't know of does them no harm, so it needs no version.
constexpr const char* notes = R"(
CREATE TABLE IF NOT EXISTS owed(
  number INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT NOT NULL, about TEXT NOT NULL, details TEXT NOT NULL,
  UNIQUE (kind, about));
INSERT OR IGNORE INTO owed(kind, about, details)
  SELECT 'status', moved.value, '' FROM meta, json_each(meta.value) AS moved
  WHERE meta.key = 'sync.moved_statuses' AND json_valid(meta.value);
INSERT OR REPLACE INTO owed(kind, about, details)
  SELECT 'sent_note', json_extract(note.value, '$.entity') || ' ' || json_extract(note.value, '$.entity_id') || ' ' ||
    json_extract(note.value, '$.field'), note.value
  FROM meta, json_each(meta.value) AS note WHERE meta.key = 'sync.sent_notes' AND json_valid(meta.value);
DELETE FROM meta WHERE key IN ('sync.moved_statuses', 'sync.sent_notes');
)";

// Indexes need no version: programs that do not know them keep them up to date. The text of a full-text table lies in
// its table "_content", where c0 is the id; without an index there, replacing one text reads them all.
constexpr const char* indexes = R"(
CREATE INDEX IF NOT EXISTS books_fts_by_id ON books_fts_content(c0);
CREATE INDEX IF NOT EXISTS highlights_fts_by_id ON highlights_fts_content(c0);
CREATE INDEX IF NOT EXISTS books_title ON books(deleted, sort_title, id);
CREATE INDEX IF NOT EXISTS books_added ON books(deleted, created_hlc, id);
CREATE INDEX IF NOT EXISTS books_gone ON books(id) WHERE deleted <> 0;
CREATE INDEX IF NOT EXISTS books_status ON books(status_fold);
CREATE INDEX IF NOT EXISTS books_work ON books(json_extract(doc, '$.work_id')) WHERE json_valid(doc);
CREATE INDEX IF NOT EXISTS books_series ON books(series_fold, id) WHERE series_fold IS NOT NULL;
CREATE INDEX IF NOT EXISTS books_series_not_ascii ON books(series_fold, id)
  WHERE length(series_fold) < length(CAST(series_fold AS BLOB));
CREATE INDEX IF NOT EXISTS book_authors_not_ascii ON book_authors(name_fold, book_id)
  WHERE length(name_fold) < length(CAST(name_fold AS BLOB));
CREATE INDEX IF NOT EXISTS book_authors_sorted ON book_authors(name_fold, sort) WHERE sort <> name;
CREATE INDEX IF NOT EXISTS books_links ON books(
  id, deleted, blake3, json_extract(doc, '$.work_id'), json_extract(doc, '$.cover_version')) WHERE json_valid(doc);
CREATE INDEX IF NOT EXISTS book_sets_facet ON book_sets(field, element_fold, element, book_id);
CREATE INDEX IF NOT EXISTS fields_of_books ON fields(value) WHERE field = 'work_id' OR field = 'book_id';
CREATE INDEX IF NOT EXISTS fields_of_reading ON fields(value) WHERE field = 'reading_status' OR field = 'finished_at';
CREATE INDEX IF NOT EXISTS suggested_works ON fields(json_extract(value, '$.work_id'))
  WHERE field = 'catalog_suggestion' AND json_valid(value);
CREATE INDEX IF NOT EXISTS highlights_newest ON highlights(live, highlighted_at DESC, created_hlc DESC, id, kind);
CREATE INDEX IF NOT EXISTS highlights_count ON highlights(live, kind, favourite, book_id);
CREATE INDEX IF NOT EXISTS highlights_unreviewed ON highlights(favourite DESC, created_hlc, id)
  WHERE live = 1 AND due IS NULL AND kind <> 'bookmark';
)";

// Older programs sorted "Vol. 10" before "Vol. 9" and "¿Qué?" before "A", took novels for what they are about, searched
// descriptions with their tags, and knew an author "Unknown". What stays the same is passed over.
void renew_books(core::Database& database) {
  // The titles are gathered first, so that no query is still reading the books table while its
  // rows are updated. They pass through C++ because sort_key is a function of this program, not of
  // SQL.
  std::vector<std::pair<std::string, std::string>> books;
  for (core::Statement row = database.query("SELECT id, title FROM books WHERE title <> ''"); row.next();)
    books.emplace_back(row.text(0), row.text(1));
  // json_remove fails on text that isn't JSON, hence json_valid. Books without a description have
  // NULL in description_fold, which LIKE doesn't match, so they stay untouched.
  database.run(
      "UPDATE books SET doc = json_remove(doc, '$.metadata.description') "
      "WHERE description_fold LIKE '%<%' AND json_valid(doc)");
  // The second condition leaves rows alone whose key is right already, which spares writing them
  // and their entries in the books_title index.
  for (const auto& [id, title] : books)
    database.run("UPDATE books SET sort_title = ?2 WHERE id = ?1 AND sort_title <> ?2", id, sort_key(title));
  database.run("DELETE FROM meta WHERE key = 'projected.books'");
}

}  // namespace

// Has to succeed before other code relies on the tables. It may be called on a new, an old or a
// current database. On a current one the loop does nothing, and the statements after it find most
// of their work done.
void migrate(core::Database& database) {
  std::int64_t version = 0;
  {
    // A new file has user_version 0, as do databases made without a version, so both begin at the
    // first step. The braces end the query before the steps run, since SQLite can refuse to drop a
    // table while a statement is still open.
    core::Statement row = database.query("PRAGMA user_version");
    if (row.next()) version = row.integer(0);
  }
  // Thrown before anything is written, so a database from a newer program, say of version 13 when
  // 12 is the newest here, stays as it is.
  if (version > newest) throw CacheError::schema_too_new(version, newest);

  for (; version < newest; ++version) {
    // The index is the version that the database has now: at version 4, steps[4] is the fifth step
    // and leads to version 5.
    const Step& step = steps[version];
    core::Transaction transaction(database);
    database.script(step.sql);
    // Forgets which edits were applied, except for those still waiting, so that the log can be
    // applied from its start. The script reads pending_ops, which the second step creates; a step
    // before that could not ask for it.
    if (step.after == After::log_again) database.script(read_log_again);
    // The note lies in the database, not in a variable. If the program stops before the rows are
    // made anew, the next start still finds it.
    if (step.after == After::projection) database.script(note_projection);
    database.script("PRAGMA user_version = " + std::to_string(version + 1));
    transaction.commit();
    core::log(core::Level::info, "qvl_cache", "client cache migrated", {{"version", version + 1}});
  }

  // Everything from here on is committed together or not at all, so the statements below may rely
  // on each other's results.
  core::Transaction transaction(database);
  // SQLite keeps the text of each CREATE statement, and the word "prefix" in it tells the new
  // table from the one of the second step. A new database gets the old form first, too, and has it
  // replaced here while it is empty.
  const bool has_letters =
      database.query("SELECT 1 FROM sqlite_schema WHERE name = 'books_fts' AND instr(sql, 'prefix')").next();
  // Has to come before the indexes. books_fts_by_id belongs to the content table of books_fts and
  // goes when the old table is dropped; the script of indexes then makes it again for the new one.
  if (!has_letters) database.script(index_letters);
  // Moves two lists from meta to rows of owed and deletes them there, so a second run finds
  // nothing to move. The column about is built from entity, id and field: "book", "7" and "title"
  // give "book 7 title". As kind and about are unique together, two notes on the same field leave
  // one row.
  database.script(notes);
  // IF NOT EXISTS goes by the name alone, so an index whose definition changes needs a new name,
  // or existing databases keep the old form. SQLite uses an index on an expression or with a WHERE
  // only for queries that fit it: for books_work they must have the same json_extract and imply
  // json_valid(doc).
  database.script(indexes);
  // Counts a change when the marker is missing (inserted) or has another value, such as '5'
  // (updated). When it is '6' already, the WHERE holds the update back and the count is 0. To have
  // the block run once more in every database, the value must change in both the text here and
  // nowhere else: excluded.value is the inserted one.
  if (database.run("INSERT INTO meta(key, value) VALUES ('schema.folded', '6') "
                   "ON CONFLICT(key) DO UPDATE SET value = excluded.value WHERE value <> excluded.value") > 0) {
    // Picks names that aren't plain ASCII: "Émile" has 5 characters but 6 bytes, while "Zola" has
    // 4 of each. SQLite has no function folded of its own, so the connection must provide it. For
    // books with a title, renew_books then works out sort_title again from the title itself.
    database.script(fold_names);
    renew_books(database);
  }
  // The deletion is both the test and the clearing of the note. If project_all throws, the
  // transaction isn't committed and the note stands again. By now all tables and indexes are in
  // their newest form, which the rows are written for.
  if (database.run("DELETE FROM meta WHERE key = 'schema.project'") > 0) project_all(database);
  project_outgrown(database);
  transaction.commit();
}

}  // namespace cache
