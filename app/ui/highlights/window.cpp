/*
 * Lays out the window of highlights: a header, filter chips and the list, with the selected
 * highlight beside or below them, and the tools for the toolbar. The parts hold a reference to one
 * HighlightsModel and speak to each other only through it: the list is bound to selectedID, and
 * the detail pane and the tools ask selected() for the highlight itself. HighlightsView chooses
 * between this layout and the invitation to import, and runs the model's watch() as its task.
 */
#include "app/ui/design/empty.h"
#include "app/ui/highlights/files.h"
#include "app/ui/highlights/style.h"
#include "app/ui/highlights/views.h"
#include "app/ui/social/share_quote.h"

namespace app {
namespace {

using Order = HighlightsModel::Order;

struct HighlightsListHeader {
  HighlightsModel& model;

  View orderMenu(const View& label) const {
    // Reading gives the current order, while a choice goes through setOrder() and not into the
    // property directly.
    const Binding<Order> order{[this] { return *model.order; }, [this](Order wanted) { model.setOrder(wanted); }};
    return Menu(label, {Picker<Order>("Order", order,
                                      {{Order::automatic, "Default"},
                                       {Order::location, "By Location"},
                                       {Order::newest, "Newest First"},
                                       {Order::shuffled, "Shuffle"}},
                                      PickerLook::lines),
                        If(model.order == Order::shuffled,
                           [this] {
                             // The picker already stands on the shuffled order, so a new shuffle
                             // needs a button of its own that sets the same order again.
                             return Button(Label("Shuffle Again", "shuffle"),
                                           [this] { model.setOrder(Order::shuffled); });
                           })})
        .buttonLook(PlainButton)
        .label("Order: " + model.orderLabel());
  }

  View body() const {
    // Until the list has arrived, the number is an empty part, which dotted() drops, so no false 0
    // is shown.
    const View count = Text(dotted({model.isListed ? std::to_string(model.items->size()) : "", model.orderLabel()}))
                           .font(Callout)
                           .color(QvlColor::inkSecondary);
    return HStack(
        {.gap = 12, .align = Baseline},
        {Text(model.title()).serif(Title).color(QvlColor::ink).lines(qvlLargeText() ? 2 : 1).shrink(0.75).heading(),
         Spacer(8), (qvlStatic ? count : orderMenu(count)).fixed()});
  }
};

struct HighlightsList {
  HighlightsModel& model;
  static constexpr std::size_t mostSections = 200;  // all of them are built, unlike their rows

  // The list may have become shorter before this is evaluated again.
  View rows(std::size_t first, std::size_t count, bool withChapters) const {
    // Rows are numbered within their group, so first is added to find the highlight. A row past
    // the end gets its position as its id: with first 10, row 2 becomes "12".
    const auto id = [&items = model.items.peek(), first](std::size_t i) {
      return first + i < items.size() ? items[first + i].id.text() : std::to_string(first + i);
    };
    const auto make = [&model = model, first, withChapters](std::size_t i) -> View {
      const HighlightsModel::Highlights& items = model.items.peek();
      // From here on i counts from the start of the whole list, which the look at the row before
      // relies on.
      if ((i += first) >= items.size()) return {};
      const View row = HighlightRow{&model, items[i]};
      const std::string chapter = withChapters ? highlightChapter(items[i]) : "";
      // A chapter is named only above the first of its neighbouring rows: for chapters A, A, B
      // that is rows 0 and 2. The test of i keeps the first row from looking before the list.
      if (chapter.empty() || (i > 0 && chapter == highlightChapter(items[i - 1]))) return row;
      return VStack({.gap = 4, .align = Leading}, {HighlightEyebrow(chapter).padding(Top, 8), row});
    };
    return Rows({count, id, make});
  }

  View body() const {
    // Blank until the first answer, so that the message for an empty list doesn't flash up while
    // it loads.
    if (!model.isListed) return Spacer();
    if (model.items->empty()) return HighlightsNoMatch(model).fill();
    const auto groups = model.chapterGroups();
    Views sections;
    // With 200 groups or fewer each chapter gets a real section. Beyond that, all rows form one
    // run and name their chapters themselves, which saves building hundreds of sections at once.
    if (groups.size() > mostSections)
      sections.push_back(rows(0, model.items->size(), true));
    else
      for (const auto& [chapter, first, count] : groups)
        sections.push_back(chapter ? Section(HighlightEyebrow(*chapter), {rows(first, count, false)})
                                   : rows(first, count, false));
    const auto menu = [this](const Ids& ids) {
      // The menu serves one highlight, the first of the ids. If there is none, or the model no
      // longer finds it, the menu is empty.
      const model::Highlight* highlight = ids.empty() ? nullptr : model.find(core::Id::parse(*ids.begin()));
      return highlight ? HighlightMenuItems(model, *highlight) : View();
    };
    return List(model.selectedID.bind(), sections, {.menu = menu})
        .onKey([this](const KeyPress& press) {
          // selected() is tested before selectedID is parsed, so the key does nothing when no
          // highlight is selected. With a modifier held, the key is not taken either.
          if (press.key != "Delete" || press.modifiers || !model.selected()) return false;
          model.remove(core::Id::parse(*model.selectedID));
          return true;
        })
        .label("Highlights")
        .tag("highlights-list")
        .id(model.search.peek());  // another search is read from its top
  }
};

struct ListPane {
  HighlightsModel& model;
  View body() const {
    // The favourites chip is left out within a single book, where pressing it would replace the
    // scope and so leave the book.
    return VStack({.gap = 12, .align = Leading},
                  {View(HighlightsListHeader{model}).padding(Horizontal, 20).padding(Top, 16),
                   View(HighlightFilterChips{model, model.scope->kind != HighlightScope::book}).padding(Horizontal, 20),
                   HighlightsList{model}})
        .fill(Top);
  }
};

struct DetailPane {
  HighlightsModel& model;
  View body() const {
    const model::Highlight* selected = model.selected();
    // The id ties the view's state to one highlight. Without it, a half-typed tag or note could
    // stay in the fields when another one is selected.
    return ZStack({selected ? View(HighlightDetailView{model, *selected}).id(selected->id.text())
                            : EmptyState("text.quote", "Select a highlight")})
        .fill();
  }
};

// Side by side where there is room, else the selected one below the list.
View panes(HighlightsModel& model) {
  // The two widths together, 660, decide between the layouts.
  constexpr double leastList = 300, leastDetail = 360;
  return Geometry([&model](Size room) {
    if (room.w < leastList + leastDetail)
      return VStack({.gap = 0}, {ListPane{model}, If(!model.selectedID->empty(), [&] {
                                   // Below the list the pane appears only once something is
                                   // selected, and takes 55 percent of the height: 330 of 600.
                                   // Side by side it is there from the start and asks for a
                                   // selection.
                                   return Group({Divider(), View(DetailPane{model}).frame(Ideal, room.h * 0.55)});
                                 })});
    // The list may grow until the detail has just its least width. At 660 this gives 300, equal to
    // the list's least width, so the limits never cross; at 1000 the list starts at 380 and may
    // reach 640.
    const double most = room.w - leastDetail;
    return Split(ListPane{model}, DetailPane{model}, {},
                 {.sidebar_least = leastList, .sidebar_ideal = std::min(380.0, most), .sidebar_most = most});
  });
}

struct Tools {
  HighlightsModel& model;

  static View tool(const char* symbol, const std::string& name, Action press) {
    return Button(Icon(symbol), std::move(press)).label(name).tooltip(name);
  }
  View ofSelected(const model::Highlight& highlight) const {
    // The highlight is copied into the action, which runs later, when the pointer from selected()
    // may no longer hold.
    const auto copy = [this, highlight] { model.library.surroundings.desktop.copy(model.copyText(highlight)); };
    return Group({tool(highlight.favourite ? "star.fill" : "star",
                       highlight.favourite ? "Remove from Favourites" : "Add to Favourites",
                       [this, id = highlight.id] { model.toggleFavourite(id); }),
                  Button(Icon("doc.on.doc"), copy).label("Copy").tooltip("Copy the passage and its source"),
                  ShareToFeed(model.library, highlight, Icon("square.and.arrow.up").label("Share to Feed…"))});
  }
  View body() const {
    HighlightFiles& files = model.library.get<HighlightFiles>();
    const model::Highlight* selected = model.selected();
    const Action add = [this] { model.adding = true; }, import = [&files] { files.chooseImport(); };
    // Both forms are built from the same actions, so a change to one usually belongs in the other
    // as well.
    const View icons = HStack(
        {selected ? ofSelected(*selected) : View(),
         tool("note.text.badge.plus", "Add Highlight", add),  // the window's own plus, for books, stands beside it
         tool("square.and.arrow.down", "Import File…", import).disabled(files.isImporting),
         HighlightsExportMenu(model, Icon("square.and.arrow.down.on.square")).label("Export").tooltip("Export")});
    const View menu = Menu(
        Icon("highlighter"),
        {Button(Label("Add Highlight", "plus"), add),
         Button(Label("Import File…", "square.and.arrow.down"), import).disabled(files.isImporting),
         HighlightsExportMenu(model), selected ? Group({Divider(), HighlightMenuItems(model, *selected)}) : View()});
    // The row of icons is preferred, and the single menu replaces it where the width doesn't
    // suffice.
    return FirstThatFits(Axis::horizontal, {icons, menu.label("Highlight actions").tooltip("Highlight actions")});
  }
};

}  // namespace

View HighlightsView::body() const {
  // Counts that haven't arrived don't mean that there are none, so the panes are shown until a
  // total of 0 is known. During a search they stay too, and the list explains the lack of matches.
  const bool hasNone = *model.counts && model.counts->all == 0 && model.search->empty();
  return ZStack(
             {hasNone ? EmptyHighlights([this] { model.library.get<HighlightFiles>().chooseImport(); }) : panes(model)})
      .fill()
      .with(HighlightsChrome(model))
      .task([this] { return model.watch(); });
}

View HighlightsTools(HighlightsModel& model) { return Tools{model}; }

}  // namespace app
