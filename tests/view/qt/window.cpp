/*
 * Drives whole windows as a desktop would. The tests build a view over properties, send mouse,
 * key, touch and drag events to the Qt widgets or use the accessible interface, let the view
 * follow with settle(), and then look at properties, counters, widgets or grabbed pixels. A sent
 * event is handled at once, but the view may need the event loop to catch up; some tests leave out
 * a settle() to meet the moment in between. Tests share what belongs to the application, such as
 * the last click and the theme, so some click elsewhere or put back what they set.
 */
#include "view/qt/window.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QDrag>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QPaintEvent>
#include <QPlainTextEdit>
#include <QPointer>
#include <QTextDocumentFragment>
#include <QThread>
#include <QWindow>

#include "tests/view/qt/drags.h"
#include "tests/view/qt/settle.h"
#include "view/input.h"
#include "view/menu_row.h"
#include "view/qt/floating.h"
#include "view/qt/surface.h"
#include "view/theme.h"
#include "view/touch.h"

using namespace view;

namespace {

// Sends the press and the release straight to the given widget, so the caller has to name the one
// that Qt would choose, such as an open popup. Nothing is processed between the two; the view
// follows after the release.
void click(QWidget* widget, QPoint at) {
  for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent event(type, at, widget->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(widget, &event);
  }
  settle();
}

// Searches depth first and compares whole names: a child comes before its own descendants, and
// these come before its next sibling. Returns null if nothing has the name. The result belongs to
// the view of the moment, so look again after a change.
QAccessibleInterface* find(QAccessibleInterface* in, const QString& name) {
  for (int i = 0; i < in->childCount(); ++i) {
    QAccessibleInterface* child = in->child(i);
    if (child->text(QAccessible::Name) == name) return child;
    if (QAccessibleInterface* found = find(child, name)) return found;
  }
  return nullptr;
}

// The result is null when no sheet is open, which several tests use to see that one has closed.
QWidget* sheetOf(Window& window) { return static_cast<SurfaceWidget*>(window.widget())->uppermostSheet(); }

// A view with state of its own, the count, and a name that the test owns and that has to outlive
// the window. The body reads both, so a change of either builds its texts again.
struct Page {
  Prop<std::string>* name;
  State<int> count{0};
  View body() const {
    return VStack(
        {Text("Count " + std::to_string(count)), Button("Add", [this] { count = count + 1; }),
         Field(name->bind(), {.hint = "Name"}), Text("Hello " + name->get()),
         Menu("More", {Button("Reset", [this] { count = 0; }), Divider(), Button("Never", [] {}).disabled()})});
  }
};

}  // namespace

TEST(Window, AScreenReaderReadsAndPresses) {
  Prop<std::string> name{"Ada"};
  Window window(Page{&name}, {400, 300});
  window.show();
  settle();
  QAccessibleInterface* root = QAccessible::queryAccessibleInterface(window.widget());
  QAccessibleInterface* add = find(root, "Add");
  ASSERT_TRUE(add);
  EXPECT_EQ(add->role(), QAccessible::Button);
  // Accessible places are on the screen, while a widget's own rectangle begins at its corner. The
  // window's rectangle is therefore moved to the screen before the two are compared.
  EXPECT_TRUE(QRect(window.widget()->mapToGlobal(QPoint()), window.widget()->size()).contains(add->rect()));
  EXPECT_EQ(add->parent(), root);
  add->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  settle();
  EXPECT_TRUE(find(root, "Count 1"));
  EXPECT_FALSE(find(root, "Count 0"));

  QAccessibleInterface* field = find(root, "Name");
  ASSERT_TRUE(field);
  ASSERT_TRUE(field->textInterface());
  EXPECT_EQ(field->textInterface()->text(0, 3), "Ada");
  // A reader writes into the field as a user would: the text has to reach the property, and from
  // there the greeting beside the field.
  field->setText(QAccessible::Value, "Grace");
  settle();
  EXPECT_EQ(name.get(), "Grace");
  EXPECT_TRUE(find(root, "Hello Grace"));
}

TEST(Window, ClicksKeysAndMenusReachTheView) {
  Prop<std::string> name{""};
  Window window(Page{&name}, {400, 300});
  window.show();
  settle();
  QAccessibleInterface* root = QAccessible::queryAccessibleInterface(window.widget());
  const auto middle = [&](const char* what) {
    return window.widget()->mapFromGlobal(find(root, what)->rect().center());
  };
  click(window.widget(), middle("Add"));
  EXPECT_TRUE(find(root, "Count 1"));

  // The field is a real QLineEdit on top of the drawn view, so its keys go to that widget and not
  // to the window's.
  auto* field = window.widget()->findChild<QLineEdit*>();
  ASSERT_TRUE(field);
  for (const char letter : {'E', 'v', 'a'}) {
    QKeyEvent key(QEvent::KeyPress, letter, Qt::NoModifier, QString(QChar(letter)));
    QCoreApplication::sendEvent(field, &key);
  }
  settle();
  EXPECT_EQ(name.get(), "Eva");
  // The other direction: a change of the property has to replace what the widget shows.
  name = "Ada";  // from outside
  settle();
  EXPECT_EQ(field->text(), "Ada");

  click(window.widget(), middle("More"));
  auto* menu = window.widget()->findChild<QMenu*>();
  ASSERT_TRUE(menu);
  // The divider is an action too, so the three items keep the places they have in the view: Reset
  // at 0, the line at 1, the disabled item at 2.
  ASSERT_EQ(menu->actions().size(), 3);
  EXPECT_TRUE(menu->actions()[1]->isSeparator());
  EXPECT_FALSE(menu->actions()[2]->isEnabled());
  // Return presses the active item. Reset puts the count, which the click on Add had made 1, back
  // to 0.
  menu->setActiveAction(menu->actions()[0]);
  QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
  QCoreApplication::sendEvent(menu, &enter);
  settle();
  EXPECT_TRUE(find(root, "Count 0"));
}

TEST(Window, AKeyOrAScreenReaderMeetsAListThatHasJustBecomeShorter) {
  Prop<std::vector<std::string>> names{{"Ada", "Emma", "Ida"}};
  Prop<std::string> chosen{"Emma"};
  struct Names {
    Prop<std::vector<std::string>>& names;
    Prop<std::string>& chosen;
    View body() const {
      // at() throws for an index beyond the end, so a row of the old list that is still asked for
      // its name after the list has shrunk fails loudly.
      const auto name = [&names = names](size_t i) { return names.peek().at(i); };
      return List(chosen.bind(), {Rows({names->size(), name, [name](size_t i) { return Text(name(i)); }})});
    }
  };
  Window window(Names{names, chosen}, {400, 300});
  window.show();
  settle();
  window.tree().input().focus(&window.tree().root());
  settle();
  // There is no settle() before the key. The list on the screen still has three rows while the
  // property has one name, and the key has to work with the new list: the choice falls on Ada, the
  // one name left.
  names = {"Ada"};
  QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
  QCoreApplication::sendEvent(window.widget(), &down);
  EXPECT_EQ(*chosen, "Ada");

  names = {"Ada", "Emma", "Ida"};
  settle();
  QAccessibleInterface* const emma = find(QAccessible::queryAccessibleInterface(window.widget()), "Emma");
  ASSERT_TRUE(emma);
  // The interface was fetched while Emma had a row. Pressing it after she has gone, again without
  // a settle() between, must neither read her name nor choose her.
  names = {"Ada"};
  emma->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_EQ(*chosen, "Ada");
}

TEST(Window, TheBackButtonOfAMouseGoesBackAndPressesNothing) {
  int presses = 0, returns = 0;
  Window window(Button("Open", [&] { ++presses; }).fill().shortcut("Alt+Left", [&] { ++returns; }), {400, 300});
  window.show();
  settle();
  const QPoint middle = window.widget()->rect().center();
  for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    // Both the press and the release carry the back button, in the middle of a view that the
    // button fills. The pair has to run the Alt+Left shortcut once and leave the button alone.
    QMouseEvent event(type, middle, window.widget()->mapToGlobal(middle), Qt::BackButton, Qt::BackButton, {});
    QCoreApplication::sendEvent(window.widget(), &event);
    settle();
  }
  EXPECT_EQ(returns, 1);
  EXPECT_EQ(presses, 0);
}

TEST(Window, AFieldThatGrowsShowsAllItsLines) {
  Prop<std::string> text{"One\ntwo"};
  Window window(View(Field(text.bind(), {.from = 2, .to = 6})), {400, 300});
  window.show();
  settle();
  auto* edit = window.widget()->findChild<QPlainTextEdit*>();
  ASSERT_TRUE(edit);
  edit->moveCursor(QTextCursor::End);
  // Two lines and three more make five, which is within the six that the field may grow to. Each
  // time the cursor is brought into sight before the field has grown, which can scroll the text;
  // afterwards the first line has to be at the top again.
  for (int i = 0; i < 3; ++i) edit->insertPlainText("\nmore"), edit->ensureCursorVisible(), settle();
  EXPECT_EQ(edit->cursorForPosition({0, 0}).blockNumber(), 0);
}

TEST(Window, AFieldOfManyLinesBeginsWhereItsTextIsReadFrom) {
  Prop<std::string> text{"كتاب"};
  Window window(View(Field(text.bind(), {.from = 2, .to = 6})), {400, 300});
  window.show();
  settle();
  auto* edit = window.widget()->findChild<QPlainTextEdit*>();
  ASSERT_TRUE(edit);
  // Arabic is read from the right, so the cursor stands near the right edge of the 400 wide
  // window, but still inside the viewport. Once the text is Latin, it has to move to the left
  // edge.
  EXPECT_GT(edit->cursorRect().x(), 300);
  EXPECT_LT(edit->cursorRect().right(), edit->viewport()->width());  // in sight
  text = "Book";
  settle();
  EXPECT_LT(edit->cursorRect().x(), 10);
}

TEST(Window, WhatLiesAboveANativeFieldIsSeenAndTakesTheMouse) {
  Prop<std::string> name{"A long text below a small notice"};
  Prop<int> pressed{0};
  struct Covered {
    Prop<std::string>* name;
    Prop<int>* pressed;
    View body() const {
      const View notice = Button("Undo", [this] { pressed->set(pressed->get() + 1); }).buttonLook(ProminentButton);
      return Field(name->bind(), {.plain = true}).frame(300, 40).overlay(notice.fill(Trailing));
    }
  };
  Window window(Covered{&name, &pressed}, {300, 40});
  window.show();
  settle();
  const QImage seen = window.widget()->grab().toImage();
  const QRgb accent = theme().resolve(ColorRole::accent).rgb;
  int filled = 0;
  // Counts the pixels of one row that have the button's colour. More than 30 show that it is
  // painted above the native field; fewer than 100 show that it covers its own part and not the
  // whole width.
  for (int x = 0; x < 300; ++x) filled += (seen.pixel(x, 12) & 0xFFFFFF) == accent;
  EXPECT_GT(filled, 30);
  EXPECT_LT(filled, 100);
  // childAt gives the widget that a real click at this point would meet. It has to pass the click
  // on to the button, while at the left, beyond the notice, the field itself is met.
  QWidget* above = window.widget()->childAt(280, 20);
  ASSERT_TRUE(above);
  click(above, above->mapFrom(window.widget(), QPoint(280, 20)));
  EXPECT_EQ(pressed.get(), 1);
  EXPECT_TRUE(dynamic_cast<QLineEdit*>(window.widget()->childAt(20, 20)));
}

TEST(Window, OnlyWhatChangesAboveANativeFieldIsPaintedAgain) {
  struct Covered {
    Prop<std::string>* name;
    Prop<bool>* on;
    View body() const {
      const View lamp = Filled({}, *on ? ColorRole::accent : ColorRole::ink).frame(20, 20);
      const View notice = HStack({lamp, Filled({}, ColorRole::surface).frame(250, 20)});
      return Field(name->bind(), {.plain = true}).frame(300, 40).overlay(notice);
    }
  };
  Prop<std::string> name{""};
  Prop<bool> on{false};
  Window window(Covered{&name, &on}, {300, 40});
  window.show();
  settle();
  // Gathers the regions of the paint events of the widget it watches. It returns false, so the
  // painting goes on as usual.
  struct Paints : QObject {
    QRegion all;
    bool eventFilter(QObject*, QEvent* event) override {
      if (event->type() == QEvent::Paint) all += static_cast<QPaintEvent*>(event)->region();
      return false;
    }
  } paints;
  // Taken from the wide part of the notice, 200 from the left, to get the widget that shows the
  // whole overlay and not the field below it.
  QWidget* above = window.widget()->childAt(200, 20);
  ASSERT_TRUE(above && !dynamic_cast<QLineEdit*>(above));
  above->installEventFilter(&paints);
  on = true;
  settle();
  const QRect painted = paints.all.boundingRect();
  // The lamp is 20 wide and the strip beside it 250. A painted width of 20 to 30 means that the
  // lamp was painted again with a small margin at most, and not the strip.
  EXPECT_GE(painted.width(), 20);
  EXPECT_LE(painted.width(), 30);
  // The middle of what was painted has to show the new colour, so the small region is also the
  // right one.
  const QPoint lamp = above->mapTo(window.widget(), painted.center());
  EXPECT_EQ(window.widget()->grab().toImage().pixel(lamp) & 0xFFFFFF, theme().resolve(ColorRole::accent).rgb);
}

TEST(Window, ANativeObjectKeepsItsWidgetWhileItLives) {
  struct WebPage : NativeObject {
    QPointer<QWidget> made;
    void* makeWidget(void* parent) override { return made = new QWidget(static_cast<QWidget*>(parent)); }
  };
  auto page = std::make_shared<WebPage>();
  Prop<bool> shown{true};
  struct Reader {
    std::shared_ptr<WebPage> page;
    Prop<bool>* shown;
    View body() const {
      return VStack({If(shown->get(), [this] { return Native(page).frame(200, 100); }), Text("Below")});
    }
  };
  Window window(Reader{page, &shown}, {400, 300});
  window.show();
  settle();
  // A QPointer becomes null when its widget is deleted. It is compared with page->made at the end:
  // taking the view away may hide the widget but not delete it, and bringing it back must not call
  // makeWidget a second time.
  const QPointer<QWidget> widget = page->made;
  ASSERT_TRUE(widget);
  EXPECT_EQ(widget->size(), QSize(200, 100));
  shown = false;
  settle();
  EXPECT_FALSE(widget->isVisible());
  shown = true;
  settle();
  EXPECT_TRUE(widget->isVisible());
  EXPECT_EQ(widget, page->made);
}

TEST(Window, ASheetHasItsOwnSizeAndColours) {
  // The theme is read in the body and handed down through the environment, so that a new value
  // reaches the sheet while it is open.
  struct Book {
    const Prop<Theme>& theme;
    State<bool> shown{true};
    View body() const {
      return Text("page")
          .sheet(shown.bind(), [] { return Text("Contents"); }, {.width = 420, .height = 520})
          .environment(sheetTheme, theme.get());
    }
  };
  Theme colours;
  colours.roles[int(ColorRole::paper)] = {0x141311, 1};
  Prop<Theme> theme{colours};
  Window window(Book{theme});
  window.show();
  settle();
  QWidget* const sheet = sheetOf(window);
  ASSERT_TRUE(sheet);
  EXPECT_EQ(sheet->size(), QSize(420, 520));
  // A grabbed pixel has its alpha in the top byte, hence the FF before the colour. The window
  // itself keeps its own paper: the theme is meant for the sheet.
  EXPECT_EQ(sheet->grab().toImage().pixel(20, 20), 0xFF141311);
  EXPECT_NE(window.widget()->grab().toImage().pixel(5, 5), 0xFF141311);
  colours.roles[int(ColorRole::paper)].rgb = 0xF4ECD8;
  theme = colours;
  settle();
  EXPECT_EQ(sheet->grab().toImage().pixel(20, 20), 0xFFF4ECD8);
}

// After each quit, GNOME's mouse showed for 15 seconds that the program was starting.
TEST(Window, IsOutOfSightBeforeItLosesTheKeysForGood) {
  Prop<std::string> name;
  auto window = std::make_unique<Window>(Field(name.bind()));
  window->show();
  settle();
  window->widget()->findChild<QLineEdit*>()->setFocus();
  const QWindow* const handle = window->widget()->windowHandle();
  int lost = 0, in_sight = 0;
  // Counts each change of the focus object and, apart from that, those that come while the window
  // is still visible. The first count has to be above 0, or the second would be 0 without proving
  // anything.
  const auto listening =
      QObject::connect(handle, &QWindow::focusObjectChanged, [&] { ++lost, in_sight += handle->isVisible(); });
  window.reset();
  QObject::disconnect(listening);
  EXPECT_GT(lost, 0);
  EXPECT_EQ(in_sight, 0);
}

// It was so too after a book was closed whose page had the keys: it tells by itself that it loses them.
TEST(Window, HidesWithoutAWordOfAPageThatLosesTheKeys) {
  // Behaves like an embedded page that announces the loss of focus itself, through its window's
  // handle, besides what Qt announces.
  struct Page final : QWidget {
    using QWidget::QWidget;
    void focusOutEvent(QFocusEvent*) override {
      has_lost = true;
      Q_EMIT window()->windowHandle()->focusObjectChanged(nullptr);
    }
    bool has_lost = false;
  };
  int heard = 0;
  Window window(Text("Contents"));
  window.show();
  settle();
  // Declared after the window and so destroyed before it. The other way round, the window would
  // delete its child, which lives on the stack.
  Page page(window.widget());
  page.show();
  page.setFocus();
  const QWindow* const handle = window.widget()->windowHandle();
  QObject::connect(handle, &QWindow::focusObjectChanged, &page, [&] { ++heard; });
  window.hide();
  // Shows that the page did lose the keys and did emit its signal, so the silence checked below is
  // not for want of a cause.
  EXPECT_TRUE(page.has_lost);
  EXPECT_EQ(heard, 0);
}

TEST(Window, APopoverGoesWithoutAWordOfItsKeys) {
  Prop<bool> shown{true};
  Window window(Text("Aa").popover(shown.bind(), [] { return Text("Size"); }), {400, 300});
  window.show();
  settle();
  const QWidget* const popover = QApplication::activePopupWidget();
  ASSERT_TRUE(popover && popover->hasFocus());
  int heard = 0;
  // The popover is a window of its own, so its handle is listened to and not that of the main
  // window.
  QObject::connect(popover->windowHandle(), &QWindow::focusObjectChanged, [&] { ++heard; });
  shown = false;
  settle();
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_EQ(heard, 0);
}

TEST(Window, ATooltipOfADarkBookIsDark) {
  Theme dark;
  // The dark colour is set for the view's environment alone and not for the whole application, so
  // a tooltip that took the application's theme would have another ground.
  dark.roles[int(ColorRole::surface)] = {0x141311, 1};
  Window window(Text("Contents").tooltip("Contents").environment(sheetTheme, std::optional(dark)));
  window.show();
  settle();
  QWidget* const surface = window.widget();
  const QPoint at = surface->rect().center();
  QMouseEvent move(QEvent::MouseMove, at, surface->mapToGlobal(at), Qt::NoButton, Qt::NoButton, Qt::NoModifier);
  QCoreApplication::sendEvent(surface, &move);
  // The tooltip does not come with the move but after a while, so a plain settle() could be too
  // early.
  settle_until([&] { return surface->findChild<QWidget*>("tooltip"); });
  const QImage shown = surface->findChild<QWidget*>("tooltip")->grab().toImage();
  EXPECT_EQ(shown.pixel(shown.width() / 2, shown.height() / 2 - 9), 0xFF141311);
}

namespace {

// Sends the key to where Qt would: to an open popup first, otherwise to the widget with the focus.
// One of the two has to exist.
void press(int key, Qt::KeyboardModifiers modifiers = {}) {
  QWidget* const popup = QApplication::activePopupWidget();
  QKeyEvent event(QEvent::KeyPress, key, modifiers);
  QCoreApplication::sendEvent(popup ? popup : QApplication::focusWidget(), &event);
  settle();
}

// The window and its sheet for several tests: form opens the sheet, more brings up a second field
// behind it, a note that is not empty guards the sheet against closing, and pressed counts the
// button behind. The views keep a pointer to the desk, so it has to outlive the window and stay
// where it is.
struct Desk {
  Prop<bool> form{false}, more{false};
  Prop<std::string> search, note;
  int pressed = 0;

  View content() {
    const auto sheet = [this] {
      return VStack({Text("New List").heading(), Field(note.bind(), {.hint = "Note"}), Text("Long").frame(Ideal, 400),
                     Button("Last", [] {})})
          .guardInput(!note->empty());
    };
    return Later{[this, sheet] {
      const View below = If(more, [this] { return Field(search.bind()).defaultFocus(); });
      return VStack({Field(search.bind()), below, Button("Behind", [this] { ++pressed; }).shortcut("Ctrl+B")})
          .fill()
          .sheet(form.bind(), sheet);
    }};
  }
};

}  // namespace

TEST(Window, AClickBesideAPopoverClosesItAlone) {
  Prop<bool> shown{true};
  int behind = 0;
  Window window(VStack({Button("Behind", [&] { ++behind; }).fill(),
                        Text("Aa").popover(shown.bind(), [] { return Text("Size").frame(100, 50); })}),
                {400, 300});
  window.show();
  settle();
  QWidget* const popover = QApplication::activePopupWidget();
  ASSERT_TRUE(popover);
  // This click is inside the popover and leaves it open.
  click(popover, {20, 20});
  EXPECT_TRUE(*shown);
  // While a popup is open Qt sends it the clicks that fall outside as well, at places beyond its
  // edges. This one lies over the button behind, which must not be pressed by the click that
  // closes the popover.
  click(popover, popover->mapFromGlobal(window.widget()->mapToGlobal(QPoint(200, 100))));
  EXPECT_FALSE(*shown);
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_EQ(behind, 0);
}

// The next click follows the last one soon enough, however busy the computer is.
struct SlowClicks {
  SlowClicks() { QApplication::setDoubleClickInterval(60000); }
  ~SlowClicks() { QApplication::setDoubleClickInterval(before); }
  // Members are set before the constructor's body runs, so this holds the interval from before the
  // change. The destructor puts it back even when an assertion ends the test early.
  const int before = QApplication::doubleClickInterval();
};

TEST(Window, ADoubleClickThatClosesASheetPressesNothingBehindIt) {
  Prop<bool> shown{false};
  int behind = 0;
  const auto done = [&] { return Button("Done", [&] { shown = false; }); };
  Window window(VStack({Button("Behind", [&] { ++behind; })}).fill().sheet(shown.bind(), done), {400, 300});
  window.show();
  settle();
  const auto at = [&](const char* button) {
    return find(QAccessible::queryAccessibleInterface(window.widget()), button)->rect().center();
  };
  // Found before the sheet opens, since what lies behind a sheet is hidden from the accessible
  // interface while it is up.
  const QPoint place = at("Behind");
  shown = true;
  settle();
  QWidget* const sheet = sheetOf(window);
  ASSERT_TRUE(sheet);
  // Moves the sheet until its button lies exactly over the one behind, so that further clicks at
  // the same place would hit that.
  sheet->move(sheet->pos() + place - at("Done"));
  click(sheet, sheet->mapFromGlobal(place));
  const SlowClicks slow;
  EXPECT_FALSE(*shown);
  // Within the long interval both clicks count as going on from the one that closed the sheet.
  for (int i = 0; i < 2; ++i) click(window.widget(), window.widget()->mapFromGlobal(place));
  EXPECT_EQ(behind, 0);
  // With an interval of 0 the next click at the same place is one of its own, and the button has
  // to answer again.
  QApplication::setDoubleClickInterval(0);
  click(window.widget(), window.widget()->mapFromGlobal(place));
  EXPECT_EQ(behind, 1);
}

// Who chose a chapter by a double click came to the page before or behind its first one.
TEST(Window, ADoubleClickThatClosesASheetOrAButtonDoesNotReachAWebPageBehindIt) {
  struct Engine : QWidget {
    using QWidget::QWidget;
    int presses = 0;
    void mousePressEvent(QMouseEvent*) override { ++presses; }
  };
  struct WebPage : NativeObject {
    QPointer<Engine> made;
    void* makeWidget(void* parent) override { return made = new Engine(static_cast<QWidget*>(parent)); }
  };
  const auto page = std::make_shared<WebPage>();
  Prop<bool> shown{true};
  const auto chapter = [&] { return Button("Chapter 5", [&] { shown = false; }); };
  Window window(ZStack({Native(page).fill()}).sheet(shown.bind(), chapter), {400, 300});
  window.show();
  settle();
  QWidget* const sheet = sheetOf(window);
  ASSERT_TRUE(sheet);
  const QPoint place = sheet->mapToGlobal(sheet->rect().center());
  click(sheet, sheet->rect().center());
  const SlowClicks slow;
  EXPECT_FALSE(*shown);
  // The page is a native widget that gets its mouse events without the view between, so the second
  // click has to be stopped before it reaches the widget.
  click(page->made, page->made->mapFromGlobal(place));
  EXPECT_EQ(page->made->presses, 0);
  // A click 20 to the side is not the second half of a double click, however soon it comes, and
  // the page gets it.
  click(page->made, page->made->mapFromGlobal(place) + QPoint(20, 0));
  EXPECT_EQ(page->made->presses, 1);
  const QPoint above = place + QPoint(40, 0);  // of a button there
  // The same with a first click that the window's own surface took: the click that follows on the
  // page at that place is dropped, and the count stays at 1.
  click(window.widget(), window.widget()->mapFromGlobal(above));
  click(page->made, page->made->mapFromGlobal(above));
  EXPECT_EQ(page->made->presses, 1);
}

TEST(Window, ADoubleClickInAMenuPressesNothingBehindIt) {
  int chosen = 0, behind = 0;
  Window window(VStack({.gap = 0}, {Menu("More", {Button("Later", [&] { ++chosen; })}),
                                    Button(Text("Behind").frame(400, 250), [&] { ++behind; })}),
                {400, 300});
  window.show();
  settle();
  QWidget* const page = window.widget();
  click(page, page->mapFromGlobal(find(QAccessible::queryAccessibleInterface(page), "More")->rect().center()));
  auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  // Both places are taken while the menu is open, as the second click goes to the same point of
  // the screen after it has closed.
  const QPoint item = menu->actionGeometry(menu->actions()[0]).center(), place = menu->mapToGlobal(item);
  for (int i = 0; i < 7; ++i) {  // or newer menus than those of Qt 6.4 close without a choice
    QMouseEvent move(QEvent::MouseMove, item, place, Qt::NoButton, Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(menu, &move);
  }
  click(menu, item);
  const SlowClicks slow;
  // The menu has closed, so this click goes to the page, over the large button. It counts as the
  // second of a double click and is dropped; the one 20 to the side below is not.
  click(page, page->mapFromGlobal(place));
  EXPECT_EQ(std::pair(chosen, behind), std::pair(1, 0));
  click(page, page->mapFromGlobal(place) + QPoint(20, 0));
  EXPECT_EQ(behind, 1);
}

TEST(Window, TheSecondOfTwoQuickTapsPressesNothingThatTheFirstHasBroughtUp) {
  Prop<bool> shown{true};
  Prop<int> step{0};
  int behind = 0;
  const auto steps = [&] {
    // The same place first says Continue and then Finish, so a second tap that got through would
    // finish what the first had only brought one step on.
    return Button(Text(*step ? "Finish" : "Continue").frame(390, 400), [&] { *step ? shown = false : step = 1; });
  };
  Window window(
      Button(Text("Behind").frame(390, 600), [&] { ++behind; }).sheet(shown.bind(), steps).environment(touchMode, true),
      {390, 600});
  window.show();
  settle();
  const QPointingDevice screen("screen", 1, QInputDevice::DeviceType::TouchScreen, QPointingDevice::PointerType::Finger,
                               QInputDevice::Capability::Position, 10, 0);
  const auto tap = [&](QPointF at) {
    // Asked at each tap, because the one before may have closed the sheet. Touches then go to the
    // window.
    QWidget* const to = *shown ? sheetOf(window) : window.widget();
    const QPointF global = window.widget()->mapToGlobal(at);
    for (const bool lifts : {false, true}) {
      const auto state = lifts ? QEventPoint::Released : QEventPoint::Pressed;
      QTouchEvent event(lifts ? QEvent::TouchEnd : QEvent::TouchBegin, &screen, Qt::NoModifier,
                        {QEventPoint(7, state, at, global)});
      QCoreApplication::sendEvent(to, &event);
    }
    settle();
  };
  const SlowClicks slow;
  const auto twice = [&](QPointF at) {
    // The interval is 0 for the first tap, which so stands by itself whatever came before it, and
    // long for the second, which so belongs to the first. The second is also a little off, by 7
    // and 6, as a finger does not meet the same point twice.
    QApplication::setDoubleClickInterval(0);
    tap(at);
    QApplication::setDoubleClickInterval(60000);
    tap(at + QPointF(7, -6));
  };
  twice({200, 500});
  EXPECT_EQ(std::pair(*step, *shown), std::pair(1, true));
  // Now the first tap closes the sheet. The second goes to the window and must not press the
  // button there.
  twice({200, 400});
  EXPECT_EQ(std::pair(*shown, behind), std::pair(false, 0));
  // The interval is still long here, but the place is about 94 away from the last tap, so this is
  // a tap of its own.
  tap({200, 300});
  EXPECT_EQ(behind, 1);
}

TEST(Window, AFingerPullsASheetClosed) {
  Prop<bool> shown{true};
  Prop<std::string> to;
  const auto sheet = [&] {
    // 1200 high in a window of 600, so the sheet has something to scroll. The pull down then has
    // two meanings: it scrolls back while there is something above, and otherwise moves the sheet.
    const View content = VStack({Text("Rating").frame(Ideal, 300), Spacer().frame(1, 900).id("rest")});
    return Scroll(Axis::vertical, content, {.to = to.bind(), .toward = Top});
  };
  Window window(Text("Page").fill().sheet(shown.bind(), sheet).environment(touchMode, true), {390, 600});
  window.show();
  settle();
  QWidget* const held = sheetOf(window);
  ASSERT_TRUE(held);
  const int top = held->y();
  const auto drag = [&](int by, bool moves = true) {
    const QPoint from = held->mapToGlobal(QPoint(200, 20));
    for (int i = 0; i <= 10; ++i) {
      const QPoint at = from + QPoint(0, by * i / 10);
      // The sheet moves under the pointer, so each place is worked out anew from the fixed point
      // on the screen. Places taken from the sheet once would add its own movement to the drag.
      QMouseEvent event(i ? QEvent::MouseMove : QEvent::MouseButtonPress, held->mapFromGlobal(at), at, Qt::LeftButton,
                        Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(held, &event);
      QThread::msleep(15);
    }
    // Checked before the release: a sheet that is pulled follows the finger by the full way, while
    // one whose content scrolls stays at its place.
    EXPECT_EQ(held->y(), moves ? top + by : top);
    QThread::msleep(120);  // no flick
    const QPoint at = from + QPoint(0, by);
    QMouseEvent event(QEvent::MouseButtonRelease, held->mapFromGlobal(at), at, Qt::LeftButton, Qt::NoButton,
                      Qt::NoModifier);
    QCoreApplication::sendEvent(held, &event);
    settle();
  };
  // Let go after 50 the sheet stays open, and after 150, at the end, it closes.
  drag(50);
  EXPECT_TRUE(*shown);
  to = std::string("rest");
  settle();
  // A long pull that began by scrolling does not turn into a pull of the sheet once the beginning
  // is reached, so nothing closes.
  drag(400, false);  // back to the beginning, and beyond
  EXPECT_TRUE(*shown);
  EXPECT_EQ(held->y(), top);
  drag(150);
  EXPECT_FALSE(*shown);
}

TEST(Window, ASheetKeepsKeysAndMouseAndGivesThemBack) {
  Desk desk;
  Window window(desk.content(), {800, 700});
  window.show();
  settle();
  auto* const search = window.widget()->findChild<QLineEdit*>();
  search->setFocus();
  desk.form = true;
  settle();
  QWidget* const sheet = sheetOf(window);
  ASSERT_TRUE(sheet && !sheet->isWindow());
  QAccessibleInterface* root = QAccessible::queryAccessibleInterface(window.widget());
  // While the sheet is up it is the window's first accessible child, named by its heading, and
  // what lies behind it cannot be found.
  EXPECT_EQ(root->child(0)->text(QAccessible::Name), "New List");
  EXPECT_FALSE(find(root, "Behind"));
  EXPECT_EQ(QApplication::focusWidget(), sheet->findChild<QLineEdit*>());
  // The sheet has fewer stops than there are rounds, so Tab has to go round inside it. Ctrl+B
  // belongs to the button behind and must do nothing at any of the stops.
  for (int i = 0; i < 5; ++i) {
    EXPECT_TRUE(sheet->isAncestorOf(QApplication::focusWidget()));
    press(Qt::Key_B, Qt::ControlModifier), press(Qt::Key_Tab);
  }
  EXPECT_EQ(desk.pressed, 0);

  desk.more = true;  // a field comes up behind it, and another wants the keys
  settle();
  // A direct call of setFocus, past the view. The keys have to come back to the sheet, and
  // likewise the new field with defaultFocus must not get them.
  search->setFocus();
  EXPECT_TRUE(sheet->isAncestorOf(QApplication::focusWidget()));
  // The fields behind are direct children of the window's widget, while the sheet's own field lies
  // deeper. At the middle of each something else has to be on top, or a click could reach it.
  for (QWidget* field : window.widget()->findChildren<QLineEdit*>(Qt::FindDirectChildrenOnly))
    EXPECT_NE(window.widget()->childAt(field->geometry().center()), field);

  desk.note = "Ah!";
  settle();
  // The note is not empty, so closing the window asks first. Escape answers the question with no
  // and gives the keys back to the sheet.
  window.widget()->close();
  settle();
  EXPECT_TRUE(find(root, "Discard your changes?"));
  press(Qt::Key_Escape);
  EXPECT_TRUE(sheet->isAncestorOf(QApplication::focusWidget()));
  // With nothing left to lose Escape closes the sheet without a question, and the field that had
  // the keys before it opened gets them back.
  desk.note = "";
  settle();
  press(Qt::Key_Escape);
  EXPECT_FALSE(sheetOf(window));
  EXPECT_EQ(QApplication::focusWidget(), search);
}

TEST(Window, WhatLiesBehindASheetIsNoLongerLitByTheMouse) {
  Prop<bool> shown{false}, lit{false};
  const auto done = [&] { return Button("Done", [&] { shown = false; }); };
  Window window(Text("Behind").fill().onHover(lit.bind()).sheet(shown.bind(), done), {400, 300});
  window.show();
  settle();
  const QPointF at(20, 20);
  QMouseEvent move(QEvent::MouseMove, at, window.widget()->mapToGlobal(at), Qt::NoButton, Qt::NoButton, Qt::NoModifier);
  QCoreApplication::sendEvent(window.widget(), &move);
  EXPECT_TRUE(*lit);
  shown = true;
  settle();
  QWidget* const sheet = sheetOf(window);
  ASSERT_TRUE(sheet);
  // The pointer has not moved, but something else is now under it. Entering that at the same point
  // has to end the hover of the view behind.
  QEnterEvent enter(at, at, window.widget()->mapToGlobal(at));
  QCoreApplication::sendEvent(sheet->parentWidget(), &enter);
  settle();
  EXPECT_FALSE(*lit);
}

TEST(Window, ASheetGetsTheKeysBackFromTheOneAboveIt) {
  Prop<bool> lower{true}, upper{false};
  Prop<std::string> name;
  const auto field = [&] { return Field(name.bind()); };
  Window window(Later{[&] {
                  return Text("Behind").fill().sheet(lower.bind(),
                                                     [&] { return Button("New", [] {}).sheet(upper.bind(), field); });
                }},
                {800, 700});
  window.show();
  settle();
  upper = true;
  settle();
  // The upper sheet closes while the keys are not in it but at the window's widget. The lower
  // sheet has to take them all the same, or the Escape below would not close it.
  window.widget()->setFocus();  // as when its field is disabled while it saves
  upper = false;
  settle();
  press(Qt::Key_Escape);
  EXPECT_FALSE(*lower);
}

TEST(Window, ASheetKeepsTheKeysWhenItsFieldIsDisabledAndGoes) {
  Prop<bool> shown{false}, sends{false}, sent{false};
  Prop<std::string> search, name;
  // The form becomes a single button once it is sent. Before that the field is disabled, and then
  // Qt takes the focus from it: the keys have to stay in the sheet through both changes.
  const auto form = [&] {
    if (sent) return Button("Done", [&] { shown = false; });
    return VStack({Field(name.bind(), {.from = 2, .to = 6}).disabled(sends), Button("Send", [] {})});
  };
  Window window(VStack({Button("Behind", [] {}), Field(search.bind())}).fill().sheet(shown.bind(), form), {800, 700});
  window.show();
  settle();
  auto* const behind = window.widget()->findChild<QLineEdit*>();
  behind->setFocus();
  shown = true;
  settle();
  auto* const field = sheetOf(window)->findChild<QPlainTextEdit*>();
  sends = true;
  settle();
  EXPECT_FALSE(field->isEnabled());
  sent = true;
  settle();
  // Tab and Return find the new Done button only if the keys are still in the sheet; the button
  // and the field behind would take them otherwise. Afterwards the field behind has them again.
  press(Qt::Key_Tab);
  press(Qt::Key_Return);
  EXPECT_FALSE(*shown);
  EXPECT_EQ(QApplication::focusWidget(), behind);
}

TEST(Window, ClosesOverASheetThatStaysUnlessThatHoldsInput) {
  struct Staying {
    // The guard follows this property: as long as it is true, closing the window is put off and
    // onClose is not called.
    const Prop<bool>& typed;
    View body() const {
      return Button("Next", [] {}).guardInput(typed).keepOpen();
    }
  };
  Prop<bool> shown{true}, typed{true};
  Window window(Text("page").sheet(shown.bind(), [&] { return Staying{typed}; }), {400, 300});
  int closed = 0;
  window.onClose([&] { ++closed; });
  window.show(), settle();
  window.widget()->close(), settle();
  EXPECT_EQ(closed, 0);
  typed = false, settle();
  // keepOpen does not hold the window back once the input is no longer guarded. The window closes
  // although shown stays true, so the sheet was not dismissed for it.
  window.widget()->close(), settle();
  EXPECT_EQ(closed, 1);
  EXPECT_TRUE(shown);
}

TEST(Window, TheKeyThatQuitsPassesThroughASheetThatStays) {
  Prop<bool> shown{true};
  Prop<std::string> name;
  int quits = 0;
  const auto steps = [&] { return Field(name.bind()).keepOpen(); };
  Window window(Text("page").sheet(shown.bind(), steps).shortcut("Ctrl+Q", [&] { ++quits; }), {400, 300});
  window.show(), settle();
  // The key goes to the field in the sheet, while the shortcut belongs to the page behind. Unlike
  // the Ctrl+B of a button behind a sheet, this one has to get through.
  press(Qt::Key_Q, Qt::ControlModifier);
  EXPECT_EQ(quits, 1);
}

TEST(Window, ASheetShrinksWithItsWindowAndScrolls) {
  Desk desk;
  desk.form = true;
  Window window(desk.content(), {800, 700});
  window.show();
  settle();
  // The content holds a text 400 high, so in a window of 300 it cannot fit and has to scroll.
  window.widget()->resize(390, 300);
  settle();
  const QRect sheet = sheetOf(window)->geometry();
  EXPECT_TRUE(window.widget()->rect().contains(sheet));
  // Tab moves the keys to the last button, which was out of sight. The sheet has to scroll until
  // the button is within it.
  press(Qt::Key_Tab);
  const QRect last = find(QAccessible::queryAccessibleInterface(window.widget()), "Last")->rect();
  EXPECT_TRUE(sheet.contains(window.widget()->mapFromGlobal(last.center())));
  press(Qt::Key_Tab);  // to the field, which has left the sight
  EXPECT_TRUE(qobject_cast<QLineEdit*>(QApplication::focusWidget()));
}

TEST(Window, APopoverStaysInItsWindowAndStepsAsideForItsSheet) {
  Prop<bool> popover{false}, sheet{false};
  Prop<std::string> name;
  const auto form = [&] { return Field(name.bind()).frame(200); };
  const auto panel = [&] { return Button("Rename", [] {}).frame(240, 100).sheet(sheet.bind(), form); };
  Window window(HStack({Spacer(), Button("Aa", [] {}).popover(popover.bind(), panel)}).fill(Bottom), {400, 300});
  window.show();
  settle();
  popover = true;
  settle();
  // A QPointer, to tell later whether the popover was only hidden or has been deleted.
  const QPointer popup = QApplication::activePopupWidget();
  ASSERT_TRUE(popup);
  EXPECT_TRUE(window.widget()->geometry().contains(popup->geometry()));
  // The button stands at the right edge, so when the window grows to 600 the popover has to move
  // along and keep its distance from that edge.
  const int right = window.widget()->width() - popup->x();
  window.widget()->resize(600, 300);
  settle();
  EXPECT_EQ(window.widget()->width() - popup->x(), right);

  sheet = true;
  settle();
  ASSERT_TRUE(sheetOf(window));
  // The sheet is opened from inside the popover. The popover steps out of the way, as a popup
  // would take the keys from the sheet, but it is kept, since the sheet belongs to its content. It
  // comes back when the sheet closes.
  EXPECT_FALSE(QApplication::activePopupWidget());
  ASSERT_TRUE(QApplication::focusWidget());
  EXPECT_TRUE(sheetOf(window)->isAncestorOf(QApplication::focusWidget()));
  press(Qt::Key_Escape);
  EXPECT_FALSE(sheetOf(window));
  ASSERT_TRUE(popup && popup->isVisible());

  sheet = true;  // and both go at once
  settle();
  popover = false;
  settle();
  EXPECT_FALSE(sheetOf(window) || QApplication::activePopupWidget());
}

TEST(Window, APopoverWithNoRoomBelowNorAboveStaysOnTheScreen) {  // as on a phone that lies on its side
  Prop<bool> shown{false};
  // The button is in the middle of a window 700 high, which leaves about 350 above and below it,
  // while the popover is 600 high. It then has to cover its button instead of leaving the screen.
  Window window(Text("Aa").popover(shown.bind(), [] { return Text("Days").frame(100, 600); }).fill(), {400, 700});
  window.show();
  settle();
  shown = true;
  settle();
  ASSERT_TRUE(QApplication::activePopupWidget());
  EXPECT_TRUE(window.widget()->screen()->geometry().contains(QApplication::activePopupWidget()->geometry()));
}

TEST(Window, AMenuOpensAtThePointerAndAboveItAtTheFootOfTheScreen) {
  const View items = Group({Button("Open", [] {}), Button("Share", [] {}), Button("Delete", [] {})});
  Window window(Text("Emma").fill().contextMenu(items), {400, 300});
  window.show();
  QWidget& page = *window.widget();
  // Puts the window's last row on the last row of the screen. bottom() of a QRect is the row
  // inside the edge, hence the 1.
  page.move(100, page.screen()->geometry().bottom() + 1 - page.height());
  settle();
  // At 10 there is room below the pointer and the menu hangs down from it. At 290 there is not,
  // and its lower edge stands at the pointer.
  for (const int y : {10, 290}) {
    const QPoint at = page.mapToGlobal(QPoint(200, y));
    QContextMenuEvent event(QContextMenuEvent::Mouse, {200, y}, at);
    QCoreApplication::sendEvent(&page, &event);
    settle();
    QWidget* const menu = QApplication::activePopupWidget();
    ASSERT_TRUE(menu);
    // The widget is larger than the card that is seen, so its margins are taken off before the
    // edges are compared.
    const QRect card = menu->geometry().marginsRemoved(menu->contentsMargins());
    EXPECT_EQ(card.left(), at.x());
    EXPECT_EQ(y == 10 ? card.top() : card.bottom() + 1, at.y());
    menu->close();
    settle();
  }
}

TEST(Window, AMenuOpenedByAKeyStandsAtItsButtonAlsoOverThePointer) {
  const View items = Group({Button("Open", [] {}), Button("Share", [] {}), Button("Delete", [] {})});
  Window window(VStack({Spacer(), Menu("More", items)}), {200, 300});
  window.show();
  QWidget& page = *window.widget();
  page.move(100, page.screen()->geometry().bottom() + 1 - page.height());
  settle();
  // The pointer is put where the menu is going to open. A menu opened by a key goes by its button
  // and does not keep away from the pointer, so it has to cover it.
  QCursor::setPos(page.mapToGlobal(QPoint(100, 240)));
  press(Qt::Key_Tab);
  press(Qt::Key_Space);
  const QWidget* const menu = QApplication::activePopupWidget();
  ASSERT_TRUE(menu);
  EXPECT_TRUE(menu->geometry().marginsRemoved(menu->contentsMargins()).contains(QCursor::pos()));
}

// The first item comes in above the second, so the second one's index moves from 0 to 1 while the
// menu is open.
struct GrowingMenu {
  const Prop<bool>& all;
  Action second;
  View body() const {
    return Menu("More", {If(all, [] { return Button("First", [] {}); }), Button("Second", second)});
  }
};

TEST(Window, AnOpenMenuThatGetsMoreKeepsItsPlace) {
  Prop<bool> all{false};
  int chosen = 0;
  Window window(GrowingMenu{all, [&] { ++chosen; }}, {400, 300});
  window.show();
  settle();
  // The accessible place is on the screen; taking off the window's corner makes it one in the
  // window.
  click(window.widget(), find(QAccessible::queryAccessibleInterface(window.widget()), "More")->rect().center() -
                             window.widget()->mapToGlobal(QPoint()));
  auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  // Makes "Second" active while it is the only item. After "First" has come in above it, Return
  // must still choose it: the menu has to hold on to the item and not to its index.
  menu->setActiveAction(menu->actions()[0]);
  all = true;
  settle();
  ASSERT_EQ(menu->actions().size(), 2);
  press(Qt::Key_Return);
  EXPECT_EQ(chosen, 1);
}

TEST(Window, AClickThatComesAfterAMenuHasClosedWithItsHostDoesNothing) {
  Prop<bool> there{true};
  int chosen = 0;
  const auto menu = [&] { return If(there, [&] { return Menu("More", {Button("Open", [&] { ++chosen; })}); }); };
  Window window(Later{menu}, {400, 300});
  window.show();
  settle();
  press(Qt::Key_Tab);
  press(Qt::Key_Space);
  auto* const open = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(open);
  there = false;
  // The view takes its turn directly and no events are processed before the action is triggered,
  // as with a click that was already on its way. The menu is hidden by then, and its action must
  // not reach the button of a view that has gone.
  static_cast<SurfaceWidget*>(window.widget())->turn();
  EXPECT_FALSE(open->isVisible());
  open->actions()[0]->trigger();
  EXPECT_EQ(chosen, 0);
}

TEST(Window, ASubmenuStaysOpenWhileTheMenuAroundItGetsMore) {
  Prop<int> readers;
  int chosen = 0;
  const View items = Later{[&] {
    Views all;
    // These items come in before the submenu and move it down while it is open.
    for (int i = 0; i < *readers; ++i) all.push_back(Button("Send", [] {}));
    all.push_back(Menu("Shelves", {Button("Summer", [&] { ++chosen; })}));
    return Group(all);
  }};
  Window window(Menu("More", {items}), {400, 300});
  window.show();
  settle();
  for (const char* key : {"Tab", "Return"}) window.tree().input().key({key}), settle();
  for (const int key : {Qt::Key_Down, Qt::Key_Right}) press(key);
  auto* const shelves = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(shelves && shelves->title() == "Shelves");
  readers = 1;
  settle();
  // The same QMenu still has to be the uppermost popup. A submenu that was made anew, or closed
  // and opened, would lose its place and the item that Return is about to choose.
  EXPECT_EQ(QApplication::activePopupWidget(), shelves);
  press(Qt::Key_Return);
  EXPECT_EQ(chosen, 1);
}

TEST(Window, AFingerScrollsALongMenuAndChoosesWhereItLiftsUnmoved) {
  std::vector<std::string> chosen;
  const auto item = [&](int i) {
    return Button("Shelf " + std::to_string(i), [&chosen, i] { chosen.push_back(std::to_string(i)); });
  };
  std::vector<View> items;
  for (int i = 0; i < 60; ++i) items.push_back(item(i));
  Window window(Menu("More", {Menu("Below", {item(99)}), Group(items)}).environment(touchMode, true), {400, 300});
  window.show();
  settle();
  click(window.widget(), window.widget()->rect().center() + QPoint(-8, 0));
  QMenu* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  const auto finger = [&](QPoint at, int way) {  // Qt tells an open menu of it as of a mouse
    for (const auto& [type, y] :
         {std::pair(QEvent::MouseButtonPress, 0), {QEvent::MouseMove, way}, {QEvent::MouseButtonRelease, way}}) {
      // Looked up for each event, as the one before can open or close a popup. The place is given
      // in the first menu, taken to the screen and then into whichever menu is uppermost.
      QWidget* const open = QApplication::activePopupWidget();
      const QPoint there = menu->mapToGlobal(at + QPoint(0, y));
      QMouseEvent event(type, open->mapFromGlobal(there), there, Qt::LeftButton, Qt::LeftButton, {});
      QCoreApplication::sendEvent(open, &event);
    }
    settle();
  };
  // The submenu is action 0, so action i is called "Shelf" with the number i - 1: action 3 is
  // Shelf 2, which is why "2" is expected at the end.
  const auto place = [&](int i) { return menu->actionGeometry(menu->actions()[i]).center(); };
  const int before = place(8).y();
  // A pull of 150 upwards scrolls, and the release at its end chooses nothing. The pull of 300
  // down afterwards brings the first items back.
  finger(place(8), -150);
  EXPECT_TRUE(chosen.empty());
  EXPECT_LT(place(8).y(), before - 50);
  finger(place(8), 300);
  finger(place(0), 0);
  // Waits up to about 3 seconds for the submenu to open.
  for (int i = 0; i < 300 && QApplication::activePopupWidget() == menu; ++i, QThread::msleep(10)) settle();
  ASSERT_NE(QApplication::activePopupWidget(), menu);  // but the one below it
  // With the submenu still uppermost, a tap beside it, on an item of the menu around it, has to
  // choose that item.
  finger(place(3), 0);
  EXPECT_EQ(chosen, (std::vector<std::string>{"2"}));
}

// Most texts come from elsewhere: a picture that a tooltip named would be read from anywhere.
TEST(Window, WhatQtShowsIsPlainText) {
  // Holds what Qt could take for more than text: a tag, an entity, the & that marks a key in a
  // menu, and the [*] that a window title replaces.
  const std::string foreign = "<img src=\"file:///dev/zero\"> &lt; Tom &Jerry [*]";
  const QString shown = QString::fromStdString(foreign);
  Window window(Menu("More", {Button(Label(foreign, "book", foreign), [] {})}), {400, 300});
  window.setTitle(foreign);
  window.show();
  settle();
  EXPECT_EQ(QAccessible::queryAccessibleInterface(window.widget())->text(QAccessible::Name), shown);

  auto& surface = static_cast<SurfaceWidget&>(*window.widget());
  const auto tip = [&surface](const std::string& text) {
    surface.tooltip({10, 10}, text);
    const auto* const widget = surface.findChild<QWidget*>("tooltip");
    // An empty size stands for a tooltip that is not shown, as is expected for an empty text.
    return widget->isVisible() ? widget->size() : QSize();
  };
  // Both are one line high, so the tag is written out and neither loaded nor left out. The width
  // below confirms it.
  const QSize whole = tip("an image that is told of by its name alone"), literal = tip(foreign);
  EXPECT_EQ(literal.height(), whole.height());
  EXPECT_GT(literal.width(), 250) << "a picture would have taken the place of its words";
  // However long the text is, the tooltip has to stay below a height of 400.
  EXPECT_LT(tip(std::string(100'000, 'x')).height(), 400);
  EXPECT_EQ(tip(""), QSize());

  click(window.widget(), window.widget()->rect().center() + QPoint(8, 0));  // not again where another test clicked
  auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  // With the & taken as a mark the item would get Alt+J, from "&Jerry".
  EXPECT_TRUE(QKeySequence::mnemonic(menu->actions()[0]->text()).isEmpty());
  menu->close();
  settle();
}

TEST(Window, AnOpenMenuFollowsTheThemeUnlessItsPageHasOneOfItsOwn) {
  // The theme belongs to the whole application, so it is put back when the test ends, also when an
  // assertion ends it early.
  struct Restored {
    const Theme before = theme();
    ~Restored() { setTheme(before); }
  } restored;
  const auto with_paper = [](uint32_t rgb) {
    Theme all;
    all.roles[int(ColorRole::surface)] = {rgb, 1};
    return all;
  };
  for (const bool has_own : {false, true}) {
    setTheme(with_paper(0xFFFEFA));
    const View menu = Menu("More", {Menu("Below", {Button("Reset", [] {})})}).fill();
    Window window(has_own ? menu.environment(sheetTheme, std::optional(with_paper(0xF4ECD8))) : menu, {400, 300});
    window.show();
    settle();
    click(window.widget(), window.widget()->rect().center() + QPoint(has_own ? 30 : -30, 0));  // not a double click
    auto* const open = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(open);
    // Changed while the menu is open and without a settle() after it. A menu without a theme of
    // its own has to show the new colour at once; one whose page has its own has to keep that.
    setTheme(with_paper(0x141311));
    const QMargins air = open->contentsMargins();
    // The submenu has not been opened yet, but it has to have the same ground as the menu it
    // belongs to.
    for (const QMenu* shown : {open, open->actions()[0]->menu()})
      EXPECT_EQ(const_cast<QMenu*>(shown)->grab().toImage().pixel(air.left() + 12, air.top() + 3),
                has_own ? 0xFFF4ECD8 : 0xFF141311);
    open->close();
    settle();
  }
}

TEST(Window, MenusInARowBehaveAsOne) {
  const auto menu = [](std::string title) {
    return Menu(title, {Button(title + " item", [] {})}).shortcut("Alt+" + title.substr(0, 1));
  };
  Window window(MenuRow({menu("File"), menu("Edit"), menu("Help")}).fill(Top), {400, 300});
  window.show();
  settle();
  const auto open = [] {
    auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    // The first item is called after its menu, "File item" for instance, so its first four letters
    // tell which menu is open. The result is empty if none is.
    return menu ? menu->actions()[0]->text().left(4).toStdString() : "";
  };
  const struct {
    int key;
    const char* then;
    // In order: F10 opens the first menu, Left goes round to the last and Right round to the
    // first, and a second F10 closes. Alt with a letter opens that menu, also from another open
    // one, while Alt alone changes nothing.
    Qt::KeyboardModifiers with{};
  } steps[] = {{Qt::Key_F10, "File"},
               {Qt::Key_Left, "Help"},
               {Qt::Key_Right, "File"},
               {Qt::Key_Right, "Edit"},
               {Qt::Key_F10, ""},
               {Qt::Key_H, "Help", Qt::AltModifier},
               {Qt::Key_Alt, "Help", Qt::AltModifier},
               {Qt::Key_F, "File", Qt::AltModifier}};
  for (const auto& step : steps) {
    press(step.key, step.with);
    ASSERT_EQ(open(), step.then) << "step " << &step - steps;
  }
  const QPoint help = find(QAccessible::queryAccessibleInterface(window.widget()), "Help")->rect().center();
  QWidget* const popup = QApplication::activePopupWidget();
  // The open menu gets the mouse also when it is over the row, so the event goes to the popup with
  // a place outside it. Resting on another title has to switch to its menu without a click.
  QMouseEvent move(QEvent::MouseMove, popup->mapFromGlobal(help), help, Qt::NoButton, Qt::NoButton, Qt::NoModifier);
  QCoreApplication::sendEvent(popup, &move);
  settle();
  EXPECT_EQ(open(), "Help");
  press(Qt::Key_Escape);
  EXPECT_EQ(open(), "");
}

TEST(Window, AKeyThatComesBeforeTheFocusWaitsForIt) {
  QMenu menu;
  menu.addAction("Open");
  holdEarlyKeys(menu);
  menu.popup({40, 40});
  // The premise: the menu is already shown but its window does not have the focus yet.
  ASSERT_NE(QGuiApplication::focusWindow(), menu.windowHandle());
  const auto press = [&](bool isItsOwn) {  // else the desktop gives it to the window below, and Qt to the menu
    // A key for the menu's own window comes as a ShortcutOverride and then a KeyPress, and that
    // pair is held until the focus is there. A KeyPress alone comes by way of another window and
    // has to work at once.
    for (const auto type : {QEvent::ShortcutOverride, QEvent::KeyPress}) {
      QKeyEvent key(type, Qt::Key_Escape, Qt::NoModifier);
      if (isItsOwn || type == QEvent::KeyPress) QCoreApplication::sendEvent(menu.windowHandle(), &key);
    }
  };
  press(true);
  EXPECT_TRUE(menu.isVisible());
  settle();
  EXPECT_FALSE(menu.isVisible());
  menu.popup({40, 40});
  press(false);
  EXPECT_FALSE(menu.isVisible());
}

TEST(Window, AFingerOnTheScreenScrollsAndTaps) {
  int presses = 0;
  double offset = 0;
  Window window(Scroll(Axis::vertical, Button(Text("Long").frame(300, 2000), [&] { ++presses; }),
                       {.moved = [&](const ScrollPlace& at) { offset = at.offset; }}),
                {400, 300});
  window.show();
  settle();
  const QPointingDevice screen("screen", 1, QInputDevice::DeviceType::TouchScreen, QPointingDevice::PointerType::Finger,
                               QInputDevice::Capability::Position, 10, 0);
  const auto touch = [&](QEvent::Type type, QEventPoint::State state, QPointF at) {
    QTouchEvent event(type, &screen, Qt::NoModifier, {QEventPoint(7, state, at, window.widget()->mapToGlobal(at))});
    QCoreApplication::sendEvent(window.widget(), &event);
    settle();
  };
  touch(QEvent::TouchBegin, QEventPoint::Pressed, {200, 200});
  // The finger goes up by 80, which scrolls the page by 80. The cancelled touch must not count as
  // a tap; the next one, which does not move, does, and leaves the offset alone.
  touch(QEvent::TouchUpdate, QEventPoint::Updated, {200, 120});
  touch(QEvent::TouchCancel, QEventPoint::Released, {200, 120});
  EXPECT_EQ(std::pair(offset, presses), std::pair(80.0, 0));
  touch(QEvent::TouchBegin, QEventPoint::Pressed, {200, 200});
  touch(QEvent::TouchEnd, QEventPoint::Released, {200, 200});
  EXPECT_EQ(std::pair(offset, presses), std::pair(80.0, 1));

  // Qt's loop for what is dragged takes the mouse from before all windows.
  struct Loop : QObject {
    std::vector<QEvent::Type> heard;
    bool eventFilter(QObject* to, QEvent* e) override {
      // The application's filter sees each event once for the window and again for the widgets in
      // it. Noting those for windows alone counts each one once, and in the place where Qt's drag
      // loop would look for it.
      if (to->isWindowType() && dynamic_cast<QMouseEvent*>(e)) heard.push_back(e->type());
      return false;
    }
  } loop;
  touch(QEvent::TouchBegin, QEventPoint::Pressed, {200, 200});
  // Made after the finger is down, as when a row begins to be dragged. From here on the touches
  // have to be turned into mouse events for the window, and the page must neither scroll nor be
  // pressed.
  const QDrag row(window.widget());
  qApp->installEventFilter(&loop);
  touch(QEvent::TouchUpdate, QEventPoint::Updated, {200, 120});
  touch(QEvent::TouchEnd, QEventPoint::Released, {200, 120});
  EXPECT_EQ(loop.heard, (std::vector{QEvent::MouseMove, QEvent::MouseButtonRelease}));
  EXPECT_EQ(std::pair(offset, presses), std::pair(80.0, 1));
}

TEST(Window, TwoFingersThatPartOrCloseZoom) {
  int size = 0, presses = 0;
  Window window(Button(Text("Page").fill(), [&] { ++presses; })
                    .shortcut("Ctrl++", [&] { ++size; })
                    .shortcut("Ctrl+-", [&] { --size; }),
                {400, 300});
  window.show();
  settle();
  const QPointingDevice screen("screen", 1, QInputDevice::DeviceType::TouchScreen, QPointingDevice::PointerType::Finger,
                               QInputDevice::Capability::Position, 10, 0);
  const auto touch = [&](QEvent::Type type, const std::vector<double>& fingers) {
    QList<QEventPoint> points;
    for (const double x : fingers) {
      const auto state = type == QEvent::TouchBegin ? QEventPoint::Pressed
                         : type == QEvent::TouchEnd ? QEventPoint::Released
                                                    : QEventPoint::Updated;
      // The index serves as the finger's id, so the first finger stays the same one when a second
      // joins it.
      points.emplace_back(int(points.size()), state, QPointF(x, 100), window.widget()->mapToGlobal(QPointF(x, 100)));
    }
    QTouchEvent event(type, &screen, Qt::NoModifier, points);
    QCoreApplication::sendEvent(window.widget(), &event);
  };
  touch(QEvent::TouchBegin, {100});
  touch(QEvent::TouchUpdate, {100, 200});
  // The fingers start 100 apart and part to 170, which gives two steps of zoom. Closing from there
  // to 110 takes one of them back.
  for (const double x : {210, 225, 240, 255, 270}) touch(QEvent::TouchUpdate, {100, x});
  EXPECT_EQ(size, 2);
  for (const double x : {250, 230, 210}) touch(QEvent::TouchUpdate, {100, x});
  EXPECT_EQ(size, 1);
  touch(QEvent::TouchEnd, {100});
  // The first finger came down on the button and is lifted there, but with a second finger in
  // between it is no tap.
  EXPECT_EQ(presses, 0);

  const QPointingDevice pad("pad", 2, QInputDevice::DeviceType::TouchPad, QPointingDevice::PointerType::Finger,
                            QInputDevice::Capability::Position, 10, 0);
  // Each pinch on the pad reports a tenth. One alone is too little for a step, so they have to be
  // added up: three together make one, from 1 to 2.
  for (int i = 0; i < 3; ++i) {
    QNativeGestureEvent event(Qt::ZoomNativeGesture, &pad, 2, {9, 9}, {9, 9}, {9, 9}, 0.1, {});
    QCoreApplication::sendEvent(window.widget(), &event);
  }
  EXPECT_EQ(size, 2);
}

// The engine would magnify its page, of which most is out of sight then.
TEST(Window, TwoFingersZoomAlsoAboveAWebPage) {
  // Accepts the gesture as a web engine does, so that it goes no further to the widgets around it.
  // The zoom therefore has to be caught before the page gets the event.
  struct Engine : QWidget {
    using QWidget::QWidget;
    bool event(QEvent* e) override {
      if (e->type() != QEvent::NativeGesture) return QWidget::event(e);
      e->accept();
      return true;
    }
  };
  struct WebPage : NativeObject {
    QPointer<QWidget> made;
    void* makeWidget(void* parent) override { return made = new Engine(static_cast<QWidget*>(parent)); }
  };
  const auto page = std::make_shared<WebPage>();
  int size = 0;
  Window window(ZStack({Native(page).fill()}).shortcut("Ctrl++", [&] { ++size; }), {400, 300});
  window.show();
  settle();
  const QPointingDevice pad("pad", 2, QInputDevice::DeviceType::TouchPad, QPointingDevice::PointerType::Finger,
                            QInputDevice::Capability::Position, 10, 0);
  QNativeGestureEvent event(Qt::ZoomNativeGesture, &pad, 2, {9, 9}, {9, 9}, {9, 9}, 0.3, {});
  QCoreApplication::sendEvent(page->made, &event);
  EXPECT_EQ(size, 1);
}

TEST(Window, WhatIsLetGoAtOnceDoesNotHangOnTheMouse) {
  Window window(Text("Emma").fill().drag([] { return Drag{.type = "book", .text = "Emma"}; }), {400, 300});
  window.show();
  settle();
  const Drags drags(*window.widget());
  const double y = 280;                       // away from the last test's press, whose second click this could be
  for (const bool at_once : {true, false}) {  // as what comes while the program is busy
    // The first time the three events follow each other without a settle(), so the button is up
    // again before a drag could begin, and none may. The second time the view can act after each
    // of them, and the drag begins.
    for (const auto& [type, x] : {std::pair(QEvent::MouseButtonPress, 100), std::pair(QEvent::MouseMove, 120),
                                  std::pair(QEvent::MouseButtonRelease, 120)}) {
      QMouseEvent event(type, QPointF(x, y), window.widget()->mapToGlobal(QPointF(x, y)), Qt::LeftButton,
                        Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(window.widget(), &event);
      if (!at_once) settle();
    }
    settle();
    EXPECT_EQ(drags.begun, at_once ? 0 : 1);
  }
}

TEST(Window, TakesADragOnlyIfItCanBeDroppedThereAndReadsItThen) {
  struct Dragged final : QMimeData {
    QStringList formats() const override { return {"text/uri-list"}; }
    QVariant retrieveData(const QString&, QMetaType) const override {
      // Marks that the data were really asked for, as opposed to the formats alone. It is mutable
      // because Qt calls this method on a const object.
      is_read = true;
      return QVariantList{QUrl("file:///emma.epub")};
    }
    mutable bool is_read = false;
  } dragged;
  std::vector<std::string> files;
  const auto take = [&](const Drop& drop) {
    files = drop.files;
    return true;
  };
  Window page(Text("A page"), {200, 200}), shelf(Text("Here").frame(50, 50).onDrop({"files"}, take), {200, 200});
  settle();
  for (Window* window : {&page, &shelf}) {
    // Enters at the corner, far from the 50 by 50 place that takes files. The window with such a
    // place accepts the drag all the same, as the pointer may still move there; the window without
    // one refuses it.
    QDragEnterEvent enter({1, 1}, Qt::CopyAction, &dragged, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(window->widget(), &enter);
    EXPECT_EQ(enter.isAccepted(), window == &shelf);  // also beside the place for it
  }
  // Whether to accept has to be decided by the formats alone; the files are read at the drop.
  EXPECT_FALSE(dragged.is_read);
  // The middle of the window, inside the place that takes files. The file URL arrives there as a
  // plain path.
  QDropEvent drop({100, 100}, Qt::CopyAction, &dragged, Qt::LeftButton, Qt::NoModifier);
  QCoreApplication::sendEvent(shelf.widget(), &drop);
  EXPECT_EQ(files, std::vector<std::string>{"/emma.epub"});
}

TEST(Window, StaysMaximisedWhenQtMakesItAnewForAWebPage) {
  // create and destroy are protected in QWidget. The using declaration makes them accessible here,
  // and as pointers to them are pointers to members of QWidget, they can be called on the window,
  // which is no Maker.
  struct Maker : QWidget {
    using QWidget::create, QWidget::destroy;
  };
  Window window(Text("A page"), {300, 200});
  QWidget& widget = *window.widget();
  window.show();
  widget.setWindowState(Qt::WindowMaximized);
  settle();
  (widget.*&Maker::destroy)(true, true);
  (widget.*&Maker::create)(0, true, true);
  // The handle is a new one, and it has to be maximised already before it is shown again.
  EXPECT_EQ(widget.windowHandle()->windowStates(), Qt::WindowMaximized);
  widget.show();
  // The size from before maximising must also have outlived the new handle, or the window would
  // not come back to 300 by 200.
  widget.setWindowState(Qt::WindowNoState);
  settle();
  EXPECT_EQ(widget.size(), QSize(300, 200));
}

TEST(Window, TheMenuKeyStandsOnTheFirstItemOfARowsMenu) {
  Prop<Ids> selected{Ids{"Emma"}};
  Window window(
      List(selected.bind(), {Row("Emma", Text("Emma"))}, {.menu = [](const Ids&) { return Button("Open", [] {}); }}),
      {390, 600});
  window.show();
  settle();
  click(window.widget(), {100, 20});
  settle();
  // The event's place is the window's corner and says nothing about the selected row, so the menu
  // must not open there by it. It has to stand by the row that the click selected, with its first
  // item active, so that the next key can choose it.
  QContextMenuEvent key(QContextMenuEvent::Keyboard, {},
                        window.widget()->mapToGlobal(QPoint()));  // as Qt tells of it on X11
  QCoreApplication::sendEvent(window.widget(), &key);
  const auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  EXPECT_TRUE(menu->activeAction());
  EXPECT_LT(menu->y(), window.widget()->mapToGlobal(QPoint(0, 100)).y());  // beside the row
}

TEST(Window, AMenuWaitsForAFingerOfItsOwnAndClosesWhenTheScreenIsTurned) {
  const View book = menuWithPreview(Text("Emma").fill(), Button("Open", [] {}), Text("Cover").frame(100, 100));
  Window window(book.environment(touchMode, true), {390, 600});
  window.show();
  settle();
  // A press without a release: held long enough, the finger opens the menu. The loop waits for
  // that, up to about 3 seconds.
  window.tree().input().touch({.kind = PointerEvent::press, .at = {100, 100}});
  QMenu* menu = nullptr;
  for (int i = 0; i < 300 && !menu; ++i, QThread::msleep(10), settle())
    menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_TRUE(menu);
  const QPoint at = menu->actionGeometry(menu->actions()[0]).center();
  const auto mouse = [&](QEvent::Type type) {
    QMouseEvent event(type, at, menu->mapToGlobal(at), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(menu, &event);
  };
  // The finger that opened the menu is still down, and its moves must not light an item, or
  // lifting it could choose one. A new press does light it.
  mouse(QEvent::MouseMove);  // of the finger that has opened it
  EXPECT_FALSE(menu->activeAction());
  mouse(QEvent::MouseButtonPress);
  EXPECT_TRUE(menu->activeAction());
  // The width stays 390 and just the height shrinks, so the menu remains. A change to 600 by 390
  // is a turned screen, after which the menu's place no longer fits, and it closes.
  window.widget()->resize(390, 500);  // a keyboard on the screen
  settle();
  EXPECT_TRUE(menu->isVisible());
  window.widget()->resize(600, 390);
  settle();
  EXPECT_FALSE(QApplication::activePopupWidget());
}
