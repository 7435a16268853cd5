#pragma once
// The pages of books and works on a phone. Each part is in the file of its name.

#include "app/ui/book/page_model.h"
#include "app/ui/reading/views.h"

namespace app {

// page.cpp
View PhoneBookPage(BookPageModel&);

// tools.cpp: "Share" and "More", once the book is loaded
View PhoneBookTools(const std::shared_ptr<BookPageModel>&);

// hero.cpp
View PhoneBookHero(BookPageModel&, const model::BookPage&);
View PhoneWorkActions(LibraryModel&, const PageSubject& work);

// shelf_button.cpp: shows the reading status and opens the sheet; its arrow offers the statuses alone
struct PhoneShelfButton {
  PhoneShelfSheet sheet;
  bool disabled = false;
  State<bool> shelving{false};
  View body() const;
};

}  // namespace app
