#pragma once
#include <cstddef>
#include <string>
#include <string_view>

// Texts are UTF-8. Malformed bytes never fail: they stay as they are and count as U+FFFD.
namespace core {

std::string lower(std::string_view text);  // whole Unicode, with the final sigma; the form that texts are compared in
std::string upper(std::string_view text);  // for show: "STRASSE"
std::string decomposed(std::string_view text);  // NFKD

std::string_view trim(std::string_view text);  // white space of all Unicode, at both ends
std::string collapse(std::string_view text);   // trimmed, and one blank for each run of white space inside
std::string_view cut(std::string_view text, std::size_t characters);   // the first ones
std::string_view cut_bytes(std::string_view text, std::size_t bytes);  // at most so many, no character split
std::size_t length(std::string_view text);                             // in characters
std::string_view first_letter(std::string_view text);                  // as readers see it, with its accents

char32_t next_character(std::string_view text, std::size_t& at);  // moves `at`, which must be inside, behind it
void append(std::string& text, char32_t character);
bool is_white_space(char32_t character);
bool is_word_character(char32_t character);  // a letter or a number
bool is_utf8(std::string_view bytes);

}  // namespace core
