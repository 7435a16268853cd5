#include "view/qt/natives.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QTimer>
#include <cmath>

#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/qt/floating.h"
#include "view/qt/menus.h"
#include "view/qt/painter.h"
#include "view/qt/speech.h"
#include "view/qt/text.h"
#include "view/qt/veil.h"
#include "view/theme.h"
#include "view/touch.h"

namespace view {

// --- Places in a text

static int codePoints(const QString& text, int units) { return int(text.left(units).toUcs4().size()); }
static int unitsOf(const QString& text, int code_points) {
  int i = 0;
  for (; code_points > 0 && i < text.size(); --code_points) i += text[i].isHighSurrogate() ? 2 : 1;
  return std::min(i, int(text.size()));
}

static TextRange selectionOf(const Editor& editor) {
  const QString text = editor.written();
  const auto [from, to] = editor.marked();
  return {codePoints(text, from), codePoints(text, to)};
}
static void select(Editor& editor, TextRange range) {
  const QString text = editor.written();
  editor.mark(unitsOf(text, range.from), unitsOf(text, range.to));
}

// --- Input methods

// What is being composed is not in the field's text yet.
static struct {
  QPointer<QWidget> field;
  QString text, ended;  // `ended` has just gone into a field as it was
} composing;

// Before a button is clicked, which leaves the focus in the field and may read its text, and when the window is left.
static bool endComposing() {
  if (composing.text.isEmpty() || !composing.field) return false;
  QInputMethodEvent end;
  end.setCommitString(composing.text);
  QCoreApplication::sendEvent(composing.field, &end);
  QGuiApplication::inputMethod()->reset();
  return true;
}

// Qt's part of IBus keeps what was erased, and would write it when the field loses the keys. So it has to forget that
// before the next click or key. A key without a text, as Shift, may be meant for the input method.
class Forgetting final : public QObject {
  bool eventFilter(QObject* to, QEvent* e) override {
    const auto type = e->type();
    bool is_next = type == QEvent::MouseButtonPress || type == QEvent::TouchBegin || type == QEvent::FocusAboutToChange;
    if (type == QEvent::KeyPress) is_next = !static_cast<QKeyEvent*>(e)->text().isEmpty();
    if (!is_next || !to->isWindowType()) return false;
    qApp->removeEventFilter(this);
    if (composing.text.isEmpty()) QGuiApplication::inputMethod()->reset();
    return false;
  }
};

// Some input methods send what a click has ended once more, to whatever has the focus by then.
static bool comesAgain(QWidget* field, const QInputMethodEvent& e) {
  const QString& text = e.commitString();
  const QString before = std::exchange(composing.text, e.preeditString());
  composing.field = field;
  if (text.isEmpty() && composing.text.isEmpty()) {
    static auto* const forgetting = new Forgetting;
    if (!before.isEmpty()) qApp->installEventFilter(forgetting);
    return false;
  }
  const bool again = !text.isEmpty() && text == composing.ended;
  composing.ended = text == before && !again ? text : QString();
  return again;
}

// --- What lies above

class Cover final : public QWidget {
 public:
  explicit Cover(SurfaceWidget& surface) : QWidget(&surface), surface_(surface) {
    setObjectName("cover");
    setMouseTracking(true);
  }
  const Element* native = nullptr;

 protected:
  void paintEvent(QPaintEvent* e) override {
    if (!native) return;
    // In whole pixels of the window, as the surface beside it: points are parts of them at most scales.
    const double scale = devicePixelRatioF();
    const QRectF part = e->rect().translated(pos());
    const QRect pixels = QRectF(part.topLeft() * scale, part.size() * scale).toAlignedRect();
    QImage image(pixels.size(), QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    {
      const Wearing colours(native->tree);
      PainterCanvas canvas(image, scale, image.rect());
      canvas.move(-pixels.x() / scale, -pixels.y() / scale);
      paintAbove(*native, canvas);
    }
    image.setDevicePixelRatio(scale);
    QPainter(this).drawImage(QPointF(pixels.topLeft()) / scale - pos(), image);
  }
  bool event(QEvent* e) override {  // the view below the mouse is painted by the surface
    if (auto* mouse = dynamic_cast<QMouseEvent*>(e)) {
      QMouseEvent there(mouse->type(), mapToParent(mouse->position()), mouse->globalPosition(), mouse->button(),
                        mouse->buttons(), mouse->modifiers());
      return QCoreApplication::sendEvent(&surface_, &there);
    }
    if (auto* wheel = dynamic_cast<QWheelEvent*>(e)) {
      QWheelEvent there(mapToParent(wheel->position()), wheel->globalPosition(), wheel->pixelDelta(),
                        wheel->angleDelta(), wheel->buttons(), wheel->modifiers(), wheel->phase(), wheel->inverted());
      return QCoreApplication::sendEvent(&surface_, &there);
    }
    return QWidget::event(e);
  }

 private:
  SurfaceWidget& surface_;
};

void Natives::cover() {
  for (Native& n : natives_) {
    const auto rects =
        n.element && n.widget && n.widget->isVisibleTo(&surface_) ? coversOf(*n.element) : std::vector<Rect>();
    auto* cover = static_cast<Cover*>(n.cover);
    if (rects.empty()) {
      if (!cover || !std::exchange(cover->native, nullptr)) continue;
      cover->hide();
    } else {
      if (!cover) n.cover = cover = new Cover(surface_);
      QRegion region;
      for (const Rect& r : rects)  // and the line by which a page may begin earlier
        region += QRectF(r.x, r.y - 1, r.w, r.h + 1).toAlignedRect() & n.widget->geometry();
      const QRect place = region.boundingRect();
      region.translate(-place.topLeft());
      if (cover->native == n.element && cover->geometry() == place && cover->mask() == region) continue;
      cover->native = n.element;
      cover->setGeometry(place);
      cover->setMask(region);
      cover->show();
      cover->raise();
      cover->update();
    }
    // What the cover no longer hides is painted anew by the surface only, and that stops above an opaque page.
    n.widget->update();
    for (QWidget* part : n.widget->findChildren<QWidget*>()) part->update();
    Veil::paintAnew(surface_);
  }
  Veil::keepAbove(surface_);
}

void Natives::repaint(const QRect& changed) {
  for (const Native& n : natives_) {
    if (n.cover) n.cover->update(changed.translated(-n.cover->pos()));
    if (n.widget && n.widget->geometry().intersects(changed)) Veil::paintAnew(surface_);
  }
  Veil::paintSheets(surface_, changed);
}

// --- Fields

static const FieldAttribute& fieldOf(const Element& e) { return *e.find<FieldAttribute>(); }

Natives::Natives(SurfaceWidget& surface) : surface_(surface) {
  watchTheme(this, [this] { restyle(); });
  surface_.installEventFilter(this);
}

Natives::~Natives() {
  unwatchTheme(this);
  for (Native& n : natives_) {  // the tree has gone already: nothing more is told
    if (!n.widget) continue;
    n.widget->removeEventFilter(this);
    n.widget->disconnect(this);
    delete std::exchange(n.widget, nullptr);
  }
}

// The page follows what is written in a field that is higher than the part of it in sight.
static void keepCursorInSight(const Element& field, Editor& editor) {
  constexpr int around = 8;
  QRectF cursor = editor.cursor().translated(editor.widget().pos()).adjusted(0, -around, 0, around);
  for (Element* x = field.parent; x && &x->tree == &field.tree; x = x->parent) {
    if (x->kind() != Kind::scroll) continue;
    const Rect seen = field.tree.input().canvasPlace(*x);
    const double before = x->scrolled.y;
    scrollBy(*x, 0, std::min(cursor.top() - seen.y, std::max(0.0, cursor.bottom() - seen.bottom())));
    cursor.translate(0, before - x->scrolled.y);
  }
}

void Natives::followCursor(const Native& n) {
  if (!n.editor->many_lines || !n.widget->hasFocus() || QApplication::mouseButtons()) return;
  const Element& e = *n.element;
  n.element->tree.afterwards(*n.element, [this, &e] {  // when the field has grown with its text
    if (Editor* const editor = editorOf(e)) keepCursorInSight(e, *editor);
  });
}

void Natives::typed(Native& n) {
  if (writing_ || !n.element) return;
  followCursor(n);
  surface_.tree()->input().typed(*n.element, n.editor->written().toStdString());
}

void Natives::selected(Native& n) {
  if (writing_ || !n.element) return;
  const TextRange now = selectionOf(*n.editor);
  if (n.selection == now) return;
  n.selection = now;
  followCursor(n);
  surface_.tree()->input().fieldSelected(*n.element, now);
}

static void colour(QWidget* widget, const Element& e) {
  const Wearing colours(e.tree);
  QPalette palette;
  const QColor ink = colorOf(e.style->color);
  for (const auto group : {QPalette::Active, QPalette::Inactive, QPalette::Disabled}) {
    QColor shown = ink;
    if (group == QPalette::Disabled) shown.setAlphaF(shown.alphaF() * 0.5F);
    palette.setColor(group, QPalette::Text, shown);
    palette.setColor(group, QPalette::WindowText, shown);
    palette.setColor(group, QPalette::PlaceholderText, colorOf(ColorRole::inkSecondary));
    palette.setColor(group, QPalette::Base, Qt::transparent);
    palette.setColor(group, QPalette::Window, Qt::transparent);
    palette.setColor(group, QPalette::Highlight, colorOf(e.style->tint));
    palette.setColor(group, QPalette::HighlightedText, colorOf(ColorRole::onAccent));
  }
  if (widget->palette() != palette) widget->setPalette(palette);
}

// Who is disabled while a form is sent gets the keys back when it was refused, unless they have gone elsewhere. Qt
// would hand them to the next field.
void Natives::enable(Native& n, bool on) {
  if (!on && n.widget->hasFocus()) {
    surface_.setFocus();
    n.had_keys = true;
  }
  n.widget->setEnabled(on);
  if (!on || !std::exchange(n.had_keys, false)) return;
  Element& field = *n.element;
  field.tree.afterwards(field, [&field] {
    if (!field.tree.input().focused()) field.tree.input().focus(&field);
  });
}

// What the view says now. Its text is taken over only when the view has changed it: "12." stays while it means 12.
void Natives::describe(Native& n) {
  const Element& e = *n.element;
  const auto& field = fieldOf(e);
  Font font = e.style->font;
  {
    Tree::Scope scope(e);
    font.size = grownLetters(font.size);
    enable(n, enabled);
  }
  if (const QFont wanted = fontOf(font); n.widget->font() != wanted) n.widget->setFont(wanted);
  colour(n.widget, e);
  const QString text = QString::fromStdString(field.text), written = n.editor->written();
  const bool changed = n.described != field.text || !n.widget->hasFocus();
  n.described = field.text;
  writing_ = true;
  n.editor->describe(e);
  if (changed && written != text) n.editor->write(text, bool(field.options.selection.get));
  if (field.options.selection.get) {
    const TextRange wanted = Tree::run(e, field.options.selection.get);
    if (n.selection && wanted != *n.selection) select(*n.editor, wanted);
    n.selection = wanted;
  }
  writing_ = false;
}

// --- Placing

Natives::Native& Natives::nativeFor(Element& e) {
  if (const auto* native = e.find<NativeAttribute>()) {
    for (Native& n : natives_)
      if (n.object.lock() == native->object) return n;
    natives_.push_back({.object = native->object});
    natives_.back().widget = static_cast<QWidget*>(native->object->makeWidget(&surface_));
    if (QWidget* widget = natives_.back().widget) {
      widget->setParent(&surface_);
      listen(widget);
    }
    return natives_.back();
  }
  const bool many = fieldOf(e).options.to > 1;
  for (Native& n : natives_)
    if (n.element == &e && n.editor->many_lines == many) return n;
  Editor* const editor = makeEditor(&surface_, many);
  Native& n = natives_.emplace_back(Native{.element = &e, .widget = &editor->widget(), .editor = editor});
  editor->listen(this, [this, &n] { typed(n); }, [this, &n] { selected(n); });
  listen(n.widget);
  surface_.speech().changed();  // names it, before it has the keys
  return n;
}

// Qt would hand the keys of a widget that it hides to the next field.
void Natives::show(QWidget& widget, bool on) {
  if (!on && widget.isAncestorOf(surface_.window()->focusWidget())) surface_.setFocus();
  widget.setVisible(on);
}

// Qt leaves a black line above a page that begins in the middle of a pixel.
static QRect onPixels(const QRect& page, double scale) {
  const double top = page.top() * scale;
  return std::abs(top - std::floor(top) - 0.5) < 0.005 ? page.translated(0, -1) : page;
}

void Natives::place(const std::vector<NativePlace>& places) {
  std::vector<QWidget*> shown;
  for (const NativePlace& p : places) {
    Native& n = nativeFor(*p.element);
    n.element = p.element;
    if (!n.widget) continue;
    shown.push_back(n.widget);
    if (p.element->kind() == Kind::field) describe(n);
    const QRect place = QRectF(p.place.x, p.place.y, p.place.w, p.place.h).toRect();
    const QRect visible =
        QRectF(p.visible.x, p.visible.y, p.visible.w, p.visible.h).toRect().translated(-place.topLeft());
    const QRect at = p.element->kind() == Kind::field ? place : onPixels(place, surface_.devicePixelRatioF());
    if (n.widget->geometry() != at) n.widget->setGeometry(at);
    const bool has_keys = p.element->kind() == Kind::field && n.widget->hasFocus();  // lost where it is hidden
    if (visible.contains(n.widget->rect()))
      n.widget->clearMask();
    else
      n.widget->setMask(visible.isEmpty() ? QRect(-1, -1, 1, 1) : visible);  // without a mask all would show
    show(*n.widget, !visible.isEmpty() || has_keys);
    // A field that got the focus while it was out of sight had no widget to take the keys.
    if (p.element->kind() == Kind::field && p.element == p.element->tree.input().focused() &&
        surface_.window()->focusWidget() == &surface_)
      n.editor->takeFocus(std::exchange(selects_, false));
  }
  for (auto n = natives_.begin(); n != natives_.end();) {
    if (std::find(shown.begin(), shown.end(), n->widget) != shown.end()) {
      ++n;
    } else if (!n->object.expired()) {  // a web page that comes back is still there
      n->element = nullptr;
      if (n->widget) show(*n->widget, false);
      delete std::exchange(n->cover, nullptr);
      ++n;
    } else {
      if (n->widget) {  // one of its signals may be running
        n->widget->disconnect(this);
        n->widget->removeEventFilter(this);
        show(*n->widget, false);
        n->widget->deleteLater();
      }
      delete n->cover;
      n = natives_.erase(n);
    }
  }
  cover();
}

void Natives::restyle() {
  for (Native& n : natives_)
    if (n.element && n.element->kind() == Kind::field) colour(n.widget, *n.element);
}

void Natives::focus(Element* e, bool selects) {
  selects_ = false;
  for (Native& n : natives_)
    if (n.element == e && e && n.widget) {
      const auto object = n.object.lock();
      if (object)
        object->focus();
      else
        n.editor->takeFocus(selects);
      return;
    }
  selects_ = selects;
  surface_.setFocus();
}

bool Natives::canUndo(const Element& field, bool redo) const {
  const Editor* const editor = editorOf(field);
  return editor && editor->canUndo(redo);
}

QWidget* Natives::widgetOf(const Element& e) const {
  for (const Native& n : natives_)
    if (n.element == &e) return n.widget;
  return nullptr;
}

Editor* Natives::editorOf(const Element& e) const {
  for (const Native& n : natives_)
    if (n.element == &e) return n.editor;
  return nullptr;
}

// A web page has its focus in a widget within its widget, made later.
void Natives::listen(QObject* widget) {
  widget->installEventFilter(this);
  for (QObject* child : widget->children())
    if (child->isWidgetType()) listen(child);
}

Natives::Native* Natives::find(const QObject* widget) {
  for (; widget && widget != &surface_; widget = widget->parent())
    for (Native& n : natives_)
      if (n.widget == widget) return &n;
  return nullptr;
}

// A finger that goes up or down from a field moves its lines if it has more there than it shows, or else the page.
// One that rests opens the field's menu: a phone has no other way to paste.
bool Natives::touched(Native& n, const QMouseEvent& mouse) {
  constexpr double slop = 8;
  Editor& editor = *n.editor;
  auto& finger = editor.finger;
  Input& input = surface_.tree()->input();
  const QPointF at = surface_.mapFromGlobal(mouse.globalPosition());
  const auto tell = [&](PointerEvent::Kind kind, QPointF p) { return input.touch({kind, {p.x(), p.y()}}); };
  if (mouse.type() == QEvent::MouseButtonPress) {
    const bool is_finger = mouse.device()->type() == QInputDevice::DeviceType::TouchScreen ||
                           Tree::run(*n.element, [] { return *touchMode; });
    finger.from.reset();
    if (!is_finger || mouse.button() != Qt::LeftButton) return false;
    finger.from = at;
    finger.rest = std::make_unique<QObject>();
    const auto open = [&editor, where = mouse.globalPosition().toPoint()] {
      editor.finger.from.reset();
      QContextMenuEvent menu(QContextMenuEvent::Mouse, editor.widget().mapFromGlobal(where), where);
      QCoreApplication::sendEvent(&editor.widget(), &menu);
    };
    QTimer::singleShot(int(Finger::long_press * 1000), finger.rest.get(), open);
    return false;
  }
  if (mouse.type() == QEvent::MouseButtonRelease) {
    finger = {};
    return tell(PointerEvent::release, at);
  }
  if (finger.lines_at) {
    editor.moveTo(*finger.lines_at - at.y());
    return true;
  }
  if (tell(PointerEvent::move, at)) return true;
  if (!finger.from) return false;
  const QPointF from = *finger.from, way = at - from;
  if (std::hypot(way.x(), way.y()) <= slop) return true;
  finger.rest.reset();
  finger.from.reset();
  if (std::abs(way.y()) <= std::abs(way.x())) return false;
  if (std::exchange(finger.brought_focus, false)) surface_.setFocus();  // or a phone's keyboard would come up
  if (editor.hasMore(way.y() < 0)) {
    finger.lines_at = from.y() + editor.offset();
    return true;
  }
  return tell(PointerEvent::press, from) && tell(PointerEvent::move, at);
}

bool Natives::eventFilter(QObject* object, QEvent* event) {
  const auto type = event->type();
  const bool ends = type == QEvent::MouseButtonPress || type == QEvent::TouchBegin || type == QEvent::Close;
  if (ends && endComposing() && surface_.tree())
    surface_.tree()->turn();  // the button may have waited for the first letter
  Native* n = find(object);
  if (!n || !n->element || !surface_.tree()) return false;
  const bool presses = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
  if (presses && !surface_.isMeant(static_cast<QMouseEvent*>(event)->globalPosition(), n->widget)) return true;
  Input& input = surface_.tree()->input();
  const bool field = n->editor;
  switch (type) {
    case QEvent::ChildPolished:
      if (QObject* child = static_cast<QChildEvent*>(event)->child(); !field && child->isWidgetType()) listen(child);
      return false;
    case QEvent::Enter: {
      const QPointF at = surface_.mapFromGlobal(static_cast<QEnterEvent*>(event)->globalPosition());
      input.enteredNative({at.x(), at.y()});
      return false;
    }
    case QEvent::FocusIn:
      if (field) n->editor->finger.brought_focus = static_cast<QFocusEvent*>(event)->reason() == Qt::MouseFocusReason;
      input.fieldFocused(*n->element, true);
      return false;
    case QEvent::FocusOut:
      endComposing();
      if (static_cast<QFocusEvent*>(event)->reason() == Qt::PopupFocusReason) return false;
      input.fieldFocused(*n->element, false);
      if (field && !n->element->hasGone())                                 // its whole tree may be ending
        n->element->tree.afterwards(*n->element, [this, e = n->element] {  // the view has heard of the last letters
          for (Native& left : natives_)
            if (left.element == e && left.widget) describe(left);
        });
      return false;
    case QEvent::InputMethod: {
      if (!field) return false;
      auto& composed = *static_cast<QInputMethodEvent*>(event);
      composed.setCommitString(n->editor->cleaned(composed.commitString()), composed.replacementStart(),
                               composed.replacementLength());
      return comesAgain(n->widget, composed);
    }
    case QEvent::DragEnter:  // files are for what lies below
      if (!field || !mayBeFiles(*static_cast<QDragEnterEvent*>(event)->mimeData())) return false;
      event->ignore();
      return true;
    case QEvent::ContextMenu: {
      if (!field) return false;
      const auto& wish = *static_cast<QContextMenuEvent*>(event);
      const QPointF at = surface_.mapFromGlobal(wish.globalPos());
      if (input.contextMenu(Point{at.x(), at.y()})) return true;
      QMenu* const menu = n->editor->menu();
      menu->setAttribute(Qt::WA_DeleteOnClose);
      menu->setProperty(for_finger, Tree::run(*n->element, [] { return *touchMode; }));
      const Wearing colours(*n->element);
      styleMenu(*menu, 1);
      popUp(*menu, wish.globalPos());
      return true;
    }
    case QEvent::MouseButtonPress:
    case QEvent::MouseMove:
    case QEvent::MouseButtonRelease: return field && touched(*n, *static_cast<QMouseEvent*>(event));
    case QEvent::Wheel: return !field && surface_.wheel(*static_cast<QWheelEvent*>(event));
    case QEvent::NativeGesture: return !field && QCoreApplication::sendEvent(&surface_, event);
    case QEvent::ShortcutOverride: event->accept(); return false;
    case QEvent::KeyPress: {
      const auto& key = *static_cast<QKeyEvent*>(event);
      if (!field && object != QApplication::focusWidget()) return false;  // its child has let it pass
      if (const int latin = latinKey(key); field && latin != key.key() && key.modifiers() & Qt::ControlModifier) {
        QKeyEvent there(key.type(), latin, key.modifiers(), {}, key.isAutoRepeat());  // Qt's own: copy, paste, undo
        QCoreApplication::sendEvent(object, &there);
        return true;
      }
      // With some input methods a key also ends a word, and the view must hear of that first.
      if (surface_.handsOn(*static_cast<QKeyEvent*>(event))) return true;
      n = find(object);
      if (!n || !n->element) return true;
      const bool enter = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
      if (input.key(keyPress(key))) return true;
      if (!field) return false;
      if (enter && (!n->editor->many_lines || key.modifiers() & Qt::ControlModifier)) {
        input.submitted(*n->element);
        return true;
      }
      if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab)
        return input.focusNext(key.key() == Qt::Key_Backtab);
      return false;
    }
    default: return false;
  }
}

}  // namespace view
