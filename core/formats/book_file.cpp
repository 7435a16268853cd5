/*
 * Names the format of a book file from its content and hands the file to the reader for that
 * format. Both functions check the size first, then sniff, and throw the unsupported error when
 * nothing matches.
 */
#include "core/formats/book_file.h"

#include "core/formats/error.h"
#include "core/formats/sniff.h"

namespace formats {

using model::BookFormat;

BookInfo read_metadata(ByteView file) {
  input_file.check(file.size());
  const auto format = sniff_format(file);
  // The format is dereferenced only when this is called, which happens after a comparison has
  // shown that there is one.
  const auto info = [&](auto read) { return BookInfo{std::move(read.first), std::move(read.second), *format}; };
  if (format == BookFormat::epub) return info(epub::read(file));
  if (format == BookFormat::kfx) return info(kfx::read(file));
  if (format == BookFormat::pdf) return info(pdf::read(file));
  if (format == BookFormat::cbz) return info(cbz::read(file));
  if (format != BookFormat::mobi) throw FormatError::unsupported();
  auto mobi = mobi::read(file);
  // The format comes from mobi::read and not from the sniffed one, so it may differ from
  // BookFormat::mobi.
  return {std::move(mobi.metadata), static_cast<mobi::Details&&>(mobi), mobi.format};
}

std::optional<CoverImage> extract_cover(ByteView file) {
  input_file.check(file.size());
  const auto format = sniff_format(file);
  if (format == BookFormat::epub) {
    auto cover = epub::cover_bytes(file);
    return cover ? cover_from(std::move(*cover)) : std::nullopt;
  }
  if (format == BookFormat::mobi) return mobi::extract_cover(file);
  if (format == BookFormat::kfx) return kfx::extract_cover(file);
  if (format == BookFormat::pdf) return pdf::extract_cover(file);
  if (format == BookFormat::cbz) return cbz::extract_cover(file);
  throw FormatError::unsupported();
}

}  // namespace formats
