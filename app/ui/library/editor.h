#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "app/ui/library/drafts.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;
struct Unsaved;

// What a form shows of one book, and what the reader has made of it.
class MetadataEditor {
 public:
  // `place` tells the forms of one book apart.
  MetadataEditor(LibraryModel&, model::BookSummary, const std::string& place);

  Prop<model::BookSummary> book;            // as it was read or saved last
  Prop<model::MetadataInput> draft;         // each change is checked
  Prop<std::vector<std::string>> tags;      // as edited
  Prop<std::string> newTag{}, newAuthor{};  // typed and not added yet: counts as a change, and is taken when saving
  Prop<std::vector<core::FieldIssue>> issues{};
  Prop<std::optional<core::CoreError>> error{};  // of the last save, when no field is to blame
  Prop<bool> isSaving{false};

  bool isDirty() const;
  // Without what an earlier run of the program left here: that is only shown, until the reader changes or saves it.
  bool isTyped() const;
  std::string question() const;  // whether to discard what can't be saved
  std::optional<std::string> issue(std::string_view field) const;
  std::optional<std::string> storedBelow(std::string_view field) const;  // where the form shows what was left there
  void reset(const model::BookSummary&);
  void revert() { reset(book.peek()); }
  void merge(const model::BookSummary&);  // what the reader has not touched takes the new values
  enum Part : std::uint8_t { all, typed };
  void save(std::function<void(bool saved)> ended, Part = all);
  void leave() { keeper_.leave(); }  // what is not saved waits for the next form

 private:
  struct Form {
    model::MetadataInput input;
    std::vector<std::string> tags;
    bool operator==(const Form&) const = default;
  };
  Form of(Part) const;
  // The book as the reader saw it, and what they made of it; nothing while they are the same.
  std::vector<model::BookMetadata> written() const;
  void restore(const std::vector<model::BookMetadata>&);

  interface::CoreClient& core_;
  model::MetadataInput original_;
  Prop<std::optional<Form>> left_{};  // as it was restored
  DraftKeeper keeper_;
  Job job_;
};

// The editor of the selected book.
class Editing {
 public:
  explicit Editing(LibraryModel& library) : library_(library) {}

  Prop<std::shared_ptr<MetadataEditor>> editor{};          // null: not one book is selected
  Prop<std::optional<model::BookSummary>> unsavedEdits{};  // of a book that was left and could not be saved: asks
  Prop<std::optional<core::Id>> begun{};                   // the keys are, or shall be, in the first field of this book

  void follow();                      // the selection: saves what was typed to the book that is left
  void refresh();                     // the list has been read again
  void editDetails(const core::Id&);  // selects the book, and goes to the first field of the inspector
  void save(MetadataEditor::Part = MetadataEditor::all);
  void discardUnsavedEdits();
  void returnToUnsavedEdits();                    // shows the book first, wherever the reader has gone
  void drop(const std::vector<core::Id>& books);  // with what was typed: they are deleted
  // Before the account or the program goes: true when nothing is unsaved any more, false when the reader keeps editing.
  void leave(std::function<void(bool mayLeave)> then);
  std::optional<Unsaved> unsaved();  // for LeaveQuestion; then it asks by itself

 private:
  void show(const core::Id&);
  void stored(bool all);
  void goOn(bool mayLeave);

  LibraryModel& library_;
  std::function<void(bool)> leaving_;
  bool is_staying_ = false;
};

}  // namespace app
