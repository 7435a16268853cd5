/*
 * Checks texts that others will read and returns them in the normalized form, or a message for the
 * reader. Most rules normalize first and measure afterwards, so a limit applies to the text that
 * is returned. Plain fields go through check_text; comments and reviews must also parse as markup.
 * The excerpt and the etag are derived from a review and refuse nothing with a message.
 */
#include "core/model/social/content.h"

#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/model/social/controls.h"
#include "core/model/social/handle.h"

namespace model {
namespace {

constexpr std::size_t longest_list_title = 120, longest_list_description = 2000, longest_excerpt = 280;

std::unexpected<std::string> too_long(std::string_view field, std::size_t limit) {
  return std::unexpected(std::string(field) + " is longer than " + std::to_string(limit) + " characters");
}

}  // namespace

// Control characters are looked for before emptiness and length, so a text with several faults
// gets that message.
Checked<> check_text(std::string_view typed, std::string_view field, std::size_t limit, bool may_be_empty) {
  std::string text = normalize_post(typed);
  if (has_control(text)) return std::unexpected(control_refusal);
  if (shows_nothing(text) && !may_be_empty) return std::unexpected(std::string(field) + " must not be empty");
  if (core::length(text) > limit) return too_long(field, limit);
  return text;
}

Checked<> validate_list_title(std::string_view text) {
  auto title = check_text(text, "title", longest_list_title, false);
  // check_text lets line breaks through, but a title is a single line.
  if (title && title->contains('\n')) return std::unexpected(control_refusal);
  return title;
}

Checked<> validate_list_description(std::string_view text) {
  return check_text(text, "description", longest_list_description, true);
}

Checked<> validate_list_note(std::string_view text) { return check_text(text, "note", longest_note, true); }

// Differs from check_text with an empty text allowed only in how it words the length limit.
Checked<> validate_note(std::string_view text) {
  std::string note = normalize_post(text);
  if (has_control(note)) return std::unexpected(control_refusal);
  if (core::length(note) > longest_note)
    return std::unexpected("notes are at most " + std::to_string(longest_note) + " characters");
  return note;
}

Checked<ValidComment> validate_comment(std::string_view typed) {
  const std::string body = normalize_post(typed);
  // The length comes before the parsing, so a comment that is too long is not parsed at all.
  if (core::length(body) > longest_comment) return too_long("comment", longest_comment);
  if (const auto document = parse_post(body); !document) return std::unexpected(document.error());
  return ValidComment{body, mentions(body)};
}

Checked<ValidReviewBody> validate_review_body(std::string_view body) {
  auto document = parse_post(body);
  if (!document) return std::unexpected(document.error());
  return ValidReviewBody{normalize_post(body), std::move(*document)};
}

// No note is fine with or without `announce`. A note that is given without it is refused, even a
// blank one.
Checked<std::optional<std::string>> validate_progress_note(const std::optional<std::string>& typed, bool announce) {
  if (!typed) return std::nullopt;
  if (!announce) return std::unexpected("a note is only posted with `announce`");
  std::string note = normalize_post(core::composed(*typed));
  // Tested after normalizing, so that what is left empty counts as no note and not as an error.
  if (note.empty()) return std::nullopt;
  // Only line breaks may pass here; a tab, which the default would allow, is refused.
  if (has_control(note, "\n")) return std::unexpected("note can't contain control characters");
  // Counts graphemes, so a letter with its combining marks is one, unlike the character count of
  // the other rules.
  if (core::grapheme_count(note) > longest_progress_note) return too_long("note", longest_progress_note);
  return note;
}

std::optional<std::string> review_excerpt(std::string_view body, bool spoiler) {
  if (spoiler) return {};
  const auto document = parse_post(body);
  if (!document) return {};
  const std::string line = core::collapse(document->plain_text(true));
  std::string_view kept = core::cut(line, longest_excerpt);
  // Equal sizes mean that nothing was cut, so no ellipsis is added.
  if (kept.size() == line.size()) return line;
  // Goes back to the last blank so as not to end within a word, but only if it lies past byte 140.
  // Otherwise one very long word could leave hardly any excerpt.
  if (const std::size_t blank = kept.rfind(' '); blank != kept.npos && blank > longest_excerpt / 2)
    kept = kept.substr(0, blank);
  return std::string(kept) + "…";
}

// The quotes belong to the tag, as HTTP wants them: id "abc" in version 3 gives "abc.v3" with its
// quotes.
std::string etag(const Review& review) { return '"' + review.id.text() + ".v" + std::to_string(review.version) + '"'; }

}  // namespace model
