/*
 * Checks how a page of the reader loads, shows and guards the documents of a book, and what it
 * tells of clicks and touches. The tests put their documents into `book->files`, open them by
 * name, and then look from two sides: a script asks the document about itself, and messages from
 * the page tell what the reader did. `open` is used where a document should be loaded but not yet
 * laid out, `show` where it must have its pages, and `page->open` where nobody waits for the end.
 * Events are handled only while a test waits, so the loops with a deadline are what lets the
 * engine go on.
 */
#include "app/shell/web_page.h"

#include <QtTest/qtesttouch.h>

#include <QBuffer>
#include <QDeadlineTimer>
#include <QDir>
#include <QFocusEvent>
#include <QImage>
#include <QMouseEvent>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>

#include "tests/app/shell/pages/page.h"
#include "view/qt/window.h"

using namespace pages;

namespace {

TEST_F(WebPage, TheReadersScriptRunsBesideADocumentWhoseOwnScriptsDoNot) {
  book->files["Text/Chapter 1.xhtml"] = {
      R"(<html xmlns="http://www.w3.org/1999/xhtml"><head><title>before</title></head>
         <body><p>Words</p><script>document.title = "after"</script></body></html>)",
      "application/xhtml+xml"};
  ASSERT_TRUE(open("Text/Chapter 1.xhtml"));
  EXPECT_EQ(ask("document.title"), "\"before\"");
  EXPECT_EQ(ask("document.body.textContent.trim().slice(0, 5)"), "\"Words\"");
  EXPECT_EQ(ask("typeof CSS.highlights"), "\"object\"") << "no marks can be painted";

  // This handler takes the messages itself. The chapter is a single paragraph, so there is no page
  // to turn to and `next` must answer with an edge.
  std::string heard;
  page->onMessage = [&](std::string json) { heard = std::move(json); };
  page->run("qvl.next()");
  until([&] { return !heard.empty(); });
  EXPECT_EQ(heard, R"({"type":"edge","dir":"next"})");

  EXPECT_FALSE(open("missing.xhtml"));
}

TEST_F(WebPage, NobodySeesADocumentBeforeItHasPages) {
  std::string text;
  for (int i = 0; i < 300; ++i) text += "<p>Words</p>";
  // The second book hides its root itself, with a line break inside the tag. It has to stay unseen
  // as long as the first and still appear in the end.
  for (const std::string start : {"<html xmlns='http://www.w3.org/1999/xhtml'>",
                                  "<html hidden='hidden'\n xmlns='http://www.w3.org/1999/xhtml'>"}) {
    book->files["chapter"] = {start + "<body>" + text + "</body></html>", "application/xhtml+xml"};
    // If one opening in four went wrong by chance, 15 in a row would miss it with a chance of
    // 0.75^15, about 0.013.
    for (int i = 0; i < 15; ++i) {  // it was seen each fourth time
      ASSERT_TRUE(open("chapter"));
      // Gives the engine 50 ms in which it could paint too early. Without them the count of paints
      // below would be 0 for want of time.
      for (const QDeadlineTimer soon(50); !soon.hasExpired();) QApplication::processEvents(QEventLoop::AllEvents, 10);
      EXPECT_EQ(ask("performance.getEntriesByType('paint').length"), "0");
    }
    show("chapter");
    EXPECT_EQ(ask("getComputedStyle(document.documentElement).display"), "\"block\"");
  }
}

TEST_F(WebPage, ThePageBeforeStaysInSightUntilTheNextHasPages) {
  for (const char* colour : {"red", "blue"})
    book->files[colour] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body><div style='height: 800px; background: " +
                               std::string(colour) + "'>Words</div></body></html>",
                           "application/xhtml+xml"};
  // Looks at one pixel inside the coloured block until it has the colour or the time is up. Where
  // the colour must not come, as with white, the call lasts its full time, so those times are
  // short.
  const auto seen_within = [&](std::chrono::milliseconds time, const char* colour) {
    const auto is_seen = [&] { return window.grab().toImage().pixelColor(350, 450) == QColor(colour); };
    for (const QDeadlineTimer end(time); !is_seen() && !end.hasExpired();)
      QApplication::processEvents(QEventLoop::AllEvents, 10);
    return is_seen();
  };
  using namespace std::chrono_literals;
  show("red");
  // Red must really be on the screen first, or the absence of white afterwards would prove
  // nothing.
  ASSERT_TRUE(seen_within(20s, "red"));
  // Only opened, not shown: blue has no pages yet, so red should remain in sight.
  ASSERT_TRUE(open("blue"));
  EXPECT_FALSE(seen_within(200ms, "white"));
  ASSERT_TRUE(open("red"));
  EXPECT_FALSE(seen_within(200ms, "white")) << "the reader went back before it had any";
  show("blue");
  EXPECT_TRUE(seen_within(20s, "blue"));
}

// An apostrophe was as wide as any letter, as Chinese fonts have it.
TEST_F(WebPage, LettersAreThoseOfTheBooksLanguageNotOfTheDesktops) {
  const std::string start = "<html xmlns='http://www.w3.org/1999/xhtml'><body style='font-size: 20px'>";
  // Answers the width in pixels of the widest apostrophe among five paragraphs, each asking for
  // another font. The empty name makes the declaration invalid, so that paragraph keeps the font
  // it inherits.
  const auto widest = [&](const std::string& before, const std::string& after) {
    std::string lines;
    for (const char* const font : {"", "serif", "sans-serif", "monospace", "missing"})
      lines += "<p style='font-family: " + std::string(font) + "'>" + before + "<i>’</i>" + after + "</p>";
    book->files["chapter"] = {start + lines + "</body></html>", "application/xhtml+xml"};
    show("chapter");
    return std::stod(ask("Math.max(...[...document.querySelectorAll('i')].map((sign) => sign.offsetWidth))"));
  };
  // At 20px a full-width sign is 20 wide, and one of Latin letters has to stay below 13. The first
  // text also holds two Chinese characters and must still count as English. The two take turns, so
  // that what was chosen for one document may not stay for the next.
  for (int i = 0; i < 5; ++i) {
    EXPECT_LT(widest("It", "s a book of one’s own, about 中国"), 13);
    EXPECT_EQ(widest("It’s ‘学而时习之", "有朋自远方来"), 20);
  }
}

// A book may ask for whatever it likes: nothing runs, and nobody outside of the book hears of its reader.
TEST_F(WebPage, AHostileBookRunsNothingAndReachesNobody) {
  // Listens on a port that the system picks. Every foreign address in the book leads here, so a
  // single connection gives a leak away.
  QTcpServer server;
  ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
  const std::string there = "http://127.0.0.1:" + std::to_string(server.serverPort());
  const QTemporaryDir folder;
  QImage picture(4, 4, QImage::Format_RGB32);
  picture.fill(Qt::red);
  ASSERT_TRUE(picture.save(folder.filePath("picture.png")));
  QFile file(folder.filePath("picture.png"));
  ASSERT_TRUE(file.open(QFile::ReadOnly));
  // The same picture lies on the disk and in the book. Only the copy in the book may load, which
  // the widths below tell apart.
  book->files["picture.png"] = {file.readAll().toStdString(), "image/png"};

  std::string hints;
  for (const char* hint : {"preconnect", "dns-prefetch", "prefetch", "preload", "prerender", "modulepreload",
                           "stylesheet", "icon", "manifest"})
    hints += "<link rel='" + std::string(hint) + "' as='image' href='" + there + "/" + hint + "'/>";
  // Each way out has its own path on the server, and each way to run a script sets the title to a
  // number of its own, so a title that is still "before" rules them all out.
  book->files["hostile.xhtml"] = {
      "<html xmlns='http://www.w3.org/1999/xhtml'><head><title>before</title>" + hints +
          "<meta http-equiv='refresh' content='0;url=" + there + "/refresh'/><style>@import url(" + there +
          "/import); @font-face { font-family: far; src: url(" + there +
          "/font); } body { font-family: far; background: url(" + there + "/ground) }</style><script src='" + there +
          "/script'></script></head><body onload='document.title = 1'><script>document.title = 2</script>" +
          "<img src='" + there + "/picture' onerror='document.title = 3'/><img src='file://" +
          folder.filePath("picture.png").toStdString() + "'/><img src='picture.png'/><iframe src='" + there +
          "/frame'></iframe><iframe src=\"data:text/html,&lt;script>new Image().src='" + there +
          "/inner'&lt;/script>\"></iframe><object data='" + there + "/object'></object><video autoplay='' src='" +
          there + "/video'></video><form action='" + there + "/form'><button>Send</button></form><a ping='" + there +
          "/ping' href='" + there + "/link' target='_blank'>Link</a></body></html>",
      "application/xhtml+xml"};
  show("hostile.xhtml");
  // In the order of the document: the server's picture and the one on the disk have no width, the
  // book's own is 4 wide.
  EXPECT_EQ(ask("[...document.images].map((picture) => picture.naturalWidth)"), "[0,0,4]");
  // The reader's own script sends the form and clicks the link, since no user is there to do it.
  // The link must come back as a message with its address instead of being followed.
  page->run("document.forms[0].submit()");
  page->run("document.querySelector('a').click()");
  EXPECT_EQ(next("link")["address"], json::Value(there + "/link"));

  // Whoever had been called would have answered before a second chapter stands.
  book->files["harmless.xhtml"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body>Words</body></html>",
                                   "application/xhtml+xml"};
  EXPECT_EQ(ask("document.title"), "\"before\"");
  show("harmless.xhtml");
  EXPECT_FALSE(server.hasPendingConnections());
  // The counterproof: a real caller is noticed by this server, so the silence before was not that
  // of a server that hears nothing.
  QTcpSocket caller;
  caller.connectToHost(server.serverAddress(), server.serverPort());
  until([&] { return server.hasPendingConnections(); });
}

// The engine then asks what a screen reader is told of its own objects, which have no type information.
TEST_F(WebPage, TakesTheFocusWhileThereAreOtherWindows) {
  // Has to live until the end of the test, as the second window is what the case is about.
  const view::Window library(view::Text("Library"));
  book->files["one"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body>Words</body></html>",
                        "application/xhtml+xml"};
  ASSERT_TRUE(open("one"));
  QFocusEvent focus(QEvent::FocusIn);
  // Every child widget gets the event, so the engine's own is among them whatever its place.
  // `sendEvent` does not take the event over, so one on the stack serves for all.
  for (QWidget* part : window.findChildren<QWidget*>()) QApplication::sendEvent(part, &focus);
  EXPECT_EQ(ask("document.body.textContent"), "\"Words\"");
}

TEST_F(WebPage, OnlyTheDocumentAskedForLastIsAnswered) {
  for (const char* name : {"one", "two"})
    book->files[name] = {
        "<html xmlns='http://www.w3.org/1999/xhtml'><title>" + std::string(name) + "</title><body/></html>",
        "application/xhtml+xml"};
  std::vector<bool> ended;
  // Collects each answer. The three calls below do not wait for one another, and neither the
  // failure of "missing" nor the end of "one" may show up here: a single true is left, that of
  // "two".
  page->onLoaded = [&](bool ok) { ended.push_back(ok); };
  page->open("missing");
  page->open("one");
  page->open("two");
  until([&] { return ask("document.title") == "\"two\"" && !ended.empty(); });
  EXPECT_EQ(ended, std::vector{true});
}

// A few lines draw a thousand million squares. Until then the engine opened nothing else.
TEST_F(WebPage, AChapterThatIsNeverDoneCanBeLeft) {
  std::string drawing = "<g id='a0'><path d='M0 0h9v9z'/></g>";
  // Each group uses the one before ten times: a1 draws 10 shapes, a2 100, and a9 10^9, from a text
  // of only some ninety references.
  for (int i = 1; i < 10; ++i) {
    drawing += "<g id='a" + std::to_string(i) + "'>";
    for (int copy = 0; copy < 10; ++copy) drawing += "<use href='#a" + std::to_string(i - 1) + "'/>";
    drawing += "</g>";
  }
  const std::string start = "<html xmlns='http://www.w3.org/1999/xhtml'><body>";
  book->files["endless"] = {start + "<svg xmlns='http://www.w3.org/2000/svg'>" + drawing + "</svg></body></html>",
                            "application/xhtml+xml"};
  book->files["next"] = {start + "Words</body></html>", "application/xhtml+xml"};
  page->open("endless");
  // Half a second in which the engine gets busy with the drawing, so that it is left in the middle
  // of it.
  for (const QDeadlineTimer patience(500); !patience.hasExpired();)
    QApplication::processEvents(QEventLoop::AllEvents, 10);
  page->open("endless");  // who leaves may change their mind at once
  // Likewise one that hangs after it was shown, or only as it goes.
  for (const char* hang : {"for (;;);", "addEventListener('pagehide', () => { for (;;); })"}) {
    show("next");
    EXPECT_EQ(ask("document.body.textContent"), "\"Words\"");
    page->run(hang);
  }
  show("next");
}

TEST_F(WebPage, APictureCanBeAPage) {
  QImage picture(400, 600, QImage::Format_RGB32);
  picture.fill(Qt::red);
  QByteArray bytes;
  QBuffer buffer(&bytes);
  ASSERT_TRUE(picture.save(&buffer, "PNG"));
  // The blank, the slash and the & all have a meaning in addresses, so the name only arrives whole
  // if it is escaped on the way and read back.
  const std::string name = "Seiten/1 & 2.png";
  book->files[name] = {bytes.toStdString(), "image/png"};
  EXPECT_EQ(show(name)["picture"], json::Value(true));
  EXPECT_EQ(ask("[document.images.length, document.images[0].naturalHeight]"), "[1,600]");
  // The picture is 600 high, so more than 800 means that it was enlarged to fill the page.
  EXPECT_EQ(ask("document.images[0].getBoundingClientRect().height > 800"), "true");

  // Here the name is written as an address, with %20 and %26 and a query behind it, and must still
  // find the file.
  book->files["chapter"] = {"<html><body><p>Words</p><img src='Seiten/1%20%26%202.png?version=2'/></body></html>",
                            "text/html"};
  show("chapter");
  EXPECT_EQ(ask("document.images[0].naturalHeight"), "600") << "a picture in a text is none, whatever its address";
}

// The engine selected a letter whose edge a click had passed, and the page stayed.
TEST_F(WebPage, AClickThatMovesALittleTurnsThePage) {
  std::string text;
  for (int i = 0; i < 600; ++i) text += "word ";
  book->files["chapter"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body><p>" + text + "</p></body></html>",
                            "application/xhtml+xml"};
  show("chapter");
  QWidget* const engine = window.childAt(600, 300);
  // A press, a move and a release, sent straight to the engine's widget. The move names no button
  // of its own but reports the left one as held, and the release reports none held, as a real
  // mouse does.
  const auto drag = [&](QPointF from, double by) {
    const QPointF to = from + QPointF(by, 0);
    for (const auto& [type, at, button] : {std::tuple(QEvent::MouseButtonPress, from, Qt::LeftButton),
                                           {QEvent::MouseMove, to, Qt::NoButton},
                                           {QEvent::MouseButtonRelease, to, Qt::LeftButton}}) {
      QMouseEvent event(type, at, engine->mapToGlobal(at), button,
                        type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
      QApplication::sendEvent(engine, &event);
    }
  };
  // Each click starts one pixel further right and one step of 40 lower, from (550, 100) to (561,
  // 540), so that the 4 pixels of movement meet the letters at different places.
  for (int i = 0; i < 12; ++i) {
    drag({550.0 + i, 100.0 + 40 * i}, 4);
    EXPECT_GT(next("tap")["at"].number().value_or(0), 0.7);
    untilDrawn();  // or the end of this click would be taken for that of the next
  }
  drag({550, 700}, 60);
  next("selection");  // a tap would have been heard before
}

// The engine took what followed a swipe for the end of a scroll, and selected nothing on a blank.
TEST_F(WebPage, AFingerTapsAndSelectsRightAfterASwipe) {
  std::string text;
  for (int i = 0; i < 600; ++i) text += "word ";
  book->files["chapter"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body><p>" + text + "</p></body></html>",
                            "application/xhtml+xml"};
  show("chapter");
  // Before its first picture the engine gives a page no touches.
  page->run("requestAnimationFrame(() => requestAnimationFrame(() => window.isDrawn = true))");
  until([&] { return ask("window.isDrawn") == "true"; });
  static QPointingDevice* const screen = QTest::createTouchDevice();
  const auto rest = [](int milliseconds) {
    for (const QDeadlineTimer time(milliseconds); !time.hasExpired();)
      QApplication::processEvents(QEventLoop::AllEvents, 10);
  };
  // With `from` equal to `to` there are no moves, only a press that rests. Otherwise six even
  // steps follow, 16 ms apart. Each temporary sequence sends its event when it is destroyed, at
  // the end of its statement, so the events arrive one by one.
  const auto finger = [&](QPoint from, QPoint to, int resting) {
    QTest::touchEvent(&window, screen).press(0, from, &window);
    rest(resting);
    for (int i = 1; i <= 6 && to != from; ++i) {
      QTest::touchEvent(&window, screen).move(0, from + (to - from) * i / 6, &window);
      rest(16);
    }
    QTest::touchEvent(&window, screen).release(0, to, &window);
  };
  finger({600, 300}, {100, 300}, 10);
  next("swipe");
  finger({350, 300}, {350, 300}, 40);
  next("tap");

  json::Error error;
  json::Value blank;
  // Every "word " takes five characters, so 54 = 10 * 5 + 4 is the blank behind the eleventh word.
  // The script answers the middle of its box.
  ASSERT_TRUE(json::decode(ask(R"((() => {
    const range = document.createRange(), words = document.querySelector("p").firstChild;
    range.setStart(words, 54), range.setEnd(words, 55);
    const {x, y, width, height} = range.getBoundingClientRect();
    return {x: Math.round(x + width / 2), y: Math.round(y + height / 2)};
  })())"),
                           blank, error));
  const QPoint at(int(*blank["x"].number()), int(*blank["y"].number()));
  finger({600, 300}, {100, 300}, 10);
  next("swipe");
  // The finger stays for 1500 ms, against 40 for the tap above, and so asks for a selection. It
  // rests on a blank, yet a whole word has to be selected.
  finger(at, at, 1500);
  next("selection");
  EXPECT_EQ(ask("getSelection().toString()"), "\"word\"");
}

}  // namespace
