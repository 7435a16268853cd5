/*
 * Builds menus from lists of items, and takes over how they are drawn, measured, placed and
 * touched. `styleMenu` gives a menu the shared style and event filters and comes before `popUp`,
 * whose corner is read by a filter as the menu shows. `fillMenu` turns items into actions and may
 * run again on an open menu. What Qt has no field for travels as dynamic properties on the menu or
 * action, which the style reads back while it paints. `last_click` links two filters: one notes
 * each press within a menu, the other keeps a new menu from under a quick second click.
 */
#include "view/qt/menus.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QProxyStyle>
#include <QRegularExpression>
#include <QStyleHints>
#include <QStyleOptionMenuItem>
#include <QWheelEvent>
#include <algorithm>

#include "view/qt/floating.h"
#include "view/qt/painter.h"
#include "view/qt/text.h"
#include "view/theme.h"

namespace view {

static constexpr int side = 10, icon_side = 16, mark_side = 20, gap = 8;

// Before the first press the timer isn't valid, and its elapsed time would mean nothing.
bool LastClick::mayBeDouble() const {
  return since.isValid() && since.elapsed() < QGuiApplication::styleHints()->mouseDoubleClickInterval();
}

// What a QAction has no place for. `describe` packs it into three strings, and `drawControl`
// unpacks them.
struct ItemLook {
  std::string symbol;
  bool destructive = false;
  QColor tint{};  // of the symbol, if it has one
};
// In the middle of a row's height: QRect::center() is up to a whole point above it.
static QRect inMiddle(const QRect& row, int x, int size) {
  return {x, row.y() + (row.height() - size) / 2, size, size};
}
// Added to the height of a row's text. Measuring and finger scrolling both use it, so that one
// wheel step stays one row.
static int airOf(const QWidget* menu) { return menu && menu->property(for_finger).toBool() ? 22 : 10; }
static constexpr char look_of_item[] = "look", theme_of_menu[] = "theme", corner_of_menu[] = "corner";
static Theme themeOf(const QWidget* menu) {  // most menus have none of their own
  const QVariant own = menu ? menu->property(theme_of_menu) : QVariant();
  return own.isValid() ? own.value<Theme>() : theme();
}

class MenuStyle final : public QProxyStyle {
 public:
  MenuStyle() : QProxyStyle(QStringLiteral("fusion")) {}

  int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
    switch (metric) {
      case PM_MenuHMargin:
      case PM_MenuVMargin: return 4;
      case PM_MenuPanelWidth: return 1;
      default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
  }

  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* data) const override {
    // A menu too tall for the screen then scrolls instead of breaking into columns; the wheel
    // events of `FingerOnMenus` count on that.
    if (hint == SH_Menu_Scrollable) return 1;
    return QProxyStyle::styleHint(hint, option, widget, data);
  }

  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
    if (element == PE_FrameMenu) return;  // a part of the panel
    if (element != PE_PanelMenu) return QProxyStyle::drawPrimitive(element, option, painter, widget);
    // `floatingCard` is given no theme and paints in that of the moment, so the menu's own has to
    // be worn until the card is drawn.
    const Theme own = themeOf(widget);
    const Wearing colours(own);
    if (widget) painter->drawImage(0, 0, floatingCard(*widget));
  }

  QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                         const QWidget* widget) const override {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (type != CT_MenuItem || !item) return QProxyStyle::sizeFromContents(type, option, size, widget);
    // Split as in `drawControl`, so that what is measured is what gets drawn.
    const Parts parts(*item);
    const QFontMetrics metrics(item->font), small(smaller(item->font));
    if (item->menuItemType == QStyleOptionMenuItem::Separator)
      return parts.title.isEmpty() ? QSize(20, 9)
                                   : QSize(small.horizontalAdvance(parts.title) + 2 * side, small.height() + 10);
    // A title 100 wide over a second line of 80, with a shortcut of 40, needs 100 + 40 + 24, and
    // 56 for sides, symbol and air: 220. A column for check marks makes it 240.
    int width = std::max(metrics.horizontalAdvance(parts.title), small.horizontalAdvance(parts.second));
    if (!parts.shortcut.isEmpty()) width += small.horizontalAdvance(parts.shortcut) + 24;
    width += 2 * side + gap + icon_side + 12;
    if (item->menuHasCheckableItems) width += mark_side;
    // A title that would need more than this width is shortened when drawn.
    return {std::min(width, 480), metrics.height() + airOf(widget) + (parts.second.isEmpty() ? 0 : small.height())};
  }

  void drawControl(ControlElement element, const QStyleOption* option, QPainter* p,
                   const QWidget* widget) const override {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (element == CE_MenuEmptyArea) return;
    if (element != CE_MenuItem || !item) return QProxyStyle::drawControl(element, option, p, widget);
    const Theme own = themeOf(widget);
    const Wearing colours(own);
    const Parts parts(*item);
    // Each column that is drawn moves the left edge of `r` on, so the order of the steps below is
    // the order on screen.
    QRect r = item->rect;
    const QFont font = item->font, small = smaller(font);
    p->setRenderHint(QPainter::Antialiasing);
    if (item->menuItemType == QStyleOptionMenuItem::Separator) {
      if (parts.title.isEmpty()) {
        p->fillRect(QRect(r.x() + side, r.center().y(), r.width() - 2 * side, 1), colorOf(ColorRole::rule));
      } else {
        p->setFont(small);
        p->setPen(colorOf(ColorRole::inkSecondary));
        p->drawText(r.adjusted(side, 0, -side, 0), Qt::AlignVCenter, parts.title);
      }
      return;
    }
    // A disabled item may be the current one for Qt, but isn't lit.
    const bool on = item->state & State_Enabled, chosen = on && item->state & State_Selected;
    if (chosen) {
      p->setPen(Qt::NoPen);
      p->setBrush(colorOf(Color(ColorRole::accent).opacity(0.16)));
      p->drawRoundedRect(r, 7, 7);
    }
    ItemLook look;
    // The option doesn't say which action it belongs to, so the action is looked up by the middle
    // of its row. Without three kept strings the look stays empty, and an empty third string makes
    // an invalid colour, which means no tint.
    if (const auto* menu = dynamic_cast<const QMenu*>(widget))
      if (const QAction* action = menu->actionAt(r.center())) {
        const QStringList kept = action->property(look_of_item).toStringList();
        if (kept.size() == 3) look = {kept[0].toStdString(), !kept[1].isEmpty(), QColor(kept[2])};
      }
    const double faded = on ? 1 : 0.4;
    const QColor ink =
        colorOf((look.destructive ? Color::pair(0xB3261E, 0xF2B8B5) : Color(ColorRole::ink)).opacity(faded));
    const QColor quiet = colorOf(Color(ColorRole::inkSecondary).opacity(faded));
    r.adjust(side, 0, -side, 0);
    // Room is left in every row once one item can be checked, so that the titles line up.
    if (item->menuHasCheckableItems) {
      if (item->checked) p->fillPath(iconPath("checkmark", inMiddle(r, r.x(), 14)), ink);
      r.setLeft(r.left() + mark_side);
    }
    if (!look.symbol.empty())
      p->fillPath(iconPath(look.symbol, inMiddle(r, r.x(), icon_side)), look.tint.isValid() ? look.tint
                                                                        : look.destructive  ? ink
                                                                                            : quiet);
    // The width is that of the widest icon in the menu: one item with a symbol indents the others
    // too.
    if (item->maxIconWidth > 0) r.setLeft(r.left() + icon_side + gap);
    if (item->menuItemType == QStyleOptionMenuItem::SubMenu)
      p->fillPath(iconPath("chevron.right", inMiddle(r, r.right() - 11, 12)), quiet);
    p->setFont(small);
    p->setPen(quiet);
    p->drawText(r, Qt::AlignVCenter | Qt::AlignRight, parts.shortcut);
    const int height = QFontMetrics(font).height(), below = parts.second.isEmpty() ? 0 : QFontMetrics(small).height();
    // The two lines are centred as one block: in a row of 44 with lines of 18 and 14, the title
    // begins at 6 and the second line at 24.
    const int top = r.y() + (r.height() - height - below) / 2;
    if (below) {  // which also says why an item can't be chosen
      p->setPen(colorOf(ColorRole::inkSecondary));
      p->drawText(QRect(r.x(), top + height, r.width(), below), Qt::AlignVCenter, parts.second);
    }
    p->setFont(font);
    p->setPen(ink);
    p->drawText(QRect(r.x(), top, r.width(), height), Qt::AlignVCenter,
                QFontMetrics(font).elidedText(parts.title, Qt::ElideRight, r.width()));
  }

 private:
  // Undoes what `titleOf` put together: "Cut && paste\nEmpty\tCtrl+X" gives "Cut & paste", "Empty"
  // and "Ctrl+X". A text without a tab still has its first half.
  struct Parts {  // "Title\nsecond line\tshortcut"
    QString title, second, shortcut;
    explicit Parts(const QStyleOptionMenuItem& item) {
      const QStringList halves = item.text.split('\t');
      static const QRegularExpression marked("&(.)");  // a letter to press, or && for itself
      const QString text = QString(halves[0]).replace(marked, "\\1");
      title = text.section('\n', 0, 0), second = text.section('\n', 1);
      if (halves.size() > 1) shortcut = halves[1];
    }
  };
  static QFont smaller(QFont font) {
    // Qt refuses a pixel size of zero or less.
    font.setPixelSize(std::max(1, font.pixelSize() - 2));
    return font;
  }
};

// A finger chooses where it lifts unmoved, and scrolls a menu that is longer than the screen. As a mouse, it would
// choose what it reaches.
class FingerOnMenus final : public QObject {
 public:
  // One filter serves all menus, so its state is that of the one press that lasts. Returning true
  // keeps an event from QMenu, which sees of a finger's press just the tap that is sent when it
  // lifts.
  bool eventFilter(QObject* object, QEvent* e) override {
    // The tap sent below comes through here again, and would be taken for a new press if it didn't
    // pass.
    if (std::exchange(passes_, false)) return false;
    const QEvent::Type type = e->type();
    // The second of two quick taps arrives as a double click, and has to count as a press of its
    // own.
    const bool presses = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
    if (!presses && type != QEvent::MouseMove && type != QEvent::MouseButtonRelease) return false;
    const auto& mouse = *static_cast<QMouseEvent*>(e);
    if (presses) pressed_ = nullptr;
    // A submenu is told of a finger that lies on the menu behind it.
    QMenu& menu = pressed_ ? *pressed_ : *static_cast<QMenu*>(object);
    const QPointF at = menu.mapFromGlobal(mouse.globalPosition());
    // Noted for mouse and finger alike, so it stands before the test for a finger.
    if (presses && menu.rect().contains(at.toPoint())) {
      last_click = {nullptr, mouse.globalPosition(), {}};
      last_click.since.start();
    }
    const bool is_finger =
        menu.property(for_finger).toBool() || mouse.device()->type() == QInputDevice::DeviceType::TouchScreen;
    // Without a press that began on a menu, the mouse and whatever lies outside are left to Qt,
    // which closes menus on a press outside.
    if (!pressed_ && (!is_finger || !menu.rect().contains(at.toPoint()))) return false;
    if (presses) {
      pressed_ = &menu;
      began_ = reached_ = at.y(), moves_ = false;
      QAction* const item = menu.actionAt(at.toPoint());
      const bool is_whole = menu.height() >= menu.sizeHint().height();  // else this moves the item to its middle
      // Lights the row under the finger as a sign of what lifting would choose.
      if (is_whole && item && item->isEnabled() && !item->isSeparator() && !item->menu()) menu.setActiveAction(item);
    } else if (!pressed_) {
      return type == QEvent::MouseMove;  // which would light up an item
    } else if (type == QEvent::MouseMove) {
      // Beyond 8 the press is a scroll until it ends, even if the finger comes back, and lifting
      // it chooses nothing.
      if (!moves_ && std::abs(at.y() - began_) > 8) moves_ = true, menu.setActiveAction(nullptr);
      const double row = menu.fontMetrics().height() + airOf(&menu);
      // Scrolls by whole rows and keeps the rest for the next move: with rows of 40, a way from
      // 100 to 190 sends two wheel steps and leaves `reached_` at 180. A finger going down turns
      // the wheel up, so the rows follow it.
      for (double way; moves_ && std::abs(way = at.y() - reached_) >= row;) {
        const int turn = way > 0 ? 1 : -1;  // of a wheel, by one row
        QWheelEvent wheel(at, mouse.globalPosition(), {}, {0, turn * 120}, {}, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(&menu, &wheel);
        reached_ += turn * row;
      }
    } else {
      // Ended before the tap goes out, so that events it brings about find no press still lasting.
      pressed_ = nullptr;
      if (moves_) return true;
      // The menu never saw the finger's own press, so it gets both halves now. `passes_` is set
      // for each, since one event uses it up.
      for (const QEvent::Type step : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent tap(step, at, mouse.globalPosition(), Qt::LeftButton, Qt::LeftButton, {});
        passes_ = true;
        QCoreApplication::sendEvent(&menu, &tap);
      }
    }
    return true;
  }

 private:
  // Becomes null if the menu is deleted under the finger.
  QPointer<QMenu> pressed_;
  double began_ = 0, reached_ = 0;
  bool moves_ = false, passes_ = false;  // passes: the next event is our own
};

// Qt counts shadows as parts of their menus, and would let the menus overlap. And it keeps them on a screen whose place
// it doesn't know on Wayland.
class MenuPlace final : public QObject {
 public:
  // `popup()` has sized the menu by the time it shows, and put it where Qt wants it; the move at
  // the end overrides that place.
  bool eventFilter(QObject* object, QEvent* e) override {
    if (e->type() != QEvent::Show) return false;
    QMenu& menu = *static_cast<QMenu*>(object);
    const QMargins air = menu.contentsMargins();
    // The visible part without its shadow. All places below are those of the card, and the shadow
    // is subtracted again at the end.
    const QSize card = menu.size().shrunkBy(air);
    const auto* const around = qobject_cast<const QMenu*>(menu.parentWidget());
    QPoint at = around ? around->geometry().center() : menu.property(corner_of_menu).toPoint();
    const QRect room = roomFor(menu, at, card);
    // The lowest place for the card's top. A QRect's bottom is its last row, hence the 1: a room
    // from 0 to 1079 and a card of 300 give 780. A card taller than the room starts at its top.
    const int lowest = std::max(room.top(), room.bottom() + 1 - card.height());
    if (around) {
      constexpr int overlap = 2;  // no gap closes it below the mouse
      const QRect beside =
          around->geometry().marginsRemoved(around->contentsMargins()).adjusted(overlap, 0, -overlap, 0);
      const int left = beside.left() - card.width();
      // To the right if there is room, or if the left has none either. With `beside` from 300 to
      // 499, a card of 200 and a room from 0 to 639, it goes left, to 100.
      const bool fits = beside.right() + 1 + card.width() <= room.right() || left < room.left();
      const int item = around->actionGeometry(menu.menuAction()).top() + around->pos().y();
      // How far the first item lies below the card's top; taking it off puts that item level with
      // the one that opens the menu. `value(0)` gives null for an empty menu, where `first()`
      // would fail.
      const int first = menu.actionGeometry(menu.actions().value(0)).top() - air.top();
      at = {fits ? beside.right() + 1 : left, std::min(item - first, lowest)};
    } else {
      // The inner maximum keeps the clamp's bounds in order when the card is wider than the room.
      at.setX(std::clamp(at.x(), room.left(), std::max(room.left(), room.right() + 1 - card.width())));
      int above = at.y() - card.height();
      // Over the button that opens it, it ends at the click: the second of two quick clicks is meant for no item.
      const QPoint click = last_click.at.toPoint();
      // With a corner at 900 and a card of 300, the card would cover 600 to 899. A click at 890
      // within it moves its top to 590, so it ends just above the click.
      if (last_click.mayBeDouble() && QRect({at.x(), above}, card).contains(click)) above = click.y() - card.height();
      // Stays below the corner if it fits there, else goes above it, and if that leaves the room,
      // as low as it can stand, even over the corner.
      if (at.y() > lowest) at.setY(above < room.top() ? lowest : std::min(above, lowest));
    }
    menu.move(at - QPoint(air.left(), air.top()));
    return false;
  }
};

void popUp(QMenu& menu, QPoint corner) {
  // Set first, since `popup()` sends the Show event that reads it.
  menu.setProperty(corner_of_menu, corner);
  menu.popup(corner);
}

// Once for each menu, before it first shows. A widget doesn't own its style, so one object can
// serve them all.
void styleMenu(QMenu& menu, double scale) {
  static MenuStyle* const style = new MenuStyle;  // menus may outlive static objects
  static FingerOnMenus* const finger = new FingerOnMenus;
  static MenuPlace* const place = new MenuPlace;
  menu.setStyle(style);
  letShineThrough(menu);
  const int air = floatingMargin();
  // Keeps rows off the shadow, and also tells `MenuPlace` how wide it is.
  menu.setContentsMargins(air, air, air, air);
  menu.installEventFilter(finger);
  menu.installEventFilter(place);
  // A copy, so the menu can still paint in this theme when it is no longer worn.
  if (const Theme* const own = wornTheme()) menu.setProperty(theme_of_menu, QVariant::fromValue(*own));
  watchTheme(&menu, [&menu] { menu.update(); });
  // The watcher refers to the menu and has to end with it. By then just the address is used, as
  // the key.
  QObject::connect(&menu, &QObject::destroyed, [&menu] { unwatchTheme(&menu); });
  Font font = sansFont(Body);
  font.size *= scale;
  menu.setFont(fontOf(font));
}

// Line breaks and tabs in the title, and tabs in the second line, become blanks before the real
// separators are added, or `Parts` would split in the wrong place. The shortcut comes last, as its
// & is not doubled.
static QString titleOf(const MenuItem& item) {
  QString text = shownText(item.title).replace('\n', ' ');
  if (!item.second_line.empty()) text += '\n' + shownText(item.second_line);
  text.replace('\t', ' ').replace('&', QLatin1String("&&"));  // a single & marks the letter that chooses the item
  if (!item.shortcut.empty()) text += '\t' + QString::fromStdString(item.shortcut);
  return text;
}

// Serves new actions and kept ones, so it sets every property, also those that are off.
static void describe(QAction& action, const MenuItem& item) {
  action.setText(titleOf(item));
  action.setEnabled(item.enabled);
  action.setCheckable(item.checkable);
  action.setChecked(item.checked);
  action.setProperty(look_of_item, QStringList{QString::fromStdString(item.symbol), item.destructive ? "x" : "",
                                               item.tint ? colorOf(*item.tint).name() : ""});
  if (!item.symbol.empty() && action.icon().isNull()) {  // only tells the menu to leave room; the style draws it
    QPixmap room(icon_side, icon_side);
    room.fill(Qt::transparent);
    action.setIcon(room);
  }
  // A kept action still has the connection from the last filling, and would otherwise call both
  // the old function and the new.
  QObject::disconnect(&action, &QAction::triggered, &action, nullptr);
  QObject::connect(&action, &QAction::triggered, &action, [f = item.chosen] {
    if (f) f();
  });
}

// If the new items match the old in number and kind, place by place, the actions are kept and just
// described anew, so an open menu keeps its lit item and its submenus. Otherwise it is rebuilt,
// reusing submenus by title.
void fillMenu(QMenu& menu, const std::vector<MenuItem>& items, double scale) {
  const QList<QAction*> old = menu.actions();
  bool alike = size_t(old.size()) == items.size();
  for (size_t i = 0; alike && i < items.size(); ++i)
    alike = old[qsizetype(i)]->isSeparator() == (items[i].separator || items[i].header) &&
            bool(old[qsizetype(i)]->menu()) == !items[i].items.empty();
  // Read before `clear()`, which deletes the actions.
  const QString chosen = !alike && menu.activeAction() ? menu.activeAction()->text() : QString();
  QList<QMenu*> submenus;  // which the reader may be in
  for (const QAction* action : old)
    if (!alike && action->menu()) submenus.push_back(action->menu());
  if (!alike) menu.clear();
  for (size_t i = 0; i < items.size(); ++i) {
    const MenuItem& item = items[i];
    QAction* action = alike ? old[qsizetype(i)] : nullptr;
    if (item.separator || item.header) {
      if (!action) action = menu.addSeparator();
      action->setText(titleOf(item));
    } else if (!item.items.empty()) {
      if (!action) {
        // A submenu's title is the text of its action, which `describe` set from `titleOf`, so the
        // two compare equal while the item's texts are unchanged.
        const auto known = std::ranges::find(submenus, titleOf(item), &QMenu::title);
        QMenu* const below = known == submenus.end() ? new QMenu(&menu) : *known;
        if (known != submenus.end()) {
          // Taken off the list, so that a second item of the same title gets a menu of its own,
          // and this one isn't closed at the end.
          submenus.erase(known);
        } else {
          below->setProperty(for_finger, menu.property(for_finger));
          styleMenu(*below, scale);
          // After `styleMenu`, which stores the theme worn now: an open menu may be refilled under
          // another one. If the parent has none, this removes it again.
          below->setProperty(theme_of_menu, menu.property(theme_of_menu));
        }
        action = menu.addMenu(below);
      }
      describe(*action, item);
      fillMenu(*action->menu(), item.items, scale);
    } else {
      if (!action) action = menu.addAction(QString());
      describe(*action, item);
    }
    // After a rebuild the light returns to the item with the same text.
    if (!chosen.isEmpty() && action->text() == chosen && !action->menu()) menu.setActiveAction(action);
  }
  // Submenus that no new item claimed. They are deleted later, since one of them may still be
  // handling the event that led here.
  for (QMenu* gone : submenus) gone->close(), gone->deleteLater();
}

}  // namespace view
