#pragma once
// What a finger needs. Dragging scrolls, a pull at the top runs `.refresh`, and a long press opens `.contextMenu`
// without any of this; here is what a view has to say itself.

#include "view/view.h"

namespace view {

// Below this the mouse counts as a finger, and sheets take the window's width. A real finger always counts as one.
extern const Environment<bool> touchMode;

// How a press has come about, asked within `.onPointer`. A finger that rests first acts as the mouse does.
enum class Gesture : uint8_t { none, tap, swipe };
Gesture gesture();

// True while a keyboard on the screen takes room from the window.
extern const Environment<bool> keyboardShown;

struct SwipeAction {
  std::string title, symbol;
  Action action;
  ButtonRole role = ButtonRole::normal;
  std::optional<Color> tint{};  // else red when destructive, and grey
};
// The first of an edge stands outermost, and a full swipe runs it. Each is also a named action of the row,
// and Ctrl+Left and Ctrl+Right uncover them.
struct SwipeActions {
  std::vector<SwipeAction> leading{}, trailing{};
};
View swipeable(const View& row, SwipeActions);

// A context menu. Opened by a long press, it has `preview` above it.
View menuWithPreview(const View&, View items, View preview);

// Tells where a view stands in its window, after each layout or scroll that has moved it.
View onPlace(const View&, std::function<void(const Rect&)>);

// False on a page that another one covers, and in what OneOf does not show.
extern const Environment<bool> inSight;
// `came` runs when the view appears in sight and each time it returns; `left` when it is covered or goes.
View onSight(const View&, Action came, Action left = {});
// Shows one of several. The others keep their state and scroll place.
View OneOf(size_t shown, Views);

}  // namespace view
