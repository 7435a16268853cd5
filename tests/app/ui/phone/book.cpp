// The pages of books and works on a phone, and the sheets that they open.
#include "app/ui/library/leave_question.h"
#include "app/ui/reading/shelves_model.h"
#include "app/ui/social/model.h"
#include "tests/app/ui/phone/phone.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;

// Ties book 2 to work 900, with no reading status, so that a test starts at "Reading status: none"
// and its page can offer what needs a work.
struct PhoneBook : Phone {
  const core::Id book = id(2), work = id(900);

  PhoneBook() {
    fakes.library.book(book).work_id = work;
    fakes.library.reading[book] = {};
    fakes.book_page.works[work] = {.id = work, .title = "Clouds"};
    library.get<SocialModel>().loadMe();
  }
  // The extra second lets sheets and pages finish moving. The probe is returned so that a press or
  // a check can follow directly.
  Probe& rest() { return settle(), settle().wait(1s); }
  Probe& openBook() {
    open(PhoneTab::library, 360);
    library.navigation.openBook(book);
    return rest();
  }
};

TEST_F(PhoneBook, IsShelvedInTheSheetAndItsProgressUpdatedFromThere) {
  Probe& page = openBook();
  // Progress can be updated only while the book is being read.
  EXPECT_FALSE(page.has("Update Progress"));
  page.press("Reading status: none").sheet().press("Currently Reading");
  EXPECT_FALSE(rest().hasSheet());
  EXPECT_TRUE(page.has("Update Progress"));

  page.press("Reading status: Currently Reading").sheet().press("Update Progress…");
  rest().sheet().press("50 percent").press("Save");
  EXPECT_FALSE(rest().hasSheet());
  EXPECT_EQ(fakes.library.asked("setManualProgress"), 1);

  fakes.library.errors["setReadingStatusUndoable"] = {core::ErrorCategory::unavailable, "Away."};
  page.menu("Choose reading status").press("Read");
  computer.wait(std::chrono::seconds(6));  // until the status before can't be taken back any more
  EXPECT_TRUE(rest().text().contains("Couldn't change the reading status"));
  // The choice could not be saved, so the page goes back to the status before it.
  EXPECT_TRUE(page.has("Reading status: Currently Reading"));
}

TEST_F(PhoneBook, ASegmentGivesWayWhileItIsNotOfferedAndComesBack) {
  const std::vector<model::Highlight> marked{{.id = id(70), .book_id = book, .text = "So it goes."}};
  fakes.library.highlights = marked;
  fakes.social.reviews = {{.id = id(500), .work = {work, ""}, .author = {"ann", "Ann"}, .body = "Lovely."}};
  Probe& page = openBook();
  EXPECT_EQ(fakes.library.asked("workPage"), 1);  // for the mean below the title
  EXPECT_FALSE(page.text().contains("Lovely."));
  page.press("Reviews");
  EXPECT_TRUE(rest().text().contains("Lovely."));
  EXPECT_TRUE(page.press("Highlights").text().contains("So it goes."));

  fakes.library.highlights.clear();
  library.reload();
  // Without highlights their segment is gone and About stands in for it. The choice itself is
  // remembered, so it is selected again once highlights return.
  EXPECT_TRUE(rest().find("About").selected);
  fakes.library.highlights = marked;
  library.reload();
  EXPECT_TRUE(rest().find("Highlights").selected);
}

TEST_F(PhoneBook, WithoutItsWorkItSharesWordsAndHasNoSegments) {
  fakes.book_page.sources = {.summary = "From the catalog", .linked = true};
  fakes.library.book(book).metadata.title = "Clouds";
  fakes.library.book(book).metadata.authors = {{"Ann"}, {"Bo"}};
  // Gives the page the fake desktop, where the copied text can be read afterwards.
  Probe& page = openBook().with(desktop, &computer.desktop);
  // This parts the book from its work: the segments go, and so does this entry of the menu.
  page.menu("More actions").press("Not This Book");
  EXPECT_FALSE(rest().has("book-segments"));
  EXPECT_FALSE(page.menu("More actions").has("Not This Book"));
  page.menu("Share").press("Copy Text");
  EXPECT_EQ(computer.desktop.copied, "Clouds by Ann and Bo");
  page.menu("More actions").press("Delete from Library");
  rest();
  // Nothing is left open on top, since the page of a deleted book has to close.
  EXPECT_EQ(top(), "");
}

TEST_F(PhoneBook, TheShelfSheetPutsTheWorkOnANewList) {
  Probe& page = openBook();
  page.press("Reading status: none");
  rest().sheet().press("New List…");
  rest().sheet().type("Title", "Skies").press("Save");
  EXPECT_TRUE(rest().sheet().text().contains("Skies"));
  ASSERT_EQ(fakes.community.lists.size(), 1u);
  const auto& items = fakes.community.items[fakes.community.lists[0].id];
  // The work is on the new list without a further press, because the list was made from the work's
  // own sheet.
  ASSERT_EQ(items.size(), 1u);
  EXPECT_EQ(items[0].work.id, work);
}

TEST_F(PhoneBook, NobodyLeavesPastTheNameOfANewShelfUnasked) {
  Probe& page = openBook();
  page.press("Reading status: none").sheet().press("New Shelf…").type("Shelf name", "Sea");
  // Empty while no answer has come, so the check after the first `leave` asks whether there is an
  // answer at all, not whether it is no.
  std::optional<bool> mayLeave;
  const auto leave = [&] { mayLeave.reset(), library.save([&](bool may) { mayLeave = may; }), rest(); };
  leave();
  EXPECT_FALSE(mayLeave);
  library.get<LeaveQuestion>().answer(false);
  EXPECT_EQ(mayLeave, false);
  EXPECT_EQ(rest().sheet().find("Shelf name").value, "Sea");

  page.sheet().press("Currently Reading");
  EXPECT_TRUE(rest().sheet().find("Currently Reading").selected);
  page.sheet().press("Update Progress…");
  rest().sheet().press("Cancel");
  // The typed name outlives a change of status, a visit to the progress sheet and, below, a shelf
  // that could not be created. Only the "Done" that succeeds closes the sheet.
  EXPECT_EQ(rest().sheet().find("Shelf name").value, "Sea");

  fakes.library.errors["createCustomShelf"] = {core::ErrorCategory::unavailable, "Away."};
  page.sheet().press("Done");
  EXPECT_EQ(rest().sheet().find("Shelf name").value, "Sea");
  fakes.library.errors.clear();
  page.sheet().press("Done");
  EXPECT_FALSE(rest().hasSheet());
  EXPECT_EQ(library.get<CustomShelvesModel>().shelvesOf({work, book}), std::vector<std::string>{"Sea"});
  // Nothing is unsaved any more, so the answer comes at once and without a question.
  leave();
  EXPECT_EQ(mayLeave, true);
}

TEST_F(PhoneBook, PageAndSheetsFitWithTheLargestText) {
  fakes.library.book(book).metadata.title = "The Life and Strange Surprizing Adventures of Robinson Crusoe";
  fakes.library.highlights = {{.id = id(70), .book_id = book, .text = "So it goes."}};
  fakes.library.reading[book].status = model::Shelf::reading;
  Probe& page = openBook().with(textScale, 2);
  const auto fit = [](Probe& screen, std::initializer_list<const char*> names) {
    for (const char* name : names) {
      // Only the horizontal extent is checked, from 0 to the 360 at which the page was opened.
      const Rect place = screen.place(name);
      EXPECT_TRUE(place.x >= 0 && place.x + place.w <= 360) << name;
    }
  };
  fit(page, {"Update Progress", "Choose reading status", "Highlights"});
  fit(page.act("Your rating", "Add your rating").sheet(), {"Rating", "Date read", "Cancel", "Save"});
  page.sheet().press("Cancel");
  page.press("Reading status: Currently Reading").sheet().press("New Shelf…");
  fit(rest().sheet(), {"Update Progress…", "Add", "Done"});
}

TEST_F(PhoneBook, AWorkIsShelvedAndRatedInSheets) {
  fakes.book_page.works[id(901)] = {.id = id(901), .title = "Rain"};
  Probe& page = open(PhoneTab::library, 360);
  library.navigation.openWork(id(901), "Rain");
  rest().press("Reading status: none");
  // Work 901 was opened by itself and not through a book, so there is no progress to update.
  EXPECT_FALSE(page.sheet().has("Update Progress…"));
  page.sheet().press("Want to Read");
  EXPECT_TRUE(rest().has("Reading status: Want to Read"));
  page.act("Your rating", "Add your rating").sheet().press("Save");
  EXPECT_TRUE(rest().has("Reading status: Read"));
  // Saving without touching the stars stores 6 halves, which is three stars, and also moves the
  // work to Read.
  EXPECT_EQ(fakes.social.ratings[id(901)].half_stars, 6);
}

TEST_F(PhoneBook, TheYearIsReadAgainOnTheWayBackFromABook) {
  open(route::Year{2025});
  rest();
  // Counted after the first load has settled, so the one request more can only come from opening
  // the book and going back.
  const auto before = fakes.library.asked("readingYear");
  library.navigation.openBook(book);
  rest().press("Back");
  rest();
  EXPECT_EQ(fakes.library.asked("readingYear"), before + 1);
}

}  // namespace
}  // namespace app
