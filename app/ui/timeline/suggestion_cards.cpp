/*
 * Builds the timeline's suggestion cards: a club, a row of books, or one book rated by people whom
 * the reader follows. SuggestionCardView::body makes one dismiss action, hands it to the builder
 * for the card's kind and frames what comes back. A builder may give an empty view, and then the
 * whole card is left out. The book builders begin with SuggestionWhy, which gives the reason for
 * the suggestion and carries the cross.
 */
#include "app/ui/design/looks.h"
#include "app/ui/social/avatar_stack.h"
#include "app/ui/timeline/club_cards.h"
#include "app/ui/timeline/discover_model.h"

namespace app {

// The cross is built only when dismiss holds a function; without one the row ends in its spacer.
// The cross's label repeats the text, so that with several cards on screen a screen reader can
// tell which suggestion it belongs to.
View SuggestionWhy(const char* symbol, Color tone, const std::string& text, Action dismiss) {
  const View tile = Icon(symbol)
                        .font(qvlFixed({.size = 14}))
                        .color(tone)
                        .frame(32, 32)
                        .background(QvlColor::well, rounded(10))
                        .silent();
  const View cross = If(dismiss, [&] {
    return Button(Icon("xmark").color(QvlColor::inkSecondary).frame(28, 28), dismiss)
        .buttonLook(PlainButton)
        .label("Not interested: " + text);
  });
  return HStack({.gap = 12},
                {tile, Text(text).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true), Spacer(), cross});
}

View SuggestedPeople(const model::FeedSuggestionCard& card) {
  return If(card.people_line, [&] { return HStack({AvatarStack(card.people), CardCaption(card.people_line)}); });
}

// A work without authors gives nothing, and the callers' If then drops the line. Of several
// authors only the first is named.
static std::optional<std::string> firstAuthor(const model::WorkSummary& work) {
  return work.authors.empty() ? std::nullopt : std::optional(work.authors.front());
}

// --- Books

static View wantBadge(TimelineModel& model, const model::WorkSummary& work) {
  if (!model.canWantToRead(work.id)) return {};
  const bool wanted = model.isWanted(work.id);
  // The action copies the id but refers to the model: the work belongs to a list local to
  // BooksSuggestionView, which is gone by the time of a tap. Once the book is wanted the button is
  // disabled, so the badge can add a book but not take it back.
  return Button(Icon(wanted ? "checkmark" : "plus")
                    .font(qvlFixed({.size = 13}))
                    .color(wanted ? QvlColor::surface : QvlColor::ink)
                    .frame(28, 28)
                    .background(wanted ? CardTone::green : QvlColor::surface, circle())
                    .shadow({.color = Black.opacity(0.25), .radius = 3, .y = 1}),
                [&model, id = work.id] { model.wantToRead(id); })
      .buttonLook(LegibleButton)
      .disabled(wanted)
      .label(wanted ? work.title + " is on Want to read" : "Want to read " + work.title)
      .padding(4);
}

static View bookTile(TimelineModel& model, const model::WorkSummary& work, double width) {
  const View title = Text(work.title).font(Caption, Weight::semibold).color(QvlColor::ink).textAlign(Leading).lines(3);
  return VStack({.gap = 4, .align = Leading},
                {View(CardCover{&model, work.id, work.title, width, firstAuthor(work)})
                     .overlay(wantBadge(model, work), BottomTrailing),
                 Button(title.fixed(false, true), openingWork(model, work.id, work.title))
                     .buttonLook(PlainButton)
                     .label("Open " + work.title)
                     .padding(Top, 2),
                 If(firstAuthor(work),
                    [](const std::string& name) {
                      return Text(name).font(Caption2).color(QvlColor::inkSecondary).lines(1);
                    })})
      .frame(width, Ideal, TopLeading)
      .id(work.id.text());
}

static View BooksSuggestionView(TimelineModel& model, const model::FeedSuggestionCard& card, const Action& dismiss) {
  std::vector<model::WorkSummary> works = card.works;  // the service doesn't know of books without a match
  // Done on each build, so a book leaves the row after it has come into the library. Of three
  // works with two in the library one tile is left; with all three there, the empty view takes the
  // card away.
  std::erase_if(works, [&](const model::WorkSummary& work) { return model.discover.isInLibrary(work.id); });
  if (works.empty()) return {};
  const auto chip = [](const std::string& trait) {
    return CardCaption(trait).padding(Horizontal, 10).padding(Vertical, 4).background(QvlColor::well, capsule());
  };
  const auto tiles = [&](double width) {
    return ForEach(works, [&](const model::WorkSummary& work) { return bookTile(model, work, width); });
  };
  // Three books need 3 × 118 + 2 × 10 = 374 across in the first row and 236 in the second; with
  // less room the tiles wrap. Only the wrapping form scales with letterGrowth(), as it can start a
  // new line where a row would run out of room.
  constexpr Stack row{.gap = 10, .align = Top};
  return VStack({.gap = 16, .align = Leading},
                {SuggestionWhy("sparkles", CardTone::gold, card.explanation, dismiss),
                 If(!card.traits.empty(), [&] { return Flow(8, {ForEach(card.traits, chip)}); }),
                 FirstThatFits(Axis::horizontal, {HStack(row, {tiles(118)}), HStack(row, {tiles(72)}),
                                                  Flow(row.gap, {tiles(72 * letterGrowth())})})});
}

// --- A book that several of those whom the reader follows have rated

static View CircleSuggestionView(TimelineModel& model, const model::FeedSuggestionCard& card, const Action& dismiss) {
  // Runs only when card.work is there; otherwise the card is its explanation line alone.
  const auto book = [&](const model::WorkSummary& work) {
    const Action open = openingWork(model, work.id, work.title);
    const View texts =
        VStack({.align = Leading},
               {CardTitle(work.title, open),
                If(firstAuthor(work),
                   [](const std::string& name) { return Text(name).font(Subheadline).color(QvlColor::inkSecondary); }),
                If(card.mean_half_stars,
                   [](std::uint8_t half) {
                     return HStack({CardStars(half, 12), CardCaption("their average", QvlColor::inkSecondary)});
                   }),
                If(card.people_line, [&] { return SuggestedPeople(card).padding(Top, 4); })});
    return Group({HStack({.gap = 16, .align = Top},
                         {texts, Spacer(), CardCover{&model, work.id, work.title, 76, firstAuthor(work)}}),
                  Flow(8, {WantToReadButton{&model, work.id, true},
                           Button("See their reviews", open).with(qvlPill({.size = Pill::card}))})});
  };
  return VStack({.gap = 16, .align = Leading},
                {SuggestionWhy("person.2", QvlColor::accent, card.explanation, dismiss), If(card.work, book)});
}

View SuggestionCardView::body() const {
  using Kind = model::FeedSuggestionKind;
  const Action notNow = [this] { model->dismiss(card); };
  // Any kind other than club or books falls through to the circle card, so a new kind needs a
  // branch of its own here.
  const View content = card.kind == Kind::club    ? ClubSuggestionView(*model, card, notNow)
                       : card.kind == Kind::books ? BooksSuggestionView(*model, card, notNow)
                                                  : CircleSuggestionView(*model, card, notNow);
  // Must come before the chrome, or books that are all in the library would leave an empty dashed
  // frame.
  if (!content) return {};
  return content.with(cardChrome({.dashed = true}))
      .role(Role::group)
      .label("Suggestion: " + card.explanation)
      .action("Not Now", notNow);
}

}  // namespace app
