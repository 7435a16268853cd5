#pragma once
#include <functional>
#include <optional>

#include "view/state.h"
#include "view/style.h"

namespace view {

class Tree;
struct Element;

// The colours of sheets, popovers and alerts over a view, where they are not those of all windows.
extern const Environment<std::optional<Theme>> sheetTheme;
// That of the icon before a name in a sidebar, which tells whether it is chosen. Labels take it by themselves.
extern const Environment<Color> sidebarMark;
// Where a page has colours of its own: what the tracks of its sliders and progress bars are a shade of.
extern const Environment<Color> trackInk;

// While this stands, `theme()` is what the tree wears, or what stands over an element.
class Wearing {
 public:
  explicit Wearing(Tree&);
  explicit Wearing(const Element&);
  explicit Wearing(const Theme&);  // which has to outlive it
  ~Wearing();
  Wearing(const Wearing&) = delete;

 private:
  const Theme* const before_;
};
const Theme* wornTheme();  // null: that of all windows

// Letters in the reader's text size. Those of titles grow by as many points as those of texts.
double grownLetters(double size);
double lettersGrownTo(double size);  // which ones are this large then

// Which trees have to be painted again when the theme changes.
void watchTheme(const void* owner, std::function<void()>);
void unwatchTheme(const void* owner);

}  // namespace view
