#include "view/qt/natives.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPointer>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextLayout>
#include <QTimer>
#include <cmath>

#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/qt/menus.h"
#include "view/qt/painter.h"
#include "view/qt/text.h"
#include "view/qt/veil.h"
#include "view/theme.h"
#include "view/touch.h"

namespace view {

// --- One text in two kinds of widget

static QString textOf(const QWidget* widget) {
  if (const auto* line = dynamic_cast<const QLineEdit*>(widget)) return line->text();
  return static_cast<const QPlainTextEdit*>(widget)->toPlainText();
}

static int codePoints(const QString& text, int units) { return int(text.left(units).toUcs4().size()); }
static int unitsOf(const QString& text, int code_points) {
  int i = 0;
  for (; code_points > 0 && i < text.size(); --code_points) i += text[i].isHighSurrogate() ? 2 : 1;
  return std::min(i, int(text.size()));
}

static TextRange selectionOf(const QWidget* widget) {
  const QString text = textOf(widget);
  if (const auto* line = dynamic_cast<const QLineEdit*>(widget)) {
    const int from = line->hasSelectedText() ? line->selectionStart() : line->cursorPosition();
    return {codePoints(text, from), codePoints(text, line->hasSelectedText() ? line->selectionEnd() : from)};
  }
  const QTextCursor cursor = static_cast<const QPlainTextEdit*>(widget)->textCursor();
  return {codePoints(text, cursor.selectionStart()), codePoints(text, cursor.selectionEnd())};
}

static void select(QWidget* widget, TextRange range) {
  const QString text = textOf(widget);
  const int from = unitsOf(text, range.from), to = unitsOf(text, range.to);
  if (auto* line = dynamic_cast<QLineEdit*>(widget)) {
    line->setSelection(from, to - from);
    if (from == to) line->setCursorPosition(from);
    return;
  }
  auto* edit = static_cast<QPlainTextEdit*>(widget);
  QTextCursor cursor = edit->textCursor();
  cursor.setPosition(from);
  cursor.setPosition(to, QTextCursor::KeepAnchor);
  edit->setTextCursor(cursor);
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
  explicit Cover(SurfaceWidget& surface) : QWidget(&surface), surface_(surface) { setMouseTracking(true); }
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
    delete n.widget;
  }
}

// As texts are drawn: one that is read leftwards begins at the right.
static void alignToReading(QPlainTextEdit& edit) {
  QTextOption option = edit.document()->defaultTextOption();
  const Qt::Alignment side = edit.toPlainText().isRightToLeft() ? Qt::AlignRight : Qt::AlignLeft;
  if (option.alignment() == side) return;
  option.setAlignment(side);
  edit.document()->setDefaultTextOption(option);
}

// Lines as high as texts are drawn with, also in scripts with higher letters: a field has room for that.
struct EvenLines final : QPlainTextDocumentLayout {
  using QPlainTextDocumentLayout::QPlainTextDocumentLayout;
  QRectF blockBoundingRect(const QTextBlock& block) const override {
    QRectF all = QPlainTextDocumentLayout::blockBoundingRect(block);
    if (!block.isValid()) return all;
    const QFontMetricsF font(document()->defaultFont());
    const double height = std::ceil(font.ascent() + font.descent());
    const QTextLayout& lines = *block.layout();
    for (int i = 0; i < lines.lineCount(); ++i) {
      QTextLine line = lines.lineAt(i);
      line.setPosition({line.x(), i * height + font.ascent() - line.ascent()});
    }
    all.setHeight(lines.lineCount() * height);
    return all;
  }
};

// Qt wants a pixel more than the lines take, or it scrolls the first one away though all have room.
struct Lines final : QPlainTextEdit {
  explicit Lines(QWidget* parent) : QPlainTextEdit(parent) {
    setViewportMargins(0, 0, 0, -1);
    auto* const text = new QTextDocument(this);
    text->setDocumentLayout(new EvenLines(text));
    setDocument(text);
  }

 protected:
  void inputMethodEvent(QInputMethodEvent* e) override {  // Qt shows the line on which the composed text begins
    QPlainTextEdit::inputMethodEvent(e);
    const QRect cursor = cursorRect();
    const double below = cursor.bottom() - viewport()->height();
    if (below > 0)
      verticalScrollBar()->setValue(verticalScrollBar()->value() + int(std::ceil(below / cursor.height())));
  }
};

// Undo takes back a word or a paste, where Qt would go on with the step before, and a paragraph was gone at once. It
// begins another after a text that counts as unchanged.
static void endStep(QPlainTextEdit& edit, int& length) {
  QTextDocument& text = *edit.document();
  const int added = text.characterCount() - std::exchange(length, text.characterCount());
  if (std::abs(added) > 1 || text.characterAt(edit.textCursor().position() - 1).isSpace()) text.setModified(false);
}

void Natives::makeField(Native& n) {
  if (n.many_lines) {
    auto* edit = new Lines(&surface_);
    edit->setFrameShape(QFrame::NoFrame);
    edit->document()->setDocumentMargin(0);
    edit->document()->clearUndoRedoStacks();  // or the first undo would bring the margin back
    edit->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    edit->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // A blank typed past the end of a line would move all lines aside, and cut their first letters.
    QScrollBar* const aside = edit->horizontalScrollBar();
    connect(aside, &QScrollBar::rangeChanged, aside, [aside] { aside->setRange(0, 0); });
    edit->viewport()->setAutoFillBackground(false);
    edit->viewport()->installEventFilter(this);  // which gets the context menu
    edit->setTabChangesFocus(true);
    connect(edit, &QPlainTextEdit::textChanged, edit, [edit] { alignToReading(*edit); });
    connect(edit, &QPlainTextEdit::textChanged, edit, [edit, length = 1]() mutable { endStep(*edit, length); });
    connect(edit, &QPlainTextEdit::textChanged, this, [this, &n] { typed(n); });
    connect(edit, &QPlainTextEdit::selectionChanged, this, [this, &n] { selected(n); });
    connect(edit, &QPlainTextEdit::cursorPositionChanged, this, [this, &n] { selected(n); });
    n.widget = edit;
  } else {
    auto* line = new QLineEdit(&surface_);
    line->setFrame(false);
    line->setTextMargins(-2, 0, -2, 0);  // Qt adds two pixels of its own
    connect(line, &QLineEdit::textChanged, this, [this, &n] { typed(n); });
    connect(line, &QLineEdit::selectionChanged, this, [this, &n] { selected(n); });
    connect(line, &QLineEdit::cursorPositionChanged, this, [this, &n] { selected(n); });
    n.widget = line;
  }
  n.widget->installEventFilter(this);
}

// Without the control characters that come with a paste from other programs, which nobody could see to delete them.
static QString visible(const QString& text, bool many_lines) {
  QString kept;
  for (const QChar c : text) {
    if (c == '\n' || c == '\v' || c == '\f')
      kept += many_lines ? '\n' : ' ';
    else if (c == '\t')
      kept += ' ';
    else if (c.category() != QChar::Other_Control)
      kept += c;
  }
  return kept;
}

// The page follows what is written in a field that is higher than the part of it in sight.
static void keepCursorInSight(const Element& field, const QPlainTextEdit& edit) {
  constexpr int around = 8;
  QRectF cursor = edit.cursorRect().translated(edit.pos()).adjusted(0, -around, 0, around);
  for (Element* x = field.parent; x && &x->tree == &field.tree; x = x->parent) {
    if (x->kind() != Kind::scroll) continue;
    const Rect seen = field.tree.input().canvasPlace(*x);
    const double before = x->scrolled.y;
    scrollBy(*x, 0, std::min(cursor.top() - seen.y, std::max(0.0, cursor.bottom() - seen.bottom())));
    cursor.translate(0, before - x->scrolled.y);
  }
}

void Natives::followCursor(const Native& n) {
  if (!n.many_lines || !n.widget->hasFocus() || QApplication::mouseButtons()) return;
  const Element& e = *n.element;
  n.element->tree.afterwards(*n.element, [this, &e] {  // when the field has grown with its text
    if (const auto* edit = dynamic_cast<QPlainTextEdit*>(widgetOf(e))) keepCursorInSight(e, *edit);
  });
}

void Natives::typed(Native& n) {
  if (writing_ || !n.element) return;
  followCursor(n);
  const QString typed = textOf(n.widget);
  QString text = visible(typed, n.many_lines);
  const int longest = fieldOf(*n.element).options.longest;
  if (longest > 0) text.truncate(unitsOf(text, longest));
  if (text != typed) {
    const int before = unitsOf(typed, selectionOf(n.widget).to);
    const int at = codePoints(text, int(visible(typed.left(before), n.many_lines).size()));
    writing_ = true;
    if (auto* line = dynamic_cast<QLineEdit*>(n.widget)) {
      line->setText(text);
    } else {
      QTextCursor all(static_cast<QPlainTextEdit*>(n.widget)->document());
      all.joinPreviousEditBlock();  // undo takes both back
      all.select(QTextCursor::Document);
      all.insertText(text);
      all.endEditBlock();
    }
    writing_ = false;
    select(n.widget, {at, at});
  }
  surface_.tree()->input().typed(*n.element, text.toStdString());
}

void Natives::selected(Native& n) {
  if (writing_ || !n.element) return;
  const TextRange now = selectionOf(n.widget);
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

// What a view does to a text that is being written, such as completing a name, can be taken back like what was typed.
static void rewrite(QPlainTextEdit& edit, const QString& text) {
  const QString old = edit.toPlainText();
  const qsizetype shorter = std::min(old.size(), text.size());
  qsizetype from = 0, end = 0;
  while (from < shorter && old[from] == text[from]) ++from;
  while (end < shorter - from && old[old.size() - 1 - end] == text[text.size() - 1 - end]) ++end;
  QTextCursor cursor(edit.document());
  cursor.setPosition(int(from));
  cursor.setPosition(int(old.size() - end), QTextCursor::KeepAnchor);
  cursor.insertText(text.mid(from, text.size() - from - end));
}

// What the view says now. Its text is taken over only when the view has changed it: "12." stays while it means 12.
void Natives::describe(Native& n) {
  const Element& e = *n.element;
  const auto& field = fieldOf(e);
  Font font = e.style->font;
  {
    Tree::Scope scope(e);
    font.size = grownLetters(font.size);
    n.widget->setEnabled(enabled);
  }
  if (const QFont wanted = fontOf(font); n.widget->font() != wanted) n.widget->setFont(wanted);
  colour(n.widget, e);
  const QString hint = QString::fromStdString(field.options.hint), text = QString::fromStdString(field.text);
  const bool changed = n.described != field.text || (!n.widget->hasFocus() && textOf(n.widget) != text);
  n.described = field.text;
  writing_ = true;
  if (auto* line = dynamic_cast<QLineEdit*>(n.widget)) {
    line->setPlaceholderText(hint);
    line->setEchoMode(field.options.secure ? QLineEdit::Password : QLineEdit::Normal);
    line->setAlignment(e.style->align == Trailing ? Qt::AlignRight
                       : e.style->align == Center ? Qt::AlignHCenter
                                                  : Qt::AlignLeft);
    if (changed && line->text() != text) line->setText(text);
  } else {
    auto* edit = static_cast<QPlainTextEdit*>(n.widget);
    edit->setPlaceholderText(hint);
    if (changed && edit->toPlainText() != text) {
      const int at = edit->textCursor().position();
      if (field.options.selection.get && edit->hasFocus() && !text.isEmpty())
        rewrite(*edit, text);
      else
        edit->setPlainText(text);
      QTextCursor cursor = edit->textCursor();
      cursor.setPosition(std::min(at, int(text.size())));
      edit->setTextCursor(cursor);
    }
  }
  if (field.options.selection.get) {
    const TextRange wanted = Tree::run(e, field.options.selection.get);
    if (n.selection && wanted != *n.selection) select(n.widget, wanted);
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
    if (n.element == &e && n.many_lines == many) return n;
  natives_.push_back({.element = &e, .many_lines = many});
  makeField(natives_.back());
  return natives_.back();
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

static void focusField(QWidget& widget, bool selects) {
  widget.setFocus();
  if (auto* line = selects ? dynamic_cast<QLineEdit*>(&widget) : nullptr) line->selectAll();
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
    const bool resized = n.widget->size() != place.size();
    const QRect at = p.element->kind() == Kind::field ? place : onPixels(place, surface_.devicePixelRatioF());
    if (n.widget->geometry() != at) n.widget->setGeometry(at);
    if (auto* edit = resized && n.many_lines ? static_cast<QPlainTextEdit*>(n.widget) : nullptr) {
      edit->verticalScrollBar()->setValue(0);  // it had moved before it grew
      edit->ensureCursorVisible();
    }
    const bool has_keys = p.element->kind() == Kind::field && n.widget->hasFocus();  // lost where it is hidden
    if (visible.contains(n.widget->rect()))
      n.widget->clearMask();
    else
      n.widget->setMask(visible.isEmpty() ? QRect(-1, -1, 1, 1) : visible);  // without a mask all would show
    show(*n.widget, !visible.isEmpty() || has_keys);
    // A field that got the focus while it was out of sight had no widget to take the keys.
    if (p.element->kind() == Kind::field && p.element == p.element->tree.input().focused() &&
        surface_.window()->focusWidget() == &surface_)
      focusField(*n.widget, std::exchange(selects_, false));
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
        focusField(*n.widget, selects);
      return;
    }
  selects_ = selects;
  surface_.setFocus();
}

bool Natives::canUndo(const Element& field, bool redo) const {
  const QWidget* const widget = widgetOf(field);
  if (const auto* line = dynamic_cast<const QLineEdit*>(widget))
    return redo ? line->isRedoAvailable() : line->isUndoAvailable();
  const auto* edit = dynamic_cast<const QPlainTextEdit*>(widget);
  return edit && (redo ? edit->document()->isRedoAvailable() : edit->document()->isUndoAvailable());
}

QWidget* Natives::widgetOf(const Element& e) const {
  for (const Native& n : natives_)
    if (n.element == &e) return n.widget;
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

// Lines of the text that lie out of sight, above or below.
static bool hasMore(const QPlainTextEdit& edit, bool below) {
  QTextCursor end(edit.document());
  end.movePosition(QTextCursor::End);
  return below ? edit.cursorRect(end).bottom() > edit.viewport()->height() : edit.verticalScrollBar()->value() > 0;
}

// A finger that goes up or down from a field moves its lines if it has more there than it shows, or else the page.
// One that rests opens the field's menu: a phone has no other way to paste.
bool Natives::touched(Native& n, const QMouseEvent& mouse) {
  static constexpr const char *began = "finger_began", *first_line = "finger_first_line";
  constexpr double slop = 8;
  QWidget& field = *n.widget;
  Input& input = surface_.tree()->input();
  const QPointF at = surface_.mapFromGlobal(mouse.globalPosition());
  const auto tell = [&](PointerEvent::Kind kind, QPointF p) { return input.touch({kind, {p.x(), p.y()}}); };
  auto* const edit = dynamic_cast<QPlainTextEdit*>(&field);
  const double line = edit ? edit->cursorRect().height() : 0;
  if (mouse.type() == QEvent::MouseButtonPress) {
    const bool is_finger = mouse.device()->type() == QInputDevice::DeviceType::TouchScreen ||
                           Tree::run(*n.element, [] { return *touchMode; });
    field.setProperty(began, {});
    if (!is_finger || mouse.button() != Qt::LeftButton) return false;
    field.setProperty(began, at);
    rest_ = std::make_unique<QObject>();
    const auto open = [widget = QPointer(&field), where = mouse.globalPosition().toPoint()] {
      if (!widget) return;
      widget->setProperty(began, {});
      QContextMenuEvent menu(QContextMenuEvent::Mouse, widget->mapFromGlobal(where), where);
      QCoreApplication::sendEvent(widget, &menu);
    };
    QTimer::singleShot(int(Finger::long_press * 1000), rest_.get(), open);
    return false;
  }
  if (mouse.type() == QEvent::MouseButtonRelease) {
    rest_.reset();
    fresh_ = false;
    for (const char* known : {began, first_line}) field.setProperty(known, {});
    return tell(PointerEvent::release, at);
  }
  if (const QVariant top = field.property(first_line); top.isValid()) {
    edit->verticalScrollBar()->setValue(int((top.toDouble() - at.y()) / line));
    return true;
  }
  if (tell(PointerEvent::move, at)) return true;
  const QVariant from = field.property(began);
  if (!from.isValid()) return false;
  const QPointF way = at - from.toPointF();
  if (std::hypot(way.x(), way.y()) <= slop) return true;
  rest_.reset();
  field.setProperty(began, {});
  if (std::abs(way.y()) <= std::abs(way.x())) return false;
  if (std::exchange(fresh_, false)) surface_.setFocus();  // or a phone's keyboard would come up
  if (edit && hasMore(*edit, way.y() < 0)) {
    field.setProperty(first_line, from.toPointF().y() + edit->verticalScrollBar()->value() * line);
    return true;
  }
  return tell(PointerEvent::press, from.toPointF()) && tell(PointerEvent::move, at);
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
  const bool field = n->object.expired();
  switch (type) {
    case QEvent::ChildPolished:
      if (QObject* child = static_cast<QChildEvent*>(event)->child(); !field && child->isWidgetType()) listen(child);
      return false;
    case QEvent::FocusIn:
      fresh_ = static_cast<QFocusEvent*>(event)->reason() == Qt::MouseFocusReason;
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
    case QEvent::InputMethod: return field && comesAgain(n->widget, *static_cast<QInputMethodEvent*>(event));
    case QEvent::ContextMenu: {
      if (!field) return false;
      const auto& wish = *static_cast<QContextMenuEvent*>(event);
      const QPointF at = surface_.mapFromGlobal(wish.globalPos());
      if (input.contextMenu(Point{at.x(), at.y()})) return true;
      auto* line = dynamic_cast<QLineEdit*>(n->widget);
      QMenu* menu = line ? line->createStandardContextMenu()
                         : static_cast<QPlainTextEdit*>(n->widget)->createStandardContextMenu();
      menu->setAttribute(Qt::WA_DeleteOnClose);
      menu->setProperty(for_finger, Tree::run(*n->element, [] { return *touchMode; }));
      const Wearing colours(*n->element);
      styleMenu(*menu, 1);
      menu->popup(wish.globalPos());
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
      const bool enter = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
      if (field && enter) {  // with some input methods this key also ends a word, and the view must hear of that first
        surface_.tree()->turn();
        n = find(object);
        if (!n || !n->element) return true;
      }
      if (input.key(keyPress(key))) return true;
      if (!field) return false;
      if (enter && (!n->many_lines || key.modifiers() & Qt::ControlModifier)) {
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
