#pragma once
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"

namespace local::sample {

struct Chapter {
  std::string title;
  std::vector<std::string> paragraphs;  // plain text
};
// An EPUB with a cover. Its chapters are "OEBPS/chapter1.xhtml" and so on: a heading and the paragraphs.
std::string epub(std::string_view title, std::string_view author, const std::vector<Chapter>& chapters,
                 const std::vector<model::Identifier>& identifiers = {});

// Of a book whose text lies in `texts`.
std::vector<Chapter> chapters_of(std::string_view title);
std::string book(std::string_view title, std::string_view author,
                 const std::vector<model::Identifier>& identifiers = {});

// Files to try the catalog with. It knows "A Study in Scarlet" and "The Sign of the Four" by their identifiers,
// "Pride and Prejudice" and "The Time Machine" by title and author only, and "Notes from the Allotment" not at all.
std::vector<std::filesystem::path> write_books(const std::filesystem::path& folder);

}  // namespace local::sample
