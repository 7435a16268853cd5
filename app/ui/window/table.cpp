/*
 * Shows the library's books as a table, flat or in sections, with sorting, selection, menus and
 * drags. Rows turns Browse's list into table sections and cells, and translates between the
 * table's row names and the book ids that the rest of the app selects by. When grouped, a row name
 * carries its section's key as well, so `picked` remembers in which section a book was selected.
 * Cells look their book up by row number when they are asked for, through a list of positions that
 * body() fills.
 */
#include <algorithm>
#include <iterator>

#include "app/ui/design/covers.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/drags.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"
#include "core/base/enumeration.h"
#include "core/base/words.h"
#include "core/model/library/texts.h"

namespace app {

static constexpr double dateWidth = 100;  // "2026-12-28" and the space around it
static constexpr const char* keptColumns = "library.table.columns";

// A book can stand in several sections, so there its row is named by both.
static constexpr char separator = '\x1F';
// body() builds the same names for its grouped rows; if the two differed, selected rows would not
// be found again.
static std::string rowOf(const LibrarySection& section, const std::string& book) {
  return section.key + separator + book;
}
// Takes what follows the last separator. A flat row has none, and npos + 1 is 0, so the whole name
// is taken as the id. A book picked in two sections comes out once.
static Ids booksOf(const Ids& rows) {
  Ids books;
  for (const std::string& row : rows) books.insert(row.substr(row.rfind(separator) + 1));
  return books;
}

static View titleCell(const model::BookSummary& book) {
  return HStack({.gap = 8}, {View(BookCover{.book = book.id,
                                            .title = displayTitle(book),
                                            .author = firstAuthor(book),
                                            .width = 18,
                                            .showsTitle = false})
                                 .silent(),
                             Text(displayTitle(book)), BookBadges(book)});
}

// Two texts: where the name is cut, the number behind it stays.
static View seriesCell(const model::BookSummary& book) {
  const auto& series = book.metadata.series;
  // Without an index there is no number to protect, so one text will do.
  if (!series || !series->index) return Text(seriesText(book));
  const std::string number = "#" + core::number_text(*series->index);
  return HStack({.gap = 4}, {Text(series->name), Text(number)}).combine().label(seriesText(book));
}

static View tagsCell(const model::BookSummary& book) {
  return Text(core::joined(book.metadata.tags)).color(QvlColor::inkSecondary);
}

static std::string publishedText(const model::BookSummary& book) {
  return model::without_time(book.metadata.published.value_or(""));
}

// The table's state and the bindings made from it. The selected books live in Browse, where others
// can change them, while `picked` is this table's own record of rows; selectedRows() reconciles
// the two each time it is asked.
struct Rows {
  LibraryModel& library;
  State<Ids> picked{};           // rows, as the reader selected them
  State<std::string> columns{};  // as Preferences keep them

  bool isGrouped() const { return library.browse.groupBy != model::GroupKey::none; }

  // Each selected book in the row where it was selected. One that was selected elsewhere: in its first row.
  Ids selectedRows() const {
    // Flat rows are named by the book id alone, so the selected books are already the rows.
    const Ids& selected = library.browse.selectedBooks;
    if (!isGrouped()) return selected;
    const Browse::Books& books = library.browse.books;
    const std::vector<LibrarySection>& sections = library.browse.sections;
    // Positions in `books` of selected books that have no row yet. The subtraction needs find() to
    // return a pointer into that same vector.
    std::set<std::size_t> missing;
    for (const std::string& id : selected)
      if (const model::BookSummary* book = library.browse.find(core::Id::parse(id)))
        missing.insert(std::size_t(book - books.data()));
    Ids rows;
    const Ids& mine = picked;
    // Sections in which something was picked, so that the others are skipped without a search. The
    // views point into the strings of `mine`.
    std::set<std::string_view> keys;
    for (const std::string_view row : mine) keys.insert(row.substr(0, row.rfind(separator)));
    // A copy, as `missing` shrinks on the way. A book picked in sections X and Y leaves `missing`
    // at X, but must still pass the test at Y to keep both rows.
    const std::set<std::size_t> all = missing;
    for (const LibrarySection& section : sections) {
      if (!keys.contains(section.key)) continue;
      const std::string start = rowOf(section, "");
      // Ids are ordered, so the rows that begin with this section's key stand together, from
      // lower_bound to the first other start.
      for (auto row = mine.lower_bound(start); row != mine.end() && row->starts_with(start); ++row) {
        const model::BookSummary* book = library.browse.find(core::Id::parse(row->substr(start.size())));
        // A book that is gone gets a position past the end, which `all` never contains.
        const std::size_t place = book ? std::size_t(book - books.data()) : books.size();
        // Drops rows whose book was deselected elsewhere or has left this section. The binary
        // search needs section.books in ascending order.
        if (!all.contains(place) || !std::ranges::binary_search(section.books, place)) continue;
        rows.insert(*row);
        missing.erase(place);
      }
    }
    // What is left was selected outside this table's sections. Erasing on the first hit gives such
    // a book one row, in the first section that has it.
    for (const LibrarySection& section : sections) {
      if (missing.empty()) break;
      for (const std::size_t place : section.books)
        if (missing.erase(place)) rows.insert(rowOf(section, books[place].id.text()));
    }
    return rows;
  }
  Binding<Ids> selection() const {
    return {[this] { return selectedRows(); },
            [this](const Ids& rows) {
              // The rows keep the section for this table; Browse gets just the books.
              picked = rows;
              library.browse.selectedBooks = booksOf(rows);
            }};
  }

  Binding<SortOrder> sort() const {
    return {[this] {
              const model::BookSort& now = library.browse.sort;
              // The table knows columns by id and Browse knows sort keys; `sorts` links the two in
              // both directions.
              return SortOrder{std::string(core::row_of(sorts, now.key).id), now.ascending};
            },
            [this](const SortOrder& order) {
              // A column id without an entry in `sorts` leaves the order unchanged.
              for (const SortOption& option : sorts)
                if (option.id == order.column) library.browse.sort = model::BookSort{option.key, order.ascending};
            }};
  }

  // Opening one of several selected books shows the inspector for them all. With A and B selected,
  // opening A does that, while opening C goes to the page of C.
  void open(const std::string& row) const {
    const Ids& selected = library.browse.selectedBooks.peek();
    // Copied into a string, since the set that booksOf returns is gone after this statement.
    const std::string book = *booksOf({row}).begin();
    if (selected.size() > 1 && selected.contains(book))
      library.navigation.showInspector = true;
    else
      library.navigation.openBook(core::Id::parse(book));
  }

  View body() const {
    // Shared with the lambdas below, which are made while it is still empty and see what the loop
    // over the sections adds later.
    const auto places = std::make_shared<std::vector<std::size_t>>();  // in Browse::books, by row; empty: the same
    const auto book = [&library = library, places](std::size_t row) -> const model::BookSummary* {
      const Browse::Books& books = library.browse.books.peek();
      // A row past the end of either list gives no book, and its cell stays empty.
      const std::size_t at = places->empty() ? row : row < places->size() ? (*places)[row] : books.size();
      return at < books.size() ? &books[at] : nullptr;
    };
    // Wraps a function of a book into one of a row number, the form in which the table asks for
    // cells.
    const auto cell = [book](auto make) {
      return [book, make](std::size_t row) -> View {
        const model::BookSummary* found = book(row);
        return found ? View(make(*found)) : View();
      };
    };
    const auto text = [cell](std::string (*of)(const model::BookSummary&)) {
      return cell([of](const model::BookSummary& about) { return Text(of(about)); });
    };

    std::vector<TableSection> sections;
    if (!isGrouped())
      sections.push_back({{}, {library.browse.books->size(), [book](std::size_t i) {
                                 const model::BookSummary* found = book(i);
                                 return found ? found->id.text() : std::to_string(i);
                               }}});
    else
      for (const LibrarySection& section : *library.browse.sections) {
        const std::string count = section.countLabel();
        // Two texts: a title in Hebrew is written leftwards, and the count stays behind it.
        const View header =
            HStack({.align = Baseline}, {Text(section.title), Text(count).color(QvlColor::inkSecondary)})
                .combine()
                .label(section.title + ", " + count);
        // `start` is taken before this section's books are added. After a section of 3 books the
        // next one starts at 3, and its row 1 is found in places[4].
        sections.push_back(
            {header, {section.books.size(), [book, key = section.key, start = places->size()](std::size_t i) {
                        const model::BookSummary* found = book(start + i);
                        // Without a book the row's number stands in, so that the row still has a
                        // name.
                        return key + separator + (found ? found->id.text() : std::to_string(i));
                      }}});
        // Must follow the push above, or `start` would point behind this section's own books.
        std::ranges::copy(section.books, std::back_inserter(*places));
      }

    std::vector<Column> all = {
        {.id = "title", .title = "Title", .cell = cell(titleCell), .least = 160, .ideal = 300, .sortable = true},
        {.id = "author", .title = "Author", .cell = text(authorLine), .least = 120, .sortable = true},
        {.id = "series", .title = "Series", .cell = cell(seriesCell), .least = 70, .sortable = true},
        {.id = "published",
         .title = "Published",
         .cell = text(publishedText),
         .least = dateWidth,
         .ideal = dateWidth,
         .sortable = true},
        {.id = "added",
         .title = "Added",
         .cell = text(addedText),
         .least = dateWidth,
         .ideal = dateWidth,
         .sortable = true,
         .hidden = true},
        {.id = "tags", .title = "Tags", .cell = cell(tagsCell), .least = 60},
        {.id = "onDevice",
         .title = "On Device",
         .cell =
             cell([&library = library](const model::BookSummary& about) { return OnDeviceBadge(library, about.id); }),
         .least = 60,
         .ideal = 110,
         .hidden = true}};
    const double letters = letterGrowth();
    // Widths are meant for letters of normal size; at a growth of 1.5 a date column goes from 100
    // to 150.
    for (Column& column : all) column.least *= letters, column.ideal *= letters;
    const Binding<std::string> kept{[this] { return *columns; },
                                    [this](const std::string& now) {
                                      // The state serves this table while it stands, and
                                      // Preferences hand the layout to the next one.
                                      columns = now;
                                      library.surroundings.preferences.set(keptColumns, now);
                                    }};
    return Table(all, sections,
                 {.selected = selection(),
                  .sort = sort(),
                  .columns = kept,
                  .list = {.open = [this](const std::string& row) { open(row); },
                           .menu = [this](const Ids& rows) { return BookMenu(library, booksOf(rows)); }},
                  .drag =
                      [this, book](std::size_t row) {
                        const model::BookSummary* found = book(row);
                        // A row without a book still answers with the type of a book drag, but
                        // carries no book.
                        return found ? dragOf(library, *found) : Drag{.type = bookDrag};
                      }})
        .label("Books")
        .onKey(deleteKey(library));
  }
};

// Starts with no rows picked and with the column layout last kept.
View BookTable::body() const { return Rows{library, {}, library.surroundings.preferences.get(keptColumns)}; }

}  // namespace app
