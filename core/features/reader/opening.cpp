/*
 * Gets a file that the reader can show onto this computer. open_book looks the book up and has an
 * Opening choose between the original and an EPUB reading copy. Either way a cached file comes
 * first, then a download, and an older file only while the service is out of reach; a reading copy
 * can also be converted here from the cached original. What is downloaded is checked against the
 * known hash, where there is one, before it is stored. Reader runs the slow calls as jobs on the
 * workers.
 */
#include "core/features/reader/opening.h"

#include <utility>

#include "core/api_client/books.h"
#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/convert/error.h"
#include "core/convert/reading_epub.h"
#include "core/features/library/files.h"
#include "core/features/library/library.h"
#include "core/features/makers.h"
#include "core/features/reader/reader.h"
#include "core/features/reader/support.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using cache::BlobKind;
using core::Call;
using core::ErrorCategory;
using core::Failure;
using core::Id;
using core::Stop;
using model::ArtefactKind;
using model::ReaderSupport;
using Report = std::function<void(model::Progress)>;

// While it is, a file from before the book's last change will do.
bool is_out_of_reach(const Failure& failure) {
  // A StillPreparing failure doesn't count, whatever its category: a copy that isn't made yet is
  // no reason to show an older file.
  return failure.error().category == ErrorCategory::unavailable && !dynamic_cast<const StillPreparing*>(&failure);
}

// Turns a conversion error into the verdict that refuse() gets. A kind that no case names ends as
// failed.
ReaderSupport::Verdict verdict_on(const convert::ConvertError& error) {
  using Kind = convert::ConvertError::Kind;
  switch (error.kind) {
    case Kind::is_protected: return ReaderSupport::protected_;
    case Kind::limit: return ReaderSupport::too_large;
    case Kind::malformed: return ReaderSupport::damaged;
    case Kind::unsupported:
    case Kind::unsupported_content: return ReaderSupport::unconvertible;
  }
  return ReaderSupport::failed;
}

std::string hash_of(std::string_view bytes) { return core::hex(core::blake3(bytes)); }

// Not a Failure, so the handlers for Failure let it pass; download_copy() catches it by its own
// type.
struct NotThere {};  // the service has made no reading copy yet

struct ReadableFile {
  fs::path path;
  model::ReaderFormat format{};
};

// One book on its way into the reader.
class Opening {
 public:
  const Context& context;
  service::Account& account;
  const model::BookSummary book;
  const Report& report;
  const Stop& stop;

  // Settles the verdict first and the file second. A copy still being prepared is asked for once
  // more; if that fails, support keeps its old verdict and the book is refused below, unless the
  // service is out of reach and an earlier copy is at hand.
  ReadableFile file() {
    ReaderSupport support = reader_support(account, book.id);
    if (support.verdict == ReaderSupport::preparing) {
      try {
        support = fetch_reading_copy(context, account, book.id, false, stop);
      } catch (const Failure& failure) {  // then it is still being prepared
        if (is_out_of_reach(failure))
          if (auto copy = earlier_copy()) return {*std::move(copy), model::ReaderFormat::epub};
      }
    }
    if (support.verdict != ReaderSupport::readable) refuse(support);

    // A book that is read from its copy skips this block, so its original isn't downloaded for
    // nothing.
    if (!is_read_from_copy(book_format(account, book))) {
      fs::path path = library_file();
      // Now that the file is here, its first bytes may say more than the library did.
      support = reader_support(account, book.id);
      if (support.verdict != ReaderSupport::readable) refuse(support);
      // The format is asked for again because the stored file may have changed the answer. A book
      // that now turns out to need a copy falls through to reading_copy(), which can convert the
      // original just fetched.
      if (!is_read_from_copy(book_format(account, book))) return {std::move(path), support.format};
    }
    return {reading_copy(), model::ReaderFormat::epub};
  }

 private:
  // Gives the path of the original: the cached one, else a fresh download, else an earlier one if
  // the service can't be reached. Other failures, such as a hash that doesn't match, go on to the
  // caller.
  fs::path library_file() {
    if (auto path = cached_file(account, book.id)) return *std::move(path);
    try {
      const std::string bytes = download({});
      // A book without a known hash is stored unchecked.
      if (book.blake3 && hash_of(bytes) != *book.blake3)
        throw Failure(ErrorCategory::internal, "The downloaded file didn't match the library's copy. Try again.");
      return store(bytes, BlobKind::original);
    } catch (const Failure& failure) {
      if (is_out_of_reach(failure))
        if (auto path = earlier_file(account, book.id, BlobKind::original)) return *std::move(path);
      throw;
    }
  }

  fs::path reading_copy() {
    if (auto path = cached_reading_copy(account, book)) return *std::move(path);
    try {
      return store_copy(download_copy());
    } catch (const Failure& failure) {
      // When the service forbids the copy, nothing is converted locally in its place.
      if (failure.error().category == ErrorCategory::forbidden) throw;
      // After any other failure the present original is tried before an earlier copy, since its
      // conversion matches the book as it is now.
      if (const auto path = cached_file(account, book.id)) return store_copy(converted(*path));
      if (is_out_of_reach(failure))
        if (auto copy = earlier_copy()) return *std::move(copy);
      throw;
    }
  }

  std::optional<fs::path> earlier_copy() {
    if (auto path = earlier_file(account, book.id, BlobKind::reading)) return path;
    const auto file = earlier_file(account, book.id, BlobKind::original);
    // Uses store(), not store_copy(): the source may predate the book's last change, and a saved
    // copy state would tie the result to the present file's hash.
    return file ? std::optional(store(converted(*file), BlobKind::reading)) : std::nullopt;
  }

  // Downloads the copy and returns it only if its hash agrees with the recorded version. On a
  // mismatch the record may be the older of the two, so it is refreshed once and compared again;
  // the bytes aren't downloaded twice.
  std::string download_copy() {
    std::string bytes;
    try {
      bytes = download(ArtefactKind::epub);
    } catch (const NotThere&) { refuse(fetch_reading_copy(context, account, book.id, false, stop)); }

    // The hash is worked out once, when the lambda is made, but the state is read at each call, so
    // the second call sees the refreshed record. No state, or a state without a version, counts as
    // a match.
    const auto is_expected = [&, hash = hash_of(bytes)] {
      const auto state = copy_state(account, book);
      return !state || state->version.value_or(hash) == hash;
    };
    if (is_expected()) return bytes;
    core::log(core::Level::info, "qvl_core", "the reading EPUB changed since the last refresh",
              {{"book", book.id.text()}});
    try {
      fetch_reading_copy(context, account, book.id, false, stop);
    } catch (const Failure&) {}  // then it is still another one
    if (is_expected()) return bytes;
    throw Failure(ErrorCategory::internal, "The downloaded book didn't match the library's copy. Try again.");
  }

  // Without a kind this fetches the original. An ApiError is caught here before it is made
  // friendly, because not_found means something special for a copy: NotThere. For an original it
  // is an ordinary failure.
  std::string download(std::optional<ArtefactKind> copy) {
    model::DownloadTicket ticket;
    try {
      ticket = context.service_for(account).ask(Errors::plain, api_client::download_ticket(book.id, copy), stop).value;
    } catch (const api_client::ApiError& error) {
      if (copy && error.error().category == ErrorCategory::not_found) throw NotThere();
      throw friendly(error);
    }
    std::string bytes = api_client::fetch_file(context.core.api, ticket, report, stop);
    context.core.make_room(account, "a book download");
    return bytes;
  }

  // Converts an original to EPUB bytes. A file that can't be converted is refused with a verdict
  // of its own, after the cause is logged.
  std::string converted(const fs::path& file) {
    const std::string bytes = core::read_file(file, formats::input_file.most);
    report({model::Progress::Phase::converting, 0, {}});
    try {
      return convert::to_reading_epub(bytes, {}, stop).bytes;
    } catch (const convert::ConvertError& error) {
      core::log(core::Level::warn, "qvl_core", "local reading-EPUB conversion failed",
                {{"book", book.id.text()}, {"error", error}});
      refuse({.verdict = verdict_on(error)});
    }
  }

  fs::path store(std::string_view bytes, BlobKind kind) { return store_file(account, book.id, bytes, kind, report); }
  fs::path store_copy(std::string_view bytes) {  // of the book's present file
    fs::path path = store(bytes, BlobKind::reading);
    // Ties the copy to the original's hash and to its own, which download_copy() later compares as
    // the version.
    save_copy_state(account, book.id,
                    {.file = book.blake3, .status = model::ArtefactStatus::ready, .version = hash_of(bytes)});
    return path;
  }
};

class Reader final : public interface::ReaderClient {
 public:
  explicit Reader(const Context& context) : context_(context) {}

  std::optional<ReaderSupport> readerSupport(const Id& book) override {
    const auto support = context_.now([&](service::Account& account) { return reader_support(account, book); });
    // When now() gives no value, the caller learns only that nothing is known, not why.
    return support ? std::optional(*support) : std::nullopt;
  }

  Call<std::optional<ReaderSupport>> refreshReaderSupport(Id book, bool retry) override {
    return {context_.workers, [=, this](Stop stop) -> std::optional<ReaderSupport> {
              try {
                // Any Failure becomes an empty result, so a refresh that didn't work can't be told
                // apart by its cause.
                return fetch_reading_copy(context_, *context_.accounts.current(), book, retry, stop);
              } catch (const Failure&) { return {}; }
            }};
  }

  Call<std::shared_ptr<interface::ReaderBook>> openReader(Id book, std::string device_name, Report report) override {
    return {context_.workers, [=, this](Stop stop) {
              // Held as a shared pointer for the whole opening and then handed to the book, which
              // goes on using this same account.
              const auto account = context_.accounts.current();
              return make_reader_book(context_, account, open_book(context_, *account, book, report, stop),
                                      std::string(core::trim(device_name)));
            }};
  }

 private:
  const Context context_;
};

}  // namespace

OpenedBook open_book(const Context& context, service::Account& account, const Id& id, const Report& report,
                     const Stop& stop) {
  // Opening keeps references to the arguments, so it mustn't outlive this call.
  Opening opening{context, account, library_book(account, id), report, stop};
  const auto [path, format] = opening.file();
  const bool is_epub = format == model::ReaderFormat::epub;
  // Comes after file(), so a book whose file couldn't be had leaves the notices as they were.
  account.reading_notices.lock()->chosen.erase(id);
  return {id, opening.book.metadata.title, path, format, is_epub ? std::make_shared<EpubFile>(path) : nullptr};
}

std::unique_ptr<interface::ReaderClient> make_reader(const Context& context) {
  return std::make_unique<Reader>(context);
}

}  // namespace features
