/*
 * Checks the script that divides chapters into pages, within the real engine. A test writes a
 * chapter into the book, shows it in a window of 700 x 900 and steers it by turns, targets, new
 * styles, clicks or a new size. Results are read from the messages of the script, from expressions
 * evaluated in the page and from the pixels of the window. Author makes random chapters for rules
 * that must hold for whatever a book contains; the other tests write small chapters, each built
 * around the case in question. As show() starts a chapter anew, one test can go through many.
 */
#include <QClipboard>
#include <QDirIterator>
#include <QKeyEvent>
#include <QMimeData>
#include <random>

#include "core/features/reader/anchor.h"
#include "tests/app/shell/pages/page.h"
#include "tests/support/seed.h"

using namespace pages;
using json::Value;

namespace {

// Chapters as nobody would write them, but somebody has.
class Author {
 public:
  // The generator is fed by the seed alone, so a failed round can be repeated with the same
  // number.
  explicit Author(unsigned seed) : random_(seed) {}

  // Puts 5 to 30 blocks into one document: the count is drawn once, at the start of the loop.
  std::string chapter(const std::string& look = "") {
    std::string body;
    for (int blocks = 5 + upTo(25); blocks > 0; --blocks) body += block(0);
    return document(body, look);
  }
  // The given look comes last in the style sheet and so wins over equal rules before it. The
  // result is parsed as XML where it is served as XHTML, so the body must be well-formed.
  // Hand-written chapters use the classes left, hidden and new as well.
  static std::string document(const std::string& body, const std::string& look = "") {
    return "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/><style>p { margin: 1em; text-indent: -1em }"
           ".left { float: left; inline-size: 40% } .hidden { display: none } .new { break-before: column }" +
           look + "</style></head><body>" + body + "</body></html>";
  }

 private:
  // Both ends are included: upTo(9) has ten outcomes, and !upTo(5) is true for one in six.
  int upTo(int most) { return std::uniform_int_distribution(0, most)(random_); }

  // Strings together one to most + 1 pieces. Among them are bare white space, signs of two UTF-16
  // units, right-to-left letters, ruby and formulas: places where counting letters in the text and
  // counting them on the page could come apart.
  std::string words(int most) {
    static constexpr const char* known[] = {
        "the",
        "sea",
        "was",
        "calm",
        "and the ship",
        "went on.\n",
        "Qu'",
        "über",
        "\t  ",
        "&amp;",
        "<b>bold</b>",
        "<i> slanted </i>",
        "日本",
        "\u00A0",
        "📚📖",
        "— she said —",
        "<br/>",
        "<sup>1</sup>",
        "שלום",
        "<ruby>草<rt>くさ</rt></ruby>",
        ("<math xmlns='http://www.w3.org/1998/Math/MathML'> <mfenced><msup><mi>x</mi> <mn>2</mn></msup><mfrac>"
         "<mn>1</mn><mi>y</mi></mfrac></mfenced> <mo>(</mo> <mfrac><mn>3</mn><mi>z</mi></mfrac>\n<mo>+</mo> <mi>c</mi> "
         "<mo>)</mo></math>")};
    std::string text;
    for (int count = 1 + upTo(most); count > 0; --count) {
      text += known[upTo(std::size(known) - 1)];
      // Left out one time in ten, so that pieces also run into each other without a space.
      if (upTo(9)) text += ' ';
      if (!upTo(5)) text += std::to_string(upTo(100000));
    }
    return text;
  }

  // Boxes, tables and lists may occur down to depth 1. At depth 2 the draw ends at 4, which leaves
  // hidden and plain paragraphs, headings and preformatted text, so the recursion ends there.
  // Numbers without a case of their own, such as 3 or 10, give plain paragraphs.
  std::string block(int depth) {
    switch (upTo(depth < 2 ? 11 : 4)) {
      case 0: return "<p class='hidden'>" + words(30) + "</p>\n";
      case 1: return "<h2 class='new'>" + words(5) + "</h2>";
      case 2: return "<pre>" + words(40) + "</pre>";
      case 5: return "<div class='left'>" + block(depth + 1) + "</div>\n";
      case 6: return "<div style='margin-inline: -3em'>" + block(depth + 1) + block(depth + 1) + "</div>";
      case 7: {
        std::string rows;
        for (int count = 1 + upTo(12); count > 0; --count)
          rows += "<tr><td>" + words(20) + "</td><td>" + words(60) + "</td></tr>\n";
        return "<table>" + rows + "</table>";
      }
      case 8: return "<ul><li>" + words(10) + "</li>\n<li>" + block(depth + 1) + "</li></ul>";
      // An empty box of up to 1500 px, which can be higher than the whole window of 900.
      case 9: return "<div style='block-size: " + std::to_string(upTo(1500)) + "px'></div>";
      default: return "<p>" + words(200) + "</p>\n \n";
    }
  }
  std::mt19937 random_;
};

struct Paginator : WebPage {
  // Replaces the file "chapter"; the page sees it with the next show().
  void write(const std::string& body) { book->files["chapter"] = {Author::document(body), "application/xhtml+xml"}; }
  // A side of a paragraph's box in whole pixels of the window; std::stoi drops the fraction.
  // Paragraphs count from 0 in the order of the document.
  int sideOf(int paragraph, const char* side = "top") {
    return std::stoi(
        ask("document.querySelectorAll('p')[" + std::to_string(paragraph) + "].getBoundingClientRect()." + side));
  }
  // Empties the clipboard first, so that old text cannot be taken for the new. The key goes to the
  // focus proxy of the page's widget, and the event then belongs to Qt. The reference is that of
  // the clipboard's own data and holds until its content changes.
  const QMimeData& copied() {  // with Ctrl+C
    QApplication::clipboard()->clear();
    QApplication::postEvent(window.findChild<QWidget*>()->focusProxy(),
                            new QKeyEvent(QEvent::KeyPress, Qt::Key_C, Qt::ControlModifier));
    until([] { return !QApplication::clipboard()->text().isEmpty(); });
    return *QApplication::clipboard()->mimeData();
  }
};

// The random tests take these by round % 3: round 1 is right-to-left, round 2 vertical, round 3
// plain.
constexpr const char* directions[] = {"", "body { direction: rtl }", "html { -epub-writing-mode: vertical-rl }"};

// Counts for each letter that is drawn how often it has stood in the window. Of the script it knows nothing.
constexpr const char* find_letters = R"(
  globalThis.letters = [], globalThis.range = new Range();
  for (const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT); walker.nextNode();)
    for (const {0: sign, index} of walker.currentNode.data.matchAll(/\S/gu)) {
      range.setStart(walker.currentNode, index), range.setEnd(walker.currentNode, index + sign.length);
      const box = range.getClientRects()[0];
      if (box) letters.push({sign, x: box.x + box.width / 2 + scrollX, y: box.y + box.height / 2 + scrollY, seen: 0});
    })";
// To be run once on each page. The centres were stored with the scroll offset added, so
// subtracting the present offset gives their place in the window. A centre right on the border
// between two pages counts for the later one only, because the lower bound is included and the
// upper is not.
constexpr const char* count_letters = R"(
  for (const letter of letters) {
    const x = letter.x - scrollX, y = letter.y - scrollY;
    letter.seen += x >= 0 && x < innerWidth && y >= 0 && y < innerHeight;
  })";

TEST_F(Paginator, EveryPageIsFoundAgainAndEveryLetterIsShownOnce) {
  for (unsigned round = 1; round <= 15; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    const std::string chapter = Author(support::seed() + round).chapter(directions[round % 3]);

    // Written as it is, not through write(), because Author::chapter() returns a whole document.
    book->files["chapter"] = {chapter, "application/xhtml+xml"};
    Value place = show("chapter");
    const auto count = *place["count"].natural();

    Value text;
    json::Error error;
    ASSERT_TRUE(json::decode(ask("qvl.text()"), text, error));
    // The text that the script counts in must be the one that the core extracts from the same
    // file. Both go through squash(), so what that evens out makes no difference.
    EXPECT_EQ(features::squash(*text.text()), features::squash(features::xhtml_text(chapter))) << "marks would move";
    // Measured once, at the first page and at scale 1. The checks below have to come back to this
    // very layout, or the stored centres would be wrong.
    page->run(find_letters);

    for (std::uint64_t page = 0; page < count; ++page) {
      SCOPED_TRACE("page " + std::to_string(page) + " of " + std::to_string(count));
      // The position of page 0 came with show(); the others come from turning.
      if (page > 0) place = after("qvl.next()");
      ASSERT_EQ(place["page"], Value(page));
      // Counts on arrival, before the jumps below, so that each page is counted exactly once.
      // `this->` is needed because the loop variable has the name of the member.
      this->page->run(count_letters);
      const std::string progression = json::encode(place["progression"]);
      // What is stored of a place: its share of the chapter and the words there. The share alone,
      // and both together, must lead back to an identical position.
      const std::string kept = "{progression: " + progression + ", quote: " + json::encode(place["quote"]) + "}";
      EXPECT_EQ(after("qvl.go({progression: " + progression + "})"), place);
      EXPECT_EQ(after("qvl.go(" + kept + ")"), place);
      // Larger letters are tried on the middle page only, for example page 4 of 9, and not if that
      // page has no words to find again.
      if (page != count / 2 || place["quote"].is_null()) continue;

      // With letters 1.4 times as large the page number may change, but the words at the place may
      // not, and a jump to the stored place must end on the same page as the change of style did.
      const Value larger = after("qvl.restyle({scale: 1.4})");
      EXPECT_EQ(larger["quote"], place["quote"]);
      EXPECT_EQ(after("qvl.go(" + kept + ")")["page"], larger["page"]);
      after("qvl.go(" + kept + ")");
      after("qvl.restyle({scale: 1})");
      // Back at the old size the whole position must be as before, not just its words.
      EXPECT_EQ(after("qvl.go(" + kept + ")"), place);
    }
    // There is no page after the last, so this gives an "edge" message instead of a position.
    page->run("qvl.next()");
    EXPECT_EQ(next("edge")["dir"], Value("next"));
    // The first condition turns an empty list of letters into "false", which fails, where the
    // filter alone would give "[]" and pass. A letter seen twice fails like one not seen; five of
    // them are enough for the message.
    EXPECT_EQ(ask("letters.length > 0 && letters.filter(({seen}) => seen !== 1).slice(0, 5)"), "[]");
  }
}

TEST_F(Paginator, VerticalTextMayBeThatOfAnElementAroundIt) {
  std::string text;
  // The sentence has 15 signs, so the 400 repetitions make the 6000 that are expected below.
  for (int i = 0; i < 400; ++i) text += "山路を登りながら、こう考えた。";
  write("<div style='writing-mode: vertical-rl'><p>" + text + "</p></div>");
  auto count = *show("chapter")["count"].natural();
  page->run(find_letters);
  // Counts on the first page and again after each turn: with three pages that is two turns and
  // three counts.
  for (page->run(count_letters); --count > 0; page->run(count_letters)) after("qvl.next()");
  EXPECT_EQ(ask("letters.filter(({seen}) => seen === 1).length"), "6000");
}

TEST_F(Paginator, FormulasHaveTheirShape) {
  // Each formula is shown in a chapter of its own, and its condition is evaluated in the page.
  // Heights grow downwards there, so b.bottom < a.bottom - 4 says that b stands more than 4 px
  // higher than a.
  static constexpr struct {
    const char *formula, *holds;  // a, b and c: the boxes of the elements with these ids
  } cases[] = {
      {"<msup><mi id='a'>C</mi> <mn id='b'>5</mn></msup>", "b.bottom < a.bottom - 4 && Math.abs(b.left - a.right) < 2"},
      {"<msub><mi id='a'>x</mi><mn id='b'>1</mn></msub>", "b.top > a.top + 4 && b.height < a.height"},
      {"<msubsup><mi>x</mi><mn id='b'>1</mn><mn id='a'>2</mn></msubsup>", "a.left === b.left && a.bottom <= b.top + 1"},
      {"<mfrac><mn id='a'>1</mn><mn id='b'>20</mn></mfrac>", "a.left === b.left && a.bottom <= b.top"},
      {"<munderover><mo>∑</mo><mn id='b'>0</mn><mi id='a'>n</mi></munderover>", "a.bottom + 10 < b.top"},
      {"<mfrac><mover><mi id='a'>x</mi><mo id='b'>¯</mo></mover><mn>2</mn></mfrac>",
       "b.width > 0 && b.bottom <= a.top"},
      {"<mfrac><mroot><mi id='a'>x</mi><mn id='b'>3</mn></mroot><mn>2</mn></mfrac>", "b.right < a.left"},
      {"<msup><mi id='a'>e</mi><mfrac><mi>x</mi><mn id='b'>2</mn></mfrac></msup>", "b.bottom < a.bottom - 4"},
      {"<msubsup><mrow/><mn>6</mn><mn id='b'>14</mn></msubsup><mi id='a'>C</mi>", "b.bottom < a.bottom - 4"},
      {"<msqrt id='a'><mi>x</mi></msqrt>", "drawn('a', '::after').webkitMaskImage.includes('svg')"},
      {"<mfenced id='a'><mn>1</mn><mn id='b'>2</mn></mfenced>",
       "/\\(.*,.*\\)/.test(drawn('a', '::before').content + drawn('b', '::before').content + drawn('a', "
       "'::after').content)"},
      {"<mo>[</mo><mtable><mtr id='c'><mtd id='a'>1</mtd></mtr><mtr><mtd id='b'>-2</mtd></mtr></mtable><mo>]</mo>",
       "a.left === b.left && a.bottom <= b.top && parseFloat(drawn('c', '::after', 2).height) > 1.5 * a.height"},
      {"<mi>f</mi><mo>(</mo><mi>x</mi><mo>,</mo><mfrac><mi id='a'>a</mi><mi id='b'>b</mi></mfrac><mo "
       "id='c'>)</mo><mo>=</mo><mn>1</mn>",
       "c.height === 0 && parseFloat(drawn('a', '::after', 2).height) > b.bottom - a.top - 4"},
      {"<mo>(</mo><mi>A</mi><mo id='c'>|</mo><mrow><mfrac><mi id='a'>B</mi><mi id='b'>C</mi></mfrac><mo>+</mo>"
       "<mn>1</mn></mrow><mo>)</mo>",
       "c.height > 0 && parseFloat(drawn('a', '::after', 3).height) > b.bottom - a.top - 4"},
      {"<mo id='a'>(</mo><mfrac><mn>1</mn><mn>2</mn></mfrac><msup><mo id='b'>)</mo><mn>3</mn></msup>",
       "a.height > 0 && a.height === b.height"},
      {"<mi>F</mi><msubsup><mo id='a'>|</mo><mn>0</mn><mfrac><mn>1</mn><mn>2</mn></mfrac></msubsup>", "a.height > 0"},
      {"<mfenced open='['><mrow><mtable><mtr><mtd><mo id='a'>-</mo> <mn id='b'>1</mn></mtd><mtd><mtext>where the one "
       "who looks at the sea from the tower in the west can tell how many ships are there in the evening</mtext></mtd>"
       "</mtr></mtable></mrow></mfenced>",
       "a.top === b.top"},
      {"<mtable style='color: red'><mtr><mtd id='a'><mn>1</mn><mspace width='30em'/></mtd><mtd id='b'><mspace "
       "width='30em'/><mn>2</mn></mtd></mtr></mtable>",
       "a.top === b.top && b.right < innerWidth"},
      {"<mtable><mtr><mtd>1</mtd><mtd id='a'>2</mtd></mtr><mtr><mtd id='b' columnspan='2'>and so</mtd></mtr></mtable>",
       "a.bottom <= b.top && b.left < a.left && Math.abs(a.right - b.right) < 1"},
      {"<mo>[</mo><mtable><mtr><mtd><mn id='a'>1</mn></mtd><mtd><mi id='c'>x</mi></mtd></mtr><mtr><mtd><mn "
       "id='b'>-300</mn></mtd><mtd>2</mtd></mtr></mtable><mo>]</mo>",
       "a.bottom <= b.top && Math.abs(a.left + a.right - b.left - b.right) < 2 && c.top === a.top && c.left > b.right"},
      {"<semantics><mrow><mi id='a'>x</mi></mrow><annotation id='b'>x</annotation></semantics>", "a.width > b.width"},
      {"<mmultiscripts><mi id='a'>C</mi><mprescripts/><none/><mn id='b'>14</mn></mmultiscripts>",
       "b.right <= a.left + 1 && b.bottom < a.bottom - 4"},
  };
  for (const auto& [formula, holds] : cases) {
    write("<p>So <math xmlns='http://www.w3.org/1998/Math/MathML'>" + std::string(formula) + "</math></p>");
    show("chapter");
    // An id that the formula lacks gives undefined, so cases need not have all three. drawn()
    // returns the computed style of a pseudo-element, on the element itself or as many parents
    // above it as `above` says; the drawn signs of roots and fences have no element to measure.
    page->run(
        "[a, b, c] = ['a', 'b', 'c'].map((id) => document.getElementById(id)?.getBoundingClientRect());"
        "drawn = (id, part, above = 0) => { let element = document.getElementById(id); "
        "for (; above > 0; --above) element = element.parentNode; return getComputedStyle(element, part); }");
    EXPECT_EQ(ask(holds), "true") << formula << ask("[a, b]");
  }
}

TEST_F(Paginator, SignsOfRootsAndFencesStandInTheirFormula) {
  for (const char* part : {"<msqrt><mn>3</mn></msqrt>", "<mfenced><mfrac><mi>a</mi><mi>b</mi></mfrac></mfenced>"}) {
    write("<p>Words</p><p>So <math xmlns='http://www.w3.org/1998/Math/MathML'><mfrac>" + std::string(part) +
          "<mn>2</mn></mfrac></math></p>");
    show("chapter", "{mx: 28, my: 40}");
    // Everything above y = 52 or left of x = 44 counts as margin. A sign placed by the page rather
    // than by its formula would darken it. The counts add up over the looks, so a dark pixel in
    // the margin of an earlier look still counts.
    int margin = 0, words = 0;  // dark pixels
    until([&] {
      const QImage now = seen();
      for (int y = 0; y < 80; ++y)
        for (int x = 0; x < 200; ++x) (y < 52 || x < 44 ? margin : words) += now.pixelColor(x, y).lightness() < 128;
      return words > 0;
    });
    EXPECT_EQ(margin, 0) << part;
  }
}

TEST_F(Paginator, AMarkChangesNoLetter) {
  const std::string line = "<p>Words, <i>slanted</i> and <a href='#x'>linked</a></p>";
  // Each of the two equal lines has 25 letters, so they take up 0 to 25 and 25 to 50 of the text,
  // and the last word 50 to 55.
  write(line + line + "<p>Words</p>");
  const std::pair<std::string, std::string> themes[] = {
      {"#ffffff", ""}, {"#000000", "bg: '#000000', fg: '#ffffff', link: '#8080ff', themed: true, dark: true, "}};
  for (const auto& [paper, look] : themes) {
    SCOPED_TRACE(paper);
    // Blue is given the colour of the paper, so the mark itself cannot be seen, and whatever
    // differs between the two lines must be the letters.
    show("chapter", "{" + look + "hl: {red: '#ff0000', blue: '" + paper + "'}}");
    // The red mark on the third line serves as a signal: once it is on the screen, the invisible
    // one has been painted as well.
    page->run("qvl.paint([{id: '', start: 25, end: 50, colour: 'blue'}, {id: '', start: 50, end: 55, colour: 'red'}])");
    const int first = sideOf(0), second = sideOf(1), third = sideOf(2);
    QImage now;
    until([&] {
      now = seen();
      // The corner shows that the paper has its colour, the second pixel that the red mark is
      // there; either could still be that of the chapter before.
      return now.pixelColor(0, 0) == QColor(paper.c_str()) && now.pixelColor(60, third + 2) == Qt::red;
    });
    int changed = 0;  // pixels of the second line, which is marked in the colour of the page
    for (int y = 0; y < 24; ++y)
      for (int x = 0; x < 600; ++x) changed += now.pixel(x, first + y) != now.pixel(x, second + y);
    EXPECT_LT(changed, 5);  // a mark may end in the last pixel of a letter or line
  }
}

TEST_F(Paginator, AMarkWithANoteShowsOnTheTextOfADrawing) {
  write(
      "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 70 90'><text y='20' font-size='9'><tspan>Sous le "
      "</tspan><tspan x='0,7,14,21' y='40'>vent</tspan></text></svg>");
  show("chapter", "{hl: {red: '#ff0000'}}");
  // The mark ends after 10 of the 12 letters, that is after "Sous le ve", and so reaches from one
  // tspan into the next, where each letter has a place of its own.
  page->run("qvl.paint([{id: 'a', start: 0, end: 10, colour: 'red', note: true}])");
  until([&] {
    const QImage now = seen();
    // Searches one column over the full height, since the drawing is scaled and the height of the
    // mark is not known beforehand.
    for (int y = 0; y < now.height(); ++y)
      if (now.pixelColor(100, y) == Qt::red) return true;
    return false;
  });
  // Letters that are placed one by one must still make up one word in the text.
  EXPECT_EQ(ask("qvl.text()"), "\"Sous le vent\"");
}

TEST_F(Paginator, AMarkWithANoteShowsInVerticalText) {
  book->files["chapter"] = {Author::document("<p>山路を登り</p><p>山路を登り</p>", directions[2]),
                            "application/xhtml+xml"};
  show("chapter", "{fg: '#000000', hl: {red: '#ff0000'}}");
  // Each paragraph has five letters, so the marks cover 0 to 5 and 5 to 10. Words and colour are
  // the same, and the note is the only difference.
  page->run(
      "qvl.paint([{id: '', start: 0, end: 5, colour: 'red'}, {id: '', start: 5, end: 10, colour: 'red', note: true}])");
  const int first = sideOf(0, "left"), second = sideOf(1, "left");
  QImage now;
  until([&] { return (now = seen()).pixelColor(first + 2, 60) == Qt::red; });
  // Compares equal strips, 24 px wide, of the two columns. Were they the same, the reader could
  // not tell that there is a note.
  EXPECT_NE(now.copy(first, 0, 24, 200), now.copy(second, 0, 24, 200));
}

TEST_F(Paginator, APageIsReadOutAsItIsSeen) {
  // Holds what is seen but not read and the reverse: the reading above the ruby, a hidden
  // paragraph, a line break that parts two words, and a picture that has words only in its alt
  // text.
  write(
      "<h1>The Wood</h1><p><b>I</b>t is <ruby>dark<rt>dahk</rt></ruby>.</p><p style='display: none'>Not here.</p>"
      "<p id='note'>Night<br/>falls.</p>"
      "<p style='break-before: column'>An owl</p><p style='break-before: column'>"
      "<img alt='A map' src='data:image/svg+xml,&lt;svg xmlns=&quot;http://www.w3.org/2000/svg&quot;/&gt;'/></p>");
  show("chapter");
  EXPECT_EQ(ask("qvl.spoken()"), "\"The Wood It is dark. Night falls.\"");
  // The page is the same as before, but the reading now starts at the target, so the title and the
  // first paragraph are left out.
  after("qvl.go({fragment: 'note'})");
  EXPECT_EQ(ask("qvl.spoken()"), "\"Night falls.\"");
  after("qvl.next()");
  EXPECT_EQ(ask("qvl.spoken()"), "\"An owl\"");
  after("qvl.next()");
  EXPECT_EQ(ask("qvl.spoken()"), "\"A map\"");
}

TEST_F(Paginator, ADrawingWithoutItsNamespaceIsText) {
  // In XHTML an svg without its namespace is an unknown element of HTML, so the engine draws
  // nothing and shows the words in it as ordinary text.
  write("<svg width='70' height='90'><text>Sous le vent</text></svg>");
  EXPECT_EQ(show("chapter")["quote"]["highlight"], Value("Sous le vent"));
}

TEST_F(Paginator, AChapterThatCannotBeLaidOutSaysSo) {
  write("<p>Words</p>");
  // Set by hand together with open(), because show() would wait for a position that does not come
  // here.
  page->onMessage = [this](const std::string& json) {
    json::Error error;
    ASSERT_TRUE(json::decode(json, heard.emplace_back(), error));
  };
  open("chapter");
  // The last argument is null in place of an object, so that the setup fails; the script must
  // report it with "failed" rather than stay silent.
  page->run("qvl.setup(1, {}, null, null)");  // as any other fault in it
  next("failed");
}

const std::string tall_picture = "<svg xmlns='http://www.w3.org/2000/svg' width='1000' height='2000'/>";

TEST_F(Paginator, APageInOnePieceIsFittedAndKeepsItsPaper) {
  book->files["tall.svg"] = {tall_picture, "image/svg+xml"};
  // The same drawing in different sizes: relative with a view box, in fixed pixels, or with a view
  // box alone.
  const auto drawing = [](const std::string& size) {
    return "<svg xmlns='http://www.w3.org/2000/svg' id='page' " + size + "><text y='20'>Sous le vent</text></svg>";
  };
  // Each page is twice as high as wide, by its viewport, its view box or its own pixels, which is
  // why one result fits all of them.
  const std::tuple<std::string, const char*, const char*> cases[] = {
      {Author::document("<meta name='viewport' content='width=1500, height=3000'/><p id='page' style='position: "
                        "absolute; margin: 0; width: 100vw; height: 3000px'>Words</p>"),
       "application/xhtml+xml", "{fixed: true, anchors: []}"},
      {drawing("width='100%' height='100%' viewBox='0 0 50 100'"), "image/svg+xml", "undefined"},
      {drawing("width='2000' height='4000'"), "image/svg+xml", "undefined"},
      {Author::document("<div>" + drawing("viewBox='0 0 50 100'") + "</div>"), "application/xhtml+xml", "undefined"},
      {Author::document("<h1 class='hidden'>Cover</h1><figure><img id='page' src='tall.svg'/></figure>"),
       "application/xhtml+xml", "undefined"},
  };
  for (const auto& [document, type, about] : cases) {
    SCOPED_TRACE(document);
    book->files["chapter"] = {document, type};
    page->setGround(0);
    EXPECT_EQ(show("chapter", "{bg: '#000000', fg: '#ffffff', themed: true, my: 40}", "null", about)["count"],
              Value(1));
    // With 40 px free above and below, 900 - 80 = 820 px are left for the height, half of it, 410,
    // for the width, and (700 - 410) / 2 = 145 on each side.
    EXPECT_EQ(ask("['x', 'y', 'width', 'height'].map((name) => "
                  "Math.round(document.getElementById('page').getBoundingClientRect()[name]))"),
              "[145,40,410,820]");
    EXPECT_EQ(ask("qvl.text().length < 20"), "true");
    until([&] {
      const QImage now = seen();
      // The first pixel lies on the picture, which keeps its white paper; the second, at x = 100,
      // lies left of its edge at 145 and has the reader's black ground.
      return now.pixelColor(350, 600) == Qt::white && now.pixelColor(100, 600) == Qt::black;
    });
  }
}

TEST_F(Paginator, AnEnlargedPictureIsReadPartByPart) {
  book->files["tall.svg"] = {tall_picture, "image/svg+xml"};
  write("<div><img src='tall.svg'/></div><div class='hidden'><img src='tall.svg'/></div>");
  // Of the window, 700 x 900, the picture takes 410 x 820; enlarged, two by two parts.
  const auto place = [&] {
    return ask("(({x, y, width}) => [x, y, width].map(Math.round))(document.images[0].getBoundingClientRect())");
  };
  // Enlarged, the picture measures 820 x 1640. Leftwards the parts go from right to left and from
  // top to bottom, so the end is the part at the lower left: x = 0 and y = 900 - 40 - 1640 = -780.
  show("chapter", "{zoom: 2, my: 40}", "{end: true}", "{leftwards: true, anchors: []}");
  EXPECT_EQ(place(), "[0,-780,820]");
  EXPECT_EQ(after("qvl.prev()")["progression"], Value(0)) << "it is still the same page";
  // One part back is the lower right one: x = 700 - 820 = -120, at the same height.
  EXPECT_EQ(place(), "[-120,-780,820]");
  after("qvl.prev()");
  EXPECT_EQ(place(), "[0,40,820]");
  // Leads to the upper right part, the first of the four. Before it nothing is left, so the next
  // step back gives the edge.
  after("qvl.prev()");
  page->run("qvl.prev()");
  EXPECT_EQ(next("edge")["dir"], Value("prev"));
  EXPECT_EQ(after("qvl.restyle({zoom: 1})")["count"], Value(1));
  EXPECT_EQ(place(), "[145,40,410]");
  // dispatchEvent() returns false if a listener has prevented the default: the picture must not be
  // dragged off while the reader moves about in it.
  EXPECT_EQ(ask("document.images[0].dispatchEvent(new Event('dragstart', {bubbles: true, cancelable: true}))"),
            "false");
}

TEST_F(Paginator, StripsOfAWebComicAreAsWideAsThePage) {
  book->files["strip.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='800' height='3600'/>", "image/svg+xml"};
  // A strip is 4.5 times as high as wide. At a width of 608 that makes 2736 px, more than three
  // windows of 900, so each takes four pages, and the second begins on page 4.
  write("<div><img src='strip.svg'/></div><div><img id='second' src='strip.svg'/></div>");
  EXPECT_EQ(show("chapter")["count"], Value(8));
  EXPECT_EQ(ask("new Set([...document.images].map(({width}) => width)).size + ' ' + document.images[0].width"),
            "\"1 608\"");
  EXPECT_EQ(after("qvl.go({fragment: 'second'})")["page"], Value(4));
  // The strips already have the width of the page, so larger letters must not enlarge them.
  EXPECT_EQ(after("qvl.restyle({scale: 1.5})")["count"], Value(8)) << "and there are no more of them than before";
}

TEST_F(Paginator, APictureAsHighAsThePageLeavesNoEmptyOneBeforeIt) {
  book->files["tall.svg"] = {tall_picture, "image/svg+xml"};
  write("<figure style='margin: 3em'><img src='tall.svg'/></figure><p>Words</p>");
  show("chapter");
  // The picture lies on the first page if its right edge is inside the window. Its margins of 3em
  // must not push it over to the next column, which would leave the first page empty.
  EXPECT_EQ(ask("(({right, bottom}) => right < innerWidth && bottom <= innerHeight - 32)"
                "(document.images[0].getBoundingClientRect())"),
            "true");

  for (const std::string display : {"block", "flex; flex-direction: column"}) {
    // The caption has three lines, for which the picture has to leave room on the same page,
    // however the figure arranges its parts.
    write("<figure style='display: " + display +
          "'><img src='tall.svg'/><figcaption>The tower<br/>at<br/>the sea</figcaption></figure><p>Words</p>");
    show("chapter");
    EXPECT_EQ(ask("(({right, bottom}) => right < innerWidth && bottom <= innerHeight - 32)"
                  "(document.querySelector('figcaption').getBoundingClientRect())"),
              "true")
        << display;
  }
}

TEST_F(Paginator, AMapStaysInSightWhileTheLettersGrow) {
  book->files["map.svg"] = {tall_picture, "image/svg+xml"};
  std::string words;
  for (int i = 0; i < 2000; ++i) words += "word ";
  write("<p>" + words + words + "</p><div class='new'><img src='map.svg'/></div><p class='new'>" + words + "</p>");
  show("chapter");
  // The first page is in the window, so the number of whole widths to the left of the map is the
  // number of turns that lead to it.
  page->run("{ const {left} = document.images[0].getBoundingClientRect(); map = Math.floor(left / innerWidth) }");
  const std::string on_page = "(({left}) => left > 0 && left < innerWidth)(document.images[0].getBoundingClientRect())";
  for (int pages = std::stoi(ask("map")); pages > 0; --pages) after("qvl.next()");
  EXPECT_EQ(ask(on_page), "true");
  // The text before the map takes up more pages at 2.5 and fewer at 0.8, so the number of its page
  // changes while the map has to stay in the window.
  for (const char* scale : {"2.5", "0.8"}) {
    after(std::string("qvl.restyle({scale: ") + scale + "})");
    EXPECT_EQ(ask(on_page), "true") << scale;
  }
}

TEST_F(Paginator, APictureIsThatOfTheBookNotOfTheWebPageThatItWas) {
  book->files["wide.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='900' height='300'/>", "image/svg+xml"};
  // By the rules of HTML the source element and the srcset would both win over src, and neither is
  // in the book. The natural width of 900 is that of the file in src.
  write(
      "<p>Words <picture><source srcset='https://example.com/a.png'/>"
      "<img src='wide.svg' srcset='https://example.com/b.png 300w'/></picture></p>");
  show("chapter");
  EXPECT_EQ(ask("document.images[0].naturalWidth"), "900");
}

TEST_F(Paginator, DrawingsHaveWhitePaperOnADarkPage) {
  // The book itself asks for no background, in a style attribute, which is stronger than an
  // ordinary rule of a style sheet. Black lines would vanish on the reader's black page, so the
  // white must win.
  write("<p>Words <img style='background: none' alt='A map' src='map.svg'/></p>");
  show("chapter", "{bg: '#000000', fg: '#ffffff', themed: true, dark: true}");
  EXPECT_EQ(
      ask("(({color, backgroundColor}) => color + ' on ' + backgroundColor)(getComputedStyle(document.images[0]))"),
      "\"rgb(0, 0, 0) on rgb(255, 255, 255)\"");
}

TEST_F(Paginator, ThePagesColoursLeaveNoWordsOnAPictureOfTheBook) {
  const char* const paper = "style='background: url(paper.png) white'";
  // Both have a picture as background, but only the first holds words. In the reader's colours
  // those words might not stand out from it, so it goes; the empty paragraph keeps its picture,
  // which is all it has.
  write("<div " + std::string(paper) + "><p>Words</p></div><p " + paper + "></p>");
  const char* const pictures =
      "[...document.querySelectorAll('[style]')].filter((e) => getComputedStyle(e).backgroundImage !== 'none').length";
  show("chapter", "{themed: true}");
  EXPECT_EQ(ask(pictures), "1");
  after("qvl.restyle({themed: false})");
  EXPECT_EQ(ask(pictures), "2");
}

TEST_F(Paginator, OnlyALinkHasTheColourOfOne) {
  // The first a is just an anchor: it has no href and must take the colour of the text, even
  // against its own style. The b within the real link must take the colour of the link.
  write("<h1><a id='one' style='color: blue'>One</a></h1><p><a href='#one'><b>Back</b></a></p>");
  show("chapter", "{fg: '#010101', link: '#020202', themed: true}");
  EXPECT_EQ(ask("[...document.querySelectorAll('a, b')].map((part) => getComputedStyle(part).color).join()"),
            "\"rgb(1, 1, 1),rgb(2, 2, 2),rgb(2, 2, 2)\"");
}

TEST_F(Paginator, NoPaleGroundLiesBehindALinkOnADarkPage) {
  write("<style>a { background: #ffffee }</style><p><a href='#x'>Linked</a></p>");
  show("chapter", "{bg: '#000000', fg: '#ffffff', link: '#8080ff', themed: true, dark: true}");
  int letters = 0, ground = 0;  // pixels
  // Starts the counts anew at each look and waits until the link is drawn in one colour or the
  // other, since an empty page would have no pale ground either.
  until([&] {
    const QImage now = seen();
    letters = ground = 0;
    for (int y = 0; y < 100; ++y)
      for (int x = 0; x < 200; ++x) {
        letters += now.pixelColor(x, y) == QColor("#8080ff");
        ground += now.pixelColor(x, y) == QColor("#ffffee");
      }
    return letters + ground > 0;
  });
  EXPECT_EQ(ground, 0);
}

TEST_F(Paginator, NoLettersAreLostOnADarkPage) {
  for (const std::string part : {"first-letter", "first-line", "before", "after"}) {
    // The first paragraph has black letters on white for this pseudo-element, the second has not.
    // In the reader's colours both must come out the same. The content has an effect for before
    // and after only.
    write("<style>p::" + part + " { font-style: normal; content: 'Written' } .own::" + part +
          " { color: #000; background: #fff; width: 2em }</style><p class='own'>Words</p><p>Words</p>");
    show("chapter", "{bg: '#000000', fg: '#ffffff', themed: true, dark: true}");
    const int first = sideOf(0), second = sideOf(1);
    QImage now;
    // The strip at the top of the window lies above the text and is empty; once the second
    // paragraph differs from it, the words are drawn and can be compared.
    until([&] { return (now = seen()).copy(0, second, 200, 24) != now.copy(0, 0, 200, 24); });
    EXPECT_TRUE(now.copy(0, first, 200, 24) == now.copy(0, second, 200, 24)) << part;
  }
}

TEST_F(Paginator, AnIndentLeavesAPictureInItsColumn) {
  book->files["wide.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='2000' height='300'/>", "image/svg+xml"};
  // The picture is made as wide as the column, and the indent, which is doubled by the scale,
  // would push it out on the right by that much.
  write("<p style='text-indent: 2em'><img src='wide.svg'/></p><p>Words</p>");
  show("chapter", "{scale: 2}");
  EXPECT_EQ(ask("document.images[0].getBoundingClientRect().right <= innerWidth - 24"), "true");
}

TEST_F(Paginator, PicturesAreMadeSmallerAsAWhole) {
  book->files["wide.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='900' height='300'/>", "image/svg+xml"};
  // The first four ask for more than the column holds or distort the picture, and must come back
  // to its own 900 : 300 = 3. The last one fits as it is, so its square stays.
  const char* const looks[] = {"height: 600px", "width: 1800px; height: 600px", "width: 100%; height: 600px",
                               "width: 1800px", "width: 9px; height: 9px"};
  std::string pictures;
  for (const std::string look : looks) pictures += "<p>Words <img src='wide.svg' style='" + look + "'/></p>";
  write(pictures);
  show("chapter");
  EXPECT_EQ(ask("[...document.images].map(({width, height}) => (width / height).toFixed()).join()"), "\"3,3,3,3,1\"");
}

TEST_F(Paginator, ALogoIsAsSmallAsItsBookMakesIt) {
  book->files["wide.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='900' height='300'/>", "image/svg+xml"};
  std::string pictures;
  for (const std::string look : {"max-width: 25%", "max-width: 90px", "max-height: 50px", "max-width: 95vw"})
    pictures += "<p>Words <img src='wide.svg' style='" + look + "'/></p>";
  write(pictures + "<div style='max-width: 60px'><p><img src='wide.svg' style='width: 100%'/></p></div>");
  show("chapter");
  const char* const sizes = "[...document.images].map(({width, height}) => [width, height]).join()";
  // The paragraphs are 576 px wide: 25 % gives 144, and 95vw, which is 665, is cut to 576. A
  // height of 50 gives 150 x 50, and the box of 60 px gives 60 x 20.
  EXPECT_EQ(ask(sizes), "\"144,48,90,30,150,50,576,192,60,20\"");
  after("qvl.restyle({scale: 1.5})");
  // Limits in pixels grow with the letters: 90 becomes 135, the height of 50 becomes 75, the box
  // of 60 becomes 90. Percentages follow the column, which is 604 wide now: a quarter is 151.
  EXPECT_EQ(ask(sizes), "\"151,50,135,45,225,75,604,201,90,30\"");
}

TEST_F(Paginator, ALogoAloneOnItsPageIsNoFullPagePicture) {
  book->files["wide.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='900' height='300'/>", "image/svg+xml"};
  // The first picture has no size of its own and fills the page between the margins: 700 - 2 * 28
  // = 644. The others were given one and keep it: a quarter of the 608 px column is 152, and a
  // height of 40 makes 120.
  for (const auto& [look, width] :
       {std::pair{"max-width: 100%", "644"}, {"width: 25%", "152"}, {"height: 40px", "120"}}) {
    write("<div><img src='wide.svg' style='" + std::string(look) + "'/></div>");
    show("chapter", "{mx: 28}");
    EXPECT_EQ(ask("Math.round(document.images[0].getBoundingClientRect().width)"), width);
  }
}

TEST_F(Paginator, ABoxGrowsWithItsLetters) {
  const std::string words = "The sea was calm and the ship went on.";
  book->files["chapter"] = {
      Author::document("<div>" + words + "</div><div style='max-height: 9px'>" + words + "</div><p>Words</p>",
                       "div { height: 50px }"),
      "application/xhtml+xml"};
  show("chapter");
  // The tops are rounded to tens of pixels, so that small differences between fonts do not matter.
  const char* const tops =
      "[...document.body.children].map((part) => Math.round(part.getBoundingClientRect().top / 10)).join()";
  // From 8 to 15 are the 50 px of the second box and the paragraph's margin of 16, so the
  // max-height of 9 px, in which no line has room, is not in force.
  EXPECT_EQ(ask(tops), "\"3,8,15\"");
  // The letters are four times as large and need several lines; a box that kept its 50 px would
  // let them run over what follows.
  after("qvl.restyle({scale: 4})");
  EXPECT_EQ(ask("[...document.querySelectorAll('div')].every((part) => part.offsetHeight > 150)"), "true");
}

TEST_F(Paginator, ALineOfVerticalTextIsAsLongAsItsBookMeansIt) {
  // In vertical text the height is the length of a line and the width the room for the lines, the
  // reverse of horizontal text.
  const char* const look = "body { writing-mode: vertical-rl } p { height: 200px; width: 50px }";
  book->files["chapter"] = {Author::document("<p>山路を登りながら、こう考えた。</p>", look), "application/xhtml+xml"};
  show("chapter", "{scale: 4}");
  EXPECT_EQ(ask("document.querySelector('p').offsetHeight"), "200");
  // Letters of 64 px fit three to a line of 200 px, so the 15 signs need five lines or more, far
  // beyond the 50 px of the book. This side has to grow while the length of the line stays.
  EXPECT_EQ(ask("document.querySelector('p').offsetWidth > 300"), "true");
}

TEST_F(Paginator, ADedicationStaysInTheMiddleOfItsPage) {
  // The box takes 98 % of the window's height. With the margins of the page that is more than one
  // page holds, so it must be limited or a second page would follow.
  write("<div style='display: flex; flex-direction: column; justify-content: center; min-height: 98vh'>To you</div>");
  EXPECT_EQ(show("chapter")["count"], Value(1));
  // Measures the words and not the box around them: their top lies at about five tenths of the
  // window.
  EXPECT_EQ(ask("(getSelection().selectAllChildren(document.querySelector('div')), "
                "Math.round(getSelection().getRangeAt(0).getBoundingClientRect().top / innerHeight * 10))"),
            "5");
}

TEST_F(Paginator, NumbersOfAListStandOnItsPage) {
  // Without padding the numbers hang out to the left of the list, into the margin of the page.
  const char* const look = "ol { margin: 0; padding: 0 }";
  book->files["chapter"] = {Author::document("<ol start='98'><li>Words</li><li>More</li></ol>", look),
                            "application/xhtml+xml"};
  const auto left = [this] { return std::stod(ask("document.querySelector('li').getBoundingClientRect().left")); };
  show("chapter", "{mx: 50}");
  EXPECT_EQ(left(), 50);  // there is room for them
  after("qvl.restyle({scale: 2.5})");
  // At 2.5 times the size the two digits and the dot no longer fit into the 50 px, so the list has
  // to move in: 2.5 * 16 * 1.6 = 64 px at least.
  EXPECT_GT(left(), 2.5 * 16 * 1.6);
}

TEST_F(Paginator, TwoLanguagesStayBesideEachOther) {
  std::string rows;
  // The longer text is once on the right and once on the left, and the last row has one side only,
  // so a float that is not kept within its row would move the following one.
  for (const char* row : {"<p class='left'>One</p><p class='right'>Un, deux</p>",
                          "<p class='left'>One, two, three</p><p class='right'>Un</p>", "<p class='left'>One</p>"})
    rows += "<div style='overflow: hidden'>" + std::string(row) + "</div>";
  const char* const look = ".left { float: left; width: 2em } .right { float: right; width: 2em }";
  book->files["chapter"] = {Author::document(rows, look), "application/xhtml+xml"};
  show("chapter");
  // The paragraphs in the order of the document: a and b are the first row, c and d the second, e
  // the third. Equal tops within a row and growing ones between rows show that the pairs have
  // stayed together.
  EXPECT_EQ(ask("(([a, b, c, d, e]) => a === b && b < c && c === d && d < e)"
                "([...document.querySelectorAll('p')].map((p) => p.getBoundingClientRect().top))"),
            "true");
}

TEST_F(Paginator, WordsThatLayOverThePageCanBeRead) {
  write(
      "<div style='height: 1px'><h1 style='position: absolute; color: #fff'>On a picture</h1></div><p>Words</p>"
      "<section xmlns:e='http://www.idpf.org/2007/ops' e:type='footnotes' hidden=''>"
      "<aside e:type='footnote' style='display: none'>A note</aside></section>"
      "<div xmlns:e='http://www.idpf.org/2007/ops' e:type='footnote' style='display: flex'><b>1</b><p>Beside "
      "it</p></div>");
  show("chapter", "{fg: '#010203'}");
  // The title was white for the picture beneath it. That is not there, so the title takes the
  // colour of the text, 1, 2, 3.
  EXPECT_EQ(ask("getComputedStyle(document.querySelector('h1')).color"), "\"rgb(1, 2, 3)\"");
  // The title was out of the flow above a box of 1 px and would cover the words; it has to take up
  // its own room now.
  EXPECT_EQ(ask("(([title, words]) => title.bottom <= words.top)"
                "([...document.querySelectorAll('h1, p')].map((element) => element.getBoundingClientRect()))"),
            "true");
  // An element that is not displayed has no boxes. One box means that the note is shown, although
  // its section is hidden and it has display: none.
  EXPECT_EQ(ask("document.querySelector('aside').getClientRects().length"), "1");
  // A note that was visible already keeps the display its book has given it.
  EXPECT_EQ(ask("getComputedStyle(document.querySelector('b').parentElement).display"), "\"flex\"");
}

TEST_F(Paginator, WhiteTitlesStayWhiteOnADarkBannerOnly) {
  const char* const look =
      "div { height: 99px; background: #000 } .paper { background: #fff } h1 { position: absolute; color: #fff }";
  // Three white titles: one on a black banner, one on a box with white paper, and one within a
  // section that lay over the page without a ground of its own. Only the first can be read in
  // white.
  const char* const body =
      "<div><span><h1>One</h1></span></div><div class='paper'><h1>On a picture</h1></div>"
      "<section style='position: absolute'><h1 style='position: static'>Within what lay there</h1></section>";
  book->files["chapter"] = {Author::document(body, look), "application/xhtml+xml"};
  show("chapter");
  EXPECT_EQ(ask("[...document.querySelectorAll('h1')].map((title) => getComputedStyle(title).color).join()"),
            "\"rgb(255, 255, 255),rgb(0, 0, 0),rgb(0, 0, 0)\"");
  // The banner keeps its height, for its title still lies on it and needs no room in the flow.
  EXPECT_EQ(ask("document.querySelector('div').offsetHeight"), "99");
}

TEST_F(Paginator, WhatWasDrawnForADarkPageIsSeenOnAnyOther) {
  // White letters, a rule of 1 px and boxes before and after the text, all made for the dark
  // ground of the html element. The pseudo-elements differ in one thing that counts: only the one
  // after has a height.
  const char* const look =
      "html { background: #123 } p { color: #fff } hr { border: 0; height: 1px; background: #aaa } "
      "p::before, p::after { content: ''; background: #eee } p::after { height: 8px; background: #aaa }";
  book->files["chapter"] = {Author::document("<p>Part One</p><hr/>", look), "application/xhtml+xml"};
  show("chapter", "{fg: '#010203'}");
  EXPECT_EQ(ask("getComputedStyle(document.querySelector('p')).color"), "\"rgb(1, 2, 3)\"");
  after("qvl.restyle({themed: true})");
  // A background 1 px high is a drawn line, not a ground for words, so it takes the colour of the
  // text instead of being removed.
  EXPECT_EQ(ask("getComputedStyle(document.querySelector('hr')).backgroundColor"), "\"rgb(1, 2, 3)\"");
  const std::string ground = "getComputedStyle(document.querySelector('p'), '::";
  EXPECT_EQ(ask(ground + "after').backgroundColor"), "\"rgb(1, 2, 3)\"");
  EXPECT_EQ(ask(ground + "before').backgroundColor"), "\"rgba(0, 0, 0, 0)\"") << "it may lie behind words";
}

TEST_F(Paginator, WhatCannotBeSeenHasNoPageAtTheEnd) {
  // The word "First" fills page one. Blank paragraphs, an empty box and line breaks add no page,
  // neither at the end nor before words that follow; a rule, an audio player or words do. Each
  // ending is tried in the three directions of text.
  const std::pair<std::string, int> cases[] = {
      {"<p class='new'>&#160;</p><p class='new'> </p>", 1},     {"<div style='block-size: 3000px'></div>", 1},
      {"<p class='new'>&#160;</p><hr class='new'/>", 2},        {"<p class='new'><audio controls=''/></p>", 2},
      {"<p class='new'>&#160;</p><p class='new'>Words</p>", 2}, {"<pre>Words" + std::string(90, '\n') + " </pre>", 1},
  };
  for (const char* look : directions)
    for (const auto& [ending, pages] : cases) {
      book->files["chapter"] = {Author::document("<p>First</p>" + ending, look), "application/xhtml+xml"};
      EXPECT_EQ(show("chapter")["count"], Value(pages)) << look << ending;
    }
}

TEST_F(Paginator, WhatTheBookBeginsOnANewPageDoesSo) {
  // Two pages: the break before the first heading has nothing in front of it, and the one after
  // the box meets the one before the section, which together make one. A break to a right-hand
  // page adds no blank page either.
  write(
      "<h2 style='page-break-before: always'>One</h2><div style='page-break-after: always'><p>Words</p></div>"
      "<section style='break-before: right'><p>For you</p></section><p style='break-before: avoid'>Words</p>");
  EXPECT_EQ(show("chapter")["count"], json::Value(2));

  const std::string begin = "<a id='a'></a><h2 style='page-break-before: always'>One</h2><p>Words</p>";
  // The empty box at the start and the blank paragraph in the middle both ask for a break, and the
  // headings after them ask as well. Counted one by one these breaks would give empty pages.
  write("<div style='page-break-after: always'></div>" + begin + "<p style='page-break-after: always'> </p>" + begin);
  EXPECT_EQ(show("chapter")["count"], json::Value(2)) << "and no empty one";

  // Neither an inline anchor nor a hidden box begins a page, whatever break it asks for.
  const std::string aside = "<a style='break-before: page'></a><div style='display: none; break-before: page'></div>";
  // Page one is the first heading with its words, page two the second one, and page three what
  // follows the box.
  write("<div style='break-after: page'>" + begin + aside + begin + "</div><p>Words</p>");
  EXPECT_EQ(show("chapter")["count"], json::Value(3)) << "also within another, and behind what begins none itself";

  write("<h1>Part One</h1><div style='page-break-after: always'></div><h2>One</h2><p>Words</p>");
  EXPECT_EQ(show("chapter")["count"], json::Value(2)) << "also right behind a heading";

  // The empty anchor stands before the heading that breaks, so its own box could stay at the end
  // of page 0, where a link to it would show the wrong page.
  write("<p>Words</p>" + begin);
  show("chapter");
  EXPECT_EQ(after("qvl.go({fragment: 'a'})")["page"], json::Value(1)) << "with the anchor that stands before it";
}

TEST_F(Paginator, ATableOfSeveralPagesStandsBetweenItsNeighbours) {
  std::string rows, lines;
  for (int i = 0; i < 90; ++i) {
    rows += "<tr><td>Ishmael</td><td>" + std::to_string(i) + "</td></tr>";
    lines += "<div>" + std::to_string(i) + "</div>";
  }
  // The same length in two forms: 90 rows that can be parted from each other, and a single cell of
  // 90 lines that has to be divided within.
  for (const std::string& text : {rows, "<tr><td>" + lines + "</td></tr>"}) {
    write("<p>Before<table xmlns=''/></p><table>" + text + "</table><p>After</p>");  // one is none of HTML
    show("chapter");
    // An element that goes over several pages has one box on each. The first box is taken of the
    // first three names and the last one of the final cell, as `i < 3` decides.
    page->run(
        "[before, after, first, last] = ['p', 'body > p:last-child', 'td', 'tr:last-child > td'].map("
        "(name) => [...document.querySelector(name).getClientRects()]).map((boxes, i) => boxes.at(i < 3 ? 0 : -1))");
    EXPECT_EQ(ask("first.left < innerWidth && first.top >= before.bottom"), "true") << text.substr(0, 50);
    // Twice the window's width means the third page or a later one, so the table does span pages,
    // and the paragraph behind it must begin below the end of the table, not beside it.
    EXPECT_EQ(ask("after.left > 2 * innerWidth && after.top >= last.bottom"), "true") << text.substr(0, 50);
  }
}

// Else marks, links and stored places would be those of other rows.
TEST_F(Paginator, RowsStandWhereTheEngineSaysTheyDo) {
  std::string lines, pictures, matrices, column;
  for (int i = 0; i < 9; ++i) column += "<mtr><mtd>0</mtd></mtr>";
  for (int i = 0; i < 400; ++i) {
    const std::string number = std::to_string(i);
    lines += "<tr><td>" + number + "</td><td>Ishmael</td></tr>";
    // Pictures and matrices are high, so their tables end with row 20, that is after 21 rows; 21
    // pictures of 300 px come to 6300 px already.
    if (i > 20) continue;
    pictures += "<tr><td>" + number + "</td><td><div style='block-size: 300px; break-inside: avoid'/></td></tr>";
    matrices += "<mtr><mtd>" + number + "</mtd><mtd><mo>[</mo><mtable>" + column + "</mtable><mo>]</mo></mtd></mtr>";
  }
  for (const std::string& text :
       {"<table>" + lines + "</table>",
        "<style>tr { display: table-row } .not { display: none }</style><table><tr class='not'><td/></tr>" + lines +
            "</table>",
        "<table><tbody>" + pictures + "</tbody></table>",
        "<p><math xmlns='http://www.w3.org/1998/Math/MathML'><mtable>" + matrices + "</mtable></math></p>"}) {
    write("<p>Before</p>" + text);
    // Makes sure that the table goes over many pages; on a single one the check below would prove
    // little.
    EXPECT_GT(show("chapter")["count"].natural(), 5u);
    // Scrolls to the page of each cell and asks the engine which element is at its centre. Listed
    // are cells whose box says one place while they are drawn at another. A cell of the hidden row
    // must have no box.
    EXPECT_EQ(ask(R"([...document.querySelectorAll("td, math > mtable > * > mtd")].filter((cell) => {
                    if (cell.closest(".not")) return cell.getClientRects().length;
                    scrollTo(innerWidth * Math.floor((cell.getBoundingClientRect().x + scrollX) / innerWidth), 0);
                    const {x, y, width, height} = cell.getBoundingClientRect();
                    return !cell.contains(document.elementFromPoint(x + width / 2, y + height / 2));
                  }).map((cell) => cell.textContent))"),
              "[]")
        << text.substr(0, 100);
  }
}

TEST_F(Paginator, ATextWithoutADirectionHasThatOfItsLetters) {
  // Hebrew without a dir attribute. The heading is set to the left, which for text read from the
  // right would be its end.
  const std::string text = "<h1 style='text-align: left'>פרק א</h1><p>טוב שם משמן טוב (Kohelet 7).</p>";
  write(text);
  show("chapter");
  // Measures the words by a range, since the box of the heading is as wide as the column: they
  // must stand in the right half.
  EXPECT_EQ(ask("(range = new Range(), range.selectNodeContents(document.querySelector('h1')), "
                "range.getBoundingClientRect().left > innerWidth / 2)"),
            "true");
  // A direction that the book states itself wins over that of the letters.
  write("<div dir='ltr'>" + text + "</div>");
  show("chapter");
  EXPECT_EQ(ask("getComputedStyle(document.querySelector('p')).direction"), "\"ltr\"");
}

// They arrive after the engine has laid out the text for the first time.
TEST_F(Paginator, PagesAreCountedInTheBooksOwnLetters) {
  // Takes the first monospaced font of the system as the font of the book. In it the letters i and
  // l are as wide as the others, so a text full of them needs clearly more room.
  QString font;
  for (QDirIterator fonts("/usr/share/fonts", {"*Mono*.ttf"}, QDir::Files, QDirIterator::Subdirectories);
       fonts.hasNext() && font.isEmpty();)
    font = fonts.next();
  // Without such a font the test fails here instead of passing for want of a difference.
  ASSERT_FALSE(font.isEmpty()) << "no wide font here";
  QFile file(font);
  ASSERT_TRUE(file.open(QFile::ReadOnly));
  book->files["wide.ttf"] = {file.readAll().toStdString(), "font/ttf"};
  std::string text;
  for (int i = 0; i < 3000; ++i) text += "illicit ";
  write("<p>" + text + "</p>");
  const auto narrow = *show("chapter")["count"].natural();
  write("<style>@font-face { font-family: wide; src: url(wide.ttf) } p { font-family: wide }</style><p>" + text +
        "</p>");
  const auto wide = *show("chapter")["count"].natural();
  // At least a quarter more pages: if the narrow text has 20, the other must have more than 25.
  // Pages counted before the font had come would give nearly the same number twice.
  EXPECT_GT(wide, narrow * 5 / 4);
  // Laying out once more changes nothing, so the first count was already made with the final
  // letters.
  EXPECT_EQ(after("qvl.restyle({})")["count"], Value(wide));
}

// Three pages, with a word on each that stands nowhere else.
const std::string three =
    "<p>First <b id='none' class='hidden'>secret</b> <a name='there' href='#third'>link</a></p>"
    "<p class='new'>Second <i id='second'>slanted</i> and again  again, as before</p>"
    "<p class='new' id='third'>Third <a href='http://example.com/a%20b' target='_blank'>out</a> again</p>";

TEST_F(Paginator, AChapterIsSeenFirstAtItsPlace) {
  book->files["late.ttf"] = {"", "font/ttf"};
  write("<style>@font-face { font-family: late; src: url(late.ttf) } p { font-family: late }</style>" + three);
  page->onMessage = [this](const std::string& json) {
    json::Error error;
    ASSERT_TRUE(json::decode(json, heard.emplace_back(), error));
  };
  // Loads without show(), which would wait for the position and miss the state before it.
  open("chapter");
  page->run("qvl.setup(1, {}, {fragment: 'third'})");
  // While the font is loading the chapter is transparent, so the reader does not see it jump from
  // its start to the target.
  EXPECT_EQ(ask("[document.fonts.status, getComputedStyle(document.documentElement).opacity]"), R"(["loading","0"])");
  EXPECT_EQ(next("position")["page"], Value(2));
  EXPECT_EQ(ask("getComputedStyle(document.documentElement).opacity"), "\"1\"");
}

TEST_F(Paginator, TextOfAnyUnitFollowsTheReadersSize) {
  // Sizes by a keyword, in points, in pixels and with !important, in a sheet of its own and within
  // a media rule: none of these follows the size of the root element by itself.
  book->files["book.css"] = {"body { font-size: medium } @media screen { .print { font: 12pt/14pt serif !important } }",
                             "text/css"};
  std::string text;
  for (int i = 0; i < 3000; ++i) text += "letters ";
  for (const char* look : {"", "class='print'", "style='font-size: 16px; line-height: 20px'"}) {
    SCOPED_TRACE(look);
    write("<link rel='stylesheet' href='book.css'/><p " + std::string(look) + ">" + text + "</p>");
    const auto count = *show("chapter")["count"].natural();
    // Letters twice as large take about four times the area, so more than 2.5 times the pages is a
    // careful bound: 10 pages must become more than 25.
    EXPECT_GT(*after("qvl.restyle({scale: 2})")["count"].natural(), count * 5 / 2);
    after("qvl.restyle({scale: 1})");
  }
}

TEST_F(Paginator, LettersAreAsLargeAsTheirBookMeansThem) {
  // 62.5 % of 16 px makes a root of 10 px, and 1.6rem of that is 16 px again. At scale 2 the
  // paragraph must have 32 px. The label within the drawing keeps its 12 px.
  const char* const look = "html { font-size: 62.5% } p { font-size: 1.6rem } text { font-size: 12px }";
  const char* const body =
      "<p>Words</p><svg xmlns='http://www.w3.org/2000/svg' width='99' height='50'><text y='20'>Label</text></svg>";
  book->files["chapter"] = {Author::document(body, look), "application/xhtml+xml"};
  show("chapter", "{scale: 2}");
  EXPECT_EQ(ask("[...document.querySelectorAll('p, text')].map((words) => getComputedStyle(words).fontSize).join()"),
            "\"32px,12px\"");
}

TEST_F(Paginator, TargetsLeadToTheirPage) {
  write(three);
  show("chapter");
  static constexpr struct {
    // A fragment that is found wins over end; one that is hidden leads to the page around it. If
    // it is missing, the progression counts, and with nothing to go by the result is page 0. Of
    // several equal words the ones around them decide, or the nearness to the progression. An
    // empty quote counts as none.
    const char* target;
    // Counted from 0: the words First, Second and Third stand on pages 0, 1 and 2.
    int page;
  } cases[] = {
      {"{fragment: 'third'}", 2},
      {"{fragment: 'there', end: true}", 0},
      {"{fragment: 'none', end: true}", 0},
      {"{fragment: 'missing', progression: 0.5}", 1},
      {"{quote: {before: 'and ', highlight: 'again', after: ' again'}, end: true}", 1},
      {"{quote: {before: 'out', highlight: 'again'}}", 2},  // as it is stored
      {"{quote: {before: 'of another edition', highlight: 'Third', after: ''}}", 2},
      {"{quote: {highlight: 'again'}, progression: 0.9}", 2},
      {"{quote: {highlight: ''}, end: true}", 2},
      {"{quote: null, fragment: null, progression: 1, end: false}", 2},
      {"{quote: {highlight: 'missing'}}", 0},
  };
  for (const auto& [target, page] : cases)
    EXPECT_EQ(after("qvl.go(" + std::string(target) + ")")["page"], Value(page)) << target;
}

TEST_F(Paginator, APlaceHasTheLastAnchorOfTheContentsBeforeIt) {
  write(three);
  // The contents know three anchors, of which the chapter lacks one. The first page lies before
  // the others, so it has no anchor.
  EXPECT_EQ(show("chapter", "{}", "null", "{anchors: ['second', 'missing', 'third']}")["anchor"], Value(""));
  EXPECT_EQ(after("qvl.next()")["anchor"], Value("second"));
  EXPECT_EQ(after("qvl.next()")["anchor"], Value("third"));
  EXPECT_EQ(show("chapter", "{}", "{progression: 0.5}", "{anchors: ['missing', 'second']}")["anchor"],
            Value("missing"));
  // A selection has an anchor of its own, found from where it begins and not from the start of the
  // page.
  EXPECT_EQ(ask("(getSelection().selectAllChildren(document.querySelector('i')), qvl.selection().anchor)"),
            "\"second\"");
  EXPECT_EQ(after("qvl.go({fragment: 'second'})")["anchor"], Value("second"));
}

// A book's own page of contents may know the headings by other names than the contents do.
TEST_F(Paginator, APlaceSaysWhetherAChapterBeginsThere) {
  // The anchor "other" is unknown to the contents but stands at the very beginning of a heading
  // that they know, so it counts as the start of that chapter. The note after it does not, though
  // it is on the same page.
  write(three + "<h2 id='fourth'> <a id='other'/>Fourth</h2><p id='note'>1. A note</p>");
  show("chapter", "{}", "null", "{anchors: ['second', 'fourth']}");
  // Compared with true, so that a position without the field counts like one that says false.
  for (const auto& [id, isChapter] : {std::pair("other", true), {"note", false}, {"second", true}, {"third", false}})
    EXPECT_EQ(after("qvl.go({fragment: '" + std::string(id) + "'})")["chapter"] == Value(true), isChapter) << id;
}

TEST_F(Paginator, TabGoesOverTheLinksOfThePageAndThenLeavesIt) {
  // The last page now has two links, "out" and "back"; the page before it has none.
  write(three + "<p><a href='#second'>back</a></p>");
  show("chapter", "{}", "{end: true}");
  const auto tab = [&](const char* shift) {
    return ask("(dispatchEvent(new KeyboardEvent('keydown', {key: 'Tab', shiftKey: " + std::string(shift) +
               "})), document.activeElement.textContent)");
  };
  EXPECT_EQ(tab("false"), "\"out\"");
  EXPECT_EQ(tab("false"), "\"back\"");
  tab("false");
  // After the last link the focus leaves the page and the program is told the direction, so that
  // it can go on to its own controls.
  EXPECT_EQ(next("leave")["dir"], Value("next"));
  EXPECT_EQ(tab("true"), "\"out\"");
  EXPECT_EQ(after("qvl.prev()")["page"], Value(1));
  // There is no link on this page, so the first Tab leaves it at once, backwards because of Shift.
  tab("true");
  EXPECT_EQ(next("leave")["dir"], Value("prev"));
}

TEST_F(Paginator, ClicksTurnPagesUnlessSomethingIsThere) {
  write(three + "<a href='#second' style='display: block; height: 90vh'>a page in a link</a>");
  show("chapter");
  // Sends the click to whatever element lies at that point, as the engine would, or to the body if
  // there is none. `at` may be anything that has an x and a y, such as the box of an element.
  const auto click = [&](const std::string& at) {
    page->run("{ const at = " + at +
              "; (document.elementFromPoint(at.x, at.y) ?? document.body).dispatchEvent(new MouseEvent('click', "
              "{clientX: at.x, clientY: at.y, bubbles: true, cancelable: true})) }");
  };
  click("{x: 0.25 * innerWidth, y: 600}");
  // The message gives the place as a share of the width, so a quarter of it comes back as 0.25,
  // whatever the size of the window.
  EXPECT_NEAR(next("tap")["at"].number().value_or(0), 0.25, 0.01);
  const std::string link = "document.querySelectorAll('a')";
  click(link + "[0].getBoundingClientRect()");
  const Value inside = next("link");
  EXPECT_EQ(inside["path"], Value("chapter"));
  EXPECT_EQ(inside["fragment"], Value("third"));
  after("qvl.go({fragment: 'third'})");
  click(link + "[1].getBoundingClientRect()");
  EXPECT_EQ(next("link")["address"], Value("http://example.com/a%20b"));
  after("qvl.go({end: true})");
  // The point is within a link that fills 90 % of the window's height. Such a link must not take
  // away the room for turning pages, so this is a tap, at 600 / 700 = 0.86.
  click("{x: 600, y: 400}");
  EXPECT_GT(next("tap")["at"].number().value_or(0), 0.7);

  // The number of a note is hit some pixels beside it.
  write("<p>word<sup style='font-size: 8px'><a href='#50%'>1</a></sup> and a <a href='#two'>link</a></p>");
  show("chapter");
  const auto beside = [&](const std::string& number, const char* pixels) {
    click("{x: " + link + "[" + number + "].getBoundingClientRect().right + " + pixels + ", y: " + link + "[" + number +
          "].getBoundingClientRect().top + 5}");
  };
  // 9 px beside the small number still counts as a hit, 14 px do not, and for a link of ordinary
  // size 5 px are too far already.
  beside("0", "9");
  // A per cent sign with no digits after it is no valid escape, and decoding it strictly would
  // throw; it has to come through as it is.
  EXPECT_EQ(next("link")["fragment"], Value("50%"));
  beside("0", "14");
  next("tap");
  beside("1", "5");
  next("tap");
  write(three);
  show("chapter");

  after("qvl.go({})");
  page->run(
      "qvl.paint([{id: 'bad', start: 4, end: 4}, {id: 'late', start: 4, end: 4000}, "
      "{id: 'around', start: 0, end: 20, colour: 'blue'}, {id: 'first', start: 0, end: 5, colour: 'blue', note: "
      "true}])");
  // The empty range and the one that reaches beyond the text leave no highlight behind and do not
  // keep the others from being painted.
  EXPECT_EQ(ask("[...CSS.highlights.keys()]"), R"(["qvl-hl-blue","qvl-hl-note"])");
  // The negative indent puts the first line up to 16 px to the left of its paragraph's box, so the
  // point lies on a letter and yet outside the box. Of two marks that overlap there, the shorter
  // one is meant.
  click("{x: document.querySelector('p').getClientRects()[0].x - 10, y: 70}");  // the first line hangs out
  EXPECT_EQ(next("mark")["id"], Value("first"));
}

// Its first click has turned the page when the second comes.
TEST_F(Paginator, ADoubleClickSelectsItsWordAndTurnsTwoPagesBesideTheText) {
  write(three);
  show("chapter");
  // Sends a press and a click with the given number in `detail`, which is how the engine tells the
  // second click of a double one. The 3 px bring the point inside the box.
  const auto click = [&](int count, const std::string& at) {
    page->run("{ const {x, y} = " + at + "; for (const type of ['mousedown', 'click']) document.body.dispatchEvent(" +
              "new MouseEvent(type, {detail: " + std::to_string(count) +
              ", clientX: x + 3, clientY: y + 3, bubbles: true, cancelable: true})) }");
  };
  const std::string word = "document.querySelector('p').getClientRects()[0]", blank = "{x: 600, y: 600}";
  // It is clicked above its letters.
  page->run("document.querySelector('p').style.lineHeight = 3; first = " + word);
  click(1, "first");
  next("tap");
  // Turns the page as the program does on a tap. The word is now on another page than the one
  // where the second click falls.
  EXPECT_EQ(after("qvl.next()")["page"], Value(1));
  click(2, "first");
  // The script goes back to the page of the first click and selects the word that was under it
  // there.
  EXPECT_EQ(next("position")["page"], Value(0));
  EXPECT_EQ(ask("getSelection().toString()"), "\"First\"");

  after("qvl.clearSelection(); qvl.go({})");
  click(1, blank);
  next("tap");
  after("qvl.next()");
  // Beside the text there is no word to select, so the second click is one more tap and the reader
  // gets two turns.
  click(2, blank);
  EXPECT_GT(next("tap")["at"].number().value_or(0), 0.7);
  EXPECT_EQ(ask("getSelection().toString()"), "\"\"");

  // In the middle the first click hides the controls, and the second one brings them back.
  after("qvl.go({fragment: 'second'})");
  page->run("second = document.getElementById('second'), second.parentNode.style.textAlign = 'center'");
  for (const int count : {1, 2}) {
    click(count, "second.getBoundingClientRect()");
    // The second tap is flagged as a repetition, which the first one lacks, so the program can
    // tell the two apart.
    EXPECT_EQ(next("tap")["again"], count == 2 ? Value(true) : Value());
    page->run("getSelection().selectAllChildren(second)");  // as the engine does before the second click ends
  }
  // The selection made in between must not have been reported.
  EXPECT_TRUE(heard.empty());
}

TEST_F(Paginator, MarkedLettersKeepTheirColour) {
  for (const char* beside : {"", "<table><tr><td>cell</td></tr></table>", "<div style='display: flex'>box</div>",
                             "<div style='display: grid'>box</div>"}) {
    SCOPED_TRACE(beside);
    write("<p>MMMMMMMMMM</p>" + std::string(beside));
    // The mark is half transparent: blue over white paper gives a red of about 127 and a full
    // blue, which is what the first count below looks for. The letters are pure red.
    show("chapter", "{bg: '#ffffff', fg: '#ff0000', scale: 2.5, themed: true, hl: {blue: '#0000ff80'}}");
    page->run("qvl.paint([{id: 'mark', start: 0, end: 10, colour: 'blue'}])");
    int blue = 0, black = 0;
    until([&] {
      blue = black = 0;
      const QImage now = seen();
      for (int y = 0; y < 200; ++y)
        for (int x = 0; x < now.width(); ++x) {
          const QColor pixel = now.pixelColor(x, y);
          blue += pixel.blue() > 200 && pixel.red() < 150;
          // Near-black pixels, which neither the letters nor the mark nor the paper contain. They
          // would show that the colour of the letters was lost under the mark.
          black += pixel.red() < 40 && pixel.blue() < 40;
        }
      return blue > 1000;
    });
    EXPECT_EQ(black, 0);
  }
}

TEST_F(Paginator, ASelectionIsTheSameTextAsAMark) {
  // In each of five random chapters 59 ranges go there and back. In a text of 5000 letters, i = 1
  // starts at 7919 % 5000 = 2919 and ends at 2919 + 1 + 31 = 2951; ends are cut at the length of
  // the text. A stored highlight relies on both directions agreeing to the letter.
  for (unsigned round = 1; round <= 5; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    book->files["chapter"] = {Author(support::seed() + round).chapter(directions[round % 3]), "application/xhtml+xml"};
    show("chapter");
    // Paints random ranges, selects what is painted, and compares.
    EXPECT_EQ(ask(R"((() => {
      const length = qvl.text().length, wrong = [];
      for (let i = 1; i < 60; ++i) {
        const start = i * 7919 % length, end = Math.min(start + 1 + i * 31 % 200, length);
        qvl.paint([{id: "", start, end, colour: "blue"}]);
        const [range] = CSS.highlights.get("qvl-hl-blue");
        getSelection().removeAllRanges();
        getSelection().addRange(range);
        const found = qvl.selection();
        if (found?.start !== start || found.end !== end) wrong.push([start, end, found]);
      }
      qvl.clearSelection();
      return wrong;
    })())"),
              "[]");
  }
}

TEST_F(Paginator, ASelectionLeavesOutHowItsWordsAreRead) {
  write(
      "<p "
      "id='p'><ruby>毎朝<rp>(</rp><rt>まいあさ</rt><rp>)</rp></ruby>、<ruby>新聞<rt>しんぶん</rt></"
      "ruby>を読む。Er&#173;zählung</p>");
  show("chapter");
  // Selecting gives no value, so the comma makes the text of the selection the answer. The
  // readings, their brackets and the soft hyphen are all missing from it.
  EXPECT_EQ(ask("(getSelection().selectAllChildren(document.getElementById('p')), qvl.selection().text)"),
            "\"毎朝、新聞を読む。Erzählung\"");
  // The clipboard goes another way than the script's answer and must hold the same words.
  EXPECT_EQ(copied().text(), "毎朝、新聞を読む。Erzählung");
}

TEST_F(Paginator, ASelectionHasTheHighBracketsOfAFormula) {
  write(
      "<p><math xmlns='http://www.w3.org/1998/Math/MathML'><mo>[</mo><mn>0</mn><mo>,</mo><mfrac><mn>1</mn><mn>2</mn>"
      "</mfrac><mo>)</mo></math> is half open</p>");
  show("chapter");
  // The high brackets are drawn in place of the letters, yet the letters must still be in the
  // selected text; the parts of the fraction come on lines of their own.
  EXPECT_EQ(ask("(getSelection().selectAllChildren(document.querySelector('p')), qvl.selection().text)"),
            R"("[0,\n1\n2\n) is half open")");
  // Asks the engine for the text under a point just inside the drawn bracket, halfway down. It
  // must be the bracket's own letter, so that a selection can begin there.
  EXPECT_EQ(
      ask("(({left, top, height}) => document.caretRangeFromPoint(left + 1, top + height / 2).startContainer.data)"
          "(document.querySelector('[qvl-open]').getBoundingClientRect())"),
      "\"[\"");  // where the mouse goes down on it
}

TEST_F(Paginator, ASelectionLeavesOutTheNumbersOfNotes) {
  // Numbers of notes are known by their type, by standing high, by brackets or by their class.
  // Kept are the number of a page, an exponent, and the letters of "1st", though these are a link
  // and stand high. Small print alone does not make a link a note.
  static constexpr const char* cases[][2] = {
      {"He left.<a xmlns:e='http://www.idpf.org/2007/ops' e:type='noteref' href='#n'>12</a> She", "He left. She"},
      {"He left.<sup><a href='#n'>*</a></sup> She", "He left. She"},
      {"He <a href='#n'><sup>[2]</sup></a> left ... <a href='#n'><sup>[3]</sup></a>, once", "He left ..., once"},
      {"He left.<a href='#n'>[2]</a> She", "He left. She"},
      {"He left.<a class='footnote-reference' href='#n'>2</a> She", "He left. She"},
      {"<span style='font-size: small'>See <a href='#n'>12</a>.<sup><a href='#n'>3</a></sup></span>", "See 12."},
      {"See page <a href='#n'>12</a>, m<sup>2</sup> and 1<sup><a href='#n'>st</a></sup>", "See page 12, m2 and 1st"},
  };
  for (const auto& [words, quote] : cases) {
    write("<p>" + std::string(words) + "</p>");
    show("chapter");
    EXPECT_EQ(ask("(getSelection().selectAllChildren(document.querySelector('p')), qvl.selection().text)"),
              '"' + std::string(quote) + '"');
  }
}

TEST_F(Paginator, ACopiedPassageComesWithoutTheColoursOfThePage) {
  write("<p id='p'>Call me <i>Ishmael</i>.</p>");
  show("chapter");
  // Uses ask() and not run(), because it waits for the answer: the selection is made before the
  // key is sent. The 0 is just a value to return.
  ask("(getSelection().selectAllChildren(document.getElementById('p')), 0)");
  const QMimeData& passage = copied();
  EXPECT_EQ(passage.text(), "Call me Ishmael.");
  // With HTML on the clipboard another program would paste the reader's colours along with the
  // words.
  EXPECT_FALSE(passage.hasHtml());
}

TEST_F(Paginator, AFinishedSelectionIsReportedUntilItGoes) {
  write(three);
  show("chapter");
  page->run("getSelection().selectAllChildren(document.querySelector('p')); dispatchEvent(new MouseEvent('mouseup'))");
  EXPECT_GT(next("selection")["box"]["w"].number().value_or(0), 30);
  page->run("qvl.next()");  // as by the wheel
  // Turning away takes the selection out of sight, so an empty box is reported, and before the
  // position; the queue is read in that order.
  EXPECT_TRUE(next("selection")["box"].is_null());
  next("position");
  after("qvl.prev()");
  // The selection itself has lived on, and back on its page it is reported again.
  EXPECT_GT(next("selection")["box"]["w"].number().value_or(0), 30);
  page->run("getSelection().selectAllChildren(document.body); dispatchEvent(new MouseEvent('mouseup'))");
  // The box is limited to the window of 700 px, although the selection goes over three pages.
  EXPECT_LE(next("selection")["box"]["w"].number().value_or(1e9), 700) << "what lies on other pages counts, too";
  page->run("dispatchEvent(new KeyboardEvent('keyup', {key: 'a'}))");  // as after Ctrl+A
  EXPECT_GT(next("selection")["box"]["w"].number().value_or(0), 30);
  // The press, then what happens between, then the click: a click that ends a selection must be
  // told from one that turns the page.
  const auto click = [this](const char* ending) {
    page->run("dispatchEvent(new MouseEvent('mousedown')); " + std::string(ending) +
              "; document.body.dispatchEvent(new MouseEvent('click', {clientX: 1, clientY: 600, bubbles: true}))");
  };
  // This click has ended the selection, so the only message is the empty box and no tap follows.
  click("qvl.clearSelection()");  // as the engine does between the two
  EXPECT_TRUE(next("selection")["box"].is_null());
  click("");
  EXPECT_LT(next("tap")["at"].number().value_or(1), 0.3);
  EXPECT_TRUE(heard.empty()) << "the click that ended the selection turned a page, too";
}

TEST_F(Paginator, ThePageTurnsWhenTheMouseThatSelectsRestsBelowIt) {
  write(three);
  show("chapter");
  page->run("getSelection().selectAllChildren(document.querySelector('p'))");
  // The main button is held and the pointer is 5 px above the lower edge. Nothing is sent after
  // this one event, so the page has to turn by itself while the mouse rests.
  EXPECT_EQ(after("dispatchEvent(new MouseEvent('mousemove', {buttons: 1, clientY: innerHeight - 5}))")["page"],
            Value(1));
  EXPECT_EQ(ask("getSelection().toString()"), "\"First link\"") << "which goes on from there";
}

// The focus, and a selection drawn past the edge, make the engine scroll by itself.
TEST_F(Paginator, ThePageIsNeverLeftBetweenTwoPages) {
  write(three);
  show("chapter");
  // The engine gives the focus to an element properly only in an active window, and that takes a
  // moment.
  window.activateWindow();
  until([&] { return window.isActiveWindow(); });
  page->focus();
  // The second link is on the last page. The engine scrolls to it by its own rules, and the script
  // has to make a whole page of that and report it.
  EXPECT_EQ(after("document.querySelectorAll('a')[1].focus()")["page"], Value(2));
  // 1000 px lie between page 1, at 700, and page 2, at 1400, and nearer to page 1. The script must
  // return to the page that was open and not round to the nearest.
  page->run("scrollTo(1000, 0)");
  until([&] { return ask("scrollX / innerWidth") == "2"; });
}

TEST_F(Paginator, AWindowThatChangesItsSizeKeepsThePlace) {
  std::string text;
  // Each word occurs once, so equal quotes mean the same place.
  for (int i = 0; i < 3000; ++i) text += "word" + std::to_string(i) + " ";
  write("<p>" + text + "</p>");
  show("chapter");
  const Value place = after("qvl.go({progression: 0.6})");
  auto* const widget = window.findChild<QWidget*>();
  // The place must come through seven changes in a row. If each layout took its own first word as
  // the new place, the words would drift away step by step.
  for (const int width : {650, 600, 550, 500, 560, 640, 700}) {
    widget->resize(width, 900);
    EXPECT_EQ(next("position")["quote"], place["quote"]) << width;
  }
  EXPECT_EQ(after("qvl.go({progression: 0.6})"), place);
}

TEST_F(Paginator, ASmallerWindowKeepsWhatTheReaderWentTo) {
  std::string text;
  // The target is in the middle of the text, so on most layouts it is not the first word of its
  // page.
  for (int i = 0; i < 900; ++i) text += i == 150 ? "<b id='aim'>Here</b> " : "word" + std::to_string(i) + " ";
  write("<p>" + text + "</p>");
  show("chapter");
  auto* const widget = window.findChild<QWidget*>();
  for (const char* const target : {"{fragment: 'aim'}", "{quote: {highlight: 'Here'}}"}) {
    after(std::string("qvl.go(") + target + ")");
    // Smaller windows divide the page on which the target was, and the target may then lie on a
    // later part than the page's first word. What was asked for must stay in sight, not the top of
    // the old page.
    for (const int height : {600, 400, 200, 900}) {
      widget->resize(700, height);
      next("position");
      // A result of 0 means that the word is in the window now; 1 would put it on the next page
      // and -1 on the one before.
      EXPECT_EQ(ask("Math.floor(document.getElementById('aim').getBoundingClientRect().left / innerWidth)"), "0")
          << target << height;
    }
  }
}

}  // namespace
