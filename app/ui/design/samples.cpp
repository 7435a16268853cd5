/*
 * Composes the sample pages from made-up books and a few shared builders for covers, captions,
 * panels and cards. The covers are placeholders, so no picture has to be loaded, and the samples
 * take no arguments and keep no state. Names, counts and quotes are written by hand and have to
 * agree with the books shown beside them.
 */
#include "app/ui/design/samples.h"

#include <algorithm>
#include <cmath>

#include "app/ui/design/highlight_colours.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "core/base/text.h"

namespace app {

// --- Books and pieces

static const TitleAndAuthor middlemarch{"Middlemarch", "George Eliot"}, persuasion{"Persuasion", "Jane Austen"},
    moby{"Moby-Dick", "Herman Melville"}, frankenstein{"Frankenstein", "Mary Shelley"}, odyssey{"The Odyssey", "Homer"},
    women{"Little Women", "Louisa May Alcott"};

// The height follows from the width by the aspect of covers. `showsTitle` takes effect from 70
// points on, since CoverPlaceholder falls back to the letter below that; the fan asks for titles,
// the small covers don't.
static View cover(const TitleAndAuthor& book, double width, bool showsTitle = false) {
  return View(CoverPlaceholder{book.title, book.author, showsTitle})
      .frame(width, width / QvlTokens::coverAspect)
      .with(qvlCoverStyle(width));
}

static View small(std::string text, Color color = QvlColor::inkSecondary) {
  return Text(std::move(text)).font(Caption).color(color);
}
static View name(std::string text) { return Text(std::move(text)).serif(Body, Weight::semibold); }

// The gap is small because parts that need more bring their own padding: the covers in ListSample
// stand 4 + 10 = 14 points below the caption.
static View panel(Views content) {
  return VStack({.gap = 4, .align = Leading}, std::move(content))
      .padding(16)
      .fillWidth(Leading)
      .background(QvlColor::surface, QvlShape::card)
      .border(QvlColor::rule, 1, QvlShape::card)
      .shadow({.color = Black.opacity(0.08), .radius = 14, .y = 8});
}

// Texts keep to one line because there is little room: of the 220 points in DeviceSample, padding
// takes 20, the cover 40 and the two gaps 20, which leaves at most 140. The Spacer keeps cover and
// texts at the left.
static View card(const TitleAndAuthor& book, const View& extra) {
  return HStack({.gap = 10, .align = Top},
                {cover(book, 40),
                 VStack({.gap = 2, .align = Leading}, {name(book.title).lines(1), small(book.author).lines(1), extra}),
                 Spacer()})
      .padding(10)
      .background(QvlColor::surface, QvlShape::tile)
      .border(QvlColor::rule, 1, QvlShape::tile);
}

// Star `i` is lit when `i < filled`: 3 lights the first three, 0 none, and 5 or more all.
static View stars(int filled) {
  std::vector<View> all;
  for (int i = 0; i < 5; ++i) all.push_back(Icon("star.fill").color(i < filled ? QvlColor::accent : QvlColor::rule));
  return HStack({.gap = 1}, std::move(all)).font({.size = 10});
}

// `part` is a share from 0 to 1 and isn't clamped, so more than 1 would draw past the well. At 200
// points wide, 0.58 fills 116. The padding comes after the frame, so the bar itself stays 4 high.
static View bar(double part) {
  return Geometry([part](Size size) { return Filled(capsule(), QvlColor::accent).frame(size.w * part, size.h); })
      .background(QvlColor::well, capsule())
      .frame(Ideal, 4)
      .padding(Top, 6);
}

View BookFanArt::body() const {
  // Three titles give a middle of 1 and distances of -1, 0 and 1; four give 1.5 and distances from
  // -1.5 to 1.5. Without titles the unsigned subtraction wraps round, but the result goes unused:
  // the loop doesn't run and the rotation below is guarded.
  const double middle = double(titles.size() - 1) / 2;
  std::vector<View> covers;
  for (size_t i = 0; i < titles.size(); ++i) {
    const double fromMiddle = double(i) - middle;
    // Both turn and shift take the sign of the distance, so the covers spread to either side,
    // while the drop takes its absolute value. At a width of 120, direct neighbours of the middle
    // one turn by 9, shift by 50.4 and drop by 10.
    covers.push_back(cover(titles[i], width, true)
                         .rotation(9 * fromMiddle, Bottom)
                         .offset(width * fromMiddle * 0.42, std::abs(fromMiddle) * 10));
  }
  if (!covers.empty()) {
    // Moves the middle cover to the end and keeps the others in order: 0 1 2 becomes 0 2 1. With
    // four, 1.5 rounds to 2, giving 0 1 3 2. This has to follow the loop, where a cover's index
    // still sets its place in the fan.
    const auto top = covers.begin() + long(std::round(middle));
    std::rotate(top, top + 1, covers.end());  // painted last
  }
  return ZStack(std::move(covers)).frame(Ideal, width / QvlTokens::coverAspect + 24).silent();
}

// --- Pages

View LibrarySample() { return View(BookFanArt{{persuasion, middlemarch, women}, 120}).fillWidth(); }

// The space before the verb is added here, so callers pass it bare. The reader's name has its own
// colour, and the secondary one below is for the verb.
static View post(const std::string& reader, const std::string& verb, const TitleAndAuthor& book, const View& extra) {
  const View who = Text({{.text = reader, .color = QvlColor::ink, .weight = Weight::bold}, {.text = ' ' + verb}});
  return HStack({.gap = 14, .align = Top},
                {cover(book, 56), VStack({.gap = 2, .align = Leading}, {who.font(Caption).color(QvlColor::inkSecondary),
                                                                        name(book.title), small(book.author), extra})});
}
View TimelineSample() {
  const View review = Text("Anne Elliot deserved every page of this.").serif(Body).padding(Top, 6);
  return VStack({.gap = 12}, {panel({post("Voru", "finished", persuasion, Group({stars(5), review}))}),
                              panel({post("Zaze", "started reading", moby, {})})});
}

// The device has fixed colours where the cards beside it use the theme's. Of its 150 points, the
// case takes 28 and the page's padding 24, so the lines are 98 wide; the last stops at 50, like
// the end of a paragraph.
View DeviceSample() {
  std::vector<View> lines{Text("CHAPTER ONE")
                              .font(qvlFixed({.size = 7, .weight = Weight::semibold, .tracking = 0.6}))
                              .color(Black.opacity(0.55))};
  for (int i = 0; i < 9; ++i)
    lines.push_back(Filled(capsule(), Black.opacity(0.22)).frame(Ideal, 3).limit({.max_w = i == 8 ? 50 : Unbounded}));
  const View reader = VStack({.gap = 5, .align = Leading}, std::move(lines))
                          .padding(12)
                          .fill(Center)
                          .background(Color::hex(0xEDE8DB), QvlShape::chip)
                          .padding(14)
                          .frame(150, 210)
                          .background(Color::hex(0x292929), QvlShape::largeCard)
                          .shadow({.color = Black.opacity(0.25), .radius = 16, .y = 10});
  const View books = VStack({.align = Leading}, {card(middlemarch, small("On the reader", QvlColor::accent)),
                                                 card(odyssey, small("Sending…"))});
  // Large letters wouldn't fit in 220 points beside the device, so the cards go below it and have
  // the whole width.
  if (qvlLargeText()) return VStack({.gap = 24}, {reader, books});
  return HStack({.gap = 24}, {reader, books.limit({.max_w = 220})});
}

View NotificationSample() {
  std::vector<View> rows;
  for (const char* line :
       {"Voru started following you", "Zaze liked your review of Persuasion", "Sunday Classics picked Middlemarch"}) {
    // Puts a divider between rows but not before the first: three lines make five entries.
    if (!rows.empty()) rows.push_back(Divider());
    // The initial is the first letter of the line itself, so each line must begin with the name it
    // is about.
    const View initial = Text(std::string(core::first_letter(line)))
                             .font(Caption, Weight::semibold)
                             .color(QvlColor::inkSecondary)
                             .frame(32, 32)
                             .background(QvlColor::well, circle());
    rows.push_back(HStack({.gap = 12}, {initial, Text(line).font(Subheadline)}).padding(Vertical, 6));
  }
  return panel(std::move(rows));
}

View ListSample() {
  // The number in the caption is plain text; change it together with the covers.
  return panel({Text("Books to read on a long voyage").serif(Heading), small("3 books · public"),
                HStack({.gap = 10}, {cover(moby, 64), cover(odyssey, 64), cover(frankenstein, 64)}).padding(Top, 10)});
}

// The colour lies behind the quote's own run of text, not the whole panel. An empty note leaves
// out its row.
static View highlight(const std::string& quote, const std::string& note, const TitleAndAuthor& book) {
  return panel(
      {VStack({.gap = 6, .align = Leading},
              {Text({{.text = quote, .color = QvlColor::ink, .background = highlightFill("yellow")}}).serif(Body),
               If(!note.empty(), [&] { return small(note).italic(); }),
               small(book.title + " · " + book.author, QvlColor::inkSecondary)})});
}
View HighlightSample() {
  return VStack({.gap = 12}, {highlight("Call me Ishmael.", "The best first line, and it knows it.", moby),
                              highlight("Beware; for I am fearless, and therefore powerful.", "", frankenstein)});
}

View ClubSample() {
  const View now = Text("READING NOW").font(Caption2, Weight::semibold).tracking(0.5).color(QvlColor::accent);
  return panel({Text("Sunday Classics").serif(Heading), small("8 members · meets Sunday"),
                HStack({.gap = 14},
                       {cover(middlemarch, 52), VStack({.gap = 2, .align = Leading},
                                                       {now, name(middlemarch.title), small("Book One by Sunday")})})
                    .padding(Top, 10),
                bar(0.58)});
}

}  // namespace app
