// Short texts that stand beside their records.
#include <gtest/gtest.h>

#include "core/model/highlights/highlight.h"
#include "core/model/reader/open_book.h"
#include "core/model/reading/board.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/year.h"
#include "core/model/undo.h"

namespace model {
namespace {

TEST(Labels, SayWhereAHighlightStands) {
  // Equal start and end are shown once, and a number reads the same whether stored as text or not.
  // For kvz_locator the start is itself JSON, and its total is shown rather than its prog: 0.429
  // is cut to 42%, and 7 is held at 100%. If it can't be parsed, the label is empty instead of an
  // error. For kobo a known page comes before the raw start.
  const std::pair<Location, std::string> cases[] = {
      {{"page", 12.0, 15.0, {}, {}}, "Page 12–15"},
      {{"page", "12", "12", {}, {}}, "Page 12"},
      {{"percent", 42.5, {}, {}, {}}, "42.5%"},
      {{"kindle_location", 1200.0, 1210.0, {}, {}}, "Location 1200–1210"},
      {{"kvz_locator", R"({"prog":0.5,"total":0.429})", {}, {}, {}}, "42%"},
      {{"kvz_locator", R"({"total":7})", {}, {}, {}}, "100%"},
      {{"kvz_locator", R"({"page":4})", {}, 5.0, {}}, "Page 5"},
      {{"kvz_locator", "damaged", {}, {}, {}}, ""},
      {{"kobo", "a-b", {}, 7.0, {}}, "Page 7"},
      {{"kobo", "a-b", {}, {}, {}}, "a–b"}};
  for (const auto& [location, label] : cases) EXPECT_EQ(place_label(location), label);
  EXPECT_EQ(source_label("kindle_clippings"), "Kindle");
  // The names of sources are compared exactly, and one that is not known becomes "Other".
  EXPECT_EQ(source_label("Kobo"), "Other");
}

TEST(Labels, SayHowFarABookIsRead) {
  // As 99.7 is cut to 99%, a book doesn't seem complete too early. Reaching the end is told in
  // words for a reader's own report, but progress entered by hand keeps its number, here 130 held
  // at 100%.
  const std::pair<ReadingProgress, std::string> cases[] = {
      {{.percent = 99.7}, "99%"},
      {{.percent = 12, .approximate = true}, "about 12%"},
      {{.percent = 100, .reached_end = true, .source = "reader-1"}, "Reached the end"},
      {{.percent = 130, .reached_end = true, .source = "manual"}, "100%"},
      {{.percent = -3}, "0%"},
      {{.percent = std::numeric_limits<double>::quiet_NaN()}, "0%"}};
  for (const auto& [progress, label] : cases) EXPECT_EQ(progress_label(progress), label);
  EXPECT_EQ(reading_title(Shelf::abandoned), "Did Not Finish");
  EXPECT_EQ(reading_title({}), "No status");
  // The parts are joined with commas in a fixed order, and the note on the library is added
  // because in_library is false.
  EXPECT_EQ(accessibility_label({.in_library = false,
                                 .title = "Emma",
                                 .authors = {"Ann Lee", "Bo"},
                                 .progress_label = "about 42%",
                                 .source_name = "Kobo Libra"}),
            "Emma by Ann Lee, Bo, about 42%, on Kobo Libra, not in your library");
}

TEST(Labels, SayHowAYearOfReadingGoes) {
  // Three blank books are enough, since the texts use just their number.
  ReadingYear year{.finished = std::vector<FinishedBook>(3)};
  EXPECT_EQ(summary(year), "3 books");
  EXPECT_FALSE(goal_percent(year));
  year.goal = 2;
  EXPECT_EQ(summary(year), "3 of 2 books");
  // The text may say 3 of 2, but the percentage stops at 100 instead of 150.
  EXPECT_EQ(goal_percent(year), 100u);
  EXPECT_EQ(pace_text({GoalPace::missed, 1}), "Finished 1 book short");
  EXPECT_FALSE(pace_text({}));
  EXPECT_EQ(read_summary(3), "Read 3 times");
}

TEST(Labels, SayWhatCanBeUndone) {
  // One book is called by its title, several by their number. A change of status names the new
  // shelf, or the old one if the book has none afterwards.
  const std::pair<UndoAction, std::string> cases[] = {
      {BooksDeleted{{Id()}, {"Emma"}}, "Deleted “Emma”"},
      {BooksDeleted{{Id(), Id()}, {"Emma", "Ida"}}, "Deleted 2 books"},
      {ReadingStatusChanged{{}, "Emma", Shelf::read, Shelf::reading}, "Moved “Emma” to Currently Reading"},
      {ReadingStatusChanged{{}, "Emma", Shelf::read, {}}, "Removed “Emma” from Read"},
      {RemovedFromCollection{{Id()}, "Study"}, "Removed from “Study”"},
      {RemovedFromCollection{{Id(), Id()}, "Study"}, "Removed 2 books from “Study”"},
      {ShelfDeleted{{.name = "New"}}, "Deleted shelf “New”"}};
  for (const auto& [action, message] : cases) EXPECT_EQ(undo_message(action), message);
}

TEST(Labels, SayWhyTheReaderCannotOpenABook) {
  // A default value means the book can be opened, so there is nothing to say.
  EXPECT_FALSE(reader_message({}));
  EXPECT_EQ(reader_message({.verdict = ReaderSupport::unsupported, .format_name = "KFX"}),
            "KFX books aren't supported in the reader yet.");
  // Place, label and depth all go into the id, so entries that point to the same spot can still be
  // told apart in a list.
  EXPECT_EQ(list_id(TocEntry{.label = "One", .href = "ch1.xhtml", .fragment = "intro", .depth = 1}),
            "ch1.xhtml#intro|One|1");
}

}  // namespace
}  // namespace model
