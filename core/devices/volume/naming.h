#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"

// What a book is called on a reader, and what such a name tells of a book.
namespace devices {

struct NamingOptions {
  std::string pattern =
      "{author_sort}/{title} - {authors}";  // also {author}, {series}, {series_index}, {tags}, {pubdate}
  std::size_t path_budget = 240;            // of the whole path, in UTF-16 units
  bool title_as_is = false;                 // else "Orchard, The"
  bool ascii = false;
  bool use_subdirs = true;
  bool news_folder = true;  // for books with the tag "News"
};

// A path below `folder` that FAT and exFAT take. The folder and the extension, which has no dot, are never cut.
std::string build_path(const model::BookMetadata& book, std::string_view extension, std::string_view folder,
                       const NamingOptions& options);
std::string_view book_stem(std::string_view name);        // without its ending, which is ".kepub.epub" for a Kobo
std::string numbered(std::string_view name, int number);  // "Dune_2.epub"
std::string sanitize_component(std::string_view name, bool ascii, bool is_file);  // never empty

std::string title_sort(std::string_view title);

// "Dune" of "Dune -", as older versions have named books without authors.
std::string_view without_loose_end(std::string_view stem);
// Title and authors, guessed from a name without its extension.
model::BookMetadata infer_from_filename(std::string_view stem, std::string_view pattern);

std::string path_key(std::string_view path);    // equal for names that a reader takes for the same
std::string match_form(std::string_view text);  // of titles and authors
std::string match_key(const model::BookMetadata& book);

}  // namespace devices
