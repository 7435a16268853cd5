/*
 * Links a book's pages, contents and files by their paths. The constructor takes over the three
 * lists, indexes pages and files, and then uses both indexes to give each entry of the contents
 * its page, mending its path where it can. The lookups afterwards only read, and chapter() relies
 * on the page numbers set there.
 */
#include "core/convert/publication.h"

#include <algorithm>
#include <limits>

#include "core/base/text.h"

namespace convert {
namespace {

// Endings are in lower case and without the dot, which is the form media_type() looks for.
constexpr std::pair<std::string_view, std::string_view> types[] = {{"xhtml", "application/xhtml+xml"},
                                                                   {"xht", "application/xhtml+xml"},
                                                                   {"html", "text/html"},
                                                                   {"htm", "text/html"},
                                                                   {"css", "text/css"},
                                                                   {"ncx", "application/x-dtbncx+xml"},
                                                                   {"opf", "application/oebps-package+xml"},
                                                                   {"xml", "application/xml"},
                                                                   {"svg", "image/svg+xml"},
                                                                   {"jpg", "image/jpeg"},
                                                                   {"jpeg", "image/jpeg"},
                                                                   {"png", "image/png"},
                                                                   {"gif", "image/gif"},
                                                                   {"webp", "image/webp"},
                                                                   {"bmp", "image/bmp"},
                                                                   {"ttf", "font/ttf"},
                                                                   {"otf", "font/otf"},
                                                                   {"woff", "font/woff"},
                                                                   {"woff2", "font/woff2"},
                                                                   {"mp3", "audio/mpeg"},
                                                                   {"mp4", "video/mp4"},
                                                                   {"js", "text/javascript"}};

// Without a slash rfind() gives npos, and npos + 1 is 0, so the whole path is the name.
std::string_view file_name(std::string_view path) { return path.substr(path.rfind('/') + 1); }

}  // namespace

Publication::Publication(std::vector<model::SpineEntry> spine, std::vector<model::TocEntry> toc,
                         std::vector<model::ResourceEntry> manifest)
    : spine_(std::move(spine)), toc_(std::move(toc)), manifest_(std::move(manifest)) {
  // The indexes may hold views of these strings, so they are filled from the members, not from the
  // parameters, which are empty by now. Both must be complete before spine_index() is called
  // below.
  for (std::size_t i = 0; i < spine_.size(); ++i) pages_.add(spine_[i].href, i);
  for (std::size_t i = 0; i < manifest_.size(); ++i) resources_.try_emplace(manifest_[i].href, i);

  // The contents of some books leave out the folder of their pages.
  std::unordered_map<std::string_view, std::string_view> by_name;  // empty where several pages have the name
  for (const auto& page : spine_) {
    const auto [known, is_new] = by_name.emplace(file_name(page.href), page.href);
    // With "a/1.xhtml" and "b/1.xhtml" the name "1.xhtml" is ambiguous. Its key stays with an
    // empty value, so a third such page cannot claim it either.
    if (!is_new) known->second = {};
  }
  for (auto& entry : toc_) {
    entry.spine = spine_index(entry.href);
    // A link to a file of the manifest is left alone even when that is no page. Otherwise
    // "ch1.xhtml" becomes "text/ch1.xhtml" if just one page has that name.
    if (entry.spine || resources_.contains(entry.href)) continue;
    const auto named = by_name.find(file_name(entry.href));
    if (named == by_name.end() || named->second.empty()) continue;
    entry.href = named->second;
    entry.spine = spine_index(entry.href);
  }
}

std::vector<std::uint64_t> Publication::weights() const {
  std::vector<std::uint64_t> weights;
  weights.reserve(spine_.size());
  for (const auto& page : spine_) weights.push_back(page.weight);
  return weights;
}

std::optional<std::uint32_t> Publication::spine_index(std::string_view href) const {
  const auto found = pages_.find(href);
  if (!found || *found > std::numeric_limits<std::uint32_t>::max()) return {};
  // The index of pages may also match a name that is not quite equal. An exact file in the
  // manifest then takes precedence, and the link leads to no page.
  if (spine_[*found].href != href && resources_.contains(href)) return {};  // there is a file of exactly this name
  return static_cast<std::uint32_t>(*found);
}

std::optional<std::size_t> Publication::chapter(std::uint32_t spine_index,
                                                const std::optional<std::string>& anchor) const {
  // True for an entry right behind `part` that lies deeper and starts at the same fragment, such
  // as the first chapter of a part.
  const auto begins_with = [&](std::size_t part, std::size_t chapter) {
    return chapter == part + 1 && toc_[chapter].depth > toc_[part].depth &&
           toc_[chapter].fragment == toc_[part].fragment;
  };
  std::optional<std::size_t> here, before;
  for (std::size_t i = 0; i < toc_.size(); ++i) {
    const model::TocEntry& entry = toc_[i];
    if (!entry.spine || *entry.spine > spine_index) continue;
    if (*entry.spine < spine_index) {
      // Keeps the entry with the highest page before this one, and the later one of equals. For
      // page 3, entries on pages 0, 2 and 1 give the one on 2, so the contents need not be in
      // reading order.
      if (!before || entry.spine >= toc_[*before].spine) before = i;
    } else if (anchor ? entry.fragment.value_or("") == *anchor : !here || begins_with(*here, i)) {
      here = i;
    }
  }
  // An anchor that no entry has falls back to the entry before this page. Nothing is left when the
  // contents begin later.
  return here ? here : before;
}

std::optional<std::string> Publication::chapter_label(std::uint32_t spine_index,
                                                      const std::optional<std::string>& anchor) const {
  const auto entry = chapter(spine_index, anchor);
  return entry ? std::optional(toc_[*entry].label) : std::nullopt;
}

std::string Publication::media_type(std::string_view path) const {
  if (const auto found = resources_.find(path); found != resources_.end()) return manifest_[found->second].media_type;
  const std::size_t dot = path.rfind('.');
  // "Photo.JPG" is looked up as "jpg". A path without a dot gives an empty ending, which is not in
  // the table and so ends as "application/octet-stream".
  const std::string ending = dot == path.npos ? "" : core::lower(path.substr(dot + 1));
  const auto* type = std::ranges::find(types, ending, [](const auto& type) { return type.first; });
  return std::string(type == std::end(types) ? "application/octet-stream" : type->second);
}

}  // namespace convert
