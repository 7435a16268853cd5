#pragma once
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "core/features/library/match.h"

namespace features {

// What was marked in a book, of which only its names are known, as in a Kindle's clippings.
struct Passages {
  model::BookMetadata names;
  std::vector<std::string_view> texts;
  bool has_namesake = false;  // where they come from is another book of these names
};

// Which books of the library they are from; one for each, or nothing. Names only propose a book: shops, catalogs and
// editions have their own, and a translation often has the same. It is the one in whose text half of the longest
// passages stand. Where no text is on this computer, or there are no words to compare, the name decides if it is sure,
// or if only one book is like it but for a subtitle.
//
// Each text is read once, and not again for the same passages (`find_books` remembers in the cache what it has looked
// into in vain). For workers.
std::vector<std::optional<core::Id>> find_books(service::Account& account, const MatchIndex& library,
                                                std::span<const Passages> asked, const core::Stop& stop);

}  // namespace features
