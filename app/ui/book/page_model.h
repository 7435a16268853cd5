#pragma once
#include "app/refresh.h"
#include "app/ui/library/model.h"
#include "core/model/catalog/book_page.h"
#include "core/model/highlights/highlight.h"
#include "core/model/reading/board.h"

namespace app {

// The page of a book of the library. What belongs to its work is shown by views that go with the work's id.
class BookPageModel : public std::enable_shared_from_this<BookPageModel> {
 public:
  static constexpr std::uint32_t highlightPreview = 3;
  BookPageModel(LibraryModel&, core::Id book);

  LibraryModel& library;
  const core::Id bookID;
  Prop<std::optional<model::BookPage>> data{};  // stays when a later load fails
  Prop<std::optional<core::CoreError>> error{}, linkError{};
  Prop<model::BookReadingInfo> reading{};
  Prop<std::vector<model::Highlight>> highlights{};
  Prop<bool> isLinking{false};
  Prop<std::string> jump{};  // the title of the section to scroll to

  std::optional<int> percent() const;
  bool isFinished() const;

  void load() { page_.run(); }
  void resetToCatalog(const std::string& field);
  void useFileValue(const std::string& field);
  void confirmSuggestion();
  void rejectSuggestion();
  void unlink();

 private:
  void take(core::Result<model::BookPage>);
  void changeField(core::Call<model::BookSummary>);
  void link(core::Call<void> (interface::BookPageClient::*)(core::Id));
  void linked(const core::Result<void>&);

  bool is_link_changed_ = false;  // and the page does not show it yet
  Refresh page_, highlights_;
};

}  // namespace app
