/*
 * Tidies, checks and words a passage that a reader shares. Quote text and location labels go
 * through normalize_quote first, so limits and clipping count the tidied text and not what was
 * typed. The validators return a clean value or a message, and for the comment and the location an
 * empty optional tells a blank field from a wrong one. The place of a highlight is worded without
 * checks and then held to the same rules as a typed label.
 */
#include "core/model/social/quote.h"

#include <algorithm>

#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

constexpr std::size_t most_characters = 8000, longest_location = 120;
constexpr std::uint32_t usual_cap = 600, lowest_cap = 50, highest_cap = 2000;

std::string position_text(const Position& position) {
  const auto* number = std::get_if<double>(&position);
  return number ? core::number_text(*number) : std::get<std::string>(position);
}

// A missing end counts as the start, and equal ends collapse: 12 to 12 gives "Page 12", 12 to 15
// gives "Page 12–15".
std::string position_range_label(const std::string& prefix, const Location& location) {
  const std::string start = position_text(location.start), end = position_text(location.end.value_or(location.start));
  return prefix + start + (end == start ? "" : "–" + end);
}

// An explicit page wins over the scheme. A scheme that is not known here falls back to the
// chapter, which may leave the label blank.
std::string unchecked_label(const Location& location) {
  if (location.page) return "Page " + position_text(*location.page);
  if (location.scheme == "kindle_location") return position_range_label("Location ", location);
  if (location.scheme == "page") return position_range_label("Page ", location);
  if (location.scheme == "percent") return position_text(location.start) + "%";
  return std::string(core::trim(location.chapter.value_or("")));
}

}  // namespace

// White space is only remembered, and written just before the next other character, so none is
// left at either end. Two or more line ends become one blank line, and spaces beside a line end
// vanish.
std::string normalize_quote(std::string_view text) {
  std::string result;
  std::size_t line_ends = 0;  // since the last letter
  bool gap = false;
  for (const char c : core::composed(with_line_feeds(text))) {
    if (c == '\n') {
      ++line_ends;
    } else if (c == ' ' || c == '\t') {
      gap = true;
    } else {
      if (!result.empty()) result += line_ends > 1 ? "\n\n" : line_ends == 1 ? "\n" : gap ? " " : "";
      result += c;
      line_ends = 0;
      gap = false;
    }
  }
  return result;
}

Checked<> validate_quote_text(std::string_view typed, std::size_t limit) {
  std::string text = normalize_quote(typed);
  if (text.empty()) return std::unexpected("the quote is empty");
  if (has_control(text)) return std::unexpected("control characters are not allowed in a quote");
  // A single grapheme can hold many code points, so a text within the caller's limit still has to
  // pass the second, fixed bound.
  if (const std::size_t count = core::grapheme_count(text); count > limit || core::length(text) > most_characters)
    return std::unexpected("the quote is " + std::to_string(count) + " characters; the limit is " +
                           std::to_string(limit));
  return text;
}

Checked<std::optional<ValidReviewBody>> validate_quote_comment(std::string_view text) {
  if (core::trim(text).empty()) return std::nullopt;
  auto comment = validate_review_body(text);
  if (!comment) return std::unexpected("comment: " + comment.error());
  return std::move(*comment);
}

Checked<std::optional<std::string>> validate_quote_location(std::string_view text) {
  std::string label = normalize_quote(text);
  if (label.empty()) return std::nullopt;
  // Tidying came first, so line ends around the label do no harm.
  if (has_control(label, "") || core::grapheme_count(label) > longest_location)
    return std::unexpected("the location label must be one line of at most " + std::to_string(longest_location) +
                           " characters");
  return label;
}

// No limit gives 600, 10 gives 50 and 5000 gives 2000.
std::uint32_t clamp_quote_cap(std::optional<std::uint32_t> limit) {
  return std::clamp(limit.value_or(usual_cap), lowest_cap, highest_cap);
}

FittedQuote fit_quote(std::string_view typed, std::size_t limit) {
  const std::string text = normalize_quote(typed);
  if (core::cut_graphemes(text, limit).size() == text.size()) return {text, false};
  // One place is kept for the ellipsis; the test stops a limit of zero from wrapping round.
  const std::size_t room = limit > 0 ? limit - 1 : 0;
  std::string_view kept = core::cut_graphemes(text, room);
  // Drops a word cut in two, unless that would cost half the room or more. "the quick brown fox"
  // with a limit of 12 has room for "the quick b"; the 9 characters before the last space exceed
  // 5, so "the quick…" results.
  if (const std::size_t gap = kept.find_last_of(" \n");
      gap != kept.npos && core::grapheme_count(kept.substr(0, gap)) > room / 2)
    kept = kept.substr(0, gap);
  const std::string_view words = core::trim(kept);  // white space goes only at the end
  return {std::string(kept.begin(), words.end()) + "…", true};
}

std::string quote_attribution(std::string_view title, const std::vector<std::string>& authors,
                              const std::optional<std::string>& location) {
  std::string line = "— ";
  line += core::trim(title).empty() ? "Untitled" : core::trim(title);
  std::vector<std::string_view> names;
  for (const std::string& author : authors)
    if (!core::trim(author).empty()) names.push_back(core::trim(author));
  // The last of several names gets " & ", the others a comma: three authors read ", A, B & C".
  for (std::size_t at = 0; at < names.size(); ++at)
    line.append(at > 0 && at + 1 == names.size() ? " & " : ", ").append(names[at]);
  if (location && !core::trim(*location).empty()) line.append(" (").append(core::trim(*location)) += ')';
  return line;
}

std::optional<std::string> quote_location_label(const Location& location) {
  // A label that fails the check is dropped just as a blank one is.
  return validate_quote_location(unchecked_label(location)).value_or(std::nullopt);
}

}  // namespace model
