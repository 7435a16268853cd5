/*
 * Chooses the file and format in which a library book goes to a reader, and carries over what a
 * reader said of a book that came from it. For the latter, a note is owed under the file's digest
 * before the import and recorded again with the book's id afterwards. Sync passes then take it up
 * until the book is described, deleted, or has been waited for too long.
 */
#include "core/features/devices/library_files.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/convert/pipeline.h"
#include "core/devices/error.h"
#include "core/devices/source.h"
#include "core/features/devices/devices.h"
#include "core/features/library/files.h"
#include "core/features/library/library.h"
#include "core/features/owed.h"
#include "core/features/sync/pass.h"
#include "core/formats/mobi.h"
#include "core/model/devices/listing.h"
#include "core/sync/edits.h"
#include "core/sync/op.h"
#include "core/sync/stamp.h"
#include "core/sync/state.h"

namespace features {
namespace {

using model::BookFormat;

// An upload that never ended, say.
constexpr std::uint64_t longest_wait_ms = 30ull * 24 * 60 * 60 * 1000;

cache::Owed note_of(const core::Digest& file, const ListedBook& listed) {
  return owed(OwedKind::device_book, core::hex(file), json::encode(listed));
}

// Gives no edits when the listing names no protection or the cached book already has the same one.
// A book that is not in the cache yet does get the edit, as its id is all that is needed.
core::sync::Edits protection_edits(const service::Account& account, const core::Id& id, const ListedBook& listed) {
  const auto book = account.cache->book(id);
  if (!listed.protection || (book && book->protection == listed.protection)) return {};
  return {core::sync::set_field("book", id.text(), "protection", *listed.protection)};
}

// The service reads no store book of a Kindle, and names it after its file.
bool is_unread(const model::BookSummary& book, const ListedBook& listed) {
  // The listing must have a real author to offer: with none, or with "Unknown", it would add
  // nothing to the empty field.
  const auto& authors = listed.metadata.authors;
  return listed.protection && book.metadata.authors.empty() && !authors.empty() && authors[0].name != "Unknown";
}

// As the service would have said it: what the reader has typed since stands.
model::SyncOp naming(const service::Account& account, const core::Id& id, const model::BookMetadata& listed) {
  // Metadata is one field in sync, so the whole of it is written back. The title is replaced,
  // while the rest only fills gaps: a cached book with language "en" and no authors takes the
  // listing's authors but keeps "en" though the listing says "de". Cached metadata that can't be
  // decoded counts as empty.
  const model::EntityState state = account.cache->entity_state(id.text());
  model::BookMetadata about;
  json::Error unread;
  if (!json::from_value(core::sync::value_of(state, "metadata"), about, unread)) about = {};
  about.title = listed.title;
  if (about.authors.empty()) about.authors = listed.authors;
  if (!about.language) about.language = listed.language;
  if (!about.publisher) about.publisher = listed.publisher;
  if (!about.series) about.series = listed.series;
  model::SyncOp edit = core::sync::set_field("book", id.text(), "metadata", json::to_value(about));
  if (const auto said = state.fields.find("metadata"); said != state.fields.end()) {
    core::sync::StampClock stamps(account.cache->replica_id());
    // With 0 as the current time, the clock moves just past the stamp it has observed. The edit so
    // wins over the value it was built from, yet loses to one that is stamped later.
    stamps.observe(said->second.hlc, 0);
    edit.hlc = stamps.tick(0).text();
  }
  return edit;
}

// True means that the note is done with, false that a later pass must try again.
bool describe(const service::Account& account, const cache::Owed& owed, std::uint64_t now_ms) {
  cache::Cache& cache = *account.cache;
  ListedBook listed;
  json::Error unread;
  // An unreadable note would not get better by waiting, so it is dropped.
  if (!json::decode(owed.details, listed, unread)) return true;
  std::optional<model::BookSummary> book;
  if (listed.id) {
    book = cache.book(*listed.id);
    if (!book && cache.entity_state(listed.id->text()).deleted) return true;
  } else {  // the program ended in its upload, or just behind
    // Without an id the file's digest has to find the book; of several with the same file, the
    // last is taken.
    for (model::BookSummary& one : cache.books_of_file(owed.about)) book = std::move(one);
  }
  // Until the service has finished with the file, a name given here would come too early. A note
  // made at 1,000 ms is given up only after 2,592,001,000 ms, which is 30 days later.
  if (!book || (book->status != "ready" && book->status != "failed")) return now_ms > listed.noted_ms + longest_wait_ms;

  // Adds nothing if settle_device_book has recorded the protection already, but makes up for it
  // where the program ended before that.
  core::sync::Edits edits = protection_edits(account, book->id, listed);
  if (core::trim(book->metadata.title).empty() || is_unread(*book, listed))
    edits.push_back(naming(account, book->id, listed.metadata));
  cache.record(std::move(edits), {{features::owed(OwedKind::lost_highlights)}});
  return true;
}

}  // namespace

JSON_DOCUMENT(ListedBook, F(metadata), F(protection), F(noted_ms), F(id));

BookFormat format_to_send(service::Account& account, const model::BookSummary& book) {
  // The recorded format can't tell MOBI from AZW3, so for MOBI alone the file itself is read.
  // Where it is not on this computer, MOBI stands.
  BookFormat format = book_format(account, book).value_or(BookFormat::epub);
  if (format != BookFormat::mobi) return format;
  // AZW3 has the same media type and the same first bytes.
  if (const auto file = cached_file(account, book.id))
    devices::attempt([&] { format = formats::mobi::read(devices::file_source(*file)->read({})).format; });
  return format;
}

std::optional<BookFormat> route(const std::vector<BookFormat>& accepted, const BookFormat& format) {
  return model::route(accepted, format,
                      [](const BookFormat& from, const BookFormat& to) { return convert::find(from, to) != nullptr; });
}

LibraryFile file_to_send(service::Account& account, const core::Id& id) {
  const model::BookSummary book = library_book(account, id);
  // Protection is tested before any path is looked up, so a protected book is refused even when
  // its file is here.
  if (book.protection) throw core::Failure(model::protected_refusal(*book.protection));
  if (const auto path = cached_file(account, id)) return {book, *path, format_to_send(account, book)};
  // All that opening a Kindle book brings.
  if (const auto copy = cached_reading_copy(account, book)) return {book, *copy, BookFormat::epub};
  throw core::Failure(core::ErrorCategory::unavailable,
                      "This book's file isn't on this computer yet. Open it once while online, then send it.");
}

void owe_device_book(service::Account& account, const core::Digest& file, const ListedBook& listed) {
  account.cache->owe({{note_of(file, listed)}});
}

void settle_device_book(const Context& context, std::shared_ptr<service::Account> account, const core::Digest& file,
                        const ListedBook& listed, const core::Stop& stop) {
  devices::only_log(devices_log, "device book not noted", [&] {
    // Dereferences the id, so the caller must have set it from the upload.
    account->cache->record(protection_edits(*account, *listed.id, listed), {{note_of(file, listed)}});
  });
  // The task copies all it uses and listens to the workers' own stop, so it can go on after `stop`
  // has ended the wait.
  context.workers
      .start([=](const core::Stop& ending) {
        devices::only_log(devices_log, "no sync after a device book",
                          [&] { context.sync->pass([](model::Progress) {}, ending); });
      })
      .wait(stop);
}

bool describe_device_book(SyncPass& pass, const cache::Owed& owed) {
  bool is_done = false;
  pass.edit([&] { is_done = describe(pass.account, owed, pass.clock.unix_ms()); });
  return is_done;
}

bool is_on_its_way(const service::Account& account, const core::Id& book) {
  if (account.cache->book(book)) return false;
  return std::ranges::any_of(all_owed(*account.cache, OwedKind::device_book), [&](const cache::Owed& owed) {
    ListedBook listed;
    json::Error unread;
    // A note without an id, whose upload has not been seen to end, equals no book.
    return json::decode(owed.details, listed, unread) && listed.id == book;
  });
}

}  // namespace features
