// Whatever a reader does, in any order.
#include <gtest/gtest.h>

#include "tests/support/seed.h"
#include "tests/view/random_actions.h"
#include "view/desktop.h"

using namespace view;

namespace {

struct Book {
  std::string title;
  Prop<int> stars{0};
  Prop<std::string> note;
};

// The state that outlives the views. The views below hold it by plain pointer, so it has to be
// declared before the window and go after it. Books are shared pointers: one removed from books
// lives on while path, open or a row still holds it.
struct Shelf {
  Prop<std::vector<std::shared_ptr<Book>>> books;
  Prop<std::shared_ptr<Book>> open;
  Prop<std::vector<std::shared_ptr<Book>>> path;
  Prop<std::string> search, chosen, tab{"all"};
  Prop<bool> inspector{true}, dense{false}, asking{false}, tips{false};
  Prop<double> size{3};
  // Only ever counts up, so a title is not given twice, even after removals. The list and the grid
  // hand out titles beside their rows, and two books of one title could not be told apart there.
  int added = 0;

  // A place past the end is brought back to the end: add(3) on a shelf of two books appends, and
  // on an empty shelf gives the first book.
  void add(size_t at) {
    auto book = std::make_shared<Book>();
    book->title = "Book " + std::to_string(added++);
    books.edit([&](auto& all) { all.insert(all.begin() + long(std::min(at, all.size())), book); });
  }
  // Compares pointers, not titles. A book that is no longer on the shelf is passed over, so a late
  // press on "Remove" changes nothing.
  void remove(const std::shared_ptr<Book>& book) {
    books.edit([&](auto& all) { std::erase(all, book); });
  }
};

// One book in the list or the grid. It keeps its own share of the book, so its actions still have
// a book to work on after the shelf has dropped it.
struct BookRow {
  Shelf* shelf;
  std::shared_ptr<Book> book;
  State<bool> hovered{false};
  // Belongs to the row, while stars belong to the book and show on its page too.
  State<int> presses{0};

  View body() const {
    return HStack(
               {
                   Text(book->title + " " + std::to_string(presses)).selectable(),
                   Spacer(),
                   If(hovered, [this] { return Button("Remove", [this] { shelf->remove(book); }); }),
                   Button("Read", [this] { shelf->path.edit([this](auto& path) { path.push_back(book); }); }),
                   Button(Icon("star"),
                          [this] {
                            // One press changes the book and the row together, so new text and a
                            // new rotation meet in one update. The rotation is the remainder by
                            // three: stars 1, 2, 3 turn the row by 1, 2 and back to 0, each
                            // animated because the star count is the animated value.
                            book->stars = book->stars + 1;
                            presses = presses + 1;
                          })
                       .label("Star"),
                   Menu("More", {Button("Open", [this] { shelf->open = book; }).shortcut("Ctrl+O"), Divider(),
                                 Menu("Move", {Button("To the top", [this] { shelf->remove(book), shelf->add(0); })})}),
               })
        .padding(4)
        .background(hovered ? ColorRole::well : ColorRole::paper, rounded(6))
        .rotation(book->stars % 3)
        .animate(easeOut(0.2), book->stars.get())
        .onHover(hovered.bind())
        .tooltip(book->title)
        .drag(book->title)
        .onDrop({"text"}, [this](const Drop& d) { return book->note = d.text, true; })
        .contextMenu(Button("Remove", [this] { shelf->remove(book); }))
        .onDoubleTap([this] { shelf->open = book; });
  }
};

// Stands both as a pushed page and as a sheet, so closing goes through dismiss instead of changing
// path or open itself. The stepper and the slider share one value, and moving either moves the
// other. A note that is not empty turns the input guard on.
struct BookPage {
  Shelf* shelf;
  std::shared_ptr<Book> book;
  View body() const {
    return Scroll(VStack({.align = Leading},
                         {
                             Text({{.text = "Stars: " + std::to_string(book->stars)},
                                   {.text = " site", .link = "https://example.org"},
                                   {.text = " the end", .masked = true}}),
                             Field(book->note.bind(), {.hint = "Note", .to = 5}),
                             Stepper("Size", shelf->size.bind(), 0, 9),
                             Slider("Width", shelf->size.bind(), 0, 9),
                             Button("Close", dismiss.get()).shortcut("Escape"),
                         }))
        .guardInput(!book->note->empty());
  }
};

struct Library {
  Shelf* shelf;
  View body() const {
    // Rows are looked up by index when they are asked for. An index left over from a longer shelf
    // makes at() throw std::out_of_range, which the test can catch, where [] would read past the
    // end.
    const auto list = LazyList(4, {shelf->books->size(), [this](size_t i) { return shelf->books->at(i)->title; },
                                   [this](size_t i) { return BookRow{shelf, shelf->books->at(i)}; }});
    const View detail = VStack({
        HStack(
            {Field(shelf->search.bind(), {.hint = "Search", .search = true}).defaultFocus(),
             Button("Add", [this] { shelf->add(3); }).shortcut("Ctrl+N"), Toggle("Dense", shelf->dense.bind()),
             Button("Ask", [this] { shelf->asking = true; }),
             Button("Tips", [this] { shelf->tips = true; }).popover(shelf->tips.bind(), [] { return Text("A tip"); })}),
        FirstThatFits(Axis::horizontal, {Text("All that is on your shelves"), Text("Shelves")}),
        Scroll(*shelf->dense
                   ? LazyGrid({}, {shelf->books->size(), [this](size_t i) { return shelf->books->at(i)->title; },
                                   [this](size_t i) { return BookRow{shelf, shelf->books->at(i)}; }})
                   : list),
    });
    // Both ways to a book are here: path pushes pages, open raises a sheet, and the two can show
    // the same book at once. The inspector's tab "one" repeats the search text, so typing in the
    // field also updates a view in another column.
    return Split(List(shelf->chosen.bind(),
                      {Row("a", "All books", 3), Row("b", "Reading"), Section("More", {Row("c", "Finished")})}),
                 Pages(detail, shelf->path.bind(),
                       [this](const std::shared_ptr<Book>& book) { return BookPage{shelf, book}; }),
                 Tabs(shelf->tab.bind(), {{"all", "All", "book", [] { return Text("all"); }},
                                          {"one", "One", "star", [this] { return Text(shelf->search); }}}),
                 {.inspector_shown = shelf->inspector.bind()})
        .title("Library")
        .toolbar(Button("Inspector", [this] { shelf->inspector = !shelf->inspector; }).shortcut("Ctrl+I"))
        .sheet(shelf->open.bind(), [this](const std::shared_ptr<Book>& book) { return BookPage{shelf, book}; })
        .alert(shelf->asking.bind(), [this] {
          // Empties the shelf while pages and the sheet may still show a book; path and open are
          // left as they are and keep those books alive.
          return Alert{.title = "Remove all?",
                       .buttons = {{"Remove", [this] { shelf->books.set({}); }, ButtonRole::destructive}}};
        });
  }
};

}  // namespace

// Eight rounds of 500 random actions, each round on a fresh shelf and window. Nothing is asked
// about the outcome, only that no action throws.
TEST(Actions, NothingThatAReaderDoesBreaksAWindow) {
  // The theme is read and set outside of any window, so it is put back at the end for the tests
  // that follow.
  const Theme before = theme();
  for (unsigned round = 0; round < 8; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Every round has its own sequence, and the same seed brings it back: with seed 7, round 2
    // starts from 9.
    std::mt19937 random(support::seed() + round);
    Shelf shelf;
    // Here i equals the size of the shelf, so each book goes to the end: "Book 0" to "Book 199" in
    // order.
    for (size_t i = 0; i < 200; ++i) shelf.add(i);
    // Declared before the window, which is given its address and must be gone first.
    FakeDesktop outside;
    Probe window(Library{&shelf});
    window.with(desktop, &outside);
    for (int i = 0; i < 500; ++i) {
      SCOPED_TRACE("action " + std::to_string(i));
      // Stops at the first throw, since later actions would run on a window left half changed. The
      // traces name the round and the action, and the dump shows the window at that moment.
      ASSERT_NO_THROW(actAtRandom(window, random)) << window.dump();
    }
  }
  setTheme(before);
}
