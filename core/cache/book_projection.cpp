/*
 * Brings what the tables hold for one book in line with its synced fields. The fields become one
 * document, whose JSON text is both kept in books.doc and compared with the text that already
 * stands there. If the two are equal, at most modified_hlc is written. Otherwise the old text is
 * decoded, and the title, the authors, the sets and the full-text row are touched only where old
 * and new differ. The row in books must exist beforehand, since it is only updated here, and its
 * deleted column is left alone.
 */
#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <utility>

#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/cache/entity_rows.h"
#include "core/cache/projection.h"
#include "core/cache/text.h"
#include "core/model/library/book.h"
#include "core/model/library/texts.h"
#include "core/sync/book_fields.h"
#include "core/sync/layered.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace cache {
namespace {

// The order matters: the metadata has to be in place before the genres are worked out, since
// book_genres is given its subjects.
model::BookDocument document(const model::EntityState& book) {
  using core::sync::text_of;
  using core::sync::value_of;
  model::BookDocument document;
  std::vector<std::string> catalog_subjects;
  if (auto layers = core::sync::layered_metadata(book)) {
    document.metadata = std::move(layers->effective);
    // Kept apart from the effective subjects because book_genres takes both lists. Without a
    // catalog layer this one stays empty.
    if (layers->catalog) catalog_subjects = std::move(layers->catalog->subjects);
  } else {
    document.metadata.tags = core::sync::members(book, "tags");  // its file is still to be read
  }
  document.collections = core::sync::members(book, "collections");
  document.status = text_of(book, "status");
  document.blake3 = text_of(book, "blake3");
  document.size = value_of(book, "size").integer();
  document.media_type = text_of(book, "media_type");
  const std::string* work = value_of(book, "catalog_link")["work_id"].text();
  // A book without a link is parsed as an empty text; work_id is set only if the resulting id
  // tests true.
  if (const model::Id id = model::Id::parse(work ? *work : "")) document.work_id = id;
  if (const std::string* cover = value_of(book, "cover")["blake3"].text()) document.cover_version = *cover;
  document.protection = core::sync::protection(book);
  auto genres = core::sync::book_genres(book, document.metadata.subjects, catalog_subjects);
  document.genres = std::move(genres.genres);
  document.hidden_genres = std::move(genres.hidden);
  document.other_subjects = std::move(genres.other_subjects);
  return document;
}

bool is_shelved(core::Database& database, const model::Id& work) {
  return database.query("SELECT 1 FROM shelved_works WHERE id = ? AND deleted = 0", work.text()).next();
}

// Null stays null, so the folded column is NULL too. The series facets rely on that to pass over
// books without a series.
std::optional<std::string> lower(const std::optional<std::string>& text) {
  return text ? std::optional(core::lower(*text)) : std::nullopt;
}

// What stands.
struct StoredBook {
  std::string document;
  std::optional<std::string> modified;
};
// Without a row the document is empty text, which is no JSON, so read_document then gives nothing.
StoredBook stored_book(core::Database& database, std::string_view id) {
  core::Statement row = database.query("SELECT doc, modified_hlc FROM books WHERE id = ?", id);
  return row.next() ? StoredBook{std::string(row.text(0)), row.optional_text(1)} : StoredBook();
}

// Nothing for a new book, and for one whose rows are all to be made anew.
std::optional<model::BookDocument> read_document(std::string_view text) {
  // The error is dropped on purpose of the result: a damaged document counts as none, and all rows
  // are written anew.
  json::Error unread;
  model::BookDocument document;
  return text != "{}" && json::decode(text, document, unread) ? std::optional(std::move(document)) : std::nullopt;
}

// search() compares sort_title with the sort_key of the words sought, so both sides must go on
// using the same function.
void write_title(core::Database& database, std::string_view id, std::string_view title) {
  database.run("UPDATE books SET title = ?2, title_fold = ?3, sort_title = ?4 WHERE id = ?1", id, title,
               core::lower(title), sort_key(title));
}

// Replaced as a whole, because a change in order moves the positions. Position 0 is the author by
// whom lists are sorted. A sort equal to the name means that the book gave none, and the queries
// then look for a better one.
void write_authors(core::Database& database, std::string_view id, const std::vector<model::Author>& authors) {
  database.run("DELETE FROM book_authors WHERE book_id = ?", id);
  int position = 0;
  for (const auto& [name, sort] : authors)
    database.run("INSERT INTO book_authors(book_id, position, name, name_fold, sort) VALUES (?, ?, ?, ?, ?)", id,
                 position++, name, core::lower(name), sort.value_or(name));
}

using Element = std::pair<std::string_view, std::string_view>;  // with the name of its set
// The pairs are views into `book`, which must outlive the set. A tag listed twice becomes one
// element, while the same word as tag and as genre stays two.
std::set<Element> elements(const model::BookDocument& book) {
  const std::pair<std::string_view, const std::vector<std::string>&> sets[] = {
      {"tags", book.metadata.tags},
      {"collections", book.collections},
      {"genres", book.genres},
      {"subjects", book.other_subjects},
  };
  std::set<Element> elements;
  for (const auto& [set, members] : sets)
    for (const std::string& member : members) elements.emplace(set, member);
  return elements;
}

// Writes only the difference. With tags a, b stored and b, c wanted, a is deleted, c inserted and
// b not touched. `stored` must be what the table really holds, or rows are left over or inserted
// twice.
void write_sets(core::Database& database, std::string_view id, const std::set<Element>& stored,
                const std::set<Element>& wanted) {
  for (const auto& [set, element] : stored)
    if (!wanted.contains({set, element}))
      database.run("DELETE FROM book_sets WHERE book_id = ? AND field = ? AND element = ?", id, set, element);
  for (const auto& [set, element] : wanted)
    if (!stored.contains({set, element}))
      database.run("INSERT INTO book_sets(book_id, field, element, element_fold) VALUES (?, ?, ?, ?)", id, set, element,
                   core::lower(element));
}

// What searches find: title, authors, series, tags, description.
using Texts = std::array<std::string, 5>;
// Tags, genres and subjects share one column, joined by blanks: the tag "sf" and the genre
// "Fiction" give "sf Fiction".
Texts texts(const model::BookDocument& book) {
  const model::BookMetadata& metadata = book.metadata;
  std::string tags;
  for (const auto* list : {&metadata.tags, &book.genres, &metadata.subjects})
    for (const std::string& tag : *list) tags.append(tags.empty() ? "" : " ").append(tag);
  return {metadata.title, core::joined(model::author_names(metadata)), metadata.series ? metadata.series->name : "",
          std::move(tags), core::joined(model::paragraphs(metadata.description.value_or("")), " ")};
}

// For a book that has no row yet the inner SELECT gives NULL, and SQLite then picks a new rowid,
// so the first write takes the same path as later ones.
void write_texts(core::Database& database, std::string_view id, const Texts& texts) {
  const auto& [title, authors, series, tags, description] = texts;
  // In place: SQLite collects such changes, while each DELETE makes it write out what it has collected. The row is
  // found by its id in the table that holds the texts; the full-text table would read them all.
  database.run(
      "REPLACE INTO books_fts(rowid, id, title, authors, series, tags, description) "
      "VALUES ((SELECT id FROM books_fts_content WHERE c0 = ?1), ?1, ?2, ?3, ?4, ?5, ?6)",
      id, title, authors, series, tags, description);
}

}  // namespace

void project_book(core::Database& database, std::string_view id) {
  const model::EntityState state = read_entity(database, id);
  model::BookDocument book = document(state);
  // For a shelved work the collections are merged with those of the work's own entity. This has to
  // happen before the document is encoded, or the comparison below would miss the change.
  if (book.work_id && is_shelved(database, *book.work_id))
    book.collections = core::sync::merged_collections(state, read_entity(database, book.work_id->text()));
  // An empty optional is less than any stamp, so the first field always replaces it. A book
  // without fields gets NULL.
  std::optional<model::Hlc> newest;
  for (const auto& [name, field] : state.fields) newest = std::max(newest, std::optional(field.hlc));
  const auto modified = newest ? std::optional(newest->text()) : std::nullopt;

  // All other columns and rows follow from the document.
  const std::string text = json::encode(book);
  const StoredBook before = stored_book(database, id);
  if (before.document == text) {
    // The stamp is no part of the document, so it can change while the text stays the same.
    if (before.modified != modified) database.run("UPDATE books SET modified_hlc = ? WHERE id = ?", modified, id);
    return;
  }

  const std::optional<model::BookDocument> old = read_document(before.document);
  const model::BookMetadata& metadata = book.metadata;
  std::string author_sort;
  // The first author decides. Without authors this stays empty, which order_by turns into null so
  // that such books come last.
  if (!metadata.authors.empty()) author_sort = metadata.authors[0].sort.value_or(metadata.authors[0].name);
  std::optional<std::string> series;
  std::optional<double> series_index;
  if (metadata.series) std::tie(series, series_index) = std::tie(metadata.series->name, metadata.series->index);

  // This stores the new text before the rows that follow from it are written, and no transaction
  // is opened here. The caller needs one around the whole: after a stop halfway, the next call
  // would find equal texts and return early.
  database.run(
      "UPDATE books SET authors = ?2, author_sort = ?3, series = ?4, series_fold = ?5, series_index = ?6, "
      "language_fold = ?7, publisher_fold = ?8, published_fold = ?9, description_fold = ?10, status_fold = ?11, "
      "media_type_fold = ?12, size = ?13, blake3 = ?14, modified_hlc = ?15, doc = ?16 WHERE id = ?1",
      id, core::joined(model::author_names(metadata)), core::folded(author_sort), series, lower(series), series_index,
      lower(metadata.language), lower(metadata.publisher), lower(metadata.published), lower(metadata.description),
      lower(book.status), lower(book.media_type), book.size, book.blake3, modified, text);

  // What stays the same is left alone: it lies in many indexes.
  if (!old || old->metadata.title != metadata.title) write_title(database, id, metadata.title);
  if (!old || old->metadata.authors != metadata.authors) write_authors(database, id, metadata.authors);
  // Without an old document nobody knows which rows are left. They all go, so that the empty set
  // passed below is true.
  if (!old) database.run("DELETE FROM book_sets WHERE book_id = ?", id);
  write_sets(database, id, old ? elements(*old) : std::set<Element>(), elements(book));
  // All five texts are compared at once; a new size or cover alone leaves the full-text row as it
  // is.
  if (const Texts found = texts(book); !old || texts(*old) != found) write_texts(database, id, found);
}

}  // namespace cache
