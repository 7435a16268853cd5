#pragma once
// One book, or the title of a group, in lists of books.

#include <functional>
#include <string>

#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"
#include "core/model/library/book.h"

namespace app {

class LibraryModel;

// The way to a book's first authors, in a menu.
View GoToAuthors(LibraryModel&, const model::BookSummary&);
View GoToAuthors(LibraryModel&, const std::vector<std::string>& authors, std::size_t most = 3);

View ReadingStatusMenu(LibraryModel&, const View& label, const core::Id& book);
View ShareBookButton(const model::BookSummary&);

// Of a row in the sidebar that is more than a Label: what stands in the column of icons, and perhaps a number.
View SidebarLabel(const View& icon, const View& title, std::size_t count = 0);
// Below the rows of a section of the sidebar.
View NewRowButton(const std::string& title, Action);
// One that may be long. It stays as it was left, open or closed.
struct SidebarSection {
  Preferences& kept;
  std::string key, title;
  View rows;
  State<bool> open{kept.get(key) != "closed"};
  View body() const;
};

// Delete takes the selected books out of the library.
std::function<bool(const KeyPress&)> deleteKey(LibraryModel&);

// What holds of: protected, not yet synced, still processed.
View BookBadges(const model::BookSummary&);

// As wide as the space. Clicks and menus are its container's.
struct BookGridCell {
  model::BookSummary book;
  bool selected = false;
  std::optional<core::Id> work{};  // whose cover it has when the library holds no copy
  State<bool> hovering{false};
  View body() const;
  bool operator==(const BookGridCell&) const = default;
};

// One line of a list. Clicks and menus are its container's.
View BookRow(const model::BookSummary&);

// A book in a row that scrolls sideways: its cover, title and some lines, and a click opens it.
struct RailBook {
  model::BookSummary book;
  double width = 120;
  View lines{};  // below the title
  std::string spoken{};
  Action open{};
  State<bool> hovering{false};
  View body() const;
};
View Rail(double gap, double side, Views books);  // `side`: what the page leaves free beside its content

struct GroupHeader {
  std::string title, count;
  bool collapsed = false;
  Action toggle{}, openSeries{};  // without the first it stays open, without the second there is no link
  View body() const;
};

}  // namespace app
