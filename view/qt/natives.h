#pragma once
// Text fields, and objects that bring their own widget: what stands above the painted canvas.

#include <list>

#include "view/controls.h"
#include "view/qt/editors.h"
#include "view/qt/surface.h"

namespace view {

class Natives : public QObject {
 public:
  explicit Natives(SurfaceWidget&);
  ~Natives() override;
  void place(const std::vector<NativePlace>&);
  void focus(Element*, bool selects);
  bool canUndo(const Element& field, bool redo) const;
  QWidget* widgetOf(const Element&) const;
  void cover();                        // finds what lies above them
  void repaint(const QRect& changed);  // the same, where the surface has changed

 protected:
  bool eventFilter(QObject*, QEvent*) override;

 private:
  void restyle();  // the theme has changed
  struct Native {
    Element* element = nullptr;  // null: not in sight
    QWidget* widget = nullptr;
    std::weak_ptr<NativeObject> object{};
    Editor* editor = nullptr;  // of a text field: the widget itself
    std::string described{};   // the text that its view last asked for
    std::optional<TextRange> selection{};
    QWidget* cover = nullptr;  // what is painted above it
    bool had_keys = false;     // when it was disabled
  };
  Native& nativeFor(Element&);
  Native* find(const QObject* widget);
  Editor* editorOf(const Element&) const;
  void listen(QObject* widget);
  void describe(Native&);
  void enable(Native&, bool);
  void show(QWidget&, bool);
  void typed(Native&);
  void selected(Native&);
  void followCursor(const Native&);
  bool touched(Native& field, const QMouseEvent&);  // whether the event ends here

  SurfaceWidget& surface_;
  std::list<Native> natives_;
  bool writing_ = false;  // the change comes from the view
  bool selects_ = false;  // the text of a field that gets the focus, and has no widget yet
};

}  // namespace view
