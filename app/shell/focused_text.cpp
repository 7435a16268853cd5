/*
 * Carries out the Edit menu's commands on whichever widget has the focus, if it is a `QLineEdit`
 * or a `QPlainTextEdit`. The functions that take a command alone find the widget and its kind,
 * then pass it to the overload or template for that kind. Nothing is remembered between calls, so
 * an answer of `can_run` holds just until the focus or the text changes.
 */
#include "app/shell/focused_text.h"

#include <QApplication>
#include <QLineEdit>
#include <QPlainTextEdit>

namespace shell {

static bool can_run(TextCommand command, const QLineEdit& line) {
  const bool is_readable = line.echoMode() == QLineEdit::Normal;  // not a password
  switch (command) {
    case TextCommand::undo: return line.isUndoAvailable();
    case TextCommand::redo: return line.isRedoAvailable();
    case TextCommand::cut:
    case TextCommand::copy: return is_readable && line.hasSelectedText();
    case TextCommand::paste: return !line.isReadOnly();  // what there is comes from another program, which may be slow
    case TextCommand::select_all: return !line.text().isEmpty();
  }
  // Reached only by a value that is none of the enumerators.
  return false;
}

static bool can_run(TextCommand command, const QPlainTextEdit& text) {
  switch (command) {
    case TextCommand::undo: return text.document()->isUndoAvailable();
    case TextCommand::redo: return text.document()->isRedoAvailable();
    case TextCommand::cut:
    case TextCommand::copy: return text.textCursor().hasSelection();
    case TextCommand::paste: return !text.isReadOnly();
    case TextCommand::select_all: return !text.document()->isEmpty();
  }
  return false;
}

// One template does for both kinds, as their functions have the same names.
template <class Field>
static void run(TextCommand command, Field& field) {
  switch (command) {
    case TextCommand::undo: return field.undo();
    case TextCommand::redo: return field.redo();
    case TextCommand::cut: return field.cut();
    case TextCommand::copy: return field.copy();
    // Looked up by name at run time, so a slot `paste` that a derived field declares is found.
    // `paste` isn't virtual: a direct call would run that of Qt's class.
    case TextCommand::paste: QMetaObject::invokeMethod(&field, "paste"); return;  // the field's own, which cleans it
    case TextCommand::select_all: return field.selectAll();
  }
}

// With no focus the widget is null, the casts give null as well, and nothing can be done.
bool can_run(TextCommand command) {
  const QWidget* const widget = QApplication::focusWidget();
  if (const auto* line = qobject_cast<const QLineEdit*>(widget)) return can_run(command, *line);
  if (const auto* text = qobject_cast<const QPlainTextEdit*>(widget)) return can_run(command, *text);
  return false;
}

void run(TextCommand command) {
  QWidget* const widget = QApplication::focusWidget();
  // A widget is at most one of the two, so at most one of these runs.
  if (auto* line = qobject_cast<QLineEdit*>(widget)) run(command, *line);
  if (auto* text = qobject_cast<QPlainTextEdit*>(widget)) run(command, *text);
}

}  // namespace shell
