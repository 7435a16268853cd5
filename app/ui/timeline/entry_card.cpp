/*
 * Draws one timeline card and gives its commands both to a menu and to screen readers. waysOn()
 * and waysOut() build the commands for both, so a change there reaches the two together.
 * TimelineEntryCard::body() chooses the content by the entry's kind, adds frame, hover and menu,
 * wraps that in EntryAccessibility and puts the confirming alerts outermost. Rows are looked up in
 * the model by id, and what depends on a row is left out when it has gone.
 */
#include "app/ui/design/emblem.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/ages.h"
#include "app/ui/timeline/club_cards.h"

namespace app {
namespace {

using Kind = model::TimelineCardKind;

// The one post of a note or a plain card. Null for other kinds, and when it has gone.
const model::FeedItem* notedItem(const TimelineModel& model, const model::TimelineEntry& entry) {
  const bool isNote = entry.kind == Kind::note || entry.kind == Kind::plain;
  const model::TimelineRow* const row = isNote ? model.row(entry.main_id) : nullptr;
  return row ? &row->item : nullptr;
}

const model::ClubRef* remindingClub(const TimelineModel& model, const model::TimelineEntry& entry) {
  const model::FeedItem* const item = notedItem(model, entry);
  return item ? reminderClub(*item) : nullptr;
}

// The post of a note or plain card comes first if it can be liked. Otherwise it is the row named
// by the entry, and only while the model still has that row. Without either, the card has no like
// button and no spoken like action.
std::optional<core::Id> likeRow(const TimelineModel& model, const model::TimelineEntry& entry) {
  const model::FeedItem* const item = notedItem(model, entry);
  if (item && model::timeline_actions(*item).can_like) return item->id;
  return entry.like_row_id && model.row(*entry.like_row_id) ? entry.like_row_id : std::nullopt;
}

std::string postedAt(const TimelineModel& model, const model::TimelineEntry& entry) {
  const model::TimelineRow* const row = model.row(entry.id);
  return row ? row->item.created_at : "";
}

// --- What can be done with a card: items of its menu, and named actions for screen readers

struct Command {
  std::string title;  // a named action has it without the dots
  const char* symbol;
  Action run;
  ButtonRole role = ButtonRole::normal;
};
using Commands = std::vector<Command>;

// A club's reminder leads to the club in place of the actor's profile. When openingClub() gives no
// action, neither of the two is offered.
Commands waysOn(TimelineModel& model, const model::TimelineEntry& entry) {
  Commands all;
  if (entry.work_id) all.push_back({"Open Book", "book", openingWork(model, entry.work_id, entry.work_title)});
  if (const model::ClubRef* club = remindingClub(model, entry)) {
    if (const Action open = openingClub(model, club->id, club->name)) all.push_back({"Open Club", "person.3", open});
  } else {
    all.push_back(
        {"View Profile", "person.crop.circle", [&model, who = entry.actor.handle] { model.openProfile(who); }});
  }
  // The address is worked out now, so copying it later does not need the row to be there still.
  if (const model::TimelineRow* row = model.row(entry.main_id))
    all.push_back({"Copy Link", "link", [&model, address = model.shareURL(row->item)] {
                     model.library.surroundings.desktop.copy(address);
                   }});
  return all;
}

// Hiding must stay the first command, because EntryAccessibility renames the front one. The list
// is never empty for the same reason.
Commands waysOut(TimelineModel& model, const model::TimelineEntry& entry, const Action& askBlock) {
  constexpr ButtonRole grave = ButtonRole::destructive;
  Commands all{{entry.item_ids.size() < 2 ? "Hide This Post" : "Hide These Posts", "eye.slash",
                [&model, entry] { model.hide(entry); }}};
  if (entry.is_mine && entry.kind == Kind::quote)
    all.push_back({"Delete Quote", "trash", [&model, item = entry.main_id] { model.deleteQuote(item); }, grave});
  // The reader's own entries and club reminders end here, without mute, block or report.
  if (entry.is_mine || remindingClub(model, entry)) return all;
  const std::string& who = entry.actor.handle;
  all.push_back({"Mute @" + who, "speaker.slash", [&model, who] { model.mute(who); }});
  all.push_back({"Block @" + who + "…", "hand.raised", askBlock, grave});
  if (entry.note_row_id) all.push_back({"Report Note…", "flag", [&model, entry] { model.report(entry); }, grave});
  // Keeps the id and not the row, which may have gone by the time the command is run; then nothing
  // is reported.
  const auto report = [&model, item = entry.main_id] {
    if (const model::TimelineRow* row = model.row(item)) model.report(*row);
  };
  // An entry with a note row keeps this second report only as a review or a quote. So a review
  // with a note offers both "Report Note…" and "Report…", and a progress entry with a note only
  // the first.
  if (model.row(entry.main_id) && (!entry.note_row_id || entry.kind == Kind::review || entry.kind == Kind::quote))
    all.push_back({"Report…", "flag", report, grave});
  return all;
}

// The callback holds its own copy of the handle, since the reference need not last until the
// button is pressed.
Alert blockQuestion(TimelineModel& model, const std::string& who) {
  return {.title = "Block @" + who + "?",
          .message = "You won't see each other's activity, and any follow between you ends.",
          .buttons = {{"Block", [&model, who] { model.block(who); }, ButtonRole::destructive}}};
}

struct EntryMenu {
  TimelineModel& model;
  model::TimelineEntry entry;
  Action askBlock;

  View body() const {
    const auto item = [](const Command& one) { return Button(Label(one.title, one.symbol), one.run, one.role); };
    return Group({ForEach(waysOn(model, entry), item), Divider(), ForEach(waysOut(model, entry, askBlock), item)});
  }
};

// The card's name and actions. They change with each like and each minute, while what it holds stays as it is. That can
// still be walked through, for the whole of a review and for the buttons that Tab stops at.
struct EntryAccessibility {
  TimelineModel& model;
  model::TimelineEntry entry;
  Action askBuddy, askBlock;
  View content;

  View body() const {
    const model::FeedItem* const note = notedItem(model, entry);
    std::vector<std::string> parts{note ? noteLabel(*note) : entry.accessibility_label,
                                   spokenRelativeTime(postedAt(model, entry), model.library.get<Minute>().now())};
    View card = content.role(Role::group);
    const auto offer = [&card](std::string title, Action run) {
      // The dots are one character of several bytes, so the title is cut from where they begin:
      // "Report Note…" becomes "Report Note".
      if (title.ends_with("…")) title.erase(title.rfind("…"));
      card = card.action(std::move(title), std::move(run));
    };
    // The counts are read from the row that toggleLike() will change, which need not be the
    // entry's main row. With liked_by_me the label adds "liked by you" and the action turns into
    // "Unlike".
    if (const auto item = likeRow(model, entry)) {
      const model::Engagement counts = model.counts(*item);
      parts.push_back(counted(counts.likes, "like") + (counts.liked_by_me ? ", liked by you" : ""));
      offer(counts.liked_by_me ? "Unlike" : "Like", [this, item] { model.toggleLike(*item); });
    }
    const model::TimelineRow* const main = model.row(entry.main_id);
    if (main && model::timeline_actions(main->item).can_comment) {
      parts.push_back(counted(model.counts(entry.main_id).comments, "comment"));
      offer("Comment", [this] { model.openComments(entry.main_id); });
    }
    for (const Command& way : waysOn(model, entry)) offer(way.title, way.run);
    if (entry.offers_want_to_read && model.canWantToRead(entry.work_id) && !model.isWanted(entry.work_id))
      offer("Want to Read", [this] { model.wantToRead(entry.work_id); });
    // The test of main has to stand before openPassage(), which reads the item of that row. Own
    // quotes, quotes without a passage and those already saved get no such action.
    if (entry.kind == Kind::quote && !entry.is_mine && main && !openPassage(main->item).empty() &&
        !model.isSaved(entry))
      offer("Save to My Highlights", [this] { model.saveQuote(entry); });
    // askBuddy is set only when entry.buddy_read has a value, so the title can be read from it
    // here.
    if (askBuddy) offer(*entry.buddy_read, askBuddy);
    Commands out = waysOut(model, entry, askBlock);
    out.front().title = "Hide This Post";  // it is spoken as one, of however many rows it is
    for (const Command& way : out) offer(way.title, way.run);
    // Parts can be empty; they go before joining, so that they leave no gap in the label.
    std::erase(parts, "");
    return card.label(core::joined(parts));
  }
};

// Notes and plain cards leave the switch and are drawn from their post. When it has gone the view
// is empty, and TimelineEntryCard::body() then draws no card at all.
View contentOf(const EntryParts& card) {
  switch (card.entry.kind) {
    case Kind::finished: return FinishedCard(card);
    case Kind::review: return ReviewPostCard(card);
    case Kind::progress: return ProgressCard(card);
    case Kind::quote: return QuoteCard(card);
    case Kind::rated:
    case Kind::book: return CompactCard(card);
    case Kind::group: return GroupCard(card);
    case Kind::note:
    case Kind::plain: break;
  }
  return If(notedItem(card.model, card.entry), [&](const model::FeedItem& item) { return NoteCard(card, item); });
}

}  // namespace

View TimelineEntryCard::body() const {
  const Action askBlock = [asks = confirmBlock.bind()] { asks.set(true); };
  const View menu = EntryMenu{*model, entry, askBlock};
  // Worked out before the card's heading, because a note gets the share button there only when it
  // has no like button.
  const View like = If(likeRow(*model, entry), [this](const core::Id& item) { return CardLike{model, item}; });
  const bool compact = entry.kind == Kind::rated || entry.kind == Kind::book;
  CardWho who{.face = BadgedAvatar(*model, entry.actor, entry.badge, compact ? 26 : 34),
              .name = entry.actor_name,
              .verb = entry.verb,
              .age = Age{&model->library, postedAt(*model, entry)},
              .menu = menu,
              .showsMenu = hovering || focused || qvlPhone,
              .plain = compact};
  if (const model::FeedItem* item = notedItem(*model, entry)) {
    who.verb = noteVerb(*item, entry.is_mine), who.plain = true;
    if (!like) who.trailing = NoteShareButton(*model, *item);
    // A reminder speaks for its club, so the club's name and emblem replace those of the actor. A
    // club that cannot be opened from here keeps the name but has no emblem.
    if (const model::ClubRef* club = reminderClub(*item)) {
      const Action open = openingClub(*model, club->id, club->name);
      who.name = club->name, who.face = open ? emblemOf(*club, 34).onTap(open).silent() : View();
    }
  }
  // An empty Action means there is no buddy read to ask for, or no clubs client. It removes both
  // the button in the content and the spoken action.
  const Action askBuddy =
      entry.buddy_read && model->library.clients.clubs ? [asks = confirmBuddy.bind()] { asks.set(true); } : Action();
  const View content =
      contentOf({entry, *model, who, like, If(askBuddy, [&] { return BuddyReadButton(*model, entry, askBuddy); })});
  if (!content) return {};

  // A finished card fills its frame to the edge; the other kinds stand 18 inside it.
  const Chrome chrome{
      .padding = entry.kind == Kind::finished ? 0.0 : 18.0, .focused = focused, .highlighted = highlighted};
  const View card = content.with(cardChrome(chrome)).onHover(hovering.bind()).contextMenu(menu);
  const View spoken = EntryAccessibility{*model, entry, askBuddy, askBlock, card};
  return (focused ? spoken.live() : spoken)  // J and K go from card to card without the focus
      .alert(confirmBuddy.bind(), [this] { return buddyReadQuestion(*model, entry); })
      .alert(confirmBlock.bind(), [this] { return blockQuestion(*model, entry.actor.handle); });
}

}  // namespace app
