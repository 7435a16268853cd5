#pragma once
#include <memory>
#include <string>

#include "app/ui/library/drafts.h"
#include "app/ui/library/form_place.h"

namespace app {

// The form of a new smart shelf. It begins with the search that finds the books shown.
class NewShelfForm {
 public:
  explicit NewShelfForm(LibraryModel&);

  Prop<std::string> name{}, query, problem{};
  Prop<bool> isCreating{false};

  bool hasChanges() const { return !isCreating && isTyped(); }  // that closing would lose
  bool canCreate() const;

 private:
  bool isTyped() const { return !name->empty() || (!query->empty() && *query != begun_); }

  const std::string begun_;
  DraftKeeper keeper_;
};

class NewShelf final : public AccountModel {
 public:
  explicit NewShelf(LibraryModel& library) : library_(library) {}

  void open() {
    if (!form.peek()) form = std::make_shared<NewShelfForm>(library_);
  }
  void create();  // success closes the form

 private:
  LibraryModel& library_;

 public:
  FormPlace<NewShelfForm> form{library_, "Your smart shelf isn't saved yet."};
};

View NewShelfSheet(NewShelf&, const std::shared_ptr<NewShelfForm>&);

}  // namespace app
