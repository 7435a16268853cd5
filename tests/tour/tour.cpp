/*
 * Works the running program from inside its own process, as a reader with eyes, hands and ears,
 * and throws when something doesn't come about. A step looks for a name in what the uppermost page
 * tells a screen reader, then acts on the element behind it. Nearly all steps go through until,
 * which lets the program run, checks the windows for faults and asks again until the step succeeds
 * or a minute is over. The chosen window is shared by all steps. Pictures are compared with what
 * the program draws, to find menus and sheets that the screen doesn't show.
 */
#include "tests/tour/tour.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QFileDialog>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QKeyEvent>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QProcess>
#include <QScreen>
#include <QTimer>
#include <QWindow>
#include <fstream>
#include <stdexcept>

#include "app/ui/design/tokens.h"
#include "tests/tour/ears.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/present.h"
#include "view/probe.h"
#include "view/qt/services.h"
#include "view/qt/surface.h"

namespace tour {
namespace {

using namespace std::chrono_literals;
using view::Role;
using view::Spoken;
using Fits = std::function<bool(const Spoken&)>;

// --- Eyes

std::vector<view::SurfaceWidget*> windows() {
  std::vector<view::SurfaceWidget*> all;
  for (QWidget* widget : QApplication::topLevelWidgets())
    if (auto* each = dynamic_cast<view::SurfaceWidget*>(widget))
      if (each->isVisible() && each->kind() == view::SurfaceKind::window) all.push_back(each);
  return all;
}

view::SurfaceWidget* titled(const std::string& title) {
  for (auto* each : windows())
    if (each->windowTitle().toStdString() == title) return each;
  return nullptr;
}

// Turns null by itself when the window is deleted, which lets front fall back to the main window.
QPointer<view::SurfaceWidget> chosen;

// The window that steps act on. When the chosen one is closed or hidden, the choice returns to the
// main window without a word, so later steps go there.
view::SurfaceWidget& front() {
  if (!chosen || !chosen->isVisible()) chosen = titled("Quarrendel");
  if (!chosen) throw std::runtime_error("the main window has gone");
  return *chosen;
}

// A sheet hides what it covers from the steps: while one is open, names on the page beneath are
// not found. The default is worked out at each call, so it follows the chosen window.
view::Tree& uppermost(view::SurfaceWidget& window = front()) {
  view::Tree* const sheet = window.tree()->presenter().top();
  return sheet ? *sheet : *window.tree();
}

// Goes depth first and tries a parent before its children. The result points into the tree that
// was passed in and is valid only as long as that tree.
const Spoken* first(const Spoken& from, const Fits& fits) {
  if (fits(from)) return &from;
  for (const Spoken& child : from.children)
    if (const Spoken* found = first(child, fits)) return found;
  return nullptr;
}

// A whole name goes before a beginning.
std::optional<Spoken> see(const std::string& name, const Fits& fits = {}) {
  // The tree of names is made anew at each call and ends with it, so the find is returned as a
  // copy. Its element still belongs to the live page; callers use it at once and look again in the
  // next round.
  const Spoken all = view::semantics(uppermost().root());
  for (const bool whole : {true, false})
    if (const Spoken* found = first(all, [&](const Spoken& s) {
          // With "Save" asked for, a button "Save" wins over "Save and Share" even if that stands
          // first. Tags count only as a whole. If the whole name is there but does not fit, the
          // second round may still take a beginning.
          return (whole ? s.label == name || s.tag == name : s.label.starts_with(name)) && (!fits || fits(s));
        }))
      return *found;
  return {};
}

// Blocks without a limit and lets no events through meanwhile. Only the standard output comes
// back; a program that can't be started gives an empty answer.
QByteArray told_by(const QString& program, const QStringList& words) {
  QProcess process;
  process.start(program, words);
  process.waitForFinished(-1);
  return process.readAllStandardOutput();
}

bool has_sway() {
  return QGuiApplication::platformName().startsWith("wayland") && qEnvironmentVariableIsSet("SWAYSOCK");
}

// The process id is compared too, since another program may have a window of the same title. Tiled
// and floating windows hang under different keys, and both are searched; an empty object means
// none.
QJsonObject titled(const QString& title, const QJsonObject& within) {
  if (within["pid"].toInt() == QCoreApplication::applicationPid() && within["name"] == title) return within;
  for (const char* kind : {"nodes", "floating_nodes"})
    for (const QJsonValue& each : within[kind].toArray())
      if (const QJsonObject found = titled(title, each.toObject()); !found.isEmpty()) return found;
  return {};
}

// On Wayland only the desktop knows where windows are, and only who sits before it moves them.
QJsonObject known_to_sway(const QWidget& window) {
  const QByteArray all = told_by("swaymsg", {"-r", "-t", "get_tree"});
  return titled(window.windowTitle(), QJsonDocument::fromJson(all).object());
}

// The desktop's number for the window is looked up at each call, by its title. Elsewhere than on
// sway nothing happens.
void ask_sway(const QWidget& window, const QString& to) {
  if (has_sway()) told_by("swaymsg", {QString("[con_id=%1] %2").arg(known_to_sway(window)["id"].toInt()).arg(to)});
}

// As the screen shows it. Null where the desktop keeps that to itself, as most with Wayland do.
QImage on_screen(const QRect& place) {
  if (!has_sway()) {
    // The place is in coordinates of the whole desktop, while the picture is taken of one screen,
    // so that screen's corner is taken off.
    const QPoint corner = place.topLeft() - front().screen()->geometry().topLeft();
    return front().screen()->grabWindow(0, corner.x(), corner.y(), place.width(), place.height()).toImage();
  }
  const QJsonObject window = known_to_sway(front())["rect"].toObject();
  // Qt's own position of the window is taken off and the desktop's put in its place. A menu 10 and
  // 20 pixels into a window that sway has at 40, 40 is photographed at 50, 60.
  const QPoint corner = place.topLeft() - front().pos() + QPoint(window["x"].toInt(), window["y"].toInt());
  const QString part = QString("%1,%2 %3x%4").arg(corner.x()).arg(corner.y()).arg(place.width()).arg(place.height());
  return QImage::fromData(told_by("grim", {"-t", "ppm", "-g", part, "-"}));
}

// Menus, popovers and tooltips.
std::vector<QWidget*> floating_windows() {
  std::vector<QWidget*> all;
  for (QWidget* widget : QApplication::topLevelWidgets())
    if (widget->isVisible() && (widget->windowType() == Qt::Popup || widget->windowType() == Qt::ToolTip))
      all.push_back(widget);
  return all;
}

// A menu may reach beyond the window, so the place grows to take in all that floats.
QRect whole_place() {
  QRect place = front().geometry();
  for (const QWidget* above : floating_windows()) place |= above->geometry();
  return place;
}

QImage photograph() {
  const QImage seen = on_screen(whole_place());
  // Where the screen can't be read, the window draws itself instead.
  return seen.isNull() ? front().grab().toImage() : seen;
}

// All that floats over the window or a page in it, as the program draws it, and transparent elsewhere.
QImage floating() {
  const QPoint corner = whole_place().topLeft();
  QImage all(whole_place().size(), QImage::Format_ARGB32_Premultiplied);
  all.fill(0);
  QPainter painter(&all);
  const QPixmap window = front().grab();
  QWidget* const sheet = front().uppermostSheet();
  // With a sheet open only the uppermost one is compared, as it may cover the rest. Otherwise it
  // is the children that bear the name "cover".
  for (const QWidget* part : sheet ? QList<QWidget*>{sheet} : front().findChildren<QWidget*>("cover")) {
    if (!part->isVisible()) continue;
    // A mask is taken piece by piece, so that the gaps between its parts stay transparent and are
    // not compared.
    for (const QRect& each : part->mask().isEmpty() ? part->rect() : part->mask()) {
      const QPoint at = part->mapTo(&front(), each.topLeft());
      painter.drawPixmap(front().mapToGlobal(at) - corner, window, QRect(at, each.size()));
    }
  }
  // Replaces pixels along with their transparency instead of blending. Where a menu is see-through
  // the result is too, and missing passes over it.
  painter.setCompositionMode(QPainter::CompositionMode_Source);
  for (QWidget* above : floating_windows()) {
    QImage own(above->size(), QImage::Format_ARGB32_Premultiplied);
    own.fill(0);
    // Without the flag for the window's background, a part that the menu doesn't paint stays
    // transparent.
    above->render(&own, {}, {}, QWidget::DrawChildren);
    painter.drawImage(above->pos() - corner, own);
  }
  return all;
}

// The part of what is drawn that is not to be seen.
double missing(const QImage& drawn, const QImage& seen) {
  int all = 0, other = 0;
  for (int y = 0; y < drawn.height(); ++y)
    for (int x = 0; x < drawn.width(); ++x) {
      const QRgb a = drawn.pixel(x, y), b = seen.pixel(x, y);
      if (qAlpha(a) < 255) continue;  // as a shadow
      ++all;
      // Adds one for a pixel whose three differences together exceed 48. Grey 200 against 184
      // gives exactly 48 and passes; against 183 it gives 51 and counts.
      other += std::abs(qRed(a) - qRed(b)) + std::abs(qGreen(a) - qGreen(b)) + std::abs(qBlue(a) - qBlue(b)) > 48;
    }
  // With no opaque pixel at all the share is 0, not a division by zero.
  return double(other) / std::max(all, 1);
}

bool is_nameless_control(const Spoken& s) {
  // Kinds that need a name even when they can't be pressed.
  static constexpr Role controls[] = {Role::field, Role::slider, Role::stepper, Role::toggle,
                                      Role::menu,  Role::row,    Role::table};
  return s.label.empty() && (s.pressable || std::ranges::count(controls, s.role));
}

// Asks the parents as well, since whatever lies in a sideways scroller may rightly reach beyond
// the window.
bool scrolls_sideways(const view::Element& e) {
  const auto* scroll = e.find<view::ScrollAttribute>();
  return (scroll && scroll->axis != view::Axis::vertical) || (e.parent && scrolls_sideways(*e.parent));
}

// Progress with a value is a bar that shows how far something is; without one it is a spinner.
bool is_loading(const Spoken& s) {
  return (s.role == Role::progress && s.value.empty()) || s.label.starts_with("Loading");
}

// What stands beside a warning sign, and what says that something has failed.
void gather_errors(view::Element& e, std::vector<std::string>& errors) {
  if (e.skipped) return;
  // Climbs from the sign to the nearest surroundings that have something to say, so the error is
  // reported with the words beside it.
  if (const auto* icon = e.find<view::IconAttribute>(); icon && icon->symbol.starts_with("exclamationmark"))
    for (view::Element* around = e.above(); around; around = around->above())
      if (const Spoken said = view::semantics(*around); !said.children.empty()) {
        errors.push_back(view::describe(said));
        break;
      }
  // Only the beginning of a text counts, so the same words in the middle of a sentence are no
  // failure. Both forms of the apostrophe occur.
  if (const auto* text = e.find<view::TextAttribute>(); text && !text->runs.empty())
    for (const char* words : {"Something went wrong", "Couldn't", "Couldn’t", "Could not"})
      if (text->runs[0].text.starts_with(words)) errors.push_back(text->runs[0].text);
  for (auto& child : e.children) gather_errors(*child, errors);
}

// Runs of white space become one space, so a line break doesn't keep two texts from matching.
std::string lower(const std::string& text) { return QString::fromStdString(text).simplified().toLower().toStdString(); }

// Texts in sight of which a screen reader finds nothing, but for those of pictures and examples.
void gather_unheard(view::Element& e, const std::string& found, std::vector<std::string>& unheard) {
  bool silent = e.skipped;
  // Silence with a label of its own is no silence, as the label is read instead.
  e.node->each<view::SpeakAttribute>([&](const view::SpeakAttribute& a) { silent |= a.silent && !a.label; });
  if (silent) return;
  if (const auto* text = e.find<view::TextAttribute>(); text && !e.style->redacted) {
    std::string words;
    for (const view::Run& run : text->runs) words += run.masked ? "" : run.text;
    for (const std::string_view mark : {"\u2068", "\u2069"})  // around names of either direction
      for (size_t at = words.find(mark); at != words.npos; at = words.find(mark)) words.erase(at, mark.size());
    // Whatever is scrolled out of sight is left out; only what a sighted reader could see now must
    // be found.
    if (!found.contains(lower(words)) && !e.tree.input().seenPlace(e).empty()) unheard.push_back(words);
  }
  for (auto& child : e.children) gather_unheard(*child, found, unheard);
}

const Spoken* with_focus(const Spoken& from) {
  return first(from, [](const Spoken& s) { return s.focused; });
}

// --- Hands

void pass(std::chrono::milliseconds time) {
  // A loop of its own keeps the program alive during the wait: timers, drawing and answers go on.
  QEventLoop loop;
  QTimer::singleShot(time, &loop, &QEventLoop::quit);
  loop.exec();
}

// Scrolled to, as a reader would.
std::optional<view::Point> middle_of(const std::optional<Spoken>& thing) {
  if (!thing) return {};
  bringIntoSight(*thing->element);
  // The middle is that of the visible part. If 50 pixels from x 100 on can be seen, the point is
  // at 125, however wide the thing is. Nothing visible gives no point, and the caller tries again.
  const view::Rect seen = uppermost().input().seenPlace(*thing->element);
  if (seen.empty()) return {};
  return view::Point{seen.x + seen.w / 2, seen.y + seen.h / 2};
}

void mouse(QWidget& to, QEvent::Type type, QPoint on_screen) {
  // As Qt has it, a move names no button as its cause but tells that the left one is down, while a
  // release names the button and tells that none is down any more.
  QMouseEvent event(type, to.mapFromGlobal(on_screen), on_screen,
                    type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                    type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
  QApplication::sendEvent(&to, &event);
}

void strike(QKeyCombination key, const QString& text) {
  // An open menu or popover takes the keys before the window does. Without a focus inside, the
  // popup or window itself gets them.
  QWidget* const popup = QApplication::activePopupWidget();
  QWidget* const within = popup ? popup : &front();
  QWidget* const to = within->focusWidget() ? within->focusWidget() : within;
  QKeyEvent event(QEvent::KeyPress, key.key(), key.keyboardModifiers(), text);
  QApplication::sendEvent(to, &event);
}

}  // namespace

Tour::Tour(local::LocalService& s, local::Hub& r, std::filesystem::path f, std::filesystem::path pictures)
    : service(s), readers(r), folder(std::move(f)), pictures_(std::move(pictures)) {}

// Looks at all visible windows, not only the chosen one, since a fault may show in either program.
// until calls this in each round, so an error ends a tour even when no step asks for it.
void Tour::check() const {
  for (auto* window : windows()) {
    view::Element& root = uppermost(*window).root();
    const Spoken all = view::semantics(root);
    std::string fault;
    if (const Spoken* nameless = first(all, is_nameless_control)) fault = "no spoken name: " + describe(*nameless);
    std::vector<std::string> errors;
    gather_errors(root, errors);
    if (const Spoken* refusal = first(all, [](const Spoken& s) { return s.tag.starts_with("error"); }))
      errors.push_back(refusal->label);
    for (const std::string& error : errors)
      if (std::ranges::none_of(expected_, [&](const std::string& part) { return error.contains(part); }))
        fault = "an error shows: " + error;
    if (fault.empty()) continue;
    photograph().save(QString::fromStdString(pictures_.string() + "-FAILED.png"));
    throw std::runtime_error(fault + "\nin\n" + describe(all));
  }
}

// A caret that blinks is there again soon, and a spinner is small.
void Tour::find_floating() const {
  // With a scaled screen the pictures have other sizes than the widgets, and pixels could not be
  // compared one to one.
  if (front().devicePixelRatioF() != 1) return;
  for (const QDeadlineTimer patience(10s);; pass(100ms)) {
    const QImage drawn = floating(), seen = on_screen(whole_place());
    // Less than one opaque pixel in a thousand may differ: of 10,000 at most 9. A null picture is
    // accepted where the screen can't be read, but on sway it is tried again.
    if (seen.isNull() ? !has_sway() : missing(drawn, seen) < 0.001) return;
    if (!patience.hasExpired()) continue;
    seen.save(QString::fromStdString(pictures_.string() + "-FAILED.png"));
    drawn.save(QString::fromStdString(pictures_.string() + "-FAILED-drawn.png"));
    throw std::runtime_error("what floats over the window is not on the screen as it is drawn");
  }
}

// Repeats a condition for up to a minute. The condition may also act, as press does; it must
// return true in the round in which it has acted for good, because it is not asked again after
// that.
void Tour::until(const std::string& what, const std::function<bool()>& there) {
  for (const QDeadlineTimer patience(60s); !patience.hasExpired();) {
    // Time passes before the first look, so the effect of the step before is not missed.
    pass(20ms);
    check();
    // A page that still moves is not asked, so a step doesn't aim at something on its way
    // elsewhere.
    if (uppermost().resting() && there()) return;
  }
  photograph().save(QString::fromStdString(pictures_.string() + "-FAILED.png"));
  throw std::runtime_error("waits in vain for " + what + "; there is\n" + describe(semantics(uppermost().root())));
}

void Tour::begin() {
  if (!has_sway()) return;
  // Real keys go to whichever window the desktop has in front, so ours must be that one before
  // Shift is struck.
  until("a window that takes keys", [] { return front().isActiveWindow(); });
  strike_on_desktop("Shift_L");
}

void Tour::strike_on_desktop(const std::string& key) {
  // Only notes that a key has come and returns false, so the key goes on to where it belongs. As a
  // QObject it leaves the list of filters when it is destroyed.
  struct Feeling final : QObject {
    bool felt = false;
    bool eventFilter(QObject*, QEvent* event) override {
      felt |= event->type() == QEvent::KeyPress;
      return false;
    }
  } feeling;
  // Listens before the key is struck. The key itself is seen only in the rounds of until, since
  // told_by lets no events through.
  qApp->installEventFilter(&feeling);
  told_by("wtype", {"-k", QString::fromStdString(key)});
  until("a real key", [&] { return feeling.felt; });
}

// Entries are not taken out again, so an error that is expected once is allowed for the rest of
// the tour. Say it before the step whose wait would meet the error.
Tour& Tour::expect_error(const std::string& part) {
  expected_.push_back(part);
  return *this;
}

Tour& Tour::wait_for(const std::string& name) {
  until('"' + name + '"', [&] { return see(name).has_value(); });
  return *this;
}

Tour& Tour::wait_for_text(const std::string& name) {
  until("the text of \"" + name + '"',
        [&] { return see(name, [](const Spoken& s) { return !s.value.empty(); }).has_value(); });
  return *this;
}

// Is content at once if the name has not come yet. Where that matters, wait for the name first.
Tour& Tour::wait_until_gone(const std::string& name) {
  until("the end of \"" + name + '"', [&] { return !see(name); });
  return *this;
}

Tour& Tour::rest() {
  until("the end of all loading", [] { return !first(view::semantics(uppermost().root()), is_loading); });
  return *this;
}

Tour& Tour::go_on() {
  until("a screen on which nothing has failed", [] {
    std::vector<std::string> errors;
    gather_errors(uppermost().root(), errors);
    // Pressing "Try Again" does not end the wait: a later round must find the button gone, no
    // errors left and nothing loading.
    const auto again = see("Try Again", [](const Spoken& s) { return s.pressable && s.enabled; });
    if (again) uppermost().input().press(*again->element, again->run);
    return errors.empty() && !again && !first(view::semantics(uppermost().root()), is_loading);
  });
  return *this;
}

Tour& Tour::press(const std::string& name) {
  until('"' + name + "\" to press", [&] {
    const auto found = see(name, [](const Spoken& s) { return s.pressable && s.enabled; });
    if (found) bringIntoSight(*found->element);
    // If the element doesn't take the press, the next round finds it anew and tries again.
    return found && uppermost().input().press(*found->element, found->run);
  });
  return *this;
}

Tour& Tour::act(const std::string& name, const std::string& action) {
  // An action must be named in full, unlike the thing it belongs to, for which a beginning is
  // enough.
  const auto named = [&](const Spoken& s) { return std::ranges::find(s.actions, action, &view::SpokenAction::name); };
  until('"' + action + "\" of \"" + name + '"', [&] {
    const auto found = see(name, [&](const Spoken& s) { return s.enabled && named(s) != s.actions.end(); });
    if (found) named(*found)->run();
    return found.has_value();
  });
  return *this;
}

Tour& Tour::select(const std::string& row) {
  until("the row \"" + row + '"', [&] {
    // Rows are clicked with the pointer at a real place, so one that can't be brought into sight
    // is not selected.
    const auto at = middle_of(see(row, [](const Spoken& s) { return s.role == Role::row; }));
    if (!at) return false;
    for (const auto kind : {view::PointerEvent::press, view::PointerEvent::release})
      uppermost().input().pointer({.kind = kind, .at = *at});
    return true;
  });
  return *this;
}

Tour& Tour::point_at(const std::string& name) {
  until('"' + name + "\" to point at", [&] {
    const auto at = middle_of(see(name));
    if (at) uppermost().input().pointer({.kind = view::PointerEvent::hover, .at = *at});
    return at.has_value();
  });
  // Any visible tooltip will do; its text is not compared.
  until("the tooltip of \"" + name + '"',
        [] { return std::ranges::count(floating_windows(), Qt::ToolTip, &QWidget::windowType) > 0; });
  return *this;
}

Tour& Tour::menu(const std::string& name, const std::string& item) { return press(name).choose(item); }

Tour& Tour::context_menu(const std::string& name, const std::string& item) {
  until("the menu of \"" + name + '"', [&] {
    const auto at = middle_of(see(name));
    return at && uppermost().input().contextMenu(at);
  });
  return choose(item);
}

Tour& Tour::swipe(const std::string& name, double dx, double dy) {
  std::optional<view::Point> from;
  // The point is surely set afterwards, as until returns only when there is one and throws
  // otherwise.
  until('"' + name + "\" to swipe", [&] { return (from = middle_of(see(name))).has_value(); });
  const view::Point to{from->x + dx, from->y + dy};
  uppermost().input().touch({.kind = view::PointerEvent::press, .at = *from});
  uppermost().input().touch({.kind = view::PointerEvent::move, .at = to});
  pass(150ms);
  uppermost().input().touch({.kind = view::PointerEvent::release, .at = to});
  return *this;
}

// The finger goes down and is not lifted here; it is the lasting touch that brings up the menu.
Tour& Tour::long_press(const std::string& name) {
  until('"' + name + "\" to hold", [&] {
    const auto at = middle_of(see(name));
    return at && uppermost().input().touch({.kind = view::PointerEvent::press, .at = *at});
  });
  until("the menu of \"" + name + '"', [] { return qobject_cast<QMenu*>(QApplication::activePopupWidget()); });
  return *this;
}

Tour& Tour::long_press(const std::string& name, const std::string& item) { return long_press(name).choose(item); }

Tour& Tour::choose(const std::string& item) {
  // Follows submenus one by one. "Shelf > Read" is cut at 5: "Shelf" is chosen first, and then
  // what begins at 8, "Read".
  if (const std::size_t end = item.find(" > "); end != item.npos)
    return choose(item.substr(0, end)).choose(item.substr(end + 3));
  until('"' + item + "\" in the menu", [&] {
    auto* const open = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    for (QAction* action : open ? open->actions() : QList<QAction*>())
      if (action->isEnabled() && action->text().toStdString().starts_with(item)) {
        // Only marks the item. The Return below chooses it, as a reader at the keyboard would, and
        // opens the submenu if there is one.
        open->setActiveAction(action);
        return true;
      }
    return false;
  });
  return key("Return");
}

Tour& Tour::type(const std::string& field, const std::string& text) {
  until("the field \"" + field + '"', [&] {
    const auto found = see(field, [](const Spoken& s) { return s.role == Role::field && s.enabled; });
    if (!found) return false;
    bringIntoSight(*found->element);
    uppermost().input().focus(found->element);
    uppermost().input().typed(*found->element, text);
    return true;
  });
  return *this;
}

Tour& Tour::key(const std::string& keys) {
  until("a window that takes keys", [] {
    if (QApplication::activePopupWidget()) return true;
    if (!front().isActiveWindow()) front().activateWindow();  // Xvfb has no desktop that would
    return front().isActiveWindow();
  });
  // On sway an open menu gets its key from the desktop itself and not as an event made here.
  if (has_sway() && qobject_cast<QMenu*>(QApplication::activePopupWidget())) return strike_on_desktop(keys), *this;
  // Qt writes these keys shorter: "PageDown" becomes "PgDown" before it is read. Only the first
  // combination counts.
  const QKeyCombination key = QKeySequence(QString::fromStdString(keys).replace("Page", "Pg"))[0];
  strike(key, QString::fromStdString(view::keyPress(keys).text));
  return *this;
}

Tour& Tour::write(const std::string& text) {
  // Letter by letter, with the text alone to say what was typed and no key code that could be
  // taken for a shortcut.
  for (const QChar letter : QString::fromStdString(text)) strike(QKeyCombination(Qt::Key_unknown), letter);
  return *this;
}

Tour& Tour::tab_to(const std::string& name) {
  std::string passed;  // what Tab has led to
  until("Tab to reach \"" + name + '"', [&] {
    const Spoken all = view::semantics(uppermost().root());
    const Spoken* const now = with_focus(all);
    // Looks before it strikes, so no Tab is sent when the focus is there already.
    if (now && (now->label.starts_with(name) || now->tag == name)) return true;
    passed += now ? describe(*now) : "nothing\n";
    // Ends a walk that goes round in circles, and tells where it has been.
    if (std::ranges::count(passed, '\n') > 1000)
      throw std::runtime_error("Tab never reaches " + name + ", but\n" + passed);
    key("Tab");
    return false;
  });
  return *this;
}

// --- By ear

void Tour::take_in() {
  // Adds to the notes, which thus keep all that was said, while said_ holds only what no step has
  // used up.
  std::ofstream notes(pictures_.string() + ".txt", std::ios::app);
  for (std::string& line : heard()) {
    notes << line << '\n';
    said_.push_back(std::move(line));
  }
}

Tour& Tour::hear(const std::string& words) {
  until("a screen reader to say \"" + words + '"', [&] {
    take_in();
    const auto at = std::ranges::find_if(said_, [&](const std::string& line) { return line.contains(words); });
    if (at == said_.end()) return false;
    // What was said up to and including the match is used up. After "a", "b", "c" and a hear for
    // "b", only "c" is left, so steps must ask in the order of speaking.
    said_.erase(said_.begin(), at + 1);
    return true;
  });
  return *this;
}

Tour& Tour::listen(const std::string& name) {
  rest();
  // Silence means that half a second has brought no new line; otherwise the next round listens
  // again.
  until("silence while nobody touches the program", [&] {
    take_in();
    pass(500ms);
    const size_t before = said_.size();
    take_in();
    return said_.size() == before;
  });
  std::ofstream(pictures_.string() + ".txt", std::ios::app) << "\n--- " << name << '\n';
  std::vector<std::string> unheard;
  for (int tries = 0; tries == 0 || (tries < 3 && !unheard.empty()); ++tries) {  // a text may change while all is read
    std::string found;
    // All that is read becomes one text in small letters, made the same way as the words that are
    // looked up in it.
    for (const std::string& line : read_all()) found += lower(line) + '\n';
    unheard.clear();
    gather_unheard(uppermost().root(), found, unheard);
  }
  if (!unheard.empty()) throw std::runtime_error("a screen reader can't find \"" + unheard[0] + "\" in " + name);

  const view::Element* begin = nullptr;
  for (int stop = 0; stop < 80; ++stop) {
    // Forgets what was said before, so that only words that follow this Tab can speak for the new
    // stop.
    said_.clear();
    key("Tab");
    Spoken now;
    until("a screen reader to say where Tab leads in " + name, [&] {
      const Spoken all = view::semantics(uppermost().root());
      const Spoken* const focused = with_focus(all);
      if (focused) now = *focused;
      take_in();
      // A list may have the focus without a name; other things are waited for until they have one.
      const bool named = !now.label.empty() || now.role == Role::list;
      if (now.role == Role::toggle) now.value.clear();  // it is told as a state
      return focused && named && std::ranges::any_of(said_, [&](const std::string& line) {
               return line.starts_with("focus ") && line.contains(now.label) && line.contains(now.value);
             });
    });
    // Back at the first stop the round is complete. A page with more stops than the loop allows is
    // heard only that far.
    if (now.element == begin) break;
    if (!begin) begin = now.element;
  }
  return *this;
}

Tour& Tour::drop(const std::vector<std::filesystem::path>& files) {
  view::Drop drop = view::files({files.begin(), files.end()});
  until("a place that takes files", [&] {
    // Worked out in each round, as the page may have changed its size meanwhile.
    drop.at = {uppermost().size().w / 2, uppermost().size().h / 2};
    return uppermost().input().drop(drop, true);
  });
  return *this;
}

Tour& Tour::choose_file(const std::filesystem::path& file) {
  until("a dialog that asks for a file", [&] {
    auto* const dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    if (!dialog) return false;
    // Nobody answers before it has the keys. On Wayland, Qt ends where they come to a dialog that has gone.
    const bool is_qts = !dialog->testAttribute(Qt::WA_DontShowOnScreen);  // not the desktop's own
    if (is_qts && !dialog->isActiveWindow()) return false;
    if (QWidget* const field = dialog->focusWidget())
      field->clearFocus();  // a name that is being typed would not be replaced
    dialog->selectFile(QString::fromStdString(file));
    // QFileDialog keeps accept protected, while QDialog has it public. The call is virtual and
    // still reaches the file dialog's own.
    static_cast<QDialog*>(dialog)->accept();
    return true;
  });
  return *this;
}

Tour& Tour::drag(double x, double y, double to_x, double to_y) {
  // Two clicks at one place within this time would count as a double click.
  pass(std::chrono::milliseconds(QApplication::doubleClickInterval()));  // no second click of an earlier one
  const auto at = [](double across, double down) {
    return QPoint(int(across * front().width()), int(down * front().height()));
  };
  uppermost().input().pointer({.kind = view::PointerEvent::leave, .at = {-1, -1}});  // what it has rested on
  const QPoint from = front().mapToGlobal(at(x, y)), to = front().mapToGlobal(at(to_x, to_y));
  // Held weakly, since the widget may be deleted while it is being dragged. Where no child lies,
  // the window itself gets the mouse.
  QPointer<QWidget> under = front().childAt(at(x, y));
  if (!under) under = &front();
  auto time = 0ms;  // by timers, since what is dragged runs a loop of its own until it is dropped
  // Press, two moves and release are due after 0, 50, 100 and 150 ms, and the wait below lasts
  // 200, so all have been sent when it ends. Equal points make this a plain click.
  for (const auto& [type, place] : {std::pair(QEvent::MouseButtonPress, from),
                                    {QEvent::MouseMove, (from + to) / 2},
                                    {QEvent::MouseMove, to},
                                    {QEvent::MouseButtonRelease, to}}) {
    QTimer::singleShot(time, [under, type, place] {
      if (under) mouse(*under, type, place);
    });
    time += 50ms;
  }
  pass(time);
  return *this;
}

Tour& Tour::resize(int width, int height) {
  // Without this a window would refuse to become narrower than its content asks for.
  front().setMinimumSize(0, 0);
  if (!has_sway()) front().resize(width, height);
  until("the new size", [&] {  // a desktop may take only whole steps of several pixels
    const view::Size now = front().tree()->size();
    if (std::abs(now.w - width) <= 1 && std::abs(now.h - height) <= 1) return true;
    // Asked again in each round, as the desktop may not follow at once. It is the size of the page
    // that ends the wait, not what was asked for.
    ask_sway(front(), QString("resize set %1 %2, move position 40 40").arg(width).arg(height));
    return false;
  });
  return *this;
}

Tour& Tour::window(const std::string& title) {
  until("the window \"" + title + '"', [&] { return titled(title) != nullptr; });
  // From here on the steps act on this window, until another is chosen or this one goes away.
  chosen = titled(title);
  chosen->raise();
  chosen->activateWindow();
  ask_sway(*chosen, "focus");
  return *this;
}

Tour& Tour::fits_width() {
  until("all within the width", [] {
    // The narrower of the two counts, as a page and its window may differ in width. One pixel over
    // on either side is allowed for rounding.
    const double width = std::min<double>(uppermost().size().w, front().width());
    return !first(view::semantics(uppermost().root()), [width](const Spoken& s) {
      return s.element && (s.place.x < -1 || s.place.x + s.place.w > width + 1) && !scrolls_sideways(*s.element);
    });
  });
  return *this;
}

Tour& Tour::picture(const std::string& name) {
  // Light comes last, so the tour goes on in it.
  for (const bool dark : {true, false}) {
    QImage seen;
    for (int i = 0; i < 10; ++i) {  // until nothing moves; a spinner never rests
      // Each time: shortly after the start the program may hear from the desktop that it is light.
      app::useTheme(app::QvlTheme::system, app::QvlPalette::standard, dark);
      until("pictures", [] { return !view::decoding(); });
      pass(150ms);
      // Compares the new picture with the last and stops at two alike, so at least two are taken.
      // After ten the latest is used as it is.
      if (const QImage before = std::exchange(seen, photograph()); before == seen) break;
    }
    // Changing the theme or the wait may have brought up an error after the last look, and it
    // should not go into a picture unnoticed.
    check();
    find_floating();
    const std::string file = pictures_.string() + '-' + name + (dark ? "-dark.png" : "-light.png");
    if (!seen.save(QString::fromStdString(file))) throw std::runtime_error("can't write " + file);
  }
  return *this;
}

}  // namespace tour
