#pragma once
// The native editor within a text field: one of a single line, or one of many.

#include <QObject>
#include <QPointF>
#include <QRect>
#include <QString>
#include <functional>
#include <memory>
#include <optional>

class QMenu;
class QWidget;

namespace view {

struct Element;

// Places in the text are counted as Qt does.
class Editor {
 public:
  explicit Editor(bool many) : many_lines(many) {}
  virtual ~Editor() = default;
  const bool many_lines;

  virtual QWidget& widget() = 0;
  // Until `to` is disconnected.
  virtual void listen(QObject* to, std::function<void()> typed, std::function<void()> selected) = 0;

  virtual QString written() const = 0;
  virtual void write(const QString&, bool can_be_undone) = 0;  // by the view
  // What a paste, a drop or an input method brings, without what nobody could see to delete it: control characters, and
  // in a single line the blanks that its breaks would leave at both ends.
  virtual QString cleaned(const QString&) const;
  virtual std::pair<int, int> marked() const = 0;
  virtual void mark(int from, int to) = 0;
  virtual bool canUndo(bool redo) const = 0;

  virtual void describe(const Element&) = 0;  // all but its text
  virtual void takeFocus(bool selects) = 0;   // a single line; in several it goes on at the end
  virtual QMenu* menu() = 0;                  // to copy and paste

  // Of several lines.
  virtual QRect cursor() const { return {}; }
  virtual bool hasMore(bool /*below*/) const { return false; }  // out of sight
  virtual double offset() const { return 0; }                   // how far its lines have moved up
  virtual void moveTo(double /*offset*/) {}

  struct {
    std::optional<QPointF> from;     // while it may still be a tap or a long press
    std::optional<double> lines_at;  // moves the lines: where the first one would stand
    std::unique_ptr<QObject> rest;   // the time that makes it a long press
    bool brought_focus = false;      // by the press that still lasts
  } finger;
};

Editor* makeEditor(QWidget* parent, bool many_lines);

}  // namespace view
