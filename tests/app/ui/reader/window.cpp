/*
 * Drives the reader's window through a Probe, with keys, clicks and sheets, and checks the effect
 * on the model and on the fakes. No real page view is there: the tests play its part by calling
 * `reported()` and by setting the selection. A page turn is read from `navigation`, whose serial
 * tells whether a new request was made and whose kind or target tells which.
 */
#include "app/ui/reader/window.h"

#include "tests/app/ui/reader/reader.h"
#include "view/probe.h"

namespace app {

// Holds one model and the window that shows it. The model can be changed directly between steps,
// after which the page has to settle before it is looked at.
struct ReaderScreen : Reader {
  std::shared_ptr<ReaderModel> model = make();
  std::unique_ptr<Probe> page;

  Probe& show(Size size = {720, 900}) {
    // Replaces the window before it, so a reference from an earlier `show()` is no longer valid.
    // It shows whichever model is held at this moment.
    page = std::make_unique<Probe>(ReaderWindow{model, {}}, size);
    settle();
    return *page;
  }
  void settle() {
    // The loop comes first: its answers change the model, and only then can the page take the
    // changes up.
    loop.run_steps();
    page->settle();
  }
};

TEST_F(ReaderScreen, SaysThatItOpensOrWhyItCannot) {
  // Held before the window is shown, so the book stays unopened while the texts for opening,
  // downloading and failing are put on screen by way of the model.
  fakes.library.hold("openReader");
  Probe& page = show();
  EXPECT_TRUE(page.text().contains("Opening…"));
  model->progress = 0.5;
  model->title = "The Salt Road";
  page.settle();
  EXPECT_TRUE(page.text().contains("Downloading “The Salt Road”…"));
  model->fail("The book's file is missing.");
  page.settle();
  EXPECT_TRUE(page.text().contains("Can’t Open This Book"));
  EXPECT_TRUE(page.text().contains("The book's file is missing."));
  page.press("Close");
  EXPECT_TRUE(model->isClosed);
  fakes.library.release("openReader");
}

TEST_F(ReaderScreen, KeysTurnPagesAndCloseTheBook) {
  Probe& page = show();
  using Kind = ReaderNavigation;
  for (const auto& [key, kind] : {std::pair("Right", Kind::next), {"Left", Kind::previous}, {"Space", Kind::next}}) {
    // Exactly one more is expected, so that one key press turns no two pages.
    const int serial = model->navigation->serial;
    page.key(key);
    EXPECT_EQ(model->navigation->serial, serial + 1) << key;
    EXPECT_EQ(model->navigation->kind, kind) << key;
  }
  // While the contents are open, Escape and closing end at them; the book itself closes with the
  // next Escape.
  page.press("Contents").key("Escape").close();
  EXPECT_FALSE(model->showContents);
  EXPECT_FALSE(model->isClosed);
  page.key("Escape");
  EXPECT_TRUE(model->isClosed);
}

TEST_F(ReaderScreen, KeysTurnPagesAfterAChapterWasChosenWithThem) {
  Probe& page = show();
  // The bound makes a button that never gets the focus a failed test and not an endless loop.
  for (int times = 0; times < 1'000 && !page.find("Contents").focused; ++times) page.key("Tab");
  page.key("Space");
  page.sheet().press("Chapter 3");
  page.settle();
  // The focus has come back to the button that opened the sheet. That is the case of interest,
  // because Space would press a focused button.
  ASSERT_TRUE(page.find("Contents").focused);
  page.key("Right");
  EXPECT_EQ(model->navigation->kind, ReaderNavigation::next);
  // Left asks for the previous page first, so the `next` that is found afterwards can only come
  // from Space.
  page.key("Left").key("Space");
  EXPECT_EQ(model->navigation->kind, ReaderNavigation::next);
}

TEST_F(ReaderScreen, LeftLeadsOnWherePagesRunToTheLeft) {
  // Set before the window is shown, since the book is opened from there. Left and Right change
  // places, while Space leads on in both directions.
  fakes.reader.is_right_to_left = true;
  Probe& page = show();
  using Kind = ReaderNavigation;
  for (const auto& [key, kind] : {std::pair("Left", Kind::next), {"Right", Kind::previous}, {"Space", Kind::next}}) {
    page.key(key);
    EXPECT_EQ(model->navigation->kind, kind) << key;
  }
}

TEST_F(ReaderScreen, CtrlWClosesTheBookAlsoWithoutControls) {
  Probe& page = show();
  // A click in the middle of the page hides the controls, and the button for closing with them.
  page.click({360, 450});
  EXPECT_FALSE(page.has("Close Book"));
  page.key("Ctrl+W");
  EXPECT_TRUE(model->isClosed);
}

TEST_F(ReaderScreen, CtrlWithPlusAndMinusSetsTheSizeOfTheLetters) {
  Probe& page = show();
  // Both spellings must count. If one did nothing, the single step back would end at 1 and the
  // next check would fail.
  page.key("Ctrl++").key("Ctrl+=");
  const double larger = model->settings->fontScale;
  page.key("Ctrl+-");
  EXPECT_LT(1, model->settings->fontScale);
  EXPECT_LT(model->settings->fontScale, larger);
  page.key("Ctrl+0");
  EXPECT_EQ(model->settings->fontScale, 1);
}

TEST_F(ReaderScreen, TheContentsMarkTheChapterAndLeadToAnother) {
  Probe& page = show();
  // Chapters count from 0 here: spine 1 is "Chapter 2", and "Chapter 3" leads to 2.
  model->reported({.spine = 1, .progression = 0.5});
  page.press("Contents");
  EXPECT_TRUE(page.sheet().find("Chapter 2").selected);
  EXPECT_FALSE(page.sheet().find("Chapter 3").selected);
  page.sheet().press("Chapter 3");
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(model->navigation->to.spine, 2u);
}

TEST_F(ReaderScreen, TheContentsAreWalkedByKeys) {
  // Opens the contents, sends the keys and returns the chapter last asked for. Each walk starts at
  // chapter 1 again, counted from 0, because only `reported()` moves the place and no walk calls
  // it. So Down leads to 2 and the Up after it to 0, not to 1.
  const auto leads = [this](const std::vector<const char*>& keys) {
    page->press("Contents");
    for (const char* key : keys) page->sheet().key(key);
    EXPECT_FALSE(page->hasSheet());
    return model->navigation->to.spine;
  };
  show();
  model->reported({.spine = 1, .progression = 0.5});
  EXPECT_EQ(leads({"Down", "Return"}), 2u);
  EXPECT_EQ(leads({"Up", "Return"}), 0u);
  // Down from the last entry stays there, as Up does on the first.
  EXPECT_EQ(leads({"End", "Down", "Return"}), 2u);
  EXPECT_EQ(leads({"Home", "Up", "Return"}), 0u);
  // Choosing the chapter that is already open asks for nothing, and neither does leaving with
  // Escape.
  const int serial = model->navigation->serial;
  leads({"Return"});
  leads({"Down", "Escape"});
  EXPECT_EQ(model->navigation->serial, serial);
  EXPECT_FALSE(model->isClosed);
}

TEST_F(ReaderScreen, TheSliderMovesTheBookOnceItIsReleased) {
  Probe& page = show();
  model->reported({.spine = 0, .progression = 0});
  page.settle();
  EXPECT_EQ(page.find("Position in book").value, "Chapter 1 · 0%");
  const int serial = model->navigation->serial;
  // One step of the slider is a tenth of the whole book: from 0 it asks for a total of 0.1, by a
  // single request.
  page.act("Position in book", "raise");
  EXPECT_EQ(model->navigation->serial, serial + 1);
  EXPECT_NEAR(model->navigation->to.total, 0.1, 1e-9);
}

TEST_F(ReaderScreen, WhoLooksAboutWithTheSliderComesBackToThePageThatWasBeingRead) {
  Probe& page = show();
  model->reported({.spine = 1, .progression = 0.5});
  page.settle();
  const Rect slider = page.place("Position in book");
  // The slider goes to chapter 2 and then to 0, and each move is answered by a report. Going back
  // must skip the stop between and lead to where the reading was, chapter 1 at 0.5.
  for (const std::uint32_t chapter : {2, 0}) {
    page.act("Position in book", chapter == 2 ? "raise" : "lower");
    model->reported({.spine = chapter});
    settle();
  }
  // The button for going back has appeared by now, yet it may not push the slider aside.
  EXPECT_EQ(page.place("Position in book"), slider);
  EXPECT_TRUE(page.has("Go Back"));
  page.key("Alt+Left");
  EXPECT_EQ(model->navigation->to.spine, 1u);
  EXPECT_EQ(model->navigation->to.prog, 0.5);
  EXPECT_FALSE(page.has("Go Back"));
}

TEST_F(ReaderScreen, TheSliderIsInReachWhileAMoveToAnotherShelfIsTold) {
  Probe& page = show();
  model->reported({.spine = 0, .progression = 0});
  page.settle();
  const Rect slider = page.place("Position in book");
  const model::ReadingAutoChange moved{.id = fakes::id(7), .message = "Moved to Currently Reading"};
  fakes.reading.auto_changes = {moved};
  model->notice = ReaderNotice{moved};
  page.settle();
  EXPECT_TRUE(page.has("Moved to Currently Reading"));
  EXPECT_EQ(page.place("Position in book"), slider);
  const int serial = model->navigation->serial;
  // The click has to reach the slider beside the notice: it makes one request and does not count
  // as a click on the page, which would hide the controls.
  page.click({slider.x + slider.w / 2, slider.y + slider.h / 2});
  EXPECT_EQ(model->navigation->serial, serial + 1);
  EXPECT_TRUE(*model->chromeVisible);
  page.press("Undo");
  settle();
  EXPECT_FALSE(page.has("Moved to Currently Reading"));
}

TEST_F(ReaderScreen, AMoveToAnotherShelfCanBeUndoneOnAPhoneWithLargeLetters) {
  // The narrow window and doubled letters leave little room, so both ends are measured: the
  // message starts no further left than the slider, and the button ends no further right.
  Probe& page = show({390, 844}).with(textScale, 2);
  model->reported({.spine = 0, .progression = 0});
  model->notice = ReaderNotice{
      model::ReadingAutoChange{.id = fakes::id(7), .message = "Moved to Currently Reading — Linux computer"}};
  page.settle();
  const Rect slider = page.place("Position in book");
  EXPECT_GE(page.place("Moved to Currently Reading — Linux computer").x, slider.x);
  EXPECT_LE(page.place("Undo").x + page.place("Undo").w, slider.x + slider.w);
}

TEST_F(ReaderScreen, ASmallScreenWithLargeLettersShowsAllOfThePage) {
  const Rect slider = show({700, 400}).place("Position in book");
  // The slider stands at the foot of the window, so its lower edge shows whether everything fits
  // into a height of 400.
  EXPECT_LE(slider.bottom(), 400);
}

TEST_F(ReaderScreen, TextAndThemeChangeAtOnce) {
  Probe& page = show();
  page.press("Text and Theme");
  page.sheet().press("Larger Text");
  page.sheet().press("Dark");
  // The first step up from 1 is 1.1, which the sheet gives as 110 percent.
  EXPECT_EQ(*model->settings, (ReaderSettings{ReaderTheme::dark, 1.1}));
  EXPECT_TRUE(page.sheet().has("Text size 110 percent"));
  EXPECT_TRUE(page.sheet().find("Dark").selected);
}

TEST_F(ReaderScreen, SelectedTextIsHighlightedWithANote) {
  Probe& page = show();
  // Plays the page view, which knows the selected words: the action passes on colour and note, and
  // the fixture makes a highlight of "salt".
  model->selectionAction = [this](std::optional<std::string> colour, bool withNote) {
    highlight(*model, colour, withNote);
  };
  model->selectionBox = Rect{300, 200, 80, 20};
  page.settle();
  const Rect note = page.place("Note");
  EXPECT_LT(note.y, 200);  // above the text
  // 6 and 20 points above the button's upper edge, so both clicks miss the button itself.
  for (const double beside : {-6, -20}) page.click({note.x + 5, note.y + beside});
  EXPECT_TRUE(*model->chromeVisible) << "a slip beside its buttons is none on the page";
  page.key("Ctrl+Shift+N");
  settle();
  // Once the highlight is made, the bar over the selection goes and the sheet for the note takes
  // its place.
  EXPECT_FALSE(page.has("Highlight in blue"));
  page.sheet().type("Note", "Where they met").press("Green");
  settle();
  EXPECT_TRUE(page.sheet().find("Green").selected);
  page.sheet().press("Done");
  settle();
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(fakes.library.highlights.at(0).note, "Where they met");
  EXPECT_EQ(fakes.library.highlights.at(0).colour, "green");
}

TEST_F(ReaderScreen, SelectedTextHasAMenuToo) {
  show();
  std::vector<std::string> made;
  model->selectionAction = [&](const std::optional<std::string>& colour, bool withNote) {
    // Writes down the colour if one was given, and otherwise whether a note was wanted.
    made.push_back(colour.value_or(withNote ? "note" : ""));
  };
  // The menu hangs on a plain text in a window of its own, but works on the same model, whose book
  // was opened by `show()`.
  Probe page(Text("salt").contextMenu(SelectionMenu(model, [&] { made.emplace_back("copy"); })));
  EXPECT_EQ(page.contextMenu("salt").menu("Highlight").item("Green").tint, Color::hex(highlightColour("green").rgb));
  page.contextMenu("salt").menu("Highlight").press("Green");
  page.contextMenu("salt").press("Add Note…");
  page.contextMenu("salt").press("Copy");
  EXPECT_EQ(made, (std::vector<std::string>{"green", "note", "copy"}));
}

TEST_F(ReaderScreen, ANoteForAHighlightThatIsGoneCanBeGivenUp) {
  Probe& page = show();
  highlight(*model);
  page.settle();
  page.sheet().type("Note", "Too late");
  // The highlight goes after the note was typed and before it is stored, so closing fails. The
  // sheet stays with the text until it is discarded.
  fakes.library.highlights.clear();
  page.close();
  settle();
  EXPECT_TRUE(page.sheet().text().contains("That highlight is gone."));
  page.sheet().press("Discard Note");
  settle();
  EXPECT_FALSE(page.hasSheet());
}

TEST_F(ReaderScreen, ALinkOutOfTheBookAsksFirst) {
  Probe& page = show();
  model->requestExternalLink("https://example.org/a");
  page.settle();
  EXPECT_TRUE(page.sheet().text().contains("This book links to example.org."));
  page.sheet().press("Cancel");
  EXPECT_TRUE(computer.desktop.asked.empty());
  // The same link asks again after a refusal, and the desktop is called only once it is agreed to.
  model->requestExternalLink("https://example.org/a");
  page.settle();
  page.sheet().press("Open in Browser");
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>{"open https://example.org/a"});
  EXPECT_FALSE(page.hasSheet());
}

TEST_F(ReaderScreen, ANoticeStandsInTheSlidersPlaceAndMovesNoLine) {
  fakes.reader.resume_plan = model::ResumeOffer{place(0), place(2), "Phone", "Continue from Phone, Chapter 3"};
  for (const double width : {720, 420}) {  // there the buttons stand below the words
    SCOPED_TRACE(width);
    // Each width needs a new model, because the offer was declined in the round before. It must be
    // set before `show()`, which hands it to the window.
    model = make();
    Probe& page = show({width, 900});
    model->reported({.spine = 0});
    model->selectionBox = Rect{300, 0, 80, 900};  // so the bar stands on the last line
    page.settle();
    const double last = page.place("Note").bottom();
    EXPECT_LE(last, page.place("Continue from Phone, Chapter 3").y) << "the notice hides lines";
    // The notice reaches down past the slider's upper edge, so it covers the slider and not the
    // text.
    EXPECT_GT(page.place("Not Now").bottom(), page.place("Position in book").y);
    const Rect words = page.place("Continue from Phone, Chapter 3");
    page.click({words.x + 5, words.y + 5});
    EXPECT_TRUE(*model->chromeVisible) << "a click on the notice is none on the page";
    page.press("Not Now");
    EXPECT_FALSE(page.has("Not Now"));
    EXPECT_EQ(page.place("Note").bottom(), last) << "lines have moved";
  }
  model = make();
  show();
  // The offer must be in reach with the controls hidden too.
  model->toggleChrome();
  page->settle();
  page->press("Continue");
  EXPECT_EQ(model->navigation->to.spine, 2u);
  EXPECT_FALSE(page->has("Continue"));
}

}  // namespace app
