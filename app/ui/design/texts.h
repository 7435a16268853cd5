#pragma once
#include <string>
#include <string_view>

#include "core/model/book.h"

// Texts about books that many views share. core/model/book_texts.h has those that the core needs too.
namespace app {

std::string displayTitle(const model::BookSummary&);              // "Processing…" while there is none
std::string authorLine(const model::BookSummary&);                // "Ann Lee, Bo Berg"; empty: none known
std::string seriesText(const model::BookSummary&);                // "River Saga #3"; empty: none
std::string counted(std::uint64_t count, std::string_view noun);  // "1 book", "2 books"
std::string sizeText(std::uint64_t bytes);                        // "1.5 MB"

}  // namespace app
