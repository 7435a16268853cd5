// Labels, sections and other small compositions.
#include "view/controls/parts.h"

namespace view {

// insideForm is switched on below a Form and off again for the control of a FormField, and
// SectionView chooses its look by it. FormRow sets labelled for its control. Both are false by
// default, so a Section that stands in no Form takes the look for a list.
const Environment<bool> insideForm{false}, labelled{false};

View Label(std::string text, std::string symbol, std::string second_line) {
  // The result carries its strings twice: drawn in the stack, and as data in a LabelAttribute,
  // from which sidebarLabel() and the menus take text and symbol to arrange them anew. The strings
  // are moved only in the last line, as the views above still read them.
  const View lines = second_line.empty()
                         ? Text(text)
                         : VStack({.gap = 2, .align = Leading},
                                  {Text(text), Text(second_line).font(Caption).color(ColorRole::inkSecondary)});
  const View both = HStack({.gap = 6}, {Icon(symbol).silent(), lines});
  return add(both, LabelAttribute{std::move(text), std::move(symbol), std::move(second_line)});
}

// --- Forms

static constexpr double edge = 14, row_height = 44;

// What appears to tell of the row above, such as a mistake in its field.
static bool tellsOfItsField(const View& row) {
  // One live SpeakAttribute on the row is enough. The row must not be empty, as its node is used
  // without a test; rowsOf() sorts out empty views first.
  bool tells = false;
  row.node()->each<SpeakAttribute>([&](const SpeakAttribute& a) { tells |= a.live; });
  return tells;
}

// A row for each view; groups, as ForEach makes them, are taken apart. An empty one keeps its place, so that what comes
// or goes takes the keys from no field below it.
static std::vector<View> rowsOf(const std::vector<View>& views, bool& first) {
  // The flag `first` is shared with the calls for nested groups, so only the uppermost row of the
  // whole card goes without a divider. An empty view leaves it as it is: of {empty, A, B} only B
  // gets a line above it.
  std::vector<View> rows;
  for (const View& view : views) {
    if (!view) {
      rows.emplace_back();
      continue;
    }
    // Only the children and the id of a group are carried over. One with attributes would lose
    // them here, so it is kept whole as a single row.
    if (view.node()->kind == Kind::group && view.node()->attributes.empty()) {
      rows.push_back(Group(rowsOf(view.node()->children, first)).id(view.node()->id));
      continue;
    }
    const bool tells = !first && tellsOfItsField(view);  // no line stands between the two
    View row = view.padding(Horizontal, edge);
    // A row that tells of its field gets no padding above and no least height, so it stays close
    // to the field. Other rows are at least 44 high.
    row = tells ? row.padding(Bottom, 10).fillWidth(Leading)
                : row.padding(Vertical, 6).limit({.max_w = Unbounded, .min_h = row_height, .align = Leading});
    // The divider's place is kept by an empty view when there is no line, so the row is always the
    // second child. The id comes from the view as it was given, before padding and limits were put
    // around it.
    rows.push_back(Group({first || tells ? View() : Divider().padding(Leading, edge), row}).id(view.node()->id));
    first = false;
  }
  return rows;
}

struct SectionView {
  View header;
  Views content;
  View footer;

  View body() const {
    // The menu is tested first: there a section must give nothing but its parts, without card or
    // padding, as they are read as menu items.
    if (insideMenu) return Group({header, Group(content), footer});
    if (!insideForm)  // in a list
      return Group(
          {header.font(Subheadline, Weight::semibold)
               .color(ColorRole::inkSecondary)
               .heading()
               .padding(Horizontal, 10)
               .padding(Top, 16)
               .padding(Bottom, 6),
           Group(content),
           footer.font(Subheadline).color(ColorRole::inkSecondary).padding(Horizontal, 10).padding(Vertical, 6)});
    // The flag starts anew for each section, so no card begins with a line.
    bool first = true;
    const View card = VStack({.gap = 0, .align = Leading}, rowsOf(content, first))
                          .background(ColorRole::surface, rounded(10))
                          .border(ColorRole::rule, 1, rounded(10));
    return VStack({.gap = 8, .align = Leading},
                  {header.font(Headline).heading().padding(Leading, edge), card,
                   footer.font(Subheadline).color(ColorRole::inkSecondary).padding(Horizontal, edge)});
  }
};
View Section(View header, Views content, View footer) {
  return SectionView{std::move(header), std::move(content), std::move(footer)};
}

View Form(Views sections) {
  return Scroll(
             VStack({.gap = 24, .align = Leading}, std::move(sections)).limit({.max_w = 640}).fillWidth().padding(20))
      .environment(insideForm, true);
}

View FormRow(View label, View control) {
  // When the label has words and the control is more than plain text, the label falls silent and
  // its words become the control's label, so the name is heard once. For Text("Name") beside a
  // field, the field is called "Name". Beside Text("3") both stay audible, since a plain text has
  // no use for a name.
  const std::string name = words(label);
  const bool names = isPlain(label) && !name.empty() && !isPlain(control);  // else both are read out
  return HStack({names ? label.silent() : label, Spacer(12),
                 (names ? control.label(name) : control).environment(labelled, true)});
}

View FormField(View caption, View control) {
  // The control is told that it is not in a form, even when this field stands in one, because its
  // caption already has a place above it.
  return VStack({.gap = 2, .align = Leading},
                {caption.font(Caption).color(ColorRole::inkSecondary).silent(), control.environment(insideForm, false)})
      .fillWidth(Leading);
}

// --- What opens and what is empty

struct DisclosureView {
  View label;
  Binding<bool> open;
  View content;
  View body() const {
    const bool now = open.get();
    const View arrow = Icon("chevron.right", IconSize::small)
                           .color(ColorRole::inkSecondary)
                           .rotation(now ? 90 : 0)
                           .animate(spring(0.3, 0.9), now)
                           .silent();
    const View head = HStack({.gap = 6}, {arrow, label}).limit({.max_w = Unbounded, .min_h = 28, .align = Leading});
    // The action reads the binding when it is pressed and does not use `now`, so it also turns the
    // right way if the value has changed since this body was made.
    return VStack({.gap = 4, .align = Leading},
                  {Pressable(head, [open = open] { open.set(!open.get()); }, {.expanded = now}).buttonLook(PlainButton),
                   If(now, [&] { return content; })});
  }
};
View Disclosure(View label, Binding<bool> open, View content) {
  return DisclosureView{std::move(label), std::move(open), std::move(content)};
}

View EmptyState(std::string symbol, std::string title, std::string message, View actions) {
  // The title is live and the icon silent. The message keeps its place among the children when it
  // is empty, so the actions after it do not move up.
  return VStack({.gap = 8},
                {Icon(std::move(symbol)).font({.size = 40}).color(ColorRole::inkTertiary).padding(Bottom, 8).silent(),
                 Text(std::move(title)).serif(Title).textAlign(Center).heading().live(),
                 If(!message.empty(),
                    [&] {
                      return Text(message)
                          .color(ColorRole::inkSecondary)
                          .textAlign(Center)
                          .limit({.max_w = 360})
                          .fixed(false, true);
                    }),
                 actions.padding(Top, 8)})
      .padding(32)
      .fill();
}

}  // namespace view
