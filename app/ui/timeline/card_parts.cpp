/*
 * Builds the pieces that the timeline cards share: the frame, the head line with avatar and menu,
 * the title and cover of a book, and the buttons at the foot. The title and the cover of an entry
 * both go through openingWork, so they lead to the same place. The buttons for likes, comments and
 * wanted books read their state from the model while they are evaluated and hand a tap back to it,
 * and keep no copy of their own. State members hold only what belongs to the view, such as
 * hovering, focus in the menu or a burst of hearts.
 */
#include "app/ui/timeline/card_parts.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "app/ui/design/texts.h"
#include "app/ui/social/stars.h"
#include "core/base/enumeration.h"

namespace app {

// --- The frame

namespace {
// A type of its own, and not just a chain of modifiers, because hovering needs a State to live in.
struct Framed {
  View content;
  Chrome look;
  State<bool> hovering{false};

  View body() const {
    const Shape& shape = QvlShape::card;
    // The tint is there even when nothing is highlighted, at opacity 0, so that it can fade in and
    // out when the flag changes.
    const View card = content.padding(look.padding)
                          .fillWidth(Leading)
                          .overlay(Filled(shape, QvlColor::accent.opacity(0.08))
                                       .opacity(look.highlighted ? 1 : 0)
                                       .animate(QvlMotion::reduced, look.highlighted),
                                   Center, false);
    // A dashed card ends here: it has no surface behind it and shows neither focus nor hovering.
    if (look.dashed) return card.clip(shape).border(QvlColor::ink.opacity(0.22), 1, shape, 0, {4, 3});
    // Focus wins over hovering, and it also makes the line thicker below.
    const Color line = look.focused ? QvlColor::accent.opacity(0.7)
                       : hovering   ? QvlColor::inkTertiary.opacity(0.5)
                                    : QvlColor::rule;
    return card.background(QvlColor::surface, shape)
        .clip(shape)
        .border(line, look.focused ? 1.5 : 1, shape)
        .onHover(hovering.bind());
  }
};
}  // namespace

Modifier cardChrome(Chrome look) {
  return [look](const View& content) { return Framed{content, look}; };
}

// --- The head line

View BadgedAvatar(TimelineModel& model, const model::ProfileSummary& actor, std::optional<model::TimelineBadge> badge,
                  double size) {
  // The rows carry no kind, so row_of can only go by position: their order has to follow that of
  // TimelineBadge, and a new badge needs its row in the same place.
  static constexpr struct {
    const char* symbol;
    Color color;
  } badges[] = {{"checkmark", CardTone::green},    {"pencil", QvlColor::accent}, {"book.closed.fill", CardTone::blue},
                {"quote.opening", CardTone::gold}, {"plus", CardTone::stone},    {"star.fill", CardTone::gold}};
  // The badge is half as wide as the avatar but at least 15: an avatar of 44 gets 22 with a symbol
  // of 10.12, and one of 24 gets 15 with a symbol of 6.9.
  const View mark = If(badge, [across = std::max(size / 2, 15.0)](model::TimelineBadge kind) {
    return Icon(core::row_of(badges, kind).symbol)
        .font(qvlFixed({.size = 0.46 * across}))
        .color(QvlColor::surface)
        .frame(across, across)
        .background(core::row_of(badges, kind).color, circle())
        .border(QvlColor::surface, 2, circle(), 1)
        .offset(4, 4);
  });
  return Button(View(AvatarView{actor.display_name, actor.handle, size}).overlay(mark, BottomTrailing, false),
                [&model, handle = actor.handle] { model.openProfile(handle); })
      .buttonLook(PlainButton)
      .label("View @" + actor.handle);
}

// U+2068 and U+2069 isolate the name, so its letters are passed over when the direction of the
// line is worked out. The space stands outside the pair and belongs to the line.
Run leadingName(const std::string& name) {
  return {.text = "\u2068" + name + "\u2069 ", .color = QvlColor::ink, .weight = Weight::semibold};
}

static View nameAnd(const std::string& name, const std::string& words) {
  // The spoken label is put together from the plain name, without the isolating marks that the
  // text contains.
  return Text({leadingName(name), {.text = words}})
      .label(name + ' ' + words)
      .font(Subheadline)
      .color(QvlColor::inkSecondary)
      .fixed(false, true);
}

View CardWho::body() const {
  // The menu stays in the row at opacity 0 rather than being left out. The keys can therefore
  // still reach it, and the focus they give it makes it visible; the row also keeps its width.
  const bool shown = showsMenu || menuFocused;
  const View more = Menu(Icon("ellipsis").color(QvlColor::inkSecondary).frame(28, 20), menu)
                        .buttonLook(PlainButton)
                        .fixed()
                        .label("More about " + name)
                        .tag("card-more")
                        .focus(menuFocused.bind())
                        .opacity(shown ? 1 : 0);
  const View row = HStack({.gap = 12}, {face, nameAnd(name, verb).lines(3), Spacer(4), trailing,
                                        age.font(Caption).color(QvlColor::inkSecondary), more});
  return plain ? row : row.padding(Bottom, 12).with(qvlRule());
}

// --- The book

Action openingWork(TimelineModel& model, const core::Id& work, const std::string& title) {
  // The id and title are copied, but the model is held by reference and has to outlive the action.
  return [&model, work, title] {
    if (work) model.openWork(work, title);
  };
}

Action EntryParts::openBook() const { return openingWork(model, entry.work_id, entry.work_title); }
View EntryParts::title(TextStyle style) const { return CardTitle(entry.work_title, openBook(), style); }
View EntryParts::cover(double width) const { return CardCover{&model, entry.work_id, entry.work_title, width}; }

View CardTitle(const std::string& title, Action open, TextStyle style) {
  return Button(Text(title).serif(style).color(QvlColor::ink).textAlign(Leading).fixed(false, true), std::move(open))
      .buttonLook(PlainButton)
      .label("Open " + title);
}

// Only rated and reviewed items can have a rating. A review may come without one, so the result is
// empty for it as well as for every other kind of item.
std::optional<std::uint8_t> ratingOf(const model::FeedItem& item) {
  if (const auto* rated = std::get_if<model::RatedItem>(&item.kind)) return rated->half_stars;
  const auto* const review = std::get_if<model::ReviewedItem>(&item.kind);
  return review ? review->half_stars : std::nullopt;
}

View CardStars(std::optional<std::uint8_t> halfStars, double size) {
  return If(halfStars, [size](double half) { return StarsView{.halfStars = half, .size = size, .solid = true}; });
}

View CardCaption(const std::optional<std::string>& text, Color color) {
  return If(text,
            [color](const std::string& words) { return Text(words).font(Caption).color(color).fixed(false, true); });
}

// The title beside it does the same, so it is no stop for the keys.
View CardCover::body() const {
  // A null id is passed on as no work at all, so BookCover isn't given an id that names nothing.
  const BookCover cover{.work = work ? std::optional(work) : std::nullopt,
                        .title = title,
                        .author = author,
                        .width = width,
                        .lifted = hovering};
  return View(cover)
      .frame(width, width / QvlTokens::coverAspect)
      .onTap(openingWork(*model, work, title))
      .onHover(hovering.bind())
      .silent();
}

// --- The foot

View CardBar(Views items) {
  // The rule is an overlay and takes no room of its own; the padding of 12 above the items keeps
  // them clear of it.
  return HStack({.gap = 24}, std::move(items))
      .font(Subheadline)
      .color(QvlColor::inkSecondary)
      .padding(Top, 12)
      .fillWidth(Leading)
      .overlay(Filled({}, QvlColor::rule).frame(Ideal, 1), Top, false);
}

View CardBarButton(const std::string& title, const char* symbol, Action action) {
  return Button(Label(title, symbol).color(QvlColor::inkSecondary), std::move(action)).buttonLook(PlainButton);
}

View CardLink(View label, Action action) {
  return Button(label.font(Subheadline, Weight::semibold).color(QvlColor::accent), std::move(action))
      .buttonLook(PlainButton);
}

// Counts in tenths of the unit, so that one rounding gives one decimal: 1234 becomes 12.34 tenths,
// then 12, then 1.2 with K.
static std::string compactCount(std::uint64_t count) {  // "999", "1.2K"
  if (count < 1000) return std::to_string(count);
  double tenths = double(count) / 100;
  const char* unit = "KMBT";
  // Compares the rounded value, or 999,950 would come out as 1000K: its 9999.5 tenths round to
  // 10,000, so it moves on to M and gives 1. 999,949 stays at 999.9K. The test of unit[1] stops at
  // T, the last letter, however large the count is.
  for (; std::round(tenths) >= 10'000 && unit[1]; ++unit) tenths /= 1000;
  return core::number_text(std::round(tenths) / 10) + *unit;
}

namespace {
struct Burst {  // six small hearts that fly apart, once
  State<bool> flown{false};

  View body() const {
    Views hearts;
    for (int i = 0; i < 6; ++i) {
      // The hearts are 60 degrees apart, the first straight up and the rest clockwise, since y
      // grows downwards. Until flown is set the distance is 0 and they all lie on one spot.
      const double angle = i * std::numbers::pi / 3, distance = flown ? 16 : 0;
      hearts.push_back(Icon("heart.fill")
                           .color(QvlColor::accent.opacity(i % 2 ? 0.6 : 1))
                           .offset(std::sin(angle) * distance, -std::cos(angle) * distance));
    }
    // The first evaluation shows the hearts together and opaque. Appearing sets flown, and the
    // change is animated over half a second to 16 outwards and fully faded. Nothing sets flown
    // back, so another burst needs a new Burst.
    return ZStack(hearts)
        .font(qvlFixed({.size = 6}))
        .opacity(flown ? 0 : 1)
        .animate(easeOut(0.5), *flown)
        .onAppear([this] { flown = true; });
  }
};

struct Heart {
  model::Engagement counts;
  Action toggle;
  // Likes given through this view, not the total. It starts at 0, so a heart that is already liked
  // when it comes into sight doesn't burst.
  State<int> given{0};

  View body() const {
    const bool liked = counts.liked_by_me;
    // Each like changes the id, which makes it a new view with a fresh State; under the same id
    // flown would still be true and nothing would move.
    const View burst = If(given > 0 && !reducedMotion, [this] { return View(Burst{}).id(std::to_string(given)); });
    // Without likes the text is a space and not empty, so that it still takes up a line.
    const View label = HStack({.gap = 5}, {ZStack({burst, Icon(liked ? "heart.fill" : "heart")}).silent(),
                                           Text(counts.likes ? compactCount(counts.likes) : " ").equalDigits()});
    // liked is the state before the tap, so given goes up by 1 for a like and stays the same when
    // one is taken back.
    return Button(label.font(Subheadline).color(liked ? QvlColor::accent : QvlColor::inkSecondary),
                  [this, liked] { given = given + !liked, toggle(); })
        .buttonLook(PlainButton)
        .label((liked ? "Unlike, " : "Like, ") + counted(counts.likes, "like"))
        .fixed();
  }
};
}  // namespace

View CardLike::body() const {
  // The counts are read anew at each evaluation. The action copies the id and refers to the model
  // directly, so it doesn't need this CardLike to remain.
  return Heart{model->counts(item), [&timeline = *model, item = item] { timeline.toggleLike(item); }};
}

View CardComments::body() const {
  const std::uint64_t count = model->counts(item).comments;
  const std::string words = count > 0 ? counted(count, "comment") : "Comment";
  if (opens) return CardBarButton(words, "bubble.left", [this] { model->openComments(item); });
  // The short number is what is seen, while the label speaks the count in words.
  return If(count > 0, [&] { return Label(compactCount(count), "bubble.left").fixed().combine().label(words); });
}

View WantToReadButton::body() const {
  // Nothing is shown for a work that the model won't take. Once the work is wanted the button
  // stays as a confirmation but is disabled, so it can't be used to take the wish back.
  if (!model->canWantToRead(work)) return {};
  const bool wanted = model->isWanted(work);
  const char* const title = wanted ? "On Want to read" : "Want to read";
  const char* const symbol = wanted ? "checkmark" : "plus";
  const Action want = [this] { model->wantToRead(work); };
  const View button = prominent
                          ? Button(Label(title, symbol), want).with(qvlPill({.size = Pill::card, .prominent = !wanted}))
                          : CardBarButton(title, symbol, want);
  return button.disabled(wanted);
}

}  // namespace app
