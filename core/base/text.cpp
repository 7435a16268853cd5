/*
 * Works on UTF-8 text through ICU: changes of case, normal forms, folding for searches, trimming,
 * cutting and keys to sort names by. Loops over characters move an index with next_character,
 * which passes malformed bytes as U+FFFD, so that broken input neither stops nor fails them. For a
 * search, folded takes each character beyond ASCII apart, drops its marks, replaces look-alikes
 * and evens out case. The public functions that return a view give a part of their argument, whose
 * bytes must outlive it. The case map is shared by the process, while the break iterator and the
 * folded characters belong to each thread.
 */
#include "core/base/text.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/ubrk.h>
#include <unicode/ucasemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <ranges>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/base/folded.h"
#include "core/base/graphemes.h"

namespace core {
namespace {

// Needs at < text.size(), as U8_NEXT reads the first byte unchecked. It moves `at` on by at least
// one byte even when malformed, which is what ends the callers' loops.
UChar32 read_character(std::string_view text, std::size_t& at) {  // negative when malformed
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  UChar32 character;
  U8_NEXT(bytes, at, text.size(), character);  // NOLINT(bugprone-inc-dec-in-conditions)
  return character;
}

template <auto map>
std::string cased(std::string_view text) {
  static UCaseMap* const root = [] {
    UErrorCode error = U_ZERO_ERROR;
    return ucasemap_open("", 0, &error);
  }();
  // Case can change the length in bytes, so 16 spare ones save a second pass for most short
  // growth. A text of 20 bytes gets room for 36; if the result needs 40, ICU reports the overflow
  // and returns 40, the string is resized to that, and the next pass fits.
  std::string result(text.size() + 16, '\0');
  for (;;) {
    // Made anew in each pass, since ICU does nothing when it is handed an error that is already
    // set.
    UErrorCode error = U_ZERO_ERROR;
    const auto size = map(root, result.data(), static_cast<std::int32_t>(result.size()), text.data(),
                          static_cast<std::int32_t>(text.size()), &error);
    const bool fits = error != U_BUFFER_OVERFLOW_ERROR;
    result.resize(static_cast<std::size_t>(size));
    if (fits) return result;
  }
}

template <auto instance>
std::string normalized(std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  // ICU owns this shared instance; it must not be deleted.
  const icu::Normalizer2* form = instance(error);
  std::string result;
  icu::StringByteSink<std::string> sink(&result);
  form->normalizeUTF8(0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, error);
  return result;
}

struct Graphemes {
  std::size_t count = 0, bytes = 0;
};
// Counts up to `most` graphemes and the bytes that they take. "e", U+0301, "x" has boundaries at 3
// and 4: two graphemes in 4 bytes, or one in 3 if `most` is 1. Empty text, or an error of ICU
// before the loop, gives zeros.
Graphemes first_graphemes(std::string_view text, std::size_t most) {
  UErrorCode error = U_ZERO_ERROR;
  // An iterator holds its position and text, so threads cannot share one; each call sets the text
  // anew.
  thread_local const std::unique_ptr<UBreakIterator, decltype(&ubrk_close)> breaks(  // slow to make
      ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &error), ubrk_close);
  UText read = UTEXT_INITIALIZER;
  utext_openUTF8(&read, text.data(), static_cast<std::int64_t>(text.size()), &error);
  ubrk_setUText(breaks.get(), &read, &error);
  Graphemes found;
  // Boundaries are byte offsets because the text was opened as UTF-8. The last one is the size of
  // the text, and stopping there keeps the iterator's negative end mark out of `bytes`.
  for (; U_SUCCESS(error) && found.count < most && found.bytes < text.size(); ++found.count)
    found.bytes = static_cast<std::size_t>(ubrk_next(breaks.get()));
  utext_close(&read);
  return found;
}

}  // namespace

std::string lower(std::string_view text) { return cased<ucasemap_utf8ToLower>(text); }
std::string upper(std::string_view text) { return cased<ucasemap_utf8ToUpper>(text); }

// The compatibility form also splits ligatures, as "ﬁ" into "fi", and composed does not join those
// again.
std::string decomposed(std::string_view text) { return normalized<icu::Normalizer2::getNFKDInstance>(text); }
std::string composed(std::string_view text) { return normalized<icu::Normalizer2::getNFCInstance>(text); }

namespace {

// Accents, the vowel points of Hebrew and Arabic, the dots that Hindi adds to letters of other languages, and what
// only joins, parts or directs letters. The vowels of Indian scripts and of Thai are letters to readers.
bool is_left_out(UChar32 character) {
  // These are Unicode's combining classes: U+0301, an acute accent, has 230 and goes, while the
  // viramas of Indian scripts have 9 and stay. Tatweel is a letter without such a class, so it is
  // named by itself.
  constexpr int nukta = 7;
  constexpr UChar32 tatweel = 0x0640;
  const int kind = u_getCombiningClass(character);
  return kind >= 200 || (kind >= 10 && kind <= 35) || kind == nukta || character == tatweel ||
         u_hasBinaryProperty(character, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

// Of letters that Unicode doesn't take apart, of those that Persian and Arabic keyboards have apart though they look
// alike, and of what books have for the quotes and dashes of a keyboard.
std::string_view plain(UChar32 character) {
  // Lowering first lets "Æ" meet the case of "æ". An empty result means that the character stands
  // for itself.
  switch (u_tolower(character)) {
    case U'æ': return "ae";
    case U'œ': return "oe";
    case U'þ': return "th";
    case U'ð':
    case U'đ': return "d";
    case U'ħ': return "h";
    case U'ł': return "l";
    case U'ø': return "o";
    case U'ŧ': return "t";
    case U'ک': return "ك";
    case U'ی':
    case U'ى': return "ي";
    case U'ة': return "ه";
    case U'‘':
    case U'’':
    case U'ʼ':
    case U'׳': return "'";
    case U'“':
    case U'”':
    case U'„':
    case U'״': return "\"";
    case U'‐':
    case U'–':
    case U'—':
    case U'־': return "-";
    default: return {};
  }
}

// One character may give several letters or none: "é" becomes "e" and U+0301, of which "e"
// remains; "ß" becomes "SS" and then "ss"; an accent by itself becomes empty. Hence "é" folds
// alike whether it is written as one character or as two.
std::string folded_character(char32_t character) {
  std::string whole, letters;
  append(whole, character);
  const std::string apart = decomposed(whole);
  for (std::size_t at = 0; at < apart.size();) {
    const auto part = static_cast<UChar32>(next_character(apart, at));
    if (is_left_out(part)) continue;
    if (const int digit = u_charDigitValue(part); digit >= 0) {  // Persian and Indian keyboards have their own
      letters += static_cast<char>('0' + digit);
      continue;
    }
    const std::string_view known = plain(part);
    known.empty() ? append(letters, static_cast<char32_t>(part)) : void(letters += known);
  }
  return cased<ucasemap_utf8FoldCase>(upper(letters));  // of the capitals: "ı" and the final sigma have no own
}

}  // namespace

std::string folded(std::string_view text) {
  thread_local std::unordered_map<char32_t, std::string> known;  // whole libraries are folded for a search
  std::string result;
  result.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    // ASCII needs neither ICU nor the map.
    if (static_cast<unsigned char>(text[at]) < 0x80) {
      result += lower_letter(text[at++]);
      continue;
    }
    const char32_t character = next_character(text, at);
    const auto [letters, is_new] = known.try_emplace(character);
    if (is_new) letters->second = folded_character(character);
    result += letters->second;
  }
  return result;
}

// Order doesn't matter and parts of words count: "game enders" finds "Ender's Game". Quotes go
// after folding, which has by then turned the curly ones into plain ones. Nothing typed, or a
// double space, asks for an empty word, which every text contains.
bool has_words(std::string_view text, std::string_view typed) {
  std::string own = folded(text), words = folded(typed);
  for (std::string* one : {&own, &words}) std::erase_if(*one, [](char c) { return c == '\'' || c == '"'; });
  const auto is_there = [&](const auto& word) { return own.contains(std::string_view(word)); };
  return std::ranges::all_of(std::views::split(words, ' '), is_there);
}

char32_t next_character(std::string_view text, std::size_t& at) {
  const UChar32 character = read_character(text, at);
  return character < 0 ? 0xFFFD : static_cast<char32_t>(character);
}

void append(std::string& text, char32_t character) {
  char bytes[U8_MAX_LENGTH];
  std::size_t size = 0;
  // U8_APPEND_UNSAFE checks nothing, so surrogates and numbers beyond Unicode are replaced here.
  // Noncharacters such as U+FFFE can be encoded and pass.
  if (!U_IS_UNICODE_CHAR(character) && (character > 0x10FFFF || U_IS_SURROGATE(character))) character = 0xFFFD;
  U8_APPEND_UNSAFE(bytes, size, character);
  text.append(bytes, size);
}

bool is_word_character(char32_t character) {
  const auto c = static_cast<UChar32>(character);
  // The mask takes in all kinds of numbers, so "½" counts as well as "5".
  return u_hasBinaryProperty(c, UCHAR_ALPHABETIC) || (U_GET_GC_MASK(c) & U_GC_N_MASK);
}

bool is_white_space(char32_t character) { return u_isUWhiteSpace(static_cast<UChar32>(character)); }

std::string_view trim(std::string_view text) {
  for (std::size_t at = 0; !text.empty() && is_white_space(next_character(text, at)); at = 0) text.remove_prefix(at);
  while (!text.empty()) {
    // Steps back over one whole character. In "a" and U+00A0, 3 bytes, a cut at 2 falls inside the
    // space and moves back to 1; the character read from there is white, so "a" is left.
    const std::string_view before = cut_bytes(text, text.size() - 1);
    std::size_t at = before.size();
    if (!is_white_space(next_character(text, at))) break;
    text = before;
  }
  return text;
}

std::string collapse(std::string_view text) {
  std::string result;
  bool gap = false;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t from = at;
    if (is_white_space(next_character(text, at))) {
      // A gap is only noted here and written before the next character, so none appears at either
      // end: "  a \t b " gives "a b".
      gap = !result.empty();
      continue;
    }
    if (gap) result += ' ';
    gap = false;
    result += text.substr(from, at - from);
  }
  return result;
}

std::string family_name_first(std::string_view name) {
  name = trim(name);
  const std::size_t space = name.rfind(' ');
  // A comma is taken as a sign that the family name already comes first. "Jane Austen" becomes
  // "Austen, Jane".
  if (space == name.npos || name.contains(',')) return std::string(name);
  return std::string(name.substr(space + 1)).append(", ").append(name.substr(0, space));
}

std::string author_to_sort_by(std::string_view name) {
  constexpr char32_t first_eastern = 0x2E80;  // of Chinese, Japanese and Korean letters
  // Such names keep their order. A malformed start reads as U+FFFD, which lies above the bound
  // too, so that name also comes back as it is.
  if (std::size_t at = 0; !name.empty() && next_character(name, at) >= first_eastern) return std::string(name);
  constexpr std::string_view after_names[] = {"jr", "sr", "ii", "iii", "iv", "md", "phd"};
  for (name = trim(name);;) {
    const std::size_t space = name.rfind(' ');
    if (space == name.npos) break;
    std::string last = lower(name.substr(space + 1));
    std::erase(last, '.');
    if (!std::ranges::count(after_names, last)) break;
    name = trim(name.substr(0, space));
    // The comma before a title must go, or family_name_first would take the name for a sorted one.
    // "Martin Luther King, Jr." loses "Jr.", then the comma, and becomes "King, Martin Luther".
    if (name.ends_with(',')) name.remove_suffix(1);
  }
  return family_name_first(name);
}

// Puts the count of digits before each number, without its leading zeros, so that comparing keys
// as text follows the value: "Book 2" gives "Book 12" and "Book 10" gives "Book 210", which sorts
// after it. "007" gives "17", and "0" gives just "0".
std::string with_numbers_by_value(std::string_view name) {
  constexpr std::string_view digits = "0123456789";
  std::string key;
  for (std::size_t at = 0; at < name.size();) {
    const std::size_t end = std::min(name.find_first_not_of(digits, at), name.size());
    if (end == at) {
      key += name[at++];
      continue;
    }
    const std::size_t begin = std::min(name.find_first_not_of('0', at), end);
    // Capped at 9 to stay a single character; longer numbers share that prefix and compare digit
    // by digit.
    key += static_cast<char>('0' + std::min<std::size_t>(end - begin, 9));
    key += name.substr(begin, end - begin);
    at = end;
  }
  return key;
}

// Counts code points, so it may part a letter from its accent; cut_graphemes does not.
std::string_view cut(std::string_view text, std::size_t characters) {
  std::size_t at = 0;
  while (characters-- > 0 && at < text.size()) next_character(text, at);
  return text.substr(0, at);
}

std::string_view cut_bytes(std::string_view text, std::size_t bytes) {
  if (text.size() <= bytes) return text;
  const auto* start = reinterpret_cast<const std::uint8_t*>(text.data());
  // Moves `bytes` back to the start of the character that the cut would split: "aé" has 3 bytes,
  // and a cut at 2 leaves "a".
  U8_SET_CP_START(start, 0, bytes);
  return text.substr(0, bytes);
}

// The size in bytes is bound enough, as no grapheme has less than one byte.
std::size_t grapheme_count(std::string_view text) { return first_graphemes(text, text.size()).count; }

std::string_view cut_graphemes(std::string_view text, std::size_t count) {
  return text.substr(0, first_graphemes(text, count).bytes);
}

std::string_view first_letter(std::string_view text) {
  return cut_graphemes(text.substr(0, 200), 1);  // far more than any letter has
}

// Code points, not what a reader sees: "e" with U+0301 has length 2 but a grapheme_count of 1.
std::size_t length(std::string_view text) {
  std::size_t count = 0;
  for (std::size_t at = 0; at < text.size(); ++count) next_character(text, at);
  return count;
}

bool is_utf8(std::string_view bytes) {
  for (std::size_t at = 0; at < bytes.size();) {
    // Asks read_character, since after next_character a malformed byte looks the same as a U+FFFD
    // that is really in the text.
    if (read_character(bytes, at) < 0) return false;
  }
  return true;
}

}  // namespace core
