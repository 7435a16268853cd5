// The year with its goal, and progress set by hand.
#include "app/ui/library/posts.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/year.h"
#include "tests/app/ui/screen.h"

using namespace app;

namespace {

// The sheet is bound to open, which starts as true so that it shows at once. A test sees that the
// sheet closed itself by open turning false.
struct Sheets : Screen {
  const core::CoreError full{core::ErrorCategory::internal, "The disk is busy."};
  Prop<bool> open{true};
};

TEST_F(Sheets, AGoalIsSetAndRemovedAndAFailureKeepsItsSheet) {
  model::ReadingYear& stored = fakes.reading_year.years[2024];
  stored.finished = {{fakes::id(1), true, "The Salt Road", "2024-03-05"},
                     {fakes::id(900), false, "Winter", "2024-03-01"}};
  // Months count from zero, so index 2 is the March looked up below.
  stored.by_month[2] = 2;
  const auto year = std::make_shared<ReadingYearModel>(library, 2024);
  year->load();
  open = false;
  // Card, year view and sheet share one model, so a goal saved in the sheet shows in the page
  // behind it without another load.
  Probe page(VStack({ReadingYearCard{year, [&] { open = true; }}, PhoneYearView{year}}).sheet(open.bind(), [&] {
    return ReadingGoalSheet{year};
  }));
  settle(page);
  EXPECT_EQ(page.find("Reading goal").value, "No goal");
  EXPECT_EQ(page.find("March").value, "2 books");

  fakes.library.errors["setReadingGoal"] = full;
  page.press("Set a Goal").sheet().act("goal", "lower").act("goal", "lower").press("Save");
  settle(page);
  EXPECT_TRUE(page.sheet().has("Problem: " + full.message));
  fakes.library.errors.clear();
  // The goal isn't chosen again after the failure: the sheet must have kept it. Two finished books
  // then make 20 percent, which is 2 of 10.
  page.sheet().press("Save");
  settle(page);
  EXPECT_EQ(page.find("Reading goal").value, "20 percent");
  page.press("Change Goal").sheet().press("Remove Goal");
  settle(page);
  EXPECT_EQ(stored.goal, std::nullopt);

  page.press("Winter, Finished 1 March 2024");
  EXPECT_EQ(top(), "work/" + book(900));
}

TEST_F(Sheets, ProgressIsSavedOnceThoughSharingTakesTwoTries) {
  // Captured by reference, so setting it anew further down turns the refusal into a success for
  // the same model.
  core::Result<void> answer = std::unexpected(core::CoreError::profile_required());
  std::vector<std::optional<std::string>> notes;
  const auto share = [&](const core::Id&, std::uint8_t, std::optional<std::string> note) -> core::Call<void> {
    // The comma notes the attempt before it answers, so a refused try is counted as well.
    return notes.push_back(std::move(note)), answer;
  };
  const auto update = std::make_shared<ProgressUpdateModel>(library, subjectOf(fakes.library.books[0]), 30, share);
  Probe page(Spacer().sheet(open.bind(), [&] { return ProgressUpdateSheet{update}; }));
  // The book stands at 30 and nothing was changed, so there is nothing to save. Further down, 281
  // characters are too many for a note and block the button again.
  EXPECT_FALSE(page.sheet().find("Save").enabled);
  page.sheet().press("Share with my followers").type("Note for your followers", std::string(281, 'a'));
  EXPECT_FALSE(page.sheet().find("Save and Share").enabled);
  page.close().sheet().press("Cancel");  // a note alone is asked about

  page.sheet().type("Note for your followers", " Halfway ").press("50 percent").press("Save and Share");
  settle(page);
  // The two halves succeed apart: 50 percent is stored, the note is not. The second press must
  // therefore only share, which the single setManualProgress and the two trimmed "Halfway" show.
  EXPECT_TRUE(page.sheet().text().contains("Saved, but not shared: "));
  answer = {};
  page.sheet().press("Save and Share");
  settle(page);
  EXPECT_FALSE(*open);
  EXPECT_EQ(fakes.library.asked("setManualProgress"), 1);
  EXPECT_EQ(fakes.reading_year.percents[fakes::id(1)], 50);
  EXPECT_EQ(notes, (decltype(notes){"Halfway", "Halfway"}));
}

TEST_F(Sheets, ANoteThatIsRefusedAfterItsSheetWasClosedIsThereAgain) {
  const auto share = [this](const core::Id&, std::uint8_t, const auto&) {
    return fakes.library.later("shareProgress", [] {});
  };
  // The sheet hangs on the library's own slot instead of a local flag, so a model whose note is
  // refused can put itself back there and reopen the sheet.
  auto& shown = library.get<ProgressUpdates>().open;
  shown = std::make_shared<ProgressUpdateModel>(library, subjectOf(fakes.library.books[0]), 30, share);
  Probe page(Spacer().sheet(shown.bind(), [](const auto& update) { return ProgressUpdateSheet{update}; }));
  page.sheet().press("Share with my followers").type("Note for your followers", "Halfway");
  // Holding the call keeps the share under way while Cancel closes the sheet. The refusal arrives
  // only after the release, when no sheet is open to show it.
  fakes.library.hold("shareProgress");
  fakes.library.errors["shareProgress"] = full;
  page.sheet().press("Save and Share").press("Cancel");
  settle(page);
  EXPECT_FALSE(page.hasSheet());
  fakes.library.release("shareProgress");
  // Waits for the post to be over; the page is then settled so that the sheet can come back before
  // it is looked for.
  loop.until([&] { return !library.get<Posts>().isWaiting(); });
  settle(page);
  ASSERT_TRUE(page.hasSheet());
  EXPECT_EQ(page.sheet().find("Note for your followers").value, "Halfway");
  EXPECT_TRUE(page.sheet().text().contains("Saved, but not shared: "));
}

TEST_F(Sheets, ANoteIsSharedWithWhereTheBookStandsByNowAndSetsItNotBack) {
  auto& progress = fakes.library.reading[fakes::id(1)].progress.emplace();
  std::vector<int> shared;
  const auto share = [&](const core::Id&, std::uint8_t percent, auto) -> core::Call<void> {
    return shared.push_back(percent), core::Result<void>();
  };
  const auto update = std::make_shared<ProgressUpdateModel>(library, subjectOf(fakes.library.books[0]), 30, share);
  library.get<ProgressUpdates>().open = update;
  update->share = true, update->note = "What a chapter!";
  // The model was made at 30 and the percentage wasn't touched by hand, so it follows the book to
  // 55 on a reload.
  progress.percent = 55, library.reload(), loop.run_steps();
  EXPECT_EQ(update->label(), "55%");
  progress.percent = 60;  // and on, while the note is finished
  // No reload tells the model of 60, so saving must look up the position itself. As the reader
  // chose no percentage, setManualProgress must not be called: it could put the book back to an
  // older place.
  update->saveAndShare([] {}), loop.run_steps();
  EXPECT_EQ(shared, std::vector{60});
  EXPECT_EQ(fakes.library.asked("setManualProgress"), 0);
}

TEST_F(Sheets, ProgressThatIsNotSavedStays) {
  // Made without a share function, the model offers no sharing.
  const auto update = std::make_shared<ProgressUpdateModel>(library, subjectOf(fakes.library.books[0]), std::nullopt);
  Probe page(Spacer().sheet(open.bind(), [&] { return ProgressUpdateSheet{update}; }));
  EXPECT_FALSE(page.sheet().has("Share with my followers"));
  fakes.library.errors["setManualProgress"] = full;
  // At "Finished" the save button is called "Mark as Read". After a refusal it has to be enabled
  // again for another try.
  page.sheet().press("Finished").press("Mark as Read");
  settle(page);
  EXPECT_TRUE(page.sheet().has("Problem: " + full.message));
  EXPECT_TRUE(page.sheet().find("Mark as Read").enabled);
}

TEST_F(Sheets, BookWhoseEndWasReachedCanBeMarkedAsRead) {
  // Makes a new model at each call, so it sees the status set just before. At an unchanged 100
  // percent the status decides: reading leaves something to save, read doesn't.
  const auto canMark = [&] { return ProgressUpdateModel(library, subjectOf(fakes.library.books[0]), 100).canSave(); };
  fakes.library.reading[fakes::id(1)].status = model::Shelf::reading;
  EXPECT_TRUE(canMark());
  fakes.library.reading[fakes::id(1)].status = model::Shelf::read;
  EXPECT_FALSE(canMark());
}

}  // namespace
