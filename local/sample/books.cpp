#include "local/sample/books.h"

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
    const std::string heading = convert::escape(chapter.title);
    std::string page = R"(<?xml version="1.0" encoding="UTF-8"?><html xmlns="http://www.w3.org/1999/xhtml">)";
    page += "<head><title>" + heading + "</title></head><body><h1>" + heading + "</h1>\n";
    for (const std::string& paragraph : chapter.paragraphs) page += "<p>" + convert::escape(paragraph) + "</p>\n";
    spine.push_back("OEBPS/chapter" + std::to_string(spine.size() + 1) + ".xhtml");
    contents.push_back({chapter.title, spine.back()});
    book.add(spine.back(), page + "</body></html>\n", "application/xhtml+xml");
  }
  book.add("OEBPS/cover.jpg", cover(title), "image/jpeg", "cover-image");
  return book.finish(
      {.title = std::string(title), .authors = {{std::string(author)}}, .language = "en", .identifiers = identifiers},
      spine, contents, "OEBPS/cover.jpg");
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
    const std::vector<Chapter> chapters{
        {"A Word Before",
         {std::string("This small file stands in for ") + title +
              ". It has a title, an author and a cover, and the rest is left to the reader.",
          "A library is not the books that one has read. It is the ones that wait, and the order in which they wait."}},
        {"Something to Mark",
         {"Some sentences ask to be underlined, and some are only noticed on the second reading.",
          "The margin is the one part of a book that its author leaves to somebody else."}},
        {"The Last Page", {"Every book ends a little before the reader does."}}};
    std::vector<model::Identifier> identifiers;
    if (has_identifier) identifiers.push_back({{model::IdentifierScheme::uuid}, Work{title}.edition().text()});
    files.push_back(folder / (std::string(title) + ".epub"));
    if (!exists(files.back())) core::write_file(files.back(), epub(title, author, chapters, identifiers));
  }
  return files;
}

}  // namespace local::sample
