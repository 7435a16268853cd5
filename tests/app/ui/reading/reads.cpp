/*
 * Drives the reads and the private note of a book page through a window over fake services, from
 * the wording of a read's dates to notes that are refused, typed on two computers or written
 * before a match. Tests plant data or errors in the fakes, open the page, type or press, let
 * things come to rest and compare the field with what was stored. A change made straight in the
 * fakes reaches the page through changed(), and some tests leave that call out on purpose.
 */
#include "app/ui/reading/reads_model.h"
#include "tests/app/ui/reading/window.h"

using namespace app;

namespace {

struct Reads : Window {
  // The copy and its work have different ids, so a test can tell which of the two something was
  // stored under.
  const core::Id id = fakes::id(1), work = fakes::id(101);
  const core::CoreError tooLong =
      core::CoreError::invalid({{"private_note", "Keep the note under 10,000 characters."}});
  // Refers to the fake's own value: a test plants a note through it and reads back what was saved.
  std::optional<std::string>& stored = fakes.reading_sessions.works[work].personal.private_note;

  void open() { library.navigation.openBook(id), rest(); }
  // Leaves the page by way of the sidebar without pressing Save Note, so a note found stored
  // afterwards got there without that press.
  void close() { go({SidebarItem::tag, "sea"}), window.wait(std::chrono::seconds(1)), rest(); }
};

TEST(ReadLines, TellWhatIsKnown) {
  // A date that can't be read counts as missing: "soon" leaves only the finish to tell, and month
  // 13 with no finish leaves "Date unknown". Equal days are still written as a range.
  const std::pair<model::WorkRead, const char*> cases[] = {
      {{{}, "2024-03-01", "2024-03-09"}, "1 March 2024 – 9 March 2024"},
      {{{}, "2024-03-09", "2024-03-09"}, "9 March 2024 – 9 March 2024"},
      {{{}, "2024-03-01", {}}, "Started 1 March 2024, finish date unknown"},
      {{{}, "soon", "2024-03-09"}, "Finished 9 March 2024"},
      {{{}, "2024-13-01", {}}, "Date unknown"}};
  for (const auto& [read, line] : cases) EXPECT_EQ(readLine(read), line);
}

TEST_F(Reads, ARefusedReadIsSaidInItsSheetAndAnAcceptedOneIsListedOnce) {
  open();
  fakes.library.errors["addReadingSession"] =
      core::CoreError::invalid({{"finished_on", "The finish can't be before the start."}});
  window.press("Add a Past Read…").sheet().press("Add");
  rest();
  EXPECT_TRUE(window.sheet().has("Problem: The finish can't be before the start."));
  fakes.library.errors.clear();
  // The press on the finish line takes the date off, hence "Date unknown" below. Add and Return
  // then submit the same sheet twice, which must give one read.
  window.sheet().press("I know when I finished").press("Add").key("Return");
  rest();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(window.all("Date unknown").size(), 1u);
  window.press("Remove the read: Date unknown");
  rest();
  EXPECT_TRUE(window.has("No reads recorded yet."));
}

TEST_F(Reads, AReadMayLieBefore1970) {
  const auto reads = library.get<AllReads>().of({.work = work});
  reads->startAdding();
  // Milliseconds before 1970: 365 * 24 - 12 = 8748 hours lead back to noon UTC on 1 January 1969.
  // Noon keeps the local day at 1 or 2 January in any time zone, which the prefix "1969-01-0"
  // allows for. The 64-bit factor is needed because the product, about 31 billion, doesn't fit in
  // 32 bits.
  reads->finishedOn = -(365 * 24 - 12) * std::int64_t(3'600'000);
  reads->add();
  EXPECT_TRUE(fakes.reading_sessions.works[work].reads.at(0).finished_on->starts_with("1969-01-0"));
}

TEST_F(Reads, AreThoseOfThisCopyAndTheNoteIsThatOfTheWork) {
  stored = "Ask Ann";
  fakes.reading_sessions.works[id].reads = {{{}, {}, "2024-03-09"}};  // the work's first copy was not read
  open();
  EXPECT_EQ(window.find("Private note").value, "Ask Ann");
  const Rect note = window.find("Private note").place;
  window.click({note.x + note.w / 2, note.y - 5});  // within its frame, beside the text
  EXPECT_TRUE(window.find("Private note").focused);
  window.press("Remove the read: Finished 9 March 2024");
  rest();
  EXPECT_TRUE(window.has("No reads recorded yet."));
}

TEST_F(Reads, ANoteThatWasNotLoadedCannotBeReplaced) {
  stored = "Old";
  // Without the loaded note there is no field at all, so nobody can type over an "Old" they
  // haven't seen. Once the error is gone, changed() is enough to bring the field.
  fakes.library.errors["workReads"] = full;
  open();
  EXPECT_FALSE(window.has("Private note"));
  EXPECT_TRUE(window.has("Problem: " + full.message));
  fakes.library.errors.clear();
  changed();
  EXPECT_EQ(window.find("Private note").value, "Old");
}

TEST_F(Reads, ARefusedNoteComesBackWithItsPageAndHoldsUpTheSignOut) {
  open();
  fakes.library.errors["setWorkPrivateNote"] = tooLong;
  window.type("Private note", "Very long");
  close();
  // Leaving the page tried to save once and was refused. The text outlives its page, so signing
  // out has to ask, and opening the book again shows the note with its problem.
  EXPECT_EQ(fakes.library.asked("setWorkPrivateNote"), 1);
  root.signOut();
  rest();
  window.sheet().press("Keep Editing");
  open();
  EXPECT_EQ(window.find("Private note").value, "Very long");
  EXPECT_TRUE(window.has("Problem: Keep the note under 10,000 characters."));

  fakes.library.errors.clear();
  window.type("Private note", " Short ");
  // Begins as false, so a quit that gives no answer fails the test too. The note has to be stored,
  // trimmed, by the time the answer is there.
  bool quits = false;
  root.quit([&](bool may) { quits = may; });
  rest();
  EXPECT_TRUE(quits);
  EXPECT_EQ(stored, "Short");
}

TEST_F(Reads, ANoteKeepsItsLastBlankForWhoGoesOnAfterALookIntoTheBook) {
  open();
  window.type("Private note", "A new paragraph:\n\n").press("Save Note");
  rest();
  EXPECT_EQ(stored, "A new paragraph:");
  // Only the stored text is trimmed. The field keeps its blank lines, and as they don't count as a
  // change, Save Note goes away.
  EXPECT_EQ(window.find("Private note").value, "A new paragraph:\n\n");
  EXPECT_FALSE(window.has("Save Note"));
}

TEST_F(Reads, ANoteIsSavedWhileItIsBeingTyped) {
  open();
  window.type("Private note", "Half a ");
  // Nothing is pressed here: the pause in typing brings about the save.
  computer.wait(ReadsModel::typingPause), rest();
  EXPECT_EQ(stored, "Half a");
  EXPECT_EQ(window.find("Private note").value, "Half a ");
}

TEST_F(Reads, WhatAnotherComputerWroteJoinsANoteThatIsBeingTyped) {
  stored = "Old";
  open();
  window.type("Private note", "Old, but good");
  stored = "Ask Ann";
  changed();
  // Both sides changed "Old", so neither text may win: the typed one comes first, then a blank
  // line, then the one from elsewhere.
  EXPECT_EQ(window.find("Private note").value, "Old, but good\n\nAsk Ann");
  close();
  EXPECT_EQ(stored, "Old, but good\n\nAsk Ann");
}

// The sync that brought it still goes on, so the window has not been told.
TEST_F(Reads, WhatAnotherComputerWroteStaysAlsoWhereTheFormHasNotHeardOfIt) {
  stored = "Old";
  open();
  window.type("Private note", "Old, but good");
  stored = "Ask Ann";
  // There is no changed() before this press, so the form still takes "Old" for the stored note.
  // The save itself must notice "Ask Ann" and join it instead of writing over it.
  window.press("Save Note");
  rest();
  EXPECT_EQ(stored, "Old, but good\n\nAsk Ann");
  EXPECT_EQ(window.find("Private note").value, "Old, but good\n\nAsk Ann");
}

TEST_F(Reads, NotesAndShelvesGoWithTheMatch) {
  const core::Id other = fakes::id(900);
  // Without a work, reads can be removed but not added, and the note is kept under the copy's id.
  // Matching must carry the unsaved "Before" along.
  fakes.library.book(id).work_id.reset();
  fakes.book_page.sources = {.summary = "From the file", .suggestion = {{.work_id = other, .title = "Winter"}}};
  fakes.custom_shelves.shelves = {{.name = "Sea"}};
  fakes.reading_sessions.works[id].reads = {{{}, {}, "2024-03-09"}};  // from before "Not This Book"
  changed();
  open();
  EXPECT_FALSE(window.has("Add a Past Read…"));
  window.press("Remove the read: Finished 9 March 2024");
  rest();
  EXPECT_TRUE(fakes.reading_sessions.works[id].reads.empty());
  window.type("Private note", "Before").press("Yes, Match It");
  rest();
  EXPECT_EQ(fakes.reading_sessions.books[id].private_note, "Before");
  window.type("Private note", "After").press("Save Note");
  window.menu("Add to a shelf").press("Sea");
  rest();
  // With the book itself: another copy of the work may turn out to be another book.
  EXPECT_EQ(fakes.reading_sessions.books[id].private_note, "After");
  EXPECT_EQ(fakes.library.book(id).collections, std::vector<std::string>{"Sea"});
}

}  // namespace
