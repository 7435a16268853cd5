/*
 * Builds the main pane of the library and its toolbar from one LibraryModel. Content looks at the
 * selected sidebar item first, then at the list of books, and shows a cover grid, a table, a blank
 * space while loading or a message. Tools builds a wide and a narrow toolbar over the same model,
 * and the first that fits is shown. The two halves share the counter `found`: the search field
 * raises it and the content takes the focus. Grouping, layout and sorting are read from the
 * preferences when the pane appears and written back when one of them changes.
 */
#include <tuple>

#include "app/ui/design/empty.h"
#include "app/ui/design/toast_view.h"
#include "app/ui/library/views.h"

namespace app {

// --- Toolbar

static View tool(const char* symbol, const std::string& name, Action press) {
  // The symbol shows no words, so the same name is set both as the label and as the tooltip.
  return Button(Icon(symbol), std::move(press)).label(name).tooltip(name);
}

// Serves both toolbars: with `icons` the choices are segments that carry their names as label and
// tooltip, without it they are lines of a menu with the name written out. Either way the picker is
// bound to browse.layout, so both forms show the same choice.
static View layoutPicker(Browse& browse, bool icons) {
  const auto choice = [icons](const char* name, const char* symbol) {
    return icons ? Icon(symbol).label(name).tooltip(name) : Label(name, symbol);
  };
  return Picker("Layout", browse.layout.bind(),
                {{Browse::Layout::table, choice("Table", "list.bullet")},
                 {Browse::Layout::grid, choice("Covers", "square.grid.2x2")}},
                icons ? PickerLook::segments : PickerLook::lines);
}

// One table feeds the menu, restore() and keep(). The label may change freely, but a changed id
// makes restore() pass over a sort order that was kept under the old one.
struct SortOption {
  model::SortKey key;
  std::string_view label, id;  // as the menu shows it, and as preferences keep it
};
// No id may begin with another one: restore() compares with starts_with and does not stop at the
// first match, so the later of two such options would win.
static constexpr SortOption sorts[] = {{model::SortKey::title, "Title", "title"},
                                       {model::SortKey::author, "Author", "author"},
                                       {model::SortKey::series, "Series", "series"},
                                       {model::SortKey::added, "Date Added", "added"},
                                       {model::SortKey::published, "Published", "published"},
                                       {model::SortKey::modified, "Modified", "modified"}};

// Both controls are bound to members of the same BookSort. A new key leaves the direction as it
// is, and the other way round.
static View sortMenu(Browse& browse, const View& label) {
  std::vector<Choice<model::SortKey>> choices;
  for (const SortOption& option : sorts) choices.push_back({option.key, Text(std::string(option.label))});
  return Menu(label, {Picker("Sort By", browse.sort.bind().member(&model::BookSort::key), choices),
                      Toggle("Ascending", browse.sort.bind().member(&model::BookSort::ascending))});
}

// The loop fills the choices and also finds the label of the grouping in use, which the closed
// menu gives as its value. It stays empty if no grouping has the current key.
static View groupMenu(Browse& browse, const View& label) {
  std::vector<Choice<model::GroupKey>> choices;
  std::string now;
  for (const Grouping& grouping : groupings) {
    choices.push_back({grouping.key, Text(std::string(grouping.label))});
    if (grouping.key == browse.groupBy) now = grouping.label;
  }
  return Menu(label, Picker("Group By", browse.groupBy.bind(), choices, PickerLook::lines)).value(now).tag("group-by");
}

static View accountMenu(LibraryModel& library) {
  const auto& user = library.account.user.get();
  // Takes the display name, else the email, else the subject. A user with an email but no display
  // name is shown by the email; without a user the name and the divider are left out and Sign Out
  // stands alone.
  const std::string name = !user ? "" : user->display_name.value_or(user->email.value_or(user->subject));
  // The name is a disabled button with an empty action, so it reads as a heading of the menu and
  // does nothing.
  return Menu(Icon("person.crop.circle"),
              {If(user, [&] { return Button(Text(name), [] {}).disabled(); }), If(user, [] { return Divider(); }),
               Button(
                   Label("Sign Out", "rectangle.portrait.and.arrow.right"), [&library] { library.account.signOut(); },
                   ButtonRole::destructive)})
      .label("Account")
      .tooltip("Account");
}

// The action holds a reference to showInspector and turns it over when pressed, so true becomes
// false. The model must outlive the button.
static View inspectorButton(LibraryModel& library) {
  return tool("sidebar.trailing", "Inspector", [&shown = library.navigation.showInspector] { shown = !shown.peek(); })
      .shortcut("Ctrl+Alt+I");
}

// The parts that both toolbars need are methods here. wide() and narrow() differ in how they
// arrange them, while the actions and shortcuts stay the same.
struct Tools {
  LibraryModel& library;
  Binding<int> found;  // rises when the reader goes from the search to what it has found

  View search() const {
    return Field(library.browse.query.bind(), {.hint = "Search, or tag:sf author:\"Austen\"", .search = true})
        .focusWhen(library.navigation.searchFocusRequest)
        .onKey([found = found, &books = library.browse.books](const KeyPress& key) {
          // Returning false leaves the key to the field. That happens with a modifier, with a key
          // other than Down and Return, and when there are no books to go to.
          if (key.modifiers || (key.key != "Down" && key.key != "Return") || books.peek().empty()) return false;
          // A count instead of a flag, so that a second press is a change too: 3 becomes 4, then
          // 5, and each time the content is asked to take the focus.
          found.set(found.get() + 1);
          return true;
        })
        .label("Search");
  }
  View import() const {
    return tool("plus", "Import", [this] { library.imports.choose(); }).shortcut("Ctrl+O");
  }
  // Disabled while a sync runs, so a second one can't be started from here meanwhile.
  View sync() const {
    return tool("arrow.triangle.2.circlepath", "Sync", [this] { library.sync.syncNow(); })
        .disabled(library.sync.isSyncing)
        .shortcut("Ctrl+Shift+R");
  }

  View wide() const {
    Browse& browse = library.browse;
    // Layout, sorting and grouping act on a list of books, so they are left out where none is
    // being browsed. The search and the other buttons stay.
    const View arrange = If(browse.isBrowsingBooks(), [&] {
      return Group({layoutPicker(browse, true),
                    sortMenu(browse, Icon("arrow.up.arrow.down")).label("Sort").tooltip("Sort"),
                    groupMenu(browse, Icon("rectangle.3.group")).label("Group By").tooltip("Group By")});
    });
    return HStack({.gap = 8},
                  {search().frame(260), arrange, import(), sync(), inspectorButton(library), accountMenu(library)});
  }
  // What does not fit stands in one menu.
  View narrow() const {
    Browse& browse = library.browse;
    const View arrange = If(browse.isBrowsingBooks(), [&] {
      return Group({layoutPicker(browse, false), Divider(), sortMenu(browse, Label("Sort", "arrow.up.arrow.down")),
                    groupMenu(browse, Label("Group By", "rectangle.3.group")), Divider()});
    });
    // Import and Sync repeat the shortcuts and the disabled state of import() and sync(), as their
    // buttons are not part of this toolbar. A change to one place belongs in the other as well.
    const View more =
        Menu(Icon("ellipsis"),
             {arrange, Button(Label("Import", "plus"), [this] { library.imports.choose(); }).shortcut("Ctrl+O"),
              Button(Label("Sync", "arrow.triangle.2.circlepath"), [this] { library.sync.syncNow(); })
                  .disabled(library.sync.isSyncing)
                  .shortcut("Ctrl+Shift+R")});
    // The search gives way here, between 100 and 260 wide, where the wide toolbar holds it at 260.
    return HStack({.gap = 8}, {search().limit({.min_w = 100, .max_w = 260}), more.label("More").tooltip("More"),
                               inspectorButton(library), accountMenu(library)});
  }
  // The order counts: the wide form is tried first, and the narrow one stands where it does not
  // fit.
  View body() const { return FirstThatFits(Axis::horizontal, {wide(), narrow()}); }
};

// --- Content

// What stands in the place of a list without books.
static View nothing(LibraryModel& library) {
  const SidebarItem& item = library.navigation.selection;
  const std::string& query = library.browse.query;
  // The search is asked about first, because it can empty the list of whatever is selected. The
  // messages below would then wrongly say that the place itself has no books.
  if (!query.empty())
    return EmptyState("magnifyingglass", "No Results for “" + query + "”", "Check the spelling or try a new search.");
  // Must come before the empty library: during the first sync the books may still be on their way,
  // and the reader would be invited to import instead of to wait.
  if (item.kind == SidebarItem::library && library.sync.isFirst())
    return VStack({.gap = 16}, {Spinner().silent(), Text("Fetching your library…").color(QvlColor::inkSecondary)});
  if (item.kind == SidebarItem::library) return EmptyLibrary([&library] { library.imports.choose(); }, {});
  if (item.kind == SidebarItem::collection)
    return EmptyState("books.vertical", "Nothing on this shelf yet",
                      "Add books from a book's menu or its page, or drag them onto the shelf in the sidebar.");
  return EmptyState("books.vertical", "No books here yet");
}

struct Content {
  LibraryModel& library;
  View body() const {
    const Browse& browse = library.browse;
    // Comes before the books, so this item shows its message whatever the list holds.
    if (library.navigation.selection->kind == SidebarItem::suggestions)
      return EmptyState("sparkles", "No suggestions yet",
                        "Metadata clean-up suggestions from Quarrendel's enrichment agents will appear here for you to "
                        "accept or reject.");
    // Books that are there stay in sight while isLoading is true, so the list does not blink when
    // it is read again. Both layouts are wrapped in View because the two branches need one type.
    if (!browse.books->empty())
      return browse.layout == Browse::Layout::grid ? View(CoverGrid{library}) : View(BookTable{library});
    // Without this check the message for an empty list would show for a moment before the books
    // arrive.
    return browse.isLoading || browse.version == 0 ? Spacer() : nothing(library);  // the first list is on its way
  }
};

// --- The reader's choices, as they were left

static constexpr char kept_group[] = "library-group", kept_layout[] = "library-layout", kept_sort[] = "library-sort";

// What is not kept, or is no longer known, leaves the present value of that choice alone.
static void restore(LibraryModel& library) {
  const Preferences& kept = library.surroundings.preferences;
  Browse& browse = library.browse;
  const std::string group = kept.get(kept_group), sort = kept.get(kept_sort);
  for (const Grouping& grouping : groupings)
    if (grouping.id == group) browse.groupBy = grouping.key;
  // Anything but "table" counts as the grid, and an empty text means that no layout was kept.
  if (const std::string layout = kept.get(kept_layout); !layout.empty())
    browse.layout = layout == "table" ? Browse::Layout::table : Browse::Layout::grid;
  // The direction follows the id: "added down" gives the key added with ascending false, while
  // "added" alone gives ascending true.
  for (const SortOption& option : sorts)
    if (sort.starts_with(option.id)) browse.sort = model::BookSort{option.key, !sort.ends_with(" down")};
}

// Writes what restore() reads, so the two must agree on the ids and on the ending " down". All
// three choices are written, whichever of them changed.
static void keep(LibraryModel& library) {
  Preferences& kept = library.surroundings.preferences;
  const Browse& browse = library.browse;
  for (const Grouping& grouping : groupings)
    if (grouping.key == browse.groupBy.peek()) kept.set(kept_group, std::string(grouping.id));
  kept.set(kept_layout, browse.layout.peek() == Browse::Layout::table ? "table" : "grid");
  const model::BookSort& sort = browse.sort.peek();
  for (const SortOption& option : sorts)
    if (option.key == sort.key) kept.set(kept_sort, std::string(option.id) + (sort.ascending ? "" : " down"));
}

View Detail::body() const {
  const Browse& browse = library.browse;
  // A page brings its own title and tools. The inspector button is added here, so it is at hand on
  // a page as well as over the list.
  const auto page = [this](const std::shared_ptr<Page>& shown) {
    return shown->view().title(shown->title()).toolbar(Group({shown->tools(), inspectorButton(library)}));
  };
  // Content is the root, and navigation.path holds the pages above it. The tuple given to onChange
  // reads the three choices that keep() writes, so a further choice has to be added in both
  // places.
  return Pages(View(Content{library})
                   .fill()
                   .focusWhen(found)
                   .title(library.navigation.title())
                   .toolbar(Tools{library, found.bind()}),
               library.navigation.path.bind(), page)
      .background(QvlColor::paper)
      .shortcut("Ctrl+R", [this] { library.navigation.refresh(); })
      .onAppear([this] { restore(library); })
      .onChange(std::tuple(browse.groupBy.get(), browse.layout.get(), browse.sort.get()), [this] { keep(library); })
      .overlay(ToastHost{library.toasts}, Bottom);
}

}  // namespace app
