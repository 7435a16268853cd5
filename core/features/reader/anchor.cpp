/*
 * Reduces texts to the characters that two renderings of a passage have in common, and finds a
 * quote among them. `for_kept` is the walk behind `characters`, `squash` and `AnchorText`, so that
 * a passage and the page it is sought in lose and replace the same characters. `AnchorText` notes
 * beside each kept character where it began, which turns a hit in the reduced text back into a
 * span of the page. `letters_of` follows the same two rules, `is_ignored` and `as_read`, and drops
 * signs and case as well.
 */
#include "core/features/reader/anchor.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/formats/error.h"
#include "core/formats/xml.h"

namespace features {
namespace {

using formats::xml::Token;

// Hyphens and accents too: a PDF has words that its lines divide, and may print accents beside their letters. Some
// stored marks have U+FFFE for such a hyphen.
bool is_ignored(char32_t c) {
  // The plain hyphen counts as nothing too, so "well-known" and "wellknown" are equal here.
  return core::is_white_space(c) || c == 0xAD || (c >= 0x200B && c <= 0x200D) || c == 0x2060 || c == 0xFEFF ||
         c == 0xFFFE || std::u32string_view(U"-‐`´ˆ˜¯˘˙¨˚˝ˇ¸˛").contains(c);
}

// UTF-16 writes a character beyond U+FFFF as a surrogate pair.
std::uint32_t units(char32_t c) { return c > 0xFFFF ? 2 : 1; }

// Some stored marks have "昀椀" for the "fi" of a PDF, a radical for the letter that looks the same, or the form that a
// sign has in a vertical line.
char32_t as_read(char32_t c) {
  // Has no decomposition, so the steps below would leave it as it is.
  if (c == U'ı') return U'i';
  // Each of these has the code of an ASCII letter in its upper byte: 昀 is U+6600, and 0x66 is "f".
  if (std::u32string_view(U"昀椀氀琀").contains(c)) return c >> 8;
  const bool is_accented = c >= 0xC0 && c < 0x180, is_radical = c >= 0x2E80 && c < 0x2FE0,
             is_vertical = c >= 0xFE10 && c < 0xFE50;
  if (!is_accented && !is_radical && !is_vertical) return c;
  std::string letter;
  core::append(letter, c);
  std::size_t at = 0;
  // Of the decomposed letter the first character is enough: "é" becomes "e", as does an "e" with a
  // loose "´" beside it, which `is_ignored` drops.
  return core::next_character(core::decomposed(letter), at);
}

// Calls `keep` with each character that counts, and with its place in UTF-16 units.
template <class F>
void for_kept(std::string_view text, const F& keep) {
  std::uint32_t unit = 0;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t character = core::next_character(text, at);
    if (!is_ignored(character)) keep(as_read(character), unit);
    // Ignored characters move the place on as well, and by the width of the original, not of what
    // `as_read` made of it. Otherwise the places would not fit the page.
    unit += units(character);
  }
}

// As `squash`, but with one element for a character, so that positions and lengths can be added
// up.
std::u32string characters(std::string_view text) {
  std::u32string kept;
  for_kept(text, [&](char32_t character, std::uint32_t) { kept += character; });
  return kept;
}

// The table of HTML names is asked where the reader itself added nothing for a reference. An
// unknown name becomes a space, which comparisons ignore.
void append_text(std::string& text, const formats::xml::Reader& at) {
  const std::size_t before = text.size();
  at.append_text(text);
  if (at.token() != Token::reference || text.size() > before) return;
  core::append(text, convert::html_entity(at.content()).value_or(' '));
}

}  // namespace

std::string xhtml_text(std::string_view document) {
  std::string text;
  formats::xml::Reader reader(document, {});
  bool is_in_body = false;
  std::size_t hidden = 0;  // styles and scripts that are open
  try {
    while (reader.next() != Token::finished) {
      const Token token = reader.token();
      if (token == Token::start || token == Token::end) {
        // Without a colon `find` gives npos, and npos + 1 is 0: the whole name stays. "xhtml:body"
        // becomes "body".
        const std::string_view name = reader.name().substr(reader.name().find(':') + 1);
        if (core::is_same_ascii(name, "body")) {
          is_in_body = token == Token::start;
        } else if (is_in_body && (core::is_same_ascii(name, "style") || core::is_same_ascii(name, "script"))) {
          // An end tag without its start must not take the count below zero, where it would wrap
          // and hide the rest of the page.
          hidden = token == Token::start ? hidden + 1 : hidden - std::min<std::size_t>(hidden, 1);
        }
      } else if (is_in_body && hidden == 0) {
        append_text(text, reader);
      }
    }
  } catch (const formats::FormatError&) {}  // the page view shows no more either
  return text;
}

// Characters may be replaced as well as dropped, so a position in the result is none in `text`.
std::string squash(std::string_view text) {
  std::string kept;
  kept.reserve(text.size());
  for_kept(text, [&](char32_t character, std::uint32_t) { core::append(kept, character); });
  return kept;
}

std::string letters_of(std::string_view text) {
  std::string letters;
  letters.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    // A shortcut with the same result: `as_read` changes no ASCII character, and those that
    // `is_ignored` names are neither letters nor digits.
    if (const char c = text[at]; static_cast<unsigned char>(c) < 0x80) {  // nearly all of most books
      if (core::is_letter(c) || core::is_digit(c)) letters += core::lower_letter(c);
      ++at;
      continue;
    }
    const char32_t c = core::next_character(text, at);
    if (is_ignored(c)) continue;
    const auto read = static_cast<UChar32>(as_read(c));
    if (u_isalnum(read)) core::append(letters, static_cast<char32_t>(u_tolower(read)));
  }
  return letters;
}

// An offset within a surrogate pair gives what stands before that character: of "a😀b", offset 2
// gives "a", since the second character ends at 3. An offset beyond the end gives the whole text.
std::string_view up_to(std::string_view text, std::uint32_t offset) {
  std::size_t end = 0;
  for (std::uint32_t unit = 0; end < text.size();) {
    std::size_t next = end;
    unit += units(core::next_character(text, next));
    if (unit > offset) break;
    end = next;
  }
  return text.substr(0, end);
}

// Both grow together, so an index is good for either. `units_` ascends, on which the binary search
// in `span_of` relies.
AnchorText::AnchorText(std::string_view text) {
  for_kept(text, [&](char32_t character, std::uint32_t unit) {
    text_ += character;
    units_.push_back(unit);
  });
}

std::optional<TextSpan> AnchorText::find(const model::TextQuote& quote, std::optional<double> progression) const {
  const std::u32string passage = characters(quote.highlight);
  if (passage.empty()) return {};
  const std::u32string before = characters(quote.before), after = characters(quote.after);
  // How many characters next to the passage are those of the quote.
  const auto agreement = [&](std::size_t at) {
    // Compares outwards from the passage: the text before it backwards, the text after it
    // forwards, each up to the first difference.
    const std::u32string_view all = text_, left = all.substr(0, at), right = all.substr(at + passage.size());
    return std::ranges::mismatch(left.rbegin(), left.rend(), before.rbegin(), before.rend()).in1 - left.rbegin() +
           (std::ranges::mismatch(right, after).in1 - right.begin());
  };
  std::vector<std::size_t> best;
  std::ptrdiff_t most = 0;
  for (std::size_t at = 0; (at = text_.find(passage, at)) != text_.npos; ++at) {
    const std::ptrdiff_t agrees = agreement(at);
    // A better hit drops the earlier ones, an equal one joins them. Hits that agree in 3, 5 and 5
    // characters leave the last two.
    if (agrees > most) best.clear();
    most = std::max(most, agrees);
    if (agrees == most) best.push_back(at);
  }

  if (best.empty()) return {};
  if (best.size() > 1) {
    // Where no surroundings agree at all, the expected place alone isn't enough to choose one.
    if (most == 0 || !progression || !std::isfinite(*progression)) return {};
    const double expected = std::clamp(*progression, 0.0, 1.0);
    const auto distance = [&](std::size_t at) {
      return std::abs(static_cast<double>(at) / static_cast<double>(text_.size()) - expected);
    };
    // The two nearest come first. With 100 characters, 0.5 expected and hits at 40 and 60, both
    // are 0.1 away but for rounding, and neither is taken.
    std::ranges::partial_sort(best, best.begin() + 2, {}, distance);
    if (distance(best[1]) - distance(best[0]) < 1e-9) return {};
  }
  // The end is that of the last character itself, not the start of the next kept one, so white
  // space after the passage stays out.
  const std::size_t last = best[0] + passage.size() - 1;
  return TextSpan{units_[best[0]], units_[last] + units(text_[last])};
}

std::optional<TextSpan> AnchorText::find_turned(std::string_view turned) const {
  const auto may_be_turned = [](char32_t c) { return std::u32string_view(U"اأإآىل").contains(c); };
  // Sorts each run of the letters that may be turned, so that both orders become the same. The
  // length stays, and with it the positions in `text_`.
  const auto without_order = [&](std::u32string text) {
    for (auto at = text.begin(); at != text.end();) {
      const auto from = std::find_if(at, text.end(), may_be_turned);
      at = std::find_if_not(from, text.end(), may_be_turned);
      std::sort(from, at);
    }
    return text;
  };
  const std::u32string passage = characters(turned);
  // The first and the last letters may be some of several that belong together.
  std::size_t first = 0, last = passage.size();
  while (first < last && may_be_turned(passage[first])) ++first;
  while (first < last && may_be_turned(passage[last - 1])) --last;
  if (first == last || std::ranges::none_of(passage, may_be_turned)) return {};
  const std::u32string text = without_order(text_), inner = without_order(passage.substr(first, last - first));
  // `inner` lacks the letters cut off at both ends, which are counted in again here: with 2 cut
  // off in front, a passage of 7 and a hit at 10, the span has the characters 8 to 14. The next
  // line must rule out npos and a hit too near the start before these sums are used.
  const std::size_t at = text.find(inner), end = at - first + passage.size();
  if (at == text.npos || at < first || end > text.size() || text.find(inner, at + 1) != text.npos) return {};
  return TextSpan{units_[at - first], units_[end - 1] + units(text_[end - 1])};
}

// Takes for each letter its next occurrence after the one before, skipping what lies between: "ab"
// from 0 on in "axb" ends at 3. One letter that isn't found, or no letters at all, gives nothing.
std::optional<TextSpan> AnchorText::span_of(std::string_view letters, std::uint32_t start) const {
  std::optional<TextSpan> span;
  std::size_t next = static_cast<std::size_t>(std::ranges::lower_bound(units_, start) - units_.begin());
  for (const char32_t letter : characters(letters)) {
    next = text_.find(letter, next);
    if (next == text_.npos) return {};
    span = TextSpan{start, units_[next] + units(letter)};
    ++next;
  }
  return span;
}

}  // namespace features
