/*
 * Builds lists whose rows can be selected, ringed while the keys are in use and put in order, and
 * grids that share the same selection. Each time a list's body is made it fills a new ListContext
 * with the selection, its options and bindings to its own state, and passes it to
 * selectableList(). Rows and cells read the list around them from nearestList, draw themselves by
 * it and go through selectableRow(). Without a list around them they are shown with no selection.
 */
#include "view/controls/rows.h"
#include "view/theme.h"

namespace view {

// RowView sets this to the colour of its own mark, so that content of a sidebar row which is no
// plain Label can draw in the same colour.
const Environment<Color> sidebarMark{ColorRole::inkSecondary};

// In a sidebar the icon of a label stands in a column of its own, and shows the selection.
static View sidebarLabel(const View& content, const Color& mark) {
  // Content that is empty, has no LabelAttribute or has a second line comes back unchanged.
  // Otherwise the row is laid out anew from the strings of the attribute, with the icon in a
  // square of fixed size, so that the texts of all such rows begin at the same place.
  const auto* label = content ? content.node()->find<LabelAttribute>() : nullptr;
  if (!label || !label->second_line.empty()) return content;
  return HStack({Icon(label->symbol).color(mark).frame(scaled(18), scaled(18)).silent(), Text(label->text)});
}

struct RowView {
  std::string id;
  View content;
  int badge;
  State<bool> dropping{false};

  View body() const {
    const ListOf list = nearestList;
    const bool on = list && list->selected.contains(id), sidebar = list && list->options.sidebar;
    const Color tint = nearestTint;
    const Color mark = on ? tint : Color(ColorRole::inkSecondary);
    View row = sidebar ? sidebarLabel(content, mark).environment(sidebarMark, mark) : content;
    // Plain content is silenced here and its words are put on the whole row further down, so they
    // are read once and belong to what can be selected.
    if (isPlain(content)) row = row.silent();
    // In the largest letters a name may take two lines and shrink to 0.8 of its size; otherwise it
    // has one line at full size.
    if (sidebar)
      row = row.lines(nameLines()).shrink(nameLines() > 1 ? 0.8 : 1).weight(on ? Weight::semibold : Weight::automatic);
    // A badge of zero or less shows nothing. The number is silent because the row speaks it as its
    // value.
    const View number =
        badge > 0 ? Text(std::to_string(badge)).font(Subheadline).color(ColorRole::inkSecondary).equalDigits().silent()
                  : View();
    row = HStack({row.fillWidth(Leading), number})
              .padding(Horizontal, 10)
              .padding(Vertical, sidebar ? 2 : 6)
              .limit({.max_w = Unbounded, .min_h = scaled(sidebar ? 28 : 44), .align = Leading});
    // Also without a line, or the row would be another element, and not the one that the mouse has come to.
    if (list && list->options.reorder) row = row.overlay(dropping ? dropLine(id, list) : View(), Center, false);
    // The background is there for every row and merely Clear when not selected, so selecting
    // changes a colour and not the structure.
    row = row.background(on ? tint.opacity(0.16) : Clear, rounded(6));
    if (list && list->ringed == id) row = row.border(tint, 2, rounded(6));
    if (isPlain(content)) row = row.label(words(content));
    if (badge > 0) row = row.value(std::to_string(badge));
    // The binding of `dropping` goes to selectableRow(), while the overlay above reads the same
    // state to show the drop line.
    return list ? selectableRow(id, row, isPlain(content), list, dropping.bind()) : row.role(Role::row);
  }
};
// The same id serves for the selection and as the key of the view.
View Row(std::string id, View content, int badge) { return View(RowView{id, std::move(content), badge}).id(id); }

View Rows(Items items) {
  // Without ids of their own the items are called by their index, "0", "1" and so on. A selection
  // then stays with the place and not with the item when the order changes.
  if (!items.id) items.id = [](size_t i) { return std::to_string(i); };
  const auto make = [items](size_t i) { return Row(items.id(i), items.make(i)); };
  return add(LazyList(1, {items.n, items.id, make}), RowsAttribute{items});
}

struct ListView {
  Views content;
  Binding<Ids> selected;
  bool many;
  ListOptions options;
  View grid{};       // in place of the rows
  State<Ids> own{};  // of a list that is only put in order: where the keys stand
  State<std::string> lead{}, anchor{};
  State<ListContext::Focus> focus{ListContext::none};
  State<std::shared_ptr<ListContext::Mouse>> mouse{std::make_shared<ListContext::Mouse>()};

  View body() const {
    // The context is new for every body, but the mouse record is a shared pointer held in State,
    // so what it remembers goes on from one context to the next.
    auto list = std::make_shared<ListContext>();
    // The list's own state steps in only if the caller bound no selection and the rows can be
    // reordered. In a list with neither, the selection stays unbound and nothing is selected.
    const Binding<Ids> selection = selected.bound() || !options.reorder ? selected : own.bind();
    if (selection.bound()) list->selected = selection.get();
    list->selection = selection, list->many = many, list->options = options;
    list->lead = lead.bind(), list->anchor = anchor.bind(), list->focus = focus.bind(), list->mouse = mouse;
    // Only while the focus came by keys is a row ringed, namely the one in `lead`.
    if (focus == ListContext::by_keys) list->ringed = lead;
    // A grid is taken as it was given and brings its own scrolling, so it gets no Scroll around
    // it, and `content` is not used.
    if (grid) {
      list->grid = true;
      return selectableList(grid, list).role(Role::list);
    }
    const View rows = VStack({.gap = 1, .align = Leading}, content).padding(10);
    return selectableList(Scroll(rows), list).role(Role::list);
  }
};

View List(Views content) { return ListView{std::move(content), {}, false, {}}; }
View List(Binding<std::string> selected, Views content, ListOptions options) {
  // One string is presented as a set: "" stands for the empty set and "a" for {"a"}. On the way
  // back the first of the ids is kept, or "" if there are none, so a row with an empty id can't be
  // told from no selection.
  const Binding<Ids> one{[selected] {
                           const std::string id = selected.get();
                           return id.empty() ? Ids{} : Ids{id};
                         },
                         [selected](const Ids& ids) { selected.set(ids.empty() ? std::string() : *ids.begin()); }};
  return ListView{std::move(content), one, false, std::move(options)};
}
View List(Binding<Ids> selected, Views content, ListOptions options) {
  return ListView{std::move(content), std::move(selected), true, std::move(options)};
}
View SelectableGrid(View scroll, Binding<Ids> selected, ListOptions options) {
  return ListView{{}, std::move(selected), false, std::move(options), std::move(scroll)};
}

struct CellView {
  std::string id;
  View cell;
  View body() const {
    const ListOf list = nearestList;
    if (!list) return cell;
    // A selected cell shows by itself where the keys are.
    const bool ringed = list->ringed == id && list->selected.empty();
    const Color tint = nearestTint;
    // The border is Clear and not left out when there is no ring, so the cell keeps its structure
    // as the keys move on.
    return selectableRow(id, cell.border(ringed ? tint : Clear, 2, rounded(8), 6), true, list, {});
  }
};
View GridCell(std::string id, View cell) { return CellView{std::move(id), std::move(cell)}; }

}  // namespace view
