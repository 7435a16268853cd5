/*
 * Lays out a club's reading schedule: a model that holds the draft, and a sheet that edits it. The
 * draft serves three cases, a new book, a poll being closed, and a pick that already exists, and
 * save() chooses the request by which of them it is. Changing the start, finish, mode or section
 * count leads to divide(), which rewrites the sections; changing the sections checks the form and
 * fills the issues, and these block saving. For an existing pick, `seen_` keeps the schedule last
 * read, against which changes are merged and sent.
 */
#include "app/ui/clubs/schedule.h"

#include <algorithm>

#include "app/ui/clubs/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/work_picker.h"
#include "app/ui/social/form_sheet.h"
#include "core/interface/clubs.h"

namespace app {

using model::SectionMode;
using Schedule = std::shared_ptr<ClubScheduleModel>;

// Days are proposed before watch() runs, so the first division already has dates. They are
// proposed again when "Start it now" is switched and when the club's other picks arrive.
ClubScheduleModel::ClubScheduleModel(ClubsModel& clubs, core::Id club, std::optional<FromPoll> poll)
    : clubID(std::move(club)), fromPoll(std::move(poll)), search(clubs.library.clients.catalog_search), clubs_(clubs) {
  proposeDays();
  startNow.react([this] { proposeDays(); });
  job_.run(clubs.client.clubPicks(clubID), [this](const core::Result<std::vector<model::ClubPick>>& picks) {
    // A failed read counts as an empty list and leaves `taken_until_` alone. A finish day that
    // can't be parsed becomes a default Day.
    for (const model::ClubPick& pick : picks.value_or(std::vector<model::ClubPick>()))
      if (pick.state != model::PickState::past)
        taken_until_ = std::max(taken_until_, core::parse_day(pick.finish_by).value_or(core::Day()));
    proposeDays();
  });
  watch();
}

// The order matters. watch() fills the draft, and `seen_` is then set equal to it, so follow()
// finds nothing the reader has changed and takes over the pick's schedule whole.
ClubScheduleModel::ClubScheduleModel(ClubsModel& clubs, core::Id club, const model::ClubPick& pick)
    : clubID(std::move(club)), pickID(pick.id), search(clubs.library.clients.catalog_search), clubs_(clubs) {
  choose(pick.work.id, pick.work.title, pick.authors);
  watch();
  seen_ = form();
  follow(pick);
  readAnew();
}

// Another organiser may have changed it since the page was read.
void ClubScheduleModel::readAnew() {
  job_.run(clubs_.client.clubPicks(clubID), [this](const core::Result<std::vector<model::ClubPick>>& picks) {
    if (!picks || isSaving.peek()) return;  // the save will tell
    // A pick that still matches `seen_` is passed over, so an unchanged answer does not disturb
    // what the reader is editing.
    for (const model::ClubPick& pick : *picks)
      if (pick.id == pickID && model::schedule_form(pick) != seen_.peek()) follow(pick);
  });
}

// A merge of three: `seen_` is the common base, form() the reader's draft, `now` what the service
// holds. `seen_` may move on only after the merge, which needs the old base. If the reader moved
// the finish and another organiser the start, both changes remain.
void ClubScheduleModel::follow(const model::ClubPick& pick) {
  const model::ClubScheduleForm now = model::schedule_form(pick), mine = merged_schedule(seen_.peek(), form(), now);
  seen_ = now;
  startsOn = core::parse_day(mine.starts_on).value_or(core::Day());
  // An unreadable finish falls back to the start day.
  finishBy = core::parse_day(mine.finish_by).value_or(*startsOn);
  mode = mine.mode;
  sectionCount = std::uint32_t(mine.sections.size());
  // Members have marked the fourth of eight parts: as the last of four, it would open all that is said of the end.
  if (pick.mode == SectionMode::chapters && pick.starts_on < clubs_.today())
    fewestSections = std::uint32_t(pick.sections.size());
  // divide() walks `even_` and reads `sections` at the same index, so the two must have the same
  // length. The sections are written last, over whatever the changes above have divided.
  even_.resize(mine.sections.size());
  sections.edit([&](auto& all) { all = mine.sections; });
}

void ClubScheduleModel::watch() {
  const auto again = [this] { divide(); };
  startsOn.react(again), finishBy.react(again), mode.react(again), sectionCount.react(again);
  // Each check replaces the list of issues, including those that came back from a refused save;
  // they stand until the sections or the division change.
  sections.react([this] { issues = model::issues_of(model::clean_schedule_form(form())); });
  // Comes last, so that the first division is checked too.
  regenerate();
}

model::ClubScheduleForm ClubScheduleModel::form() const {
  return {core::day_text(startsOn), core::day_text(finishBy), *mode, *sections};
}

// Just the first author is kept for display. Clearing the search means the picker starts blank if
// the book is changed.
void ClubScheduleModel::choose(const core::Id& id, std::string title, const std::vector<std::string>& authors) {
  work = Work{id, std::move(title), authors.empty() ? std::nullopt : std::optional(authors.front())};
  search.clear();
}

// The next book begins when the present one and those planned end, unless it takes the present one's place. Days that
// the reader has chosen stay.
void ClubScheduleModel::proposeDays() {
  // A start that differs from the last proposal was chosen by the reader, and then the finish is
  // left alone as well.
  if (startsOn.peek() != proposed_start_) return;
  // Has to be read before `proposed_finish_` is overwritten below.
  const bool isFinishChosen = finishBy.peek() != proposed_finish_;
  proposed_start_ = core::local_day(clubs_.library.surroundings.clock.unix_ms());
  // With today 10 March and another pick ending 31 March, this proposes 1 April to 29 April. With
  // startNow it is 10 March to 7 April.
  if (!startNow.peek()) proposed_start_ = std::max(proposed_start_, taken_until_ + std::chrono::days(1));
  proposed_finish_ = proposed_start_ + std::chrono::weeks(4);
  startsOn = proposed_start_;
  if (!isFinishChosen) finishBy = proposed_finish_;
}

// With `even_` empty, divide() finds no labels to keep and no old percentages to carry over, so
// the sections come out purely even.
void ClubScheduleModel::regenerate() {
  typed_.clear(), even_.clear();
  divide();
}

void ClubScheduleModel::divide() {
  const auto even = model::default_schedule(core::day_text(startsOn), core::day_text(finishBy), sectionCount, mode);
  if (!even) return issues.set(even.error().issues);  // as while a date is typed, which must not cost the sections
  // A label counts as typed when it is neither blank nor the one the last division gave. A blank
  // one therefore gets its even label back. With eight sections cut to four, a label typed in the
  // sixth stays in `typed_`, since the next pass visits just the first four; going back to eight
  // restores it.
  for (std::size_t i = 0; i < even_.size(); ++i) {
    const std::string& label = sections.peek()[i].label;
    typed_.erase(i);
    if (!label.empty() && label != even_[i].label) typed_[i] = label;
  }
  // The old count, taken before `even_` is replaced, tells below whether the number of sections
  // has changed.
  const std::size_t count = even_.size();
  even_ = *even;
  sections.edit([&](auto& all) {
    const auto before = std::exchange(all, even_);
    // Ends are carried over while the count stays the same and both divisions have percentages;
    // going from four to five takes the new ends. Due days are not carried over: they follow the
    // new division.
    for (std::size_t i = 0; i < count && count == all.size(); ++i)  // other days change no part's end
      if (all[i].end_percent && before[i].end_percent) all[i].end_percent = before[i].end_percent;
    for (const auto& [i, label] : typed_)
      if (i < all.size()) all[i].label = label;
  });
}

void ClubScheduleModel::save() {
  if (!canSave()) return;
  // hasInput() is false from here on, and so is canSave(), so a second press during the request
  // returns at once.
  isSaving = true;
  const auto state = startNow ? std::optional(model::PickState::current) : std::nullopt;
  // The sheet may be closed before the answer comes, so the model is held weakly. The clubs and a
  // copy of the id are enough to announce the change or report the error without it.
  const auto ended = [&clubs = clubs_, club = clubID, self = weak_from_this()](const auto& answer) {
    const auto form = self.lock();
    // isSaving is cleared before readAnew(), which drops its answer while a save is running.
    if (form) form->isSaving = false, form->isSaved = bool(answer);
    if (answer) return clubs.changed(club);
    if (form && form->pickID) form->readAnew();  // what was refused may be both changes together
    // Issues that belong to fields are shown in the form; other errors go to the general handler.
    if (form && !answer.error().issues.empty()) return form->issues.set(answer.error().issues);
    clubs.social.handle(answer.error());
  };
  // An update sends `seen_` along as the state it was based on. A new pick sends `attempt_`, which
  // is drawn once for this model, so a retry carries the same id. canSave() has made sure that
  // `work` is set.
  if (pickID)
    clubs_.writeForm(clubs_.client.updateClubPick(clubID, *pickID, {.schedule = form()}, *seen_), ended);
  else if (fromPoll)
    clubs_.writeForm(clubs_.client.closeClubPoll(clubID, fromPoll->poll, {fromPoll->nomination, state, form()},
                                                 clubs_.social.myHandle()),
                     ended);
  else
    clubs_.writeForm(clubs_.client.createClubPick(clubID, {work->id, {}, state, form()}, attempt_), ended);
}

// --- The sheet

static View dayField(const std::string& name, const Binding<core::Day>& day) {
  using namespace std::chrono;
  // The field works in milliseconds and the model in whole days. A day is given as its noon in UTC
  // and read back by flooring: day 2 becomes 216,000,000 ms and returns as day 2. floor() also
  // rounds times before 1970 down to their own day.
  return DateField(name,
                   {[day] { return milliseconds((day.get() + 12h).time_since_epoch()).count(); },
                    [day](std::int64_t ms) { day.set(floor<days>(sys_time(milliseconds(ms)))); }},
                   {.zone = "UTC"});
}

static View bookSection(const Schedule& schedule) {
  if (const auto& work = *schedule->work) {
    const BookCover cover{
        .work = work->id, .title = work->title, .author = work->author, .width = 44, .showsTitle = false};
    const View author = If(
        work->author, [](const std::string& name) { return Text(name).font(Caption).color(QvlColor::inkSecondary); });
    // The book is fixed by the poll or by the existing pick, so it can be changed only for a plain
    // new one. Clearing `work` brings the picker back.
    const View change = If(!schedule->fromPoll && !schedule->pickID, [&] {
      return Button("Change", [schedule] { schedule->work = std::nullopt; }).buttonLook(BorderlessButton).fixed();
    });
    return HStack({.gap = 12}, {View(cover).frame(44, 66).silent(),
                                VStack({.gap = 2, .align = Leading},
                                       {Text(work->title).serif(Heading).color(QvlColor::ink), author}),
                                Spacer(), change});
  }
  if (!schedule->search.canSearchBooks()) return Text("Book search needs a connection.").color(QvlColor::inkSecondary);
  return WorkPicker{schedule->search, [schedule](const model::CatalogHit& hit) {
                      schedule->choose(hit.work_id, hit.title, hit.authors);
                    }};
}

static View scheduleSection(const Schedule& schedule) {
  const Binding<double> count{[schedule] { return double(*schedule->sectionCount); },
                              [schedule](double to) { schedule->sectionCount = std::uint32_t(to); }};
  return Section(
      "Schedule",
      {dayField("Start", schedule->startsOn.bind()), dayField("Finish by", schedule->finishBy.bind()),
       IssueOf(schedule->issues, "starts_on"), IssueOf(schedule->issues, "finish_by"),
       Picker<SectionMode>("Divide by", schedule->mode.bind(),
                           {{SectionMode::chapters, "Chapters"}, {SectionMode::percent, "Percent"}},
                           PickerLook::segments),
       Stepper(counted(*schedule->sectionCount, "section"), count, schedule->fewestSections, model::most_sections),
       If(!schedule->pickID, [&] { return Toggle("Start it now", schedule->startNow.bind()); })},
      schedule->mode == SectionMode::percent
          ? "Reading progress opens each part's discussion as members pass its end."
          : "Members mark themselves through each part. A part's discussion opens once they have.");
}

static View sectionRow(const Schedule& schedule, std::size_t i) {
  using Input = model::ClubSectionInput;
  // The number of sections can shrink while a field still holds this binding, so reading and
  // writing both check the index: a late read gets a blank section, a late write is dropped.
  const Binding<Input> section{
      [schedule, i] { return i < schedule->sections->size() ? (*schedule->sections)[i] : Input(); },
      [schedule, i](const Input& changed) {
        if (i < schedule->sections->size()) schedule->sections.edit([&](auto& all) { all[i] = changed; });
      }};
  // A due day that can't be parsed shows the finish day; nothing is written until the reader picks
  // one.
  const Binding<core::Day> due{
      [schedule, section] { return core::parse_day(section.get().due_on).value_or(*schedule->finishBy); },
      [text = section.member(&Input::due_on)](core::Day day) { text.set(core::day_text(day)); }};
  const auto percent = [end = section.member(&Input::end_percent)] {
    // The limits are those of the std::uint8_t that the value is cast to. Fractions are cut off:
    // 33.7 becomes 33.
    const Binding<std::optional<double>> number{
        [end] { return std::optional<double>(end.get()); },
        [end](std::optional<double> to) { end.set(to.transform([](double value) { return std::uint8_t(value); })); }};
    return Group({FormRow({}, NumberField(number, {.hint = "End %", .least = 0, .most = 255}).label("End %")).frame(80),
                  Text("%").color(QvlColor::inkSecondary).silent()});
  };
  // Issue names count from zero, so the third section's due day is "sections.2.due_on".
  const auto issue = [&](const char* field) {
    return IssueOf(schedule->issues, "sections." + std::to_string(i) + "." + field);
  };
  return VStack({.gap = 4, .align = Leading},
                {FormField({}, Field(section.member(&Input::label), {.hint = "Label"}).label("Label")),
                 HStack({.gap = 12}, {dayField("Due", due), If(schedule->mode == SectionMode::percent, percent)}),
                 issue("label"), issue("due_on"), issue("end_percent")})
      .padding(Vertical, 4);
}

View ClubScheduleSheet::body() const {
  Views rows;
  for (std::size_t i = 0; i < schedule->sections->size(); ++i) rows.push_back(sectionRow(schedule, i));
  // Issues of the dates and sections stand beside their fields; the rest would go unseen if they
  // were not listed here.
  for (const auto& [field, message] : *schedule->issues)
    if (!field.starts_with("sections.") && field != "starts_on" && field != "finish_by")
      rows.push_back(IssueLabel(message));
  rows.push_back(Button("Reset to Even Sections", [this] { schedule->regenerate(); }).buttonLook(BorderlessButton));
  const Views sections{Section("Book", {bookSection(schedule)}), scheduleSection(schedule), Section("Sections", rows)};
  return FormSheet(schedule->pickID     ? "Edit Schedule"
                   : schedule->fromPoll ? "Make It the Next Pick"
                                        : "Set Next Book",
                   {Group(sections).disabled(schedule->isSaving)},
                   {Button("Cancel", dismiss, ButtonRole::cancel),
                    Button(
                        "Save", [this] { schedule->save(); }, ButtonRole::standard)
                        .disabled(!schedule->canSave())})
      .guardInput(schedule->hasInput())
      .onChange(*schedule->isSaved, dismiss);
}

// Both closures share the model, which keeps the draft alive as long as the sheet is presented. It
// has to be made by make_shared, since save() relies on weak_from_this().
static void present(ClubsModel& clubs, const Schedule& schedule) {
  clubs.present({.content = [schedule] { return ClubScheduleSheet{schedule}; },
                 .hasInput = [schedule] { return schedule->hasInput(); }});
}

void openClubSchedule(ClubsModel& clubs, const core::Id& club) {
  present(clubs, std::make_shared<ClubScheduleModel>(clubs, club));
}

void openClubSchedule(ClubsModel& clubs, const core::Id& club, const model::ClubPick& pick) {
  present(clubs, std::make_shared<ClubScheduleModel>(clubs, club, pick));
}

}  // namespace app
