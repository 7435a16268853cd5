/*
 * Drives the EPUB view and a ReaderModel against a scripted page that records the commands it is
 * given. Nothing happens there by itself: a load ends when a test calls end(), and what the page
 * has to say waits in a queue until hear() hands it on. A command such as qvl.next() thus reaches
 * run(), which queues a position or an edge, and the model learns of it when the test settles.
 * That gap lets tests turn, choose or close while answers are still under way.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <deque>
#include <random>

#include "app/ui/reader/window.h"
#include "core/json/value.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/seed.h"
#include "view/input.h"
#include "view/probe.h"

using namespace app;
using json::Value;

namespace {

// A page view and its script. Loads end, and messages arrive, when the test says so.
struct FakePage final : BookPage {
  std::map<std::string, std::uint64_t> pages{{"chapter1.xhtml", 4}, {"chapter2.xhtml", 1}, {"chapter3.xhtml", 3}};
  std::vector<std::string> commands;
  std::deque<std::string> messages;
  std::string path, shown;  // asked for, and on screen
  bool is_loading = false;
  // The document number comes from setup and goes on each posted message, so the view can tell
  // what an earlier document said from what this one says.
  std::uint64_t document = 0, page = 0;
  std::string selection = "null";
  std::deque<std::function<void()>> asked;
  bool holds_answers = false;
  // Chapter and page of whatever go() put on screen, kept over all loads for the last test.
  std::set<std::pair<std::string, std::uint64_t>> seen;

  void open(std::string now) override { path = std::move(now), is_loading = true; }
  // The flag falls before onLoaded, because that call may open a chapter again at once, and a
  // later reset would hide the new load.
  void end(bool ok) {
    is_loading = false;
    if (ok) shown = path, page = 0;
    onLoaded(ok);
  }
  // Splits a command at its bracket. For qvl.next() the bracket is at 8, so the name is the 4
  // characters from 4 on, and the empty arguments decode as []. Commands without a branch here,
  // such as qvl.restyle, are recorded and have no other effect.
  void run(std::string command) override {
    commands.push_back(command);
    const std::size_t bracket = command.find('(');
    const std::string name = command.substr(4, bracket - 4);
    Value given;
    json::Error error;
    ASSERT_TRUE(json::decode("[" + command.substr(bracket + 1, command.size() - bracket - 2) + "]", given, error));
    const Value::List& arguments = *given.list();
    if (name == "setup") {
      // The number must be set before go(), whose position message already carries it. That
      // position is queued ahead of loaded.
      document = *arguments[0].natural();
      go(arguments[2]);
      post({{"type", "loaded"}});
    } else if (name == "go") {
      go(arguments[0]);
    } else if (name == "next") {
      page + 1 < pages[shown] ? go(page + 1) : post({{"type", "edge"}, {"dir", "next"}});
    } else if (name == "prev") {
      page > 0 ? go(page - 1) : post({{"type", "edge"}, {"dir", "prev"}});
    }
  }
  // The answer is worked out when it is given, not when it is asked for: the page number and the
  // selection are those of the later moment.
  void ask(std::string command, std::function<void(std::optional<std::string>)> answer) override {
    asked.push_back([=, this] {
      answer(command == "qvl.text()"     ? "\"The words of Chapter 1.\""
             : command == "qvl.spoken()" ? "\"Words of page " + std::to_string(page + 1) + "\""
                                         : selection);
    });
    if (!holds_answers) answerAll();
  }
  void answerAll() {
    for (; !asked.empty(); asked.pop_front()) asked.front()();
  }

  void post(Value::Object message) {
    message["document"] = document;
    messages.push_back(json::encode(Value(std::move(message))));
  }
  // Taken off the queue before it is handled, as handling may run a command that queues more.
  void hear() {
    const std::string message = messages.front();
    messages.pop_front();
    onMessage(message);
  }
  void hearAll() {
    while (!messages.empty()) hear();
  }

 private:
  // Turns a share of the chapter into a page: 0.25 of 4 pages is page 1, counted from 0. The tiny
  // addend keeps a product just short of a whole number from being cut to the page before. The
  // target must hold a boolean end, read without a check; when true, it wins over the share.
  void go(const Value& target) {
    const auto count = pages[shown];
    const double progression = target["progression"].number().value_or(0);
    go(*target["end"].boolean() ? count - 1 : std::uint64_t(progression * double(count) + 1e-6));
  }
  // Tells the share at which the page begins, so page 2 of 4 gives 0.5 and the last one 0.75.
  void go(std::uint64_t to) {
    page = to;
    seen.insert({shown, page});
    const auto count = pages[shown];
    post({{"type", "position"}, {"page", page}, {"count", count}, {"progression", double(page) / double(count)}});
  }
};

struct Epub : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::shared_ptr<FakePage> page = std::make_shared<FakePage>();
  std::shared_ptr<ReaderModel> model;
  std::unique_ptr<view::Probe> view;

  // The old view goes before its model is replaced. The steps of the loop let the book arrive, so
  // the new view can ask the page for a chapter; that load stays open until end().
  void open() {
    view.reset();
    model = std::make_shared<ReaderModel>(fakes::id(1), "", fakes.reader, &fakes.reading, computer.surroundings(),
                                          ReaderModel::Hooks{});
    model->open();
    loop.run_steps();
    view = std::make_unique<view::Probe>(EpubView(model, [this](const auto&) { return page; }));
  }
  void openWindow() {  // with all that is around the page
    open();
    view.reset();
    view = std::make_unique<view::Probe>(ReaderWindow{model, {.epub = [this](const auto&) { return page; }}},
                                         Size{720, 900});
  }
  // Messages first, then the work they left on the loop, then the view, which may send commands.
  // Replies to those wait for the next call, so a test may have to settle twice.
  void settle() {
    page->hearAll();
    loop.run_steps();
    view->settle();
  }
  void shown() {
    open();
    page->end(true);
    settle();
    page->commands.clear();
  }
  std::string last() { return page->commands.empty() ? "" : page->commands.back(); }
};

// The first document has number 1, which the raw messages carry. Taps act by their place across
// the page: 0.71 turns, 0.69 shows or hides the controls.
TEST_F(Epub, MessagesOfThePageBecomeWhatTheReaderDid) {
  shown();
  const auto hear = [&](const std::string& message) {
    page->onMessage(message);
    settle();
  };
  hear(R"({"document":1,"type":"selection","box":{"x":1,"y":2,"w":3,"h":4}})");
  EXPECT_EQ(model->selectionBox.peek(), (Rect{1, 2, 3, 4}));
  hear(R"({"document":1,"type":"selection","box":{"x":1,"y":2}})");
  EXPECT_FALSE(model->selectionBox.peek());
  hear(R"({"document":1,"type":"tap","at":0.71})");
  EXPECT_EQ(last(), "qvl.next()");
  hear(R"({"document":1,"type":"swipe","dir":"prev"})");
  EXPECT_EQ(last(), "qvl.prev()");
  hear(R"({"document":1,"type":"tap","at":0.69})");
  EXPECT_FALSE(model->chromeVisible.peek());
  // A tap marked again takes back what the first one did: here the turn, below the change of the
  // controls.
  hear(R"({"document":1,"type":"tap","at":0.71,"again":true})");
  EXPECT_EQ(last(), "qvl.prev()") << "who selects a word at the edge turns no other page";
  hear(R"({"document":1,"type":"tap","at":0.69,"again":true})");
  EXPECT_TRUE(model->chromeVisible.peek());
  hear(R"({"document":1,"type":"tap","at":0.69})");
  hear(R"({"document":1,"type":"link","address":"https://example.com/"})");
  EXPECT_EQ(model->pendingLink.peek(), "https://example.com/");
  hear(R"({"document":1,"type":"link","address":"file:///etc/passwd"})");
  EXPECT_EQ(model->pendingLink.peek(), "");
  hear(R"({"document":1,"type":"link","path":"chapter1.xhtml","fragment":"a\"b"})");
  EXPECT_NE(last().find(R"("fragment":"a\"b")"), std::string::npos) << last();
  hear(R"({"document":1,"type":"link","path":"Chapter1.XHTML","fragment":"c"})");
  EXPECT_NE(last().find(R"("fragment":"c")"), std::string::npos) << last();

  page->commands.clear();
  // Empty text, wrong types, an unknown kind, a missing or old document number, a path that is no
  // chapter and a bad id: none may send a command or change the chapter.
  for (const char* ignored :
       {"", "7", "{}", R"({"document":1})", R"({"document":1,"type":7})", R"({"document":1,"type":"other"})",
        R"({"document":0,"type":"edge","dir":"next"})", R"({"type":"edge","dir":"next"})",
        R"({"document":1,"type":"link","path":"picture.png"})", R"({"document":1,"type":"mark","id":"7"})"})
    hear(ignored);
  EXPECT_TRUE(page->commands.empty()) << last();
  EXPECT_EQ(page->path, "chapter1.xhtml");
}

TEST_F(Epub, LettersAndThemeReachThePageWhenTheyChange) {
  shown();
  ReaderSettings settings = model->settings;
  settings.theme = ReaderTheme::dark;
  settings.fontScale = 1.25;
  model->settings = settings;
  view->settle();
  // The whole text is compared, so the sorted keys and the number format count too: a zoom of 1 is
  // written 1.0.
  EXPECT_EQ(last(),
            R"(qvl.restyle({"bg":"#141311","dark":true,"fg":"#E6E1D8","hl":{"blue":"#6FA8DC61","green":"#7CC47F61",)"
            R"("orange":"#F2994A61","pink":"#EE8FB561","purple":"#B39DDB61","yellow":"#F2C94C61"},)"
            R"("link":"#E79A72","mx":28,"my":40,"scale":1.25,"themed":true,"whole":true,"zoom":1.0}))");
  page->commands.clear();
  model->settings = settings;
  view->settle();
  EXPECT_TRUE(page->commands.empty());
}

// What Ctrl++ enlarges depends on the last position message. With picture set the zoom goes from
// 1.0 to 1.25 and the letters keep 1.0; without it the zoom is 1.0 again and the letters go to
// 1.1.
TEST_F(Epub, APictureIsEnlargedInsteadOfTheLetters) {
  openWindow();
  page->end(true);
  settle();
  page->post({{"type", "position"}, {"page", 0}, {"count", 1}, {"progression", 0}, {"picture", true}});
  settle();
  view->key("Ctrl++");
  EXPECT_TRUE(last().contains(R"("scale":1.0,)") && last().contains(R"("zoom":1.25})")) << last();
  page->post({{"type", "position"}, {"page", 0}, {"count", 4}, {"progression", 0}});
  settle();
  view->key("Ctrl++");
  EXPECT_TRUE(last().contains(R"("scale":1.1,)") && last().contains(R"("zoom":1.0})")) << last();
}

TEST_F(Epub, ASelectionBecomesAMarkOnThePage) {
  shown();
  page->selection = R"({"start":4,"end":9,"text":"words"})";
  view->tree().input().contextMenu(view::Point{100, 100});
  view->settle();
  view->menu().menu("Highlight").press("Blue");
  settle();
  settle();
  const Value mark(Value::Object{{"id", fakes.library.highlights.back().id.text()},
                                 {"start", 4},
                                 {"end", 9},
                                 {"colour", "blue"},
                                 {"note", false}});
  EXPECT_EQ(fakes.library.highlights.back().text, "words");
  EXPECT_EQ(last(), "qvl.paint(" + json::encode(Value(Value::List{mark})) + ")");
}

TEST_F(Epub, KeysChangeTheSelectionBeforeTheyLeaveThePageOrTheBook) {
  openWindow();
  page->end(true);
  page->post({{"type", "selection"}, {"box", Value::Object{{"x", 10}, {"y", 10}, {"w", 50}, {"h", 20}}}});
  settle();
  view->key("Shift+Right");  // the engine's own
  EXPECT_NE(last(), "qvl.next()");
  for (int i = 0; i < 9 && !view->find("Highlight in blue").focused; ++i) view->key("Tab");
  ASSERT_TRUE(view->find("Highlight in blue").focused);
  // Escape gives up the nearest thing first: the selection, and at the second press the book. The
  // box is gone without waiting for the page to report it.
  view->key("Escape");
  EXPECT_EQ(last(), "qvl.clearSelection()");
  EXPECT_FALSE(*model->selectionBox);
  EXPECT_FALSE(*model->isClosed);
  view->key("Escape");
  EXPECT_TRUE(*model->isClosed);
}

TEST_F(Epub, PassagesAreChosenAndMarkedByKeysAlone) {
  openWindow();
  page->end(true);
  settle();
  const auto press = [&](const char* keys) {
    page->commands.clear();
    view->key(keys);
    return last();
  };
  for (const char* keys : {"Down", "Up", "Shift+Up"}) EXPECT_EQ(press(keys), "") << "nothing is chosen";
  for (int i = 0; i < 9 && !view->find("Close Book").focused; ++i) view->key("Tab");
  // The first argument is true for Down and false for Up, the second is true with Shift.
  EXPECT_EQ(press("Shift+Down"), "qvl.choose(true, true)") << "also from the controls";
  page->commands.clear();
  view->tree().input().key({.key = "Down", .modifiers = Shift, .repeated = true});
  EXPECT_EQ(last(), "") << "it would go on when it is let go";
  EXPECT_EQ(press("Down"), "qvl.choose(true, false)") << "the page has not answered yet";
  EXPECT_EQ(press("Escape"), "qvl.clearSelection()");
  EXPECT_FALSE(*model->isClosed);
  page->post({{"type", "chosen"}, {"words", "Come!"}});
  page->post({{"type", "selection"}, {"box", Value::Object{{"x", 10}, {"y", 10}, {"w", 50}, {"h", 20}}}});
  settle();
  EXPECT_EQ(press("Down"), "qvl.choose(true, false)");
  EXPECT_EQ(press("Shift+Up"), "qvl.choose(false, true)");

  page->selection = R"({"start": 4, "end": 9, "text": "words"})";
  press("Tab");
  EXPECT_TRUE(view->find("Highlight in yellow").focused);
  press("Space");
  loop.run_steps();
  EXPECT_EQ(fakes.library.highlights.size(), 1u);
  EXPECT_EQ(press("Right"), "qvl.next()") << "the page has the keys again";
}

TEST_F(Epub, APassageIsChosenOnInTheNextChapter) {
  computer.desktop.reads = true;
  open();
  for (int i = 0; i < 2; ++i) model->choose(true, true);
  page->end(true);
  settle();
  EXPECT_EQ(std::ranges::count(page->commands, "qvl.choose(true, true)"), 2) << "asked for before it was there";
  page->commands.clear();
  computer.desktop.asked.clear();
  // Two edges, as from keys pressed in quick succession. The first opens chapter2; the second must
  // not turn the one page of it.
  for (int i = 0; i < 2; ++i) page->post({{"type", "edge"}, {"dir", "next"}, {"chooses", true}});
  settle();
  ASSERT_EQ(page->path, "chapter2.xhtml");
  page->end(true);
  settle();
  EXPECT_FALSE(std::ranges::count(page->commands, "qvl.next()")) << "a key too many turns no page";
  EXPECT_TRUE(std::ranges::count(page->commands, "qvl.choose(true, false)"));
  for (const char* words : {"Go!", "Come!"}) page->post({{"type", "chosen"}, {"words", words}});
  settle();
  computer.wait(std::chrono::milliseconds(200));
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>{"announce Come!"}) << "the page would cut it off";
}

TEST_F(Epub, TheLeftEdgeLeadsOnWherePagesRunToTheLeft) {
  fakes.reader.is_right_to_left = true;
  shown();
  // Both messages lead forward here, the tap on the left and the swipe called prev, so page 0
  // becomes page 2.
  page->post({{"type", "tap"}, {"at", 0.29}});
  page->post({{"type", "swipe"}, {"dir", "prev"}});
  settle();
  EXPECT_EQ(page->page, 2u);
}

TEST_F(Epub, AChapterThatCantBeShownSaysSoAndLeavesTheOthers) {
  open();
  page->end(false);
  view->settle();
  EXPECT_TRUE(view->has("This chapter can't be shown."));
  view->press("Try Again");
  EXPECT_TRUE(page->is_loading);
  page->end(false);
  model->next();
  EXPECT_EQ(page->path, "chapter2.xhtml");
  page->end(true);
  settle();
  EXPECT_FALSE(view->has("This chapter can't be shown."));
  model->previous();
  settle();
  EXPECT_EQ(page->path, "chapter1.xhtml");

  // In the first pass the script fails and no error is shown yet, which the check at the start of
  // the second pass proves. The second failure shows it.
  for (int tries = 0; tries < 2; ++tries) {
    EXPECT_FALSE(view->has("This chapter can't be shown."));
    page->end(true);
    // Drops the position and loaded messages that end() has queued, so the page seems to have
    // failed before it reported anything.
    page->messages.clear();
    page->post({{"type", "failed"}});  // its script could not lay it out
    settle();
  }
  EXPECT_TRUE(view->has("This chapter can't be shown."));
}

TEST_F(Epub, AfterThePagesEngineHasDiedTheLastPageComesBack) {
  shown();
  model->next();
  settle();
  model->next();
  settle();
  // A failed load that nobody asked for stands for the engine's death. The view opens the chapter
  // again by itself; after the next death it waits for Try Again.
  page->end(false);
  EXPECT_TRUE(page->is_loading);
  page->end(true);
  EXPECT_TRUE(page->commands.back().contains("\"whole\":false"));  // which may have been too much for it
  settle();
  EXPECT_EQ(page->page, 2u);
  page->end(false);
  view->settle();
  view->press("Try Again");
  page->end(true);
  settle();
  EXPECT_EQ(page->page, 2u);
}

TEST_F(Epub, PagesAreReadOutToAScreenReaderAsTheyAreTurned) {
  computer.desktop.reads = true;
  shown();
  model->next();
  settle();
  page->post({{"type", "position"}, {"page", 1}, {"count", 4}, {"progression", 0.25}, {"again", true}});
  settle();
  EXPECT_EQ(computer.desktop.asked, (std::vector<std::string>{"announce Words of page 1", "announce Words of page 2"}));
}

// It would count as newer than where somebody read on elsewhere.
TEST_F(Epub, AWindowOfAnotherSizeStoresNoPlace) {
  shown();
  model->next();
  settle();
  // A third of the way through 9 pages is another share than the 0.25 of page 1 of 4, but again
  // says that nobody turned to it.
  page->post({{"type", "position"}, {"page", 3}, {"count", 9}, {"progression", 3.0 / 9}, {"again", true}});
  settle();
  model->close();
  loop.run_steps();
  EXPECT_EQ(fakes.reader.places.at(fakes::id(1)).progression, 0.25);
}

TEST_F(Epub, PagesTurnedDuringALoadAreTurnedAfterIt) {
  open();
  model->next();
  model->next();
  model->next();
  model->previous();
  page->end(true);
  settle();
  EXPECT_EQ(page->page, 2u);

  model->go({.spine = 1});
  // The first turn leaves chapter2 for page 0 of chapter3, the others lead to page 2. Loads end
  // here before waiting messages are heard.
  for (int i = 0; i < 3; ++i) model->next();  // over the one page of this chapter, and on
  while (page->is_loading || !page->messages.empty()) page->is_loading ? page->end(true) : page->hear();
  EXPECT_EQ(page->shown, "chapter3.xhtml");
  EXPECT_EQ(page->page, 2u);

  // From page 2 back: pages 1 and 0, the one page of chapter2, then pages 3 and 2 of chapter1.
  // This time messages are heard before a load ends.
  for (int i = 0; i < 5; ++i) model->previous();  // before the page has told that its chapter ends
  while (page->is_loading || !page->messages.empty()) page->messages.empty() ? page->end(true) : page->hear();
  EXPECT_EQ(page->shown, "chapter1.xhtml");
  EXPECT_EQ(page->page, 2u);
}

// Each page of a comic is a document. Those that a held key has asked for would go on turning when it is let go.
TEST_F(Epub, AHeldKeyTurnsNoPagesAhead) {
  openWindow();
  model->go({.spine = 1});
  // Repeats during a load are not remembered, so the chapter stays although it has just one page.
  for (int i = 0; i < 5; ++i) view->tree().input().key({.key = "Right", .repeated = true});
  while (page->is_loading || !page->messages.empty()) page->is_loading ? page->end(true) : page->hear();
  EXPECT_EQ(page->shown, "chapter2.xhtml");
}

TEST_F(Epub, ASelectionMadeBeforeTheTextIsKnownBecomesAMarkToo) {
  shown();
  page->selection = R"({"start": 4, "end": 9, "text": "words"})";
  page->holds_answers = true;
  model->go({.spine = 2});
  page->end(true);
  settle();
  // Asked for while the answers about the text and the selection are still held. It must wait for
  // them and make one highlight, not none or two.
  model->highlightSelection({}, false);
  page->answerAll();
  loop.run_steps();
  EXPECT_EQ(fakes.library.highlights.size(), 1u);
}

// Whatever the reader presses, and however late or badly chapters load.
TEST_F(Epub, TheKeptPlaceIsOneThatWasSeen) {
  for (unsigned round = 1; round <= 300; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    std::mt19937 random(support::seed() + round);
    fakes.reader.places.clear();
    page = std::make_shared<FakePage>();
    open();
    for (int step = 0; step < 60; ++step) {
      // Of eight numbers three deliver a message and one ends a load, a quarter of them badly, so
      // turns often overtake both.
      switch (random() % 8) {
        case 0:
        case 1: model->next(); break;
        case 2: model->previous(); break;
        case 3: model->scrub(double(random() % 100) / 100); break;
        case 4:
          if (page->is_loading) page->end(random() % 4 != 0);
          break;
        default:
          if (!page->messages.empty()) page->hear();
      }
      if (random() % 3 == 0) loop.run_steps(), view->settle();
    }
    model->close();
    loop.run_steps();
    const auto kept = fakes.reader.places.find(fakes::id(1));
    if (kept == fakes.reader.places.end()) continue;
    const std::string chapter = "chapter" + std::to_string(*kept->second.spine + 1) + ".xhtml";
    const auto count = page->pages[chapter];
    // The way back from share to page: 0.25 of 4 is 1. Rounding takes up what the division lost.
    const auto at = std::uint64_t(std::lround(kept->second.progression * double(count)));
    EXPECT_TRUE(page->seen.contains({chapter, at})) << chapter << " page " << at;
    // The end is page 2 of chapter3, the last of the book; the last page of another chapter must
    // not count as it.
    EXPECT_EQ(kept->second.at_end, chapter == "chapter3.xhtml" && at + 1 == count);
  }
}

}  // namespace
