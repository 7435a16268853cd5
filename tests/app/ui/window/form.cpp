/*
 * Tests the inspector's form for a book's metadata. A test selects books in the library model,
 * opens a probe on the inspector and edits fields by name. Edits first go into a draft, which some
 * tests read directly; after Save and settle() the fake library's book shows what was really
 * stored. Selecting another book gives the form a new subject.
 */
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using MetadataFormTest = Screen;

TEST_F(MetadataFormTest, WhatIsTypedWithoutReturnIsSavedAndStaysWithItsBook) {
  library.browse.selectedBooks = Ids{book(1)};
  Probe page(Inspector{library}, {300, 1400});
  EXPECT_FALSE(page.find("Save").enabled);
  // Neither entry is confirmed with Return, yet both must enable Save and be stored, with the
  // spaces around the tag removed.
  page.type("Add tag", " north ").type("Add author", "Di Moss");
  ASSERT_TRUE(page.find("Save").enabled);
  page.key("Ctrl+S");
  settle(page);
  const model::BookMetadata& saved = fakes.library.book(fakes::id(1)).metadata;
  EXPECT_EQ(saved.tags, (std::vector<std::string>{"sea", "north"}));
  ASSERT_EQ(saved.authors.size(), 2u);
  EXPECT_EQ(saved.authors[1].name, "Di Moss");
  EXPECT_FALSE(page.find("Save").enabled);

  // Left unsaved on purpose: the half-typed tag must not turn up in the form of the next book.
  page.type("Add tag", "south");
  library.browse.selectedBooks = Ids{book(2)};
  settle(page);
  EXPECT_EQ(page.find("Title").value, "Winter Light");
  EXPECT_EQ(page.find("Add tag").value, "");
}

TEST_F(MetadataFormTest, TheNextBookIsShownFromTheSameLineOn) {
  library.browse.selectedBooks = Ids{book(1)};
  // Only 500 high, so that the form has to scroll.
  Probe page(Inspector{library}, {300, 500});
  const double top = page.find("Title").place.y;
  page.scroll("Title", 300);
  library.browse.selectedBooks = Ids{book(2)};
  settle(page);
  EXPECT_EQ(page.find("Title").value, "Winter Light");
  // The form was scrolled by 300. Had it jumped back to its top for the new book, Title would
  // stand at its old height again.
  EXPECT_LT(page.find("Title").place.y, top - 200);
}

TEST_F(MetadataFormTest, AWrongValueIsNamedBelowItsFieldAndCannotBeSaved) {
  library.browse.selectedBooks = Ids{book(1)};
  Probe page(Inspector{library}, {300, 1400});
  page.type("Published", "soon");
  EXPECT_TRUE(page.has("Problem: Use YYYY, YYYY-MM or YYYY-MM-DD.")) << page.dump();
  EXPECT_FALSE(page.find("Save").enabled);
  // An emptied date means no date, not an empty string, and is a change that can be saved.
  page.type("Published", "");
  EXPECT_EQ(library.editing.editor->draft->published, std::nullopt);
  EXPECT_TRUE(page.find("Save").enabled);
  // The book still has its volume number, which makes no sense alone and so bars saving.
  page.type("Series", "");
  EXPECT_FALSE(page.find("Save").enabled) << "a number without a series";
  page.press("Revert");
  EXPECT_EQ(page.find("Published").value, "2019-05-02");
  EXPECT_FALSE(page.find("Revert").enabled);
}

// A date that came with the book is accepted as it is, even if it would be refused when typed.
// "Spring 1815" is shown unchanged, while a full timestamp is cut to its day.
TEST_F(MetadataFormTest, ADateAsFilesWriteItBarsNoOtherEdit) {
  fakes.library.book(fakes::id(1)).metadata.published = "Spring 1815";
  fakes.library.book(fakes::id(2)).metadata.published = "2003-02-01T00:00:00Z";
  for (const int number : {1, 2}) {
    library.browse.selectedBooks = Ids{book(number)};
    library.reload();
    Probe page(Inspector{library}, {300, 1400});
    settle(page);
    EXPECT_EQ(page.find("Published").value, number == 1 ? "Spring 1815" : "2003-02-01");
    page.type("Title", "Mine").press("Save");
    settle(page);
    EXPECT_EQ(fakes.library.book(fakes::id(number)).metadata.title, "Mine");
  }
}

TEST_F(MetadataFormTest, ATagThatTheLibraryRefusesIsNamedAndCanBeMended) {
  library.browse.selectedBooks = Ids{book(1)};
  Probe page(Inspector{library}, {300, 1400});
  // Errors are set by the name of the call. This one names the field "tags", which is how the
  // message finds its place in the form.
  fakes.library.errors["replaceTags"] = core::CoreError::invalid({{"tags", "This name is too long."}});
  page.type("Add tag", "north").press("Save");
  settle(page);
  EXPECT_TRUE(page.has("Problem: This name is too long.")) << page.dump();
  fakes.library.errors.clear();
  // The refused tag is still in the form, so it can be removed there. Only "south" joins "sea" in
  // the end.
  page.press("Remove tag north").type("Add tag", "south");
  ASSERT_TRUE(page.find("Save").enabled);
  page.press("Save");
  settle(page);
  EXPECT_EQ(fakes.library.book(fakes::id(1)).metadata.tags, (std::vector<std::string>{"sea", "south"}));
}

TEST_F(MetadataFormTest, AnAuthorIsTakenOutAndTheOthersStay) {
  fakes.library.books[0].metadata.authors = {{"Ann Lee", {}}, {"Bo Berg", {}}, {"Cora Finch", {}}};
  library.reload();
  loop.run_steps();
  library.browse.selectedBooks = Ids{book(1)};
  Probe page(Inspector{library}, {300, 1400});
  const Rect second = page.all("Remove").at(1).place;
  // All three buttons are called "Remove", so the second is clicked at its middle instead of being
  // pressed by name.
  page.click(Point{second.x + second.w / 2, second.y + second.h / 2});
  EXPECT_EQ(library.editing.editor->draft->authors, (std::vector<std::string>{"Ann Lee", "Cora Finch"}));
  const Spoken first = page.all("Author").at(0);
  EXPECT_EQ(first.value, "Ann Lee");
  // An empty entry must not add an author without a name.
  page.submit("Add author");  // nothing typed
  EXPECT_EQ(library.editing.editor->draft->authors.size(), 2u);
  page.type("Add author", "Di Moss").submit("Add author");
  EXPECT_EQ(library.editing.editor->draft->authors.size(), 3u);
  EXPECT_TRUE(page.find("Add author").focused);  // for the next one
}

TEST_F(MetadataFormTest, ShelvesAreSwitches) {
  fakes.custom_shelves.shelves = {{.name = "Study"}};
  library.reload();
  library.browse.selectedBooks = Ids{book(1)};
  Probe page(Inspector{library}, {300, 1400});
  settle(page);
  EXPECT_EQ(page.find("Study").checked, false) << page.dump();
  // Takes effect at once, without Save, unlike the fields of the form.
  page.press("Study");
  settle(page);
  EXPECT_EQ(fakes.library.book(fakes::id(1)).collections, std::vector<std::string>{"Study"});
  EXPECT_EQ(page.find("Study").checked, true);
}

// With no book or with several there is no form, only a line that says so.
TEST_F(MetadataFormTest, WithoutOneBookTheInspectorSaysHowManyAreSelected) {
  Probe page(Inspector{library});
  EXPECT_TRUE(page.has("No selection"));
  library.browse.selectedBooks = Ids{book(1), book(2)};
  settle(page);
  EXPECT_TRUE(page.has("2 books selected"));
}

}  // namespace
}  // namespace app
