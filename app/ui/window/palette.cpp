#include "app/ui/window/palette.h"

#include <memory>

#include "app/ui/design/texts.h"
#include "app/ui/devices/model.h"
#include "app/ui/timeline/explore.h"
#include "app/ui/timeline/model.h"
#include "core/base/text.h"

namespace app {

// --- Books

Palette::Palette(LibraryModel& library) : library_(library) {
  text.react([this] { search(); });
  shown.react([this] { text = std::string(); });
}

void Palette::search() {
  job_.cancel();
  opens_first_ = false;
  const std::string words(core::trim(text.peek()));
  is_searching_ = !words.empty();
  if (!is_searching_) return books.set({});
  job_.run(library_.clients.core->search(words, mostBooks), [this](core::Result<Browse::Books> found) {
    if (!found && found.error().is_cancelled) return;
    is_searching_ = false;
    books = found ? std::move(*found) : Browse::Books();
    if (std::exchange(opens_first_, false)) openFirstBook();
  });
}

void Palette::run(Action command) {
  shown = false;
  command();
}

void Palette::openFirstBook() {
  opens_first_ = is_searching_;
  if (is_searching_ || books.peek().empty()) return;
  run([this, book = books.peek().front().id] { library_.navigation.openBook(book); });
}

// --- Commands

static std::vector<PaletteCommand> commandsOf(LibraryModel& library) {
  Browse& browse = library.browse;
  Navigation& navigation = library.navigation;
  const auto go = [&navigation](const char* kind, std::string name = {}) -> Action {
    return [&navigation, kind, name = std::move(name)] { navigation.goTo({kind, name}); };
  };
  const bool isGrid = browse.layout == Browse::Layout::grid, inspects = navigation.showInspector;
  std::vector<PaletteCommand> all{
      {"sync", "Sync Now", "icloud.and.arrow.up", [&library] { library.sync.syncNow(); }},
      {"import", "Import Books…", "plus", [&library] { library.imports.choose(); }},
      {"layout", isGrid ? "Show Table" : "Show Covers", isGrid ? "list.bullet" : "square.grid.2x2",
       [&browse, isGrid] { browse.layout = isGrid ? Browse::Layout::table : Browse::Layout::grid; }},
      {"inspector", inspects ? "Hide Inspector" : "Show Inspector", "sidebar.trailing",
       [&navigation, inspects] { navigation.showInspector = !inspects; }},
      {"new-shelf", "New Smart Shelf…", "gearshape.2", [&library] { library.edits.showNewShelf = true; }},
      {"go-library", "Go to Library", "books.vertical", go(SidebarItem::library)},
      {"go-devices", "Go to Devices", "externaldrive", go(devicesKind)}};
  if (hasTimeline(library.clients))
    all.push_back(
        {"find-readers", "Find Readers…", "person.2", [&navigation] { navigation.searchIn({timelineKind}); }});
  if (library.clients.catalog_search)
    all.push_back(
        {"search-all-books", "Search All Books…", "magnifyingglass", [&library] { searchAllBooks(library); }});
  all.push_back({"go-suggestions", "Go to Suggestions", "sparkles", go(SidebarItem::suggestions)});
  all.reserve(all.size() + browse.shelves->size() + browse.series->size() + browse.authors->size() + 1);
  for (const model::SmartShelf& shelf : *browse.shelves)
    all.push_back(
        {"shelf-" + shelf.id.text(), "Shelf: " + shelf.name, "gearshape.2", go(SidebarItem::shelf, shelf.id.text())});
  for (const model::Facet& series : *browse.series)
    all.push_back(
        {"series-" + series.name, "Series: " + series.name, "list.number", go(SidebarItem::series, series.name)});
  for (const model::Facet& author : *browse.authors)
    all.push_back({"author-" + author.name, "Author: " + author.name, "person", go(SidebarItem::author, author.name)});
  all.push_back(
      {"sign-out", "Sign Out", "rectangle.portrait.and.arrow.right", [&library] { library.account.signOut(); }});
  return all;
}

// --- The sheet

namespace {

struct Commands {
  std::vector<PaletteCommand> all;
  std::vector<std::string> titles{};  // folded, at the first keystroke

  std::vector<const PaletteCommand*> matching(std::string_view text) {
    const std::string sought = folded(std::string(core::trim(text)));
    if (!sought.empty() && titles.empty())
      for (const PaletteCommand& command : all) titles.push_back(folded(command.title));
    std::vector<const PaletteCommand*> found;
    for (std::size_t i = 0; i < all.size(); ++i)
      if (sought.empty() || titles[i].contains(sought)) found.push_back(&all[i]);
    return found;
  }
};

View row(Palette& palette, const PaletteCommand& command) {
  const View label = HStack({.gap = 10}, {Icon(command.symbol).color(QvlColor::inkSecondary).frame(20).silent(),
                                          Text(command.title).lines(1)});
  return Button(label.padding(Vertical, 2).fillWidth(Leading), [&palette, run = command.run] { palette.run(run); })
      .buttonLook(ToolbarButton);
}

// Apart from CommandPalette, so that typing does not make the commands anew.
struct Matches {
  LibraryModel& library;
  std::shared_ptr<Commands> commands;

  View body() const {
    Palette& palette = library.get<Palette>();
    struct Listed {
      std::shared_ptr<Commands> kept;
      std::vector<const PaletteCommand*> commands;
      std::vector<PaletteCommand> books{};
      const PaletteCommand& at(std::size_t i) const {
        return i < commands.size() ? *commands[i] : books[i - commands.size()];
      }
    };
    const auto listed = std::make_shared<Listed>(commands, commands->matching(*palette.text));
    for (const model::BookSummary& book : *palette.books)
      listed->books.push_back({"book-" + book.id.text(), "Open “" + displayTitle(book) + "”", "book",
                               [&navigation = library.navigation, id = book.id] { navigation.openBook(id); }});

    // Return may come before the list has followed the last key.
    const Action submit = [&palette, commands = commands] {
      const auto found = commands->matching(palette.text.peek());
      found.empty() ? palette.openFirstBook() : palette.run(found.front()->run);
    };
    const Items rows{listed->commands.size() + listed->books.size(),
                     [listed](std::size_t i) { return listed->at(i).id; },
                     [listed, &palette](std::size_t i) { return row(palette, listed->at(i)); }};
    return VStack({.gap = 0}, {Field(palette.text.bind(), {.hint = "Type a command", .plain = true, .submit = submit})
                                   .font(Title3)
                                   .tag("palette-field")
                                   .padding(16),
                               Divider(),
                               // Another text begins at the top, with the row that Return takes.
                               Scroll(LazyList(0, rows).padding(8)).fill().id("rows of " + *palette.text)});
  }
};

}  // namespace

View CommandPalette::body() const { return Matches{library, std::make_shared<Commands>(commandsOf(library))}; }

}  // namespace app
