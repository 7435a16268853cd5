// Passages are marked with the events of a touch screen, which the pages of a book get past our own gestures.
#include <QtTest/qtesttouch.h>
#include <QApplication>
#include <QEventLoop>
#include <QTimer>
#include <QWidget>
#include <QWindow>

#include "tests/tour/tour.h"

namespace {

// Waits inside an event loop, so timers, painting and touch handling go on meanwhile. A plain
// sleep would stop them, and a long press would never be noticed.
void pass(int milliseconds) {
  QEventLoop loop;
  QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
  loop.exec();
}

// Rests, moves and lifts; `meanwhile` runs before it lifts.
void finger(const char* title, QPoint from, int rest, QPoint to, const std::function<void()>& meanwhile = {}) {
  // Made on the first call and kept, so all touches come from one device.
  static QPointingDevice* const screen = QTest::createTouchDevice();
  for (QWindow* window : QApplication::topLevelWindows()) {
    // Takes the first visible window with exactly this title. If none has it, nothing is sent and
    // no error is raised, and it is the next wait in the tour that fails.
    if (!window->isVisible() || window->title() != title) continue;
    // The event is sent when this temporary object is destroyed at the end of the statement, so
    // the press arrives before the rest begins.
    QTest::touchEvent(window, screen).press(0, from, window);
    pass(rest);
    // Four even steps: from (120, 280) to (240, 340) the finger passes (150, 295), (180, 310) and
    // (210, 325). A finger that stays in place sends no moves.
    for (int i = 1; i <= 4 && to != from; ++i) {
      QTest::touchEvent(window, screen).move(0, from + (to - from) * i / 4, window);
      pass(50);
    }
    // The finger is still down here, so a picture can show a page while it is pulled or a
    // selection while it is held.
    if (meanwhile) meanwhile();
    QTest::touchEvent(window, screen).release(0, to, window);
    return;
  }
}

}  // namespace

const tour::Stops stops([](tour::Tour& tour) {
  constexpr int long_press = 1500;
  tour.create_account().press("All Books").add_books().press("Back").wait_for("Highlights");
  // With no rest before it moves, the finger pulls the page down by 200 pixels instead of holding
  // it.
  finger("Quarrendel", {200, 200}, 0, {200, 400}, [&] { tour.picture("pulled"); });

  tour.press("All Books").press("Emma").press("read-book").window("Emma").wait_for("Position in book").rest();
  tour.picture("page");
  finger("Emma", {120, 280}, long_press, {240, 340}, [&] { tour.picture("held"); });
  tour.wait_for("reader-selection-bar").picture("selected").press("Note").type("Note", "Poor Miss Bates");
  tour.picture("note").press("Done").wait_until_gone("Done").picture("marked").press("Close Book");

  tour.window("Quarrendel").wait_for("read-book").press("tab-library").press("Highlights");
  tour.wait_for("tide had gone out").wait_for("Note: Poor Miss Bates").picture("found");
  tour.press("Start today's review").wait_for("1 of 1");
  tour.picture("review").key("2").wait_for("That’s today’s review").picture("reviewed");

  tour.press("tab-library")
      .press("All Books")
      .press("A Walk by the Sea")
      .press("read-book")
      .window("A Walk by the Sea");
  tour.wait_for_text("Page 1");
  finger("A Walk by the Sea", {120, 280}, long_press, {240, 340});
  // The keys choose by position, so another entry above "Add Note…" would change what they pick.
  tour.picture("pdf").key("Down").key("Down").key("Return");  // "Add Note…"
  tour.press("Done").wait_until_gone("Done");
});
