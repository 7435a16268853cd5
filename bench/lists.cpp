// Long lists beside short ones, and a keystroke that filters a library beside the filter alone. Nothing is painted.
#include "bench/bench.h"
#include "view/probe.h"

using namespace view;

namespace {

// --- A list of selectable rows

struct Shelves {
  size_t n;
  // Borrowed: the Prop has to outlive the page that shows it.
  Prop<Ids>* selected;
  View body() const {
    // Passes a count and two functions, one for the id of a row and one for its view, so that
    // 20,000 rows need not be built beforehand.
    return List(selected->bind(), {Rows({n, [](size_t i) { return std::to_string(i); },
                                         [](size_t i) { return Label("Row " + std::to_string(i), "book.closed"); }})});
  }
};

// Makes a new page in each run, so building it and its first layout are what is timed.
double show(size_t n) {
  return bench::best([&] {
    Prop<Ids> selected;
    Probe page(Shelves{n, &selected});
    bench::keep(page);
  });
}

// The page is made once, outside the measured part. Clicks go to y = 48, 76 and so on to 552, then
// to 20, so each lands in another place than the last and the selection has to change.
double click(size_t n) {
  Prop<Ids> selected;
  Probe page(Shelves{n, &selected});
  int i = 0;
  return bench::best([&] { page.click({200, 20.0 + 28 * (++i % 20)}); });
}

// --- A library

struct Book {
  std::string id, title, author;
};

// Digits of i choose the words, which makes the same list every time: book 1237 is "Letters House
// Night 1237" by "Baldwin Austen". The number added to the id keeps it at twelve digits.
std::vector<Book> library() {
  const char* const words[] = {"The", "Sea", "Night", "House", "Garden", "of", "Winter", "Letters", "Glass", "River"};
  const char* const names[] = {"Ada", "Woolf", "Austen", "Mann", "Eliot", "Baldwin", "Lessing", "Roth"};
  std::vector<Book> out;
  for (size_t i = 0; i < 5000; ++i)
    out.push_back(
        {"0190a5c2-7b1e-7c3d-8f00-" + std::to_string(100'000'000'000 + i),
         std::string(words[i % 10]) + ' ' + words[i / 10 % 10] + ' ' + words[i / 100 % 10] + ' ' + std::to_string(i),
         std::string(names[i % 8]) + ' ' + names[i / 8 % 8]});
  return out;
}

// Ignores case, byte by byte. An empty query matches any text that is not empty, because
// std::search then returns its beginning.
bool holds(const std::string& text, const std::string& query) {
  return std::search(text.begin(), text.end(), query.begin(), query.end(),
                     [](char a, char b) { return std::tolower(a) == std::tolower(b); }) != text.end();
}

// The result points into `books`, which must neither go away nor grow while the result is in use.
std::vector<const Book*> filter(const std::vector<Book>& books, const std::string& query) {
  std::vector<const Book*> out;
  for (const Book& book : books)
    if (holds(book.title, query) || holds(book.author, query)) out.push_back(&book);
  return out;
}

struct Cell {
  const Book* book;
  State<bool> hovering{false};
  View body() const {
    return VStack({.gap = 8, .align = Leading},
                  {
                      Filled(rounded(4), ColorRole::well).aspect(0.66).scale(hovering ? 1.03 : 1).shadow({}),
                      Text(book->title).serif(Heading).lines(2),
                      Text(book->author).font(Caption).color(ColorRole::inkSecondary).lines(1),
                  })
        .onHover(hovering.bind())
        .combine();
  }
  // Compares the pointer to the book, not its text, so cells made for the same book in two filter
  // results can be equal.
  bool operator==(const Cell&) const = default;
};

struct Shelf {
  Prop<std::vector<const Book*>>* books;
  View body() const {
    return Scroll(LazyGrid({}, {books->get().size(), [this](size_t i) { return books->peek()[i]->id; },
                                [this](size_t i) { return Cell{books->peek()[i]}; }})
                      .padding(40));
  }
};

void filters() {
  const std::vector<Book> books = library();
  // Two searches typed letter by letter, then cleared. The empty query at the end brings all books
  // back, so each run starts from the same page.
  const char* const queries[] = {"s", "se", "sea", "sea n", "w", "wo", "woolf", ""};
  const double alone = bench::best([&] {
    for (const char* query : queries) bench::keep(filter(books, query));
  });
  Prop<std::vector<const Book*>> shown{filter(books, "")};
  Probe page(Shelf{&shown}, {1280, 820});
  // Includes the filter itself, so a ratio of 1 would mean that showing the result costs nothing.
  const double all = bench::best([&] {
    for (const char* query : queries) {
      shown = filter(books, query);
      page.settle();
    }
  });
  // Divides by the number of queries; change both divisors along with the list.
  bench::report("filter 5,000 books by a keystroke", all / 8, alone / 8, 5);
}

}  // namespace

int main() {
  bench::report("show 20,000 rows (200 rows)", show(20'000), show(200), 1.5);
  bench::report("click one of them", click(20'000), click(200), 1.5);
  filters();
}
