#pragma once
// Lists, grids, tables, panes and pages. Included by view.h.
// Lazy ones build only what is in sight, also inside each other and inside a Scroll.

#include <set>

#include "view/view.h"

namespace view {

// Elements by number. `id` must be different for each; `make` may be called at any time until the next evaluation, so
// it captures models or `this`, not a copy of a long list.
struct Items {
  size_t n = 0;
  std::function<std::string(size_t)> id{};
  std::function<View(size_t)> make{};
};

View LazyList(double gap, Items);  // in a Scroll; keeps the first row in sight in its place when rows above change

struct LazyGridOptions {
  double least = 148;  // width of a cell
  double gap = 24, row_gap = 32;
  Align align = Top;
  bool stretch = true;  // cells share what a line has left; otherwise it stays free behind them
};
View LazyGrid(LazyGridOptions, Items);

// Labels and values in aligned columns.
View Grid(double gap, double row_gap, std::vector<Views> rows);

// --- List: selection by mouse and keys (arrows, Home, End, Ctrl, Shift); Return and double click open.
// Its content is Row, Rows and Section, also within views of one's own.
using Ids = std::set<std::string>;
struct ListOptions {
  std::function<void(const std::string& id)> open{};
  std::function<View(const Ids&)> menu{};                 // context menu of the selection
  std::function<void(size_t from, size_t to)> reorder{};  // to: its place afterwards; by mouse or Alt+Up, Alt+Down
  bool sidebar = false;
};
View List(Views);
View List(Binding<std::string> selected, Views, ListOptions = {});  // one; empty: none
View List(Binding<Ids> selected, Views, ListOptions = {});          // many
View Row(std::string id, View content, int badge = 0);              // the badge is a number at its end; none for 0
View Rows(Items);                                                   // many rows, made when in sight
// The keys of a list for the cells of the LazyGrids in a Scroll. The reader selects one at a time; cells show it.
View SelectableGrid(View scroll, Binding<Ids> selected, ListOptions = {});
View GridCell(std::string id, View cell);  // selected and opened by clicks, as a row is

// --- Table: a header over a list of rows with shared column widths. Takes all the room that it is offered.
struct Column {
  std::string id, title;
  std::function<View(size_t row)> cell;
  double least = 40, ideal = 160, most = Unbounded;
  bool sortable = false;
  bool hidden = false;  // at first
  bool always = false;  // cannot be hidden
  Align align = Leading;
};
struct SortOrder {
  std::string column;
  bool ascending = true;
  bool operator==(const SortOrder&) const = default;
};
struct TableSection {
  View header{};
  Items rows;  // `id` counts within the section. `make` stays empty: cells are made by the columns, whose rows count on
               // from section to section
};
struct TableOptions {
  Binding<Ids> selected{};
  Binding<SortOrder> sort{};       // the table never sorts by itself
  Binding<std::string> columns{};  // hidden columns, order and widths, to be kept by the owner
  ListOptions list{};
  std::function<Drag(size_t row)> drag{};
};
View Table(std::vector<Column>, std::vector<TableSection>, TableOptions = {});

// --- Panes and pages
struct SplitOptions {
  double sidebar_least = 180, sidebar_ideal = 200, sidebar_most = 220;
  double inspector_least = 260, inspector_ideal = 300, inspector_most = 420;
  Binding<bool> sidebar_shown{}, inspector_shown{};
};
View Split(View sidebar, View detail, View inspector = {}, SplitOptions = {});

// A stack of pages over `root`. Lower pages keep their scroll place and state; Alt+Left and the back button take the
// last one off. `id` tells one page from another.
struct PagesOf {
  std::function<size_t()> depth;
  std::function<std::string(size_t)> id;
  std::function<View(size_t)> make;
  std::function<void(size_t)> cut;  // keep only so many
};
View Pages(View root, PagesOf);
template <class T, class F>
View Pages(View root, Binding<std::vector<T>> path, const F& make) {
  return Pages(std::move(root), {[path] { return path.get().size(); },
                                 [path](size_t i) {
                                   const T page = path.get()[i];
                                   if constexpr (requires { page.get(); })
                                     return std::to_string(i) + '@' +
                                            std::to_string(reinterpret_cast<size_t>(page.get()));
                                   else if constexpr (requires { std::string(page); })
                                     return std::to_string(i) + '/' + std::string(page);
                                   else
                                     return std::to_string(i);
                                 },
                                 [path, make](size_t i) -> View { return make(path.get()[i]); },
                                 [path](size_t n) {
                                   auto pages = path.get();
                                   pages.erase(pages.begin() + long(n), pages.end());
                                   path.set(std::move(pages));
                                 }});
}

struct Tab {
  std::string id, title, symbol;
  std::function<View()> content;
};
View Tabs(Binding<std::string> selected, std::vector<Tab>);

}  // namespace view
