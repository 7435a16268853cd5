#pragma once
#include <string>
#include <string_view>

namespace core {

// As readers type it, and where an alphabet has it: "Çalıkuşu" is "calikusu", "Straße" "strasse", "ＡＢ" "ab". For
// names that are equal only if their accents are too: lower() in text.h.
std::string folded(std::string_view text);
// Whether a text has all words that were typed, also "enders" of "Ender's".
bool has_words(std::string_view text, std::string_view typed);

// To sort names as readers expect: numbers count by their value, so that "Vol. 9" comes before "Vol. 10".
std::string with_numbers_by_value(std::string_view name);

std::string family_name_first(std::string_view name);  // "Doyle, Arthur Conan", unless it has a comma
// The same, without "Jr." or "PhD". 夏目 漱石 begins with the family's name already.
std::string author_to_sort_by(std::string_view name);

}  // namespace core
