/*
 * Draws the list of books on the selected reader as a table, with a context menu for its rows and
 * a separate menu that switches columns. Both start from columnsOf(), so a column added there
 * reaches the table and the toggles alike. Cells find their book by row number in devices.details,
 * while selection and menus work with device keys, which still mean the same book after the list
 * is read again. The menu actions go back to DevicesModel, and most of them carry the reader's id
 * along.
 */
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/devices/model.h"
#include "app/ui/devices/views.h"
#include "core/base/words.h"
#include "core/model/devices/listing.h"
#include "view/column_toggles.h"

namespace app {
namespace {

using Book = DevicesModel::Book;

View none() { return Text("—").color(QvlColor::inkSecondary); }

// A protection note wins over a read-only reason when a book has both, and it alone adds a
// tooltip. A book with neither gets an empty view in place of the lock.
View titleCell(const Book& book) {
  const View lock = Icon("lock.fill", IconSize::small).color(QvlColor::inkSecondary);
  return HStack({.gap = 4},
                {Text(book.title), book.protection_note    ? lock.label("Store book").tooltip(*book.protection_note)
                                   : book.read_only_reason ? lock.label("Read-only")
                                                           : View()});
}

// The possible match is tested first, so a book that has one reads "Maybe" even if library_book_id
// is set too.
View libraryCell(const Book& book) {
  if (book.possible_book) return Text("Maybe").color(QvlColor::inkSecondary).label("Maybe in library");
  return book.library_book_id ? Icon("checkmark.circle.fill").color(QvlColor::green).label("In library")
                              : none().label("Not in library");
}

std::vector<Column> columnsOf(DevicesModel& devices) {
  // Takes a plain function pointer, so the makers below must capture nothing. The cell looks its
  // book up by row each time it is made instead of holding a copy.
  const auto cell = [&devices](View (*make)(const Book&)) {
    return [&devices, make](std::size_t row) {
      // A row may be asked for after the list has shrunk: row 5 of 3 books gives an empty view
      // instead of reading past the end.
      return row < devices.details->size() ? make((*devices.details)[row]) : View();
    };
  };
  const auto author = [](const Book& book) { return Text(core::joined(book.authors)); };
  const auto series = [](const Book& book) { return Text(book.series.value_or("")); };
  const auto progress = [](const Book& book) { return book.progress ? Text(book.progress->short_label) : none(); };
  const auto format = [](const Book& book) { return Text(model::format_label(book.format)); };
  const auto size = [](const Book& book) { return Text(core::human_bytes(book.size)); };
  std::vector<Column> all{
      {.id = "title", .title = "Title", .cell = cell(titleCell), .least = 140, .ideal = 300, .always = true},
      {.id = "author", .title = "Author", .cell = cell(author), .least = 80},
      {.id = "series", .title = "Series", .cell = cell(series), .least = 60, .ideal = 130},
      {.id = "progress", .title = "Progress", .cell = cell(progress), .least = 90, .ideal = 120},
      {.id = "inLibrary", .title = "In Library", .cell = cell(libraryCell), .least = 80, .ideal = 80},
      {.id = "format", .title = "Format", .cell = cell(format), .least = 70, .most = 70, .hidden = true},
      {.id = "size", .title = "Size", .cell = cell(size), .least = 80, .most = 80, .hidden = true}};
  const double letters = letterGrowth();
  // Widths grow with the letters. At a growth of 1.5 the title's least width goes from 140 to 210
  // and its ideal from 300 to 450. Format has the same least and most, 70, and both become 105, so
  // it keeps a single width.
  for (Column& column : all) column.least *= letters, column.ideal *= letters, column.most *= letters;
  return all;
}

View bookItems(DevicesModel& devices, const model::ConnectedDevice& device, const Book& book) {
  const auto item = [&](const std::string& title, void (DevicesModel::*action)(const Book&, const std::string&)) {
    // The book and the id are copied because the action runs later, when a refresh may have
    // replaced the lists that both references point into.
    return Button(title, [&devices, action, book, id = device.id] { (devices.*action)(book, id); });
  };
  const auto show = [&](const core::Id& id) {
    return Button("Show in Library", [&devices, id] { devices.library.navigation.revealBook(id); });
  };
  if (!book.library_book_id) {
    const bool canBeAdded = device.can(&model::Capabilities::read_books);
    // The divider follows the same two conditions as the items above it, so it doesn't stand alone
    // when neither is offered.
    return Group({If(book.possible_book, [&] { return show(book.possible_book->id); }),
                  If(canBeAdded, [&] { return item("Add to Library", &DevicesModel::addToLibrary); }),
                  If(canBeAdded || book.possible_book, Divider)});
  }
  return Group({show(*book.library_book_id),
                If(!book.read_only_reason,
                   [&] {
                     // Only the wording depends on can_update_in_place; both titles call
                     // updateOnDevice.
                     return item((book.can_update_in_place ? "Update on " : "Send to ") + device.name,
                                 &DevicesModel::updateOnDevice);
                   }),
                item("Mark as Read", &DevicesModel::markRead).disabled(devices.isRead(book)), Divider()});
}

// Keeps the reader's id and not a pointer, since refresh() replaces the whole list of devices
// while a menu may be open.
struct DeviceBookMenu {
  DevicesModel& devices;
  std::string id;
  Ids keys;
  View body() const {
    const model::ConnectedDevice* const device = devices.selected();
    if (!device || device->id != id) return {};  // it has left under the open menu
    // The items for a single book need exactly one key. With none or several, or a key that has
    // left the list, this is the end iterator and just the removal button remains.
    const auto book = keys.size() == 1 ? std::ranges::find(*devices.details, *keys.begin(), &Book::device_key)
                                       : devices.details->end();
    const Action remove = [&devices = devices, id = id, keys = keys] {
      // Asked again at the click: requestDelete(keys) looks the keys up in the books of whichever
      // reader is selected then.
      if (devices.selectedID == id) devices.requestDelete(keys);
    };
    return Group({If(book != devices.details->end(), [&] { return bookItems(devices, *device, *book); }),
                  Button("Remove from Device…", remove, ButtonRole::destructive)
                      .disabled(keys.empty() || !devices.canDelete(*device))});
  }
};

struct Books {
  DevicesModel& devices;
  std::string device;
  Binding<std::string> columns;
  // Two values for the same reader count as equal, whatever their column bindings are.
  bool operator==(const Books& other) const { return device == other.device; }
  View body() const {
    const Items rows{devices.details->size(), [&details = devices.details](std::size_t row) {
                       // A row past the end gets its own number as key, so row 7 of 5 books
                       // becomes "7".
                       return row < details.peek().size() ? details.peek()[row].device_key : std::to_string(row);
                     }};
    const auto menu = [this](const Ids& keys) -> View { return DeviceBookMenu{devices, device, keys}; };
    return sendsDrops(Table(columnsOf(devices), {{{}, rows}},
                            {.selected = devices.selectedBookKeys.bind(), .columns = columns, .list = {.menu = menu}})
                          .label("Books on the reader")
                          .tag("device-books"),
                      devices, device);
  }
};

}  // namespace

View DeviceBookTable(DevicesModel& devices, const std::string& device, Binding<std::string> columns) {
  return Books{devices, device, std::move(columns)};
}

View ColumnsMenu(DevicesModel& devices, const View& label, Binding<std::string> columns) {
  return Menu(label, ColumnToggles(columnsOf(devices), std::move(columns)))
      .label("Columns")
      .tooltip("Choose which columns to show");
}

}  // namespace app
