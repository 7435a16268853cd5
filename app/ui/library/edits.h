#pragma once
#include <optional>
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/undo.h"

namespace app {

class LibraryModel;

// Changes of books and shelves. Deleting many, or without an undo client, asks first.
class Edits {
 public:
  using Books = std::vector<core::Id>;
  explicit Edits(LibraryModel& library) : library_(library) {}

  Prop<Books> pendingDeletion{};  // waits for the reader's yes

  void requestDelete(Books);
  std::string deleteLabel(std::size_t count) const;  // of the menu item
  std::string deletionTitle() const;                 // of the question
  void confirmDelete();

  void setCollection(const std::string& collection, const Books&, bool present);
  void addTag(const std::string& tag, const core::Id& book);
  void setGenreHidden(const std::string& genre, bool hidden, const core::Id& book);
  // Also of a work without a copy. A failure is a toast; `ended` is called either way.
  void setReadingStatus(const core::Id& book, std::optional<model::Shelf> status, Action ended = {});

  // Selects the new shelf. `ended` gets what was wrong with it, if anything.
  void createShelf(const std::string& name, const std::string& query,
                   std::function<void(std::optional<core::CoreError>)> ended);
  void deleteShelf(const core::Id&);

 private:
  void deleteBooks(Books);
  LibraryModel& library_;
  Job job_;  // a change arrives though its page closes
};

}  // namespace app
