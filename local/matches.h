#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "local/state.h"

namespace local {

// A title and its first author, as they are compared: without case, "(Barsetshire, #1)", subtitle, "and", and accents,
// which many files lack.
std::string match_key(std::string_view title, std::string_view author);
std::string subtitle_of(std::string_view title);
// Whether two titles with one key can be of one book: only one side may lack a subtitle.
bool is_one_title(std::string_view title, std::string_view other);

// The works that imports have made of a book, by their titles: the one with just this title, else all that may be it,
// those with its subtitle first.
std::vector<std::string> new_works(core::Database& database, std::string_view title, std::string_view author);

// And the one of which it has brought an edition with this number.
std::optional<std::string> new_work_of_isbn(core::Database& database, std::string_view isbn);

// Links a book with the work whose edition it is, or which its reader has on a shelf; else suggests one of the catalog
// with its title and first author. What its reader refuses is never offered again: so this is for new books, and for
// those that nobody has decided about. The caller holds the database.
void match_book(const sample::Catalog& catalog, core::Database& database, const core::Id& reader, const core::Id& book,
                const model::BookMetadata& file, std::uint64_t now_ms);
// The same for books that were there before their reader put the work on a shelf, rated or reviewed it.
void link_suggested(const sample::Catalog& catalog, core::Database& database, const core::Id& reader,
                    const core::Id& work, std::uint64_t now_ms);

}  // namespace local
