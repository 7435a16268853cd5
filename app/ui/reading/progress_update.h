#pragma once
#include <cmath>

#include "app/ui/library/drafts.h"
#include "app/ui/library/form_place.h"
#include "app/ui/reading/shelves_model.h"

namespace app {

// How far the reader is in a book, set by hand and perhaps shared. Needs a client for reading years.
class ProgressUpdateModel : public std::enable_shared_from_this<ProgressUpdateModel> {
 public:
  using Share = std::function<core::Call<void>(core::Id work, std::uint8_t percent, std::optional<std::string> note)>;
  ProgressUpdateModel(LibraryModel&, PageSubject book, std::optional<int> percent, Share = {});  // null: no sharing

  const PageSubject subject;
  Prop<double> percent;
  Prop<int> original;  // as it is stored
  Prop<bool> share{false}, saving{false};
  Prop<std::string> note{};
  Prop<std::optional<std::string>> error{};

  int whole() const { return int(std::lround(*percent)); }
  bool finishes() const { return whole() >= 100; }
  bool hasChanges() const;  // that closing would lose
  std::string label() const { return std::to_string(whole()) + "%"; }
  bool canShare() const { return subject.work && share_; }
  bool canSave() const;
  std::string saveTitle() const { return share ? "Save and Share" : finishes() ? "Mark as Read" : "Save"; }

  void follow();                   // the book was read on elsewhere: what the reader hasn't moved goes along
  void saveAndShare(Action done);  // `done` only when all of it has succeeded

 private:
  void shareSaved(const Action& done);
  void failed(std::string why);

  LibraryModel& library_;
  const Share share_;
  bool is_read_;
  DraftKeeper keeper_;
};

// Who offers the sheet sets `open`.
class ProgressUpdates final : public AccountModel {
 public:
  explicit ProgressUpdates(LibraryModel&);

  FormPlace<ProgressUpdateModel> open;
  void reload() override {
    if (open.peek()) open.peek()->follow();
  }
};

struct ProgressUpdateSheet {
  std::shared_ptr<ProgressUpdateModel> model;
  View body() const;
};

}  // namespace app
