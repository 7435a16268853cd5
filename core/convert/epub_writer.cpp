/*
 * Collects the parts of a book and writes them out as one EPUB. add() compresses each part at once
 * and keeps it in items_; finish() builds the package document, the nav page and the NCX from
 * metadata, spine and contents, then hands the parts to the ZIP. These three documents lie in
 * OEBPS/ themselves, so their links are relative to it. Set right_to_left and add every part
 * before finish(), which takes the packed bytes out of the items and so can be used once.
 */
#include "core/convert/epub_writer.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "core/base/ids.h"
#include "core/base/text.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/source.h"
#include "core/net/url.h"

namespace convert {
namespace {

constexpr std::string_view folder = "OEBPS/";
constexpr std::string_view xml = R"(<?xml version="1.0" encoding="utf-8"?>
)";

// A link from a document in our folder.
std::string href(std::string_view path, const std::optional<std::string>& fragment = {}) {
  // These include quotes, the ampersand and angle brackets, so callers put the link into an XML
  // attribute without escape(). "OEBPS/text/a.xhtml" becomes "text/a.xhtml", while a path outside
  // the folder stays whole behind "../".
  constexpr std::string_view reserved = " %#?:\"<>&'";
  std::string link = path.starts_with(folder) ? "" : "../";
  link += net::percent_encode(path.substr(link.empty() ? folder.size() : 0), reserved);
  if (fragment) link += '#' + net::percent_encode(*fragment, reserved);
  return link;
}

// As our reader of package documents reads it back.
std::string written(const model::Identifier& identifier) {
  using Scheme = model::IdentifierScheme;
  switch (identifier.scheme.kind) {
    case Scheme::isbn: return "urn:isbn:" + identifier.value;
    case Scheme::asin: return "urn:asin:" + identifier.value;
    case Scheme::uuid: return "urn:uuid:" + identifier.value;
    case Scheme::doi: return "doi:" + identifier.value;
    case Scheme::other: break;
  }
  // A scheme named "unknown" adds no prefix; other names go in front of the value with a colon.
  return identifier.scheme.name == "unknown" ? identifier.value : identifier.scheme.name + ':' + identifier.value;
}

// The contents as nested lists. What is deeper than its neighbours allow moves up.
struct Outline {
  // item() leaves its element open, since the entries below it belong inside; write() adds
  // item_end once they are done.
  std::string_view list, list_end, item_end;
  std::function<std::string(const model::TocEntry&)> item;

  std::string write(const std::vector<model::TocEntry>& toc) const {
    constexpr std::size_t deepest = 32;
    std::string text;
    std::size_t open = 0;  // lists
    // Ends the open entry, then each list deeper than `depth` together with the entry that holds
    // it. The outermost list is held by no entry, hence the test for 0.
    const auto close = [&](std::size_t depth) {
      text += item_end;
      while (open > depth) {
        text += list_end;
        if (--open > 0) text += item_end;
      }
    };
    for (const auto& entry : toc) {
      // An entry goes at most one level below the last one, and never beyond 32 lists. Depths 0,
      // 3, 0 land in lists 1, 2, 1: for the second, min(3, 1, 31) + 1 = 2.
      const std::size_t depth = std::min({std::size_t{entry.depth}, open, deepest - 1}) + 1;
      if (depth > open) {
        text += list;
        ++open;
      } else {
        close(depth);
      }
      text += item(entry);
    }
    // Closes all that is left. This writes an item_end even when there was no entry, so `toc` must
    // not be empty.
    close(0);
    return text;
  }
};

}  // namespace

// A title of white space alone counts as none; any other is returned untrimmed.
std::string title_of(const model::BookMetadata& metadata) {
  return core::trim(metadata.title).empty() ? "Untitled" : metadata.title;
}

std::string container_of(std::string_view package) {
  return std::string(xml) + R"(<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container">
<rootfiles><rootfile full-path=")" +
         escape(package) + R"(" media-type="application/oebps-package+xml"/></rootfiles>
</container>
)";
}

// Derived from a digest of the input, so the same file gets the same identifier each time.
EpubWriter::EpubWriter(std::string_view input)
    : fallback_identifier_("urn:uuid:" + core::Id::from_digest(core::blake3(input)).text()) {}

void EpubWriter::add(std::string_view path, std::string_view bytes, std::string_view media_type,
                     std::string_view properties, const core::Stop& stop) {
  items_.push_back({std::string(path), std::string(media_type), std::string(properties), formats::pack(bytes, stop)});
  // Counts compressed bytes, so the limit is on what the book takes up packed, not on its content.
  size_ += items_.back().packed.bytes.size();
  if (size_ > converted_size.most) throw ConvertError::limit(converted_size.label);
}

std::string EpubWriter::package(const model::BookMetadata& metadata, const std::vector<std::string>& spine,
                                const std::optional<std::string>& cover) const {
  std::string text(xml);
  text += R"(<package xmlns="http://www.idpf.org/2007/opf" version="3.0" unique-identifier="id">
<metadata xmlns:dc="http://purl.org/dc/elements/1.1/">
)";
  const auto add = [&](std::string_view tag, std::string_view value, std::string_view attributes = {}) {
    // Blank values write no element, so missing fields may be passed as empty strings.
    if (core::trim(value).empty()) return;
    text.append("<").append(tag).append(attributes).append(">").append(escape(value));
    text.append("</").append(tag.substr(0, tag.find(' '))).append(">\n");
  };
  add("dc:identifier", identifier(metadata), " id=\"id\"");
  add("dc:title", title_of(metadata));
  add("dc:language", metadata.language.value_or("und"));
  for (std::size_t i = 0; i < metadata.authors.size(); ++i) {
    const auto& author = metadata.authors[i];
    const std::string id = "author" + std::to_string(i + 1);
    add("dc:creator", author.name, " id=\"" + id + "\"");
    // The meta refers to the id of the creator, which add() leaves out when the name is blank.
    if (author.sort && !core::trim(author.name).empty())
      add("meta", *author.sort, " refines=\"#" + id + "\" property=\"file-as\"");
  }
  add("dc:publisher", metadata.publisher.value_or(""));
  add("dc:date", metadata.published.value_or(""));
  add("dc:description", metadata.description.value_or(""));
  for (const auto& subject : model::export_subjects(metadata)) add("dc:subject", subject);
  add("meta", "2026-01-01T00:00:00Z", " property=\"dcterms:modified\"");  // always the same, as all times here

  std::string manifest, cover_id;
  // The keys are views of the paths in items_, which must stay unchanged while this map is in use.
  std::map<std::string_view, std::string> ids;
  for (const auto& item : items_) {
    const std::string id = "item" + std::to_string(ids.size() + 1);
    ids.try_emplace(item.path, id);
    std::string properties = item.properties;
    if (item.path == cover) {
      cover_id = id;
      properties += properties.empty() ? "cover-image" : " cover-image";
    }
    manifest += "<item id=\"" + id + "\" href=\"" + href(item.path) + "\" media-type=\"" + item.media_type + "\"";
    if (!properties.empty()) manifest += " properties=\"" + properties + "\"";
    manifest += "/>\n";
  }
  if (!cover_id.empty()) text += "<meta name=\"cover\" content=\"" + cover_id + "\"/>\n";  // for old readers
  text += "</metadata>\n<manifest>\n" + manifest +
          R"(<item id="nav" href="nav.xhtml" media-type="application/xhtml+xml" properties="nav"/>
<item id="ncx" href="toc.ncx" media-type="application/x-dtbncx+xml"/>
</manifest>
<spine toc="ncx")";
  text += right_to_left ? " page-progression-direction=\"rtl\">\n" : ">\n";
  // at() throws for a path that was never added.
  for (const auto& path : spine) text += "<itemref idref=\"" + ids.at(path) + "\"/>\n";
  return text += "</spine>\n</package>\n";
}

std::string EpubWriter::finish(const model::BookMetadata& metadata, const std::vector<std::string>& spine,
                               const std::vector<model::TocEntry>& toc, const std::optional<std::string>& cover) {
  const std::string name = escape(title_of(metadata));
  std::vector<model::TocEntry> entries = toc;
  if (toc.empty()) entries.push_back({title_of(metadata), spine.at(0)});  // neither list may be empty
  const Outline nav{"<ol>\n", "</ol>", "</li>\n", [](const auto& entry) {
                      return "<li><a href=\"" + href(entry.href, entry.fragment) + "\">" + escape(entry.label) + "</a>";
                    }};
  // Counts the entries over all levels in the order they are written, so playOrder runs 1, 2, 3
  // whatever the nesting.
  std::size_t order = 0;
  // A navPoint nests directly in another, so this outline needs no list tags.
  const Outline ncx{"", "", "</navPoint>\n", [&](const auto& entry) {
                      const std::string number = std::to_string(++order);
                      return "<navPoint id=\"point" + number + "\" playOrder=\"" + number + "\"><navLabel><text>" +
                             escape(entry.label) + "</text></navLabel><content src=\"" +
                             href(entry.href, entry.fragment) + "\"/>";
                    }};

  formats::ZipWriter epub;
  // Must come first and uncompressed: readers know an EPUB by these bytes near the front of the
  // archive.
  epub.store("mimetype", "application/epub+zip");
  epub.deflate("META-INF/container.xml", container_of("OEBPS/content.opf"));
  epub.deflate("OEBPS/content.opf", package(metadata, spine, cover));
  epub.deflate(
      "OEBPS/nav.xhtml", std::string(xml) +
                             R"(<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops">
<head><title>)" + name + "</title></head>\n<body><nav epub:type=\"toc\">\n" +
                             nav.write(entries) + "</nav></body>\n</html>\n");
  epub.deflate("OEBPS/toc.ncx", std::string(xml) +
                                    R"(<ncx xmlns="http://www.daisy.org/z3986/2005/ncx/" version="2005-1">
<head><meta name="dtb:uid" content=")" +
                                    escape(identifier(metadata)) + "\"/></head>\n<docTitle><text>" + name +
                                    "</text></docTitle>\n<navMap>\n" + ncx.write(entries) + "</navMap>\n</ncx>\n");
  for (auto& item : items_) epub.add(item.path, std::exchange(item.packed, {}));
  return epub.finish();
}

std::string EpubWriter::identifier(const model::BookMetadata& metadata) const {
  // The package and the NCX both take their identifier from here, because the two must agree.
  return metadata.identifiers.empty() ? fallback_identifier_ : written(metadata.identifiers[0]);
}

}  // namespace convert
