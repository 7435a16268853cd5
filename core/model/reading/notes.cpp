/*
 * Merges two versions of a note: the newer text stays whole, and the lines of the older that it
 * doesn't say yet are added below.
 */
#include "core/model/reading/notes.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"

namespace model {

// With whole words: "See page 12" doesn't say "See page 1".
static bool says(std::string_view text, std::string_view part) {
  const auto is_in_word = [&](std::size_t at) {
    const auto is_of_word = [](char c) { return core::is_letter(c) || core::is_digit(c); };
    return at > 0 && at < text.size() && is_of_word(text[at - 1]) && is_of_word(text[at]);
  };
  std::size_t at = text.find(part);
  while (at != text.npos && (is_in_word(at) || is_in_word(at + part.size()))) at = text.find(part, at + 1);
  return at != text.npos;
}

std::string joined_notes(const std::string& newer, const std::string& older) {
  // An empty newer note counts as said, so the older comes back unchanged.
  if (says(older, newer)) return older;
  std::string both = newer, gap = "\n\n";
  for (std::size_t at = 0; at < older.size();) {
    const std::size_t end = std::min(older.find('\n', at), older.size());
    const std::string line(core::trim(std::string_view(older).substr(at, end - at)));
    // A blank line is found in any text and so is dropped. The first added line follows a blank
    // line, later ones a single break.
    if (!says(both, line)) both += std::exchange(gap, "\n") + line;
    at = end + 1;
  }
  return both;
}

}  // namespace model
