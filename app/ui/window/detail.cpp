/*
 * Builds the main part of the window: the selected place's content at the base, opened pages above
 * it, and a toolbar for each. The base gets its toolbar from Tools, in a wide or a narrow form; an
 * opened page brings its own tools and is given the inspector button. Detail and Tools share the
 * counter found: the search raises it, and the content takes the focus in response. Where no books
 * are listed, the search field holds words of its own until they are handed to the library's
 * query.
 */
#include "app/ui/devices/views.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/social/model.h"
#include "app/ui/timeline/explore.h"
#include "app/ui/window/palette.h"
#include "app/ui/window/views.h"
#include "core/base/enumeration.h"

namespace app {

// --- Toolbar

static View tool(const char* symbol, const std::string& name, Action press) {
  // An icon has no words, so the name serves as its label and as its tooltip.
  return Button(Icon(symbol), std::move(press)).label(name).tooltip(name);
}

// Serves both forms of the toolbar: segments of icons in the wide one, lines of text in the menu
// of the narrow one. Both are bound to the same layout.
static View layoutPicker(Browse& browse, bool icons) {
  const auto choice = [icons](const char* name, const char* symbol) {
    return icons ? Icon(symbol).label(name).tooltip(name) : Label(name, symbol);
  };
  return Picker("Layout", browse.layout.bind(),
                {{Browse::Layout::table, choice("Table", "list.bullet")},
                 {Browse::Layout::grid, choice("Covers", "square.grid.2x2")}},
                icons ? PickerLook::segments : PickerLook::lines);
}

View SortItems(Browse& browse) {
  std::vector<Choice<model::SortKey>> choices;
  for (const SortOption& option : sorts) choices.push_back({option.key, Text(std::string(option.label))});
  // The picker and the toggle each write one member of the same BookSort, so a new key keeps the
  // direction and the other way round.
  return Group({Picker("Sort By", browse.sort.bind().member(&model::BookSort::key), choices),
                Toggle("Ascending", browse.sort.bind().member(&model::BookSort::ascending))});
}

View GroupPicker(Browse& browse, PickerLook look) {
  std::vector<Choice<model::GroupKey>> choices;
  for (const Grouping& grouping : groupings) choices.push_back({grouping.key, Text(std::string(grouping.label))});
  return Picker("Group By", browse.groupBy.bind(), choices, look);
}

// The label names only the control, so the current grouping is given as the menu's value.
static View groupMenu(Browse& browse, const View& label) {
  const std::string now(core::row_of(groupings, browse.groupBy.get()).label);
  return Menu(label, GroupPicker(browse, PickerLook::lines)).value(now).tag("group-by");
}

static View accountMenu(LibraryModel& library) {
  const auto& user = library.account.user.get();
  // Falls back from the display name to the email and then to the subject, so a signed-in user has
  // something to be called by. If the email has become the name, the second line stays blank and
  // does not repeat it.
  const std::string name = !user ? "" : user->display_name.value_or(user->email.value_or(user->subject));
  const std::string email = user && user->email != name ? user->email.value_or("") : "";  // for a sign-in elsewhere
  const auto openOwnPage = [&library] {
    auto& social = library.get<SocialModel>();
    // The handle is asked for inside the callback, when the profile has been dealt with, and not
    // at the press. If there is none, openProfile gets an empty string.
    social.afterProfile([&library, &social] { library.navigation.openProfile(social.myHandle().value_or("")); });
  };
  return Menu(Icon("person.crop.circle"),
              {If(user,
                  [&] { return Button(Label(name, "person", email), openOwnPage).disabled(!library.clients.social); }),
               If(user, [] { return Divider(); }),
               Button(
                   Label("Sign Out", "rectangle.portrait.and.arrow.right"), [&library] { library.account.signOut(); },
                   ButtonRole::destructive)})
      .label("Account")
      .tooltip("Account");
}

static View inspectorButton(LibraryModel& library) {
  // Reads the state at the press, so it also turns back what others have set, such as "Show
  // Inspector" in a book's menu.
  return tool("sidebar.trailing", "Inspector", [&shown = library.navigation.showInspector] { shown = !shown.peek(); })
      .shortcut("Ctrl+Alt+I")
      .disabled(!hasInspector(library.navigation));
}

// In place of their books, an author has a page.
static bool listsBooks(const LibraryModel& library) {
  // Must agree with Facets::content in book_places.cpp, which swaps the list for the page under
  // the same condition. The tools for arranging and sending books, and what the search field
  // writes to, depend on the answer.
  const bool hasPage = library.clients.book_page && library.navigation.selection->kind == SidebarItem::author;
  return library.browse.isBrowsingBooks() && !hasPage;
}

// The wide and the narrow form hold the same tools in different shapes. A tool added to one needs
// its counterpart in the other, or it disappears when the window changes its width.
struct Tools {
  LibraryModel& library;
  Binding<int> found;          // rises when the reader goes from the search to what it has found
  State<std::string> words{};  // of a place without a search and without books, while the reader is there

  // The default search, for a place that has none of its own. Where books are listed it edits the
  // query directly, and Down or Return moves on to the list, if that has any books. Elsewhere it
  // edits words, and the same keys carry them to the library. The handler returns true only for a
  // key that it has acted on.
  Place::Search bookSearch() const {
    const bool isHere = listsBooks(library);  // else what is found would stay out of sight
    return {isHere ? library.browse.query.bind() : words.bind(), "Search, or tag:sf author:\"Austen\"",
            [isHere, found = found, words = words.bind(), &library = library](const KeyPress& key) {
              if (key.modifiers || (key.key != "Down" && key.key != "Return")) return false;
              if (!isHere) {
                if (words.get().empty()) return false;
                // The words are handed over before the place changes, because the change empties
                // them in body.
                library.browse.query = words.get();
                library.navigation.selection = SidebarItem{};
              } else {
                if (library.browse.books.peek().empty()) return false;
                found.set(found.get() + 1);
              }
              return true;
            }};
  }
  View search() const {
    if (library.navigation.selection->kind == exploreKind) return {};  // its page has the field
    // A search that the place supplies goes before the default one.
    const Place::Search now = library.navigation.place().search().value_or(bookSearch());
    return Field(now.text, {.hint = now.hint, .search = true})
        .focusWhen(library.navigation.searchFocusRequest)
        .onKey([take = now.key, text = now.text, found = found](const KeyPress& key) {
          // A handler that comes with the search decides alone, even when it returns false. The
          // lines below are for a search with a text but no handler: there, Down moves to the
          // content once something is typed.
          if (take) return take(key);
          if (key.modifiers || key.key != "Down" || text.get().empty()) return false;
          // A rising number makes each press a change of its own, as from 1 to 2, where a flag
          // already set would stay the same and move no focus.
          found.set(found.get() + 1);
          return true;
        })
        .label("Search");
  }
  View own() const { return library.navigation.place().tools(library.navigation.selection->name); }
  View import() const {
    return tool("plus", "Import", [this] { library.imports.choose(); }).shortcut("Ctrl+O");
  }
  View sync() const {
    // Disabled during a sync, so that no second one is started from here; the narrow form does
    // likewise.
    return tool("icloud.and.arrow.up", "Sync", [this] { library.sync.syncNow(); })
        .disabled(library.sync.isSyncing)
        .shortcut("Ctrl+Shift+R");
  }
  Action showPalette() const {
    return [this] { library.get<Palette>().shown = true; };
  }

  View wide() const {
    Browse& browse = library.browse;
    const bool isList = listsBooks(library);
    const View arrange = If(isList, [&] {
      return Group({layoutPicker(browse, true),
                    Menu(Icon("arrow.up.arrow.down"), SortItems(browse)).label("Sort").tooltip("Sort"),
                    groupMenu(browse, Icon("rectangle.3.group")).label("Group By").tooltip("Group By")});
    });
    // Apart from arrange, since the place's own tools stand between the two.
    const View send = If(isList, [this] { return SendToDeviceToolbarButton(library); });
    return HStack({.gap = 8},
                  {search().limit({.min_w = 260, .max_w = 320}), arrange, own(), send, import(), sync(),
                   tool("command", "Commands", showPalette()), inspectorButton(library), accountMenu(library)});
  }
  // What does not fit stands in one menu.
  View narrow() const {
    Browse& browse = library.browse;
    const View arrange = If(listsBooks(library), [&] {
      return Group({layoutPicker(browse, false), Divider(),
                    Menu(Label("Sort", "arrow.up.arrow.down"), SortItems(browse)),
                    groupMenu(browse, Label("Group By", "rectangle.3.group")), Divider(),
                    SendToDeviceToolbarButton(library, true)});
    });
    // Import and Sync carry the same shortcuts as in the wide form, so the keys do not depend on
    // the window's width.
    const View more =
        Menu(Icon("chevron.right.2"),  // beside the "…" of some places
             {arrange, Button(Label("Import", "plus"), [this] { library.imports.choose(); }).shortcut("Ctrl+O"),
              Button(Label("Sync", "icloud.and.arrow.up"), [this] { library.sync.syncNow(); })
                  .disabled(library.sync.isSyncing)
                  .shortcut("Ctrl+Shift+R"),
              Button(Label("Commands", "command"), showPalette())});
    return HStack({.gap = 8}, {search().limit({.min_w = 100, .max_w = 320}), own(), more.label("More").tooltip("More"),
                               inspectorButton(library), accountMenu(library)});
  }
  View body() const {
    return FirstThatFits(Axis::horizontal, {wide(), narrow()}).onChange(*library.navigation.selection, [this] {
      // The words are dropped at each change of place, whereas a query survives a move from one
      // list of books to another.
      words = "";
      if (!listsBooks(library)) library.browse.query = "";  // which nobody sees there, and would forget
    });
  }
};

// --- Content

struct Content {
  const Navigation& navigation;
  // The selection's name tells the place which of its rows is meant; for an author it is the name
  // that the author's page is made for.
  View body() const { return navigation.place().content(navigation.selection->name); }
};

View Detail::body() const {
  // The inspector button is added here, so that pages need not provide it themselves.
  const auto page = [this](const std::shared_ptr<Page>& shown) {
    return shown->view().title(shown->title()).toolbar(Group({shown->tools(), inspectorButton(library)}));
  };
  // Background, refresh shortcut and toasts are attached to the whole stack and not to the base,
  // so they stay when a page is opened on top.
  return Pages(View(Content{library.navigation})
                   .fill()
                   .focusWhen(found)
                   .title(library.navigation.title())
                   .toolbar(Tools{library, found.bind()}),
               library.navigation.path.bind(), page)
      .background(QvlColor::paper)
      .shortcut("Ctrl+R", [this] { library.navigation.refresh(); })
      .overlay(ToastsOverPages{library}, Bottom);
}

}  // namespace app
