// Labels, sections and other small compositions.
#include "view/node.h"

namespace view {

View Label(std::string text, std::string symbol, std::string second_line) {
  const View lines = second_line.empty()
                         ? Text(text)
                         : VStack({.gap = 2, .align = Leading},
                                  {Text(text), Text(second_line).font(Caption).color(ColorRole::inkSecondary)});
  return add(HStack({.gap = 6}, {Icon(symbol).silent(), lines}),
             LabelAttribute{std::move(text), std::move(symbol), std::move(second_line)});
}

View Section(View header, Views content, View footer) {
  return Group({header.font(Headline).color(ColorRole::inkSecondary), Group(std::move(content)),
                footer.font(Caption).color(ColorRole::inkSecondary)});
}

View Form(Views sections) { return Scroll(VStack({.gap = 12, .align = Leading}, std::move(sections)).padding(20)); }
View FormRow(View label, View control) { return HStack({std::move(label), Spacer(12), std::move(control)}); }

View Disclosure(View label, Binding<bool> open, View content) {
  struct Disclosed {
    View label;
    Binding<bool> open;
    View content;
    View body() const {
      const bool now = open.get();
      const View header = Button(HStack({Icon(now ? "chevron.down" : "chevron.right").silent(), label}), [open = open] {
                            open.set(!open.get());
                          }).buttonLook(PlainButton);
      return VStack({.align = Leading},
                    {add(header, SpeakAttribute{.expanded = now}), If(now, [&] { return content; })});
    }
  };
  return Disclosed{std::move(label), std::move(open), std::move(content)};
}

View EmptyState(std::string symbol, std::string title, std::string message, View actions) {
  return VStack(
             {.gap = 12},
             {Icon(std::move(symbol)).font(LargeTitle).color(ColorRole::inkTertiary).silent(),
              Text(std::move(title)).serif(Title).heading(),
              If(!message.empty(),
                 [&] { return Text(message).color(ColorRole::inkSecondary).textAlign(Center).limit({.max_w = 360}); }),
              std::move(actions)})
      .padding(32)
      .fill();
}

}  // namespace view
