/*
 * Carries what a Calibre library knows of a book over to its copy here: metadata, tags, ratings
 * and having been read. calibre_copy makes the note for one book and noted_copy reads it back.
 * end_calibre_copy, given the digest of a file, finds a ready copy, applies the note through
 * apply_calibre and stores the copy's id under the book key. That id marks the book as brought, so
 * a later file of the same book isn't applied again. Fields already set and tags already removed
 * here win over Calibre.
 */
#include <algorithm>

#include "core/api_client/books.h"
#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/features/library/calibre_import.h"
#include "core/features/library/edit.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/pass.h"
#include "core/json/codec.h"
#include "core/json/value.h"
#include "core/model/library/texts.h"
#include "core/model/social/history_csv.h"
#include "core/sync/layered.h"
#include "core/sync/op.h"
#include "core/sync/state.h"

namespace features {
namespace {

// Quotes only where needed and doubles inner quotes: 5" disk becomes "5"" disk".
std::string csv_field(std::string_view text) {
  if (text.find_first_of("\n\r\",") == text.npos) return std::string(text);
  std::string quoted = "\"";
  for (const char c : text) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

bool is_blank(const json::Value& value) {
  return value.is_null() || (value.text() && core::trim(*value.text()).empty()) ||
         (value.list() && value.list()->empty());
}

// By the reader, on whatever device, or by an earlier import; also to nothing, or to what the file or the catalog says.
bool is_set(const model::EntityState& book, const std::optional<core::sync::Layered>& layers, std::string_view field) {
  return (layers && layers->field(field)->origin == model::FieldOrigin::edited) ||
         core::sync::read_source(core::sync::value_of(book, field));
}

std::vector<std::string> without_removed(std::vector<std::string> tags, const model::EntityState& book) {
  const auto known = book.sets.find("tags");
  if (known == book.sets.end()) return tags;
  // Looked up trimmed, but kept as written. One recorded removal is enough to hold a tag back.
  std::erase_if(tags, [&](const std::string& tag) {
    const auto found = known->second.find(std::string(core::trim(tag)));
    return found != known->second.end() && !found->second.removed.empty();
  });
  return tags;
}

}  // namespace

JSON_DOCUMENT(CalibreCopy, F(book_key), F(was_here), F(metadata), F(read_on));

// Without an id the key comes from the folder's path, so such a library counts as another one once
// it is moved.
std::string library_key(const calibre::Library& library) {
  return library.id ? *library.id : core::hex(core::blake3(library.folder.string())).substr(0, 16);
}

// The cache keeps the brought book's id under this key, so a changed format would lose track of
// earlier imports.
std::string book_key(std::string_view library_key, const calibre::Book& book) {
  return "calibre.import." + std::string(library_key) + "." + (book.uuid ? *book.uuid : std::to_string(book.id));
}

std::vector<std::string> ratings_csv(std::span<const calibre::Book> books) {
  std::vector<std::string> files;
  std::size_t rows = 0;
  for (const calibre::Book& book : books) {
    if (!book.rating) continue;
    // Only rated books are counted: a new file with its own header starts after every
    // most_history_rows of them, and no ratings give no files.
    if (rows++ % model::most_history_rows == 0) files.emplace_back("title,authors,isbn,rating\n");
    std::string authors;
    for (const model::Author& author : book.metadata.authors) {
      std::string name = author.name;
      std::ranges::replace(name, ',', ' ');  // or "Ryan, Anthony" would be two people
      authors += (authors.empty() ? "" : ", ") + core::collapse(name);
    }
    const auto& identifiers = book.metadata.identifiers;
    const auto isbn = std::ranges::find(identifiers, model::IdentifierScheme{}, &model::Identifier::scheme);
    // Ratings come in half stars: 7 is written as 3.5 and 8 as 4.
    files.back() += csv_field(book.metadata.title) + ',' + csv_field(authors) + ',' +
                    csv_field(isbn == identifiers.end() ? "" : isbn->value) + ',' + std::to_string(*book.rating / 2) +
                    (*book.rating % 2 ? ".5\n" : "\n");
  }
  return files;
}

CalibreCopy calibre_copy(std::string book_key, const calibre::Book& from, const calibre::ReadColumns& columns) {
  const auto read = calibre::read(from, columns);
  // Three cases: nothing for an unread book, an empty string for one read on an unknown day,
  // otherwise the day.
  return {std::move(book_key), false, from.metadata, read ? std::optional(read->day.value_or("")) : std::nullopt};
}

CalibreCopy noted_copy(const std::string& details) {
  CalibreCopy copy;
  json::Error unread;
  // Details that don't decode are taken as a bare book key without metadata, which
  // end_calibre_copy then won't apply.
  return json::decode(details, copy, unread) ? copy : CalibreCopy{.book_key = details};
}

// Needs from.metadata to be set. True only if the book was marked as read here; the metadata edits
// are recorded either way.
bool apply_calibre(service::Account& account, const core::Clock& clock, const CalibreCopy& from, const core::Id& book) {
  const model::BookMetadata& known = *from.metadata;
  const model::EntityState state = account.cache->entity_state(book.text());
  const auto layers = core::sync::layered_metadata(state);
  core::sync::Edits edits = tag_additions(account, book, without_removed(known.tags, state));
  std::ranges::move(keep_file_metadata(account, book), std::back_inserter(edits));
  const json::Value details = json::to_value(known);
  for (const std::string_view field : core::sync::layered_fields) {
    if (is_set(state, layers, field) || (field == "title" && model::is_unknown(known.title))) continue;
    model::SyncOp edit = core::sync::set_field("book", book.text(), field, details[field]);
    // Checked before recording, so that a value that would be refused is left out and the others
    // still go in.
    if (!is_blank(edit.value) && !would_be_refused(edit, *account.cache, clock.unix_ms()))
      edits.push_back(std::move(edit));
  }
  account.cache->record(std::move(edits));

  const core::sync::Standing before = standing(account, book);
  if (!from.read_on || before.own.fields.contains("reading_status")) return false;
  // Loved books are named in the first steps, on no day, while the import runs.
  const auto day = from.read_on->empty() ? std::nullopt : from.read_on;
  // A book already marked read may still gain its day, as long as it has neither a finish date nor
  // sessions.
  const bool lacks_day = day && before.reading.status == model::Shelf::read && !before.reading.finished_at &&
                         sessions_of(account, before).empty();
  if (before.said.fields.contains("reading_status") && !lacks_day) return false;
  try {
    mark_read_on(account, clock, book, day);
  } catch (const core::Failure& refusal) {
    if (refusal.error().category != core::ErrorCategory::invalid_input) throw;
    mark_read_on(account, clock, book, {});  // it was the day
  }
  return true;
}

// True if the book has been brought, now or earlier; false while no copy of this file can take the
// details.
bool end_calibre_copy(const SyncPass& pass, const std::string& digest, const std::string& details) {
  cache::Cache& cache = *pass.account.cache;
  const CalibreCopy from = noted_copy(details);
  const auto status = [&](const model::BookSummary& copy) {
    return pass.ask<model::Book>(api_client::fetch_book(copy.id)).status;
  };
  const auto brought = cache.book(core::Id::parse(cache.get_meta(from.book_key).value_or("")));
  if (!brought) {
    for (const model::BookSummary& copy : cache.books_of_file(digest)) {
      // The cached status is tested first, so copies that aren't ready locally cost no request to
      // the service.
      if (!from.metadata || copy.status != "ready" || status(copy) != model::BookStatus::ready) continue;
      pass.edit([&] {
        apply_calibre(pass.account, pass.clock, from, copy.id);
        cache.set_meta(from.book_key, copy.id.text());
      });
      return true;
    }
    return false;
  }
  if (brought->blake3 == digest || from.was_here) return true;
  // Another file has already brought this book, so copies of this one that the service reports as
  // failed are deleted.
  for (const model::BookSummary& copy : cache.books_of_file(digest))
    if (status(copy) == model::BookStatus::failed) pass.edit([&] { delete_books(pass.account, {&copy.id, 1}); });
  return true;
}

}  // namespace features
