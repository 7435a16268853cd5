/*
 * Reads a comic, a ZIP archive of page images with an optional ComicInfo.xml. Building a Comic
 * does the groundwork: it picks and sorts the pages, gathers the fields of ComicInfo.xml and
 * throws when there is no page. From it read fills metadata and details, while extract_cover loads
 * the one image that was chosen as cover. Field names are stored in lower case, so every lookup
 * has to use lower case, too.
 */
#include "core/formats/cbz.h"

#include <algorithm>
#include <map>

#include "core/base/ascii.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/formats/text.h"
#include "core/formats/xml.h"
#include "core/formats/zip.h"

namespace formats::cbz {
namespace {

using xml::Token;

constexpr std::string_view info_name = "ComicInfo.xml";
constexpr Limit info_size{info_name, 8'388'608}, nesting{"XML nesting depth", 256};
constexpr Limit cover_page{"cover page", 67'108'864};
constexpr std::string_view digits = "0123456789";

bool is_page(std::string_view name) {  // in lower case
  if (name.starts_with("__macosx/")) return false;
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name is taken.
  const std::string_view file = name.substr(name.rfind('/') + 1);
  // This drops companions such as "._001.jpg", whose ending alone would make them pages.
  if (file.starts_with('.')) return false;
  constexpr std::string_view endings[] = {".jpg", ".jpeg", ".png", ".gif", ".webp", ".bmp", ".avif", ".jxl"};
  return std::ranges::any_of(endings, [&](auto ending) { return file.ends_with(ending); });
}

class Comic {
 public:
  struct Page {
    std::string key;
    std::string_view name;
    std::size_t index;
  };

  explicit Comic(ByteView file) : archive(file) {
    std::optional<std::size_t> info;
    for (std::size_t i = 0; i < archive.entries().size(); ++i) {
      const std::string_view name = archive.entries()[i].name;
      if (archive.find(name) != i) continue;  // of equal names the first counts
      const std::string lower = core::lower(name);
      if (lower == "comicinfo.xml") {
        // Only the whole name matches, so a ComicInfo.xml inside a folder is ignored; of spellings
        // that differ in case the first entry wins.
        if (!info) info = i;
      } else if (is_page(lower)) {
        pages.push_back({core::with_numbers_by_value(lower), name, i});
      }
    }
    // The sort is not stable, so name and index settle the order of pages with equal keys.
    std::ranges::sort(pages, {}, [](const Page& page) { return std::tie(page.key, page.name, page.index); });
    // Set before reading, so a damaged ComicInfo.xml still counts as present.
    has_info = info.has_value();
    if (info) try {
        read_info(xml::decode(archive.read(*info, info_size), info_name));
      } catch (const FormatError&) {}  // what it said before its fault counts
    // From here on there is at least one page; cover() and title_of() index pages without asking
    // again.
    if (pages.empty()) throw FormatError::missing_entry("page images in CBZ");
  }

  // The number counts from 0 in the sorted pages; without one, or with one past the end, the first
  // page is the cover.
  const Page& cover() const { return pages[front_cover_ && *front_cover_ < pages.size() ? *front_cover_ : 0]; }

  // What the archive's ComicInfo.xml says; the name in lower case.
  std::optional<std::string> field(const std::string& name) const {
    const auto found = fields_.find(name);
    return found == fields_.end() ? std::nullopt : clean_text(found->second);
  }
  std::vector<std::string> names(const std::string& name) const { return split_names(field(name).value_or("")); }

  const ZipArchive archive;
  std::vector<Page> pages;  // in reading order
  bool has_info = false;

 private:
  void read_info(const std::string& text) {
    xml::Reader reader(text, std::string(info_name));
    std::optional<std::string> name;  // of the field that is open, a child of the root
    std::string value;
    while (reader.next() != Token::finished) {
      nesting.check(reader.depth());
      const Token token = reader.token();
      // Depth 2 is a child of the root. Deeper elements open no field of their own; their text
      // joins the field around them.
      if (token == Token::start && reader.depth() == 2) name = core::lower(reader.local_name()), value.clear();
      if (token == Token::start || token == Token::empty) find_front_cover(reader.tag());
      if (name) reader.append_text(value);
      if (token == Token::end && reader.depth() == 1 && name) {
        // Stored as soon as the element closes, so a fault further on loses only the field that is
        // still open.
        fields_.try_emplace(std::move(*name), std::move(value));
        name.reset();
      }
    }
  }

  void find_front_cover(const xml::Tag& tag) {
    if (front_cover_ || tag.local_name() != "Page") return;
    const auto types = split_clean(tag.attribute("Type").value_or(""), " \t\n\f\r");
    // A number that cannot be parsed leaves the cover unset, and a later front cover page may
    // still supply it.
    if (std::ranges::count(types, "FrontCover") > 0) front_cover_ = parse_count(tag.attribute("Image").value_or(""));
  }

  std::map<std::string, std::string> fields_;  // of several with one name the first
  std::optional<std::uint64_t> front_cover_;   // a page's number, as it was written
};

// Takes the title field, else series and number as in "Name #3", else the folder of the first
// page: "Name/Part 1/001.jpg" gives "Part 1".
std::string title_of(const Comic& comic, const std::optional<model::Series>& series) {
  if (auto title = comic.field("title")) return *title;
  if (series) {
    const auto number = comic.field("number");
    return number ? series->name + " #" + *number : series->name;
  }
  const std::string_view page = comic.pages[0].name, folder = page.substr(0, page.rfind('/'));
  if (folder == page) return "";  // whose name is "001"; that of the file says more
  return clean_text(folder.substr(folder.rfind('/') + 1)).value_or("");
}

// Builds as much of the date as is known: year 2021, month 3 and day 14 give "2021-03-14". Without
// a year of four digits there is no date at all.
std::optional<std::string> published(const Comic& comic) {
  auto date = comic.field("year");
  if (!date || date->size() != 4 || date->find_first_not_of(digits) != date->npos) return {};
  for (const auto* part : {"month", "day"}) {
    const auto number = parse_count(comic.field(part).value_or(""));
    // Stopping here, not skipping, keeps a day from following the year directly when the month is
    // missing.
    if (!number || *number > 255) break;
    *date += (*number < 10 ? "-0" : "-") + std::to_string(*number);
  }
  return date;
}

// Drops all but digits and letters, then judges by length and prefix: "978-0-306-40615-7" becomes
// "9780306406157", 13 characters with 978 in front, hence an ISBN.
model::Identifier identifier(std::string_view gtin) {
  std::string kept;
  for (const char c : gtin)
    if (digits.contains(c) || core::is_letter(c)) kept += c;
  const bool is_isbn = kept.size() == 10 || (kept.size() == 13 && (kept.starts_with("978") || kept.starts_with("979")));
  if (is_isbn) return {{model::IdentifierScheme::isbn, {}}, kept};
  return {{model::IdentifierScheme::other, "gtin"}, kept};
}

}  // namespace

std::pair<model::BookMetadata, Details> read(ByteView file) {
  const Comic comic(file);
  model::BookMetadata book;
  // The series has to be set before the title, since title_of may build the title from it.
  if (auto series = comic.field("series"))
    book.series = model::Series{std::move(*series), parse_number(comic.field("number").value_or(""))};
  book.title = title_of(comic, book.series);
  for (auto& writer : comic.names("writer")) book.authors.push_back({std::move(writer), {}});
  if (const auto gtin = comic.field("gtin")) book.identifiers.push_back(identifier(*gtin));
  UniqueStrings subjects;
  for (const auto* field : {"genre", "tags"})
    for (auto& subject : comic.names(field)) subjects.push(std::move(subject));
  book.subjects = subjects.take();
  book.language = comic.field("languageiso");
  book.publisher = comic.field("publisher");
  book.published = published(comic);
  book.description = comic.field("summary");

  Details details;
  // The role is shown as spelled here, but looked up in lower case.
  for (const auto* role : {"Penciller", "Inker", "Colorist", "Letterer", "CoverArtist", "Editor", "Translator"})
    for (auto& name : comic.names(core::lower(role))) details.contributors.push_back({role, std::move(name)});
  details.cover_page = comic.cover().name;
  details.volume = comic.field("volume");
  details.manga = comic.field("manga");
  details.age_rating = comic.field("agerating");
  details.web = comic.field("web");
  details.page_count = static_cast<std::uint32_t>(comic.pages.size());
  details.has_comic_info = comic.has_info;
  return {std::move(book), std::move(details)};
}

// An image whose bytes sniff_image does not recognise gives no cover, even though its ending made
// it a page.
std::optional<CoverImage> extract_cover(ByteView file) {
  const Comic comic(file);
  return cover_from(comic.archive.read(comic.cover().index, cover_page));
}

}  // namespace formats::cbz
