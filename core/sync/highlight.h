#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/model/highlights/highlight.h"
#include "core/model/sync/ops.h"

namespace core::sync {

// What a highlight may hold. Texts are counted in bytes; details are the names of its book and its authors.
inline constexpr std::size_t longest_text = 32'768, longest_detail = 1'024, most_source_authors = 32;

// What the fields and sets of the entity say. Values that make no sense count as missing.
model::Highlight read_highlight(const model::Id& id, const model::EntityState& state);

// Whether somebody has decided which book it is of. Else the link that it was made with may be mended.
bool has_chosen_book(const model::EntityState& state);

// The source key names a highlight within its source, so that a passage that comes again is known.
std::string manual_key(std::string_view id);
std::string reader_key(std::string_view id);
std::string kobo_key(std::string_view device, std::string_view annotation);
std::string kindle_key(std::string_view device, std::string_view title, std::string_view author, std::string_view kind,
                       std::string_view place);
// Of another highlight where `key` is taken. `words` are its text, its note and the title of its book.
std::string key_beside(std::string_view key, std::string_view words);

// Forms in which two ways to write a title or an author are the same text: without subtitle, edition and article, the
// words of a name in any order.
std::string normalise_title(std::string_view title);
std::string normalise_addition(std::string_view title);  // what the one above leaves out behind the name
std::string normalise_author(std::string_view author);

// Sorting by it shuffles: each seed gives another order, always the same for one seed. Small and capital letters of
// ASCII count as one.
std::uint64_t shuffle_key(std::uint64_t seed, std::string_view id);

}  // namespace core::sync
