#include <QDirIterator>
#include <QScreen>
#include <QTimer>
#include <random>

#include "core/features/reader/anchor.h"
#include "tests/app/shell/pages/page.h"

using namespace pages;
using json::Value;

namespace {

// Chapters as nobody would write them, but somebody has.
class Author {
 public:
  explicit Author(unsigned seed) : random_(seed) {}

  std::string chapter() {
    std::string body;
    for (int blocks = 5 + upTo(25); blocks > 0; --blocks) body += block(0);
    return document(body);
  }
  static std::string document(const std::string& body) {
    return "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/><style>p { margin: 1em; text-indent: -1em }"
           ".left { float: left; width: 40% } .hidden { display: none } .new { break-before: column }</style></head>"
           "<body>" +
           body + "</body></html>";
  }

 private:
  int upTo(int most) { return std::uniform_int_distribution(0, most)(random_); }

  std::string words(int most) {
    static constexpr const char* known[] = {
        "the",  "sea",    "was",  "calm",         "and the ship", "went on.\n",
        "Qu'",  "über",   "\t  ", "&amp;",        "<b>bold</b>",  "<i> slanted </i>",
        "日本", "\u00A0", "📚📖", "— she said —", "<br/>",        "<sup>1</sup>"};
    std::string text;
    for (int count = 1 + upTo(most); count > 0; --count) {
      text += known[upTo(std::size(known) - 1)];
      if (upTo(9)) text += ' ';
      if (!upTo(5)) text += std::to_string(upTo(100000));
    }
    return text;
  }

  std::string block(int depth) {
    switch (upTo(depth < 2 ? 11 : 4)) {
      case 0: return "<p class='hidden'>" + words(30) + "</p>\n";
      case 1: return "<h2 class='new'>" + words(5) + "</h2>";
      case 2: return "<pre>" + words(40) + "</pre>";
      case 5: return "<div class='left'>" + block(depth + 1) + "</div>\n";
      case 6: return "<div style='margin: 0 -3em'>" + block(depth + 1) + block(depth + 1) + "</div>";
      case 7: {
        std::string rows;
        for (int count = 1 + upTo(12); count > 0; --count)
          rows += "<tr><td>" + words(20) + "</td><td>" + words(60) + "</td></tr>\n";
        return "<table>" + rows + "</table>";
      }
      case 8: return "<ul><li>" + words(10) + "</li>\n<li>" + block(depth + 1) + "</li></ul>";
      case 9: return "<div style='height: " + std::to_string(upTo(1500)) + "px'></div>";
      default: return "<p>" + words(200) + "</p>\n \n";
    }
  }
  std::mt19937 random_;
};

struct Paginator : WebPage {
  void write(const std::string& body) { book->files["chapter"] = {Author::document(body), "application/xhtml+xml"}; }
};

TEST_F(Paginator, EveryPageIsFoundAgain) {
  for (unsigned seed = 1; seed <= 15; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    const std::string chapter = Author(seed).chapter();
    book->files["chapter"] = {chapter, "application/xhtml+xml"};
    Value place = show("chapter");
    const auto count = *place["count"].natural();

    Value text;
    json::Error error;
    ASSERT_TRUE(json::decode(ask("qvl.text()"), text, error));
    EXPECT_EQ(features::squash(*text.text()), features::squash(features::xhtml_text(chapter))) << "marks would move";

    for (std::uint64_t page = 0; page < count; ++page) {
      SCOPED_TRACE("page " + std::to_string(page) + " of " + std::to_string(count));
      if (page > 0) place = after("qvl.next()");
      ASSERT_EQ(place["page"], Value(page));
      const std::string progression = json::encode(place["progression"]);
      const std::string kept = "{progression: " + progression + ", quote: " + json::encode(place["quote"]) + "}";
      EXPECT_EQ(after("qvl.go({progression: " + progression + "})"), place);
      EXPECT_EQ(after("qvl.go(" + kept + ")"), place);
      if (page != count / 2 || place["quote"].is_null()) continue;

      const Value larger = after("qvl.restyle({scale: 1.4})");
      EXPECT_EQ(larger["quote"], place["quote"]);
      EXPECT_EQ(after("qvl.go(" + kept + ")")["page"], larger["page"]);
      after("qvl.go(" + kept + ")");
      after("qvl.restyle({scale: 1})");
      EXPECT_EQ(after("qvl.go(" + kept + ")"), place);
    }
    page->run("qvl.next()");
    EXPECT_EQ(next("edge")["dir"], Value("next"));
  }
}

// They arrive after the engine has laid out the text for the first time.
TEST_F(Paginator, PagesAreCountedInTheBooksOwnLetters) {
  QString font;
  for (QDirIterator fonts("/usr/share/fonts", {"*Mono*.ttf"}, QDir::Files, QDirIterator::Subdirectories);
       fonts.hasNext() && font.isEmpty();)
    font = fonts.next();
  if (font.isEmpty()) GTEST_SKIP() << "no wide font here";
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
  EXPECT_GT(wide, narrow * 5 / 4);
  EXPECT_EQ(after("qvl.restyle({})")["count"], Value(wide));
}

TEST_F(Paginator, TextOfAnyUnitFollowsTheReadersSize) {
  book->files["book.css"] = {"body { font-size: medium } @media screen { .print { font: 12pt/14pt serif !important } }",
                             "text/css"};
  std::string text;
  for (int i = 0; i < 3000; ++i) text += "letters ";
  for (const char* look : {"", "class='print'", "style='font-size: 16px; line-height: 20px'"}) {
    SCOPED_TRACE(look);
    write("<link rel='stylesheet' href='book.css'/><p " + std::string(look) + ">" + text + "</p>");
    const auto count = *show("chapter")["count"].natural();
    EXPECT_GT(*after("qvl.restyle({scale: 2})")["count"].natural(), count * 5 / 2);
    after("qvl.restyle({scale: 1})");
  }
}

// Three pages, with a word on each that stands nowhere else.
const std::string three =
    "<p>First <b id='none' class='hidden'>secret</b> <a name='there' href='#third'>link</a></p>"
    "<p class='new'>Second <i id='second'>slanted</i> and again  again, as before</p>"
    "<p class='new' id='third'>Third <a href='http://example.com/a%20b' target='_blank'>out</a> again</p>";

TEST_F(Paginator, TargetsLeadToTheirPage) {
  write(three);
  show("chapter");
  static constexpr struct {
    const char* target;
    int page;
  } cases[] = {
      {"{fragment: 'third'}", 2},
      {"{fragment: 'there', end: true}", 0},
      {"{fragment: 'none', end: true}", 0},
      {"{fragment: 'missing', progression: 0.5}", 1},
      {"{quote: {before: 'and ', highlight: 'again', after: ' again'}, end: true}", 1},
      {"{quote: {before: 'of another edition', highlight: 'Third', after: ''}}", 2},
      {"{quote: {highlight: 'again'}, progression: 0.9}", 2},
      {"{quote: {highlight: ''}, end: true}", 2},
      {"{quote: null, fragment: null, progression: 1, end: false}", 2},
      {"{quote: {highlight: 'missing'}}", 0},
  };
  for (const auto& [target, page] : cases)
    EXPECT_EQ(after("qvl.go(" + std::string(target) + ")")["page"], Value(page)) << target;
}

TEST_F(Paginator, ClicksTurnPagesUnlessSomethingIsThere) {
  write(three + "<a href='#second' style='display: block; height: 90vh'>a page in a link</a>");
  show("chapter");
  const auto click = [&](const std::string& at) {
    page->run("{ const at = " + at +
              "; (document.elementFromPoint(at.x, at.y) ?? document.body).dispatchEvent(new MouseEvent('click', "
              "{clientX: at.x, clientY: at.y, bubbles: true, cancelable: true})) }");
  };
  for (const auto& [x, zone] : {std::pair(0.29, "left"), {0.31, "center"}, {0.69, "center"}, {0.71, "right"}}) {
    click("{x: " + std::to_string(x) + " * innerWidth, y: 600}");
    EXPECT_EQ(next("tap")["zone"], Value(zone));
  }
  const std::string link = "document.querySelectorAll('a')";
  click(link + "[0].getBoundingClientRect()");
  const Value inside = next("link");
  EXPECT_EQ(inside["path"], Value("chapter"));
  EXPECT_EQ(inside["fragment"], Value("third"));
  after("qvl.go({fragment: 'third'})");
  click(link + "[1].getBoundingClientRect()");
  EXPECT_EQ(next("link")["address"], Value("http://example.com/a%20b"));
  after("qvl.go({end: true})");
  click("{x: 600, y: 400}");
  EXPECT_EQ(next("tap")["zone"], Value("right"));

  after("qvl.go({})");
  page->run(
      "qvl.paint([{id: 'bad', start: 4, end: 4}, {id: 'late', start: 4, end: 4000}, "
      "{id: 'first', start: 0, end: 5, colour: 'blue', note: true}])");
  EXPECT_EQ(ask("[...CSS.highlights.keys()]"), R"(["qvl-hl-blue","qvl-hl-note"])");
  click("{x: document.querySelector('p').getClientRects()[0].x - 10, y: 70}");  // the first line hangs out
  EXPECT_EQ(next("mark")["id"], Value("first"));
}

TEST_F(Paginator, MarkedLettersKeepTheirColour) {
  for (const char* beside : {"", "<table><tr><td>cell</td></tr></table>", "<div style='display: flex'>box</div>",
                             "<div style='display: grid'>box</div>"}) {
    SCOPED_TRACE(beside);
    write("<p>MMMMMMMMMM</p>" + std::string(beside));
    show("chapter", "{bg: '#ffffff', fg: '#ff0000', scale: 2.5, themed: true, hl: {blue: '#0000ff80'}}");
    page->run("qvl.paint([{id: 'mark', start: 0, end: 10, colour: 'blue'}])");
    int blue = 0, black = 0;
    until([&] {
      blue = black = 0;
      const QImage seen = window.screen()->grabWindow(window.winId()).toImage();
      for (int y = 0; y < 200; ++y)
        for (int x = 0; x < seen.width(); ++x) {
          const QColor pixel = seen.pixelColor(x, y);
          blue += pixel.blue() > 200 && pixel.red() < 150;
          black += pixel.red() < 40 && pixel.blue() < 40;
        }
      QTimer::singleShot(20, &window, [] {});
      return blue > 1000;
    });
    EXPECT_EQ(black, 0);
  }
}

TEST_F(Paginator, ASelectionIsTheSameTextAsAMark) {
  for (unsigned seed = 1; seed <= 5; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    book->files["chapter"] = {Author(seed).chapter(), "application/xhtml+xml"};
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

TEST_F(Paginator, AFinishedSelectionIsReportedUntilItGoes) {
  write(three);
  show("chapter");
  page->run("getSelection().selectAllChildren(document.querySelector('p')); dispatchEvent(new MouseEvent('mouseup'))");
  EXPECT_GT(next("selection")["box"]["w"].number().value_or(0), 30);
  const auto click = [this](const char* ending) {
    page->run("dispatchEvent(new MouseEvent('mousedown')); " + std::string(ending) +
              "; document.body.dispatchEvent(new MouseEvent('click', {clientX: 1, clientY: 600, bubbles: true}))");
  };
  click("qvl.clearSelection()");  // as the engine does between the two
  EXPECT_TRUE(next("selection")["box"].is_null());
  click("");
  EXPECT_EQ(next("tap")["zone"], Value("left"));
  EXPECT_TRUE(heard.empty()) << "the click that ended the selection turned a page, too";
}

// The Tab key, and a selection drawn past the edge, make the engine scroll by itself.
TEST_F(Paginator, ThePageIsNeverLeftBetweenTwoPages) {
  write(three);
  show("chapter");
  QApplication::setActiveWindow(&window);
  page->focus();
  EXPECT_EQ(after("document.querySelectorAll('a')[1].focus()")["page"], Value(2));
  page->run("scrollTo(1000, 0)");
  until([&] { return ask("scrollX / innerWidth") == "2"; });
}

TEST_F(Paginator, AWindowThatChangesItsSizeKeepsThePlace) {
  std::string text;
  for (int i = 0; i < 3000; ++i) text += "word" + std::to_string(i) + " ";
  write("<p>" + text + "</p>");
  show("chapter");
  const Value place = after("qvl.go({progression: 0.6})");
  auto* const widget = window.findChild<QWidget*>();
  for (const int width : {650, 600, 550, 500, 560, 640, 700}) {
    widget->resize(width, 900);
    EXPECT_EQ(next("position")["quote"], place["quote"]) << width;
  }
  EXPECT_EQ(after("qvl.go({progression: 0.6})"), place);
}

}  // namespace
