#pragma once
#include "app/ui/highlights/model.h"

namespace app {

// Today's few highlights, one at a time. Failures go to the HighlightsModel.
class ReviewModel final : public AccountModel {
 public:
  explicit ReviewModel(LibraryModel&);

  HighlightsModel& highlights;
  Prop<std::vector<model::Highlight>> items{};  // that were left when it was loaded
  Prop<std::size_t> index{0};
  Prop<std::uint32_t> doneBefore{0}, total{0}, dailySize{0};
  Prop<bool> isLoaded{false};

  const model::Highlight* current() const { return *index < items->size() ? &(*items)[index] : nullptr; }
  std::size_t position() const { return *doneBefore + *index; }  // within the day's review, from 0
  std::string finishedTitle() const;
  std::string finishedDetail() const;

  void start();  // loads it afresh
  // These two do nothing while a choice or the review is on its way: they would be meant for a card not seen yet.
  void choose(model::ReviewChoice);
  void skip();
  void toggleFavourite();
  void setDailySize(std::uint32_t);

  // Its sheet is open; closing gives up what was typed. The text is HighlightsModel::note.
  Prop<std::optional<model::Highlight>> editingNote{};
  Prop<bool> isSavingNote{false};
  Prop<std::string> noteError{};
  void saveNote();  // success closes the sheet
  void closeNote();

 private:
  void follow();
  void replace(const model::Highlight&);
  void rest();

  bool is_busy_ = false, starts_again_ = false;
  int stars_ = 0;  // that are not answered yet
  std::uint32_t skipped_ = 0;
  std::uint64_t day_ = 0;  // for which it was loaded
  Job job_;
};

}  // namespace app
