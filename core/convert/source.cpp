/*
 * Opens an EPUB for conversion and hands out its files. The constructor checks for protection,
 * reads the package and gathers the spine's pages that the archive holds; later reads add to one
 * running total. Format errors leave as ConvertError, while files the book can do without are
 * noted in `left_out`.
 */
#include "core/convert/source.h"

#include <algorithm>
#include <unordered_set>

#include "core/convert/drm.h"
#include "core/convert/error.h"

namespace convert {
namespace {

using formats::FormatError;
using formats::Limit;

constexpr Limit book_size{"book size", 1'073'741'824};  // entries may share their bytes in the archive
constexpr Limit page_count{"spine item count", 10'000};

}  // namespace

Source::Source(ByteView epub) try : archive_(epub), size_(epub.size()) {
  check_protection(archive_);
  opf_ = formats::epub::read_package(archive_);
  std::unordered_set<std::string_view> seen;
  for (const auto& id : package().spine) {
    const auto* item = package().item(id);
    // A path enters the set even if its file is missing, so a page the spine repeats is reported
    // once.
    if (!item || !seen.insert(item->path).second) continue;
    if (archive_.find(item->path))
      pages_.push_back(item);
    else
      left_out.push_back({item->path, "missing"});
    page_count.check(pages_.size());
  }
  if (pages_.empty()) throw ConvertError::malformed("the book has no readable pages");
} catch (const FormatError& error) { throw ConvertError::from(error); }

Limit Source::in_proportion(const Limit& limit) const {
  // A book of 1 MiB gets 32 + 64 = 96 MiB; from 15.5 MiB on, a limit of 1 GiB holds unchanged.
  return {limit.label, std::min<std::uint64_t>(limit.most, (32 << 20) + 64 * size_)};
}

std::string Source::read(std::string_view path) try {
  const auto index = archive_.find(path);
  if (!index) throw FormatError::missing_entry("content document");
  const std::uint64_t size = archive_.entries()[*index].size;
  document_size.check(size);
  // Counted before unpacking, and again whenever the same file is read again.
  in_proportion(book_size).check(read_ += size);
  return archive_.read(*index, document_size);
} catch (const FormatError& error) { throw ConvertError::from(error); }

std::optional<std::string> Source::read_or_leave(std::string_view path) try {
  return read(path);
} catch (const ConvertError& error) {
  if (error.kind != ConvertError::Kind::malformed) throw;
  left_out.push_back({std::string(path), error.what()});
  return {};
}

bool Source::is_clutter(std::string_view path) {
  // A path without a slash is compared whole, as npos + 1 is 0.
  constexpr std::string_view names[] = {".DS_Store", "Thumbs.db", "iTunesMetadata.plist"};
  // Rights that say something have made the book protected before.
  return path.starts_with("__MACOSX/") || path == "META-INF/rights.xml" ||
         std::ranges::find(names, path.substr(path.rfind('/') + 1)) != std::end(names);
}

}  // namespace convert
