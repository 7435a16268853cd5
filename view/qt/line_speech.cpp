/*
 * Answers a screen reader's questions about a one-line field from the QLineEdit itself, keeping no
 * copy of its text or selection. What is read comes from the displayed text, so a field that masks
 * its content gives out the mask. Each change of text, whether it sets, inserts or deletes, ends
 * in `replaceText`, which refuses when the field can't be edited. The object refers to the line
 * and must not be used after it.
 */
#include "view/qt/line_speech.h"

#include <QAccessibleWidget>
#include <QLineEdit>
#include <QTextBoundaryFinder>

namespace view {

namespace {

class SpeakingLine final : public QAccessibleWidget,
                           public QAccessibleTextInterface,
                           public QAccessibleEditableTextInterface {
 public:
  explicit SpeakingLine(QLineEdit& line) : QAccessibleWidget(&line, QAccessible::EditableText), line_(line) {}

  // The bases lie at different addresses within the object, so each cast has to name its interface
  // before the pointer loses its type.
  void* interface_cast(QAccessible::InterfaceType type) override {
    if (type == QAccessible::TextInterface) return static_cast<QAccessibleTextInterface*>(this);
    if (type == QAccessible::EditableTextInterface) return static_cast<QAccessibleEditableTextInterface*>(this);
    return QAccessibleWidget::interface_cast(type);
  }
  QString text(QAccessible::Text which) const override {
    return which == QAccessible::Value ? line_.displayText() : QAccessibleWidget::text(which);
  }
  void setText(QAccessible::Text which, const QString& text) override {
    if (which == QAccessible::Value) replaceText(0, characterCount(), text);
  }
  QAccessible::State state() const override {
    QAccessible::State s = QAccessibleWidget::state();
    s.editable = !line_.isReadOnly(), s.readOnly = line_.isReadOnly();
    s.passwordEdit = secret();
    s.selectableText = true;
    return s;
  }

  int selectionCount() const override { return line_.hasSelectedText() ? 1 : 0; }
  void selection(int, int* from, int* to) const override {
    *from = *to = 0;
    if (line_.hasSelectedText()) *from = line_.selectionStart(), *to = line_.selectionEnd();
  }
  // QLineEdit takes a start and a length: from 2 to 5 selects three characters. It has one
  // selection at most, so a new one replaces the old.
  void addSelection(int from, int to) override { line_.setSelection(from, to - from); }
  void removeSelection(int) override { line_.deselect(); }
  void setSelection(int, int from, int to) override { addSelection(from, to); }
  int cursorPosition() const override { return line_.cursorPosition(); }
  void setCursorPosition(int position) override { line_.setCursorPosition(position); }

  int characterCount() const override { return int(line_.text().size()); }
  QString text(int from, int to) const override { return line_.displayText().mid(from, to - from); }
  QString textAtOffset(int offset, QAccessible::TextBoundaryType unit, int* from, int* to) const override {
    const QString all = text(0, characterCount());
    const bool words = unit == QAccessible::WordBoundary;
    // An empty text has to leave here, since `last` would be -1 below.
    if (secret() || all.isEmpty() || (!words && unit != QAccessible::SentenceBoundary))
      return QAccessibleTextInterface::textAtOffset(offset, unit, from, to);
    QTextBoundaryFinder finder(words ? QTextBoundaryFinder::Word : QTextBoundaryFinder::Sentence, all);
    const int last = characterCount() - 1;  // the cursor behind the text belongs to its last word
    // In "abc def" an offset of 7 becomes 6, which lies in "def"; the search then gives 4 to 7.
    finder.setPosition(offset < 0 ? last : std::min(offset, last));
    *from = int(finder.isAtBoundary() ? finder.position() : finder.toPreviousBoundary());
    *to = int(finder.toNextBoundary());
    return text(*from, *to);
  }
  QString attributes(int, int* from, int* to) const override {
    *from = 0, *to = characterCount();  // the same for all of it
    return {};
  }

  QRect characterRect(int offset) const override {
    QRect place = line_.inputMethodQuery(Qt::ImCursorRectangle).toRect();
    const QString shown = line_.displayText();
    const auto width = [&](int length) { return line_.fontMetrics().horizontalAdvance(shown.left(length)); };
    // The cursor's rectangle already accounts for how far the line has scrolled. With letters 8
    // wide, the cursor at 5 and an offset of 2, it moves by 16 - 40 = -24.
    place.translate(width(offset) - width(cursorPosition()), 0);
    place.setWidth(width(offset + 1) - width(offset));
    return {line_.mapToGlobal(place.topLeft()), place.size()};
  }
  int offsetAtPoint(const QPoint& point) const override { return line_.cursorPositionAt(line_.mapFromGlobal(point)); }
  void scrollToSubstring(int from, int) override { setCursorPosition(from); }

  void deleteText(int from, int to) override { replaceText(from, to, {}); }
  void insertText(int offset, const QString& text) override { replaceText(offset, offset, text); }
  void replaceText(int from, int to, const QString& text) override {
    // The line's own `insert` would also change a read-only field.
    if (line_.isReadOnly() || !line_.isEnabled()) return;
    // `insert` replaces what is selected, and an empty range just puts the cursor there. Unlike
    // `setText`, this leaves the user's undo history in place.
    line_.setSelection(from, to - from);
    line_.insert(text);
  }

 private:
  bool secret() const { return line_.echoMode() != QLineEdit::Normal; }
  QLineEdit& line_;
};

}  // namespace

QAccessibleInterface* speakingLine(QLineEdit& line) { return new SpeakingLine(line); }

}  // namespace view
