#pragma once
// Windows on the screen, and pictures of views without one. A QApplication stands while any of this is used.
//
//   Window window(LibraryView{model}, {1280, 820});
//   window.setTitle("Library");
//   window.show();

#include <functional>
#include <memory>
#include <string>

#include "view/view.h"

class QImage;
class QWidget;

namespace view {

class Tree;
class SurfaceWidget;

class Window {
 public:
  explicit Window(View content, Size = {1280, 820});
  ~Window();
  Window(Window&&) noexcept;

  void show();  // or raises it
  void hide();
  void setTitle(const std::string&);
  // Runs when the reader closes the window; without one it only hides.
  void onClose(Action);

  // Values for all views of the window, such as `window.tree().environment(textScale, 1.2)`.
  Tree& tree();
  QWidget* widget();

 private:
  std::unique_ptr<SurfaceWidget> widget_;
  std::unique_ptr<Tree> tree_;
};

// What a screen has to keep free above a window, in points.
int titleBar();
// As much of this as the first screen has room for: a small one with large letters has few points.
Size onScreen(Size);

struct PictureOptions {
  Size size{1280, 820};          // an Ideal side is as long as the view likes
  double scale = 1;              // pixels a point
  double text = 1;               // the reader's text size
  std::optional<Theme> theme{};  // else that of this moment
  bool paper = true;             // below the view; else the picture is clear there, and has no native controls
};
// Draws a view once nothing is left to do in it.
QImage drawView(const View&, const PictureOptions&);
bool savePicture(const std::string& png, const View&, const PictureOptions&);

}  // namespace view
