/*
 * Builds the part of a club's page that follows the book: the members' progress, the next meeting,
 * the open poll, the coming books and the requests to join. ClubCards() is the way in and decides
 * which of them appear; the static functions each draw one. The meeting is taken from
 * page.nextMeeting(), not from the loaded data, so an answer the reader has just given shows
 * before the service confirms it. Presses go back to ClubPageModel, to Navigation or to a dialog,
 * and nothing here keeps state of its own.
 */
#include <algorithm>

#include "app/ui/clubs/page.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/clubs/times.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/links.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/model/clubs/texts.h"

namespace app {

using model::ClubMeetingView;

static View card(double gap, const Views& lines) {
  return VStack({.gap = gap, .align = Leading}, lines)
      .fillWidth(Leading)
      .padding(16)
      .with(qvlFill(QvlColor::surface, QvlShape::card));
}

// --- Who reads along

static View stripCell(const model::ClubStripRow& row, const std::optional<model::ProfileSummary>& me) {
  // The reader's own cell prefers the name in the current profile; without a profile summary it
  // falls back to the name the club sent.
  const std::string& name = row.is_me && me ? me->display_name : row.member.display_name;
  // Capped for the ring alone: 45 gives 0.45 and 120 gives 1.0, while the text below would still
  // say 120%. Dividing by 100.0 matters, since whole numbers would turn 45 into 0.
  const double part = std::min<int>(row.percent, 100) / 100.0;
  const View ring =
      ZStack({Stroked(circle(), QvlColor::rule, {.width = 3}),
              If(part > 0, [&] { return Stroked(arc(0, part), QvlColor::accent, {.width = 3, .round = true}); }),
              AvatarView{name, row.member.handle, 40}, If(row.finished, [] {
                // An offset of 17 both ways is about 24 from the centre, the radius of the 48-wide
                // ring, so the badge sits on the ring itself. The surface disc behind it keeps the
                // ring from showing through.
                return Icon("checkmark.circle.fill")
                    .color(QvlColor::accent)
                    .background(QvlColor::surface, circle())
                    .offset(17, 17);
              })});
  const std::string percent = std::to_string(row.percent);
  // The width grows with the reader's letter size. The cell is spoken as one element, such as "42
  // percent" followed by the pace if there is one; a finished reader is announced as "Finished"
  // alone, without percent or pace.
  return VStack({.gap = 4}, {ring.frame(48, 48),
                             Text(row.label)
                                 .font(Caption, row.is_me ? Weight::semibold : Weight::regular)
                                 .color(QvlColor::ink)
                                 .lines(1),
                             Text(percent + '%').font(Caption2).color(QvlColor::inkSecondary).equalDigits()})
      .frame(64 * letterGrowth())
      .padding(Top, 2)
      .combine()
      .label(row.label)
      .value(row.finished ? "Finished" : percent + " percent" + (row.pace ? ", " + model::pace_text(*row.pace) : ""))
      .id(row.member.handle);
}

// The profile summary is read once and kept in the lambda, so all cells compare against the same
// one. With qvlStatic the row is laid out bare, without the horizontal scroller.
static View ClubProgressStrip(const SocialModel& social, const std::vector<model::ClubStripRow>& rows) {
  const auto cell = [me = social.myProfileSummary()](const auto& row) { return stripCell(row, me); };
  const View cells = HStack({.gap = 12, .align = Top}, {ForEach(rows, cell)});
  return VStack({.gap = 12, .align = Leading},
                {PageSectionTitle("Reading along"),
                 qvlStatic ? cells : Scroll(Axis::horizontal, cells, {.bars = false, .edgeButtons = true})});
}

// --- The meeting

static View ClubRsvpPicker(ClubPageModel& page, const ClubMeetingView& meeting) {
  // Highlight and counts are read from the same meeting value, which nextMeeting() has already
  // adjusted for a pending answer, so they move together. Before the reader has answered, my_rsvp
  // equals none of the three and no segment is highlighted. Pressing the chosen segment sends the
  // same answer again; it doesn't withdraw it.
  const auto segment = [&](const std::string& title, model::Rsvp answer, std::uint32_t count) {
    const bool isChosen = meeting.my_rsvp == answer;
    const View label = VStack({.gap = 0}, {Text(title).font(Subheadline, isChosen ? Weight::semibold : Weight::regular),
                                           Text(std::to_string(count)).font(Caption2).equalDigits().opacity(0.8)})
                           .color(isChosen ? QvlColor::onAccent : QvlColor::ink)
                           .fillWidth()
                           .padding(Vertical, 4)
                           .background(isChosen ? QvlColor::accent : Clear, QvlShape::chip);
    return Button(label, [&page, answer] { page.rsvp(answer); })
        .buttonLook(PlainButton)
        .label(title + ", " + std::to_string(count))
        .selected(isChosen);
  };
  return HStack({.gap = 2}, {segment("Going", model::Rsvp::yes, meeting.rsvps.yes),
                             segment("Maybe", model::Rsvp::maybe, meeting.rsvps.maybe),
                             segment("Can't", model::Rsvp::no, meeting.rsvps.no)})
      .padding(2)
      .with(qvlFill(QvlColor::well, rounded(QvlRadius::m)))
      .role(Role::group)
      .label("Your answer");
}

static View meetingFacts(ClubPageModel& page, const ClubMeetingView& meeting) {
  const auto line = [](const View& text, const char* symbol) {
    return HStack({.align = Baseline}, {Icon(symbol).frame(20).silent(), text.fixed(false, true)});
  };
  // Makes a present but empty text count as missing, so that no symbol stands beside a blank line.
  // A missing text is unequal to "" and passes through as it is.
  const auto filled = [](const std::optional<std::string>& text) { return text == "" ? std::nullopt : text; };
  const MeetingTimeLabels times = meetingTimeLabels(meeting, qvlDeviceZone);
  // Runs only for an address that webLink() lets through. The action keeps its own copy of the
  // address, because it is pressed long after this function has returned.
  const auto video = [&](const std::string& address) {
    return ClubTextButton(line("Join video call", "video"),
                          [&page, address] { page.clubs.library.surroundings.desktop.openAddress(address); })
        .font(Subheadline, Weight::medium)
        .tooltip(linkDestination(address));
  };
  // The local time is indented by 28 to clear the symbol column, which is 20 wide.
  return VStack({.gap = 4, .align = Leading},
                {line(times.start, "calendar").font(Subheadline, Weight::semibold).color(QvlColor::ink),
                 If(times.local, [](const std::string& text) { return Text(text).font(Caption).padding(Leading, 28); }),
                 If(filled(meeting.location),
                    [&](const std::string& place) { return line(place, "mappin.and.ellipse").font(Subheadline); }),
                 If(webLink(meeting.video_url.value_or("")), video),
                 If(filled(meeting.note),
                    [](const auto& note) { return Text(note).font(Footnote).fixed(false, true).padding(Top, 4); })})
      .color(QvlColor::inkSecondary)
      .combine()
      .tag("meeting-facts");
}

namespace {
// isMeetingOver() depends on the minute clock. Reading it in this view keeps the rest of the card
// out of that evaluation, and two titles with the same page pointer compare equal.
struct NextMeetingTitle {  // small, since it is evaluated each minute
  ClubPageModel* page;
  bool operator==(const NextMeetingTitle&) const = default;
  View body() const {
    const bool isOver = page->isMeetingOver();
    return PageSectionTitle("Next meeting").onChange(isOver, [page = page, isOver] {
      // Once the end has passed, the page is read again so that another meeting can take this
      // one's place. The change back to false, when that one arrives, does nothing.
      if (isOver) page->load(false);
    });
  }
};
}  // namespace

static View ClubMeetingCard(ClubPageModel& page, const ClubMeetingView& meeting) {
  // The action holds a copy of the meeting, so the dialog opens with the values shown when the
  // card was built.
  const View edit = If(meeting.can_edit, [&] {
    return ClubTextButton("Edit", [&page, meeting] { openClubMeeting(page.clubs, page.clubID, meeting); })
        .font(Subheadline, Weight::medium)
        .padding(Bottom, 8);
  });
  // A cancelled meeting shows the chip even if can_rsvp is still set. One that is neither
  // cancelled nor open for answers shows nothing here.
  const View answer = meeting.cancelled ? ClubChip("Cancelled", "xmark")
                                        : If(meeting.can_rsvp, [&] { return ClubRsvpPicker(page, meeting); });
  const View calendar = ClubTextButton(Label("Add to Calendar", "calendar.badge.plus"),
                                       [&page, id = meeting.id] { page.exportCalendar(id); });
  return card(12, {View(NextMeetingTitle{&page}).overlay(edit, Trailing), meetingFacts(page, meeting), answer,
                   HStack({Text(model::rsvp_text(meeting.rsvps)).font(Caption).color(QvlColor::inkSecondary), Spacer(),
                           calendar.font(Caption, Weight::medium)})});
}

// --- What comes next

static View ClubPollCard(ClubPageModel& page, const model::ClubPoll& poll) {
  // The title names a single book even in a tie, hence "and others". Without a leading title the
  // line is left out.
  const View leader = If(model::leader_title(poll), [&](const std::string& title) {
    return Text(poll.tied ? "Tied: " + title + " and others" : "Leading: " + title).font(Subheadline).lines(3);
  });
  // The whole card is the button's label, so "Vote" is only text in the accent colour and needs no
  // action of its own.
  const View label = card(
      8, {Label("Choosing the next book", "checklist").font(Subheadline, Weight::semibold).color(QvlColor::ink), leader,
          Text(counted(poll.nominations.size(), "book") + " · " + std::to_string(poll.voters) + " voted").font(Caption),
          Text(poll.my_votes.empty() ? "Vote" : "Change Your Votes")
              .font(Subheadline, Weight::semibold)
              .color(QvlColor::accent)});
  return Button(label.color(QvlColor::inkSecondary), [&page] { openClubPoll(page.clubs, page.clubID); })
      .buttonLook(PlainButton);
}

static View ClubUpcoming(Navigation& navigation, const std::vector<model::ClubPickSummary>& picks) {
  // Shows the first author only, or none if the list is empty. Rows are identified by the pick and
  // not by the work, so a book chosen twice still makes two distinct rows.
  const auto row = [&](const model::ClubPickSummary& pick) {
    const View cover = BookCover{.work = pick.work.id,
                                 .title = pick.work.title,
                                 .author = pick.authors.empty() ? std::nullopt : std::optional(pick.authors.front()),
                                 .width = 36,
                                 .showsTitle = false};
    const View texts = VStack({.gap = 2, .align = Leading},
                              {Text(pick.work.title).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(2),
                               Text(clubDayText(pick.starts_on)).font(Caption).color(QvlColor::inkSecondary)});
    return Button(HStack({.gap = 12}, {cover.frame(36, 54).silent(), texts.fillWidth(Leading)}),
                  [&navigation, work = pick.work] { navigation.openWork(work.id, work.title); })
        .buttonLook(PlainButton)
        .id(pick.id.text());
  };
  return VStack({.gap = 8, .align = Leading}, {PageSectionTitle("Up next"), ForEach(picks, row)});
}

// The lambdas that use `data` run while the page is being built; what a later press needs is
// copied or reached through `page`. Requests need both a count above 0 and the right to moderate,
// and a poll that is no longer open gets no card.
View ClubCards(ClubPageModel& page, const model::ClubPageData& data) {
  Navigation& navigation = page.clubs.library.navigation;
  const View requests = If(data.pending_requests > 0 && data.permissions.moderate, [&] {
    return ClubTextButton(
               Label(counted(data.pending_requests, "request") + " to join", "person.crop.circle.badge.questionmark"),
               [&navigation, club = page.clubID] { navigation.openClubMembers(club); })
        .font(Subheadline, Weight::medium);
  });
  return Group(
      {If(!data.strip.empty(), [&] { return ClubProgressStrip(page.clubs.social, data.strip); }),
       If(page.nextMeeting(), [&](const ClubMeetingView& meeting) { return ClubMeetingCard(page, meeting); }),
       If(data.poll && data.poll->state == model::PollState::open, [&] { return ClubPollCard(page, *data.poll); }),
       If(!data.upcoming.empty(), [&] { return ClubUpcoming(navigation, data.upcoming); }), requests});
}

}  // namespace app
