/*
 * Gives forms their answers while the reader types: issues by field, counts, and a preview for
 * reviews. The rules themselves are in content.h, handle.h and their neighbours; here their
 * refusals are gathered into one shape. The clean_ and check_handle or check_rating functions
 * return the value to send or an error, while the other checks return a result that also holds
 * counts when the text fails.
 */
#include "core/model/social/forms.h"

#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/model/account/forms.h"
#include "core/model/social/content.h"
#include "core/model/social/controls.h"
#include "core/model/social/handle.h"
#include "core/model/social/people.h"

namespace model {

static std::unexpected<core::CoreError> invalid(std::vector<core::FieldIssue> issues) {
  return std::unexpected(core::CoreError::invalid(std::move(issues)));
}

ProfileInput profile_input(const MyProfile& profile) {
  // The default audience and discoverability stay absent, as they are not taken from the profile
  // here.
  return {profile.handle, profile.display_name, profile.bio, profile.account_visibility};
}

core::Result<ProfileInput> clean_profile(ProfileInput input) {
  std::vector<core::FieldIssue> issues;
  // Replaces the text with its checked form or notes the issue, and goes on either way. One pass
  // thus reports each field that fails.
  const auto clean = [&](const char* field, std::string& text, auto rule) {
    if (const auto checked = rule(text))
      text = *checked;
    else
      issues.push_back({field, std::string(checked.error())});
  };
  clean("handle", input.handle, normalize_handle);
  clean("display_name", input.display_name, validate_display_name);
  clean("bio", input.bio, validate_bio);
  if (!issues.empty()) return invalid(std::move(issues));
  // The settings besides the three texts are handed back as they came.
  return input;
}

std::vector<core::FieldIssue> validate_profile(const ProfileInput& input) {
  // Works on a copy, so the reader's input stays as typed.
  const auto cleaned = clean_profile(input);
  return cleaned ? std::vector<core::FieldIssue>() : cleaned.error().issues;
}

core::Result<std::string> check_handle(std::string_view typed) {
  // A reserved handle may be looked up, though clean_profile refuses it as one's own.
  if (auto handle = lookup_handle(typed)) return std::move(*handle);
  return invalid({{"handle", "That isn't a valid handle."}});
}

core::Result<std::uint8_t> check_rating(std::int64_t half_stars) {
  // The range is tested before the cast, which would otherwise wrap: 258 would become 2. A rating
  // of 7 stands for three and a half stars.
  if (half_stars >= 2 && half_stars <= 10) return static_cast<std::uint8_t>(half_stars);
  return invalid({{"half_stars", "rating must be 2..=10 half-stars (1 to 5 stars in half steps), got " +
                                     std::to_string(half_stars)}});
}

ReviewCheck check_review(std::string_view body) {
  ReviewCheck check;
  // Set before parsing, so the count is there even when the markup is broken and the preview stays
  // empty.
  check.chars = core::length(normalize_post(body));
  if (const auto document = parse_post(body)) {
    check.preview = text_blocks(*document);
    check.spoiler_spans = document->spoiler_spans;
  } else {
    check.issues = {{"body", document.error()}};
  }
  return check;
}

ProgressNoteCheck check_progress_note(std::string_view note) {
  // Counts graphemes as validate_progress_note does, so that the number shown matches the limit.
  ProgressNoteCheck check{core::grapheme_count(core::trim(note)), longest_progress_note, {}};
  // Passing true for `announce` rules out the refusal that concerns only that switch.
  if (const auto checked = validate_progress_note(std::string(note), true); !checked) {
    // Two refusals remain, control characters and length. If there are no control characters, it
    // must be the length, which gets a message of its own.
    const bool is_too_long = !has_control(normalize_post(note), "\n");
    check.error = is_too_long ? "Keep the note to " + std::to_string(check.max) + " characters." : checked.error();
  }
  return check;
}

std::span<const ReportReasonOption> report_reasons() {
  using enum ReportReason;
  // Static, because the span that is returned only points to the options.
  static constexpr ReportReasonOption options[] = {
      {spam, "Spam or advertising"},      {harassment, "Harassment or bullying"}, {hate, "Hate speech"},
      {sexual_content, "Sexual content"}, {violence, "Violence or threats"},      {self_harm, "Self-harm"},
      {spoiler, "Unmarked spoilers"},     {impersonation, "Impersonation"},       {other, "Something else"}};
  return options;
}

}  // namespace model
