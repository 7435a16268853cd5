#include "view/qt/editors.h"

#include <QAccessible>
#include <QClipboard>
#include <QDropEvent>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QSignalBlocker>
#include <QTextBlock>
#include <QTextLayout>
#include <QValidator>
#include <cmath>

#include "view/tree.h"

namespace view {

static const FieldOptions& optionsOf(const Element& e) { return e.find<FieldAttribute>()->options; }

QString Editor::cleaned(const QString& text) const {
  constexpr QChar next_line(0x85), no_width(0x200B), file_mark(0xFEFF);
  QString kept;
  bool parts = false;  // two words of a single line
  for (qsizetype i = 0; i < text.size(); ++i) {
    const QChar c = text[i];
    if (c == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
    const bool breaks =
        (c >= '\n' && c <= '\r') || c == next_line || c == QChar::LineSeparator || c == QChar::ParagraphSeparator;
    if (breaks && many_lines) {
      kept += '\n';
    } else if (breaks || c == '\t') {
      parts = true;
    } else if (c.category() != QChar::Other_Control && c != file_mark && (many_lines || c != no_width)) {
      const bool apart = kept.isEmpty() || kept.back().isSpace() || c.isSpace();
      if (std::exchange(parts, false) && !apart) kept += ' ';
      kept += c;
    }
  }
  return kept;
}

// A screen reader takes a field whose cursor moves for the one it has already named. So while another has the focus,
// and until this one is said to have it, nothing is told of its text.
class Untold {
 public:
  Untold() = default;
  ~Untold() { QAccessible::installUpdateHandler(before_); }
  Untold(const Untold&) = delete;
  Untold& operator=(const Untold&) = delete;

 private:
  QAccessible::UpdateHandler before_ = QAccessible::installUpdateHandler([](QAccessibleEvent*) {});
};

// --- A single line

// What the view refuses is not typed.
class Accepting final : public QValidator {
 public:
  Accepting(QObject* parent, const Element& e) : QValidator(parent), field_(e) {}
  State validate(QString& text, int&) const override {
    const auto& accepts = optionsOf(field_).accepts;
    return !accepts || Tree::run(field_, accepts, text.toStdString()) ? Acceptable : Invalid;
  }

 private:
  const Element& field_;
};

class LineEditor final : public QLineEdit, public Editor {
  Q_OBJECT
 public:
  explicit LineEditor(QWidget* parent) : QLineEdit(parent), Editor(false) {
    setFrame(false);
    setTextMargins(-2, 0, -2, 0);  // Qt adds two pixels of its own
  }
  QWidget& widget() override { return *this; }
  void listen(QObject* to, std::function<void()> typed, std::function<void()> selected) override {
    connect(this, &QLineEdit::textChanged, to, std::move(typed));
    connect(this, &QLineEdit::selectionChanged, to, selected);
    connect(this, &QLineEdit::cursorPositionChanged, to, selected);
  }

  QString written() const override { return text(); }
  void write(const QString& text, bool) override {
    if (hasFocus()) return setText(text);
    const Untold untold;
    setText(text);
    rest();
  }
  QString cleaned(const QString& text) const override {
    const QString kept = Editor::cleaned(text);
    return validator() ? kept.trimmed() : kept;  // a number may have brought its blanks
  }
  std::pair<int, int> marked() const override {
    if (hasSelectedText()) return {selectionStart(), selectionEnd()};
    return {cursorPosition(), cursorPosition()};
  }
  void mark(int from, int to) override {
    setSelection(from, to - from);
    if (from == to) setCursorPosition(from);
  }
  bool canUndo(bool redo) const override { return redo ? isRedoAvailable() : isUndoAvailable(); }

  void describe(const Element& e) override {
    const FieldOptions& options = optionsOf(e);
    setPlaceholderText(QString::fromStdString(options.hint));
    setEchoMode(options.secure ? QLineEdit::Password : QLineEdit::Normal);
    setAlignment(e.style->align == Trailing ? Qt::AlignRight
                 : e.style->align == Center ? Qt::AlignHCenter
                                            : Qt::AlignLeft);
    if (options.accepts && !validator()) setValidator(new Accepting(this, e));
  }
  void takeFocus(bool selects) override {
    setFocus();
    if (selects) selectAll();
  }
  QMenu* menu() override { return createStandardContextMenu(); }

  // In place of Qt's, which lets nobody see what comes. Menus call it by its name.
  Q_SLOT void paste() { take(QClipboard::Clipboard); }

 protected:
  void keyPressEvent(QKeyEvent* e) override {
    if (!e->matches(QKeySequence::Paste)) return QLineEdit::keyPressEvent(e);
    const bool selected = e->modifiers() == (Qt::ControlModifier | Qt::ShiftModifier);
    take(selected ? QClipboard::Selection : QClipboard::Clipboard);
  }
  void mouseReleaseEvent(QMouseEvent* e) override {
    if (e->button() != Qt::MiddleButton) return QLineEdit::mouseReleaseEvent(e);
    deselect();
    take(QClipboard::Selection);
  }
  void dropEvent(QDropEvent* e) override {
    QMimeData text;
    text.setText(cleaned(e->mimeData()->text()));
    QDropEvent drop(e->position(), e->possibleActions(), &text, e->buttons(), e->modifiers());
    drop.setDropAction(e->dropAction());
    QLineEdit::dropEvent(&drop);
    e->setDropAction(drop.dropAction());
    e->setAccepted(drop.isAccepted());
  }
  void focusInEvent(QFocusEvent* e) override {
    const auto left = std::exchange(left_, {});
    if (left && e->reason() != Qt::MouseFocusReason && !hasSelectedText()) {
      const QSignalBlocker quiet(this);
      const Untold untold;
      setCursorPosition(*left);
    }
    QLineEdit::focusInEvent(e);
  }
  void focusOutEvent(QFocusEvent* e) override {
    const Untold untold;
    QLineEdit::focusOutEvent(e);
    if (e->reason() != Qt::ActiveWindowFocusReason && e->reason() != Qt::PopupFocusReason) rest();
  }

 private:
  void take(QClipboard::Mode from) {
    const QString text = cleaned(QGuiApplication::clipboard()->text(from));
    if (text.isEmpty() || isReadOnly()) return;
    if (!hasSelectedText()) endStep();
    insert(text);
    endStep();
  }
  // Undo takes back what follows, and then what was before. Qt ends a step where the cursor moves.
  void endStep() {
    const QSignalBlocker quiet(this);
    const int at = cursorPosition();
    setCursorPosition(at > 0 ? at - 1 : 1);
    setCursorPosition(at);
  }

  // Qt always shows the part of a text where the cursor is. Nobody is at work there now: it is read from its beginning.
  void rest() {
    const QSignalBlocker quiet(this);
    left_ = cursorPosition();
    home(false);
  }
  std::optional<int> left_;  // where the cursor was, while it is elsewhere
};

// --- Several lines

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
    // Before a text that begins at the right the cursor stands behind its line, and would be out of sight.
    const double x = document()->defaultTextOption().alignment() & Qt::AlignRight ? -1 : 0;
    for (int i = 0; i < lines.lineCount(); ++i) {
      QTextLine line = lines.lineAt(i);
      line.setPosition({x, i * height + font.ascent() - line.ascent()});
    }
    all.setHeight(lines.lineCount() * height);
    return all;
  }
};

class LinesEditor final : public QPlainTextEdit, public Editor {
 public:
  explicit LinesEditor(QWidget* parent) : QPlainTextEdit(parent), Editor(true) {
    setViewportMargins(0, 0, 0, -1);  // Qt wants a pixel more than the lines take, or it scrolls the first one away
    auto* const text = new QTextDocument(this);
    text->setDocumentLayout(new EvenLines(text));
    setDocument(text);
    setFrameShape(QFrame::NoFrame);
    text->setDocumentMargin(0);
    text->clearUndoRedoStacks();  // or the first undo would bring the margin back
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // A blank typed past the end of a line would move all lines aside, and cut their first letters.
    QScrollBar* const aside = horizontalScrollBar();
    connect(aside, &QScrollBar::rangeChanged, aside, [aside] { aside->setRange(0, 0); });
    viewport()->setAutoFillBackground(false);
    setTabChangesFocus(true);
    connect(this, &QPlainTextEdit::textChanged, this, [this] {
      alignToReading(*this);
      endStep();
    });
  }
  QWidget& widget() override { return *this; }
  void listen(QObject* to, std::function<void()> typed, std::function<void()> selected) override {
    connect(this, &QPlainTextEdit::textChanged, to, std::move(typed));
    connect(this, &QPlainTextEdit::selectionChanged, to, selected);
    connect(this, &QPlainTextEdit::cursorPositionChanged, to, selected);
  }

  QString written() const override {  // Qt's plain text has lost its no-break spaces
    QString text = document()->toRawText();
    for (QChar& c : text)
      if (c == QChar::ParagraphSeparator || c == QChar::LineSeparator) c = '\n';
    return text;
  }
  void write(const QString& text, bool can_be_undone) override {
    const bool comes_back = hasFocus() && document()->isEmpty();  // or was left by a crash: the reader goes on with it
    const int at = comes_back ? int(text.size()) : textCursor().position();
    std::optional<Untold> untold;
    if (!hasFocus()) untold.emplace();
    if (can_be_undone && hasFocus() && !text.isEmpty())
      rewrite(text);
    else
      setPlainText(text);
    const int now = std::min(at, int(text.size()));
    mark(now, now);
  }
  std::pair<int, int> marked() const override { return {textCursor().selectionStart(), textCursor().selectionEnd()}; }
  void mark(int from, int to) override {
    QTextCursor cursor = textCursor();
    cursor.setPosition(from);
    cursor.setPosition(to, QTextCursor::KeepAnchor);
    setTextCursor(cursor);
  }
  bool canUndo(bool redo) const override {
    return redo ? document()->isRedoAvailable() : document()->isUndoAvailable();
  }

  void describe(const Element& e) override { setPlaceholderText(QString::fromStdString(optionsOf(e).hint)); }
  void takeFocus(bool) override {
    if (!hasFocus() && textCursor().atStart()) {
      const Untold untold;
      moveCursor(QTextCursor::End);  // where the reader goes on writing
    }
    setFocus();
  }
  QMenu* menu() override { return createStandardContextMenu(); }

  QRect cursor() const override { return cursorRect(); }
  bool hasMore(bool below) const override {
    QTextCursor end(document());
    end.movePosition(QTextCursor::End);
    return below ? cursorRect(end).bottom() > viewport()->height() : verticalScrollBar()->value() > 0;
  }
  double offset() const override { return verticalScrollBar()->value() * cursorRect().height(); }
  void moveTo(double offset) override { verticalScrollBar()->setValue(int(offset / cursorRect().height())); }

 protected:
  void insertFromMimeData(const QMimeData* from) override {
    QMimeData text;
    text.setText(cleaned(from->text()));
    QPlainTextEdit::insertFromMimeData(&text);
  }
  void inputMethodEvent(QInputMethodEvent* e) override {  // Qt shows the line on which the composed text begins
    QPlainTextEdit::inputMethodEvent(e);
    const QRect cursor = cursorRect();
    const double below = cursor.bottom() - viewport()->height();
    if (below > 0)
      verticalScrollBar()->setValue(verticalScrollBar()->value() + int(std::ceil(below / cursor.height())));
  }
  // Scrolls while the mouse is held outside the field. Text that is dragged out takes the mouse's release, which may
  // not come back: Qt then began the same drag again and again, and nothing else heard the mouse.
  void timerEvent(QTimerEvent* e) override {
    if (QGuiApplication::mouseButtons()) return QPlainTextEdit::timerEvent(e);
    QMouseEvent release(QEvent::MouseButtonRelease, QPointF(), QPointF(), QPointF(), Qt::NoButton, Qt::NoButton,
                        Qt::NoModifier);
    mouseReleaseEvent(&release);  // ends the timer
  }
  void resizeEvent(QResizeEvent* e) override {
    QPlainTextEdit::resizeEvent(e);
    verticalScrollBar()->setValue(0);  // it had moved before it grew
    ensureCursorVisible();
  }

 private:
  // Undo takes back a word or a paste, where Qt would go on with the step before, and a paragraph was gone at once. It
  // begins another after a text that counts as unchanged.
  void endStep() {
    QTextDocument& text = *document();
    const int added = text.characterCount() - std::exchange(length_, text.characterCount());
    if (std::abs(added) > 1 || text.characterAt(textCursor().position() - 1).isSpace()) text.setModified(false);
  }

  // What a view does to a text that is being written, such as completing a name, can be taken back like what was typed.
  void rewrite(const QString& text) {
    const QString old = written();
    const qsizetype shorter = std::min(old.size(), text.size());
    qsizetype from = 0, end = 0;
    while (from < shorter && old[from] == text[from]) ++from;
    while (end < shorter - from && old[old.size() - 1 - end] == text[text.size() - 1 - end]) ++end;
    QTextCursor cursor(document());
    cursor.setPosition(int(from));
    cursor.setPosition(int(old.size() - end), QTextCursor::KeepAnchor);
    cursor.insertText(text.mid(from, text.size() - from - end));
  }

  int length_ = 1;
};

Editor* makeEditor(QWidget* parent, bool many_lines) {
  const Untold untold;
  if (many_lines) return new LinesEditor(parent);
  return new LineEditor(parent);
}

}  // namespace view

#include "editors.moc"
