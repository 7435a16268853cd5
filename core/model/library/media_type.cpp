/*
 * Translates between book formats and media types through one table, whose positions are the
 * numbers of BookFormat::Kind. As some names stand in it more than once, going from a format to
 * its name and back may end at an earlier format.
 */
#include "core/model/library/media_type.h"

#include <algorithm>
#include <iterator>

#include "core/base/ascii.h"

namespace model {
namespace {

// Kinds index this table, so a new one before `other` needs its name at the same place. The
// assertion below stops a build in which the counts differ, but can't see a wrong order.
constexpr std::string_view media_types[] = {"application/epub+zip",           "application/epub+zip",
                                            "application/x-mobipocket-ebook", "application/x-mobipocket-ebook",
                                            "application/vnd.amazon.ebook",   "application/pdf",
                                            "application/vnd.comicbook+zip",  "text/plain",
                                            "application/vnd.amazon.ebook",   "application/vnd.amazon.ebook",
                                            "application/vnd.amazon.ebook",   "application/x-fictionbook+xml",
                                            "application/vnd.comicbook-rar",  "image/vnd.djvu"};
static_assert(std::size(media_types) == BookFormat::other);

}  // namespace

std::string_view media_type(const std::optional<BookFormat>& format) {
  return !format || format->kind == BookFormat::other ? "application/octet-stream" : media_types[format->kind];
}

std::optional<BookFormat> format_of(std::string_view media_type) {
  const auto* const found =
      std::ranges::find_if(media_types, [&](auto name) { return core::is_same_ascii(name, media_type); });
  if (found == std::end(media_types)) return {};
  return static_cast<BookFormat::Kind>(found - media_types);
}

}  // namespace model
