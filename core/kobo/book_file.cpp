/*
 * Builds a copy of a KEPUB with a blank page in front, where one is called for. The chapter list
 * is first compared with the one known from the reader; then the first readable spine page is
 * turned into plain text and measured against the title and authors. The new archive takes over
 * the packed entries as they are, except the package document, where with_page enters the new
 * page, and the page itself comes last.
 */
#include "core/kobo/book_file.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/convert/clean_html.h"
#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "core/convert/text.h"
#include "core/formats/epub.h"
#include "core/formats/pdf/metadata.h"
#include "core/formats/sniff.h"
#include "core/formats/zip_writer.h"

namespace kobo {
namespace {

using formats::epub::ManifestItem;
using formats::xml::Token;

constexpr std::size_t longest_title_page = 400;  // characters
// Serves as manifest id, spine reference and file name alike. It is also looked for in `known`, so
// under another name the pages added before would no longer be recognised.
constexpr std::string_view page_name = "quarrendel-front-page";

const ManifestItem* first_page(const formats::ZipArchive& archive, const formats::epub::Package& package) {
  // Entries without a manifest item or without a file in the archive are passed over, so
  // with_front_page can read the result without another check.
  for (const std::string& id : package.spine)
    if (const ManifestItem* item = package.item(id); item && archive.find(item->path)) return item;
  return nullptr;
}

bool is_title_page(const std::string& text, const model::BookMetadata& book) {
  if (core::length(text) > longest_title_page) return false;
  const std::string lower = core::lower(text);
  const auto names = [&](std::string_view name) { return !name.empty() && lower.contains(core::lower(name)); };
  return names(book.title) || std::ranges::any_of(book.authors, names, &model::Author::name);
}

// The package with the page in front of the others.
std::string with_page(const std::string& package, const std::string& path) {
  convert::Rewriter rewriter(package);
  formats::xml::Reader reader(package, path);
  const auto insert = [&](std::size_t at, const std::string& element) {
    // The new element takes the prefix of the tag at hand: "opf:manifest" less its local name
    // leaves "opf:", which gives "opf:item". Without it the element could fall outside the
    // package's namespace.
    const std::string_view name = reader.name();
    rewriter.insert(at, "<" + std::string(name.substr(0, name.size() - reader.local_name().size())) + element + "/>");
  };
  while (reader.next() != Token::finished) {
    if (reader.token() == Token::end && reader.local_name() == "manifest")
      insert(reader.offset(), "item id=\"" + std::string(page_name) + "\" href=\"" + std::string(page_name) +
                                  ".xhtml\" media-type=\"application/xhtml+xml\"");
    if (reader.token() == Token::start && reader.local_name() == "spine")
      insert(reader.offset() + reader.source().size(), "itemref idref=\"" + std::string(page_name) + "\"");
  }
  return rewriter.finish();
}

}  // namespace

std::vector<std::string> chapters(formats::ByteView book) try {
  if (formats::sniff_format(book) == model::BookFormat::pdf)
    return {std::to_string(formats::pdf::read(book).second.page_count.value_or(0))};
  const convert::Publication publication = convert::open_check(formats::ZipArchive(book));
  std::vector<std::string> all;
  // The spine has to come before the contents here, as with_front_page looks for its own page in
  // the first element.
  for (const model::SpineEntry& page : publication.spine()) all.push_back(page.href);
  for (const model::TocEntry& entry : publication.toc())
    all.push_back(entry.href + "#" + entry.fragment.value_or("") + " " + entry.label);
  return all;
} catch (const core::Failure&) { return {}; }

std::optional<std::string> with_front_page(formats::ByteView kepub, const std::vector<std::string>& known) try {
  if (!known.empty() && known == chapters(kepub)) return {};
  constexpr formats::Limit page_size{"content document size", 32 << 20};
  const formats::ZipArchive archive(kepub);
  const auto [metadata, details, package] = formats::epub::read_package(archive);
  const ManifestItem* const first = first_page(archive, package);
  if (!first || package.has_fixed_pages || first->media_type.starts_with("image/")) return {};
  const std::string text =
      convert::plain_text(convert::decode_text(archive.read(*archive.find(first->path), page_size)));
  // The older copy begins with the added page, so the title test is skipped: a title that matches
  // by now mustn't take the page away.
  const bool is_known = !known.empty() && known[0].ends_with(std::string(page_name) + ".xhtml");
  if (text.empty() || (!is_known && is_title_page(text, metadata))) return {};

  // In the frame of the other pages, so that the reader can keep a place there.
  const std::string front =
      "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<html xmlns=\"http://www.w3.org/1999/xhtml\"><head><title>" +
      convert::escape(metadata.title.empty() ? "-" : metadata.title) +
      "</title></head><body><div id=\"book-columns\"><div id=\"book-inner\"><p><span class=\"koboSpan\" "
      "id=\"kobo.1.1\">&#160;</span></p></div></div></body></html>\n";
  formats::ZipWriter writer;
  writer.reserve(kepub.size() + 4096);
  for (std::size_t i = 0; i < archive.entries().size(); ++i) {
    const formats::ZipEntry& entry = archive.entries()[i];
    // Only the package is packed anew. The rest keeps its order and method, which matters for the
    // mimetype entry: EPUB wants it first and uncompressed.
    if (i == archive.find(package.path))
      writer.deflate(entry.name, with_page(formats::epub::package_text(archive, package.path), package.path));
    else
      writer.add(entry.name, archive.packed(i).text(), entry.method, entry.crc, entry.size);
  }
  // A manifest href is relative to the package, so the page must lie beside it:
  // "OEBPS/content.opf" gives "OEBPS/". Without a slash, npos + 1 wraps to 0 and the folder is
  // empty.
  const std::string folder = package.path.substr(0, package.path.rfind('/') + 1);
  writer.deflate(folder + std::string(page_name) + ".xhtml", front);
  return writer.finish();
} catch (const formats::FormatError&) { return {}; }

}  // namespace kobo
