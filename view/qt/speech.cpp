#include "view/qt/speech.h"

#include <QAccessible>
#include <QAccessibleWidget>
#include <QApplication>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTimer>
#include <QWindow>
#include <charconv>

#include "view/input.h"
#include "view/qt/line_speech.h"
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

// Screen readers tell by themselves which row, tab or radio button is selected, but not which of several buttons.
static bool chosen(const Spoken& s) { return s.role == Role::button && s.selected; }

// Voices read "3½" as "31/2".
static QString aloud(const std::string& words) {
  static const QRegularExpression and_half("(?<=\\d)½");
  return QString::fromStdString(words).replace(and_half, ".5");
}

// One element. It may outlive that until the tree is read again.
class Thing final : public QAccessibleInterface, public QAccessibleActionInterface, public QAccessibleValueInterface {
 public:
  Thing(Speech& s, Element* e) : speech(s), element(e) {}

  Speech& speech;
  Element* const element;
  Spoken said{};  // without its children
  Thing* above = nullptr;
  std::vector<Thing*> below{};
  unsigned born = 0, round = 0;
  bool live = false;    // or within something that is
  bool notice = false;  // stands for nothing in the window: only tells something
  std::string words{};  // of what is live, as last announced
  bool stale = false;   // readers keep a name and description until they are told of others

  bool isValid() const override { return true; }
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
    QWidget* native =
        said.role == Role::field || said.role == Role::native ? speech.surface.nativeOf(*element) : nullptr;
    if (!native) return this;
    // Each of these tells a change, after which a screen reader asks again.
    const QString name = aloud(said.label), hint = aloud(said.hint);
    if (native->accessibleName() != name) native->setAccessibleName(name);
    if (native->accessibleDescription() != hint) native->setAccessibleDescription(hint);
    return QAccessible::queryAccessibleInterface(native);
  }

  QRect rect() const override {
    const Rect r = speech.placeOf(*this);
    return QRect(speech.surface.mapToGlobal(QPoint(int(r.x), int(r.y))), QSize(int(r.w), int(r.h)));
  }
  QAccessible::Role role() const override {
    return notice ? QAccessible::Notification : said.heading ? QAccessible::Heading : roleOf(said.role);
  }
  QString text(QAccessible::Text which) const override {
    if (which == QAccessible::Name) return aloud(said.label + (named() ? ", " + said.value : ""));
    if (which == QAccessible::Value) return aloud(said.value);
    if (which != QAccessible::Description) return {};
    std::string words = isNumber() || said.checked || named() ? "" : said.value;  // else it is said twice
    for (const std::string& more : {std::string(chosen(said) ? "selected" : ""), said.hint})
      if (!more.empty()) words += (words.empty() ? "" : ". ") + more;
    return aloud(words);
  }
  void setText(QAccessible::Text, const QString&) override {}
  QAccessible::State state() const override {
    QAccessible::State s;
    s.disabled = !said.enabled;
    s.focusable = said.pressable || said.focused || said.raise || said.role == Role::field;
    s.focused = said.focused;
    s.selectable = s.selected = said.selected;
    s.checkable = said.checked.has_value();
    s.checked = said.checked.value_or(false);
    s.expandable = said.expanded.has_value();
    s.expanded = said.expanded.value_or(false);
    s.collapsed = said.expanded.has_value() && !*said.expanded;
    s.offscreen = !notice && speech.placeOf(*this, true).empty();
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
    if (!speech.keeps(this) || !said.enabled) return;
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

  // Readers say the description only of what has the focus. What never has it, as a page with its text, is called by
  // its value, too.
  bool named() const {
    const bool rests = said.role == Role::group || said.role == Role::image || said.role == Role::text;
    return rests && !said.raise && !said.label.empty() && !said.value.empty();
  }

  // "42", "42%", "42 percent", and that of "Chapter 3 · 42%". What has other words is also part of the description.
  std::optional<double> number() const {
    if (said.role != Role::slider && said.role != Role::progress && said.role != Role::stepper) return {};
    double number = 0;
    const char* const start = said.value.data() + (hasMoreWords() ? said.value.rfind(dot) + dot.size() : 0);
    const char* const end = said.value.data() + said.value.size();
    const auto [rest, error] = std::from_chars(start, end, number);
    const std::string_view unit(rest, end);
    if (error != std::errc() || (!unit.empty() && unit != "%" && unit != " percent")) return {};
    return number;
  }
  bool isNumber() const { return number() && !hasMoreWords(); }
  bool hasMoreWords() const { return said.value.contains(dot); }
  static constexpr std::string_view dot = " · ";
  QVariant currentValue() const override { return number().value_or(0); }
  void setCurrentValue(const QVariant& value) override {
    if (!speech.keeps(this)) return;
    const Action way = value.toDouble() > currentValue().toDouble() ? said.raise : said.lower;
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

  QString text(QAccessible::Text which) const override {
    if (which == QAccessible::Name) things();  // they name a sheet
    return QAccessibleWidget::text(which);
  }
  // Of a window with a sheet there is only that.
  QAccessibleInterface* parent() const override {
    return surface_.isWindow() ? QAccessibleWidget::parent() : QAccessible::queryAccessibleInterface(surface_.window());
  }
  int childCount() const override { return (sheet() ? 1 : int(things().size())) + int(notices().size()); }
  QAccessibleInterface* child(int i) const override {
    if (i < 0 || i >= childCount()) return nullptr;
    const size_t notice = size_t(i) - (sheet() ? 1 : things().size());
    if (notice < notices().size()) return notices()[notice];
    return sheet() ? sheet() : things()[size_t(i)]->shown();
  }
  int indexOfChild(const QAccessibleInterface* child) const override {
    for (int i = 0; i < childCount(); ++i)
      if (this->child(i) == child) return i;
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

 private:
  QAccessibleInterface* sheet() const { return QAccessible::queryAccessibleInterface(surface_.uppermostSheet()); }
  const std::vector<Thing*>& things() const {
    surface_.speech().update();
    return surface_.speech().top;
  }
  const std::vector<Thing*>& notices() const { return surface_.speech().notices; }
  SurfaceWidget& surface_;
};

static QAccessibleInterface* speaking(const QString&, QObject* object) {
  if (auto* line = qobject_cast<QLineEdit*>(object)) return speakingLine(*line);
  auto* surface = qobject_cast<SurfaceWidget*>(object);  // the web engine's objects have no type for dynamic_cast
  return surface ? new SpeakingWindow(*surface) : nullptr;
}

// --- Following the tree

constexpr std::chrono::seconds notice_lasts(10);  // for a reader that asks late

static void tell(Thing* thing, QAccessible::Event type) {
  QAccessibleEvent event(thing->shown(), type);
  QAccessible::updateAccessibility(&event);
}
static void forget(Thing* thing) { QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(thing)); }

// A web page hands the keys on to a widget without words, from where readers don't find its text.
static void focusPage(QWidget& view) {
  QAccessibleInterface* const all = QAccessible::isActive() ? QAccessible::queryAccessibleInterface(&view) : nullptr;
  QAccessibleInterface* const page = all ? all->child(0) : nullptr;
  if (!page) return;
  QAccessibleEvent event(page, QAccessible::Focus);
  QAccessible::updateAccessibility(&event);
}

// Where a menu or popover takes the keys from a window or gives them back, Qt tells that the window has come to the
// front, and readers said its name with each menu.
class InFront final : public QObject {
 public:
  explicit InFront(QApplication& app) : QObject(&app) {
    connect(&app, &QApplication::applicationStateChanged, this, [this] { front_ = nullptr; });
  }
  bool eventFilter(QObject* object, QEvent* e) override {
    const bool comes = e->type() == QEvent::FocusIn, goes = e->type() == QEvent::FocusOut;
    if (!(comes || goes) || !object->isWindowType() || static_cast<QWindow*>(object)->type() == Qt::Popup) return false;
    if (object->inherits("QQuickWindow")) return false;  // a web page's own, which nobody sees
    if (goes && static_cast<QFocusEvent*>(e)->reason() == Qt::PopupFocusReason) return true;
    return std::exchange(front_, comes ? object : nullptr) == object && comes;
  }

 private:
  const QObject* front_ = nullptr;
};

Speech::Speech(SurfaceWidget& s) : surface(s) {
  [[maybe_unused]] static const bool installed = [] {
    QAccessible::installFactory(speaking);
    qApp->installEventFilter(new InFront(*qApp));
    return true;
  }();
  // Qt tells that the window has the focus, not what has it there.
  // The surface gives the focus away when it ends, after this has.
  QObject::connect(qApp, &QApplication::focusChanged, &s, [this, own = &s](const QWidget*, const QWidget* now) {
    if (now == own) focusCame();
    QWidget* const page = now ? now->parentWidget() : nullptr;
    if (page && page->focusProxy() == now && own->isAncestorOf(page))
      QMetaObject::invokeMethod(page, [page] { focusPage(*page); }, Qt::QueuedConnection);
  });
}

Speech::~Speech() {
  for (Thing* notice : notices) forget(notice);
  for (auto& [what, thing] : things_) forget(thing);
}

void Speech::focusCame() {
  focus_came_ = true;
  changed();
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

// Of all but lists, as the sidebar.
static const Thing* firstHeading(const std::vector<Thing*>& among) {
  for (const Thing* thing : among) {
    if (thing->said.role == Role::list) continue;
    if (thing->said.heading) return thing;
    if (const Thing* const found = firstHeading(thing->below)) return found;
  }
  return nullptr;
}

void Speech::update() {
  if (!surface.tree() || !std::exchange(stale_, false)) return;
  ++round_;
  const Thing* const focused = std::exchange(focused_, nullptr);
  std::vector<Thing*> now;
  for (const Spoken& s : semantics(surface.tree()->root()).children) now.push_back(sync(s, nullptr));
  top = std::move(now);
  for (auto thing = things_.begin(); thing != things_.end();) {
    if (thing->second->round == round_) {
      ++thing;
      continue;
    }
    forget(thing->second);
    thing = things_.erase(thing);
  }
  const bool came = std::exchange(focus_came_, false), moved = came || focused_ != focused;
  if (moved) untitled_ = !focused_;
  // Its words may come later than the rest of a page.
  if (const Thing* const heading = firstHeading(top); heading && !heading->said.label.empty()) {
    const QString name = heading->text(QAccessible::Name);
    if (surface.kind() == SurfaceKind::sheet && surface.accessibleName() != name)
      surface.setAccessibleName(name);  // each tells a change
    // A page that comes up says its title, unless the keys have moved with it: to its row in the sidebar. A window that
    // opens is called by its own name first, when it comes to the front: isActiveWindow() says so too early on
    // Wayland.
    const bool isInFront = QApplication::activeWindow() == surface.window() || surface.windowType() == Qt::Popup;
    const std::pair now(heading->born, heading->said.label), before = isInFront ? std::exchange(title_, now) : now;
    const bool says = untitled_ ? now != before : !moved && now.second != before.second;
    const bool is_said = std::ranges::count(announced_, now.second) ||  // it may be live
                         opens() || (before.second.empty() && surface.windowTitle().toStdString() == now.second);
    if (says && !is_said) announced_.push_back(now.second);
    if (says) untitled_ = false;
  }
  // Who is told may ask for anything, so all stands by now. What is announced comes last, or the focus would cut it
  // off.
  const Role role = focused_ ? focused_->said.role : Role::native;
  const bool is_field = role == Role::field;  // tells it by itself, but not when a menu above it has closed
  const QWidget* const keys = is_field ? surface.nativeOf(*focused_->element) : &surface;
  if (role != Role::native && (is_field ? came : moved) && keys && keys->hasFocus()) {  // no sheet above has them
    if (std::exchange(focused_->stale, false))
      for (const auto type : {QAccessible::NameChanged, QAccessible::DescriptionChanged}) tell(focused_, type);
    tell(focused_, QAccessible::Focus);
  }
  for (const Action& f : std::exchange(news_, {})) f();
  for (const std::string& words : std::exchange(announced_, {})) announce(words);
}

bool Speech::opens() const { return round_ == 1 && surface.kind() == SurfaceKind::sheet; }

Thing* Speech::sync(const Spoken& s, Thing* parent) {
  Thing*& thing = things_[{s.element, s.run}];
  const bool fresh = !thing;
  if (fresh) {
    thing = new Thing(*this, s.element);
    thing->born = round_;
    QAccessible::registerAccessibleInterface(thing);
  }
  Thing* const now = thing;
  const Spoken before = std::exchange(now->said, s);
  now->said.children.clear();
  now->above = parent, now->round = round_;
  now->live = s.live || (parent && parent->live);
  if (s.live && !(parent && parent->live)) {
    const std::string words = wordsOf(s) + (s.value.empty() ? "" : ", " + s.value);
    const bool is_said = s.heading && opens();
    if (std::exchange(now->words, words) != words && !words.empty() && !is_said) announced_.push_back(words);
  } else {
    now->words.clear();  // live again, it is news again
  }
  std::vector<Thing*> below;
  for (const Spoken& child : s.children) below.push_back(sync(child, now));
  now->below = std::move(below);

  if (s.focused) focused_ = now;
  if (!QAccessible::isActive()) return now;
  const auto note = [this, now](QAccessible::Event type) { news_.push_back([now, type] { tell(now, type); }); };
  if (s.role == Role::field || s.role == Role::native)
    news_.push_back([now] { now->shown(); });  // named before it tells that it has the focus
  if (fresh) {                                 // with all that is in it
    if (round_ > 1 && !(parent && parent->born == round_)) note(QAccessible::ObjectCreated);
    return now;
  }
  // Of what has the focus it is said: Qt 6.4 doesn't tell readers how a name or description has changed.
  const bool stands = s.focused && before.focused && !focus_came_ && surface.hasFocus();  // else all of it is said
  if (before.label != s.label && stands && !now->live)
    announced_.push_back(s.label), now->stale = true;
  else if (before.label != s.label || (now->named() && before.value != s.value))
    note(QAccessible::NameChanged);
  const std::string news = s.value != before.value ? s.value : chosen(s) && !chosen(before) ? "selected" : "";
  if (s.focused && !news.empty() && !s.checked && !now->live && !now->isNumber() && surface.hasFocus())
    announced_.push_back(news), now->stale = true;
  else if (before.value != s.value || before.hint != s.hint || chosen(before) != chosen(s))
    news_.push_back([now] {
      if (!now->isNumber()) tell(now, QAccessible::DescriptionChanged);
      if (!now->number()) return;
      QAccessibleValueChangeEvent event(now, now->currentValue());
      QAccessible::updateAccessibility(&event);
    });
  if (s.selected && !before.selected) note(QAccessible::SelectionAdd);
  QAccessible::State changed;
  changed.checked = before.checked != s.checked, changed.disabled = before.enabled != s.enabled;
  changed.expanded = before.expanded != s.expanded;
  if (changed.checked || changed.disabled || changed.expanded)
    news_.push_back([now, changed] {
      QAccessibleStateChangeEvent event(now, changed);
      QAccessible::updateAccessibility(&event);
    });
  return now;
}

// An element may have gone when a screen reader still asks for it.
bool Speech::keeps(const Thing* thing) {
  surface.turn();
  stale_ = true;  // what has only been evaluated anew says the same, with other actions
  update();
  return std::ranges::any_of(things_, [thing](const auto& each) { return each.second == thing; });
}

Rect Speech::placeOf(const Thing& thing, bool in_sight) const {
  if (stale_ || thing.notice) return thing.said.place;
  const Input& input = thing.element->tree.input();
  if (in_sight) return input.seenPlace(*thing.element);
  return thing.said.run < 0 ? input.canvasPlace(*thing.element) : input.runs().runPlace(*thing.element, thing.said.run);
}

// Qt 6.4 has no announcements, but readers speak a notification that comes up. One within a sheet would wait until all
// of that is read, so its window tells it.
void Speech::announce(const std::string& text) {
  if (!QAccessible::isActive() || !surface.tree()) return;
  if (auto* const window = qobject_cast<SurfaceWidget*>(surface.window()); window && window != &surface)
    return window->speech().announce(text);
  auto* const notice = new Thing(*this, &surface.tree()->root());
  notice->notice = true;
  notice->said.label = text;
  QAccessible::registerAccessibleInterface(notice);
  notices.push_back(notice);
  tell(notice, QAccessible::ObjectShow);
  QTimer::singleShot(notice_lasts, &surface, [this, notice] {
    std::erase(notices, notice);
    forget(notice);
  });
}

}  // namespace view
