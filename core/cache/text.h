#pragma once
#include <string>
#include <string_view>

// Forms of texts that the database matches and sorts by. The columns "..._fold" hold core::lower of their text, those
// that books are sorted by core::folded.
namespace cache {

std::string sort_key(std::string_view title);  // without "the", "a" or "an" in front, nor signs: "¿Qué?" is under Q

// The user's words for MATCH: all of them, each as the beginning of a word. Empty when there is none. Nothing in them
// is taken as a search operator.
std::string match_text(std::string_view words);

// The text index takes accents from Latin letters only, so that "Федор" is not "Фёдор" to it, and splits Hebrew, Arabic
// and Indian words at their vowels.
bool suits_text_index(std::string_view words);

// Japanese, Thai and others put no spaces between words, so one may stand within what the text index takes for a word.
bool is_written_without_spaces(std::string_view words);
// One writes "夏目 漱石", another "夏目漱石". Koreans, too, leave out spaces as they like.
bool may_lack_spaces(std::string_view words);

}  // namespace cache
