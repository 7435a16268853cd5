/*
 * Drives the PDF side of the reader window without a screen: a fake document of short text lines
 * is opened in a Probe, keys, mouse and touch are played into it, and the tests look at the model,
 * the fakes and what the window shows. Opening the file and reading a page's letters are both
 * answered later, so a test sees their effect only once the fixture has settled. Gestures are
 * mostly given in the page's own points and turned into window points from where the paper lies at
 * that moment. Since the letters sit on a grid of 10 points, the x values of a drag tell which
 * words it takes.
 */
#include "app/ui/reader/window.h"

#include "tests/app/ui/reader/reader.h"
#include "view/input.h"
#include "view/probe.h"
#include "view/touch.h"
#include "view/tree.h"

namespace app {
namespace {

// Pages of one line each. Its letters are 10 points wide and high, and begin 10 points from the corner. The process
// that draws and reads answers when `work` is run.
struct LinePages final : PdfPages {
  // The empty second line gives a page without text between two that have some.
  std::vector<std::string> lines{"the salt road", "", "over the hills"};
  // Holds the answers of letters() until PdfScreen::settle() runs them, which lets a test keep a
  // page's text back.
  std::vector<Action> work;
  // While it is empty it equals no page number, so no page is too costly by default.
  std::optional<std::uint32_t> costly;
  Size paper{200, 100};
  double scale = 0;  // of the last picture
  bool draws = true;

  std::uint32_t count() const override { return std::uint32_t(lines.size()); }
  Size size(std::uint32_t) const override { return paper; }
  // The pointer is not null and shares ownership of a single char, so it passes for a picture, but
  // there is no Bitmap behind it and it must not be read. With `draws` off the result is empty, as
  // for a page whose picture is not ready.
  Picture image(std::uint32_t, double drawn_at) override {
    scale = drawn_at;
    const auto drawn = std::make_shared<char>();
    return draws ? Picture(drawn, reinterpret_cast<const Bitmap*>(drawn.get())) : Picture();
  }
  bool isTooCostly(std::uint32_t page) const override { return page == costly; }
  // The letter at index i covers x from 10 + 10i to 20 + 10i, and y from 10 to 20. In "the salt
  // road" the s has index 4, so "salt" reaches from 50 to 90 and "road" from 100 to 140. Spaces
  // get no box but still count in the index.
  void letters(std::uint32_t page, std::function<void(PdfText)> answer) override {
    PdfText text{.text = lines[page]};
    for (std::uint32_t i = 0; i < text.text.size(); ++i)
      if (text.text[i] != ' ') text.letters.push_back({{i, i + 1}, {10.0 + 10 * i, 10, 10, 10}});
    // The text is built now and moved into the answer, so changing `lines` later does not alter an
    // answer that is already waiting.
    work.push_back([answer = std::move(answer), text = std::move(text)] { answer(text); });
  }
  void texts(std::function<void(std::vector<std::string>)>) override {}
};

}  // namespace

struct PdfScreen : Reader {
  std::shared_ptr<LinePages> pages = std::make_shared<LinePages>();
  std::shared_ptr<ReaderModel> model = make({}, 3);
  std::unique_ptr<Probe> window;

  // Set up `pages` and the fakes before calling this, because it settles and so loads the first
  // page.
  Probe& show() {
    // The answer is posted and reads `pages` only when the loop runs, so the window is first built
    // without a document. A null `pages` is passed on as a file that failed to open.
    const OpenPdf open = [this](const std::filesystem::path&, const auto& answer) {
      loop.post([this, answer] { answer(pages); });
    };
    window = std::make_unique<Probe>(ReaderWindow{model, {.pdf = open}}, Size{600, 700});
    settle();
    return *window;
  }
  // One round can cause work for the next: the opened file leads to a request for letters, and
  // their answer to a new layout. Hence three rounds. With `works` false the answers stay queued,
  // and the next full settle() delivers them.
  void settle(bool works = true) {
    for (int i = 0; i < 3; ++i) {
      loop.run_steps();
      // The queue is emptied before its steps run, so a step that asks for more letters adds to a
      // new queue and not to the one being walked.
      if (works && pages)
        for (const Action& step : std::exchange(pages->work, {})) step();
      window->settle();
    }
  }
  // Finds the paper anew at each call, so it follows zoom, scrolling and page turns, but a point
  // kept from earlier goes stale. It divides by the default paper of 200 by 100, so tests with
  // another paper size have to use place() instead. The model counts pages from 0, their names
  // from 1.
  Point at(double x, double y) {  // of the page's own points
    const std::uint32_t page = model->position->locator.page.value_or(0);
    const Rect paper = window->place("Page " + std::to_string(page + 1));
    return {paper.x + x * paper.w / 200, paper.y + y * paper.h / 100};
  }
  // The closing settle() also delivers text that was held back until then.
  void drag(Point from, Point to) {
    Input& input = window->tree().input();
    input.pointer({.kind = PointerEvent::press, .at = from});
    input.pointer({.kind = PointerEvent::move, .at = to});
    input.pointer({.kind = PointerEvent::release, .at = to});
    settle();
  }
  Cursor cursor(Point at) {
    window->tree().input().pointer({.kind = PointerEvent::hover, .at = at});
    return window->cursor();
  }
  // A missing page gives 99, which no test expects, so it can't pass for the first page.
  std::uint32_t page() const { return model->position->locator.page.value_or(99); }
  std::string quote() const { return model->position->locator.text.value_or(model::TextQuote()).highlight; }
};

TEST_F(PdfScreen, TurnsPagesAndSaysWhereItIs) {
  Probe& window = show();
  EXPECT_EQ(*model->pageCount, 3u);
  EXPECT_EQ(page(), 0u);
  EXPECT_EQ(quote(), "the salt road");
  window.key("Left");
  EXPECT_EQ(page(), 0u);
  window.key("Right");
  EXPECT_EQ(page(), 1u);
  EXPECT_FALSE(model->position->locator.text);
  // The second press has no page left to turn to, so the page stays at 2.
  window.key("Right").key("Right");
  EXPECT_EQ(page(), 2u);
  EXPECT_TRUE(model->position->locator.at_end);
  // A page past the end leads to the last one, and a locator without a page to the first.
  model->go({.page = 9});
  EXPECT_EQ(page(), 2u);
  model->go({});
  EXPECT_EQ(page(), 0u);
}

TEST_F(PdfScreen, EachNotchOfTheWheelTurnsAPage) {
  Probe& window = show();
  window.scroll("Page 1", 60);
  EXPECT_EQ(page(), 1u);
  // Moving 40 one way is too little to turn. If the amounts were simply added up, 40 - 40 - 20
  // would leave -20, also too little. The page turns back because a change of direction drops what
  // was gathered before, so -40 and -20 count together as 60.
  window.scroll("Page 2", 40).scroll("Page 2", -40);
  EXPECT_EQ(page(), 1u);
  window.scroll("Page 2", -20);
  EXPECT_EQ(page(), 0u);
}

TEST_F(PdfScreen, AThumbTurnsPagesAndBringsTheControlsBack) {
  fakes.reader.links[0] = {{.x = 10, .y = 40, .w = 30, .h = 10, .page = 2}};
  Probe& window = show().with(touchMode, true);
  const auto tap = [&](Point at) {
    window.click(at);
    settle();
    return page();
  };
  EXPECT_EQ(tap(at(190, 15)), 1u);
  EXPECT_EQ(tap(at(5, 90)), 0u);
  EXPECT_EQ(tap(at(20, 45)), 2u) << "the link, which lies in the zone of the page before";
  // This point is in the window's own coordinates, since it lies outside the page.
  EXPECT_EQ(tap({10, 480}), 1u) << "beside the paper";
  // A tap in the middle zone turns no page but switches the controls, first off and then on again.
  for (const bool shown : {false, true}) {
    EXPECT_EQ(tap(at(100, 15)), 1u);
    EXPECT_EQ(model->chromeVisible, shown);
  }

  window.swipe(at(100, 15), at(60, 20));
  settle();
  EXPECT_EQ(page(), 2u);
  // Only the first of these turns a page. The second moves just 10 points, and the third goes 75
  // down but 2 across.
  window.swipe(at(60, 15), at(100, 15)).swipe(at(60, 15), at(70, 15)).swipe(at(60, 15), at(62, 90));
  settle();
  EXPECT_EQ(page(), 1u);
  EXPECT_FALSE(*model->editing);

  window.with(touchMode, false);
  EXPECT_EQ(tap(at(190, 15)), 1u) << "the mouse selects text";
}

TEST_F(PdfScreen, AFingerThatRestsTakesAWordAndMoreByMoving) {
  // On paper 30 points high the middle is (100, 15), which lies on the line of text, at the r of
  // "road". A press on the middle of "Page 1" therefore finds a word.
  pages->paper = {200, 30};
  Probe& window = show().with(touchMode, true);
  window.longPress("Page 1").menu().press("Copy");
  EXPECT_EQ(computer.desktop.copied, "road");

  const Rect paper = window.place("Page 1");
  const Point middle{paper.x + paper.w / 2, paper.y + paper.h / 2};
  Input& input = window.tree().input();
  input.touch({.kind = PointerEvent::press, .at = middle});
  // The finger must rest before it moves, or the gesture would not start a selection. It then goes
  // a fifth of the width, 40 points, to x = 60, the a of "salt". The word first taken stays whole
  // while the other end follows letter by letter.
  window.wait(std::chrono::seconds(1));
  for (const auto kind : {PointerEvent::move, PointerEvent::release})
    input.touch({.kind = kind, .at = {middle.x - paper.w / 5, middle.y}});
  window.menu().press("Copy");
  EXPECT_EQ(computer.desktop.copied, "alt road");
}

TEST_F(PdfScreen, SelectedTextIsHighlightedAndAClickEditsIt) {
  Probe& window = show();
  drag(at(50, 15), at(90, 15));
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.copied, "salt");
  window.contextMenu("Page 1").menu("Highlight").press("Green");
  settle();
  ASSERT_EQ(fakes.library.highlights.size(), 1u);
  EXPECT_EQ(fakes.library.highlights[0].text, "salt");
  EXPECT_EQ(fakes.library.highlights[0].colour, "green");

  // 120 lies in "road", which is not marked, and 70 in "salt", which is.
  window.click(at(120, 15));
  EXPECT_FALSE(*model->editing);
  window.click(at(70, 15));
  ASSERT_TRUE(*model->editing);
  EXPECT_EQ(model->editing->text, "salt");
  window.close();

  drag(at(10, 15), at(40, 15));
  window.key("Ctrl+Shift+H");
  settle();
  EXPECT_EQ(fakes.library.highlights.size(), 2u);
}

TEST_F(PdfScreen, APhraseWithinAMarkedLineIsMarkedAndOpenedByItself) {
  Probe& window = show();
  // The whole line is marked first and "salt" inside it second. Where both cover a point, the
  // click must open the inner one; at 120 only the line is left.
  for (const auto& [from, to] : {std::pair(10, 140), {50, 90}}) {
    drag(at(from, 15), at(to, 15));
    window.key("Ctrl+Shift+H");
    settle();
  }
  ASSERT_EQ(fakes.library.highlights.size(), 2u);
  EXPECT_EQ(fakes.library.highlights[1].text, "salt");
  for (const auto& [x, text] : {std::pair(70, "salt"), {120, "the salt road"}}) {
    window.click(at(x, 15));
    ASSERT_TRUE(*model->editing);
    EXPECT_EQ(model->editing->text, text);
    window.close();
  }
  drag(at(50, 15), at(90, 15));
  window.key("Escape");
  EXPECT_FALSE(model->isClosed) << "it ends the selection";
  window.key("Escape");
  EXPECT_TRUE(model->isClosed);
}

TEST_F(PdfScreen, PassagesAreChosenAndMarkedByKeysAlone) {
  pages->lines = {"Go. He ran. No", "Up", ""};
  Probe& window = show();
  // Returns what was last announced because of this key, without its first nine characters, or an
  // empty string if nothing was. The list is cleared first so that an older announcement can't be
  // taken for a new one, and the wait gives the announcement time to arrive.
  const auto press = [&](const char* keys) {
    computer.desktop.asked.clear();
    window.key(keys);
    settle();
    computer.wait(std::chrono::milliseconds(200));
    return computer.desktop.asked.empty() ? "" : computer.desktop.asked.back().substr(9);
  };
  // Only Shift+Down starts a selection; these keys leave it empty.
  for (const char* keys : {"Down", "Up", "Shift+Up"}) EXPECT_EQ(press(keys), "") << "nothing is chosen";
  // With Shift the far end of the selection moves by a sentence, and never below one sentence or
  // past the page's end, where the last one is said again. Without Shift a single sentence is
  // chosen: Up from "He ran. No" goes to the one before its first, "Go.". At the very start of the
  // book Up says nothing and keeps the choice.
  const struct {
    const char *keys, *heard, *chosen;
  } steps[] = {{"Shift+Down", "Go.", "Go."},
               {"Shift+Down", "He ran.", "Go. He ran."},
               {"Shift+Up", "Go.", "Go."},
               {"Shift+Up", "Go.", "Go."},
               {"Down", "He ran.", "He ran."},
               {"Shift+Down", "No", "He ran. No"},
               {"Shift+Down", "No", "He ran. No"},
               {"Up", "Go.", "Go."},
               {"Up", "", "Go."},
               {"Down", "He ran.", "He ran."}};
  for (const auto& [keys, heard, chosen] : steps) {
    EXPECT_EQ(press(keys), heard) << chosen;
    window.key("Ctrl+C");
    EXPECT_EQ(computer.desktop.copied, chosen);
  }
  press("Tab");
  EXPECT_TRUE(window.find("Highlight in yellow").focused);
  EXPECT_EQ(press("Space"), "Highlighted");
  ASSERT_EQ(fakes.library.highlights.size(), 1u);
  EXPECT_EQ(fakes.library.highlights[0].text, "He ran.");

  // Marking has ended the selection, so this starts again at "Go.". The plain Down keys then run
  // on over the page ends, and on the page without text the selection ends.
  press("Shift+Down");
  for (const char* heard : {"He ran.", "No", "Up", "No text on this page"}) EXPECT_EQ(press("Down"), heard);
  EXPECT_EQ(page(), 2u);
  EXPECT_FALSE(window.has("reader-selection-bar"));
  press("Left");
  EXPECT_EQ(page(), 1u);
  press("Shift+Down");
  // "Up" is the first sentence of its page, so going back takes the last sentence of the page
  // before.
  EXPECT_EQ(press("Up"), "No");
  EXPECT_EQ(page(), 0u);
  window.key("Escape");
  EXPECT_FALSE(window.has("reader-selection-bar"));
  EXPECT_FALSE(model->isClosed);
  // The drag stays inside "Go.", which reaches from 10 to 40. Down first takes that sentence whole
  // and does not skip to the next.
  drag(at(10, 15), at(25, 15));
  EXPECT_EQ(press("Down"), "Go.") << "on from what the mouse has selected";
}

TEST_F(PdfScreen, LinksLeadToAPageOrOutOfTheBook) {
  fakes.reader.links[0] = {{.x = 10, .y = 10, .w = 30, .h = 10, .address = "https://example.org/"},
                           {.x = 100, .y = 10, .w = 40, .h = 10, .page = 2},
                           {.x = 100, .y = 60, .w = 4, .h = 6, .page = 1}};
  Probe& window = show();
  // The small link ends at x = 104. A click 11 points beside it is ignored, while one 4 points
  // beside it still counts.
  window.click(at(115, 63));
  EXPECT_EQ(page(), 0u);
  window.click(at(108, 63));
  EXPECT_EQ(page(), 1u) << "beside the number of a note";
  window.key("Left");
  settle();
  window.click(at(20, 15));
  // A web address is only put into pendingLink by the click.
  EXPECT_EQ(*model->pendingLink, "https://example.org/");
  model->pendingLink = "";
  settle();
  window.click(at(120, 15));
  EXPECT_EQ(page(), 2u);

  model->go({.page = 0});
  settle();
  // The drag passes over two links and selects text without following them. At 120 there is then
  // both a link and a highlight, and the link wins.
  drag(at(10, 15), at(139, 15));
  model->highlightSelection({}, false);
  settle();
  window.click(at(120, 15));
  EXPECT_EQ(page(), 2u) << "also in a marked sentence";
}

TEST_F(PdfScreen, AnEnlargedPageIsDrawnAnewAndKeepsItsMiddle) {
  Probe& window = show();
  const Rect whole = window.place("Page 1");
  const Point middle = at(100, 50);
  for (const char* keys : {"Ctrl++", "Ctrl+=", "Ctrl++", "Ctrl++", "Ctrl++", "Ctrl+-"}) window.key(keys);
  // The picture is asked for at twice the first scale, so the page is drawn again and not just
  // stretched.
  EXPECT_NEAR(pages->scale, 2 * whole.w / 200, 0.01);
  EXPECT_NEAR(at(100, 50).x, middle.x, 1);
  EXPECT_NEAR(at(100, 50).y, middle.y, 1);
  // The same page points must hit the same letters at the new size: 60 to 90 is "alt".
  drag(at(60, 15), at(90, 15));
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.copied, "alt");
  window.click({300, 24});  // the title
  EXPECT_TRUE(model->chromeVisible) << "no click would bring the controls back";
  window.key("Ctrl+0");
  EXPECT_EQ(window.place("Page 1"), whole);

  // One step from the whole page is 1.25. It changes the zoom of the PDF and leaves the font scale
  // alone.
  window.press("Text and Theme").sheet().press("Larger Text");
  EXPECT_EQ(model->zoom->factor, 1.25);
  EXPECT_EQ(model->settings->fontScale, 1);  // of other books
}

TEST_F(PdfScreen, WhatCanBeDoneWithAPassageIsInSightOnAnEnlargedPage) {
  pages->lines = {"Go. He ran. No"};
  Probe& window = show();
  // The last Down chooses "No", at x from 130 to 150, far to the right on the enlarged page. The
  // bar follows it there and must still fit into the window's width of 600.
  for (const char* keys : {"Ctrl++", "Ctrl++", "Ctrl++", "Ctrl++", "Shift+Down", "Down", "Down"}) window.key(keys);
  window.wait(std::chrono::seconds(1));  // the bar moves to the last one
  EXPECT_GT(window.place("Highlight in yellow").x, 0);
  EXPECT_LT(window.place("Note").right(), 600);
}

TEST_F(PdfScreen, AnEnlargedStripIsWideEnoughToRead) {
  // Fitted into a height of 700, this paper is at most 14 wide, and a step of 1.25 would make it
  // 17.5. So enlarging can't just multiply the fitted size.
  pages->paper = {100, 5000};
  Probe& window = show();
  EXPECT_LT(window.place("Page 1").h, 700);
  window.key("Ctrl++");
  EXPECT_GT(window.place("Page 1").w, 300);
}

TEST_F(PdfScreen, AnEnlargedPageIsReadToItsFootBeforeItTurns) {
  Probe& window = show();
  model->zoom = PdfZoom{3};
  settle();
  window.key("Home");
  // With words selected by the mouse, Down could also move on to a sentence. On an enlarged page
  // it has to scroll.
  drag(at(82, 15), at(112, 15));
  window.key("Down");
  EXPECT_GT(model->scrolled.offset, 0) << "and no other words are selected";
  window.key("PageDown");
  EXPECT_EQ(page(), 0u);
  // The first PageDown stops at the foot, with nothing left to scroll; only the next one turns the
  // page and starts at its top.
  EXPECT_EQ(model->scrolled.left(), 0);
  window.key("PageDown");
  settle();
  EXPECT_EQ(page(), 1u);
  EXPECT_EQ(model->scrolled.offset, 0);
  const auto roll = [&] { window.tree().input().wheel({300, 300}, 0, -180); };
  // Turning back by wheel or by key must land at the foot of the page before, so that reading goes
  // on upwards. Each round returns to page 1 so that both ways start from the same place.
  for (const auto& back : {std::function<void()>(roll), {[&] { window.key("PageUp"); }}}) {
    back();
    settle();
    EXPECT_EQ(page(), 0u);
    EXPECT_EQ(model->scrolled.left(), 0);
    model->go({.page = 1});
    settle();
  }
}

TEST_F(PdfScreen, TextThatComesLateBelongsToItsOwnPage) {
  Probe& window = show();
  model->go({.page = 2});
  // The page turns at once, but its letters are still waiting in the queue.
  settle(false);
  EXPECT_EQ(page(), 2u);
  EXPECT_EQ(quote(), "");
  EXPECT_EQ(window.find("Page 3").value, "");
  EXPECT_FALSE(window.find("Page 3").live) << "it would be read out without its text";
  EXPECT_TRUE(fakes.reader.places.empty());  // nothing without its text is stored
  drag(at(50, 15), at(90, 15));
  EXPECT_EQ(window.find("Page 3").value, "over the hills");
  EXPECT_TRUE(window.find("Page 3").live);
  EXPECT_EQ(quote(), "over the hills");
  EXPECT_EQ(fakes.reader.places[fakes::id(3)].quote->highlight, "over the hills");

  // The request for page 0 is still unanswered when page 2 comes back, and its late answer must
  // not put "the salt road" there.
  model->go({.page = 0});
  settle(false);
  model->go({.page = 2});
  settle();  // both texts come now
  EXPECT_EQ(window.find("Page 3").value, "over the hills");
  EXPECT_EQ(quote(), "over the hills");
}

TEST_F(PdfScreen, ThePointerShowsWhatAClickDoes) {
  fakes.reader.links[0] = {{.x = 10, .y = 40, .w = 30, .h = 10, .page = 2},
                           {.x = 10, .y = 60, .w = 30, .h = 10, .address = "file:///etc/passwd"}};
  show();
  EXPECT_EQ(cursor(at(60, 15)), Cursor::text);
  EXPECT_EQ(cursor(at(20, 45)), Cursor::hand);
  EXPECT_EQ(cursor(at(20, 65)), Cursor::arrow);  // nothing opens it
  EXPECT_EQ(cursor(at(120, 80)), Cursor::arrow);
  drag(at(50, 15), at(90, 15));
  model->highlightSelection("green", false);
  settle();
  EXPECT_EQ(cursor(at(60, 15)), Cursor::hand);
  EXPECT_EQ(cursor(at(20, 15)), Cursor::text);
  // The pointer itself does not move, so the cursor has to be worked out again when the page under
  // it changes.
  window->key("Right");  // to an empty page
  settle();
  EXPECT_EQ(window->cursor(), Cursor::arrow);
}

TEST_F(PdfScreen, ADoubleClickSelectsTheWordUnderIt) {
  Probe& window = show();
  // 74 lies in the l of "salt", and the selection grows from there to both ends of the word.
  window.tree().input().pointer({.kind = PointerEvent::press, .at = at(74, 12), .clicks = 2});
  window.tree().input().pointer({.kind = PointerEvent::release, .at = at(74, 12), .clicks = 2});
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.copied, "salt");
}

TEST_F(PdfScreen, AClickBringsTheControlsBackUnlessASecondOneSelectsAWord) {
  Probe& window = show();
  model->chromeVisible = false;
  settle();
  const auto click = [&](Point at, std::uint8_t clicks = 1) {
    for (const auto kind : {PointerEvent::press, PointerEvent::release})
      window.tree().input().pointer({.kind = kind, .at = at, .clicks = clicks});
  };
  // A single click acts only after the time for a second one has passed, so this waits well beyond
  // it before looking.
  const auto areShown = [&] {
    computer.wait(std::chrono::seconds(1));
    settle();
    return *model->chromeVisible;
  };
  drag(at(50, 15), at(90, 15));
  click(at(100, 80));
  EXPECT_FALSE(areShown()) << "it only ends the selection";
  click(at(70, 15));
  // The second click comes one millisecond before that time is up, and must still call off what
  // the first had started.
  computer.wait(computer.desktop.doubleClickTime() - std::chrono::milliseconds(1));
  click(at(70, 15), 2);
  EXPECT_FALSE(areShown());
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.copied, "salt");
  // Without this the next click would only end the selection, as above.
  window.key("Escape");
  click(at(70, 15));
  EXPECT_TRUE(areShown());
}

TEST_F(PdfScreen, APageThatCostsTooMuchIsSaidAndTheOthersGoOn) {
  pages->costly = 1;
  Probe& window = show();
  EXPECT_FALSE(window.text().contains("can't be shown"));
  window.key("Right");
  EXPECT_TRUE(window.text().contains("This page can't be shown."));
  window.key("Right");
  EXPECT_FALSE(window.text().contains("can't be shown"));
}

TEST_F(PdfScreen, AHeldKeyWaitsForEachPageAndASlowOneSaysThatItLoads) {
  pages->draws = false;
  Probe& window = show();
  EXPECT_TRUE(window.text().contains("Loading…"));
  pages->draws = true;
  // `draws` is a plain flag that the window can't watch. It is set first, so that the picture is
  // there when the new number in `drawn` makes the window ask again.
  pages->drawn = 1;
  window.settle();
  EXPECT_FALSE(window.text().contains("Loading…"));

  const auto hold = [&] {
    // Nothing settles between the five presses. They would reach the last page, but the first turn
    // leads to a page without a picture and the repeats after it are dropped.
    for (int i = 0; i < 5; ++i) window.tree().input().key({.key = "Right", .repeated = true});
    window.settle();
  };
  pages->draws = false;
  hold();
  EXPECT_EQ(page(), 1u);
  EXPECT_TRUE(window.text().contains("Loading…"));

  pages->draws = true;
  pages->drawn = 2;
  window.settle();
  EXPECT_FALSE(window.text().contains("Loading…"));
  hold();
  EXPECT_EQ(page(), 2u);
}

TEST_F(PdfScreen, AFileThatTakesLongToOpenSaysThatItLoads) {
  // This opener never calls its answer, so the window stays as it is before a document arrives.
  window = std::make_unique<Probe>(ReaderWindow{model, {.pdf = [](const auto&, const auto&) {}}}, Size{600, 700});
  settle();
  EXPECT_TRUE(window->text().contains("Loading…"));
}

TEST_F(PdfScreen, AFileThatCannotBeOpenedIsSaid) {
  pages = nullptr;
  EXPECT_TRUE(show().text().contains("This PDF can't be shown."));
}

}  // namespace app
