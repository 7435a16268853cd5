/*
 * Puts a feed item into words and draws its compact card. A visitor over the item's kind yields
 * one Wording, and the head-line verb, the share text, the joined label and the club tile draw on
 * it, so a change to one entry shows in several places. NoteCard stacks the optional parts; a part
 * made for one kind asks for it with get_if, and a null pointer leaves that part out.
 */
#include "app/ui/clubs/times.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/share.h"
#include "app/ui/social/quote_block.h"
#include "app/ui/timeline/club_cards.h"
#include "core/base/words.h"
#include "core/model/social/markdown.h"
#include "core/model/social/texts.h"
#include "core/model/timeline/texts.h"

namespace app {

// --- What it says

namespace {
// The initializer of `phrase` reads `verb`, so `verb` has to stay declared before it. An entry
// that gives one string, such as {"rated"}, thereby gets the same words in the head line and in a
// sentence.
struct Wording {
  std::string verb;           // after the name in the head line
  std::string phrase = verb;  // after the name in a sentence
  std::string link{};         // between that and a title
  std::string news{};         // of a club
};

// std::visit needs a match for each alternative, so a newly added kind does not compile until it
// has its words here.
struct Word {
  Wording operator()(const model::RatedItem&) const { return {"rated"}; }
  Wording operator()(const model::ReviewedItem&) const { return {"reviewed"}; }
  Wording operator()(const model::ShelvedItem& to) const { return {std::string(model::shelf_verb(to.shelf, false))}; }
  // A link brings its own leading space and sentence() adds the one after it: "shared a quote" + "
  // from" + " " + title.
  Wording operator()(const model::QuotedItem&) const { return {.verb = "shared a quote", .link = " from"}; }
  Wording operator()(const model::ClubPickItem&) const { return {"set the next book", "chose for their book club"}; }
  Wording operator()(const model::ClubMeetingItem& meeting) const {
    return {"scheduled a meeting", "is meeting their book club", " about",
            "meets " + meetingTimeLabel(meeting.starts_at)};
  }
  Wording operator()(const model::ClubPostsItem& posts) const {
    return {"posted in a book club", "is talking with their book club", " about", model::club_posts_text(posts)};
  }
  Wording operator()(const model::ClubDeadlineItem& due) const {
    return {"reminder", "is reading with their book club", "", model::club_deadline_text(due)};
  }
  Wording operator()(const model::ClubMeetingSoonItem& meeting) const {
    return {"reminder", "is meeting their book club", " about", "Meets " + meetingTimeLabel(meeting.starts_at)};
  }
  Wording operator()(const model::ClubPollItem& poll) const {
    return {"opened a poll", "is choosing a book with their book club", " after", model::club_poll_text(poll)};
  }
  Wording operator()(const model::UnknownItem&) const { return {.verb = "posted", .link = " about"}; }
};
}  // namespace

static Wording wording(const model::FeedItem& item) {
  Wording words = std::visit(Word(), static_cast<const model::FeedItemKind::variant&>(item.kind));
  // The title of the picked book is on the item, out of the visitor's reach, so this news is added
  // after the visit. A pick without a work leaves it empty.
  if (item.work && holds_alternative<model::ClubPickItem>(item.kind)) words.news = "is reading " + item.work->title;
  return words;
}

// "Ann shared a quote from Emma"; without a book "Ann shared a quote".
static std::string sentence(const model::FeedItem& item, const char* opening, const char* closing) {
  const Wording words = wording(item);
  const std::string title = model::work_title(item);
  // An empty title takes the link and both quotation marks away with it, so no sentence ends in
  // "from".
  return model::actor_label(item.actor) + ' ' + words.phrase +
         (title.empty() ? "" : words.link + ' ' + opening + title + closing);
}

// Null both for an item that is no reminder and for a reminder whose club is not known, so
// noteLabel words the second as an ordinary sentence.
const model::ClubRef* reminderClub(const model::FeedItem& item) {
  const bool reminds =
      holds_alternative<model::ClubDeadlineItem>(item.kind) || holds_alternative<model::ClubMeetingSoonItem>(item.kind);
  return reminds ? model::club_of(item) : nullptr;
}

std::string noteVerb(const model::FeedItem& item, bool isMine) {
  const auto* const shelved = std::get_if<model::ShelvedItem>(&item.kind);
  return shelved ? std::string(model::shelf_verb(shelved->shelf, isMine)) : wording(item).verb;
}

std::string shareText(const model::FeedItem& item) { return sentence(item, "“", "”") + " on Quarrendel"; }

// Collects the parts that apply and joins them into one label. A part may be pushed empty, such as
// a missing excerpt or no news, because the empty ones are erased just before joining.
std::string noteLabel(const model::FeedItem& item) {
  const model::ClubRef* const reminder = reminderClub(item);
  std::vector<std::string> parts{reminder ? "Reminder from " + reminder->name : sentence(item, "", "")};
  if (const auto half = ratingOf(item)) parts.push_back(model::stars_label(*half));
  if (const auto* review = std::get_if<model::ReviewedItem>(&item.kind))
    parts.push_back(review->spoiler ? "Contains spoilers" : model::hide_spoilers(review->excerpt.value_or("")));
  // Asks whether a percentage is there, not whether it is above zero, so a book at 0 still says "0
  // percent through".
  if (const auto* shelved = std::get_if<model::ShelvedItem>(&item.kind); shelved && shelved->progress_percent)
    parts.push_back(std::to_string(*shelved->progress_percent) + " percent through");
  if (const auto* quote = std::get_if<model::QuotedItem>(&item.kind))
    parts.insert(parts.end(),
                 {quote->spoiler ? "Quote hidden, contains spoilers" : quote->text.value_or(""), quote->attribution});
  if (const model::ClubRef* club = model::club_of(item); club && !reminder) parts.push_back(club->name);
  parts.push_back(wording(item).news);
  std::erase(parts, "");
  return core::joined(parts);
}

// --- What it shows

static View clubTile(const View& mark, const std::string& first, int firstLines, const std::string& second,
                     Action open) {
  // The two texts share three lines: with `firstLines` 1 the second gets 2, with 2 it gets 1.
  const View texts =
      VStack({.gap = 1, .align = Leading},
             {Text(first).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(firstLines).fixed(false, true),
              If(!second.empty(), [&] { return CardCaption(second).lines(3 - firstLines); })});
  const View chevron =
      If(open, [] { return Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent(); });
  const View tile = HStack({mark.silent(), texts.textAlign(Leading), Spacer(), chevron})
                        .padding(8)
                        .with(qvlFill(QvlColor::well.opacity(0.6), QvlShape::tile));
  // `open` may be empty: then the tile is no button and has neither chevron nor hint. It is moved
  // from here, so the test for the chevron has to come earlier.
  return open ? Button(tile, std::move(open)).buttonLook(PlainButton).hint("Opens the club") : tile.combine();
}

// Ordinary news leads with the club's name and puts the news below it. A reminder turns this
// round: the news comes first, on up to two lines, then the book's title, and the tile does not
// name the club.
static View clubLine(TimelineModel& model, const model::FeedItem& item, const model::ClubRef& club) {
  const auto* const posts = std::get_if<model::ClubPostsItem>(&item.kind);
  const Action open = openingClub(model, club.id, club.name, posts ? posts->thread_id : std::nullopt);
  if (!reminderClub(item)) return clubTile(open ? emblemOf(club, 28) : View(), club.name, 1, wording(item).news, open);
  const bool isDue = holds_alternative<model::ClubDeadlineItem>(item.kind);
  return clubTile(Icon(isDue ? "calendar.badge.clock" : "calendar").color(QvlColor::accent).frame(28),
                  wording(item).news, 2, model::work_title(item), open);
}

static View StatusChip(const std::string& title, const char* symbol) {
  return Label(title, symbol)
      .font(Caption, Weight::medium)
      .color(QvlColor::inkSecondary)
      .padding(Horizontal, 8)
      .padding(Vertical, 3)
      .with(qvlFill(QvlColor::well, QvlShape::capsule));
}

// The three shelves tested first return a chip whatever the progress is. After them a known
// percentage of 0 still draws a progress line, while an unknown one gives "Started reading".
static View shelfDetail(const model::FeedItem& item, const model::ShelvedItem& shelved) {
  if (shelved.shelf == model::Shelf::want_to_read) return StatusChip("Want to read", "bookmark");
  if (shelved.shelf == model::Shelf::abandoned) return StatusChip("Did not finish", "xmark.circle");
  if (shelved.shelf == model::Shelf::read)
    return StatusChip(model::finished_label(item).value_or("Finished"), "checkmark");
  if (!shelved.progress_percent) return StatusChip("Started reading", "book");
  return View(ProgressLine{*shelved.progress_percent}).limit({.max_w = 220});
}

View NoteShareButton(TimelineModel& model, const model::FeedItem& item) {
  const View symbol = Icon("square.and.arrow.up").color(QvlColor::inkSecondary).label("Share");
  if (const auto object = feedShareObject(item))
    return View(RichShareButton{shareCard(model::share_card(*object)), {.title = model::work_title(item)}, symbol})
        .buttonLook(PlainButton);
  const std::string address = model.shareURL(item);
  // Offers the bare address, and a sentence with the address on the line below. The callback holds
  // its own copy of the list, so it needs neither item nor model when it runs.
  const std::vector<Drag> things{{.text = address}, {.text = shareText(item) + '\n' + address}};
  return ShareButton(symbol, [things] { return things; }).buttonLook(PlainButton).fixed();
}

View NoteCard(const EntryParts& card, const model::FeedItem& item) {
  TimelineModel& model = card.model;
  const model::TimelineActions actions = model::timeline_actions(item);
  const auto review = [&](const model::ReviewedItem& posted) { return ReviewExcerpt(model, item.id, posted); };
  const auto quote = [](const model::QuotedItem& posted) {
    return QuoteBlock{posted.spoiler, posted.text, posted.location_label, posted.attribution};
  };
  // Without `card.like` the whole bar goes, sharing and comments with it.
  const auto bar = [&] {
    return CardBar({card.like, If(actions.can_comment, [&] { return CardComments{&model, item.id}; }), Spacer(),
                    NoteShareButton(model, item)});
  };
  return VStack(
      {.gap = 12, .align = Leading},
      {card.who, If(model::club_of(item), [&](const model::ClubRef& club) { return clubLine(model, item, club); }),
       CardStars(ratingOf(item), 14), If(std::get_if<model::ReviewedItem>(&item.kind), review),
       If(std::get_if<model::ShelvedItem>(&item.kind), [&](const auto& shelved) { return shelfDetail(item, shelved); }),
       If(std::get_if<model::QuotedItem>(&item.kind), quote), If(card.like, bar)});
}

}  // namespace app
