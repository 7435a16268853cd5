/*
 * Builds a small EPUB out of plain titles and paragraphs, with a cover drawn on the spot.
 * reader_book turns each chapter into an XHTML page, gathers the spine and the contents along the
 * way, and adds the picture from cover last. The title alone decides the cover's colour, so the
 * same title gives the same picture.
 */
#include "core/base/digest.h"
#include "core/convert/epub_writer.h"
#include "core/convert/markup.h"
#include "core/formats/image.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

// Cloth in a colour of the title's own, with a pale band.
std::string cover(std::string_view title) {
  constexpr std::uint32_t width = 400, height = 600;
  const core::Digest seed = core::blake3(title);
  formats::image::JpegWriter picture(width, height, 80);
  std::vector<std::uint8_t> row(width * 3);
  for (std::uint32_t y = 0; y < height; ++y) {
    const bool is_band = y >= height / 5 && y < height * 2 / 5;
    // The first three bytes of the digest serve as red, green and blue. A byte of 255 gives 40 +
    // 85 = 125, so the cloth stays darker than the band at 235.
    for (std::size_t at = 0; at < row.size(); ++at) row[at] = is_band ? 235 : 40 + seed[at % 3] / 3;
    picture.add_row(row.data());
  }
  return picture.finish();
}

}  // namespace

std::string reader_book(std::string_view title, std::string_view author, const std::vector<ReaderChapter>& chapters) {
  convert::EpubWriter book(title);
  std::vector<std::string> spine;
  std::vector<model::TocEntry> contents;
  for (const ReaderChapter& chapter : chapters) {
    const std::string heading = convert::escape(chapter.title);
    std::string page = R"(<?xml version="1.0" encoding="UTF-8"?><html xmlns="http://www.w3.org/1999/xhtml">)";
    page += "<head><title>" + heading + "</title></head><body><h1>" + heading + "</h1>\n";
    for (const std::string& paragraph : chapter.paragraphs) page += "<p>" + convert::escape(paragraph) + "</p>\n";
    // The size is read before the push, so the first page is chapter1.xhtml.
    spine.push_back("OEBPS/chapter" + std::to_string(spine.size() + 1) + ".xhtml");
    contents.push_back({chapter.title, spine.back()});
    book.add(spine.back(), page + "</body></html>\n", "application/xhtml+xml");
  }
  book.add("OEBPS/cover.jpg", cover(title), "image/jpeg", "cover-image");
  return book.finish({std::string(title), {{std::string(author)}}, "en"}, spine, contents, "OEBPS/cover.jpg");
}

}  // namespace local
