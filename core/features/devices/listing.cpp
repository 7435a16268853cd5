/*
 * Lists the books on a reader and finds out which library book each one is. list_books works
 * inside a DeviceJob, publishes the result in the reader's `known` and announces the change.
 * MatchedListing then holds one such listing beside the stored links and the indexes of present
 * and deleted books, and books_on_device turns its answers into the rows to show.
 */
#include "core/features/devices/listing.h"

#include <algorithm>

#include "core/model/devices/connected.h"
#include "core/model/devices/listing.h"
#include "core/model/library/texts.h"

namespace features {
namespace {

// Null means that no listing was made yet; from here on that reads as an empty one.
std::shared_ptr<const OpenDevice::Books> or_empty(std::shared_ptr<const OpenDevice::Books> books) {
  return books ? std::move(books) : std::make_shared<const OpenDevice::Books>();
}

// Names come from `about`, which may be what was once sent rather than the book's own metadata;
// the facts of the file come from `book`.
model::DeviceBookDetail detail_of(const model::DeviceBook& book, const model::BookMetadata& about) {
  return {.device_key = book.device_key,
          .path = book.path,
          .title = about.title.empty() ? model::display_title(book) : about.title,
          .authors = model::author_names(about),
          .format = book.format,
          .size = book.size,
          .storage = book.storage,
          .series = about.series ? std::optional(model::series_label(*about.series)) : std::nullopt,
          .language = about.language,
          .publisher = about.publisher,
          .identifiers = about.identifiers};
}

}  // namespace

// Fits one step's progress into a longer run: with `before` 2 and `total` 10, a step that reports
// 3 shows as 5 of 10. A `total` of 0 uses the step's own, and if that is 0 too, no total is given.
devices::Report reporting(DeviceReport report, model::Progress::Phase phase, std::uint64_t before,
                          std::uint64_t total) {
  return [=, report = std::move(report)](std::uint64_t done, std::uint64_t own_total) {
    const std::uint64_t all = total ? total : own_total;
    if (report) report({phase, before + done, all ? std::optional(all) : std::nullopt});
  };
}

void list_books(DeviceService& service, const std::string& id, const DeviceReport& report, const core::Stop& stop) {
  DeviceJob job(service, id, stop);
  list_books(service, job, report);
}

void list_books(DeviceService& service, DeviceJob& job, const DeviceReport& report) {
  auto books = std::make_shared<const OpenDevice::Books>(job.run(
      [&] { return job.device().list_books({}, reporting(report, model::Progress::Phase::scanning), job.stop()); }));
  const bool is_disk = !job.reader().info.volumes.empty();
  // Done before the listing is published, so that whoever sees the new books finds their links
  // completed.
  service.store.complete_links(job.reader().info.stable_id, *books, is_disk);
  // The swap leaves the old listing in the local pointer, so it is released after the lock, not
  // under it. Anyone still holding it can read on undisturbed.
  job.reader().known.lock()->books.swap(books);
  service.changed();
}

std::optional<model::DeviceBook> listed_book(OpenDevice& reader, const std::string& key) {
  const auto books = or_empty(reader.books());
  const auto found = std::ranges::find(*books, key, &model::DeviceBook::device_key);
  return found == books->end() ? std::nullopt : std::optional(*found);
}

devices::DeviceError not_listed() {
  return devices::DeviceError::io("not on the device any more; refresh the list", core::Cause::not_on_reader);
}

// The listing is held by pointer, so a new one made meanwhile changes nothing here. Null for
// `books` takes the reader's last.
MatchedListing::MatchedListing(DeviceService& service, OpenDevice& reader, const service::Account& account,
                               const core::Stop& stop, std::shared_ptr<const OpenDevice::Books> books)
    : books(or_empty(books ? std::move(books) : reader.books())),
      links(service.store.links(reader.info.stable_id)),
      library(service.match_index.of(account, stop)),
      deleted(service.deleted_index.of(account, stop)) {}

// A key may have passed to another file, so the link must also accept the book. The pointer lives
// only as long as this object.
const DeviceLink* MatchedListing::link(const model::DeviceBook& book) const {
  const auto found = links.find(book.device_key);
  return found != links.end() && found->second.is_of(book) ? &found->second : nullptr;
}

// What is known of where the file comes from. The device database belongs to the computer, and the reader to a
// household: either may name a book of another account.
static Match known_book(const MatchedListing& listing, const model::DeviceBook& book, const MatchIndex& among) {
  // Both sources count only if their book is in `among`. A link with the sign `file` wins;
  // otherwise the id noted with the book on the reader is preferred to a weaker link.
  const DeviceLink* const link = listing.link(book);
  const Match linked = link && among.contains(link->book_id) ? Match(link->sign, link->book_id) : Match();
  const core::Id noted = core::Id::parse(book.library_book_id.value_or(""));
  return linked.sign() != Match::file && among.contains(noted) ? Match(Match::file, noted) : linked;
}

// The first sure answer wins: origin, then metadata, then the library's counterpart of the deleted
// book it came from. With none sure, a doubtful origin goes before doubtful metadata.
Match MatchedListing::match_alone(const model::DeviceBook& book) const {
  const Match known = known_book(*this, book, *library);
  if (known.sure()) return known;
  const Match said = library->match(book.metadata);
  if (said.sure()) return said;
  // Its book may have been deleted and have come back since, under whatever title.
  const auto former = known_book(*this, book, *deleted).sure();
  const Match again = former ? library->match(*deleted, *former) : Match();
  return again.sure() ? again : known ? known : said;
}

// Drops a mere likeness to a book that is surely on the reader already: if file A is surely book 1
// and file B only resembles it, B gets no match.
Match MatchedListing::match(const model::DeviceBook& book) const {
  const Match match = match_alone(book);
  return match.sign() == Match::likeness && has_file_of(match.any()) ? Match() : match;
}

// Built at the first question and kept, as it matches every book in the listing. It must use
// match_alone, since match() calls this method and the two would never end.
bool MatchedListing::has_file_of(const core::Id& book) const {
  if (!there_) {
    there_.emplace();
    for (const model::DeviceBook& one : *books)
      if (const auto id = match_alone(one).sure()) there_->insert(*id);
  }
  return there_->contains(book);
}

bool MatchedListing::is_own(const model::DeviceBook& book) const {
  return match(book).sign() == Match::file || former_book(book);
}

// A match in the library comes first, so a deleted book that has come back does not count as
// deleted.
bool MatchedListing::is_deleted(const model::DeviceBook& book) const {
  return !match(book) && known_book(*this, book, *deleted);
}

// Asks for the sign `file` among the deleted books and for no known origin in the library;
// otherwise the id is empty.
core::Id MatchedListing::former_book(const model::DeviceBook& book) const {
  const Match former = known_book(*this, book, *deleted);
  return former.sign() == Match::file && !known_book(*this, book, *library) ? former.any() : core::Id();
}

std::vector<model::DeviceBookDetail> books_on_device(DeviceService& service, const std::string& id,
                                                     const core::Stop& stop) {
  const auto reader = service.reader(id);
  const auto shown = service.device(id);
  // These are two separate looks at the service's state, and the reader may leave between them.
  if (!reader || !shown) return {};
  const MatchedListing listing(service, *reader, *service.context.accounts.current(), stop);
  // A copy, so that the reader's lock is not held through the loop.
  const auto progress = reader->known.lock()->progress;
  const model::DeviceKind kind = reader->info.kind;
  const std::string family = model::family(kind, shown->name);

  std::vector<model::DeviceBookDetail> details;
  details.reserve(listing.books->size());
  for (const model::DeviceBook& book : *listing.books) {
    // Where the listing has only the file's name, what we have sent is known better.
    const bool has_names =
        shown->can(&model::Capabilities::read_books) && book.state != model::DeviceBookState::unindexed;
    const DeviceLink* const link = listing.link(book);
    model::DeviceBookDetail& detail =
        details.emplace_back(detail_of(book, !has_names && link && link->sent ? *link->sent : book.metadata));
    const Match match = listing.match(book);
    detail.library_book_id = match.sure();
    detail.possible_book = match.possible();
    detail.is_kept = match.sign() == Match::file;
    detail.read_only_reason = model::edit_access(book, kind);
    // Takes more than a likely match: without the sign `file`, a book is never offered for
    // replacement.
    detail.can_update_in_place = shown->can(&model::Capabilities::replace_books) && detail.is_kept;
    if (const auto facts = progress.find(book.device_key); facts != progress.end())
      detail.progress = model::progress_view(facts->second, family);
    // What the library knows of the protection goes before what the listing suggests; without a
    // sure match the library is asked with an empty id.
    auto protection = listing.library->protection(detail.library_book_id.value_or(core::Id()));
    if (!protection) protection = model::listed_protection(book, kind);
    if (protection) detail.protection_note = model::protection_note(*protection);
  }
  return details;
}

}  // namespace features
