#pragma once
#include "app/refresh.h"
#include "app/ui/library/drafts.h"
#include "app/ui/library/form_place.h"
#include "app/ui/library/model.h"
#include "core/model/reading/my_shelf.h"

namespace app {

class CustomShelvesModel;

// What a page is about: a work of the catalog, a book of the library, or both.
struct PageSubject {
  std::optional<core::Id> work{}, book{};
  std::string title;
  std::vector<std::string> authors{};
  const core::Id& own() const { return book ? *book : *work; }  // of pages, which have one
  bool operator==(const PageSubject&) const = default;
};
PageSubject subjectOf(const model::BookSummary&);

using ShelfMade = std::function<void(const std::string& name)>;

// The form of a new shelf, or of one that is there.
struct CustomShelfEditor {
  CustomShelfEditor(LibraryModel&, const std::optional<model::MyShelf>&, ShelfMade);

  Prop<std::optional<model::MyShelf>> original;
  Prop<std::string> name, description;
  Prop<model::Audience> audience;
  Prop<std::optional<std::string>> issue{};  // of the last save, until the name changes
  Prop<bool> isSaving{false};
  ShelfMade onCreate;

  std::string title() const { return *original ? "Shelf Settings" : "New Shelf"; }
  model::ShelfSettings changes() const;
  bool hasChanges() const;  // that closing would lose
  bool canSave() const;

 private:
  DraftKeeper keeper_;
};

// The reader's own shelves. Without their client they are the collections that books name, and cannot be edited.
class CustomShelvesModel final : public AccountModel {
 public:
  using Shelves = std::vector<model::MyShelf>;
  using Works = std::vector<model::MyShelfWork>;
  explicit CustomShelvesModel(LibraryModel&);

  static constexpr char unsaved[] = "The shelf that you are editing isn't saved yet.";
  LibraryModel& library;
  Prop<Works> shelfWorks{};  // of the selected shelf, without a copy; during a search those with its words
  Prop<bool> awaitsWorks{false};
  FormPlace<CustomShelfEditor> shelfEditor{library, unsaved};
  Prop<std::optional<std::string>> shelfPendingDeletion{};  // waits for the reader's yes
  std::weak_ptr<Prop<std::string>> typedName{};             // of a new shelf in the shelf sheet, while that is open

  Shelves customShelves() const;
  std::optional<model::MyShelf> customShelf(const std::string& name) const;
  bool canEditShelves() const { return client_; }
  void readAnew(unsigned parts) override;

  void newCustomShelf(ShelfMade then = {});
  void newCustomShelfWith(const Edits::Books&);
  void editCustomShelf(const std::string& name);
  void saveEditor();  // closes it, unless that fails or more was typed meanwhile
  void confirmDeleteCustomShelf(const std::string& name);
  // `ended` gets what was wrong, if anything.
  void createAndAdd(const std::string& name, const PageSubject&, std::function<void(std::optional<std::string>)> ended);

  bool allOnShelf(const std::string& name, const Edits::Books&) const;
  std::vector<std::string> shelvesOf(const PageSubject&) const;  // a body that asks follows the library's changes
  void set(const std::string& name, const PageSubject&, bool present);

 private:
  void saved(const std::optional<std::string>& before, const model::MyShelf&);
  void shelfNameChanged(const std::string& from, const std::optional<std::string>& to);
  void changed();

  interface::CustomShelvesClient* const client_;
  Prop<Shelves> shelves_{};
  std::optional<std::string> shown_;  // the shelf of `shelfWorks`
  Refresh list_, works_;
  Job job_;
};

}  // namespace app
