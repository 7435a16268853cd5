// Rows that are selected, opened, dragged and reordered, by mouse and keys.
#include "view/controls/rows.h"

#include <set>

#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/present.h"

namespace view {

const Environment<ListOf> nearestList{nullptr};

// On the scroll that holds the rows.
struct ListAttribute {
  static constexpr unsigned effect = NoEffect;
};

static Element& listAround(Element& row) {
  Element* x = &row;
  while (!x->find<ListAttribute>() && x->above()) x = x->above();
  return *x;
}

// --- All rows in order, also those that do not exist

struct Rank {
  std::vector<std::pair<Element*, const Items*>> parts;
  size_t n = 0;

  explicit Rank(Element& list) { add(list); }
  void add(Element& e) {
    for (auto& child : e.children) {
      if (child->skipped || child->find<ListAttribute>()) continue;
      const auto* rows = child->find<RowsAttribute>();
      if (const Items* items = rows                              ? &rows->rows
                               : child->kind() == Kind::lazyGrid ? &child->find<LazyAttribute>()->items
                                                                 : nullptr) {
        parts.emplace_back(child.get(), items);
        n += items->n;
      } else {
        add(*child);
      }
    }
  }
  std::string id(size_t i) const {
    for (const auto& [element, rows] : parts) {
      if (i < rows->n) return Tree::run(*element, rows->id, i);
      i -= rows->n;
    }
    return {};
  }
  // The one a line below or above, also in the next grid; at the end it stays.
  size_t beside(size_t i, bool below) const {
    size_t part = 0, before = 0;
    while (i - before >= parts[part].second->n) before += parts[part++].second->n;
    const auto columns = [this](size_t p) {
      return parts[p].first->kind() == Kind::lazyGrid ? columnsOf(*parts[p].first) : 1;
    };
    const size_t c = columns(part), at = i - before, here = parts[part].second->n;
    if (below && at / c < (here - 1) / c) return before + std::min(at + c, here - 1);
    if (!below && at >= c) return i - c;
    const size_t step = below ? 1 : size_t(-1);
    for (size_t p = part + step; p < parts.size(); p += step) {
      const size_t there = parts[p].second->n;
      if (there == 0) continue;
      const size_t line = below ? 0 : (there - 1) / columns(p) * columns(p);
      const size_t to = std::min({line + at % c, line + columns(p) - 1, there - 1});
      if (below) return before + here + to;  // those between are empty
      return before - there + to;
    }
    return i;
  }
  // Looks from `near` in both directions: mostly it is the row that was used last.
  std::optional<size_t> find(const std::string& wanted, size_t near = 0) const {
    near = std::min(near, n);
    for (size_t d = 0; d <= std::max(near, n - near); ++d) {
      if (near + d < n && id(near + d) == wanted) return near + d;
      if (d && d <= near && id(near - d) == wanted) return near - d;
    }
    return {};
  }
};

static Element* existing(Element& e, const std::string& id) {
  for (auto& child : e.children) {
    if (child->node->id == id) return child.get();
    if (Element* found = existing(*child, id)) return found;
  }
  return nullptr;
}

static void show(Element& list, const std::string& id) {
  scrollTo(list, id, AllSides);
  list.tree.afterwards(list, [&list, id] {  // the list may itself be scrolled
    if (Element* row = existing(list, id)) bringIntoSight(*row);
  });
}

void showLead(Element& list) {
  const std::string lead = Tree::run(list, [] { return nearestList.get()->lead.get(); });
  if (!lead.empty()) show(list, lead);
}

// --- Selecting

// The row that the arrow keys start from: the last one used, else the first one selected.
static std::optional<size_t> leading(const Rank& rank, const ListContext& c) {
  const std::string lead = c.lead.get();
  const Ids selected = c.selection.get();
  if (selected.contains(lead) || selected.empty())
    if (const auto at = rank.find(lead, c.mouse->last)) return at;
  for (size_t i = 0; i < rank.n && !selected.empty(); ++i)
    if (selected.contains(rank.id(i))) return i;
  return {};
}

static void remember(const Rank& rank, const ListContext& c, size_t at) {
  c.mouse->last = at;
  c.mouse->before = at ? rank.id(at - 1) : std::string();
  c.mouse->after = rank.id(at + 1);
}

// Where the row that was used last stood, if it has gone since: the number of the next one.
static std::optional<size_t> gap(const Rank& rank, const ListContext& c) {
  const std::string &before = c.mouse->before, &after = c.mouse->after;
  if (const auto at = after.empty() ? std::nullopt : rank.find(after, c.mouse->last)) return at;
  if (const auto at = before.empty() ? std::nullopt : rank.find(before, c.mouse->last)) return *at + 1;
  return {};
}

static void pick(Element& list, const ListContext& c, const std::string& id, unsigned modifiers) {
  c.mouse->picked = id;
  const Rank all(list);
  if (const auto at = all.find(id, c.mouse->last)) remember(all, c, *at);
  if (c.many && modifiers & Shift) {
    const Rank rank(list);
    if (!c.selection.get().contains(c.anchor.get()))  // the selection was changed elsewhere
      if (const auto at = leading(rank, c)) c.anchor.set(rank.id(*at));
    c.lead.set(id);
    const auto from = rank.find(c.anchor.get()), to = rank.find(id);
    if (from && to) {
      Ids range;
      for (size_t i = std::min(*from, *to); i <= std::max(*from, *to); ++i) range.insert(rank.id(i));
      return c.selection.set(std::move(range));
    }
  }
  c.lead.set(id);
  c.anchor.set(id);
  if (!c.many || !(modifiers & Ctrl)) return c.selection.set({id});
  Ids now = c.selection.get();
  if (!now.erase(id)) now.insert(id);
  c.selection.set(std::move(now));
}

static bool move(Element& list, const ListContext& c, const std::string& id, int by) {
  const Rank rank(list);
  const auto from = rank.find(id);
  if (!from || (by < 0 && *from == 0) || (by > 0 && *from + 1 >= rank.n)) return false;
  c.options.reorder(*from, by < 0 ? *from - 1 : *from + 1);
  return true;
}

static bool key(Element& list, const ListContext& c, const KeyPress& key) {
  if (list.tree.input().focused() != &list) return false;
  const Rank rank(list);
  if (rank.n == 0) return false;
  if (key.key == "A" && key.modifiers == Ctrl && c.many) {
    Ids all;
    for (size_t i = 0; i < rank.n; ++i) all.insert(rank.id(i));
    c.selection.set(std::move(all));
    return true;
  }
  const auto at = leading(rank, c);
  if (key.key == "Return" && !key.modifiers && at && c.options.open) {
    c.options.open(rank.id(*at));
    return true;
  }
  if (key.modifiers == Alt && at && c.options.reorder && (key.key == "Up" || key.key == "Down")) {
    const std::string id = rank.id(*at);
    if (move(list, c, id, key.key == "Up" ? -1 : 1)) show(list, id);
    return true;
  }
  if (at && (key.key == "Menu" || (key.key == "F10" && key.modifiers == Shift)))
    if (Element* row = existing(list, rank.id(*at))) {  // its menu opens there, not below the whole list
      bringIntoSight(*row);
      return list.tree.input().contextMenu(toCanvas(*row, {std::min(24.0, row->place.w / 2), row->place.h - 1}));
    }
  if (key.modifiers & ~unsigned(Shift)) return false;
  // Who has clicked a place in the sidebar scrolls its page by these; the arrow keys lead to the next place.
  static const std::set<std::string> scroll{"PageUp", "PageDown", "Home", "End", "Space"};
  if (c.options.sidebar && c.focus.get() == ListContext::by_mouse && scroll.contains(key.key)) {
    list.tree.input().focus(nullptr);
    return false;
  }
  const size_t last = rank.n - 1;
  const auto lines = [&](size_t n, bool below) {
    size_t to = at.value_or(0);
    while (n--) to = rank.beside(to, below);
    return to;
  };
  const size_t page = c.grid ? 3 : 10;
  const auto gone_from = at ? std::nullopt : gap(rank, c);
  size_t to = 0;
  if (gone_from && (key.key == "Down" || (c.grid && key.key == "Right")))
    to = std::min(*gone_from, last);
  else if (gone_from && (key.key == "Up" || (c.grid && key.key == "Left")))
    to = *gone_from - std::min<size_t>(*gone_from, 1);
  else if (key.key == "Home")
    to = 0;
  else if (key.key == "End")
    to = last;
  else if (key.key == "Down" || key.key == "PageDown")
    to = at ? lines(key.key == "Down" ? 1 : page, true) : 0;
  else if (key.key == "Up" || key.key == "PageUp")
    to = at ? lines(key.key == "Up" ? 1 : page, false) : last;
  else if (c.grid && key.key == "Right")
    to = at ? std::min(*at + 1, last) : 0;
  else if (c.grid && key.key == "Left")
    to = at ? *at - std::min<size_t>(*at, 1) : 0;
  else
    return false;
  // Where nothing is selected yet, the first key takes the row that shows the focus.
  if (at && c.selection.get().empty() && (key.key == "Down" || key.key == "Up")) to = *at;
  // There may be more on the page: it scrolls.
  if (c.grid && at == to && c.selection.get() == Ids{rank.id(to)}) return false;
  const std::string id = rank.id(to);
  c.focus.set(ListContext::by_keys);
  pick(list, c, id, key.modifiers);
  show(list, id);
  return true;
}

// A list that is reached by Tab shows where the keys stand.
static void focused(Element& list, const ListContext& c, bool on) {
  const bool keys = on && list.tree.input().showsFocus();
  c.focus.set(!on ? ListContext::none : keys ? ListContext::by_keys : ListContext::by_mouse);
  if (!keys) return;
  const Rank rank(list);
  const auto at = leading(rank, c);
  if (rank.n > 0) c.lead.set(rank.id(at ? *at : std::min(gap(rank, c).value_or(0), rank.n - 1)));
}

// The list hears also of presses on its rows, but for plain clicks.
static bool isOnRow(Element& list, Point at) {
  const auto reaches = [&list](Point there) {
    const Element* x = list.tree.input().hit(toCanvas(list, there));
    while (x && x != &list && !x->find<RowsAttribute>()) x = x->above();
    return x && x != &list;
  };
  return reaches(at) || reaches({at.x, at.y + 1});  // between two of them is a line
}

View selectableList(const View& scroll, const ListOf& list) {
  const View marked = add(scroll, ListAttribute{}).environment(nearestList, list);
  if (!list->selection.bound()) return marked;
  const Binding<bool> has_focus{[list] { return list->focus.get() != ListContext::none; },
                                [list](bool on) { focused(*Tree::running(), *list, on); }};
  View selects =
      add(marked, FocusAttribute{.focusable = true, .focused = has_focus, .alone = true})
          .onKey([list](const KeyPress& press) { return key(*Tree::running(), *list, press); })
          .onPointer([list](const PointerEvent& event) {
            if (event.kind == PointerEvent::press && list->many && !list->grid && !isOnRow(*Tree::running(), event.at))
              list->selection.set({});
            return false;
          });
  if (list->options.sidebar)  // shows also where another way has led to, but moves nothing under the mouse
    selects = selects.onChange(list->selected, [list] {
      const std::string picked = std::exchange(list->mouse->picked, {});
      if (!list->selected.empty() && !list->selected.contains(picked)) show(*Tree::running(), *list->selected.begin());
    });
  if (!list->options.menu || !list->many) return selects;  // a click beside the rows leaves the one row selected
  return selects.contextMenu(Later{[list] {
    const Ids selected = list->selection.get();
    return selected.empty() ? View() : list->options.menu(selected);
  }});
}

// --- Rows

View dropLine(const std::string& id, const ListOf& list) {
  const Rank rank(listAround(*Tree::running()));
  const auto from = rank.find(list->mouse->dragged), to = rank.find(id);
  if (!from || !to || from == to) return {};
  const Color tint = nearestTint;
  return Filled(capsule(), tint).frame(Ideal, 2).fill(*from > *to ? Top : Bottom);
}

View selectableRow(const std::string& id, const View& content, bool whole, const ListOf& list, Binding<bool> dropping) {
  View row = add(content, RowsAttribute{{1, [id](size_t) { return id; }, {}}});
  if (list->options.reorder) {
    row = row.drag([list, id] {
      list->mouse->dragged = id;
      return Drag{.type = "row", .text = id};
    });
    const auto drop = [list, id](const Drop& what) {
      const Rank rank(listAround(*Tree::running()));
      const auto from = rank.find(what.text), to = rank.find(id);
      if (from && to && from != to) list->options.reorder(*from, *to);
      return from && to;
    };
    row = row.onDrop({"row"}, drop, std::move(dropping));
  }
  if (!list->selection.bound()) return row.role(Role::row);

  const Action select = [list, id] {
    const unsigned modifiers = std::exchange(list->mouse->modifiers, NoModifier);
    pick(listAround(*Tree::running()), *list, id, modifiers);
  };
  row = add(row, FocusAttribute{.focusable = false}).onPointer([list, id](const PointerEvent& event) {
    if (event.kind != PointerEvent::press) return false;
    list->mouse->modifiers = event.modifiers;
    if (list->focus.get() == ListContext::by_keys) list->focus.set(ListContext::by_mouse);
    // What is not selected yet is taken at once, so that it can be dragged, or shows that the menu is for it; a
    // selection stays until the click. A place in the sidebar would be gone to.
    const bool by_finger = Tree::running()->tree.input().finger().isDown();
    const bool opens_menu = event.button == 2 && list->options.menu && !list->options.sidebar;
    if ((event.button == 1 || opens_menu) && !event.modifiers && !by_finger && !list->selection.get().contains(id))
      pick(listAround(*Tree::running()), *list, id, NoModifier);
    return false;
  });
  if (list->options.open) row = row.onDoubleTap([list, id] { list->options.open(id); });
  if (list->options.menu)
    row = row.contextMenu(Later{[list, id] {
      const Ids selected = list->selection.get();
      return list->options.menu(selected.contains(id) ? selected : Ids{id});
    }});
  row = whole ? add(row, PressAttribute{select}) : row.onTap(select).action("Select", select);
  return row.selected(list->selected.contains(id)).role(Role::row);
}

}  // namespace view
