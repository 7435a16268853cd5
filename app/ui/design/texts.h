#pragma once
#include <string>

#include "core/base/error.h"
#include "core/base/words.h"
#include "core/model/library/book.h"

// Texts about books that many views share. core/model/library/texts.h has those that the core needs too.
namespace app {

using core::counted;  // "1 book", "2 books"

std::string displayTitle(const model::BookSummary&);  // "Processing…" while there is none
std::string authorLine(const model::BookSummary&);    // "Ann Lee and Bo Berg"; empty: none known
std::optional<std::string> firstAuthor(const model::BookSummary&);
std::string seriesText(const model::BookSummary&);  // "River Saga #3"; empty: none
std::string addedText(const model::BookSummary&);   // "2026-12-21"; empty: not known

std::string inQuotes(const std::string& passage);  // “a passage”, or as it is if it has marks of its own

std::string readable(const core::FieldIssue&);   // what is wrong with a field
std::string firstIssue(const core::CoreError&);  // of a form: what is wrong with its first field, else as above

}  // namespace app
