// A header over a list of rows. Columns are sorted by a click, resized at their edge, moved by dragging, and shown or
// hidden in the header's menu.
#include <algorithm>
#include <charconv>

#include "view/column_toggles.h"
#include "view/controls/rows.h"
#include "view/layout.h"

namespace view {

static constexpr double side = 10, cell_side = 8, inset = 6, widest = 10'000;

// The order of these in a list is the order on screen; `i` keeps pointing at the column as the
// caller gave it.
struct ColumnPlace {
  size_t i;          // among the table's columns
  double width = 0;  // as dragged; 0: by itself
  bool hidden = false;
  bool operator==(const ColumnPlace&) const = default;
};
using Places = std::vector<ColumnPlace>;

struct TableData {
  std::vector<Column> columns;
  std::vector<TableSection> sections;
  TableOptions options;
};

// --- What the owner keeps: "title:220,author,-added", in order; a dash before hidden ones

static Places read(const std::vector<Column>& columns, std::string_view text) {
  // Unknown names and repeats are dropped, and columns not named follow at the end, so the result
  // holds each column exactly once; of() relies on this. With title, author and added, the text
  // "-added,title:220" gives added hidden, title at 220, then author.
  Places out;
  const auto known = [&](size_t i) {
    return std::any_of(out.begin(), out.end(), [i](const ColumnPlace& p) { return p.i == i; });
  };
  while (!text.empty()) {
    std::string_view part = text.substr(0, text.find(','));
    // Takes the comma along. The last part has none, hence the limit.
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    ColumnPlace place{0};
    if ((place.hidden = part.starts_with('-'))) part.remove_prefix(1);
    if (const size_t colon = part.rfind(':'); colon != part.npos) {
      // Where no number can be read the width stays 0, which means "by itself".
      std::from_chars(part.data() + colon + 1, part.data() + part.size(), place.width);
      // Put as a negation so that "nan", which from_chars accepts, is turned down as well.
      if (!(place.width > 0 && place.width < widest)) place.width = 0;
      part = part.substr(0, colon);
    }
    while (place.i < columns.size() && columns[place.i].id != part) ++place.i;
    if (place.i == columns.size() || known(place.i)) continue;
    // A column that is always shown ignores a dash in the text.
    place.hidden &= !columns[place.i].always;
    out.push_back(place);
  }
  // This is also how a column new to the program reaches a reader whose kept text does not name it
  // yet.
  for (size_t i = 0; i < columns.size(); ++i)
    if (!known(i)) out.push_back({i, 0, columns[i].hidden && !columns[i].always});
  return out;
}

// Widths are rounded to whole points, 220.6 to "221". One of 0 is left out, so the column still
// finds its own width when the text is read again.
static std::string write(const std::vector<Column>& columns, const Places& places) {
  std::string out;
  for (const ColumnPlace& p : places) {
    if (!out.empty()) out += ',';
    out += (p.hidden ? "-" : "") + columns[p.i].id;
    if (p.width > 0) out += ':' + std::to_string(int(p.width + 0.5));
  }
  return out;
}

// Columns without a width of their own share what is left, or give way, as far as they can.
static std::vector<double> widths(const std::vector<Column>& columns, const Places& places, double room) {
  // Runs parallel to `places`, not to `columns`, with 0 for hidden ones. `room` becomes what is
  // left over, or below zero what is lacking.
  std::vector<double> out;
  for (const ColumnPlace& p : places) {
    const Column& c = columns[p.i];
    // The upper limit is raised to `least` where `most` is smaller, as std::clamp needs its limits
    // in order.
    out.push_back(p.hidden ? 0 : std::clamp(p.width > 0 ? p.width : c.ideal, c.least, std::max(c.least, c.most)));
    room -= out.back();
  }
  // One pass is not enough when a column meets its limit. Say 100 are left for two columns of 100
  // that may grow to 120 and 300: each is offered 50, the first takes 20 and the second 50, and
  // the next pass gives the remaining 30 to the second.
  for (int pass = 0; pass < 8 && std::abs(room) > 0.5; ++pass) {
    std::vector<size_t> open;
    for (size_t i = 0; i < out.size(); ++i) {
      const Column& c = columns[places[i].i];
      // Columns with a dragged width take no part; the others must still be able to go in the
      // direction needed.
      if (!places[i].hidden && places[i].width == 0 && (room > 0 ? out[i] < c.most : out[i] > c.least))
        open.push_back(i);
    }
    if (open.empty()) break;
    const double part = room / double(open.size());
    for (const size_t i : open) {
      const Column& c = columns[places[i].i];
      const double next = std::clamp(out[i] + part, c.least, std::max(c.least, c.most));
      // Subtracts what the column really took, which may be less than its part.
      room -= next - out[i];
      out[i] = next;
    }
  }
  return out;
}

// --- Rows

struct TableLayout {
  std::shared_ptr<const TableData> data;
  Places places;
  std::vector<double> widths;
};
// Brings places and widths to the rows, as the lazy list makes them without knowing either.
static const Environment<std::shared_ptr<const TableLayout>> nearestTable{nullptr};

struct TableRow {
  // Counted through all sections, without headers; this is the number that `cell` and `drag` are
  // given.
  size_t row;
  std::string id;
  State<bool> dropping{false};

  View body() const {
    const auto table = nearestTable.get();
    const ListOf list = nearestList;
    const bool on = list->selected.contains(id);
    std::vector<View> cells;
    // `places` and `widths` go by position on screen, the columns by the index inside the place.
    // Mixing the two up goes unnoticed until a column is moved.
    for (size_t i = 0; i < table->places.size(); ++i) {
      const Column& column = table->data->columns[table->places[i].i];
      if (table->places[i].hidden) continue;
      const View content = column.cell ? column.cell(row) : View();
      SpeakAttribute speak{.role = Role::cell, .selected = on};
      if (const std::string name = words(content); !name.empty()) speak.label = name;
      // The words of plain content already label the cell, so the content itself is silenced.
      // Other content keeps its own voice.
      const View shown = (isPlain(content) ? content.silent() : content)
                             .padding(Horizontal, cell_side)
                             .frame(table->widths[i], Ideal, column.align);
      // A cell without content still takes its width, or the cells after it would slide out from
      // under their headers.
      cells.push_back(add(shown ? shown : Spacer().frame(table->widths[i]), std::move(speak)).id(column.id));
    }
    const Color tint = nearestTint;
    // The padding here and the `inset` outside of the background add up to `side`, 4 + 6 = 10,
    // which is the header's padding; so cells and titles line up.
    View drawn = HStack({.gap = 0}, cells)
                     .lines(1)
                     .padding(Horizontal, side - inset)
                     .limit({.max_w = Unbounded, .min_h = scaled(30), .align = Leading});
    if (dropping) drawn = drawn.overlay(dropLine(id, list), Center, false);
    drawn = drawn.background(on ? tint.opacity(0.16) : Clear, rounded(6));
    if (list->ringed == id) drawn = drawn.border(tint, 2, rounded(6));
    // Copies the function and the number, so the drag does not need this view to live on.
    if (const auto& drag = table->data->options.drag) drawn = drawn.drag([drag, row = row] { return drag(row); });
    return selectableRow(id, drawn.padding(Horizontal, inset), false, list, dropping.bind());
  }
};

// Headers and rows of all sections in one lazy list.
struct Flat {
  struct Start {
    size_t line, row;  // the first of each
  };
  std::shared_ptr<const TableData> data;
  std::vector<Start> starts;
  size_t lines = 0, rows = 0;

  explicit Flat(std::shared_ptr<const TableData> d) : data(std::move(d)) {
    for (const TableSection& s : data->sections) {
      starts.push_back({lines, rows});
      lines += s.rows.n + (s.header ? 1 : 0), rows += s.rows.n;
    }
  }
  std::string id(size_t section, size_t i) const {
    const Items& rows = data->sections[section].rows;
    // Without ids from the caller the number through the whole table serves, as a number within
    // the section would repeat in the next.
    return rows.id ? rows.id(i) : std::to_string(starts[section].row + i);
  }
  size_t section(size_t Start::* kind, size_t i) const {  // the last one that begins there or before: it is not empty
    // Finds the first section that starts after `i` and steps back by one. Sections that begin at
    // rows 0, 3 and 3 give the third for row 3, since the second is empty. `i` must be below the
    // total of its kind.
    const auto next = std::ranges::upper_bound(starts, i, {}, kind);
    return size_t(next - starts.begin()) - 1;
  }
  std::string idOfRow(size_t row) const {
    const size_t s = section(&Start::row, row);
    return id(s, row - starts[s].row);
  }
  // The section of a line, and its place there; none for the header.
  std::pair<size_t, std::optional<size_t>> at(size_t line) const {
    const size_t s = section(&Start::line, line), i = line - starts[s].line;
    if (!data->sections[s].header) return {s, i};
    return {s, i == 0 ? std::nullopt : std::optional(i - 1)};
  }
};

static View tableRows(const std::shared_ptr<const TableData>& data) {
  // Shared by the functions below, which the list keeps and calls after this one has returned.
  const auto flat = std::make_shared<const Flat>(data);
  const auto id = [flat](size_t line) {
    const auto [section, i] = flat->at(line);
    return i ? flat->id(section, *i) : "section " + std::to_string(section);
  };
  const auto make = [flat](size_t line) -> View {
    const auto [section, i] = flat->at(line);
    // Turns the place within the section into the number through the table.
    if (i) return TableRow{flat->starts[section].row + *i, flat->id(section, *i)};
    return flat->data->sections[section]
        .header.font(Headline)
        .heading()
        .padding(Horizontal, side + cell_side)
        .padding(Top, line ? 18 : 8)
        .padding(Bottom, 6)
        .fillWidth(Leading);
  };
  // The list counts lines, headers included, while the attribute tells of rows alone, so a row's
  // number and its line differ as soon as there is a header.
  return add(LazyList(1, {flat->lines, id, make}),
             RowsAttribute{{flat->rows, [flat](size_t row) { return flat->idOfRow(row); }, {}}});
}

// --- The header and the whole

static ColumnPlace& of(Places& places, size_t column) {
  // Does not check for a miss: `places` must come from read(), which lists every column. The
  // reference holds only until the list is changed.
  return *std::find_if(places.begin(), places.end(), [column](const ColumnPlace& p) { return p.i == column; });
}

static View toggles(const std::shared_ptr<const TableData>& data, const Binding<std::string>& kept) {
  std::vector<View> items;
  for (size_t i = 0; i < data->columns.size(); ++i) {
    const Column& column = data->columns[i];
    if (column.always) continue;
    // Reads the kept text at each call, so the toggle also follows changes made elsewhere.
    const auto shown = [kept, data, i] {
      Places now = read(data->columns, kept.get());
      return !of(now, i).hidden;
    };
    // Starts from the text as it is now and changes one mark, so that order, widths and other
    // columns stay as they are.
    const auto show = [kept, data, i](bool on) {
      Places now = read(data->columns, kept.get());
      of(now, i).hidden = !on;
      kept.set(write(data->columns, now));
    };
    items.push_back(Toggle(column.title, Binding<bool>{shown, show}));
  }
  return Group(items);
}

// Needs only columns, so the same toggles can stand outside of a table that is bound to the same
// text.
View ColumnToggles(std::vector<Column> columns, Binding<std::string> kept) {
  return toggles(std::make_shared<const TableData>(TableData{std::move(columns), {}, {}}), kept);
}

struct TableView {
  std::shared_ptr<const TableData> data;
  // `own_columns` is used when the caller binds no text of its own; the layout then lives as long
  // as this state.
  State<std::string> own_columns{}, lead{}, anchor{};
  State<ListContext::Focus> focus{ListContext::none};
  State<std::shared_ptr<ListContext::Mouse>> mouse{std::make_shared<ListContext::Mouse>()};
  // The index -1, as a size_t the largest number, means that no edge is held; it can never be
  // below the number of columns.
  State<ColumnPlace> dragged{ColumnPlace{size_t(-1)}};  // its width while its edge is held
  State<double> grip{0};
  State<int> pages{0};  // falls to show the top

  Binding<std::string> kept() const {
    return data->options.columns.bound() ? data->options.columns : own_columns.bind();
  }
  // Every lasting change of the layout goes through here: text to places, change, and back to
  // text. So `f` finds each column listed, also those that the text did not name.
  void change(const std::function<void(Places&)>& f) const {
    Places places = read(data->columns, kept().get());
    f(places);
    kept().set(write(data->columns, places));
  }

  double within(size_t column, double width) const {
    const Column& c = data->columns[column];
    return std::clamp(width, c.least, std::max(c.least, c.most));
  }
  void resize(size_t column, double width) const {
    change([&](Places& places) { of(places, column).width = within(column, width); });
  }
  // `at` is the place that the column has in the end. Moving a to 2 in a, b, c, d leaves b, c, d
  // and then gives b, c, a, d. The copy comes first, since erasing makes the reference point at
  // another column.
  static void put(Places& places, size_t column, ptrdiff_t at) {
    const ColumnPlace moved = of(places, column);
    places.erase(places.begin() + (&of(places, column) - places.data()));
    places.insert(places.begin() + at, moved);
  }
  void moveBy(size_t column, int step) const {  // over the next one in sight
    change([&](Places& places) {
      // Hidden columns are stepped over, or a key press could seem to do nothing: with b hidden in
      // a, b, c, moving a to the right gives b, c, a. Past either end nothing is moved.
      ptrdiff_t at = &of(places, column) - places.data() + step;
      while (at >= 0 && at < ptrdiff_t(places.size()) && places[size_t(at)].hidden) at += step;
      if (at >= 0 && at < ptrdiff_t(places.size())) put(places, column, at);
    });
  }

  View head(size_t i, double width) const {
    const Column& column = data->columns[i];
    const Binding<SortOrder>& sort = data->options.sort;
    const SortOrder order = sort.bound() ? sort.get() : SortOrder{};
    const bool sorted = column.sortable && order.column == column.id;
    const View arrow =
        sorted ? Icon(order.ascending ? "chevron.up" : "chevron.down", IconSize::small).silent() : View();
    const View title = HStack({.gap = 4}, {Text(column.title).lines(1), arrow})
                           .font(Subheadline, sorted ? Weight::semibold : Weight::medium)
                           .color(sorted ? ColorRole::ink : ColorRole::inkSecondary)
                           .padding(Horizontal, cell_side)
                           .frame(width, scaled(28), column.align);
    SpeakAttribute speak{.role = Role::columnHeader};
    if (sorted) speak.value = order.ascending ? "ascending" : "descending";
    const Action press = [sort, order, id = column.id, sortable = column.sortable && sort.bound()] {
      // Another column starts ascending; a click on the one already sorted turns its direction
      // around.
      if (sortable) sort.set({id, order.column != id || !order.ascending});
    };
    // Steps from the width as drawn, so a column that found its own width gets a fixed one with
    // the first step.
    const auto wider = [this, i, width](double by) { return [this, i, to = width + by] { resize(i, to); }; };
    const View button =
        Pressable(title, press, speak, ButtonRole::normal, attribute(AdjustAttribute{wider(10), wider(-10)}))
            .buttonLook(PlainButton)
            .onKey([this, i](const KeyPress& key) {
              if (key.modifiers != Ctrl || (key.key != "Left" && key.key != "Right")) return false;
              moveBy(i, key.key == "Left" ? -1 : 1);
              return true;
            });
    const View edge = Filled({}, Clear)
                          .frame(9, scaled(28))
                          .overlay(Divider().frame(1, 14), Center, false)
                          .onPointer([this, i, width](const PointerEvent& event) {
                            // Remembers where in the strip it was pressed, so the edge does not
                            // jump to the pointer: 120 wide, pressed at 4 and now at 14, makes
                            // 130.
                            if (event.kind == PointerEvent::press && event.button == 1) grip = event.at.x;
                            if (event.kind == PointerEvent::move)
                              dragged = ColumnPlace{i, within(i, width + event.at.x - grip)};
                            // Only now is the width kept. A press without a move has set no
                            // `dragged`, so a mere click on the edge fixes nothing.
                            if (event.kind == PointerEvent::release && dragged->i == i) {
                              resize(i, dragged->width);
                              dragged = ColumnPlace{size_t(-1)};
                            }
                            return event.kind <= PointerEvent::release && event.button == 1;
                          });
    return button.drag([id = column.id] { return Drag{.type = "column", .text = id}; })
        .onDrop({"column"},
                [this, i](const Drop& drop) {
                  size_t from = 0;
                  while (from < data->columns.size() && data->columns[from].id != drop.text) ++from;
                  // Refuses a name that is not among these columns, and a column dropped on
                  // itself.
                  if (from == data->columns.size() || from == i) return false;
                  // The target's place is taken before the move, so a column lands behind the
                  // target when it comes from the left, and before it when it comes from the
                  // right.
                  change([&](Places& places) { put(places, from, &of(places, i) - places.data()); });
                  return true;
                })
        .overlay(edge, Trailing)
        .id(column.id);
  }

  View body() const {
    const TableOptions& options = data->options;
    const auto list = std::make_shared<ListContext>();
    if (options.selected.bound()) list->selected = options.selected.get();
    list->selection = options.selected, list->many = true, list->options = options.list;
    // The context is made anew with each body; what must outlast that lives in this view's states
    // and is only lent to it.
    list->lead = lead.bind(), list->anchor = anchor.bind(), list->focus = focus.bind(), list->mouse = mouse;
    // The ring is drawn only while the keys lead, not after a click.
    if (focus == ListContext::by_keys) list->ringed = lead;
    Places places = read(data->columns, kept().get());
    // Shows the width under the pointer without writing the kept text at each move.
    if (dragged->i < data->columns.size()) of(places, dragged->i).width = dragged->width;

    return Geometry([this, places, list](Size size) {
             const auto layout = std::make_shared<const TableLayout>(
                 TableLayout{data, places, widths(data->columns, places, size.w - 2 * side)});
             // Sums up the columns in sight with both margins. It exceeds the view when columns
             // cannot give way any further, and then the table scrolls sideways.
             double width = 2 * side;
             std::vector<View> heads;
             for (size_t i = 0; i < places.size(); ++i) {
               if (places[i].hidden) continue;
               heads.push_back(head(places[i].i, layout->widths[i]));
               width += layout->widths[i];
             }
             // With narrow columns the header and rows still fill the view.
             width = std::max(width, size.w);
             const View header = HStack({.gap = 0}, heads).padding(Horizontal, side).frame(width, scaled(28), Leading);
             // Only the rows scroll up and down, so the header above them stays in sight.
             const View scroll = add(Scroll(tableRows(data)), ScrollPagesAttribute{pages.bind()});
             const View rows = selectableList(scroll, list).environment(nearestTable, layout);
             // The sideways scroll holds header and rows together, which keeps titles over their
             // cells.
             return Scroll(Axis::horizontal,
                           VStack({.gap = 0, .align = Leading},
                                  {header.contextMenu(toggles(data, kept())), Divider(), rows.fill(Top)})
                               .frame(width, size.h, Top));
           })
        .onChange(options.sort.bound() ? options.sort.get() : SortOrder{},
                  [this] { pages = pages - 100'000; })  // another order is read from its top
        .role(Role::table);
  }
};

View Table(std::vector<Column> columns, std::vector<TableSection> sections, TableOptions options) {
  // Held once and never changed, so that the layout, the rows and the header's functions can share
  // it without copies.
  return TableView{
      std::make_shared<const TableData>(TableData{std::move(columns), std::move(sections), std::move(options)})};
}

}  // namespace view
