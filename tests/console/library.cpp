// A reader's library, as the program's windows use it.
#include <iostream>

#include "core/base/words.h"
#include "core/interface/catalog.h"
#include "core/interface/highlights.h"
#include "core/interface/reader.h"
#include "core/interface/reading.h"
#include "core/interface/undo.h"
#include "core/model/library/metadata_form.h"
#include "core/sync/reading.h"
#include "tests/console/commands.h"
#include "tests/console/computer.h"

namespace console {
namespace {

using core::Id;

// Stops at a text that gives no id, so the calls that use this aren't made with an empty one.
Id parse_id(const std::string& text) {
  const Id id = Id::parse(text);
  if (!id) throw std::runtime_error("This is no id: " + text);
  return id;
}

void import_file(Computer& computer, const Arguments& arguments) {
  std::cout << computer.result(computer.library.importFile(arguments[0], ignore)).book_id.text() << '\n';
}

void sync(Computer& computer, const Arguments&) {
  const auto done = computer.result(computer.library.sync(ignore));
  std::cout << done.pushed << " changes sent, " << done.pulled << " taken\n";
}

// A reading status that can't be got or isn't set is left out of the line rather than failing the
// command.
void show_book(Computer& computer, const model::BookSummary& book) {
  std::cout << book.id.text() << ' ' << book.metadata.title;
  const auto reading = computer.features.clients().reading->bookReading(book.id);
  if (reading && reading->status) std::cout << ", " << model::reading_title(reading->status);
  for (const std::string& shelf : book.collections) std::cout << ", on " << shelf;
  std::cout << '\n';
}

void books(Computer& computer, const Arguments& arguments) {
  for (const auto& book : computer.result(computer.library.browse({}, arguments.empty() ? "" : arguments[0], {})))
    show_book(computer, book);
}

void edit(Computer& computer, const Arguments& arguments) {
  const Id id = parse_id(arguments[0]);
  // The second word says which field is to change; anything but title is refused before the book
  // is looked up.
  if (arguments[1] != "title") throw std::runtime_error("Only the title can be edited here.");
  // book answers at once with a result instead of a call, so its error is turned into a Failure
  // here, as Computer::result does for calls.
  const auto book = computer.library.book(id);
  if (!book) throw core::Failure(book.error());
  // The form is filled from the book's present metadata, because updateMetadata gets the whole
  // input and the fields besides the title must go back as they were.
  model::MetadataInput input = model::metadata_input(*book);
  input.title = arguments[2];
  show_book(computer, computer.result(computer.library.updateMetadata(id, input)));
}

void shelf(Computer& computer, const Arguments& arguments) {
  computer.result(computer.library.setCollection({parse_id(arguments[0])}, arguments[1], true));
}

// An empty toast means that the action changed nothing, so there is nothing to undo either.
void show(const std::optional<model::UndoToast>& toast) {
  std::cout << (toast ? toast->message : "It was so already") << '\n';
}

void status(Computer& computer, const Arguments& arguments) {
  show(computer.result(computer.features.clients().undo->setReadingStatusUndoable(
      parse_id(arguments[0]), core::sync::read_status(arguments[1]), false)));
}

std::shared_ptr<interface::ReaderBook> open_book(Computer& computer, const std::string& id) {
  return computer.result(computer.features.clients().reader->openReader(parse_id(id), "Console", ignore));
}

// Has an overload for each kind of resume answer; std::visit won't compile if an alternative
// matches none of them.
struct Place {
  std::string operator()(const model::ResumeAtStart&) const { return "at the start"; }
  std::string operator()(const model::ResumeHere& here) const { return here.at.label; }
  std::string operator()(const model::ResumeJumped& jumped) const { return jumped.to.label + ". " + jumped.message; }
  std::string operator()(const model::ResumeOffer& offer) const { return offer.here.label + ". " + offer.message; }
};

void open(Computer& computer, const Arguments& arguments) {
  const auto book = open_book(computer, arguments[0]);
  // Each level is set in by two spaces, so an entry of depth 2 gets four.
  for (const model::TocEntry& entry : book->toc())
    std::cout << std::string(2 * std::size_t{entry.depth}, ' ') << entry.label << '\n';
  const auto place = book->resume({});
  if (!place) throw core::Failure(place.error());
  std::cout << "Reading goes on " << std::visit(Place(), *place) << '\n';
}

void turn(Computer& computer, const Arguments& arguments) {
  const auto book = open_book(computer, arguments[0]);
  // The fraction is of the whole book, and locateTotal turns it into a spine item and the
  // progression inside it, which is the form that savePosition takes. Text that doesn't start with
  // a number makes std::stod throw before anything is saved.
  const auto place = book->locateTotal(std::stod(arguments[1]), {});
  computer.result(book->savePosition({.spine = place.locator.spine, .progression = place.locator.prog}, true));
  std::cout << place.label << '\n';
}

void highlight(Computer& computer, const Arguments& arguments) {
  computer.result(
      computer.features.clients().highlights->createHighlight({parse_id(arguments[0]), arguments[1], std::nullopt}));
}

void review(Computer& computer, const Arguments&) {
  const auto session = computer.result(computer.features.clients().highlights->reviewSession());
  for (const model::Highlight& item : session.items) std::cout << item.text << '\n';
  std::cout << session.done << " of " << session.total << " reviewed today\n";
}

void delete_book(Computer& computer, const Arguments& arguments) {
  show(computer.result(computer.features.clients().undo->deleteBooksUndoable({parse_id(arguments[0])}, false)));
}

void undo(Computer& computer, const Arguments&) {
  interface::UndoClient& client = *computer.features.clients().undo;
  // The toast is taken before the undo, because its id says what to undo and its message is still
  // needed afterwards. An undo that answers false is reported like having none.
  const auto toast = client.currentUndo();
  if (!toast || !computer.result(client.undo(toast->id))) throw std::runtime_error("There is nothing to undo.");
  std::cout << "Undone: " << toast->message << '\n';
}

void catalog(Computer& computer, const Arguments& arguments) {
  interface::CatalogSearchClient& client = *computer.features.clients().catalog_search;
  auto found = computer.result(client.searchCatalog(arguments[0]));
  // The second answer replaces the first as a whole instead of being added to it. It is asked for
  // once at most, even if more_coming is set again.
  if (found.more_coming) found = computer.result(client.searchCatalogMore(arguments[0]));
  for (const model::CatalogHit& hit : found.items)
    std::cout << hit.work_id.text() << ' ' << accessibility_label(hit) << '\n';
  if (found.notice) std::cout << found.notice->title << '\n';
}

// books stands here twice, which works because find compares the number of words as well as the
// name: books alone takes the first row, books with one word after it the second.
constexpr ComputerCommand commands[] = {
    {"import", "FILE", 1, import_file},
    {"sync", "", 0, sync},
    {"books", "", 0, books},
    {"books", "QUERY", 1, books},
    {"edit", "ID title TEXT", 3, edit},
    {"shelf", "ID NAME", 2, shelf},
    {"status", "ID read", 2, status},
    {"open", "ID", 1, open},
    {"turn", "ID FRACTION", 2, turn},
    {"highlight", "ID TEXT", 2, highlight},
    {"review", "", 0, review},
    {"delete", "ID", 1, delete_book},
    {"undo", "", 0, undo},
    {"catalog", "QUERY", 1, catalog},
};

}  // namespace

std::span<const ComputerCommand> library_commands() { return commands; }

}  // namespace console
