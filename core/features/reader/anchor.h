#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/highlights/place.h"

// Finds a quoted passage again in a text whose markup, white space and soft hyphens may have changed. Offsets count
// UTF-16 units, as the page views do.
namespace features {

// What a page of an EPUB says, without its markup. Of a damaged one, what stands before the damage.
std::string xhtml_text(std::string_view document);

// Without white space and invisible characters: the form in which texts are compared.
std::string squash(std::string_view text);

// Of these only the letters and digits, in small form: two editions differ in their signs.
std::string letters_of(std::string_view text);

std::string_view up_to(std::string_view text, std::uint32_t offset);  // whole characters only

struct TextSpan {
  std::uint32_t start = 0, end = 0;
  bool operator==(const TextSpan&) const = default;
};

class AnchorText {
 public:
  explicit AnchorText(std::string_view text);

  // Of a passage that stands there several times, the one whose surroundings agree best with those of the quote.
  // Between equals, `progression` says where in the text it is expected, from 0 to 1. Nothing when that leaves it open.
  std::optional<TextSpan> find(const model::TextQuote& quote, std::optional<double> progression = {}) const;
  // Some stored marks of Arabic PDFs have the letters of "لا" and "لى" the other way round. Nothing: it stands there
  // several times, or not at all.
  std::optional<TextSpan> find_turned(std::string_view turned) const;
  // Of letters that follow each other from `start` on, whatever stands between them.
  std::optional<TextSpan> span_of(std::string_view letters, std::uint32_t start) const;

 private:
  std::u32string text_;               // squashed
  std::vector<std::uint32_t> units_;  // where each of its characters begins in the whole text
};

}  // namespace features
