// What a screen reader finds. What it is told by itself needs the desktop's bus: see tests/tour/stops/by_ear.cpp.
#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QWindow>

#include "tests/view/qt/settle.h"
#include "view/input.h"
#include "view/qt/surface.h"
#include "view/qt/window.h"
#include "view/view.h"

using namespace view;

namespace {

// Sends the key to the tree, lets the view follow, then asks the window's accessible interface
// which child has the focus. The answer is empty if none has it. The description is added only
// where it says more than the name: "Rating" with "3 stars" gives "Rating: 3 stars".
std::string after(Window& window, const char* key) {
  static_cast<SurfaceWidget*>(window.widget())->tree()->input().key(keyPress(key));
  settle();
  const QAccessibleInterface* const now = QAccessible::queryAccessibleInterface(window.widget())->focusChild();
  if (!now) return "";
  const QString name = now->text(QAccessible::Name), more = now->text(QAccessible::Description);
  return (name + (more.isEmpty() || more == name ? "" : ": " + more)).toStdString();
}

}  // namespace

// Tab goes from one control to the next, while Down moves within the list and the picker and
// changes what is chosen there. Up on the rating calls the first of its two actions, which sets
// stars to 4; as the text is built in a Later that reads stars, the same query then says "4
// stars". The expectations build on each other, so their order matters.
TEST(Speech, SaysWhereTheKeysStand) {
  Prop<std::string> name{"Ada"}, book{"Emma"};
  Prop<int> who{0};
  Prop<double> stars{3};
  Prop<bool> dark{false};
  Window window(VStack({Field(name.bind(), {.hint = "Name"}),
                        List(book.bind(), {Row("Emma", Text("Emma")), Row("Walden", Text("Walden"))}),
                        Picker("Seen by", who.bind(), {{0, "All"}, {1, "Nobody"}}, PickerLook::lines), Later{[&] {
                          return Text("★★★")
                              .adjust([&] { stars = 4; }, [] {})
                              .label("Rating")
                              .value(std::to_string(int(stars.get())) + " stars");
                        }},
                        Later{[&] { return Button("Dark", [&] { dark = true; }).selected(dark); }}}),
                {400, 500});
  window.show();
  settle();
  EXPECT_EQ(after(window, "Tab"), "Name");
  EXPECT_EQ(after(window, "Tab"), "Emma");
  EXPECT_EQ(after(window, "Down"), "Walden");
  EXPECT_EQ(after(window, "Tab"), "All");
  EXPECT_EQ(after(window, "Down"), "Nobody");
  EXPECT_EQ(after(window, "Tab"), "Rating: 3 stars");
  EXPECT_EQ(after(window, "Up"), "Rating: 4 stars");
  EXPECT_EQ(after(window, "Tab"), "Dark");
  EXPECT_EQ(after(window, "Return"), "Dark: selected");
}

TEST(Speech, ReadsAFieldWordByWordToItsEnd) {
  Prop<std::string> name{"Ada King "};
  Window window(Field(name.bind(), {.hint = "Name"}), {400, 300});
  window.show();
  settle();
  const auto words = [&] {
    auto* const field = QAccessible::queryAccessibleInterface(window.widget())->child(0)->textInterface();
    std::string found;
    int from = 0, to = 0;
    // The offset after the last character is asked for too, as a reader's cursor can stand there.
    // "Ada King " has 9 characters and so gives 10 answers, the last two of them the closing
    // blank; an empty text still gives one answer, an empty one.
    for (int i = 0; i <= field->characterCount(); ++i)
      found += field->textAtOffset(i, QAccessible::WordBoundary, &from, &to).toStdString() + "|";
    // The range of equal attributes has to span the whole text, also when it is empty and offset 1
    // lies beyond its end.
    field->attributes(1, &from, &to);
    EXPECT_EQ(to - from, field->characterCount());
    return found;
  };
  EXPECT_EQ(words(), "Ada|Ada|Ada| |King|King|King|King| | |");
  name = " ";
  settle();
  EXPECT_EQ(words(), " | |");
  name = "";
  settle();
  EXPECT_EQ(words(), "|");
}

TEST(Speech, ASheetIsCalledAsTheStepThatItShows) {
  Prop<bool> shown{true};
  Prop<std::string> step{"Your Profile"};
  // The heading is inside a Later that reads step, so the sheet stays the same while its heading
  // changes. Its accessible name has to follow.
  Window window(Text("Behind").sheet(shown.bind(), [&] { return Later{[&] { return Text(*step).heading(); }}; }),
                {400, 300});
  window.show();
  settle();
  const auto name = [&] {
    return QAccessible::queryAccessibleInterface(window.widget())->child(0)->text(QAccessible::Name).toStdString();
  };
  EXPECT_EQ(name(), "Your Profile");
  step = "Your Books";
  settle();
  EXPECT_EQ(name(), "Your Books");
}

// Qt would tell that the window has come to the front, and readers say its name after what the menu says.
TEST(Speech, AWindowStaysInFrontWhileAMenuHasItsKeys) {
  Window window(Text("Books"), {400, 300});
  window.show();
  settle();
  // Stands in for a window and notes each event that gets as far as its event(). Application-wide
  // event filters run before that, so an empty list means that the event was stopped on its way.
  struct Heard final : QWindow {
    std::vector<QEvent::Type> all{};
    bool event(QEvent* e) override { return all.push_back(e->type()), true; }
  } heard;
  const auto tell = [&](QEvent::Type type, Qt::FocusReason why) {
    QFocusEvent event(type, why);
    heard.all.clear();
    QCoreApplication::sendEvent(&heard, &event);
    return !heard.all.empty();
  };
  // The order matters. The loss of focus to a popup is held back, and so is the gain that follows
  // it, since the window was not told of a loss. After a real loss the next gain has to pass
  // again.
  EXPECT_TRUE(tell(QEvent::FocusIn, Qt::ActiveWindowFocusReason));
  EXPECT_FALSE(tell(QEvent::FocusOut, Qt::PopupFocusReason));
  EXPECT_FALSE(tell(QEvent::FocusIn, Qt::ActiveWindowFocusReason));
  EXPECT_TRUE(tell(QEvent::FocusOut, Qt::ActiveWindowFocusReason));
  EXPECT_TRUE(tell(QEvent::FocusIn, Qt::ActiveWindowFocusReason));
}

TEST(Speech, KnowsThePlacesAfterScrolling) {
  Window window(Scroll(VStack({Text("Top"), Filled({}, Clear).frame(10, 2000)})), {400, 300});
  window.show();
  settle();
  // Asked for anew at each call, so that place and state are those of the moment.
  const auto top = [&] { return QAccessible::queryAccessibleInterface(window.widget())->child(0); };
  const int before = top()->rect().y();
  EXPECT_FALSE(top()->state().offscreen);
  // Scrolling by 100 moves the text up by as much, which puts it out of sight. Its reported place
  // has to go along, and its state has to say that it is offscreen.
  static_cast<SurfaceWidget*>(window.widget())->tree()->input().wheel({200, 150}, 0, 100);
  settle();
  EXPECT_EQ(top()->rect().y(), before - 100);
  EXPECT_TRUE(top()->state().offscreen);
}

TEST(Speech, NamesWhatNeverHasTheFocusWithItsValue) {
  Window window(VStack({Filled({}, White).frame(100, 100).label("Page 3").value("over the hills")}), {400, 300});
  window.show();
  settle();
  const QAccessibleInterface* const page = QAccessible::queryAccessibleInterface(window.widget())->child(0);
  // A description might not be read for something that the focus does not reach, so the value is
  // joined to the name and the description stays empty.
  EXPECT_EQ(page->text(QAccessible::Name), "Page 3, over the hills");
  EXPECT_EQ(page->text(QAccessible::Description), "");
}

// A screen reader keeps what it can ask a slider for, and would read out whatever comes instead of a number.
TEST(Speech, ASliderHasANumberWhateverElseItSays) {
  Prop<std::string> place{"0%"};
  Window window(
      Later{[&] { return Filled({}, White).frame(100, 20).role(Role::slider).label("Position").value(place.get()); }},
      {400, 300});
  window.show();
  const auto heard = [&](const char* now) {
    place = now;
    settle();
    QAccessibleInterface* const slider = QAccessible::queryAccessibleInterface(window.widget())->child(0);
    QAccessibleValueInterface* const value = slider->valueInterface();
    // "none" stands for a slider that offers no value interface at all.
    return (value ? value->currentValue().toString() : "none") + ": " + slider->text(QAccessible::Description);
  };
  // A bare "5%" is told as the number alone. With more words around it, the percentage is the
  // number, 42 and not the chapter's 3, and the whole text goes into the description. "3½ stars"
  // has no percentage, so no number is offered, and the half is written as 3.5.
  EXPECT_EQ(heard("5%"), "5: ");
  EXPECT_EQ(heard("Chapter 3 · 42%"), "42: Chapter 3 · 42%");
  EXPECT_EQ(heard("3½ stars"), "none: 3.5 stars");
}

TEST(Speech, ASliderDoesWhatItsPageSaysByThen) {
  Prop<int> step{1};
  int stars = 0;
  // The action copies step when the page is built. The interface is fetched while that copy is 1,
  // and the rebuilt page looks the same but holds a 2. Going up by 2 shows that the interface uses
  // the action of the present page.
  Window window(Later{[&] { return Text("★").adjust([&stars, by = *step] { stars += by; }, [] {}).label("Rating"); }},
                {400, 300});
  window.show();
  settle();
  QAccessibleInterface* const rating = QAccessible::queryAccessibleInterface(window.widget())->child(0);
  step = 2;  // with the same words
  settle();
  rating->actionInterface()->doAction(QAccessibleActionInterface::increaseAction());
  EXPECT_EQ(stars, 2);
}

TEST(Speech, LeavesTheWordsOfAPageToThePage) {
  struct Page : NativeObject {
    QWidget* made = nullptr;
    void* makeWidget(void* parent) override { return made = new QWidget(static_cast<QWidget*>(parent)); }
  };
  const auto page = std::make_shared<Page>();
  Window window(VStack({Text("Above"), Native(page).frame(200, 100).label("Text")}), {400, 300});
  window.show();
  settle();
  const QAccessibleInterface* const found = QAccessible::queryAccessibleInterface(window.widget())->child(1);
  ASSERT_TRUE(found && page->made);
  EXPECT_EQ(found->object(), page->made);
  EXPECT_EQ(found->text(QAccessible::Name), "Text");
}
