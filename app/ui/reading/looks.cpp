/*
 * Gives the reading sheets one common frame and the accent-coloured plain button.
 */
#include "app/ui/reading/views.h"

namespace app {

// Buttons keep the given order, so callers place the Spacer themselves.
View ReadingSheet(const std::string& title, Views content, Views buttons) {
  return VStack({.gap = 20, .align = Leading},
                {Text(title).serif(Title2).heading(), Group(std::move(content)), HStack(std::move(buttons))})
      .padding(24);
}

View AccentButton(const View& label, const Action& press) {
  return Button(label.font(Subheadline, Weight::medium).color(QvlColor::accent), press).buttonLook(PlainButton);
}

}  // namespace app
