/*
 * Lets the reader join a suggested club, start a buddy read from an entry, or open a club, all
 * from a card. CardClubs is fetched from the library wherever it is needed and records which
 * requests are under way and which joins have succeeded. The buttons read these records to disable
 * or replace themselves. A request passes through begin, then the write to the client, then end in
 * the callback; only after a success is ClubsModel told that the club has changed.
 */
#include "app/ui/timeline/club_cards.h"

#include <algorithm>

#include "app/ui/clubs/model.h"
#include "app/ui/clubs/times.h"
#include "app/ui/design/emblem.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"
#include "core/model/timeline/texts.h"

namespace app {
namespace {

// The clubs that the reader joins or starts from a card.
class CardClubs final : public AccountModel {
 public:
  explicit CardClubs(LibraryModel& library) : clubs_(library.get<ClubsModel>()) {}

  Prop<std::set<core::Id>> busy{};                  // clubs being joined, entries whose buddy read is being started
  // True while the club still has to approve, false once the reader is a member. A club without an
  // entry hasn't been joined from a card, so it keeps its join button.
  Prop<std::map<core::Id, bool>> awaitsApproval{};  // of the clubs that were joined

  // A second tap does nothing while the first is unanswered. After a failure awaitsApproval is
  // left alone, so the card offers to join again.
  void join(const core::Id& club) {
    if (!begin(club)) return;
    clubs_.write(clubs_.client.joinClub(club), [this, club](const core::Result<model::ClubJoinResult>& outcome) {
      if (!end(club, outcome)) return;
      // Every result other than joined counts as waiting for approval.
      awaitsApproval.edit([&](auto& all) { all[club] = outcome->result != model::JoinResult::joined; });
      clubs_.social.inform(model::join_message(*outcome));
      clubs_.changed(club);
    });
  }

  void startBuddyRead(const model::TimelineEntry& entry) {
    if (!begin(entry.id)) return;
    // The first press stores a random id. If the request fails, the callback returns before the
    // erase below, so the next press finds that id and sends it again; try_emplace leaves an
    // existing one as it is.
    const core::Id attempt = attempts_.try_emplace(entry.id, core::Id::random()).first->second;
    clubs_.write(
        clubs_.client.startBuddyRead(entry.work_id, entry.work_title, entry.actor.handle, clubs_.today(), attempt),
        [this, id = entry.id](const core::Result<model::BuddyReadOutcome>& outcome) {
          if (!end(id, outcome)) return;
          // Answered, so a later buddy read from this entry gets a new id.
          attempts_.erase(id);
          // A problem is reported but doesn't end the matter: the outcome names a club even then,
          // and it is opened.
          if (outcome->problem) clubs_.social.inform(*outcome->problem);
          clubs_.changed(outcome->club_id);
          clubs_.library.navigation.openClub(outcome->club_id);
        });
  }

 private:
  // Whoever gets true has to call end with the same id once the answer is there, or the button for
  // it stays disabled.
  bool begin(const core::Id& id) {
    if (busy.peek().contains(id)) return false;
    busy.edit([&](auto& all) { all.insert(id); });
    return true;
  }
  // Clears the id before it looks at the outcome, so a failure frees the button too. Callers may
  // read the value only if this returns true.
  template <class T>
  bool end(const core::Id& id, const core::Result<T>& outcome) {
    busy.edit([&](auto& all) { all.erase(id); });
    if (!outcome) clubs_.social.handle(outcome.error());
    return bool(outcome);
  }

  ClubsModel& clubs_;
  std::map<core::Id, core::Id> attempts_;  // of entries, at buddy reads that were not answered: the next is the same
};

}  // namespace

Action openingClub(TimelineModel& model, const core::Id& club, const std::string& name,
                   const std::optional<core::Id>& thread) {
  if (!model.library.clients.clubs) return {};
  // Club, name and thread are copied, since the action runs after the card has been evaluated; the
  // navigation is held by reference.
  return [&navigation = model.library.navigation, club, name, thread] {
    thread ? navigation.openClubThread(club, *thread, "") : navigation.openClub(club, name);
  };
}

// --- Reading together

View BuddyReadButton(TimelineModel& model, const model::TimelineEntry& entry, Action ask) {
  // The entry must have a buddy_read, whose text is the title here. Pressing only runs ask; the
  // request itself starts from the button of buddyReadQuestion. It is disabled by the entry's id,
  // the same key that startBuddyRead marks as busy.
  return CardBarButton(*entry.buddy_read, "person.2", std::move(ask))
      .disabled(model.library.get<CardClubs>().busy->contains(entry.id));
}

Alert buddyReadQuestion(TimelineModel& model, const model::TimelineEntry& entry) {
  // The button keeps a copy of the whole entry, because the reader may answer after the card has
  // been evaluated again.
  return {
      .title = "Start a buddy read?",
      .message = "A private club for “" + entry.work_title + "”, with " + model::actor_label(entry.actor) + " invited.",
      .buttons = {{"Start Buddy Read",
                   [&library = model.library, entry] { library.get<CardClubs>().startBuddyRead(entry); },
                   ButtonRole::standard}}};
}

// --- A suggested club

static View sectionBar(const model::FeedSuggestionCard& card) {
  // A missing number counts as 0, and fewer than two sections make no bar. At most 12 parts are
  // drawn, however long the book is.
  const std::uint32_t count = std::min(card.sections.value_or(0), 12u);
  if (count < 2) return {};
  Views parts;
  // The first sections_due parts are violet: with 5 sections and 2 due, parts 0 and 1. With 20
  // sections and 15 due, all 12 that are drawn are violet.
  for (std::uint32_t i = 0; i < count; ++i)
    parts.push_back(Filled(capsule(), i < card.sections_due.value_or(0) ? CardTone::violet : QvlColor::rule)
                        .limit({.min_w = 8, .ideal_w = 18, .max_w = 18})
                        .frame(Ideal, 4));
  return HStack({.gap = 4}, parts).padding(Vertical, 2);
}

static View bookBox(TimelineModel& model, const model::FeedSuggestionCard& card, const model::WorkSummary& work) {
  const View meeting = If(card.next_meeting_at, [](const std::string& time) {
    return Group({CardCaption("Next meeting", QvlColor::inkSecondary).padding(Top, 4),
                  Text(meetingTimeLabel(time, qvlDeviceZone)).font(Caption, Weight::medium).color(QvlColor::ink)});
  });
  return HStack({.gap = 12, .align = Top},
                {CardCover{&model, work.id, work.title, 44},
                 VStack({.gap = 4, .align = Leading},
                        {Text(work.title).font(Subheadline, Weight::semibold).color(QvlColor::ink).fixed(false, true),
                         sectionBar(card), CardCaption(card.parts_line), meeting})})
      .padding(12)
      .fillWidth(Leading)
      .background(QvlColor::well, QvlShape::tile);
}

// The card must have a club, which holds here because it is called only from within If(card.club,
// about).
static View joinButtons(TimelineModel& model, const model::FeedSuggestionCard& card, const Action& dismiss) {
  CardClubs& clubs = model.library.get<CardClubs>();
  const core::Id& club = card.club->id;
  const auto joined = clubs.awaitsApproval->find(club);
  // After a join one button takes the place of both, so the suggestion can no longer be dismissed
  // from here. It opens the club in either case; only its title tells whether approval is pending.
  if (joined != clubs.awaitsApproval->end())
    return Button(joined->second ? "Asked to join" : "Open the club →", openingClub(model, club, card.club->name))
        .with(qvlPill({.size = Pill::card}));
  return HStack({.gap = 12}, {Button("Not now", dismiss).with(qvlPill({.size = Pill::card, .fills = true})),
                              Button(card.join_title.value_or("Join club"), [&clubs, club] { clubs.join(club); })
                                  .with(qvlPill({Pill::card, true, CardTone::violet, QvlColor::surface, true}))
                                  .disabled(clubs.busy->contains(club))});
}

View ClubSuggestionView(TimelineModel& model, const model::FeedSuggestionCard& card, const Action& dismiss) {
  // Has to come first: joinButtons fetches CardClubs, whose requests go through the clubs client.
  if (!model.library.clients.clubs) return {};
  const auto about = [&](const model::Club& club) {
    const View members = If(card.members_line, [](const std::string& line) {
      return Text(line).font(Subheadline).color(QvlColor::inkSecondary).lines(2);
    });
    return Group({HStack({.gap = 16, .align = Top},
                         {VStack({.gap = 4, .align = Leading},
                                 {CardTitle(club.name, openingClub(model, club.id, club.name)), members}),
                          Spacer(), emblemOf(club, 52)}),
                  If(card.work, [&](const model::WorkSummary& work) { return bookBox(model, card, work); }),
                  VStack({.gap = 12, .align = Leading}, {SuggestedPeople(card), joinButtons(model, card, dismiss)})});
  };
  // Without a club in the card only the explanation is left.
  return VStack({.gap = 16, .align = Leading},
                {SuggestionWhy("person.2", CardTone::violet, card.explanation), If(card.club, about)});
}

}  // namespace app
