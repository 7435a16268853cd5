/*
 * Lays out three cards for a book on the timeline: a finished one with its cover on show, one with
 * a bar of reading progress, and a compact one for the rest. Each takes an EntryParts, whose head
 * line, like button and buddy offer are already built, and adds what the entry itself holds.
 * Optional data passes through If, which gives an empty view where there is none, so a missing
 * note or rating leaves no row behind. Views are also tested as conditions, to leave out a foot
 * that would have nothing in it. Large text turns side-by-side parts into stacked ones.
 */
#include <algorithm>

#include "app/ui/timeline/card_parts.h"

namespace app {

static View NoteText(const std::optional<std::string>& note) {
  return If(note, [](const std::string& words) {
    return Text({{.text = "“ ", .font = serifFont(Title3), .color = CardTone::blue}, {.text = words}})
        .font(Body)
        .color(QvlColor::ink)
        .fixed(false, true);
  });
}

// --- Finished

static View tilted(const View& cover) {
  // The padding comes after the rotation, so the margin around the tilted cover stays upright.
  return cover.shadow({.color = Black.opacity(0.32), .radius = 16, .y = 12})
      .rotation(-3)
      .padding(Vertical, 26)
      .padding(Horizontal, 22);
}

static View artPanel(const View& art) {
  const Gradient glow{.stops = {{CardTone::gold.opacity(0.32), 0}, {CardTone::gold.opacity(0), 1}},
                      .from = {0.3, 0.2},
                      .to = {1, 0.7},
                      .radial = true};
  const View badge = Icon("checkmark")
                         .font(qvlFixed({.size = 18}))
                         .color(QvlColor::surface)
                         .frame(42, 42)
                         .background(CardTone::green, circle())
                         .shadow({.color = Black.opacity(0.25), .radius = 8, .y = 4})
                         .padding(16)
                         .silent();
  // Each further background lies behind the one before it: the glow is in front, the gold tint
  // behind it, and the well at the very back. In another order the well would cover the two
  // translucent layers.
  return art.background(glow)
      .background(CardTone::gold.opacity(0.14))
      .background(QvlColor::well)
      .overlay(badge, BottomTrailing, false);
}

static View figure(const model::TimelineStat& stat) {
  return VStack({.gap = 2, .align = Leading}, {Text(stat.value).serif(Title).equalDigits().color(QvlColor::ink),
                                               CardCaption(stat.label, QvlColor::inkSecondary)})
      .combine();
}

View FinishedCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  const View mine = If(entry.my_half_stars, [](std::uint8_t half) {
    return HStack({.gap = 4}, {CardCaption("You rated it"), CardStars(half, 11)});
  });
  // Built once and placed in either layout below. The bar at its end needs a like or the reader's
  // own rating, since CardBar draws a rule even above nothing.
  const View text =
      VStack({.gap = 12, .align = Leading},
             {card.who, card.title().padding(Top, 4), CardStars(entry.half_stars, 24),
              If(!entry.stats.empty(), [&] { return Flow(24, {ForEach(entry.stats, figure)}); }),
              CardCaption(entry.read_on), NoteText(entry.note),
              If(card.like || mine, [&] { return CardBar({card.like, Spacer(), mine}).padding(Top, 8); })})
          .padding(18);
  const View stacked = VStack({.gap = 0}, {artPanel(tilted(card.cover(112)).fillWidth()), text.fillWidth(Leading)});
  // Large text is stacked whatever the width, so the wide layout isn't even offered.
  if (qvlLargeText()) return stacked;
  // Needs 500 across: 200 for the art and at least 300 for the text. The cover fits its column, as
  // 128 and twice the padding of 22 make 172. The unbounded height lets the panel reach down as
  // far as the text beside it. Where 500 is too much, FirstThatFits goes on to the stacked layout.
  const View wide = HStack({.gap = 0, .align = Top},
                           {artPanel(tilted(card.cover(128)).frame(200).limit({.max_h = Unbounded})),
                            text.limit({.min_w = 300, .ideal_w = 300, .max_w = Unbounded, .align = Leading})});
  return FirstThatFits(Axis::horizontal, {wide, stacked});
}

// --- Progress

static View marker(const std::string& text, Color fill, Color ink) {
  // The least size of 22 both ways makes a short text a circle, and a longer one widens it to a
  // capsule.
  return Text(text)
      .font(qvlFixed({.size = 9, .weight = Weight::bold}))
      .color(ink)
      .padding(Horizontal, 5)
      .limit({.min_w = 22, .min_h = 22})
      .background(fill, capsule())
      .border(QvlColor::surface, 2.5, capsule())
      .fixed()
      .frame(0);  // so that its middle is placed
}

static View JourneyBar(const model::TimelineJourney& journey) {
  // Holds its own copy of the journey, because Geometry calls it with a size and it shouldn't
  // depend on the entry behind the reference.
  const auto draw = [journey](Size size) {
    // On a width of 300, 40 percent is at 120. Anything above 100 percent stays at the end, at
    // 300.
    const auto at = [&](int percent) { return size.w * std::min(percent, 100) / 100; };
    // Keeps the middle of a marker 14 away from both ends: at 2 percent of 300 it is placed at 14
    // and not at 6. std::clamp requires that the upper bound is not below the lower, hence the
    // inner max for a width under 28.
    const auto inside = [&](int percent) { return std::clamp(at(percent), 14.0, std::max(14.0, size.w - 14)); };
    // The blue part is never narrower than its height of 10, so it is still a full dot at 0
    // percent.
    Views layers{Filled(capsule(), QvlColor::well).frame(Ideal, 10),
                 Filled(capsule(), CardTone::blue).frame(std::max(10.0, at(journey.percent)), 10)};
    // A notch is 2 wide, so moving it back by 1 centres it: the first one on a width of 300 starts
    // at 74.
    for (const int quarter : {25, 50, 75})
      layers.push_back(Filled({}, QvlColor::surface).frame(2, 16).offset(at(quarter) - 1, 0));
    layers.push_back(If(journey.my_percent, [&](int mine) {
      return marker("You", QvlColor::accent, QvlColor::onAccent).offset(inside(mine), 0);
    }));
    // Comes after the reader's own marker, so it lies on top where the two meet.
    layers.push_back(marker(journey.initials, CardTone::blue, QvlColor::surface).offset(inside(journey.percent), 0));
    return ZStack(Leading, layers)
        .frame(size.w, 22)
        .animate(reducedMotion ? Motion() : QvlMotion::standard, journey.percent);
  };
  const auto ends = [&] {
    const View from = Text(journey.leading), to = Text(journey.trailing).equalDigits();
    return (qvlLargeText() ? VStack({.gap = 2, .align = Leading}, {from, to}) : HStack({from, Spacer(8), to}))
        .font(Caption)
        .color(QvlColor::inkSecondary);
  };
  // The drawing is spoken as one element with the label of the journey, and the markers aren't
  // read out one by one. The captions stay outside it, and one of the two is enough to show their
  // line.
  return Group({Geometry(draw).frame(Ideal, 22).padding(Top, 8).combine().label(journey.accessibility_label),
                If(!journey.leading.empty() || !journey.trailing.empty(), ends)});
}

View ProgressCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  const View together = If(entry.together, [](const std::string& line) {
    return HStack({Filled(circle(), QvlColor::accent).frame(8, 8), CardCaption(line)});
  });
  return VStack({.gap = 16, .align = Leading},
                {card.who,
                 HStack({.gap = 16, .align = Top},
                        {card.cover(60), VStack({.align = Leading}, {card.title(), If(entry.journey, JourneyBar)})}),
                 NoteText(entry.note), together,
                 If(card.like || card.buddy, [&] { return CardBar({card.like, Spacer(), card.buddy}); })});
}

// --- Rated or shelved

static View histogram(const std::vector<model::TimelineStarBar>& bars) {
  constexpr double height = 26;
  const auto bar = [](const model::TimelineStarBar& one) {
    // A share of 0.5 is 13 high, and a share of 0 still gets 3, so that its place in the row can
    // be seen.
    return Filled(rounded(2), CardTone::gold.opacity(one.highlighted ? 1 : 0.35))
        .frame(7, std::max(3.0, one.share * height));
  };
  return If(!bars.empty(),
            [&] { return HStack({.gap = 2, .align = Bottom}, {ForEach(bars, bar)}).frame(Ideal, height, Bottom); });
}

View CompactCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  const Views book{card.cover(56),
                   VStack({.gap = 4, .align = Leading}, {card.who, card.title(Heading).padding(Top, 2),
                                                         CardStars(entry.half_stars, 13), CardCaption(entry.read_on)})};
  // There is one place at the end of the footer: an entry that offers a review shows that link
  // instead of the like.
  const View last = entry.offers_review ? CardLink("Write a review →", card.openBook()).fixed() : card.like;
  const auto footer = [&] {
    return HStack({.gap = 12, .align = Bottom},
                  {histogram(entry.star_bars), CardCaption(entry.rating_line), Spacer(8), last})
        .padding(Top, 4);
  };
  return VStack({.gap = 12, .align = Leading},
                {qvlLargeText() ? VStack({.gap = 16, .align = Leading}, book) : HStack({.gap = 16, .align = Top}, book),
                 If(last || entry.rating_line || !entry.star_bars.empty(), footer)});
}

}  // namespace app
