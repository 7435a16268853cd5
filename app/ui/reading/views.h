#pragma once
// Shelves, the reading board and a reader's own reads, as others put them into their screens. Each is in the file of
// its name, and is nothing where its client is left out.

#include "app/ui/reading/board_model.h"
#include "app/ui/reading/shelves_model.h"

namespace app {

// looks.cpp
View ReadingSheet(const std::string& title, Views content, Views buttons);  // the buttons in a row below
View AccentButton(const View& label, const Action& press);                  // coloured words, no frame

// shelf_editor.cpp: the editor and the question before a shelf is deleted, over the window
View CustomShelfSheets(LibraryModel&, const View& window);

// book_menu.cpp: of books of the library, wherever a window shows them; phones have their own
View BookMenu(LibraryModel&, const Ids& books);

// work_shelves.cpp
const char* audienceSymbol(model::Audience);
View CustomShelfRow(const model::MyShelf&);
View AddToShelfMenu(LibraryModel&, const Edits::Books&);
View WorkShelvesButton(LibraryModel&, const PageSubject&);
View InspectorShelvesSection(LibraryModel&, const model::BookSummary&);

// shelf_works.cpp: "Not in your library", of the selected shelf
struct ShelfWorksSection {
  LibraryModel& library;
  bool compact = false;
  View body() const;
};

// card.cpp
BookCover cardCover(const model::BoardCard&, double width);
View cardThumbnail(const model::BoardCard&, double width);  // too small for a title
struct ReadingCardView {
  ReadingBoardModel* board;
  model::BoardCard card;
  State<bool> focused{false};
  View body() const;
  bool operator==(const ReadingCardView&) const = default;
};

// prompts.cpp
View MarkReadBar(ReadingBoardModel&);
View MarkReadReviewSheet(ReadingBoardModel&);
View ReadingToast(ReadingBoardModel&);

// book_reading.cpp: in the inspector
View BookReadingSection(LibraryModel&, const core::Id& book);

// reads.cpp: "Your reading"
View PageReads(LibraryModel&, const PageSubject&);

// shelf_sheet.cpp: a reading status, the reader's shelves and lists for one book, where there is no room for menus
struct PhoneShelfSheet {
  using Status = ReadingBoardModel::Status;
  LibraryModel& library;
  PageSubject subject;
  std::vector<Status> options;
  Status current{};
  std::function<void(Status)> select;
  Action updateProgress{};  // null: no such button
  View body() const;
};

}  // namespace app
