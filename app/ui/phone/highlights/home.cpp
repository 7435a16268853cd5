// All highlights: today's review, their books and the latest, or what a search has found.
#include "app/ui/design/empty.h"
#include "app/ui/design/texts.h"
#include "app/ui/highlights/views.h"
#include "app/ui/phone/highlights/parts.h"
#include "app/ui/phone/rows.h"
#include "core/base/text.h"
#include "view/touch.h"

namespace app {
namespace {

using Order = HighlightsModel::Order;
constexpr double side = QvlSpace::pageCompact;

// Copies the phone's navigator pointer and the route, so the action doesn't hold on to the model
// reference.
Action push(const HighlightsModel& model, route::Single to) {
  return [phone = model.library.navigation.phone, to] { phone->push(to); };
}

View header(const HighlightsModel& model) {
  // A streak of 0 days converts to false and hides the flame; the title then has the line to
  // itself. Flame and number are combined into one spoken phrase, such as "5-day review streak".
  const std::uint32_t days = model.summary->review.streak_days;
  const View streak = If(days, [&] {
    return HStack({.gap = 4}, {Icon("flame.fill"), Text(std::to_string(days))})
        .font(Subheadline, Weight::semibold)
        .color(QvlColor::accent)
        .fixed()
        .combine()
        .label(std::to_string(days) + "-day review streak");
  });
  return HStack({.gap = 0, .align = Baseline},
                {Text("Highlights").serif(Display).color(QvlColor::ink).lines(1).shrink(0.5).heading(), Spacer(12),
                 streak})
      .padding(Top, 12)
      .padding(Horizontal, side);
}

// The card of the daily review: the highlight that comes next with a button to start, or closing
// words once there is no current one. It only shows the state of ReviewModel; Home is what starts
// the review.
struct ReviewCard {
  ReviewModel& review;

  View next(const model::Highlight& highlight) const {
    const View source = Text(sourceLine(highlight, review.highlights.sourceOf(highlight))).font(Caption).lines(2);
    const View start = Button("Start", push(review.highlights, route::dailyReview))
                           .with(qvlPill({.prominent = true}))
                           .label("Start today's review");
    // Source and button stand side by side if the width allows it, otherwise one below the other,
    // as with large text or a long title.
    return Group({HighlightPassage(highlight, Quote, Weight::automatic, 4),
                  FirstThatFits(Axis::horizontal, {HStack({.gap = 0}, {source, Spacer(12), start}),
                                                   VStack({.gap = 12, .align = Leading}, {source, start})})});
  }

  View body() const {
    // Nothing is drawn before the review is loaded, since a missing current highlight would
    // otherwise read as a finished review.
    if (!review.isLoaded) return {};
    const View progress = If(review.highlights.reviewLabel(),
                             [](const std::string& label) { return Text(label).font(Caption).lines(1).fixed(); });
    // current() is empty when nothing is left to review, so it may only be dereferenced in this
    // branch.
    const View content = review.current() ? next(*review.current())
                                          : Group({Text(review.finishedTitle()).serif(Heading).color(QvlColor::ink),
                                                   Text(review.finishedDetail()).font(Callout)});
    return VStack({.gap = 12, .align = Leading},
                  {HStack({.gap = 0, .align = Baseline},
                          {HighlightEyebrow("Daily review", QvlColor::accent), Spacer(8), progress}),
                   content})
        .color(QvlColor::inkSecondary)
        .padding(16)
        .with(qvlFill(QvlColor::surface, QvlShape::card))
        .tag("highlights-review-card")
        .padding(Horizontal, side);
  }
};

View textButton(const std::string& title, Action press) {
  return Button(Text(title).font(Subheadline, Weight::medium).color(QvlColor::accent).lines(1).fixed(),
                std::move(press))
      .buttonLook(PlainButton);
}

// The side margin goes on the heading row alone. The content must bring its own, which lets the
// rail of books run to the screen's edges while the cards stay inset.
View section(const char* title, const Views& buttons, const View& content) {
  const View name = Text(title).serif(Title).color(QvlColor::ink).lines(1).shrink(0.5).heading();
  return VStack(
      {.gap = 12, .align = Leading},
      {HStack({.gap = 16, .align = Baseline}, {name, Spacer(), Group(buttons)}).padding(Horizontal, side), content});
}

View books(HighlightsModel& model) {
  const View rail = HighlightBookRail(model);
  // An empty rail means there are no books, and a heading with an "All" button above nothing would
  // be pointless. The number on that button is the summary's book_count, not the number of tiles
  // in the rail, which stops at 12.
  if (!rail) return {};
  return section("Books",
                 {textButton("All " + std::to_string(model.summary->book_count), push(model, route::highlightBooks))
                      .label("All books with highlights")},
                 rail);
}

// The heading and the buttons follow the model's order. "Latest" appears only while shuffled, as
// the way back; "Shuffle" stays, and pressing it again calls setOrder(shuffled) once more.
View latest(HighlightsModel& model) {
  const bool isShuffled = model.order == Order::shuffled;
  const auto to = [&model](Order order) { return [&model, order] { model.setOrder(order); }; };
  return section(isShuffled ? "Shuffled" : "Latest",
                 {If(isShuffled, [&] { return textButton("Latest", to(Order::automatic)); }),
                  textButton("Shuffle", to(Order::shuffled)).hint("Shows your highlights in a random order")},
                 PhoneHighlightCards(model).padding(Horizontal, side));
}

View found(HighlightsModel& model) {
  // Used for a search in place of all the sections. Without a match the line says "0 found" and
  // the view for no match follows.
  return VStack({.gap = 12, .align = Leading},
                {Text(std::to_string(model.items->size()) + " found").font(Subheadline).color(QvlColor::inkSecondary),
                 model.items->empty() ? HighlightsNoMatch(model).fillWidth() : PhoneHighlightCards(model)})
      .padding(Horizontal, side);
}

View PhoneHighlightsHomeContent(HighlightsModel& model) {
  // Until the counts have arrived it can't be known whether there are any highlights, so the page
  // stays blank and doesn't claim to be empty.
  if (!*model.counts) return Spacer();
  if (model.counts->all == 0) return VStack({.gap = 0}, {header(model), EmptyHighlights({})});
  // Blanks alone are no search, so the sections stay while only spaces have been typed.
  const bool searches = !core::trim(*model.search).empty();
  const View content =
      searches ? found(model) : Group({ReviewCard{model.library.get<ReviewModel>()}, books(model), latest(model)});
  // Two ids make the found cards and the sections separate scrolling pages, so one doesn't take
  // over the other's position.
  return Scroll(VStack({.gap = 32, .align = Leading}, {header(model), content}).padding(Bottom, 32))
      .id(searches ? "found" : "sections");
}

// Keeps the search field outside the shared list, so it stays in place while SharedHighlightList
// decides whether the content below may be rebuilt from the model.
struct Home {
  HighlightsModel& model;

  View body() const {
    // Handed to SharedHighlightList as takeOver, so it runs each time the home screen comes into
    // sight. Returning from a tag finds another scope in the model and shows everything again;
    // returning from a screen that changed neither scope, notes filter nor colour leaves the model
    // as it is.
    const Action showAll = [&model = model] {
      if (model.scope.peek() != HighlightScope{} || model.notesOnly.peek() || model.colour.peek())
        model.show(HighlightScope{});
    };
    // Counts may not be there yet, in which case the field and the task start from 0.
    const std::uint32_t all = *model.counts ? model.counts->all : 0;
    // Today's review is another one after an import or a deletion, too.
    const auto startReview = [&review = model.library.get<ReviewModel>(), seen = *inSight] {
      if (seen) review.start();
    };
    // The task's key is visibility together with the total. An import that takes the total from 40
    // to 43 changes the key and starts the review again; a change while out of sight does nothing
    // until the screen is seen.
    return VStack({.gap = 0}, {PhoneSearchField(model.search.bind(), "Search " + counted(all, "highlight")),
                               View(SharedHighlightList{model, showAll, PhoneHighlightsHomeContent}).fill()})
        .task(std::pair(*inSight, all), startReview);
  }
};

}  // namespace

View PhoneHighlightsHome(LibraryModel& library) {
  HighlightsModel& model = library.get<HighlightsModel>();
  return withHighlightsChrome(model, Home{model}).title("Highlights").toolbar(PhoneHighlightsMenu(model));
}

}  // namespace app
