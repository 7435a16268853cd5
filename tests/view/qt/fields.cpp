/*
 * Drives text fields in real windows by sending Qt events, then compares the bound props, the
 * widgets and what the page reports. A test builds a view around its props, shows the window and
 * settles before it looks for the QLineEdit or QPlainTextEdit that stands for a field. Keys go to
 * the widget that has the focus, so a test first moves the focus there, by setFocus, by Tab or
 * through the view itself. Props and counters are declared before the window whose view refers to
 * them, so they outlive it.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDropEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QPointer>
#include <QScrollBar>
#include <QThread>
#include <QWindow>

#include "tests/view/qt/drags.h"
#include "tests/view/qt/settle.h"
#include "view/input.h"
#include "view/qt/window.h"
#include "view/touch.h"

using namespace view;

namespace {

// As a keyboard sends it: `code` is the key's place.
void press(int key, const QString& text, Qt::KeyboardModifiers modifiers = {}, quint32 code = 0) {
  // The two zeros are the native virtual key and the native modifiers. sendEvent delivers at once,
  // so the event may live on the stack, but some widget must have the focus.
  QKeyEvent event(QEvent::KeyPress, key, modifiers, code, 0, 0, text);
  QCoreApplication::sendEvent(QApplication::focusWidget(), &event);
  settle();
}

}  // namespace

// The spacers alone are 250 and 900 high, so both fields can leave a window of 300 while the title
// keeps the focus.
TEST(Fields, WhatIsTypedGoesToItsFieldAlsoOutOfSight) {
  Prop<std::string> title, author;
  const View form = VStack({Field(title.bind(), {.hint = "Title"}), Spacer().frame(1, 250),
                            Field(author.bind(), {.hint = "Authors"}), Spacer().frame(1, 900)});
  Prop<std::string> to;
  double offset = 0;
  Window window(
      Scroll(Axis::vertical, form, {.moved = [&](const ScrollPlace& at) { offset = at.offset; }, .to = to.bind()}),
      {400, 300});
  window.show();
  settle();
  Tree& tree = window.tree();
  window.widget()->findChild<QLineEdit*>()->setFocus();
  // At 200 the title is out of sight while the second field stands in the window; at 600 both are
  // gone. The letter must reach the title both times, not the field that happens to be seen.
  for (const double by : {200.0, 600.0}) {
    tree.input().wheel({200, 150}, 0, by);
    settle();
    EXPECT_GT(offset, 100);
    press(Qt::Key_X, "x");
    EXPECT_LT(offset, 10);
  }
  EXPECT_EQ(*title, "xx");
  EXPECT_EQ(*author, "");

  auto* const low = window.widget()->findChildren<QLineEdit*>().back();
  low->setFocus();
  window.widget()->resize(400, 120);  // a keyboard comes up on the screen
  settle();
  EXPECT_TRUE(window.widget()->rect().contains(low->geometry()));
  EXPECT_EQ(QApplication::focusWidget(), low);
}

TEST(Fields, TheFirstLetterAfterAShortcutGoesToTheFieldThatItOpens) {
  struct Library {
    Prop<std::string> sought, command;
    Prop<int> wanted{0};
    Prop<bool> commands{false};
    int played = 0;
  } library;
  struct Shown {
    Library& library;
    View body() const {
      // The button has the focus at first, so a letter reaches a field only if the shortcut
      // redirects the keys in time. The bare "a" is a shortcut too and would catch a letter that
      // came too early.
      return VStack({Button("Play", [] {}).defaultFocus(), Field(library.sought.bind()).focusWhen(library.wanted)})
          .shortcut("a", [&library = library] { ++library.played; })
          .shortcut("Ctrl+F", [&library = library] { library.wanted = library.wanted.peek() + 1; })
          .shortcut("Ctrl+K", [&library = library] { library.commands = true; })
          .sheet(library.commands.bind(),
                 [&library = library] { return Field(library.command.bind()).defaultFocus(); });
    }
  };
  Window window(Shown{library}, {400, 300});
  window.show();
  settle();
  const auto type = [](int shortcut) {  // without a pause
    // Nothing settles between the two keys, and the widget with the focus is looked up anew for
    // the second. int() gives both tuples one type, as the braced list requires.
    for (const auto& [key, text, held] :
         {std::tuple(shortcut, "", Qt::ControlModifier), std::tuple(int(Qt::Key_A), "a", Qt::KeyboardModifier())}) {
      QKeyEvent event(QEvent::KeyPress, key, held, text);
      QCoreApplication::sendEvent(QApplication::focusWidget(), &event);
    }
    settle();
  };
  type(Qt::Key_F);
  EXPECT_EQ(*library.sought, "a");
  type(Qt::Key_K);
  EXPECT_EQ(*library.command, "a");
  EXPECT_EQ(*library.sought, "a");
  EXPECT_EQ(library.played, 0);
}

TEST(Fields, AButtonHearsThatTheMouseHasLeaptFromItOntoAField) {
  Prop<std::string> name;
  Prop<bool> hovering{false};
  Window window(VStack({Text("Contents").frame(300, 100).onHover(hovering.bind()), Field(name.bind())}), {400, 300});
  window.show();
  settle();
  QWidget* const surface = window.widget();
  const auto move = [&](QPoint at) {  // through Qt, which tells those that it enters
    // The window's handle takes positions in the top-level window, not in the surface. Sent there,
    // the event lets Qt find the widget under the pointer and tell others that it left; an event
    // sent straight to a widget does neither.
    const QPoint there = surface->mapTo(surface->window(), at);
    QMouseEvent event(QEvent::MouseMove, there, surface->mapToGlobal(at), Qt::NoButton, Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(surface->window()->windowHandle(), &event);
    settle();
  };
  const QRect field = surface->findChild<QLineEdit*>()->geometry();
  move({200, field.top() - 50});
  EXPECT_TRUE(*hovering);
  move(field.center());
  EXPECT_FALSE(*hovering);
}

TEST(Fields, ShortcutsHoldOnKeyboardsWithoutLatinLetters) {
  Prop<std::string> name{"Ада"};
  int quits = 0;
  Window window(Field(name.bind()).shortcut("Ctrl+Q", [&] { ++quits; }), {400, 300});
  window.show();
  settle();
  window.widget()->findChild<QLineEdit*>()->setFocus();
  // Key and text don't name a Q, so only the scan code 24 can lead to Ctrl+Q.
  press(0x419, "", Qt::ControlModifier, 24);  // Й stands where Q does
  EXPECT_EQ(quits, 1);
  press(0x424, "", Qt::ControlModifier, 38);  // Ф: select all
  press(0x421, "", Qt::ControlModifier, 54);  // С: copy
  EXPECT_EQ(QApplication::clipboard()->text(), "Ада");
  // The same place without Ctrl is a plain letter. It replaces the whole name, which select all
  // left selected, and quits stays at 1.
  press(0x419, "й", {}, 24);
  EXPECT_EQ(*name, "й");
  EXPECT_EQ(quits, 1);
}

TEST(Fields, ShortcutsWithDigitsHoldOnKeyboardsThatWriteThemWithShift) {
  int first = 0, smaller = 0;
  Window window(View(Text("")).shortcut("1", [&] { ++first; }).shortcut("Ctrl+-", [&] { ++smaller; }), {400, 300});
  window.show();
  settle();
  // Code 10 is the place of the 1. The shortcut runs when that key writes another sign without
  // Shift, or the 1 itself with Shift, which makes three.
  press(Qt::Key_Ampersand, "&", {}, 10);  // a French one
  press(Qt::Key_1, "1", Qt::ShiftModifier, 10);
  press(Qt::Key_Plus, "+", {}, 10);  // a Czech one
  EXPECT_EQ(first, 3);
  // This sign needs Shift, so it isn't what the key writes by itself, and the count stays at 3.
  press(Qt::Key_Exclam, "!", Qt::ShiftModifier, 10);  // an American one
  EXPECT_EQ(first, 3);
  press(Qt::Key_Minus, "", Qt::ControlModifier, 15);
  EXPECT_EQ(smaller, 1);
}

// Six texts reach two fields in four ways. Paste key, menu, drop and input method enter Qt by
// different paths, so cleaning only at the key would miss the other three.
TEST(Fields, WhatComesFromOtherProgramsBringsNothingThatNobodySees) {
  const struct {
    const char *brought, *line, *lines;
  } cases[] = {{": a\vb\tc\u0002d", ": a b cd", ": a\nb cd"},  // a word processor's line break, and a PDF's hyphen
               {"by the sea\r\n", "by the sea", "by the sea\n"},
               {"\t by \n\n sea ", " by  sea ", " by \n\n sea "},
               {"a\u2029\u2028b\rc", "a b c", "a\n\nb\nc"},
               {"\uFEFFann@example.org\u200B\n", "ann@example.org", "ann@example.org\u200B\n"},
               {"\n", "", "\n"}};
  Prop<std::string> line, text;
  std::vector<std::string> seen;  // by the views
  const auto noted = [&](Prop<std::string>& kept) {
    // `kept` refers to the caller's prop, so the binding stays good after this lambda returns.
    // Only writes through the binding are noted, not the test's own assignments.
    return Binding<std::string>{[&] { return kept.get(); },
                                [&](const std::string& now) { seen.push_back(now), kept = now; }};
  };
  Window window(VStack({Field(noted(line)), Field(noted(text), {.from = 2, .to = 4})}), {400, 300});
  window.show();
  settle();
  auto* const one = window.widget()->findChild<QLineEdit*>();
  auto* const many = window.widget()->findChild<QPlainTextEdit*>();
  const auto paste = [](QWidget*, const QString& brought) {
    QApplication::clipboard()->setText(brought);
    press(Qt::Key_V, "", Qt::ControlModifier);
  };
  const auto menu = [](QWidget* field, const QString& brought) {
    QApplication::clipboard()->setText(brought);
    // Both widgets have a slot named paste but QWidget has none, hence the call by name. No key
    // event is sent, so whatever handles Ctrl+V is bypassed.
    QMetaObject::invokeMethod(field, "paste");  // as Qt's menu does
  };
  const auto drop = [](QWidget* field, const QString& brought) {
    QMimeData data;
    data.setText(brought);
    QDragEnterEvent enter({9, 9}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QDropEvent drop({9, 9}, Qt::CopyAction, &data, Qt::LeftButton, {});
    // A QPlainTextEdit receives drops at its viewport, a QLineEdit by itself. The enter event
    // comes first, as in a real drag.
    auto* const lines = qobject_cast<QPlainTextEdit*>(field);
    for (QEvent* event : std::initializer_list<QEvent*>{&enter, &drop})
      QCoreApplication::sendEvent(lines ? lines->viewport() : field, event);
  };
  const auto compose = [](QWidget*, const QString& brought) {
    QInputMethodEvent event;
    event.setCommitString(brought);
    QCoreApplication::sendEvent(QApplication::focusWidget(), &event);
  };
  for (const auto& c : cases)
    for (const auto& bring : std::vector<std::function<void(QWidget*, QString)>>{paste, menu, drop, compose}) {
      line = "", text = "";
      settle();
      seen.clear();
      one->setFocus();
      bring(one, c.brought);
      settle();
      // Exactly one write, already clean: a raw text that was mended afterwards would show as a
      // second entry. Where nothing is left, nothing may be written.
      EXPECT_EQ(seen, *c.line ? std::vector<std::string>{c.line} : std::vector<std::string>()) << c.brought;
      many->setFocus();
      bring(many, c.brought);
      settle();
      // Only the last write counts here. The single line's write is still in `seen`, but its text
      // differs from this one in each case and can't pass for it.
      EXPECT_EQ(seen.back(), c.lines) << c.brought;
    }
}

TEST(Fields, UndoTakesBackWhatWasPasted) {
  Prop<std::string> line{"Sea"}, text{"Sea"};
  int others = 0;
  Window window(
      VStack({Field(line.bind()), Field(text.bind(), {.from = 2, .to = 4})}).shortcut("Ctrl+Z", [&] { ++others; }),
      {400, 300});
  window.show();
  settle();
  // The single line keeps ": a b" of this, the larger field ": a\nb\n". Cleaning and pasting must
  // be one step, or an undo would stop at a raw text.
  QApplication::clipboard()->setText(": a\vb\n");
  for (const auto& [field, kept, end] :
       {std::tuple(static_cast<QWidget*>(window.widget()->findChild<QLineEdit*>()), &line, ": a b"),
        std::tuple(static_cast<QWidget*>(window.widget()->findChild<QPlainTextEdit*>()), &text, ": a\nb\n")}) {
    field->setFocus();
    press(Qt::Key_End, "");
    press(Qt::Key_S, "s");
    press(Qt::Key_V, "", Qt::ControlModifier);
    press(Qt::Key_E, "e");
    std::vector<std::string> left{*kept};
    // The single line goes from "Seas: a be" to "Seas: a b", "Seas" and "Sea": the letters before
    // and after the paste are steps of their own.
    for (int i = 0; i < 3; ++i) press(Qt::Key_Z, "", Qt::ControlModifier), left.push_back(*kept);
    EXPECT_EQ(left,
              (std::vector<std::string>{std::string("Seas") + end + "e", std::string("Seas") + end, "Seas", "Sea"}));
  }
  EXPECT_EQ(others, 0);
}

TEST(Fields, FilesDroppedOnATextAreForTheWindow) {
  Prop<std::string> line{"Dune"}, text{"On Arrakis"};
  std::vector<std::string> taken;
  const auto take = [&](const Drop& drop) {
    taken.insert(taken.end(), drop.files.begin(), drop.files.end());
    return true;
  };
  Window window(VStack({Field(line.bind()), Field(text.bind(), {.from = 2, .to = 4})}).fill().onDrop({"files"}, take),
                {400, 300});
  window.show();
  settle();
  QMimeData book;
  book.setUrls({QUrl("file:///books/Dune.epub")});
  // The drop now offers a text as well as a file. A field would insert the text, so the file has
  // to decide that the drop goes to the view around it.
  book.setText("/books/Dune.epub");  // as GNOME's file manager adds
  for (QWidget* const field : {static_cast<QWidget*>(window.widget()->findChild<QLineEdit*>()),
                               window.widget()->findChild<QPlainTextEdit*>()->viewport()}) {
    QDragEnterEvent enter({9, 9}, Qt::CopyAction, &book, Qt::LeftButton, {});
    QDropEvent drop({9, 9}, Qt::CopyAction, &book, Qt::LeftButton, {});
    for (QEvent* event : std::initializer_list<QEvent*>{&enter, &drop}) QCoreApplication::sendEvent(field, event);
    settle();
  }
  EXPECT_EQ(taken, (std::vector<std::string>{"/books/Dune.epub", "/books/Dune.epub"}));
  EXPECT_EQ(*line + *text, "DuneOn Arrakis");
}

TEST(Fields, UndoTakesBackAWordOrAPasteOfALongText) {
  Prop<std::string> text;
  Window window(Field(text.bind(), {.from = 2, .to = 4}), {400, 300});
  window.show();
  settle();
  window.widget()->findChild<QPlainTextEdit*>()->setFocus();
  for (const char c : std::string("So be it")) press(0, QString(c));
  QApplication::clipboard()->setText(", or not");
  press(Qt::Key_V, "", Qt::ControlModifier);
  std::vector<std::string> left;
  for (int i = 0; i < 4; ++i) press(Qt::Key_Z, "", Qt::ControlModifier), left.push_back(text);
  // The paste goes first, then one word at a time, together with the blank that follows it.
  EXPECT_EQ(left, (std::vector<std::string>{"So be it", "So be ", "So ", ""}));
}

TEST(Fields, TheKeysThatUndoAreForOthersWhileNothingWasTyped) {
  Prop<std::string> line, text;
  int undone = 0, redone = 0;
  Window window(VStack({Field(line.bind()), Field(text.bind(), {.from = 2, .to = 4})})
                    .shortcut("Ctrl+Z", [&] { ++undone; })
                    .shortcut("Ctrl+Shift+Z", [&] { ++redone; }),
                {400, 300});
  window.show();
  settle();
  const auto undo = [](Qt::KeyboardModifiers also = {}) { press(Qt::Key_Z, "", Qt::ControlModifier | also); };
  // The list follows the order of the fields: the first Tab leads to the line, the next one on to
  // the text.
  for (const Prop<std::string>* typed : {&line, &text}) {
    undone = redone = 0;
    press(Qt::Key_Tab, "\t");
    press(Qt::Key_X, "x");
    undo();
    EXPECT_EQ(**typed, "");
    EXPECT_EQ(undone, 0);
    // The field has nothing left to take back, so the same keys now reach the window's shortcut.
    // Redo goes likewise, once for the field and then for the window.
    undo();
    EXPECT_EQ(undone, 1);
    undo(Qt::ShiftModifier);
    EXPECT_EQ(**typed, "x");
    EXPECT_EQ(redone, 0);
    undo(Qt::ShiftModifier);
    EXPECT_EQ(redone, 1);
  }
}

TEST(Fields, KeysThatLeadToAFieldSelectWhatItHoldsToBeTypedOver) {
  Prop<std::string> title{"Emma"}, author{"Jane"};
  Prop<int> asked;
  const View fields =
      View(Later{[&] { return VStack({Field(title.bind()).defaultFocus().focusWhen(asked), Field(author.bind())}); }});
  Window window(fields, {400, 300});
  window.show();
  settle();
  // The focus came from the view and selected Emma, so the letter replaces the name instead of
  // joining it.
  press(Qt::Key_W, "w");
  EXPECT_EQ(*title, "w");
  window.widget()->findChild<QLineEdit*>()->setFocus();
  press(Qt::Key_Tab, "\t");
  press(Qt::Key_X, "x");
  EXPECT_EQ(*author, "x");
  EXPECT_EQ(*title, "w");
  // In the second round the field already has the focus. Asking again must still select its text,
  // or the z would give "yz".
  for (const char* key : {"y", "z"}) {
    asked = asked.peek() + 1;
    settle();
    press(Qt::Key_Z, key);
    EXPECT_EQ(*title, key);
  }
}

TEST(Fields, KeysThatLeadToAFieldOfManyLinesGoOnWhereItsTextEndsOrWasLeft) {
  Prop<std::string> about{"By the se"}, name;
  Window window(VStack({Field(about.bind(), {.from = 2, .to = 6}).defaultFocus(), Field(name.bind())}), {400, 300});
  window.show();
  settle();
  press(Qt::Key_A, "a");
  EXPECT_EQ(*about, "By the sea");
  // Moves the cursor between e and a. With two fields the second Tab comes back to the first, and
  // the n lands where the cursor was left: "sena".
  press(Qt::Key_Left, "");
  for (int times = 0; times < 2; ++times) press(Qt::Key_Tab, "\t");
  press(Qt::Key_N, "n");
  EXPECT_EQ(*about, "By the sena");
}

TEST(Fields, WithoutTheCursorALongTextBeginsAtItsBeginning) {
  Prop<std::string> title{"A Practical Guide to Understanding Indexes"}, author{"Ada"};
  Window window(VStack({Field(title.bind()), Field(author.bind())}), {160, 100});
  window.show();
  settle();
  const auto fields = window.widget()->findChildren<QLineEdit*>();
  ASSERT_EQ(fields.size(), 2);
  // The index of the letter at the left edge; 0 means that the text is shown from its beginning.
  const auto first = [&] {
    fields[0]->grab();  // Qt finds the part to show when it paints
    return fields[0]->cursorPositionAt({0, 5});
  };
  EXPECT_EQ(first(), 0);
  fields[0]->setFocus();
  press(Qt::Key_S, "!");
  EXPECT_EQ(*title, "A Practical Guide to Understanding Indexes!") << "who comes by a key goes on at the end";
  EXPECT_GT(first(), 0);
  fields[1]->setFocus();
  EXPECT_EQ(first(), 0);
}

TEST(Fields, ANumberFieldShowsWhatItKeeps) {
  Prop<std::optional<double>> minutes;
  Window window(NumberField(minutes.bind(), {.least = 0, .most = 255}), {400, 300});
  window.show();
  settle();
  auto* const line = window.widget()->findChild<QLineEdit*>();
  line->setFocus();
  // A letter that doesn't fit is dropped and the rest stays: 300 stops at 30 because it would
  // exceed 255, the colon in 1:30 is passed over, and a minus can't begin a number that is at
  // least 0.
  const struct {
    const char *typed, *shown;
  } cases[] = {{"300", "30"}, {"1:30", "130"}, {"-5", "5"}, {"x", ""}};
  for (const auto& c : cases) {
    line->selectAll();
    press(Qt::Key_Delete, "");
    for (const char letter : std::string(c.typed)) press(0, QString(QChar(letter)));
    EXPECT_EQ(line->text(), c.shown) << c.typed;
    // Minus one stands for no number and can't be mistaken for one, since the least is 0.
    EXPECT_EQ(minutes.get().value_or(-1), *c.shown ? std::atof(c.shown) : -1) << c.typed;
  }
  QApplication::clipboard()->setText(" 45\n");
  press(Qt::Key_V, "", Qt::ControlModifier);
  EXPECT_EQ(*minutes, 45);
}

TEST(Fields, NoBreakSpacesStayWhenOneLetterIsTyped) {
  Prop<std::string> text{"« Où ? »\n10 000 €"};
  Window window(Field(text.bind(), {.from = 2, .to = 4}), {400, 300});
  window.show();
  settle();
  window.widget()->findChild<QPlainTextEdit*>()->setFocus();
  press(Qt::Key_End, "", Qt::ControlModifier);
  // Qt's toPlainText gives ordinary blanks for no-break ones, so a field that kept the whole text
  // as read back would change it far from the cursor.
  press(Qt::Key_X, "x");
  EXPECT_EQ(*text, "« Où ? »\n10 000 €x");
}

TEST(Fields, TextThatIsDraggedOutOfAFieldIsDraggedOnce) {
  Prop<std::string> note{"Call me Ishmael."};
  Window window(Field(note.bind(), {.from = 3, .to = 3}).frame(300, Ideal), {400, 300});
  window.show();
  settle();
  auto& edit = *window.widget()->findChild<QPlainTextEdit*>();
  edit.selectAll();
  // A QDrag is a child of its source, so one that begins here shows as a new child of the
  // viewport. Another kind of child would be counted too.
  const Drags drags(*edit.viewport());
  // The drag takes the mouse, whose release may never come back to the field.
  for (const auto& [type, at] : {std::pair(QEvent::MouseButtonPress, QPoint(20, 5)), {QEvent::MouseMove, {20, -40}}}) {
    // The press falls on selected text and the move ends 40 pixels above the field, which makes
    // this a drag and not a new selection.
    QMouseEvent event(type, at, edit.viewport()->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(edit.viewport(), &event);
  }
  QThread::msleep(150);
  settle();
  EXPECT_EQ(drags.begun, 1);
}

TEST(Fields, AFingerScrollsThePageFromAFieldAndSelectsAlongIt) {
  // A finger that moves up by 30 twice scrolls the page by 60 and selects nothing; sideways it
  // selects. A mouse selects even when it moves more up than sideways.
  const struct {
    bool is_finger;
    QPoint step;
    double offset;
    bool selects;
  } cases[] = {{true, {0, -30}, 60, false}, {true, {30, 0}, 0, true}, {false, {20, -30}, 0, true}};
  for (const auto& c : cases) {
    Prop<std::string> name{"Ada Augusta Byron, Countess of Lovelace"};
    double offset = 0;
    const View form = VStack({Spacer().frame(1, 150), Field(name.bind(), {.hint = "Name"}), Spacer().frame(1, 900)});
    Window window(Scroll(Axis::vertical, form, {.moved = [&](const ScrollPlace& at) { offset = at.offset; }})
                      .environment(touchMode, c.is_finger),
                  {400, 300});
    window.show();
    settle();
    auto* const line = window.widget()->findChild<QLineEdit*>();
    ASSERT_TRUE(line);
    const QPoint from = line->mapToGlobal(QPoint(20 + 8 * int(&c - cases), 8));  // no second click of one before
    const auto mouse = [&](QEvent::Type type, QPoint at) {
      // Positions are kept on the screen and turned into the line's own for each event, because
      // the line moves with the page under the finger.
      QMouseEvent event(type, line->mapFromGlobal(at), at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(line, &event);
      settle();
    };
    line->setFocus(Qt::MouseFocusReason);  // as Qt does when it is pressed
    mouse(QEvent::MouseButtonPress, from);
    mouse(QEvent::MouseMove, from + c.step);
    mouse(QEvent::MouseMove, from + 2 * c.step);
    EXPECT_EQ(std::pair(offset, line->hasSelectedText()), std::pair(c.offset, c.selects)) << &c - cases;
    // A stroke that scrolled leaves the field without the focus it had at the press; one that
    // selected keeps it.
    EXPECT_EQ(line->hasFocus(), c.selects);
    mouse(QEvent::MouseButtonRelease, from + 2 * c.step);
  }
}

TEST(Fields, AFingerMovesTheLinesOfALongTextAndThenThePage) {
  Prop<std::string> text{"0"};
  for (int i = 1; i < 12; ++i) text = *text + "\n" + std::to_string(i);
  // There are twelve lines: a field of at most six has to scroll them itself, while one of twelve
  // shows them all and leaves the stroke to the page.
  for (const int shown : {6, 12}) {
    double offset = 0;
    const View form = VStack({Field(text.bind(), {.from = 2, .to = shown}), Spacer().frame(1, 900)});
    Window window(Scroll(Axis::vertical, form, {.moved = [&](const ScrollPlace& at) { offset = at.offset; }})
                      .environment(touchMode, true),
                  {400, 300});
    window.show();
    settle();
    const QPointer edit = window.widget()->findChild<QPlainTextEdit*>();
    ASSERT_TRUE(edit);
    // Sends one stroke of `by` pixels with a stop half way, and returns the number of the first
    // line in sight, or -1 if the field is gone.
    const auto move = [&](int by) {
      const QPoint from = edit->mapToGlobal(QPoint(5 * shown, 60));  // no second click of one on the last window
      for (const auto& [type, way] : {std::pair(QEvent::MouseButtonPress, 0), std::pair(QEvent::MouseMove, by / 2),
                                      std::pair(QEvent::MouseMove, by), std::pair(QEvent::MouseButtonRelease, by)}) {
        const QPoint at = from + QPoint(0, way);
        QMouseEvent event(type, edit->viewport()->mapFromGlobal(at), at, Qt::LeftButton, Qt::LeftButton, {});
        QCoreApplication::sendEvent(edit->viewport(), &event);
        settle();
      }
      if (!edit) return -1;  // the page glided on until the field was out of sight
      EXPECT_FALSE(edit->textCursor().hasSelection());
      return edit->cursorForPosition({0, 0}).blockNumber();
    };
    if (shown == 6) {
      EXPECT_EQ(move(-3 * edit->cursorRect().height()), 3);
      EXPECT_GE(move(-200), 6);
      EXPECT_EQ(offset, 0);
    }
    move(-60);
    EXPECT_GT(offset, 0);
  }
}

TEST(Fields, AFingerThatRestsOnAFieldOpensItsMenu) {
  Prop<std::string> text;
  for (const bool moves : {true, false}) {
    Window window(View(Field(text.bind())).environment(touchMode, true), {400, 300});
    window.show();
    settle();
    auto* const line = window.widget()->findChild<QLineEdit*>();
    ASSERT_TRUE(line);
    const auto mouse = [&](QEvent::Type type, QPoint at) {
      QMouseEvent event(type, at, line->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
      QCoreApplication::sendEvent(line, &event);
      settle();
    };
    mouse(QEvent::MouseButtonPress, {20, 8});
    if (moves) mouse(QEvent::MouseMove, {60, 8});
    for (int i = 0; i < 70; ++i) QThread::msleep(10), settle();
    // The popup belongs to the application, so it is closed below, lest it stay open for later
    // tests.
    QWidget* const menu = QApplication::activePopupWidget();
    EXPECT_EQ(!menu, moves);
    if (menu) menu->close();
  }
}

TEST(Fields, WhatAViewDoesToATextThatIsBeingWrittenCanBeTakenBack) {
  Prop<std::string> text{"by @w, they say"};
  Prop<TextRange> selection;
  Window window(View(Field(text.bind(), {.from = 2, .to = 4, .selection = selection.bind()})), {400, 300});
  window.show();
  settle();
  window.widget()->findChild<QPlainTextEdit*>()->setFocus();
  press(Qt::Key_X, "x");
  // The view changes the text after the user did. The first undo takes back that change, the
  // second the typed x.
  text = "xby @wren, they say";
  settle();
  press(Qt::Key_Z, "", Qt::ControlModifier);
  EXPECT_EQ(*text, "xby @w, they say");
  press(Qt::Key_Z, "", Qt::ControlModifier);
  EXPECT_EQ(*text, "by @w, they say");
  text = "";  // it was sent
  settle();
  // An emptied text is a new start: undo must not bring back what was sent.
  press(Qt::Key_Z, "", Qt::ControlModifier);
  EXPECT_EQ(*text, "");
  text = "by @wren";  // and refused
  settle();
  press(Qt::Key_S, "s");
  EXPECT_EQ(*text, "by @wrens");
}

TEST(Fields, TheWheelMovesNoLineOfATextThatFits) {
  Prop<std::string> text{"one\ntwo\nthree"};
  Window window(View(Field(text.bind(), {.from = 2, .to = 4})), {400, 300});
  window.show();
  settle();
  auto* const edit = window.widget()->findChild<QPlainTextEdit*>();
  EXPECT_EQ(edit->verticalScrollBar()->maximum(), 0);
  const double line = edit->height() / 3.0;
  text = "one\ntwo\nthree\nfour\nfive\nsix";
  settle();
  // QPlainTextEdit scrolls by lines: of six, four are in sight as a whole, which leaves two steps.
  // The half line adds to the height, 4 + 0.5, but takes away no step.
  EXPECT_EQ(edit->verticalScrollBar()->maximum(), 2);
  EXPECT_EQ(edit->height() / line, 4.5) << "half a line shows that there is more";
}

TEST(Fields, LinesWithHighLettersHaveRoomToo) {
  for (const char* const line : {"one", "ที่นี่", "हिन्दी", "كتاب", "読書", "📚"}) {
    std::string lines = line;
    for (int i = 1; i < 12; ++i) lines += std::string("\n") + line;
    Prop<std::string> text{lines};
    Window window(View(Field(text.bind(), {.from = 2, .to = 16})), {400, 500});
    window.show();
    settle();
    auto* const edit = window.widget()->findChild<QPlainTextEdit*>();
    EXPECT_EQ(edit->verticalScrollBar()->maximum(), 0) << line;
    // With twelve lines a line takes 2/24 of the height, so 5/24 is the middle of the third, block
    // 2. In a field much higher than its lines the point would fall on a later one.
    EXPECT_EQ(edit->cursorForPosition({0, edit->height() * 5 / 24}).blockNumber(), 2) << line;
  }
}

TEST(Fields, ABlankPastTheEndOfALineMovesNoLineAside) {
  Prop<std::string> text;
  Window window(View(Field(text.bind(), {.from = 2, .to = 4})), {200, 100});
  window.show();
  settle();
  auto* const edit = window.widget()->findChild<QPlainTextEdit*>();
  ASSERT_TRUE(edit);
  edit->setFocus();
  // Types until the cursor drops to the second line; the backspace then leaves the first line
  // full, so the blank goes past its edge and the W begins the next. The limit ends the loop if
  // the line never breaks.
  for (int times = 0; times < 1'000 && edit->cursorRect().y() == 0; ++times) press(Qt::Key_I, "i");
  press(Qt::Key_Backspace, "\b");
  for (const char* const typed : {" ", "W"}) press(0, typed);
  // This is the rectangle of the document's first position, so x 0 means that the text hasn't
  // moved sideways.
  EXPECT_EQ(edit->cursorRect(QTextCursor(edit->document())).x(), 0);
}

TEST(Fields, ThePageFollowsTheCursorOfAFieldThatIsPartlyInSight) {
  Prop<std::string> text;
  const View form = VStack({Spacer().frame(1, 150), Field(text.bind(), {.from = 2, .to = 40}), Spacer().frame(1, 150)});
  Window window(Scroll(Axis::vertical, form), {400, 300});
  window.show();
  settle();
  auto* const edit = window.widget()->findChild<QPlainTextEdit*>();
  ASSERT_TRUE(edit);
  edit->setFocus();
  const auto cursor = [&] { return edit->cursorRect().translated(edit->pos()); };
  for (int line = 0; line < 30; ++line) {
    press(Qt::Key_Return, "\r");
    EXPECT_TRUE(window.widget()->rect().contains(cursor())) << line;
  }
  // Makes sure that the field has outgrown the window, so the page really had to follow the
  // cursor.
  EXPECT_GT(edit->height(), 300);
  for (const int key : {Qt::Key_Home, Qt::Key_End}) {
    press(key, "", Qt::ControlModifier);
    EXPECT_TRUE(window.widget()->rect().contains(cursor()));
  }
}

TEST(Fields, AFieldComesInWithItsPage) {
  Prop<bool> shown{false};
  Prop<std::string> name;
  const auto page = [&] { return View(Field(name.bind())).padding(20).fill().transition({.from = Trailing}); };
  const auto pages = [&] { return ZStack({If(shown, page)}).fill().animate(easeOut(2), *shown); };
  Window window(Later{pages}, {400, 300});
  window.show();
  settle();
  shown = true;
  settle();
  auto* const line = window.widget()->findChild<QLineEdit*>();
  ASSERT_TRUE(line);
  EXPECT_GT(line->x(), 100);
  // Ends once the field is near its place, 20 from the edge by the padding, and gives up after 500
  // rounds of at least 10 ms.
  for (int i = 0; i < 500 && line->x() > 40; ++i) QThread::msleep(10), settle();
  EXPECT_LE(line->x(), 40);
}

TEST(Fields, WhatScrollsIntoSightBehindASheetStaysBehindIt) {
  Prop<bool> shown{false};
  Prop<std::string> name;
  const View form = VStack({Spacer().frame(1, 500), Field(name.bind()), Spacer().frame(1, 500)});
  Window window(Scroll(Axis::vertical, form).sheet(shown.bind(), [] { return Text("Above"); }), {400, 300});
  window.show();
  shown = true;
  settle();
  window.tree().input().wheel({200, 150}, 0, 400);  // as a page does that still glides
  const auto* const line = window.widget()->findChild<QLineEdit*>();
  const auto* const veil = window.widget()->findChild<QWidget*>("veil");
  ASSERT_TRUE(line && veil);
  const QObjectList& order = window.widget()->children();
  // Qt stacks siblings in the order of this list, later ones on top, and appends a new child. The
  // field came into sight after the sheet opened, so it must be put before the veil.
  EXPECT_LT(order.indexOf(line), order.indexOf(veil));
}

TEST(Fields, WhoIsDisabledWhileItIsSentGetsTheKeysBack) {
  Prop<bool> sends{false};
  Prop<std::string> name, note;
  Window window(Later{[&] { return VStack({Field(name.bind()), Field(note.bind())}).disabled(sends); }}, {800, 700});
  window.show();
  settle();
  auto* const field = window.widget()->findChild<QLineEdit*>();
  field->setFocus();
  sends = true;
  settle();
  // A disabled widget can't hold the focus, so the window's widget has it meanwhile. Afterwards it
  // returns to the field that had it, not just to some field of the form.
  EXPECT_EQ(QApplication::focusWidget(), window.widget());
  sends = false;
  settle();
  EXPECT_EQ(QApplication::focusWidget(), field);
}

TEST(Fields, AFrameLeavesTheMouseToTheText) {
  Prop<std::string> name{"hello world"};
  const View fields[] = {Field(name.bind()), Field(name.bind(), {.search = true}),
                         Form({Section("About", {Field(name.bind(), {.hint = "Name"})})})};
  for (const View& field : fields) {
    Window window(field, {400, 300});
    window.show();
    settle();
    auto* line = window.widget()->findChild<QLineEdit*>();
    ASSERT_TRUE(line);
    // childAt gives the topmost widget at a point, the one that Qt sends the mouse to. A frame
    // laid over the line would be found instead.
    EXPECT_EQ(window.widget()->childAt(line->geometry().center()), line);
  }
}

TEST(Fields, AClickEndsOnceWhatAnInputMethodComposes) {
  Prop<std::string> name, note;
  std::string saved;
  const View save =
      Later{[&] { return Button(Text("Save").frame(400, 100), [&] { saved = *name; }).disabled(name->empty()); }};
  Window window(VStack({save, Field(name.bind()), Field(note.bind(), {.from = 2, .to = 4})}).fill(Top), {400, 300});
  window.show();
  settle();
  const auto compose = [](const QString& text, const QString& ended = {}) {
    QInputMethodEvent event(text, {});
    event.setCommitString(ended);
    QCoreApplication::sendEvent(QApplication::focusWidget(), &event);
  };
  window.widget()->findChild<QLineEdit*>()->setFocus();
  compose("김"), compose("훈");
  EXPECT_EQ(*name, "");
  const QPointF at(200, 50);
  // Save is disabled while the name is empty, so the press has to end the composing first: only
  // then is there a name to save.
  for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent event(type, at, window.widget()->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(window.widget(), &event);
  }
  EXPECT_EQ(saved, "훈");
  window.widget()->findChild<QPlainTextEdit*>()->setFocus();
  // The click already put 훈 into the name. The same word, arriving late, must not be entered again
  // in the field that has the focus now; composed anew, as below, it counts each time.
  compose(""), compose("", "훈");  // from IBus, which heard of the click later
  EXPECT_EQ(*note, "");
  for (int i = 0; i < 2; ++i) compose("훈"), compose("", "훈");
  EXPECT_EQ(*note, "훈훈");
  // Losing the focus ends the composing and keeps 김. The 치 that follows differs from what was
  // kept, so it counts as new text, and closing the window keeps 국 as well.
  compose("김");
  QWidget* const edit = QApplication::focusWidget();
  edit->clearFocus();  // as when another window comes
  settle();
  edit->setFocus();
  compose("", "치"), compose("국");
  window.widget()->close();
  EXPECT_EQ(*note, "훈훈김치국");
}

TEST(Fields, TheKeyThatEndsAWordOfAnInputMethodAlsoSendsIt) {
  Prop<std::string> tag;
  std::vector<std::string> added;
  const Action add = [&] { added.push_back(*tag), tag = ""; };
  Window window(Field(tag.bind(), {.submit = add}), {200, 100});
  window.show();
  settle();
  auto* const line = window.widget()->findChild<QLineEdit*>();
  line->setFocus();
  QInputMethodEvent composed("thơ", {}), ended;
  ended.setCommitString("thơ");
  QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, {});
  // The events come without a pause, so Return must already find the composed word in the prop.
  // Submitting empties the prop, and the line has to follow.
  for (QEvent* event : std::initializer_list<QEvent*>{&composed, &ended, &enter})
    QCoreApplication::sendEvent(line, event);
  settle();
  EXPECT_EQ(added, std::vector<std::string>{"thơ"});
  EXPECT_EQ(line->text(), "");
}

TEST(Fields, WhatAnInputMethodComposesIsInSight) {
  Prop<std::string> note;
  Window window(Field(note.bind(), {.from = 2, .to = 4}), {200, 300});
  window.show();
  settle();
  auto* const edit = window.widget()->findChild<QPlainTextEdit*>();
  edit->setFocus();
  QString text;
  for (int i = 0; i < 60; ++i) {
    text += "あ";
    // Composed text isn't part of the document yet, so the field can't wait for a change of its
    // text to scroll. The attribute puts the cursor behind the last letter, and its length 1 makes
    // it visible.
    QInputMethodEvent event(text, {{QInputMethodEvent::Cursor, int(text.size()), 1, {}}});
    QCoreApplication::sendEvent(edit, &event);
    ASSERT_LE(edit->cursorRect().bottom(), edit->viewport()->height()) << i;
  }
}
