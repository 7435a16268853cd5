/*
 * Finds the files of a book in the account's blob cache, and keeps a note on its reading copy
 * among the cache's meta entries. The note names the digest of the file it belongs to, so
 * copy_state, and with it cached_reading_copy and is_downloaded, ignore it once the book has
 * another file. New files come in through store_file.
 */
#include "core/features/library/files.h"

#include <algorithm>

#include "core/base/files.h"
#include "core/features/library/library.h"
#include "core/features/owed.h"
#include "core/formats/error.h"
#include "core/formats/sniff.h"
#include "core/json/codec.h"
#include "core/model/library/media_type.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using core::BlobHash;
using core::Id;

std::string copy_note(const Id& book) { return "reader.copy." + book.text(); }

std::string first_bytes(const fs::path& path) try {
  return core::read_start(path, 4096);
} catch (const core::FileError&) {
  return {};  // the file's name is all that is known
}

// Some EPUBs begin like a comic.
std::optional<model::BookFormat> format_of_archive(const fs::path& path) try {
  // The first bytes don't settle it for an archive, so the file is read whole, up to the limit for
  // input files. On a Failure it stays a comic.
  return formats::sniff_format(core::read_file(path, formats::input_file.most));
} catch (const core::Failure&) { return model::BookFormat::cbz; }

}  // namespace

std::optional<CopyState> copy_state(const service::Account& account, const model::BookSummary& book) {
  CopyState state;
  json::Error unread;
  const auto stored = account.cache->get_meta(copy_note(book.id));
  // No note, one that can't be decoded and one for another file all come to the same: no state.
  if (!stored || !json::decode(*stored, state, unread) || state.file != book.blake3) return {};
  return state;
}

void save_copy_state(service::Account& account, const Id& book, const CopyState& state) {
  account.cache->set_meta(copy_note(book), json::encode(state));
}

std::optional<fs::path> cached_reading_copy(service::Account& account, const model::BookSummary& book) {
  const auto state = copy_state(account, book);
  const BlobHash copy = BlobHash::parse(state ? state->version.value_or("") : "");
  return copy ? account.cache->blob_path(copy) : std::nullopt;
}

bool is_downloaded(service::Account& account, const model::BookSummary& book) {
  return cached_file(account, book.id) || cached_reading_copy(account, book);
}

std::optional<fs::path> earlier_file(service::Account& account, const Id& book, cache::BlobKind kind) {
  auto files = account.cache->book_blobs(book);
  std::erase_if(files, [&](const cache::Blob& file) { return file.kind != kind; });
  // The latest by access, not by when it was stored. Without a file of that kind this is the end,
  // and the result is empty.
  const auto last = std::ranges::max_element(files, {}, &cache::Blob::last_access);
  return last == files.end() ? std::nullopt : account.cache->blob_path(last->hash);
}

std::optional<model::BookFormat> book_format(service::Account& account, const model::BookSummary& book) {
  const auto named = model::format_of(book.media_type.value_or(""));
  if (named && named->kind != model::BookFormat::kfx) return named;  // whose name is that of all Amazon's books
  const auto file = cached_file(account, book.id);
  auto found = file ? formats::sniff_format(first_bytes(*file)) : std::nullopt;
  // Something was found only if there is a file, so it can be dereferenced here.
  if (found == model::BookFormat::cbz) found = format_of_archive(*file);
  // If the bytes tell nothing, the media type's answer stands, even the doubtful one.
  return found ? found : named;
}

fs::path store_file(service::Account& account, const Id& book, std::string_view bytes, cache::BlobKind kind,
                    const std::function<void(model::Progress)>& report) {
  const BlobHash hash = account.cache->put_blob(bytes, kind, book).hash;
  // Owed only once the blob is in the cache, under this book's id.
  account.cache->owe({{owed(OwedKind::lost_highlights, book.text())}});
  report({model::Progress::Phase::done, bytes.size(), bytes.size()});
  if (auto path = account.cache->blob_path(hash)) return *std::move(path);
  throw core::Failure(core::ErrorCategory::internal, "The downloaded book went missing from the cache.");
}

}  // namespace features
