/*
 * Prepares titles for sorting and search words for SQLite's full-text search, and tells from the
 * characters of a text which way of searching fits it. The functions walk the text one character
 * at a time with next_character, which moves the position on, and keep no state between calls.
 */
#include "core/cache/text.h"

#include <utility>

#include "core/base/folded.h"
#include "core/base/text.h"

namespace cache {

// "The Hobbit" in quotation marks loses the opening mark, then the article, and sorts under
// "hobbit". A title without any word character keeps all its signs. At most one article goes, and
// only with a space after it, so "The" alone stays.
std::string sort_key(std::string_view title) {
  const std::string lower = core::lower(core::trim(title));
  std::string_view sorted = lower;
  for (std::size_t at = 0, begin = 0; at < lower.size(); begin = at) {
    if (!core::is_word_character(core::next_character(lower, at))) continue;
    sorted.remove_prefix(begin);
    break;
  }
  for (const std::string_view article : {"the ", "a ", "an "}) {  // not "À la recherche du temps perdu"
    if (!sorted.starts_with(article)) continue;
    sorted = core::trim(sorted.substr(article.size()));
    break;
  }
  return core::with_numbers_by_value(core::folded(sorted));
}

// Each word becomes a quoted prefix: har pot gives "har"* "pot"*. The quotes keep words like OR
// from being read as operators, and a quote inside a word is doubled. Blank input gives an empty
// text.
std::string match_text(std::string_view words) {
  std::string match;
  bool is_inside = false;
  for (std::size_t at = 0; at < words.size();) {
    const std::size_t start = at;
    const char32_t character = core::next_character(words, at);
    if (character == 0 || core::is_white_space(character)) {  // SQLite takes no text with a NUL
      if (is_inside) match += "\"*";
      is_inside = false;
      continue;
    }
    if (!is_inside) match += match.empty() ? "\"" : " \"";
    is_inside = true;
    if (character == '"') match += '"';
    match += words.substr(start, at - start);
  }
  if (is_inside) match += "\"*";
  return match;
}

// One letter outside the Latin ranges is enough to refuse the text, while foreign punctuation is
// not. An empty text suits.
bool suits_text_index(std::string_view words) {
  for (std::size_t at = 0; at < words.size();) {
    const char32_t character = core::next_character(words, at);
    const bool is_latin = character < 0x0370 || (character >= 0x1E00 && character < 0x1F00);
    if (!is_latin && core::is_word_character(character)) return false;
  }
  return true;
}

// A single character from these scripts decides, even among Latin words.
bool is_written_without_spaces(std::string_view words) {
  constexpr std::pair<char32_t, char32_t> scripts[] = {
      {0x0E00, 0x0EFF},    // Thai, Lao
      {0x1000, 0x109F},    // Burmese
      {0x1780, 0x17FF},    // Khmer
      {0x2E80, 0x9FFF},    // Japanese, Chinese
      {0x20000, 0x3FFFF},  // rare Chinese
  };
  for (std::size_t at = 0; at < words.size();) {
    const char32_t character = core::next_character(words, at);
    for (const auto& [first, last] : scripts)
      if (character >= first && character <= last) return true;
  }
  return false;
}

// Korean is added only here: it is written with spaces, but not always in the same places.
bool may_lack_spaces(std::string_view words) {
  constexpr char32_t first_hangul = 0xAC00, last_hangul = 0xD7A3;
  for (std::size_t at = 0; at < words.size();)
    if (const char32_t character = core::next_character(words, at);
        character >= first_hangul && character <= last_hangul)
      return true;
  return is_written_without_spaces(words);
}

}  // namespace cache
