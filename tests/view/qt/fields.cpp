#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QLineEdit>
#include <QMouseEvent>

#include "view/qt/window.h"
#include "view/touch.h"

using namespace view;

TEST(Fields, AFingerScrollsThePageFromAFieldAndSelectsAlongIt) {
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
    const auto settle = [] {
      for (int i = 0; i < 20; ++i) QCoreApplication::processEvents();
    };
    window.show();
    settle();
    auto* const line = window.widget()->findChild<QLineEdit*>();
    ASSERT_TRUE(line);
    const QPoint from = line->mapToGlobal(QPoint(20, 8));
    const auto mouse = [&](QEvent::Type type, QPoint at) {
      QMouseEvent event(type, line->mapFromGlobal(at), at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(line, &event);
      settle();
    };
    mouse(QEvent::MouseButtonPress, from);
    mouse(QEvent::MouseMove, from + c.step);
    mouse(QEvent::MouseMove, from + 2 * c.step);
    EXPECT_EQ(std::pair(offset, line->hasSelectedText()), std::pair(c.offset, c.selects)) << &c - cases;
    mouse(QEvent::MouseButtonRelease, from + 2 * c.step);
  }
}
