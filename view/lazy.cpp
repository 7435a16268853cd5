// Lists and grids whose rows exist only near what is in sight. Heights of the others are estimated.
#include <algorithm>
#include <cmath>

#include "view/input.h"
#include "view/placing.h"

namespace view {

static constexpr double margin = 150;  // above and below what is in sight

// Of lines with their gap. Only those that were in sight are known; the others have the mean.
class LineHeights {
 public:
  bool empty() const { return seen_.empty(); }
  // To be followed by `update` before places are asked for.
  void set(size_t line, double height) {
    const auto at = from(line);
    if (at == seen_.end() || at->line != line)
      seen_.insert(at, {line, height, 0});
    else if (std::abs(at->height - height) > 0.01)
      at->height = height;
    else
      return;
    changed_ = true;
  }
  void update() {
    if (!std::exchange(changed_, false)) return;
    double sum = 0;
    for (Seen& s : seen_) {
      s.above = sum;
      sum += s.height;
    }
    if (seen_.size() < 2 * estimated_from_ || seen_.empty()) return;  // not at each new row: the whole stays calm
    mean_ = sum / double(seen_.size());
    estimated_from_ = seen_.size();
  }
  double top(size_t line) const {
    const auto next = std::lower_bound(seen_.begin(), seen_.end(), line, before);
    const double known = next == seen_.begin() ? 0 : (next - 1)->above + (next - 1)->height;
    return known + mean_ * double(line - size_t(next - seen_.begin()));
  }
  // The first line, up to `lines`, whose top is at y or below.
  size_t first(double y, size_t lines) const {
    size_t low = 0;
    while (low < lines) {
      const size_t middle = (low + lines) / 2;
      if (top(middle) < y)
        low = middle + 1;
      else
        lines = middle;
    }
    return low;
  }
  // The list goes on with another description, in which what is in sight stands `by` lines further down.
  void move(ptrdiff_t by, size_t lines) {
    std::erase_if(seen_, [&](Seen& s) {
      s.line += size_t(by);  // above the first one it becomes very large
      return s.line >= lines;
    });
    estimated_from_ = std::min(estimated_from_, seen_.size());
    changed_ = true;
  }

 private:
  struct Seen {
    size_t line;
    double height, above;  // above: of all seen ones before it
  };
  static bool before(const Seen& s, size_t line) { return s.line < line; }
  std::vector<Seen>::iterator from(size_t line) { return std::lower_bound(seen_.begin(), seen_.end(), line, before); }

  std::vector<Seen> seen_;
  double mean_ = 40;
  size_t estimated_from_ = 0;
  bool changed_ = false;
};

struct KeptLazy {
  std::shared_ptr<const void> items;  // the description that `cells` come from
  bool watched = false;               // by the scrolls around it
  size_t n = 0, columns = 1;
  double width = 0;
  struct Cell {
    size_t i;
    std::string id;
    View view;
  };
  std::vector<Cell> cells;  // one for each child, in order

  LineHeights heights;
  std::optional<double> ideal_width;  // when somebody has asked

  // The first cell in sight stays where it is while something above it changes.
  std::optional<size_t> first;
  std::string first_id;
  double first_at = 0;  // in what is scrolled, before the change
  double top = 0;       // of the whole list there, before the change

  size_t lines() const { return (n + columns - 1) / columns; }
};

static const LazyAttribute& items(const Element& e) { return *e.find<LazyAttribute>(); }
static std::shared_ptr<const void> description(const Element& e) {
  for (const Attribute& a : e.node->attributes)
    if (a.type == &attributeType<LazyAttribute>) return a.value;
  return {};
}
static bool isGrid(const Element& e) { return e.kind() == Kind::lazyGrid; }

static std::string idOf(const Element& e, size_t i) {
  const Items& all = items(e).items;
  return all.id ? Tree::run(e, all.id, i) : std::to_string(i);
}

// Looks from where it was in both directions: mostly little has changed.
static std::optional<size_t> find(const Element& e, const std::string& id, size_t near) {
  const size_t n = items(e).items.n;
  near = std::min(near, n);
  for (size_t d = 0; d <= std::max(near, n - near); ++d) {
    if (near + d < n && idOf(e, near + d) == id) return near + d;
    if (d && d <= near && idOf(e, near - d) == id) return near - d;
  }
  return {};
}

// --- Heights

size_t columnsOf(Element& e) { return e.kept<KeptLazy>().columns; }

static size_t columnsIn(const Element& e, double width) {
  if (!isGrid(e)) return 1;
  const LazyGridOptions& o = items(e).options;
  return std::max(size_t(1), size_t((std::min(width, 1e6) + o.gap) / (o.least + o.gap)));
}

static double length(const Element& e, KeptLazy& k) {
  k.heights.update();
  return std::max(0.0, k.heights.top(k.lines()) - items(e).options.row_gap);
}

// --- What is in sight

static Element* scrollAround(const Element& e) {
  Element* x = e.parent;
  while (x && x->kind() != Kind::scroll) x = x->parent;
  return x;
}

// The part of a list that is in sight, with the margin: from its top to its bottom, in its own coordinates.
static std::pair<double, double> partInSight(const Element& e) {
  double at = 0, top = -Unbounded, bottom = Unbounded;
  const Element* x = &e;
  for (; x->parent && &x->parent->tree == &e.tree; x = x->parent) {
    if (x->skipped) return {0, 0};
    at += x->place.y - x->parent->scrolled.y;
    if (x->parent->kind() == Kind::scroll)
      top = std::max(top, -at - margin), bottom = std::min(bottom, x->parent->place.h - at + margin);
  }
  return {std::max(top, -at - margin), std::min(bottom, e.tree.size().h - at + margin)};
}

// Lines from, and up to.
static std::pair<size_t, size_t> linesInSight(const Element& e, KeptLazy& k) {
  const auto [top, bottom] = partInSight(e);
  const size_t lines = k.lines();
  if (lines == 0 || bottom <= top || bottom <= 0 || top >= k.heights.top(lines)) return {0, 0};
  size_t from = k.heights.first(top, lines);
  if (from > 0 && (from == lines || k.heights.top(from) > top)) --from;
  if (k.heights.empty()) return {from, from + 1};  // one, to learn how high they are
  return {from, std::max(from + 1, k.heights.first(bottom, lines))};
}

static void noteFirst(Element& e, KeptLazy& k) {
  k.first.reset();
  const Element* scroll = scrollAround(e);
  if (!scroll || scroll->scrolled.y <= 0) return;
  for (size_t c = 0; c < k.cells.size(); ++c) {
    const Rect& place = e.children[c]->place;
    if (k.top + place.bottom() <= scroll->scrolled.y) continue;
    const size_t line = k.cells[c].i / k.columns;
    // The same as last time if it is in this line, or a grid that grows would slide on towards its beginning.
    size_t held = c;
    for (size_t i = c; i < k.cells.size() && k.cells[i].i / k.columns == line; ++i)
      if (k.cells[i].id == k.first_id) held = i;
    // A row that leaves the others, as a book with another title, takes nobody along.
    if (held + 2 < k.cells.size()) {
      std::optional<size_t> at[3];
      for (size_t i = 0; i < 3; ++i) at[i] = find(e, k.cells[held + i].id, k.cells[held + i].i);
      const auto together = [&](size_t a, size_t b) {
        return at[a] && at[b] && std::max(*at[a], *at[b]) - std::min(*at[a], *at[b]) <= k.cells.size();
      };
      if (!together(0, 1) && !together(0, 2) && together(1, 2)) ++held;
    }
    k.first = k.cells[held].i;
    k.first_id = k.cells[held].id;
    k.first_at = k.top + k.heights.top(k.cells[held].i / k.columns);
    return;
  }
}

// Takes over another description and width. Heights stay with the rows around those in sight; all are estimates.
// Returns by how many cells those in sight have moved.
static ptrdiff_t update(Element& e, KeptLazy& k, size_t columns) {
  const bool described = &items(e) != k.items.get();
  if (!described && k.columns == columns) return 0;
  if (!k.first) noteFirst(e, k);
  ptrdiff_t by = 0, lines = 0;
  if (described) {
    if (k.first) {
      const size_t before = *k.first;
      k.first = find(e, k.first_id, before);
      by = ptrdiff_t(k.first.value_or(before) - before);
      lines = ptrdiff_t(k.first.value_or(before) / k.columns - before / k.columns);
    }
    k.n = items(e).items.n;
    k.items = description(e);
    for (KeptLazy::Cell& cell : k.cells) cell.view = {};
  }
  const bool other = std::exchange(k.columns, columns) != columns;
  k.heights.move(lines, other ? 0 : k.lines());
  return by;
}

// That of the widest row that exists.
static double idealWidth(Element& e) {
  double width = isGrid(e) ? items(e).options.least : 0;
  for (auto& child : e.children) width = std::max(width, measure(*child, {}).w);
  return width;
}

Size measureLazy(Element& e, Offer offer) {
  KeptLazy& k = e.kept<KeptLazy>();
  const double width = offer.w == Ideal ? *(k.ideal_width = idealWidth(e)) : offer.w;
  update(e, k, k.columns);
  double height = length(e, k);
  if (const size_t columns = columnsIn(e, width); columns != k.columns && k.n > 0) {
    const double gap = items(e).options.row_gap;
    const size_t lines = (k.n + columns - 1) / columns;
    height = (height + gap) / double(k.lines()) * double(lines) - gap;
  }
  return {width, height};
}

bool lacksRows(Element& e) {
  KeptLazy& k = e.kept<KeptLazy>();
  if (const Element* scroll = scrollAround(e)) k.top = contentPlace(e, *scroll).y;  // it may only have moved
  const auto [from, to] = linesInSight(e, k);
  for (size_t i = from * k.columns, c = 0; i < std::min(k.n, to * k.columns); ++i) {
    while (c < k.cells.size() && k.cells[c].i < i) ++c;
    if (c == k.cells.size() || k.cells[c].i != i) return true;
  }
  return false;
}

std::string missingRow(Element& e, size_t child, bool lower) {
  const KeptLazy& k = e.kept<KeptLazy>();
  const size_t from = child ? k.cells[child - 1].i + 1 : 0;
  const size_t to = std::min(child < k.cells.size() ? k.cells[child].i : k.n, items(e).items.n);
  return from < to ? idOf(e, lower ? to - 1 : from) : std::string();
}

std::optional<Rect> lazyPlace(Element& e, const std::string& id) {
  KeptLazy& k = e.kept<KeptLazy>();
  const auto i = find(e, id, k.cells.empty() ? 0 : k.cells.front().i);
  if (!i) return {};
  const size_t line = *i / k.columns;
  const double top = k.heights.top(line);
  return Rect{0, top, e.place.w, k.heights.top(line + 1) - top - items(e).options.row_gap};
}

// --- Rows

static bool holdsFocus(const Element& child) {
  for (const Element* x = child.tree.input().focused(); x; x = x->parent)
    if (x == &child) return true;
  return false;
}

static void makeCells(Element& e, KeptLazy& k, size_t from, size_t to) {
  std::vector<size_t> wanted;
  for (size_t i = from; i < to; ++i) wanted.push_back(i);
  // What is being typed stays when its row leaves sight.
  for (size_t c = 0; c < k.cells.size(); ++c) {
    if (!holdsFocus(*e.children[c])) continue;
    const KeptLazy::Cell& cell = k.cells[c];
    const auto i = cell.view ? std::optional(cell.i) : find(e, cell.id, cell.i);
    if (i && *i < from) wanted.insert(wanted.begin(), *i);
    if (i && *i >= to) wanted.push_back(*i);
  }

  std::vector<KeptLazy::Cell> cells;
  std::vector<View> views;
  auto old = k.cells.begin();
  for (const size_t i : wanted) {
    while (old != k.cells.end() && old->i < i) ++old;
    if (old != k.cells.end() && old->i == i && old->view) {
      cells.push_back(std::move(*old));
    } else {
      std::string id = idOf(e, i);
      const View view = Later{[&e, i] { return items(e).items.make(i); }};
      cells.push_back({i, id, view.id(id)});
    }
    views.push_back(cells.back().view);
  }
  k.cells = std::move(cells);
  e.tree.setChildren(e, views);
  e.to_arrange = false;
}

void makeRowsAgain(Element& e) {
  KeptLazy& k = e.kept<KeptLazy>();
  // Counted from the middle: one at the edge may have stayed for its focus.
  const size_t n = k.cells.size(), before = k.cells[n / 2].i - std::min(k.cells[n / 2].i, n / 2);
  const ptrdiff_t now = ptrdiff_t(before) + update(e, k, k.columns);
  const size_t from = std::min(k.n, size_t(std::max(ptrdiff_t(0), now)));
  makeCells(e, k, from, std::min(k.n, from + n));
  e.to_arrange = true;
}

void arrangeLazy(Element& e, Size size) {
  KeptLazy& k = e.kept<KeptLazy>();
  if (!std::exchange(k.watched, true)) watchLazy(e);
  update(e, k, columnsIn(e, size.w));
  const double answered = length(e, k);
  if (!k.first) noteFirst(e, k);
  const Element* scroll = scrollAround(e);
  k.top = scroll ? contentPlace(e, *scroll).y : 0;

  const LazyGridOptions& o = items(e).options;
  const double share = (size.w + o.gap) / double(k.columns) - o.gap;
  const double cell = !isGrid(e) ? size.w : o.stretch ? share : std::min(share, o.least);
  const Offer offer{cell, Ideal};
  std::pair<size_t, size_t> made;
  for (int pass = 0; pass < 10; ++pass) {
    k.heights.update();
    if (k.first) holdPlace(e, k.top + k.heights.top(*k.first / k.columns) - k.first_at);
    const auto lines = linesInSight(e, k);
    if (pass && lines == made) break;
    made = lines;
    makeCells(e, k, lines.first * k.columns, std::min(k.n, lines.second * k.columns));
    for (size_t c = 0; c < k.cells.size();) {
      const size_t line = k.cells[c].i / k.columns;
      double height = 0;
      for (; c < k.cells.size() && k.cells[c].i / k.columns == line; ++c)
        height = std::max(height, measure(*e.children[c], offer).h);
      if (line >= lines.first && line < lines.second) k.heights.set(line, height > 0 ? height + o.row_gap : 0);
    }
  }
  k.first.reset();
  k.heights.update();
  for (size_t c = 0; c < k.cells.size(); ++c) {
    const size_t line = k.cells[c].i / k.columns, column = k.cells[c].i % k.columns;
    const Size s = measure(*e.children[c], offer);
    const double top = k.heights.top(line);
    Rect rect{0, top, std::max(size.w, s.w), s.h};
    if (isGrid(e)) {
      const double room = offer.w - s.w, below = k.heights.top(line + 1) - top - o.row_gap - s.h;
      rect = {double(column) * (cell + o.gap) + (o.align & Leading    ? 0
                                                 : o.align & Trailing ? room
                                                                      : room / 2),
              top + (o.align & Top      ? 0
                     : o.align & Bottom ? below
                                        : below / 2),
              s.w, s.h};
    }
    place({e.children[c].get(), offer, rect});
  }
  if (std::abs(length(e, k) - answered) > 0.01 || (k.ideal_width && *k.ideal_width != idealWidth(e))) measureAgain(e);
}

}  // namespace view
