/*
 * Gathers from an open archive what is needed to show the book: its pages in reading order,
 * contents, resources, direction and fonts. open_check() looks for protection first, then reads
 * the package, on which the other steps draw. Without pages the book is refused, whereas contents
 * that cannot be read merely stay empty.
 */
#include "core/convert/open_check.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <unordered_set>

#include "core/base/text.h"
#include "core/convert/drm.h"
#include "core/convert/source.h"
#include "core/convert/text.h"
#include "core/convert/toc.h"
#include "core/formats/epub.h"

namespace convert {
namespace {

using formats::ZipArchive;
using formats::epub::ManifestItem;
using formats::epub::Package;

// A page's size, as a measure of how much of the book it is. What cannot be shown counts nothing.
std::uint64_t weight(const ZipArchive& archive, const std::string& path) {
  const auto index = archive.find(path);
  const std::uint64_t size = index ? archive.entries()[*index].size : 0;
  return size <= document_size.most ? size : 0;
}

std::vector<model::SpineEntry> read_spine(const ZipArchive& archive, const Package& package) {
  std::vector<model::SpineEntry> spine;
  std::unordered_set<std::string_view> seen;  // some books list a page again for each of its sections
  for (const auto& id : package.spine) {
    const ManifestItem* item = package.item(id);
    // An id without a manifest item is passed over, and a path counts at its first place only.
    if (!item || !seen.insert(item->path).second) continue;
    const auto own = package.fixed_by_id.find(id);
    // The page's own setting wins over that of the book.
    const bool is_fixed = own == package.fixed_by_id.end() ? package.is_pre_paginated : own->second;
    spine.push_back({item->path, item->media_type, weight(archive, item->path), is_fixed});
  }
  // Nobody could read on there, or to the end of the book.
  const auto is_there = [&](const model::SpineEntry& page) { return archive.find(page.href).has_value(); };
  // Missing pages go only if at least one page is there. If none is, the list stays whole, so it
  // is empty below only when the spine led to no manifest item.
  if (std::ranges::any_of(spine, is_there)) std::erase_if(spine, std::not_fn(is_there));
  if (spine.empty()) throw ConvertError::malformed("the book has no readable pages");
  return spine;
}

// A book opens without its table of contents when that cannot be read.
std::vector<model::TocEntry> read_toc(const ZipArchive& archive, const Package& package) try {
  formats::Limit budget{"content document size", 67'108'864};
  const auto read = [&](const ManifestItem& item, auto from) -> std::vector<model::TocEntry> {
    const auto index = archive.find(item.path);
    if (!index) return {};
    std::string text = decode_text(archive.read(*index, budget));
    // Both tables draw on one budget: what the first takes is no longer there for the second.
    budget.most -= archive.entries()[*index].size;
    return from(std::move(text), item.path);
  };
  const auto first = [&](auto matches) {
    const auto found = std::ranges::find_if(package.manifest, matches);
    return found == package.manifest.end() ? nullptr : &*found;
  };
  std::vector<model::TocEntry> toc;
  if (const auto* nav = first([](const auto& item) { return item.has("nav"); })) toc = read(*nav, toc::from_nav);
  const auto* ncx = first([](const auto& item) { return core::lower(item.media_type) == "application/x-dtbncx+xml"; });
  // The NCX is read only when the nav is missing or gives no entries.
  if (toc.empty() && ncx) toc = read(*ncx, toc::from_ncx);
  std::uint64_t named = 0;
  for (auto& entry : toc) {
    const auto page = package.replaced.find(entry.href);
    if (page == package.replaced.end()) continue;
    // The sum runs over all entries, since many short links may each be replaced by the same long
    // path.
    formats::epub::linked_paths.check(named += page->second.size());
    entry.href = page->second;
  }
  return toc;
} catch (const formats::FormatError&) { return {}; }

// Many tools call every book English, so its title counts, too.
bool is_written_leftwards(const model::BookMetadata& book) {
  constexpr std::string_view languages[] = {"ar", "ckb", "dv", "fa", "he", "iw", "ps", "sd", "ug", "ur", "yi"};
  const std::string language = core::lower(book.language.value_or(""));
  // Only the part before the first "-" or "_" counts, so "fa-IR" is looked up as "fa".
  if (std::ranges::count(languages, language.substr(0, language.find_first_of("-_")))) return true;
  for (std::size_t at = 0; at < book.title.size();)
    if (const char32_t c = core::next_character(book.title, at); c > '9' && core::is_word_character(c))
      return c >= 0x0590 && c < 0x0900;
  return false;
}

}  // namespace

Publication open_check(const ZipArchive& archive) try {
  check_protection(archive);
  auto [metadata, details, package] = formats::epub::read_package(archive);
  auto spine = read_spine(archive, package);
  auto toc = read_toc(archive, package);
  std::vector<model::ResourceEntry> resources;
  resources.reserve(package.manifest.size());
  // Moves the paths out of the manifest, so it must come after read_spine() and read_toc(), which
  // look them up there.
  for (auto& item : package.manifest) resources.push_back({std::move(item.path), std::move(item.media_type)});
  Publication book(std::move(spine), std::move(toc), std::move(resources));
  // A direction that the package names is final; language and title are asked only without one.
  book.is_right_to_left = package.names_direction ? package.right_to_left : is_written_leftwards(metadata);
  book.fonts = ScrambledFonts(archive, package.identifiers);
  return book;
} catch (const formats::FormatError& error) { throw ConvertError::from(error); }

}  // namespace convert
