#include "core/model/undo.h"

#include "core/base/words.h"
#include "core/model/reading.h"

namespace model {
namespace {

struct Message {
  std::string operator()(const BooksDeleted& done) const {
    if (done.books.size() == 1 && !done.titles.empty()) return "Deleted “" + done.titles.front() + "”";
    return "Deleted " + core::counted(done.books.size(), "book");
  }
  std::string operator()(const HighlightDeleted&) const { return "Highlight deleted"; }
  std::string operator()(const ReadingStatusChanged& done) const {
    const std::string shelf(reading_title(done.current ? done.current : done.previous));
    return done.current ? "Moved “" + done.title + "” to " + shelf : "Removed “" + done.title + "” from " + shelf;
  }
  std::string operator()(const RemovedFromCollection& done) const {
    const std::string books = done.books.size() == 1 ? "" : core::counted(done.books.size(), "book") + " ";
    return "Removed " + books + "from “" + done.collection + "”";
  }
  std::string operator()(const TagRemoved& done) const { return "Removed tag “" + done.tag + "”"; }
  std::string operator()(const ShelfDeleted& done) const { return "Deleted shelf “" + done.shelf.name + "”"; }
};

}  // namespace

std::string undo_message(const UndoAction& action) { return std::visit(Message(), action); }

std::chrono::milliseconds undo_window(bool assistive) { return std::chrono::seconds(assistive ? 15 : 6); }

}  // namespace model
