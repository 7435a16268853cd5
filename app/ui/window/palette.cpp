/*
 * Drives the command palette: a list of commands, the books found for the typed text, and signing
 * out. Each change of the text starts a search and puts the choice back on the first row. Commands
 * are matched at once from folded titles, while books come later, so a Return aimed past the
 * commands waits for the answer. The rows are numbered through both lists, commands first, and
 * that number is the state shared by the keys, the rows and the spoken label.
 */
#include "app/ui/window/palette.h"

#include <memory>

#include "app/ui/design/texts.h"
#include "app/ui/devices/model.h"
#include "app/ui/timeline/explore.h"
#include "app/ui/timeline/model.h"
#include "app/ui/window/new_shelf.h"
#include "core/base/folded.h"
#include "core/base/text.h"

namespace app {

// --- Books

Palette::Palette(LibraryModel& library) : library_(library) {
  text.react([this] { search(); });
  // Emptying the text sets off the reaction above, so search() also drops the books and any
  // waiting action.
  shown.react([this] { text = std::string(); });
}

void Palette::search() {
  job_.cancel();
  // A Return that was waiting belonged to the earlier text and must not act on the new one's
  // books.
  waiting_ = {};
  chosen = 0;
  const std::string words(core::trim(text.peek()));
  if (words.empty()) return answered.set({}), books.set({});
  // A cancelled search changes nothing, as a later call of search() has already set the state
  // anew. The words are captured to record which text the books answer.
  job_.run(library_.clients.core->search(words, mostBooks), [this, words](core::Result<Browse::Books> found) {
    if (!found && found.error().is_cancelled()) return;
    // Set after a failure too, or isSearching() would stay true and a later Return would wait for
    // nothing.
    answered = words;
    // After a failure there are no books, and the waiting action is dropped. It is moved out of
    // waiting_ before it is called, because it may close the palette and so come back into
    // search().
    books = found ? std::move(*found) : Browse::Books();
    // Without its books, Return would sign out.
    if (const Action take = std::exchange(waiting_, {}); take && found) take();
  });
}

// Both sides are trimmed: once "dune" is answered, "dune " counts as answered too, since it has
// the same books.
bool Palette::isSearching() const { return answered.peek() != core::trim(text.peek()); }

// The command is taken by value, so it outlives the row it came from when the sheet closes.
void Palette::run(Action command) {
  shown = false;
  command();
}

// Only one action can wait, so a second Return replaces the first.
void Palette::whenAnswered(Action take) {
  if (!isSearching()) return take();
  waiting_ = std::move(take);
}

// --- Commands

static std::vector<PaletteCommand> commandsOf(LibraryModel& library) {
  Browse& browse = library.browse;
  Navigation& navigation = library.navigation;
  // The kind is kept as a bare pointer and must outlive the command. The name is copied.
  const auto go = [&navigation](const char* kind, std::string name = {}) -> Action {
    return [&navigation, kind, name = std::move(name)] { navigation.goTo({kind, name}); };
  };
  // Read once, so that a title and its action agree: what says "Hide Inspector" hides it.
  const bool isGrid = browse.layout == Browse::Layout::grid, inspects = navigation.showInspector;
  std::vector<PaletteCommand> all{
      {"sync", "Sync Now", "icloud.and.arrow.up", [&library] { library.sync.syncNow(); }},
      {"import", "Import Books…", "plus", [&library] { library.imports.choose(); }},
      {"layout", isGrid ? "Show Table" : "Show Covers", isGrid ? "list.bullet" : "square.grid.2x2",
       [&browse, isGrid] { browse.layout = isGrid ? Browse::Layout::table : Browse::Layout::grid; }},
      {"inspector", inspects ? "Hide Inspector" : "Show Inspector", "sidebar.trailing",
       [&navigation, inspects] { navigation.showInspector = !inspects; }},
      {"new-shelf", "New Smart Shelf…", "gearshape.2", [&library] { library.get<NewShelf>().open(); }},
      {"go-library", "Go to Library", "books.vertical", go(SidebarItem::library)},
      {"go-devices", "Go to Devices", "externaldrive", go(devicesKind)}};
  if (hasTimeline(library.clients))
    all.push_back(
        {"find-readers", "Find Readers…", "person.2", [&navigation] { navigation.searchIn({timelineKind}); }});
  if (library.clients.catalog_search)
    all.push_back(
        {"search-all-books", "Search All Books…", "magnifyingglass", [&library] { searchAllBooks(library); }});
  all.push_back({"go-suggestions", "Go to Suggestions", "sparkles", go(SidebarItem::suggestions)});
  all.reserve(all.size() + browse.shelves->size() + browse.series->size() + browse.authors->size());
  // The prefixes keep ids apart when a shelf, a series and an author share a name.
  for (const model::SmartShelf& shelf : *browse.shelves)
    all.push_back(
        {"shelf-" + shelf.id.text(), "Shelf: " + shelf.name, "gearshape.2", go(SidebarItem::shelf, shelf.id.text())});
  for (const model::Facet& series : *browse.series)
    all.push_back(
        {"series-" + series.name, "Series: " + series.name, "list.number", go(SidebarItem::series, series.name)});
  for (const model::Facet& author : *browse.authors)
    all.push_back({"author-" + author.name, "Author: " + author.name, "person", go(SidebarItem::author, author.name)});
  return all;
}

// Who types "sign" and Return means a book, if there is one.
static std::vector<PaletteCommand> booksAndSignOut(LibraryModel& library, const std::string& text,
                                                   const std::vector<model::BookSummary>& books) {
  std::vector<PaletteCommand> all;
  for (const model::BookSummary& book : books)
    all.push_back({"book-" + book.id.text(), "Open “" + displayTitle(book) + "”", "book",
                   [&navigation = library.navigation, id = book.id] { navigation.openBook(id); }});
  const char* const title = "Sign Out";
  // An empty text is contained in every title, so "Sign Out" is also listed before anything is
  // typed.
  if (core::folded(title).contains(core::folded(core::trim(text))))
    all.push_back({"sign-out", title, "rectangle.portrait.and.arrow.right", [&library] { library.account.signOut(); }});
  return all;
}

// --- The sheet

namespace {

// matching() returns pointers into all, which therefore must not change once it is in use.
struct Commands {
  std::vector<PaletteCommand> all;
  std::vector<std::string> titles{};  // folded, at the first keystroke

  std::vector<const PaletteCommand*> matching(std::string_view text) {
    const std::string sought = core::folded(core::trim(text));
    // The titles are folded once and match all by index. With nothing sought they may still be
    // empty, but the loop below then never reads them.
    if (!sought.empty() && titles.empty())
      for (const PaletteCommand& command : all) titles.push_back(core::folded(command.title));
    std::vector<const PaletteCommand*> found;
    for (std::size_t i = 0; i < all.size(); ++i)
      if (sought.empty() || titles[i].contains(sought)) found.push_back(&all[i]);
    return found;
  }
};

struct CommandRow {
  Palette& palette;
  PaletteCommand command;
  std::size_t number;

  View body() const {
    // The number counts through commands and books together, as palette.chosen does.
    const bool isChosen = palette.chosen == number;
    const View label = HStack({.gap = 10}, {Icon(command.symbol).color(QvlColor::inkSecondary).frame(20).silent(),
                                            Text(command.title).lines(1)});
    return Button(label.padding(Vertical, 2).fillWidth(Leading),
                  [&palette = palette, run = command.run] { palette.run(run); })
        .buttonLook(ToolbarButton)
        .background(isChosen ? QvlColor::accent.opacity(0.16) : Clear, rounded(6))
        .selected(isChosen);
  }
};

// The keys stay in the field, so a screen reader is told what Return would take.
struct ChosenCommand {
  const Palette& palette;
  std::function<std::string(std::size_t)> title;
  std::size_t count;

  View body() const {
    const std::size_t chosen = palette.chosen;
    return Text("").frame(0, 0).label(chosen < count ? title(chosen) : "").live();
  }
};

// Apart from CommandPalette, so that typing does not make the commands anew.
struct Matches {
  LibraryModel& library;
  std::shared_ptr<Commands> commands;
  State<std::string> seen{};  // a row to be brought into sight

  View body() const {
    Palette& palette = library.get<Palette>();
    struct Listed {
      // Keeps alive the commands that the pointers below point into.
      std::shared_ptr<Commands> kept;
      std::vector<const PaletteCommand*> commands;
      std::vector<PaletteCommand> others;
      const PaletteCommand& at(std::size_t i) const {
        // With 5 matching commands, row 6 is others[1].
        return i < commands.size() ? *commands[i] : others[i - commands.size()];
      }
    };
    const auto listed = std::make_shared<Listed>(commands, commands->matching(*palette.text),
                                                 booksAndSignOut(library, palette.text, palette.books));

    // Return may come before the list has followed the last key.
    const Action submit = [&library = library, &palette, commands = commands] {
      // Matched again from the present text, since the listed rows may belong to an earlier one.
      const auto found = commands->matching(palette.text.peek());
      const std::size_t chosen = palette.chosen.peek();
      if (chosen < found.size()) return palette.run(found[chosen]->run);
      // The choice is turned into a place among the others: with 3 commands found, row 4 becomes
      // number 1. The others are made anew when the answer is there, and a number past their end
      // does nothing.
      palette.whenAnswered([&library, &palette, number = chosen - found.size()] {
        const auto others = booksAndSignOut(library, palette.text.peek(), palette.books.peek());
        if (number < others.size()) palette.run(others[number].run);
      });
    };
    const Items rows{listed->commands.size() + listed->others.size(),
                     [listed](std::size_t i) { return listed->at(i).id; },
                     [listed, &palette](std::size_t i) { return CommandRow{palette, listed->at(i), i}; }};
    const auto move = [&palette, rows, seen = seen.bind()](const KeyPress& key) {
      // Returning false leaves the key to the field. At either end of the list the arrows are
      // still taken, but the choice stays where it is.
      if (key.modifiers || (key.key != "Down" && key.key != "Up")) return false;
      const std::size_t now = palette.chosen.peek();
      if (key.key == "Down" ? now + 1 < rows.n : now > 0) {
        palette.chosen = key.key == "Down" ? now + 1 : now - 1;
        seen.set(rows.id(palette.chosen.peek()));
      }
      return true;
    };
    const View list = Scroll(Axis::vertical, LazyList(0, rows).padding(8), {.to = seen.bind(), .toward = AllSides});
    // Said of the last text it stands until the next one has its answer, so that it isn't read out at each key.
    const bool hasNone = !palette.answered->empty() && commands->matching(*palette.answered).empty();
    const View none = Text(hasNone ? "No command or book matches." : "").color(QvlColor::inkSecondary).live();
    return VStack({.gap = 0},
                  {Text("").frame(0, 0).label("Commands").heading(),  // what a screen reader calls the sheet
                   Field(palette.text.bind(), {.hint = "Type a command", .plain = true, .submit = submit})
                       .font(Title3)
                       .onKey(move)
                       .tag("palette-field")
                       .padding(16),
                   Divider(),
                   // Another text begins at the top.
                   rows.n ? list.fill().id("rows of " + *palette.text) : none.padding(16).fill(TopLeading),
                   ChosenCommand{palette, [listed](std::size_t i) { return listed->at(i).title; }, rows.n}})
        .task(rows.n, [&palette, n = rows.n] {  // fewer books may have come than the last text had
          // With 3 rows left, a choice of 5 becomes 2, the last row.
          if (n > 0 && palette.chosen.peek() >= n) palette.chosen = n - 1;
        });
  }
};

}  // namespace

View CommandPalette::body() const { return Matches{library, std::make_shared<Commands>(commandsOf(library))}; }

}  // namespace app
