#include "core/features/devices/library_files.h"

#include "core/base/text.h"
#include "core/convert/pipeline.h"
#include "core/devices/error.h"
#include "core/devices/source.h"
#include "core/features/devices/devices.h"
#include "core/features/library/files.h"
#include "core/features/library/library.h"
#include "core/features/sync/sync.h"
#include "core/formats/mobi.h"
#include "core/model/devices/listing.h"
#include "core/sync/op.h"

namespace features {
namespace {

using model::BookFormat;

void describe(service::Account& account, const core::Id& id, const model::BookMetadata& listed,
              const std::optional<std::string>& protection) {
  const auto book = account.cache->book(id);
  std::vector<model::SyncOp> edits;
  if (protection && (!book || book->protection != protection))
    edits.push_back(core::sync::set_field("book", id.text(), "protection", *protection));
  // The service reads no store book of a Kindle, and names it after its file.
  const auto is_unread = [&] {
    return protection && book->metadata.authors.empty() && !listed.authors.empty() &&
           listed.authors[0].name != "Unknown";
  };
  if (!book || core::trim(book->metadata.title).empty() || is_unread()) {
    const model::BookMetadata about{.title = listed.title,
                                    .authors = listed.authors,
                                    .language = listed.language,
                                    .publisher = listed.publisher,
                                    .series = listed.series};
    edits.push_back(core::sync::set_field("book", id.text(), "metadata", json::to_value(about)));
  }
  account.cache->record(std::move(edits));
}

}  // namespace

BookFormat format_to_send(service::Account& account, const model::BookSummary& book) {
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
  if (book.protection) throw core::Failure(model::protected_refusal(*book.protection));
  if (const auto path = cached_file(account, id)) return {book, *path, format_to_send(account, book)};
  // All that opening a Kindle book brings.
  if (const auto copy = cached_reading_copy(account, book)) return {book, *copy, BookFormat::epub};
  throw core::Failure(core::ErrorCategory::unavailable,
                      "This book's file isn't on this computer yet. Open it once while online, then send it.");
}

void settle_device_book(const Context& context, std::shared_ptr<service::Account> account, const core::Id& book,
                        const model::BookMetadata& listed, const std::optional<std::string>& protection,
                        const core::Stop& stop) {
  // The service first: the little that a listing tells would replace all that it has read in the file. Where the
  // program or the sign-in ends before that, the next sync brings the book, and only its protection cannot wait.
  const auto settle = [=](const core::Stop& ending) {
    const auto describe_book = [&] {
      devices::only_log(devices_log, "device book not described",
                        [&] { describe(*account, book, listed, protection); });
    };
    try {
      devices::only_log(devices_log, "no sync after a device book",
                        [&] { context.sync->pass([](model::Progress) {}, ending); });
    } catch (const core::Cancelled&) {
      if (protection) describe_book();
      throw;
    }
    if (protection || devices::attempt([&] { context.accounts.check(*account); })) describe_book();
  };
  context.workers.start(settle).wait(stop);
}

}  // namespace features
