/*
 * Checks the texts typed for a club, one function to a text. Each takes the raw text, brings it to
 * the form that is kept, and gives that form or a message for the reader as the error. They share
 * no state and don't call one another, so a form may run them in whatever order its issues should
 * appear.
 */
#include "core/model/clubs/fields.h"

#include <algorithm>
#include <ranges>

#include "core/base/ascii.h"
#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

constexpr std::size_t longest_description = 2000, longest_note = 1000;
constexpr std::size_t most_emoji_bytes = 64, longest_zone = 64, longest_zone_part = 30;
constexpr char32_t first_symbol = 0x2190;  // the arrows

std::unexpected<std::string> too_long(const std::string& field, std::size_t limit) {
  return std::unexpected(field + " is longer than " + std::to_string(limit) + " characters");
}

std::unexpected<std::string> controls_in(const std::string& field) {
  return std::unexpected(control_refusal + (" in " + field));
}

// An empty part fails, so "/London" and "Europe//London" are refused; a hyphen may stand inside a
// part but not begin it.
bool is_zone_part(std::string_view part) {
  return !part.empty() && part.size() <= longest_zone_part && part[0] != '-' && std::ranges::all_of(part, [](char c) {
    return core::is_letter(c) || core::is_digit(c) || c == '+' || c == '-' || c == '_';
  });
}

}  // namespace

Checked<> check_line(std::string_view typed, const std::string& field, std::size_t graphemes, bool may_be_empty) {
  // Looks at the typed text, before collapse can change it. Tabs and line breaks are excepted
  // here.
  if (has_control(typed, "\t\n\r") || turns_direction(typed)) return controls_in(field);
  std::string line = core::collapse(typed);
  if (shows_nothing(line) && !may_be_empty) return std::unexpected(field + " must not be empty");
  if (core::grapheme_count(line) > graphemes) return too_long(field, graphemes);
  return line;
}

Checked<> check_club_description(std::string_view typed) {
  std::string text = normalize_post(typed);
  if (core::length(text) > longest_description) return too_long("description", longest_description);
  // The empty text is let through whatever the parser says of it, because a club needs no
  // description.
  if (const auto document = parse_post(text); !document && !text.empty()) return std::unexpected(document.error());
  return text;
}

Checked<> check_emoji(std::string_view typed) {
  const std::string_view emoji = core::trim(typed);
  if (emoji.empty()) return "";
  std::size_t at = 0;
  const char32_t first = core::next_character(emoji, at);
  // The byte limit stands beside the grapheme count because one grapheme can be built from many
  // code points. Only the first character is looked at: those below the arrows, such as Latin
  // letters and digits, fail by their number, and letters further up by being word characters.
  if (core::grapheme_count(emoji) > 1 || emoji.size() > most_emoji_bytes || first < first_symbol ||
      core::is_word_character(first))
    return std::unexpected("the emoji must be a single emoji");
  return std::string(emoji);
}

Checked<> check_time_zone(std::string_view typed) {
  const std::string_view zone = core::trim(typed);
  const auto slashes = std::ranges::count(zone, '/');
  const bool has_parts = std::ranges::all_of(std::views::split(zone, '/'),
                                             [](const auto& part) { return is_zone_part({part.begin(), part.end()}); });
  // Without a slash only the two names pass, so the empty text is refused. With one or two slashes
  // the form decides: "America/Argentina/Buenos_Aires" passes.
  if (slashes == 0 ? zone == "UTC" || zone == "GMT" : slashes <= 2 && zone.size() <= longest_zone && has_parts)
    return std::string(zone);
  return std::unexpected("the time zone must be an IANA name such as Europe/London");
}

Checked<> check_video_url(std::string_view typed) {
  const std::string url(core::trim(typed));
  const bool is_one_word = !has_control(url, "") && core::collapse(url) == url && !url.contains(' ');
  if (url.empty() || (is_one_word && is_web_address(url))) return url;
  return std::unexpected("the video link must be an http or https URL");
}

Checked<> check_meeting_note(std::string_view typed) {
  // Runs before the trim, so a control character at either end is refused too.
  if (has_control(typed, "\n")) return controls_in("note");
  const std::string_view note = core::trim(typed);
  if (core::grapheme_count(note) > longest_note) return too_long("note", longest_note);
  return std::string(note);
}

std::optional<std::string> unless_empty(const std::string& text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

}  // namespace model
