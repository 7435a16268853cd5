/*
 * Turns what is typed into the sheets of clubs into what is sent, or into issues by field. The
 * club, meeting and post paths run their field checks in turn and gather the refusals in an
 * Issues, so one pass can report several bad fields. The schedule path leaves the judgement to
 * check_schedule and passes its issues on. The way back, from a record to a form, is here too, as
 * is the merging of a reader's edits with a schedule that has changed meanwhile.
 */
#include "core/model/clubs/forms.h"

#include <algorithm>
#include <utility>

#include "core/base/graphemes.h"
#include "core/base/merge.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/clubs/fields.h"
#include "core/model/clubs/rules.h"
#include "core/model/social/controls.h"
#include "core/model/social/handle.h"
#include "core/model/social/quote.h"

namespace model {
namespace {

constexpr std::size_t longest_name = 80, longest_location = 200, longest_nomination_note = 280;
constexpr std::uint32_t shortest_meeting = 15, longest_meeting = 720;  // minutes

struct Issues {
  std::vector<core::FieldIssue> all;

  void add(std::string field, std::string message) { all.push_back({std::move(field), std::move(message)}); }
  template <class T>
  T take(const char* field, const Checked<T>& checked) {
    if (!checked) add(field, checked.error());
    return checked.value_or(T());
  }
  template <class T>
  core::Result<T> or_else(T clean) const {
    if (all.empty()) return clean;
    return std::unexpected(core::CoreError::invalid(all));
  }
};

std::string trimmed(std::string_view text) { return std::string(core::trim(text)); }

}  // namespace

core::Result<CreateClub> clean_club_form(const ClubForm& form) {
  Issues issues;
  // The values in the braces are evaluated from left to right, so the issues come in the order
  // name, description, emoji.
  CreateClub club{issues.take("name", check_line(form.name, "name", longest_name, false)),
                  unless_empty(issues.take("description", check_club_description(form.description))),
                  unless_empty(issues.take("emoji", check_emoji(form.emoji.value_or("")))),
                  form.visibility.value_or(ClubVisibility::private_),
                  {},
                  form.member_cap};
  // A policy chosen for a private club is dropped here, not refused.
  if (club.visibility == ClubVisibility::public_) club.join_policy = form.join_policy.value_or(JoinPolicy::request);
  // No cap passes, and so do both limits themselves.
  if (form.member_cap && (*form.member_cap < least_members || *form.member_cap > most_members))
    issues.add("member_cap", "the member cap must be between " + std::to_string(least_members) + " and " +
                                 std::to_string(most_members));
  return issues.or_else(club);
}

core::Result<ClubScheduleInput> clean_schedule_form(const ClubScheduleForm& form) {
  // Only the verdict is used: what is sent are the form's texts, not the parsed Schedule.
  if (const auto schedule = check_schedule(form); !schedule) return std::unexpected(schedule.error());
  ClubScheduleInput clean{trimmed(form.starts_on), trimmed(form.finish_by), form.mode};
  for (const auto& [label, due_on, end_percent] : form.sections)
    clean.sections.push_back({trimmed(label), trimmed(due_on), end_percent});
  return clean;
}

ClubScheduleForm schedule_form(const ClubPick& pick) {
  ClubScheduleForm form{pick.starts_on, pick.finish_by, pick.mode};
  for (const ClubSection& each : pick.sections) form.sections.push_back({each.label, each.due_on, each.end_percent});
  return form;
}

// A three-way merge: `seen` is what the reader began from, `mine` what they made of it, `now` what
// the club has since.
ClubScheduleForm merged_schedule(const ClubScheduleForm& seen, ClubScheduleForm mine, const ClubScheduleForm& now) {
  using Section = ClubSectionInput;
  // The same mode and number of sections as at the start means the reader has not divided the book
  // anew, so sections can be matched by index. Otherwise their own list stays whole.
  if (mine.mode == seen.mode && mine.sections.size() == seen.sections.size()) {
    // The current list becomes the base, so its length wins. With 3 sections seen and edited but 4
    // now, the first three are merged and the fourth is kept; with 2 now, the reader's third is
    // dropped.
    const std::vector<Section> own = std::exchange(mine.sections, now.sections);
    // `own` is as long as `seen.sections` here, so this bound covers all three lists.
    for (std::size_t i = 0; i < std::min(own.size(), now.sections.size()); ++i)
      mine.sections[i] = core::merged(seen.sections[i], own[i], now.sections[i], &Section::label, &Section::due_on,
                                      &Section::end_percent);
  }
  return core::merged(seen, std::move(mine), now, &ClubScheduleForm::starts_on, &ClubScheduleForm::finish_by,
                      &ClubScheduleForm::mode);
}

ClubMeetingForm meeting_form(const ClubMeeting& meeting) {
  // A time that cannot be read counts as 0 instead of failing, and absent texts become empty ones,
  // as the form has no optional texts.
  return {core::utc_text(core::parse_time(meeting.starts_at).value_or(0) / 1000),
          meeting.duration_minutes,
          meeting.time_zone,
          meeting.location.value_or(""),
          meeting.video_url.value_or(""),
          meeting.note.value_or("")};
}

core::Result<ClubMeetingForm> clean_meeting_form(const ClubMeetingForm& form) {
  Issues issues;
  ClubMeetingForm clean{trimmed(form.starts_at), form.duration_minutes};
  if (!core::parse_time(clean.starts_at)) issues.add("starts_at", "Choose a date and time.");
  // An empty optional compares as less than any number, so without the first test a meeting of no
  // stated length would be refused as too short.
  if (const auto& minutes = form.duration_minutes; minutes && (minutes < shortest_meeting || minutes > longest_meeting))
    issues.add("duration_minutes", "a meeting lasts between 15 minutes and 12 hours");
  clean.time_zone = issues.take("time_zone", check_time_zone(form.time_zone));
  // Taken for its issue alone. The value check_line gives has been collapsed, while the form keeps
  // the location as typed apart from the trim.
  issues.take("location", check_line(form.location, "location", longest_location, true));
  clean.location = trimmed(form.location);
  clean.video_url = issues.take("video_url", check_video_url(form.video_url));
  clean.note = issues.take("note", check_meeting_note(form.note));
  return issues.or_else(clean);
}

core::Result<std::optional<std::string>> clean_nomination_note(std::string_view typed) {
  Issues issues;
  const std::string note = trimmed(typed);
  if (core::length(note) > longest_nomination_note || has_control(note, "\n"))
    issues.add("note", "A note is at most " + std::to_string(longest_nomination_note) + " characters.");
  // A blank note is a success that holds no note, not an issue.
  return issues.or_else(unless_empty(note));
}

// Gives the counts even when there are issues, so a sheet can show them while the text is still
// too long.
ClubPostCheck check_club_post(std::string_view typed, const std::optional<ClubQuoteDraft>& quote,
                              std::uint32_t quote_cap) {
  ClubPostCheck check;
  Issues issues;
  // A cap of 0 means not known and is handed on as no cap, not as a limit of zero.
  check.quote_max_chars = clamp_quote_cap(quote_cap ? std::optional(quote_cap) : std::nullopt);
  if (quote) {
    check.quote_chars = core::grapheme_count(core::trim(quote->text));
    // The text and the location are checked separately but share one field name, so "quote" can
    // have two issues.
    issues.take("quote", validate_quote_text(quote->text, check.quote_max_chars));
    issues.take("quote", validate_quote_location(quote->location_label.value_or("")));
  }

  const std::string body = normalize_post(typed);
  check.chars = core::length(body);
  // An empty body is fine with a quote. Length comes before parsing, so a body that is too long is
  // not parsed and has no preview, mentions or spoiler count.
  if (body.empty()) {
    if (!quote) issues.add("body", "post must not be empty");
  } else if (check.chars > longest_club_post) {
    issues.add("body", "post is longer than " + std::to_string(longest_club_post) + " characters");
  } else if (const auto document = parse_post(body)) {
    check.preview = text_blocks(*document);
    check.mentions = mentions(body);
    check.spoiler_spans = document->spoiler_spans;
  } else {
    issues.add("body", document.error());
  }
  check.issues = std::move(issues.all);
  return check;
}

core::Result<CreateClubPost> clean_post(const ClubPostInput& input, std::uint32_t quote_cap) {
  CreateClubPost post{normalize_post(input.body), input.parent_id};
  if (input.quote) {
    post.quote = {trimmed(input.quote->text)};
    if (input.quote->location_label) post.quote->location_label = trimmed(*input.quote->location_label);
  }
  // Starts from the issues of the same check the sheet uses, run on the raw input, so both judge
  // alike.
  Issues issues{check_club_post(input.body, input.quote, quote_cap).issues};
  // Looked at only when the rest is in order. A post without a parent passes, since an empty
  // optional is not equal to a default Id.
  if (issues.all.empty() && input.parent_id == Id()) issues.add("parent_id", "parent_id must be a UUID");
  return issues.or_else(post);
}

}  // namespace model
