/*
 * Finds a book's format from a file's ending and gives the ending for a format. Unknown endings
 * are kept as a lower-case name.
 */
#include "core/model/devices/book.h"

#include "core/base/ascii.h"

namespace model {

BookFormat format_of_extension(std::string_view extension) {
  while (extension.starts_with('.')) extension.remove_prefix(1);
  BookFormat other;
  other.name = core::lower_ascii(extension);
  return BookFormat::from_filename("x." + other.name).value_or(other);
}

std::optional<BookFormat> format_of_file_name(std::string_view name) {
  // The whole name is tried first, since cutting "a.kepub.epub" at its last dot would leave only
  // "epub".
  if (auto known = BookFormat::from_filename(name)) return known;
  const std::size_t dot = name.rfind('.');
  if (dot == name.npos || dot + 1 == name.size()) return {};
  return format_of_extension(name.substr(dot));
}

std::string file_extension(const BookFormat& format) {
  if (format.kind == BookFormat::kepub) return "kepub.epub";
  if (format.kind == BookFormat::topaz) return "azw1";
  return std::string(format.word());
}

}  // namespace model
