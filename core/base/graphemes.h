#pragma once
#include <cstddef>
#include <string>
#include <string_view>

// Letters as readers see them: one with its accents, a flag, a whole family of emoji. For characters: text.h.
namespace core {

std::size_t grapheme_count(std::string_view text);
std::string_view cut_graphemes(std::string_view text, std::size_t count);  // the first ones
std::string composed(std::string_view text);                               // NFC

}  // namespace core
