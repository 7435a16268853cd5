#include "view/qt/speech.h"

#include <QAccessible>
#include <QAccessibleWidget>

#include "view/input.h"
#include "view/qt/surface.h"

namespace view {

static QAccessible::Role roleOf(Role role) {
  switch (role) {
    case Role::text: return QAccessible::StaticText;
    case Role::image: return QAccessible::Graphic;
    case Role::button: return QAccessible::Button;
    case Role::link: return QAccessible::Link;
    case Role::toggle: return QAccessible::CheckBox;
    case Role::radio: return QAccessible::RadioButton;
    case Role::field: return QAccessible::EditableText;
    case Role::slider: return QAccessible::Slider;
    case Role::stepper: return QAccessible::SpinBox;
    case Role::progress: return QAccessible::ProgressBar;
    case Role::menu: return QAccessible::ButtonMenu;
    case Role::menuItem: return QAccessible::MenuItem;
    case Role::list: return QAccessible::List;
    case Role::row: return QAccessible::ListItem;
    case Role::table: return QAccessible::Table;
    case Role::cell: return QAccessible::Cell;
    case Role::columnHeader: return QAccessible::ColumnHeader;
    case Role::tab: return QAccessible::PageTab;
    case Role::window: return QAccessible::Window;
    case Role::dialog: return QAccessible::Dialog;
    case Role::alert: return QAccessible::AlertMessage;
    case Role::separator: return QAccessible::Separator;
    case Role::automatic:
    case Role::group:
    case Role::native: break;
  }
  return QAccessible::Grouping;
}

// One element. It outlives its element for as long as a screen reader may still ask.
class Thing final : public QAccessibleInterface, public QAccessibleActionInterface, public QAccessibleValueInterface {
 public:
  Thing(Speech& s, Element* e) : speech(s), element(e) {}

  Speech& speech;
  Element* element;  // null: gone
  Spoken said{};     // without its children
  Thing* above = nullptr;
  std::vector<Thing*> below{};
  unsigned round = 0;

  bool isValid() const override { return element; }
  QObject* object() const override { return nullptr; }
  QAccessibleInterface* parent() const override {
    return above ? above : QAccessible::queryAccessibleInterface(&speech.surface);
  }
  int childCount() const override { return int(below.size()); }
  QAccessibleInterface* child(int i) const override {
    return i >= 0 && size_t(i) < below.size() ? below[size_t(i)]->shown() : nullptr;
  }
  int indexOfChild(const QAccessibleInterface* child) const override {
    for (size_t i = 0; i < below.size(); ++i)
      if (below[i]->shown() == child) return int(i);
    return -1;
  }
  QAccessibleInterface* childAt(int x, int y) const override {
    for (auto thing = below.rbegin(); thing != below.rend(); ++thing)
      if ((*thing)->rect().contains(x, y)) return (*thing)->shown();
    return nullptr;
  }
  // A text field speaks for itself: it has the text, the cursor and the selection.
  QAccessibleInterface* shown() {
    QWidget* native = element && (said.role == Role::field || said.role == Role::native)
                          ? speech.surface.nativeOf(*element)
                          : nullptr;
    if (!native) return this;
    native->setAccessibleName(QString::fromStdString(said.label));
    native->setAccessibleDescription(QString::fromStdString(said.hint));
    return QAccessible::queryAccessibleInterface(native);
  }

  QRect rect() const override {
    const Rect& r = said.place;
    return QRect(speech.surface.mapToGlobal(QPoint(int(r.x), int(r.y))), QSize(int(r.w), int(r.h)));
  }
  QAccessible::Role role() const override { return said.heading ? QAccessible::Heading : roleOf(said.role); }
  QString text(QAccessible::Text which) const override {
    if (which == QAccessible::Name) return QString::fromStdString(said.label);
    if (which == QAccessible::Value) return QString::fromStdString(said.value);
    if (which != QAccessible::Description) return {};
    const bool both = !said.value.empty() && !said.hint.empty();
    return QString::fromStdString(said.value + (both ? ". " : "") + said.hint);
  }
  void setText(QAccessible::Text, const QString&) override {}
  QAccessible::State state() const override {
    QAccessible::State s;
    s.disabled = !said.enabled;
    s.focusable = said.pressable || said.role == Role::field;
    s.focused = said.focused;
    s.selectable = s.selected = said.selected;
    s.checkable = said.checked.has_value();
    s.checked = said.checked.value_or(false);
    s.expandable = said.expanded.has_value();
    s.expanded = said.expanded.value_or(false);
    s.collapsed = said.expanded.has_value() && !*said.expanded;
    s.invalid = !element;
    s.offscreen = said.place.empty();
    return s;
  }

  void* interface_cast(QAccessible::InterfaceType type) override {
    if (type == QAccessible::ActionInterface) return static_cast<QAccessibleActionInterface*>(this);
    if (type == QAccessible::ValueInterface && number()) return static_cast<QAccessibleValueInterface*>(this);
    return nullptr;
  }
  QStringList actionNames() const override {
    QStringList names;
    if (said.pressable) names << pressAction();
    if (said.raise) names << increaseAction() << decreaseAction();
    for (const SpokenAction& action : said.actions) names << QString::fromStdString(action.name);
    return names;
  }
  void doAction(const QString& name) override {
    if (!element || !said.enabled) return;
    if (name == pressAction() && said.pressable)
      element->tree.input().press(*element, said.run);
    else if (name == increaseAction() && said.raise)
      said.raise();
    else if (name == decreaseAction() && said.lower)
      said.lower();
    else
      for (const SpokenAction& action : said.actions)
        if (name.toStdString() == action.name) return Action(action.run)();
  }
  QStringList keyBindingsForAction(const QString&) const override { return {}; }

  // "42%", "42 percent"
  bool number() const {
    return (said.role == Role::slider || said.role == Role::progress || said.role == Role::stepper) &&
           !said.value.empty() && std::isdigit(uint8_t(said.value[0]));
  }
  QVariant currentValue() const override { return std::strtod(said.value.c_str(), nullptr); }
  void setCurrentValue(const QVariant& value) override {
    const Action& way = value.toDouble() > currentValue().toDouble() ? said.raise : said.lower;
    if (way) way();
  }
  QVariant maximumValue() const override { return 100; }
  QVariant minimumValue() const override { return 0; }
  QVariant minimumStepSize() const override { return 1; }
};

// --- The window

class SpeakingWindow final : public QAccessibleWidget {
 public:
  explicit SpeakingWindow(SurfaceWidget& surface)
      : QAccessibleWidget(&surface, surface.isWindow() ? QAccessible::Window : QAccessible::Dialog),
        surface_(surface) {}

  // Of a window with a sheet there is only that.
  QAccessibleInterface* parent() const override {
    return surface_.isWindow() ? QAccessibleWidget::parent() : QAccessible::queryAccessibleInterface(surface_.window());
  }
  int childCount() const override { return sheet() ? 1 : int(things().size()); }
  QAccessibleInterface* child(int i) const override {
    if (sheet()) return i == 0 ? sheet() : nullptr;
    return i >= 0 && size_t(i) < things().size() ? things()[size_t(i)]->shown() : nullptr;
  }
  int indexOfChild(const QAccessibleInterface* child) const override {
    if (sheet()) return child == sheet() ? 0 : -1;
    for (size_t i = 0; i < things().size(); ++i)
      if (things()[i]->shown() == child) return int(i);
    return -1;
  }
  QAccessibleInterface* childAt(int x, int y) const override {
    if (sheet()) return sheet();
    for (auto thing = things().rbegin(); thing != things().rend(); ++thing)
      if ((*thing)->rect().contains(x, y)) return (*thing)->shown();
    return nullptr;
  }
  QAccessibleInterface* focusChild() const override {
    if (sheet()) return sheet()->focusChild();
    const auto look = [](const auto& self, const std::vector<Thing*>& among) -> Thing* {
      for (Thing* thing : among) {
        if (thing->said.focused) return thing;
        if (Thing* found = self(self, thing->below)) return found;
      }
      return nullptr;
    };
    Thing* found = look(look, things());
    return found ? found->shown() : nullptr;
  }
  QString text(QAccessible::Text which) const override {
    const std::string& announced = surface_.speech().announced;
    return which == QAccessible::Description && !announced.empty() ? QString::fromStdString(announced)
                                                                   : QAccessibleWidget::text(which);
  }

 private:
  QAccessibleInterface* sheet() const { return QAccessible::queryAccessibleInterface(surface_.uppermostSheet()); }
  const std::vector<Thing*>& things() const {
    surface_.speech().update();
    return surface_.speech().top;
  }
  SurfaceWidget& surface_;
};

static QAccessibleInterface* speaking(const QString&, QObject* object) {
  auto* surface = qobject_cast<SurfaceWidget*>(object);  // the web engine's objects have no type for dynamic_cast
  return surface ? new SpeakingWindow(*surface) : nullptr;
}

// --- Following the tree

Speech::Speech(SurfaceWidget& s) : surface(s) {
  [[maybe_unused]] static const bool installed = [] {
    QAccessible::installFactory(speaking);
    return true;
  }();
}

Speech::~Speech() {
  for (auto& [what, thing] : things_) QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(thing));
}

void Speech::changed() {
  stale_ = true;
  if (!QAccessible::isActive() || std::exchange(due_, true)) return;
  QMetaObject::invokeMethod(
      &surface,
      [this] {
        due_ = false;
        update();
      },
      Qt::QueuedConnection);
}

void Speech::update() {
  if (!surface.tree() || !std::exchange(stale_, false)) return;
  ++round_;
  std::vector<Thing*> now;
  for (const Spoken& s : semantics(surface.tree()->root()).children) now.push_back(sync(s, nullptr));
  top = std::move(now);
  for (auto thing = things_.begin(); thing != things_.end();) {
    if (thing->second->round == round_) {
      ++thing;
      continue;
    }
    thing->second->element = nullptr;
    QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(thing->second));
    thing = things_.erase(thing);
  }
}

Thing* Speech::sync(const Spoken& s, Thing* parent) {
  Thing*& thing = things_[{s.element, s.run}];
  const bool fresh = !thing;
  if (fresh) {
    thing = new Thing(*this, s.element);
    QAccessible::registerAccessibleInterface(thing);
  }
  Thing* const now = thing;
  const Spoken before = std::exchange(now->said, s);
  now->said.children.clear();
  now->above = parent, now->round = round_;
  std::vector<Thing*> below;
  for (const Spoken& child : s.children) below.push_back(sync(child, now));
  now->below = std::move(below);

  if (!QAccessible::isActive()) return now;
  const auto tell = [now](QAccessible::Event type) {
    QAccessibleEvent event(now->shown(), type);
    QAccessible::updateAccessibility(&event);
  };
  if (fresh) tell(QAccessible::ObjectCreated);
  if (!fresh && before.label != s.label) tell(s.live ? QAccessible::Alert : QAccessible::NameChanged);
  if (!fresh && before.value != s.value) {
    QAccessibleValueChangeEvent event(now, now->currentValue());
    QAccessible::updateAccessibility(&event);
  }
  if (s.focused && !before.focused) tell(QAccessible::Focus);
  if (s.selected && !before.selected) tell(QAccessible::SelectionAdd);
  if (before.checked != s.checked || before.enabled != s.enabled || before.expanded != s.expanded) {
    QAccessible::State changed;
    changed.checked = before.checked != s.checked, changed.disabled = before.enabled != s.enabled;
    changed.expanded = before.expanded != s.expanded;
    QAccessibleStateChangeEvent event(now, changed);
    QAccessible::updateAccessibility(&event);
  }
  return now;
}

// Qt 6.4 has no announcements; an alert of the window reads its description.
void Speech::announce(const std::string& text) {
  announced = text;
  if (!QAccessible::isActive()) return;
  for (const auto type : {QAccessible::DescriptionChanged, QAccessible::Alert}) {
    QAccessibleEvent event(&surface, type);
    QAccessible::updateAccessibility(&event);
  }
}

}  // namespace view
