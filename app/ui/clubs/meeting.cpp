/*
 * Lets a reader plan a club meeting, change one or call it off. A shared editor model holds the
 * fields, the values they began with, and the start as a moment paired with the zone it was chosen
 * in. A change to a field runs a check that fills the issues, and these hold back saving. Saves
 * and cancellations go through one write, which reports the changed club or hands errors on. Once
 * the model says it is saved, the sheet closes.
 */
#include "app/ui/clubs/meeting.h"

#include <unicode/gregocal.h>

#include "app/ui/clubs/times.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/social/form_sheet.h"
#include "core/base/merge.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/interface/clubs.h"
#include "view/dates.h"
#include "view/zones.h"

namespace app {

// The calendar takes over the released zone. The two options matter once fields are set: of a
// clock time that comes twice when clocks go back, the first counts, and one skipped when they go
// forward moves to the next valid moment, so 02:30 in a gap from 02:00 to 03:00 gives 03:00.
static icu::GregorianCalendar calendarAt(std::int64_t moment, std::string_view zone) {
  UErrorCode error = U_ZERO_ERROR;
  icu::GregorianCalendar calendar(view::zoneOf(std::string(zone)).release(), error);
  calendar.setRepeatedWallTimeOption(UCAL_WALLTIME_FIRST);
  calendar.setSkippedWallTimeOption(UCAL_WALLTIME_NEXT_VALID);
  calendar.setTime(double(moment), error);
  return calendar;
}

static std::int64_t eveningInAWeek(std::int64_t now) {
  UErrorCode error = U_ZERO_ERROR;
  // Cut to whole seconds, since the fields set below leave the milliseconds as they are.
  icu::GregorianCalendar calendar = calendarAt(now / 1000 * 1000, "");
  calendar.add(UCAL_DATE, 7, error);
  calendar.set(UCAL_HOUR_OF_DAY, 18), calendar.set(UCAL_MINUTE, 0), calendar.set(UCAL_SECOND, 0);
  return std::int64_t(calendar.getTime(error));
}

ClubMeetingEditorModel::ClubMeetingEditorModel(ClubsModel& clubs, core::Id club,
                                               std::optional<model::ClubMeeting> edited)
    : clubID(std::move(club)), editing(std::move(edited)), clubs_(clubs) {
  // The zone must be set first, because setStartsAt records the field's current zone with the
  // moment.
  timeZone = computersZone();
  setStartsAt(eveningInAWeek(clubs.library.surroundings.clock.unix_ms()));
  // With seen_ equal to the form, nothing counts as changed by the reader, so follow takes over
  // the values of the edited meeting.
  seen_ = form();
  if (editing) {
    follow(*editing);
    job_.run(clubs.client.clubMeetings(clubID), [this](const core::Result<std::vector<model::ClubMeetingView>>& now) {
      if (!now) return;  // the save will tell
      for (const model::ClubMeetingView& one : *now)
        if (one.id == editing->id) follow(one);
    });
  }
  const auto check = [this] {
    issues = model::issues_of(model::clean_meeting_form(form()));
    const std::string zone(core::trim(*timeZone));  // an unknown one would be taken for that of this computer
    // A zone that is unknown here but came with the meeting is let through, so its other fields
    // can still be changed.
    if (issues.peek().empty() && zone != seen_.peek().time_zone && !view::isZone(zone))
      issues.set({{"time_zone", "There is no such time zone. Use a name such as Europe/London."}});
  };
  for (Prop<std::string>* text : {&timeZone, &location, &videoURL, &note}) text->react(check);
  chosen_.react(check), durationMinutes.react(check);
  keeper_.keep(clubs.library, "meeting/" + (editing ? editing->id : clubID).text(),
               {location.bind(), videoURL.bind(), note.bind()},
               [this] { return DraftKeeper::Texts{seen_->location, seen_->video_url, seen_->note}; });
  check();
}

// A three-way merge, field by field. If the duration began as 60, the reader made it 90 and the
// service now says 45, 90 stays, while an untouched note takes the new text.
void ClubMeetingEditorModel::follow(const model::ClubMeeting& meeting) {
  using Form = model::ClubMeetingForm;
  Form now = model::meeting_form(meeting);
  if (!core::parse_time(meeting.starts_at))
    now.starts_at = core::utc_text(clubs_.library.surroundings.clock.unix_ms() / 1000);
  const Form mine = core::merged(seen_.peek(), form(), now, &Form::starts_at, &Form::duration_minutes, &Form::time_zone,
                                 &Form::location, &Form::video_url, &Form::note);
  // seen_ is set before the fields, because the check compares the zone with it. The zone in turn
  // precedes the start, or startsAt would carry the old clock time into the new zone and shift the
  // moment.
  seen_ = now;
  timeZone = mine.time_zone;
  setStartsAt(std::int64_t(core::parse_time(mine.starts_at).value_or(0)));
  durationMinutes = mine.duration_minutes.transform([](std::uint32_t minutes) { return double(minutes); });
  location = mine.location, videoURL = mine.video_url, note = mine.note;
}

bool ClubMeetingEditorModel::hasInput() const {
  if (isSaved || isSaving) return false;
  // For a new meeting the texts alone count, not a changed date, zone or duration.
  return editing ? form() != *seen_ : !(location->empty() && videoURL->empty() && note->empty());
}

// Sets the clock time read in the zone of choice again in the zone now typed. 18:00 in London in
// winter is 18:00 UTC; with Europe/Paris typed it stays 18:00 and becomes 17:00 UTC. chosen_ is
// not touched, so passing through half-typed names and back to the first zone gives the exact
// moment again.
std::int64_t ClubMeetingEditorModel::startsAt() const {
  const auto& [moment, zone] = *chosen_;
  if (zone == core::trim(*timeZone)) return moment;  // also the second of two hours with one name
  UErrorCode error = U_ZERO_ERROR;
  const icu::GregorianCalendar from = calendarAt(moment, zone);
  icu::GregorianCalendar to = calendarAt(moment, core::trim(*timeZone));
  for (const UCalendarDateFields field : {UCAL_YEAR, UCAL_MONTH, UCAL_DATE, UCAL_HOUR_OF_DAY, UCAL_MINUTE})
    to.set(field, from.get(field, error));
  return std::int64_t(to.getTime(error));
}

void ClubMeetingEditorModel::setStartsAt(std::int64_t moment) {
  chosen_ = std::pair(moment, std::string(core::trim(*timeZone)));
}

model::ClubMeetingForm ClubMeetingEditorModel::form() const {
  // The duration is clamped before the cast, since casting a double that is out of range is
  // undefined: -5 and an empty field give 0, and 90.7 gives 90.
  return {core::utc_text(std::max<std::int64_t>(startsAt(), 0) / 1000),
          std::uint32_t(std::clamp(durationMinutes.get().value_or(0), 0.0, double(UINT32_MAX))),
          *timeZone,
          *location,
          *videoURL,
          *note};
}

// The answer may come after the sheet has closed, so the editor is held weakly and the club's
// change is reported either way.
template <class T>
void ClubMeetingEditorModel::write(core::Call<T> call) {
  isSaving = true;
  clubs_.writeForm(std::move(call), [&clubs = clubs_, club = clubID, isNew = !editing,
                                     self = weak_from_this()](const core::Result<T>& answer) {
    const auto form = self.lock();
    // The service may have made the meeting even though the call failed; the next save of a new
    // one passes that on.
    if (form) form->isSaving = false, form->isSaved = bool(answer), form->may_be_there_ = !answer;
    if constexpr (!std::is_void_v<T>)  // the club's page shows only the next one
      if (answer && isNew) clubs.social.inform("Meeting planned for " + meetingTimeLabel(answer->starts_at));
    if (answer) return clubs.changed(club);
    if (form && !answer.error().issues.empty()) return form->issues.set(answer.error().issues);
    clubs.social.handle(answer.error());
  });
}

void ClubMeetingEditorModel::save() {
  if (!canSave()) return;
  write(editing ? clubs_.client.updateClubMeeting(clubID, editing->id, form(), *seen_)
                : clubs_.client.createClubMeeting(clubID, form(), may_be_there_));
}

void ClubMeetingEditorModel::cancelMeeting() {
  if (editing && !isSaving) write(clubs_.client.cancelClubMeeting(editing->id));
}

View ClubMeetingSheet::body() const {
  const auto issue = [this](const char* field) { return IssueOf(meeting->issues, field); };
  const auto field = [](const char* name, Prop<std::string>& text) {
    return FormField(name, Field(text.bind()).label(name));
  };
  static constexpr char hint[] = "What to bring, what to read first";
  // Reads through startsAt rather than the stored moment, so the clock time stays in place while
  // the zone is edited.
  const Binding<std::int64_t> starts{[meeting = meeting] { return meeting->startsAt(); },
                                     [meeting = meeting](std::int64_t moment) { meeting->setStartsAt(moment); }};
  const Views sections{
      Section({}, {DateField("Starts", starts, {.time = true, .zone = std::string(core::trim(*meeting->timeZone))}),
                   FormRow("Minutes", NumberField(meeting->durationMinutes.bind())),
                   FormRow("Time zone", Field(meeting->timeZone.bind())), issue("starts_at"), issue("duration_minutes"),
                   issue("time_zone")}),
      Section("Where", {field("Place (optional)", meeting->location), issue("location"),
                        field("Video link (optional)", meeting->videoURL), issue("video_url")}),
      Section(
          "Note",
          {FormField({}, Field(meeting->note.bind(), {.hint = hint, .from = 2, .to = 6, .plain = true}).label(hint)),
           issue("note")}),
      If(meeting->editing,
         [this] { return Button("Cancel Meeting", [this] { confirmCancel = true; }, ButtonRole::destructive); })};
  const auto question = [meeting = meeting] {
    return Alert{.title = "Cancel this meeting?",
                 .message = "Members who answered are told it's off.",
                 .buttons = {{"Cancel Meeting", [meeting] { meeting->cancelMeeting(); }, ButtonRole::destructive},
                             {"Keep Meeting", {}, ButtonRole::cancel}}};
  };
  return FormSheet(meeting->editing ? "Edit Meeting" : "New Meeting", {Group(sections).disabled(meeting->isSaving)},
                   {Button("Cancel", dismiss, ButtonRole::cancel),
                    Button(
                        "Save", [this] { meeting->save(); }, ButtonRole::standard)
                        .disabled(!meeting->canSave())})
      .alert(confirmCancel.bind(), question)
      .guardInput(meeting->hasInput())
      .onChange(*meeting->isSaved, dismiss);
}

void openClubMeeting(ClubsModel& clubs, const core::Id& club, const std::optional<model::ClubMeeting>& edited) {
  // It must be shared: write reaches the editor through weak_from_this, and without an owner
  // isSaving would stay true.
  const auto meeting = std::make_shared<ClubMeetingEditorModel>(clubs, club, edited);
  clubs.present({.content = [meeting] { return ClubMeetingSheet{meeting}; },
                 .width = 480,
                 .hasInput = [meeting] { return meeting->hasInput(); }});
}

}  // namespace app
