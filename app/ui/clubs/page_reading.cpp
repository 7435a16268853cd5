/*
 * Builds the reading part of a club's page: the current book with its actions, the schedule and
 * the discussion. ClubReading() picks the blocks from the loaded data and passes the page model
 * along for what can be pressed. Marking a part as read and revealing a thread go to
 * ClubPageModel, which edits the page, and the views are then drawn from the edited rows; other
 * presses open a book, a thread or the schedule dialog. Actions copy the ids and rows they need,
 * since the data they came from may be replaced before a press.
 */
#include <algorithm>

#include "app/ui/clubs/page.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/clubs/times.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/model/clubs/texts.h"

namespace app {

using model::ClubPickView;
using model::ClubThreadRow;

// --- The book

// The first part that isn't read, up to the one that is due. Of parts by percent the reader's progress tells.
static const model::ClubSectionRow* partToMark(const ClubPickView& pick) {
  // Percent parts have no button.
  if (pick.mode != model::SectionMode::chapters) return nullptr;
  const auto unread = std::ranges::find(pick.rows, false, &model::ClubSectionRow::reached);
  // An index above an empty current_section compares as greater, so without a current part nothing
  // is offered. With current part 3, a first unread index of 2 is offered, while 4 lies ahead of
  // the schedule and gives null. The pointer leads into pick.rows and lasts no longer than they
  // do.
  return unread == pick.rows.end() || unread - pick.rows.begin() > pick.current_section ? nullptr : &*unread;
}

static View bookActions(ClubPageModel& page, const ClubPickView& pick, bool isMember) {
  // Needs a copy of the book in the reader's library, but not membership, unlike the other two
  // actions.
  const View read = If(pick.local_book_id, [&](const core::Id& book) {
    return Button(Label("Read", "book"), [&page, book] { page.clubs.library.navigation.openReader(book); })
        .with(qvlPill({.prominent = true}));
  });
  // Since this is the first unread part, and markRead() also marks everything before it, one press
  // moves the reader on by one part. The action copies the part because that very press changes
  // the rows.
  const View mark = If(isMember ? partToMark(pick) : nullptr, [&](const model::ClubSectionRow& part) {
    return Button(Label("I've Read " + part.label, "checkmark"), [&page, part] { page.markRead(part); })
        .with(qvlPill());
  });
  // The button only opens the possible copy's page; pressing it doesn't by itself tell the club
  // anything.
  const View question = If(isMember ? pick.possible_copy : std::nullopt, [&](const core::Id& copy) {
    return VStack({.gap = 4, .align = Leading},
                  {ClubTextButton("Is this the right book?",
                                  [&page, copy] { page.clubs.library.navigation.openBook(copy); }),
                   Text("You may have it in your library. Until you say so, the club doesn't hear how far you've read.")
                       .color(QvlColor::inkSecondary)
                       .fixed(false, true)})
        .font(Caption);
  });
  // The row is left out when both buttons are missing, or its top padding would remain as an empty
  // gap. The question stands apart, as it can appear without either button.
  return Group({If(read || mark, [&] { return Flow(12, {read, mark}).padding(Top, 4); }), question});
}

static View ClubCurrentBook(ClubPageModel& page, const ClubPickView& pick, bool isMember) {
  const auto author = pick.authors.empty() ? std::nullopt : std::optional(pick.authors.front());
  // The index comes with the data, so it is checked against the rows before use: with 5 rows, 4 is
  // the last that gives a section. Otherwise the "Read … by …" line is left out.
  const model::ClubSectionRow* const section =
      pick.current_section && *pick.current_section < pick.rows.size() ? &pick.rows[*pick.current_section] : nullptr;
  // Prefers the reader's own copy; without one it opens the work by id and title. The cover's
  // button runs this later, so book and work are held by value.
  const auto open = [&navigation = page.clubs.library.navigation, book = pick.local_book_id, work = pick.work] {
    book ? navigation.openBook(*book) : navigation.openWork(work.id, work.title);
  };
  const View cover = BookCover{
      .book = pick.local_book_id, .work = pick.work.id, .title = pick.work.title, .author = author, .width = 92};
  const View dates = HStack(
      {If(pick.due_text, [](const std::string& due) { return Text(due).color(QvlColor::accent); }),
       If(pick.pace, [](const auto& pace) { return Text(model::pace_text(pace)).color(QvlColor::inkSecondary); })});
  // Lines without a value drop out, while the progress line is always there. The actions stand in
  // this column except on a phone, where they move below the cover and text to get the full width;
  // the two conditions are opposites, so they appear once.
  const View lines = VStack(
      {.gap = 8, .align = Leading},
      {Text(pick.work.title).serif(Heading).color(QvlColor::ink).fixed(false, true),
       If(author, [](const std::string& name) { return Text(name).font(Subheadline).color(QvlColor::inkSecondary); }),
       If(section,
          [&] {
            return Text("Read " + section->label + " by " + clubDayText(section->due_on))
                .font(Subheadline, Weight::semibold)
                .color(QvlColor::ink)
                .fixed(false, true);
          }),
       dates.font(Caption, Weight::medium),
       View(ProgressLine{pick.my_percent, pick.my_progress.finished ? std::optional("Finished") : std::nullopt})
           .limit({.max_w = 260}),
       If(!qvlPhone, [&] { return bookActions(page, pick, isMember); })});
  return VStack({.gap = 12, .align = Leading},
                {PageSectionTitle(pick.state == model::PickState::current ? "Reading now" : "Up next"),
                 HStack({.gap = 16, .align = Top},
                        {Button(cover.frame(92, 138), open).buttonLook(PlainButton).label("Open " + pick.work.title),
                         lines.fillWidth(Leading)}),
                 If(qvlPhone, [&] { return bookActions(page, pick, isMember); })});
}

// Shown when the club has no pick. The same permission chooses the wording and adds the button, so
// only those who can set a book are told to choose one.
static View ClubNoPick(ClubPageModel& page, bool canOrganise) {
  const View text = Text(canOrganise ? "No book yet. Choose one, or open a poll and let the club decide."
                                     : "No book yet. The organisers will choose one.");
  return VStack({.gap = 12, .align = Leading},
                {PageSectionTitle("Reading now"),
                 text.serif(Body).italic().color(QvlColor::inkSecondary).fixed(false, true), If(canOrganise, [&] {
                   return Button(Label("Set Next Book", "book.badge.plus"),
                                 [&page] { openClubSchedule(page.clubs, page.clubID); })
                       .with(qvlPill({.prominent = true}));
                 })});
}

static View ClubScheduleList(const ClubPickView& pick) {
  const auto row = [&](const model::ClubSectionRow& section) {
    const bool isCurrent = section.is_current;
    // Having read a part outranks its being current: a current part already read gets the check
    // mark but keeps the tinted background, the bold label and the due text, which look at
    // is_current alone.
    const View mark = Icon(section.reached ? "checkmark.circle.fill"
                           : isCurrent     ? "circle.inset.filled"
                                           : "circle")
                          .color(section.reached || isCurrent ? QvlColor::accent : QvlColor::inkTertiary);
    // The current part tells how long is left, the others the day they are due.
    const View texts = VStack(
        {.gap = 1, .align = Leading},
        {Text(section.label).font(Subheadline, isCurrent ? Weight::semibold : Weight::regular).color(QvlColor::ink),
         isCurrent ? Text(model::due_text(section.days_until_due)).color(QvlColor::accent)
                   : Text(clubDayText(section.due_on))});
    // For parts by percent, the end of the part, such as "to 40%". Chapters need none, as their
    // label says it.
    const View end = If(pick.mode == model::SectionMode::percent && section.end_percent,
                        [&] { return Text("to " + std::to_string(*section.end_percent) + '%').equalDigits().fixed(); });
    // The row is spoken as one element. Its symbol is silent, so the value has to say "Read" or
    // "Current" in its place.
    return HStack({.gap = 12}, {mark.font(Body).silent(), texts.fillWidth(Leading), end})
        .font(Caption)
        .color(QvlColor::inkSecondary)
        .padding(8)
        .background(isCurrent ? QvlColor::accent.opacity(0.08) : Clear, QvlShape::chip)
        .combine()
        .value(section.reached ? "Read"
               : isCurrent     ? "Current"
                               : "")
        .id(section.id.text());
  };
  return VStack({.gap = 0, .align = Leading},
                {PageSectionTitle("Schedule").padding(Bottom, 8), ForEach(pick.rows, row)});
}

// --- The discussion

static View threadLine(const View& symbol, const View& title, const std::string& below, const Views& end) {
  return HStack({.gap = 12},
                {symbol.frame(22).silent(),
                 VStack({.gap = 2, .align = Leading}, {title.font(Subheadline, Weight::semibold).color(QvlColor::ink),
                                                       Text(below).font(Caption).color(QvlColor::inkSecondary)})
                     .fillWidth(Leading),
                 Group(end)})
      .padding(Vertical, 12);
}

static View hiddenThread(ClubPageModel& page, const ClubThreadRow& thread) {
  // Shared by the visible button and the named action, so both ways of revealing do the same. It
  // holds only the thread's id; the page model finds the row again when it runs.
  const Action reveal = [&page, id = thread.id] { page.reveal(id); };
  return threadLine(Icon("eye.slash").color(QvlColor::inkSecondary),
                    Text(thread.title).lines(1).redacted().blur(8).silent(),
                    thread.gate_text.value_or("You haven't reached this section yet"),
                    {ClubTextButton("Show Anyway", reveal).font(Caption, Weight::semibold)})
      .role(Role::group)
      .label("Hidden thread. " + thread.gate_text.value_or(""))
      .action("Show anyway", reveal);
}

static View openThread(ClubPageModel& page, const ClubThreadRow& thread) {
  // The last symbol serves every kind other than general and section.
  const char* const symbol = thread.kind == model::ThreadKind::general   ? "bubble.left.and.bubble.right"
                             : thread.kind == model::ThreadKind::section ? "text.book.closed"
                                                                         : "book.closed";
  const View line =
      threadLine(Icon(symbol).color(QvlColor::accent), Text(thread.title), counted(thread.post_count, "post"),
                 {If(thread.locked, [] { return ClubChip("Locked", "lock.fill"); }),
                  Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent()});
  return Button(line, [&page, id = thread.id,
                       title = thread.title] { page.clubs.library.navigation.openClubThread(page.clubID, id, title); })
      .buttonLook(PlainButton);
}

static View ClubThreadsList(ClubPageModel& page, const std::vector<ClubThreadRow>& threads) {
  const auto row = [&](const ClubThreadRow& thread) {
    // Both functions take the same parameters, which lets the choice be made between them
    // directly. After reveal() or markRead() clears `gated`, the next drawing uses openThread; the
    // id stays the same, so it counts as the same row.
    return (thread.gated ? hiddenThread : openThread)(page, thread).with(qvlRule()).id(thread.id.text());
  };
  // The heading stays even without threads, with this line below it.
  const View none =
      If(threads.empty(), [] { return Text("No threads yet.").font(Subheadline).color(QvlColor::inkSecondary); });
  return VStack({.gap = 0, .align = Leading},
                {PageSectionTitle("Discussion").padding(Bottom, 8), none, ForEach(threads, row)});
}

// Without a pick, the right to organise decides what ClubNoPick offers. A pick with no parts has
// no schedule, and the discussion is shown in either case.
View ClubReading(ClubPageModel& page, const model::ClubPageData& data) {
  return Group(
      {data.pick ? ClubCurrentBook(page, *data.pick, data.is_member) : ClubNoPick(page, data.permissions.organise),
       If(data.pick && !data.pick->rows.empty(), [&] { return ClubScheduleList(*data.pick); }),
       ClubThreadsList(page, data.threads)});
}

}  // namespace app
