/*
 * Turns chained modifier calls into a tree of nodes that describes an interface; closures are
 * stored here, not called. Leaves and arrangements start a node through make(). Modifiers mostly
 * either copy the node and append an attribute, through add(), or put a new node around the view,
 * through wrap(). A node is not written to once a View holds it, so views can share nodes, and a
 * modifier's result has to be used, because the view it was called on stays as it was. An empty
 * view stays empty through add() and wrap().
 */
#include "view/view.h"

#include "view/node.h"

namespace view {

View::View(std::string text) : View(Text(std::move(text))) {}

// The view itself is held without its type, and `type` is what goes with it to make sense of the
// pointer. The node keeps the address of `type`, not a copy, so it has to live at least as long as
// the node.
View::View(std::shared_ptr<const void> view, const detail::ViewType& type) {
  auto node = std::make_shared<Node>();
  node->kind = Kind::composed;
  node->view = std::move(view);
  node->type = &type;
  node_ = std::move(node);
}

// The node is filled while it is still writable and handed over as const. Other views may share it
// from then on, so later changes need a copy, as in add().
View make(Kind kind, std::vector<Attribute> attributes, std::vector<View> children) {
  auto node = std::make_shared<Node>();
  node->kind = kind;
  node->attributes = std::move(attributes);
  node->children = std::move(children);
  return View(std::shared_ptr<const Node>(std::move(node)));
}

// Copies the whole node, id and child list included, and appends, so attributes stand in the order
// of the calls: Text("a").opacity(0.5).blur(2) holds text, opacity, blur. A repeated modifier does
// not replace the earlier entry, it adds a second one.
View add(const View& view, Attribute a) {
  if (!view) return {};
  auto node = std::make_shared<Node>(*view.node());
  node->attributes.push_back(std::move(a));
  return View(std::shared_ptr<const Node>(std::move(node)));
}

// For modifiers that need an element of their own around the host. Attributes added before stay on
// the child and those added afterwards go on the new node, so background(fill) after padding()
// belongs to the padded box, and before it to the content alone.
template <class T>
static View wrap(Kind kind, const View& host, T a, View second = {}) {
  if (!host) return {};
  std::vector<View> children{host};
  // The host is child 0 for overlays and backgrounds alike; the kind tells which of the two it is.
  // An empty second view is left out, so such a node can have a single child.
  if (second) children.push_back(std::move(second));
  return make(kind, {attribute(std::move(a))}, std::move(children));
}

// --- Size and place

View View::padding(double all) const { return padding(AllSides, all); }
// `sides` is a set of bits, and a side that is not in it gets 0: Leading and Top with n = 8 give
// 8, 8, 0, 0 in the order leading, top, trailing, bottom. Two calls nest two nodes, so their
// insets are not merged into one attribute.
View View::padding(Side sides, double n) const {
  return wrap(
      Kind::padding, *this,
      PaddingAttribute{sides & Leading ? n : 0, sides & Top ? n : 0, sides & Trailing ? n : 0, sides & Bottom ? n : 0});
}
View View::frame(double w, double h, Align align) const {
  return wrap(Kind::frame, *this, FrameAttribute{{w, h}, align});
}
View View::limit(Limits limits) const { return wrap(Kind::limit, *this, LimitAttribute{limits}); }
// Names the greatest width and the alignment; the other limits keep their defaults, so the height
// is not touched.
View View::fillWidth(Align align) const { return limit({.max_w = Unbounded, .align = align}); }
View View::fill(Align align) const { return limit({.max_w = Unbounded, .max_h = Unbounded, .align = align}); }
View View::fixed(bool w, bool h) const { return wrap(Kind::fixed, *this, FixedAttribute{w, h}); }
View View::aspect(double ratio) const { return wrap(Kind::aspect, *this, AspectAttribute{ratio}); }
View View::overlay(View over, Align align, bool mouse) const {
  return wrap(Kind::overlay, *this, LayerAttribute{align, mouse}, std::move(over));
}
View View::background(View under, Align align) const {
  return wrap(Kind::background, *this, LayerAttribute{align, true}, std::move(under));
}
// No kind of its own: the bar becomes a sibling in a stack without gap, not a layer over the
// content. Top puts it first, and every other edge puts it last.
View View::pinned(Side edge, View bar) const {
  return edge == Top ? VStack({.gap = 0}, {std::move(bar), *this}) : VStack({.gap = 0}, {*this, std::move(bar)});
}

// --- Look

View View::background(Fill fill, Shape shape) const {
  // A fill is an attribute on the same node, whereas the overload that takes a View makes a layer
  // node with a second child.
  return add(*this, BackgroundAttribute{std::move(fill), std::move(shape)});
}
View View::border(Fill fill, double width, Shape shape, double outset, std::vector<double> dash) const {
  return add(*this,
             BorderAttribute{std::move(fill), {.width = width, .dash = std::move(dash)}, std::move(shape), outset});
}
View View::clip(Shape shape) const { return add(*this, ClipAttribute{std::move(shape)}); }
View View::shadow(Shadow shadow) const { return add(*this, ShadowAttribute{shadow}); }
View View::glass(Shape shape) const { return add(*this, GlassAttribute{std::move(shape)}); }
View View::opacity(double opacity) const { return add(*this, OpacityAttribute{opacity}); }
View View::blur(double radius) const { return add(*this, BlurAttribute{radius}); }
View View::mask(Gradient gradient) const { return add(*this, MaskAttribute{std::move(gradient)}); }
View View::offset(double x, double y) const { return add(*this, OffsetAttribute{x, y}); }
View View::scale(double factor, Align anchor) const { return add(*this, ScaleAttribute{factor, anchor}); }
View View::rotation(double degrees, Align anchor) const { return add(*this, RotationAttribute{degrees, anchor}); }
View View::redacted(bool on) const { return add(*this, StyleAttribute{.redacted = on}); }

// --- Text

View View::font(Font font) const { return add(*this, StyleAttribute{.font = font}); }
// Ends in font(Font), so a text style and an explicit font leave the same kind of attribute and
// follow the same rules in StyleAttribute::apply.
View View::font(TextStyle style, Weight weight) const { return font(sansFont(style, weight)); }
View View::serif(TextStyle style, Weight weight) const { return font(serifFont(style, weight)); }
View View::weight(Weight weight) const { return add(*this, StyleAttribute{.weight = weight}); }
View View::italic() const { return add(*this, StyleAttribute{.italic = true}); }
View View::tracking(double tracking) const { return add(*this, StyleAttribute{.tracking = tracking}); }
View View::equalDigits() const { return add(*this, StyleAttribute{.equal_digits = true}); }
View View::color(Color color) const { return add(*this, StyleAttribute{.color = color}); }
// The color is recorded twice: as a style field, which apply() copies into the Style, and in the
// environment under nearestTint for whoever reads that key. Both have to get the same color, or
// the two readers would disagree.
View View::tint(Color color) const { return add(*this, StyleAttribute{.tint = color}).environment(nearestTint, color); }
View View::lines(int most) const { return add(*this, StyleAttribute{.lines = most}); }
View View::textAlign(Align align) const { return add(*this, StyleAttribute{.align = align}); }
View View::shrink(double least) const { return add(*this, StyleAttribute{.least_scale = least}); }
View View::selectable(bool on) const { return add(*this, StyleAttribute{.selectable = on}); }

// Lays one attribute over a style that may already hold values; fields that were not set leave `s`
// alone. The font has to come first, because it replaces the whole s.font and would wipe out a
// weight, italic or tracking written before it.
void StyleAttribute::apply(Style& s) const {
  if (font) {  // what was said beside a font goes on: `.font(Caption).tracking(1)`
    const Font before = std::exchange(s.font, *font);
    // Italic and equal digits add up: an upright font set over an italic one stays italic. Turning
    // italic off takes the explicit field below.
    s.font.italic |= before.italic, s.font.equalDigits |= before.equalDigits;
    // A tracking of 0 counts as not given. With 1 set before, a new font with 0 ends at 1, and one
    // with 2 keeps 2. The earlier weight is not carried over; the new font's own weight stands.
    if (s.font.tracking == 0) s.font.tracking = before.tracking;
  }
  // Weight has no empty state, so `automatic` stands for not set.
  if (weight != Weight::automatic) s.font.weight = weight;
  // Here and below, the test asks whether a value was given, not whether it is true. A given false
  // is written too, so redacted(false) undoes a redacted(true) applied before it.
  if (italic) s.font.italic = *italic;
  if (equal_digits) s.font.equalDigits = *equal_digits;
  if (tracking) s.font.tracking = *tracking;
  if (color) s.color = *color;
  if (tint) s.tint = *tint;
  if (lines) s.lines = *lines;
  if (align) s.align = *align;
  if (least_scale) s.least_scale = *least_scale;
  if (selectable) s.selectable = *selectable;
  if (redacted) s.redacted = *redacted;
}

// --- Mouse, keys, focus

View View::disabled(bool on) const { return on ? environment(enabled, false) : *this; }
View View::tooltip(std::string text) const { return add(*this, TooltipAttribute{std::move(text)}); }
// Single and double taps share one attribute type and differ in the count, 1 or 2. A view with
// both carries two entries.
View View::onTap(Action f) const { return add(*this, TapAttribute{1, std::move(f)}); }
View View::onDoubleTap(Action f) const { return add(*this, TapAttribute{2, std::move(f)}); }
View View::onHover(Binding<bool> hovering) const { return add(*this, HoverAttribute{std::move(hovering)}); }
View View::onPointer(std::function<bool(const PointerEvent&)> f) const {
  return add(*this, PointerAttribute{std::move(f)});
}
View View::onWheel(std::function<bool(double, double)> f) const { return add(*this, WheelAttribute{std::move(f)}); }
View View::onKey(std::function<bool(const KeyPress&)> f) const { return add(*this, KeyAttribute{std::move(f)}); }
// Has no action of its own: the second field stays empty, which sets it apart from the overload
// below.
View View::shortcut(std::string keys) const { return add(*this, ShortcutAttribute{std::move(keys), {}}); }
View View::shortcut(std::string keys, Action f) const {
  return add(*this, ShortcutAttribute{std::move(keys), std::move(f)});
}
// The items are a finished view, built along with this description, unlike sheets and popovers,
// which take a function and can build their content when it is needed.
View View::contextMenu(View items) const { return add(*this, MenuAttribute{std::move(items), true}); }
View View::mouseThrough() const { return add(*this, MouseThroughAttribute{}); }
View View::refresh(Action f) const { return add(*this, RefreshAttribute{std::move(f)}); }
View View::drag(std::function<Drag()> f) const { return add(*this, DragAttribute{std::move(f)}); }
View View::drag(std::string text) const {
  // Captures the text by value, because the closure outlives this call.
  return drag([text] { return Drag{.text = text}; });
}
View View::onDrop(std::vector<std::string> types, std::function<bool(const Drop&)> f, Binding<bool> hovering) const {
  return add(*this, DropAttribute{std::move(types), std::move(f), std::move(hovering)});
}
// The focus modifiers each fill one field of a FocusAttribute and leave the others at their
// defaults. focusable().focus(b) therefore leaves two entries on the node; nothing merges them
// here.
View View::focusable() const { return add(*this, FocusAttribute{.focusable = true}); }
View View::focus(Binding<bool> focused) const { return add(*this, FocusAttribute{.focused = std::move(focused)}); }
View View::focusWhen(int counter) const { return add(*this, FocusAttribute{.counter = counter}); }
View View::defaultFocus() const { return add(*this, FocusAttribute{.first = true}); }

// --- Life

View View::onAppear(Action f) const { return add(*this, AppearAttribute{std::move(f), {}}); }
// The other half of the attribute that onAppear uses. A view with both has two entries, each with
// one empty closure, so a closure has to be checked before it is run.
View View::onDisappear(Action f) const { return add(*this, AppearAttribute{{}, std::move(f)}); }
View View::changeHook(detail::Value value, Action f) const {
  return add(*this, ChangeAttribute{std::move(value), std::move(f)});
}
View View::taskHook(detail::Value key, std::function<Action()> f) const {
  return add(*this, TaskAttribute{std::move(key), std::move(f)});
}
// The key is an address: Tree keeps its environment in a map by pointer. Two key objects of the
// same type and content are different keys, so a key has to be one object that stays in place.
View View::environmentValue(const void* key, detail::Value value) const {
  return add(*this, EnvironmentAttribute{key, std::move(value)});
}
View View::animateHook(Motion motion, detail::Value value) const {
  return add(*this, AnimateAttribute{motion, std::move(value)});
}
View View::transition(Transition transition) const { return add(*this, TransitionAttribute{transition}); }
View View::hero(std::string id) const { return add(*this, HeroAttribute{std::move(id)}); }
// The id is a field of the node, not an attribute, so the last call wins: id("a").id("b") gives b.
// The node is copied as in add(), and other views that share the old one keep their id.
View View::id(std::string id) const {
  if (!node_) return {};
  auto node = std::make_shared<Node>(*node_);
  node->id = std::move(id);
  return View(std::shared_ptr<const Node>(std::move(node)));
}

// --- Sheets and their kind

View View::sheet(Binding<bool> shown, std::function<View()> content, SheetOptions options) const {
  // Its address stands for the one thing this sheet can show. Being static, it stays valid after
  // the return and is the same on every call, so a sheet that remains open reports the same
  // object; null means not shown.
  static const char here = 0;
  // Both closures hold their own copy of the binding. Closing writes false through it, after which
  // the first closure answers null.
  return sheetOf([shown]() -> const void* { return shown.get() ? &here : nullptr; }, std::move(content),
                 [shown] { shown.set(false); }, options);
}
View View::sheet(Binding<bool> shown, std::function<View()> content) const {
  return sheet(std::move(shown), std::move(content), SheetOptions{});
}
// The general form beneath the sheets with a bool: `object` answers with a pointer to what is
// shown, or null, and `close` has to bring about that null. The content is a function, so it is
// not built while the sheet is being described.
View View::sheetOf(std::function<const void*()> object, std::function<View()> content, Action close,
                   const SheetOptions& options) const {
  return add(*this, SheetAttribute{std::move(object), std::move(content), std::move(close), options});
}
View View::popover(Binding<bool> shown, std::function<View()> content, Side edge) const {
  return add(*this, PopoverAttribute{std::move(shown), std::move(content), edge});
}
View View::alert(Binding<bool> shown, std::function<Alert()> content) const {
  return add(*this, AlertAttribute{std::move(shown), std::move(content)});
}
View View::guardInput(bool has_input, Action discard) const {
  return add(*this, GuardAttribute{.has_input = has_input, .discard = std::move(discard)});
}
// Shares GuardAttribute with guardInput() but adds an entry of its own, in which has_input and
// discard keep their defaults.
View View::keepOpen(bool on) const { return add(*this, GuardAttribute{.keep_open = on}); }

// --- Semantics

View View::label(std::string text) const { return add(*this, SpeakAttribute{.label = std::move(text)}); }
// As with the other modifiers of this group that use SpeakAttribute, one field is set per entry,
// so label and value on one view are two entries to be read together.
View View::value(std::string text) const { return add(*this, SpeakAttribute{.value = std::move(text)}); }
View View::hint(std::string text) const { return add(*this, SpeakAttribute{.hint = std::move(text)}); }
View View::role(Role role) const { return add(*this, SpeakAttribute{.role = role}); }
View View::heading() const { return add(*this, SpeakAttribute{.heading = true}); }
View View::selected(bool on) const { return add(*this, SpeakAttribute{.selected = on}); }
View View::silent(bool on) const { return add(*this, SpeakAttribute{.silent = on}); }
View View::combine() const { return add(*this, SpeakAttribute{.combine = true}); }
View View::live() const { return add(*this, SpeakAttribute{.live = true}); }
View View::tag(std::string name) const { return add(*this, SpeakAttribute{.tag = std::move(name)}); }
View View::action(std::string name, Action f) const {
  return add(*this, ActionAttribute{std::move(name), std::move(f)});
}
View View::adjust(Action up, Action down) const { return add(*this, AdjustAttribute{std::move(up), std::move(down)}); }

// Goes into the environment instead of an attribute for one button, so it can be set on a
// container and read by the buttons inside. controlSize() works the same way.
View View::buttonLook(ButtonLook look) const { return environment(nearestButtonLook, look); }
View View::controlSize(ControlSize size) const { return environment(nearestControlSize, size); }

// --- Leaves

static bool sameLook(const Run& a, const Run& b) {
  // Decides whether two texts count as equal. A field added to Run that changes how it looks has
  // to be listed here, or texts that differ in nothing else would compare equal.
  return a.text == b.text && a.font == b.font && a.color == b.color && a.weight == b.weight && a.italic == b.italic &&
         a.underline == b.underline && a.background == b.background && a.link == b.link && a.masked == b.masked;
}
// The sizes are compared first because std::equal walks o.runs as far as `runs` goes and would
// read past a shorter one. The division counts too: one run "ab" is not equal to the runs "a" and
// "b".
bool TextAttribute::operator==(const TextAttribute& o) const {
  return runs.size() == o.runs.size() && std::equal(runs.begin(), runs.end(), o.runs.begin(), sameLook);
}
// Besides the text, just these five options count; a difference in any other option leaves two
// fields equal.
bool FieldAttribute::operator==(const FieldAttribute& o) const {
  const FieldOptions &a = options, &b = o.options;
  return text == o.text && a.hint == b.hint && a.from == b.from && a.to == b.to && a.secure == b.secure;
}

View Text(std::vector<Run> runs) { return make(Kind::text, {attribute(TextAttribute{std::move(runs)})}); }
View Text(std::string text) { return Text(std::vector<Run>{Run{.text = std::move(text)}}); }
View Icon(std::string symbol, IconSize size) {
  return make(Kind::icon, {attribute(IconAttribute{std::move(symbol), size})});
}
View Image(Picture picture, double w, double h) {
  return make(Kind::image, {attribute(ImageAttribute{std::move(picture), {w, h}})});
}
// Shares its kind with Stroked(); the stroke, left empty here, is what tells them apart.
View Filled(Shape shape, Fill fill) {
  return make(Kind::shape, {attribute(ShapeAttribute{std::move(shape), std::move(fill), {}})});
}
View Stroked(Shape shape, Fill fill, Stroke stroke) {
  return make(Kind::shape, {attribute(ShapeAttribute{std::move(shape), std::move(fill), std::move(stroke)})});
}
// Borrows the stack attribute: the least length travels in `gap`.
View Spacer(double least) { return make(Kind::spacer, {attribute(StackAttribute{{.gap = least}})}); }
View Divider() { return make(Kind::divider, {}); }
View Native(std::shared_ptr<NativeObject> object) {
  return make(Kind::native, {attribute(NativeAttribute{std::move(object)})});
}

// --- Arrangements

View HStack(Stack stack, Views views) {
  return make(Kind::hstack, {attribute(StackAttribute{stack})}, std::move(views));
}
View HStack(Views views) { return HStack(Stack{}, std::move(views)); }
View VStack(Stack stack, Views views) {
  return make(Kind::vstack, {attribute(StackAttribute{stack})}, std::move(views));
}
View VStack(Views views) { return VStack(Stack{}, std::move(views)); }
View ZStack(Align align, Views views) {
  return make(Kind::zstack, {attribute(StackAttribute{{.align = align}})}, std::move(views));
}
View ZStack(Views views) { return ZStack(Center, std::move(views)); }
View Flow(double gap, Views views) {
  return make(Kind::flow, {attribute(StackAttribute{{.gap = gap}})}, std::move(views));
}
// The views are candidates, kept in the order given, so the preferred one belongs at the front.
View FirstThatFits(Axis axis, Views views) {
  return make(Kind::firstThatFits, {attribute(StackAttribute{{}, axis})}, std::move(views));
}
View Group(Views views) { return make(Kind::group, {}, std::move(views)); }
// Children are rows, not cells: two rows of three views make two groups with three children each.
// An empty row still gives a group, so row numbers stay as they were passed.
View Grid(double gap, double row_gap, std::vector<Views> rows) {
  std::vector<View> groups;
  for (Views& row : rows) groups.push_back(Group(std::move(row)));
  // `gap` sits in the stack options and `row_gap` in the third field; the axis is written out to
  // reach that field by position.
  return make(Kind::grid, {attribute(StackAttribute{{.gap = gap}, Axis::horizontal, row_gap})}, std::move(groups));
}
// The node starts without children, since `f` needs a size that is not known until layout. They
// come later through Tree::setChildren, with the call wrapped in Later so that what `f` reads is
// observed.
View Geometry(std::function<View(Size)> f) {
  return make(Kind::geometry, {attribute(GeometryAttribute{std::move(f)})});
}
// The gap between items is passed as row_gap, and the other grid options keep their defaults. The
// kind, not the attribute, separates a list from a grid.
View LazyList(double gap, Items items) {
  return make(Kind::lazyList, {attribute(LazyAttribute{std::move(items), {.row_gap = gap}})});
}
View LazyGrid(LazyGridOptions options, Items items) {
  return make(Kind::lazyGrid, {attribute(LazyAttribute{std::move(items), options})});
}

}  // namespace view
