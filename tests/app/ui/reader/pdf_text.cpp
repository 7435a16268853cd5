/*
 * Checks how words, selections, lines and sentences are found on a page that is given as text and
 * letter boxes. `write()` lays a line into a PdfText, where each letter carries the range of its
 * place in `text`. A PageText is made once that page is complete and is then asked by point or by
 * range. `part()` turns the span it finds back into text, so that words can be compared instead of
 * offsets.
 */
#include "app/ui/reader/pdf_text.h"

#include <gtest/gtest.h>

namespace app {
namespace {

using view::Point;
using view::Rect;

// One line, each letter of so many points; `x` and `y` are the first one's corner. A blank takes room, but is no
// letter.
void write(PdfText& page, const std::string& line, Point at, Point step, double size) {
  for (const char c : line) {
    // The place is read before the character is added, so that the range names this very letter.
    // Blanks move it on too, hence the ranges of the letters leave gaps where words end.
    const auto place = std::uint32_t(page.text.size());
    if (c != ' ') page.letters.push_back({{place, place + 1}, {at.x, at.y, size, size}});
    page.text += c;
    at.x += step.x, at.y += step.y;
  }
  // Parts this line from the next; without it the last word here would run into the first one
  // there.
  page.text += ' ';
}

const PageText& sample() {
  // Built at the first call and then shared, so a line that is moved here changes what several
  // tests meet.
  static const PageText page = [] {
    PdfText page;
    write(page, "Big salt", {100, 10}, {60, 0}, 58);   // a heading
    write(page, "down we go", {20, 20}, {0, 10}, 9);   // beside it, from above
    write(page, "up there", {40, 200}, {0, -10}, 9);   // from below
    write(page, "leftward", {300, 100}, {-10, 0}, 9);  // from the right
    write(page, "it's here", {100, 150}, {10, 0}, 9);
    write(page, "a", {100, 170}, {10, 0}, 9);  // a list
    write(page, "b", {100, 185}, {10, 0}, 9);
    return PageText(page);
  }();
  return page;
}

TEST(PageText, WordsAreFoundUnderThePointer) {
  // Letters of the heading are 58 wide at steps of 60: 159 falls between "B", which ends at 158,
  // and "i", which starts at 160, and still finds the word. 305 lies in the blank from 280 on and
  // finds none.
  const struct {
    Point at;
    const char* word;
  } cases[] = {
      {{101, 11}, "Big"},       {{159, 40}, "Big"},   {{250, 66}, "Big"}, {{305, 40}, ""},   {{345, 12}, "salt"},
      {{24, 41}, "down"},       {{21, 75}, "we"},     {{25, 107}, "go"},  {{44, 195}, "up"}, {{44, 130}, "there"},
      {{232, 104}, "leftward"}, {{101, 159}, "it's"}, {{104, 174}, "a"},  {{104, 189}, "b"}, {{104, 240}, ""},
  };
  for (const auto& [at, word] : cases) EXPECT_EQ(sample().part(sample().wordAt(at)), word) << at.x << ", " << at.y;
}

TEST(PageText, LettersBelongToASelectionThatIsPastTheirMiddle) {
  // "B" reaches from 100 to 158 with its middle at 129: a drag from 120 takes it, one from 140
  // leaves it out. The same holds along lines that run down, up or to the left, and for a drag
  // made backwards.
  const struct {
    Point from, to;
    const char* text;
    std::size_t lines;
  } cases[] = {
      {{120, 40}, {200, 40}, "Bi", 1},     {{140, 40}, {200, 40}, "i", 1},
      {{340, 30}, {900, 30}, "salt", 1},   {{24, 21}, {24, 56}, "down", 1},
      {{24, 56}, {24, 21}, "down", 1},     {{44, 207}, {44, 192}, "up", 1},
      {{308, 104}, {272, 104}, "left", 1}, {{104, 240}, {104, 241}, "", 0},
      {{100, 174}, {109, 189}, "a b", 2},  {{103, 152}, {110, 175}, "it's here a", 2},
  };
  for (const auto& [from, to, text, lines] : cases) {
    const TextSpan found = sample().between(from, to);
    EXPECT_EQ(sample().part(found), text) << from.x << ", " << from.y;
    EXPECT_EQ(sample().lines(found).size(), lines) << text;
  }
  // The four letters start at 20, 30, 40 and 50 and the last is 9 high, so the line is 59 - 20 =
  // 39 long.
  EXPECT_EQ(sample().lines(sample().between({24, 21}, {24, 56})),
            (std::vector<PageText::Line>{{{20, 20, 9, 39}, true}}));
}

TEST(PageText, AnIndexBelowItsLetterEndsNoLine) {
  PdfText page;
  write(page, "CO", {100, 10}, {10, 0}, 9);
  // The index reaches from 17 to 22.5, while the letters beside it end at 19. It takes offset 2,
  // where `write()` had put the blank, so the text is set anew before "we" begins at 4.
  page.letters.push_back({{2, 3}, {120, 17, 3, 5.5}});
  page.text = "CO2 ";
  write(page, "we", {135, 10}, {10, 0}, 9);
  EXPECT_EQ(PageText(page).lines({0, 6}).size(), 1);
}

TEST(PageText, ALargeWordBehindTheLinesIsNotSelectedInTheirPlace) {
  PdfText page;
  write(page, "NO", {60, 0}, {80, 50}, 140);
  for (const double y : {60, 73, 86}) write(page, "to be or", {100, y}, {10, 0}, 9);
  const PageText text(page);
  // The middle line ends at 82 and the next begins at 86. A release at 83 or 84, in the gap
  // between them, stays with the line where the drag began, though the large letters cover that
  // place.
  for (const double y : {78, 83, 84}) EXPECT_EQ(text.part(text.between({100, 78}, {148, y})), "to be") << y;
  EXPECT_EQ(text.lines(text.between({100, 65}, {178, 90})).size(), 3u);
}

// They have one place.
TEST(PageText, ALetterIsSelectedWithItsVowels) {
  for (const double way : {10, -10}) {  // as "la" and "fi"
    PdfText page;
    // Letters with the same step share one box: "l" with "a", and "f" with "i". The order in the
    // text stays the same when the line runs to the left.
    for (const auto& [letter, step] : {std::pair{'l', 0}, {'a', 0}, {'m', 1}, {'f', 2}, {'i', 2}}) {
      const auto place = std::uint32_t(page.text.size());
      page.letters.push_back({{place, place + 1}, {100 + step * way, 10, 9, 9}});
      page.text += letter;
    }
    const PageText text(page);
    const double begin = way > 0 ? 100.5 : 108.5, end = way > 0 ? 128.5 : 80.5;
    EXPECT_EQ(text.part(text.between({begin, 14}, {end, 14})), "lamfi") << way;
    // This drag ends exactly on the middle of "m", 114.5 or 94.5, so only the first two letters
    // are compared and "m" may fall to either side.
    EXPECT_EQ(text.part(text.between({begin, 14}, {104.5 + way, 14})).substr(0, 2), "la") << way;
  }
}

// Its last sign may be far smaller than the letters around it.
TEST(PageText, ASelectionEndsOnTheLineBesideWhichTheMouseIsReleased) {
  PdfText page;
  // Needs a `write()` just before it, whose closing blank becomes the stop. The stop's box is 1.5
  // high and set 7.5 lower, so it ends level with the letters, and a new blank follows it.
  const auto end_with_stop = [&](double x, double y) {
    page.text.back() = '.';
    page.letters.push_back(
        {{std::uint32_t(page.text.size()) - 1, std::uint32_t(page.text.size())}, {x, y + 7.5, 1.5, 1.5}});
    page.text += ' ';
  };
  write(page, "All the long lines", {100, 10}, {10, 0}, 9);
  write(page, "end", {100, 22}, {10, 0}, 9);
  end_with_stop(131, 22);
  write(page, "And the next begin", {100, 34}, {10, 0}, 9);
  write(page, "here", {100, 46}, {10, 0}, 9);
  end_with_stop(141, 46);
  write(page, "column", {300, 10}, {10, 0}, 9);
  const PageText text(page);
  // At 270 the long lines above and below still have letters, up to 279, but "end." stops at
  // 132.5. The height of the release decides, not the nearest letter. In the last case 44 is just
  // under "And", which ends at 43, and above "here" at 46.
  const struct {
    Point from, to;
    const char* text;
  } cases[] = {
      {{101, 26}, {134, 26}, "end."},   {{101, 26}, {133, 23}, "end."},  {{101, 26}, {270, 25}, "end."},
      {{101, 26}, {270, 30}, "end."},   {{101, 50}, {270, 48}, "here."}, {{101, 50}, {270, 70}, "here."},
      {{301, 14}, {390, 30}, "column"}, {{101, 38}, {129, 44}, "And"},
  };
  for (const auto& [from, to, selected] : cases)
    EXPECT_EQ(text.part(text.between(from, to)), selected) << to.x << ", " << to.y;
}

TEST(PageText, ASelectionBeginsALittleBesideItsLineAlsoBelowATitleOverBothColumns) {
  PdfText page;
  write(page, "A title over both columns", {0, 0}, {10, 0}, 10);
  for (const double x : {0.0, 120.0})
    for (int line = 1; line < 12; ++line) write(page, x == 0 ? "left" : "right", {x, 15.0 * line}, {10, 0}, 10);
  const PageText text(page);
  // The drag starts 3 points left of the right column, at the height of its fifth line, which lies
  // from 75 to 85. The title spans both columns and must not make them one.
  EXPECT_EQ(text.part(text.between({117, 80}, {168, 80})), "right");
}

TEST(PageText, ASelectionEndsOnAShortLineAlsoWhereItsNumberStandsAtTheMargin) {
  PdfText page;
  // Written first, the number stands before all lines in the text though it is at the far right; a
  // selection that simply ran between offsets could take in the lines between.
  write(page, "3", {190, 36}, {10, 0}, 10);
  for (int line = 0; line < 3; ++line) write(page, "As long as the others", {0, 12.0 * line}, {10, 0}, 10);
  write(page, "end", {0, 36}, {10, 0}, 10);
  const PageText text(page);
  EXPECT_EQ(text.part(text.between({1, 40}, {120, 40})), "end");
}

TEST(PageText, WordsThatTheirLinesDivideAreWholeInAQuote) {
  PdfText page;
  double y = 10;
  for (const char* line :
       {"well-known moun-", "tains of Anglo-", "Saxon hard-", "und Software", "at a.org/some-", "where -"}) {
    write(page, line, {100, y += 20}, {10, 0}, 9);
    // After a hyphen the blank is dropped, so the halves of a word touch: "moun-" has offsets 11
    // to 16 and "tains" 16 to 21.
    if (page.text.ends_with("- ")) page.text.pop_back();
  }
  const PageText text(page);
  // The range may end beyond the text. The hyphen goes in "mountains", but stays before a capital,
  // in an address and at the end; "hard-" also keeps it, and gets a blank before "und".
  EXPECT_EQ(text.part({0, 99}), "well-known mountains of Anglo-Saxon hard- und Software at a.org/some-where -");
  EXPECT_EQ(text.part({11, 21}), "mountains");
  EXPECT_EQ(text.part({11, 16}), "moun-");
  EXPECT_EQ(text.part({16, 21}), "tains");
  for (const Point at : {Point{212, 34}, {102, 54}}) EXPECT_EQ(text.part(text.wordAt(at)), "mountains") << at.x;
  EXPECT_EQ(text.part(text.wordAt({162, 74})), "hard");
}

TEST(PageText, SentencesGoOnOverLinesAndColumns) {
  PdfText page;
  write(page, "Chapter 4", {100, -22}, {10, 0}, 9);
  write(page, "Of Salt", {100, 0}, {10, 0}, 9);
  write(page, "The sea was calm, and", {100, 30}, {10, 0}, 9);
  write(page, "the ship went on. \"Why?\"", {100, 42}, {10, 0}, 9);
  write(page, "asked Mr. Hill. He was", {100, 54}, {10, 0}, 9);
  write(page, "from London", {400, 30}, {10, 0}, 9);  // the next column
  write(page, "- Oil", {400, 90}, {10, 0}, 9);
  write(page, "- Bread and beer", {400, 102}, {10, 0}, 9);
  const PageText text(page);
  // The expected list shows what ends no sentence: the end of a line or column, the stop of "Mr.",
  // and a question mark in a quote that goes on with a small letter. Headings and list items end
  // without a stop.
  std::vector<std::string> sentences;
  for (const TextSpan& each : text.sentences()) sentences.push_back(text.part(each));
  EXPECT_EQ(sentences,
            (std::vector<std::string>{"Chapter 4", "Of Salt", "The sea was calm, and the ship went on.",
                                      "\"Why?\" asked Mr. Hill.", "He was from London", "- Oil", "- Bread and beer"}));
}

}  // namespace
}  // namespace app
