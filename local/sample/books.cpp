/*
 * Builds small EPUB files from texts that are compiled in. `chapters_of` turns a text into
 * chapters, `epub` turns chapters into the bytes of a file, and `book` joins the two;
 * `write_books` runs this for a fixed set of titles and puts the results on disk.
 */
#include "local/sample/books.h"

#include <sstream>

#include "core/base/files.h"
#include "core/convert/epub_writer.h"
#include "core/convert/markup.h"
#include "local/sample/catalog.h"
#include "local/sample/pictures.h"

namespace local::sample {

std::string epub(std::string_view title, std::string_view author, const std::vector<Chapter>& chapters,
                 const std::vector<model::Identifier>& identifiers) {
  convert::EpubWriter book(title);
  std::vector<std::string> spine;
  std::vector<model::TocEntry> contents;
  for (const Chapter& chapter : chapters) {
    // Escaped for the page only; the table of contents below gets the title as it is.
    const std::string heading = convert::escape(chapter.title);
    std::string page = R"(<?xml version="1.0" encoding="UTF-8"?><html xmlns="http://www.w3.org/1999/xhtml">)";
    page += "<head><title>" + heading + "</title></head><body><h1>" + heading + "</h1>\n";
    for (const std::string& paragraph : chapter.paragraphs) page += "<p>" + convert::escape(paragraph) + "</p>\n";
    // The number comes from the size before the push, so the first chapter is 1. The same path
    // serves the spine, the contents and the file itself, and must agree in all three.
    spine.push_back("OEBPS/chapter" + std::to_string(spine.size() + 1) + ".xhtml");
    contents.push_back({chapter.title, spine.back()});
    book.add(spine.back(), page + "</body></html>\n", "application/xhtml+xml");
  }
  book.add("OEBPS/cover.jpg", cover(title), "image/jpeg", "cover-image");
  return book.finish(
      {.title = std::string(title), .authors = {{std::string(author)}}, .language = "en", .identifiers = identifiers},
      spine, contents, "OEBPS/cover.jpg");
}

// Throws `std::out_of_range` for a title that is not in the table. A line with "# " begins a
// chapter, each other line that is not empty is one paragraph, and the first of them must be a
// heading, since `back` needs a chapter to add to.
std::vector<Chapter> chapters_of(std::string_view title) {
  static const std::map<std::string_view, std::string_view> texts{
#include "texts.inc"
  };
  std::vector<Chapter> chapters;
  std::istringstream lines{std::string(texts.at(title))};
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with("# "))
      chapters.push_back({line.substr(2), {}});
    else if (!line.empty())
      chapters.back().paragraphs.push_back(line);
  }
  return chapters;
}

std::string book(std::string_view title, std::string_view author, const std::vector<model::Identifier>& identifiers) {
  return epub(title, author, chapters_of(title), identifiers);
}

std::vector<std::filesystem::path> write_books(const std::filesystem::path& folder) {
  constexpr struct {
    const char *title, *author;
    bool has_identifier;
  } books[] = {{"A Study in Scarlet", "Arthur Conan Doyle", true},
               {"The Sign of the Four", "Arthur Conan Doyle", true},
               {"Pride and Prejudice", "Jane Austen", false},
               {"The Time Machine", "H. G. Wells", false},
               {"Notes from the Allotment", "Ida Marsh", false}};
  std::filesystem::create_directories(folder);
  std::vector<std::filesystem::path> files;
  for (const auto& [title, author, has_identifier] : books) {
    std::vector<model::Identifier> identifiers;
    // The edition's id is made of the title alone, so a `Work` with nothing else filled in gives
    // the same id as the catalog's.
    if (has_identifier) identifiers.push_back({{model::IdentifierScheme::uuid}, Work{title}.edition().text()});
    files.push_back(folder / (std::string(title) + ".epub"));
    // A file that is there is kept, even when the text has changed since; its path is returned all
    // the same.
    if (!exists(files.back())) core::write_file(files.back(), book(title, author, identifiers));
  }
  return files;
}

}  // namespace local::sample
