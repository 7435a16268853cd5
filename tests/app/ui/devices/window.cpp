/*
 * Runs the library window against a fake reader and checks what the user sees together with the
 * jobs the device client was given. Tests plug a reader in, act through the page or the model and
 * call settle() so that answers and redraws get through. Where the order of events matters, a
 * method of the fake library is held, so its answer stays out until it is released. The expected
 * job lists are exact and in order, so a chore that runs twice or too early fails the test.
 * Several tests also quit or start the program again while work is still open.
 */
#include "app/ui/devices/model.h"
#include "app/ui/library/calibre_import.h"
#include "app/ui/library/drags.h"
#include "app/ui/onboarding/model.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using Jobs = std::vector<std::string>;

// The whole window, with a Kobo that holds one book of the library and one of its own.
struct Devices : Screen {
  fakes::FakeDeviceClient& client = fakes.devices;
  DevicesModel& devices = library.get<DevicesModel>();
  Probe page{LibraryWindow{root}, {1500, 1000}};

  void settle() { Screen::settle(page); }
  // Plugs in the reader with two books, whose keys become "kobo/1" and "kobo/2" in the order in
  // which they are put.
  void plug() {
    client.plug("kobo", "Kobo");
    client.put("kobo", "The Salt Road", fakes::id(1));
    client.put("kobo", "Only Here");
    settle();
  }
  void open() {
    plug();
    page.press("sidebar-device-kobo");
    settle();
    // Drops the jobs of the arrival, so a test sees only what it causes itself.
    client.jobs.clear();
  }
  void inspect(const std::string& key) {
    devices.selectedBookKeys = Ids{key};
    library.navigation.showInspector = true;
    settle();
  }
  // Lets the held answers in and waits until the devices model has nothing running, follow-up work
  // included.
  void release(const std::string& method) {
    fakes.library.release(method);
    loop.until([&] { return !devices.running(); });
    settle();
  }
  std::string toast() const { return devices.toast ? devices.toast->message : ""; }
};

TEST_F(Devices, AReaderThatArrivesIsListedPulledAndAskedForHighlightsOnce) {
  page.press("All Devices");
  EXPECT_TRUE(page.text().contains("No e-reader connected"));
  plug();
  // The list comes first, then the highlights, and the pull into the library last.
  EXPECT_EQ(client.jobs, (Jobs{"listBooks kobo", "importHighlights kobo", "syncWithLibrary kobo"}));
  EXPECT_TRUE(page.text().contains("Only Here"));
  EXPECT_TRUE(page.has("Highlights: 0 new, 0 updated, 2 unchanged"));

  // One of the two books is already in the library, so only one is left to add.
  page.press("Add All to Library (1)");
  settle();
  EXPECT_EQ(toast(), "Added 1 book from Kobo to your library");
  EXPECT_EQ(client.jobs.back(), "importHighlights kobo");  // for those of this book
  EXPECT_FALSE(page.has("device-add-all-to-library"));
  computer.wait(6s);
  EXPECT_EQ(toast(), "");

  page.press("Eject");
  settle();
  EXPECT_TRUE(page.has("It's safe to unplug Kobo."));
}

TEST_F(Devices, WhatTwoLooksAtItsHighlightsHaveBroughtIsToldAsOne) {
  // Nine highlights stand for the 5 new and 4 unmatched ones that the first look reports.
  fakes.library.highlights.assign(9, {});
  client.of_import = {.added = 5, .unmatched = 4};
  open();
  EXPECT_TRUE(page.has("Highlights: 5 new, 0 updated, 0 unchanged · 4 not matched to a book"));
  client.of_import = {.updated = 3, .unchanged = 2};  // which knows the book that comes now
  fakes.library.highlights.resize(5);                 // and a sync has linked the fourth
  page.press("Add All to Library (1)");
  settle();
  EXPECT_EQ(client.jobs, (Jobs{"addAllToLibrary kobo", "importHighlights kobo"}));
  // The second look reports 3 updated and 2 unchanged, yet the line keeps its 5 new ones and only
  // loses the part about unmatched highlights.
  EXPECT_TRUE(page.has("Highlights: 5 new, 0 updated, 0 unchanged"));
}

TEST_F(Devices, OfBooksThatCanNotComeInWithoutTheServiceOnlyWhoAsksIsTold) {
  fakes.library.errors["backgroundSync"] = {.category = core::ErrorCategory::unavailable, .message = "Away."};
  library.sync.background(1s, [] {});
  plug();
  EXPECT_TRUE(std::ranges::count(client.jobs, "syncWithLibrary kobo"));
  // The pull that starts by itself fails in silence; the same failure is told once the user has
  // pressed the button.
  EXPECT_EQ(toast(), "");
  page.press("sidebar-device-kobo");
  settle();
  page.press("Add All to Library (1)");
  settle();
  EXPECT_EQ(toast(), "Stopped: Away");
}

// Builds its own AppModel without the fixture, because the reader and the failing sync have to be
// there before the program starts.
TEST(DevicesAtTheStart, NothingIsTakenFromAReaderBeforeTheLibraryIsHereAndAllAgainAfterTheServiceWasAway) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  Jobs& jobs = fakes.devices.jobs;
  const core::CoreError away{.category = core::ErrorCategory::unavailable, .message = "Away."};
  fakes.library.errors["sync"] = away;
  // Empties the library for the start and keeps the books for the last part of the test.
  const auto books = std::exchange(fakes.library.books, {});
  fakes.devices.plug("kobo", "Kobo");
  std::optional<AppModel> root(std::in_place, fakes.clients(), computer.surroundings());
  // Looks up the library on each call, as root is built anew below, and runs the loop often enough
  // for follow-up jobs to begin.
  const auto sync = [&] {
    root->library.peek()->sync.syncNow();
    for (int i = 0; i < 20; ++i) loop.run_steps();
  };
  sync();
  // The library is empty and its sync has failed, so the reader is listed and nothing more.
  EXPECT_EQ(jobs, Jobs{"listBooks kobo"});
  fakes.library.errors.clear();
  sync();
  EXPECT_EQ(jobs, (Jobs{"listBooks kobo", "importHighlights kobo", "syncWithLibrary kobo"}));
  fakes.library.errors["sync"] = away;
  sync();
  fakes.library.errors.clear();
  jobs.clear();
  sync();
  // A sync that works after a failed one repeats highlights and pull, but the list needs no second
  // reading.
  EXPECT_EQ(jobs, (Jobs{"importHighlights kobo", "syncWithLibrary kobo"}));

  root.emplace(fakes.clients(), computer.surroundings());  // somebody else signs in, with the reader still plugged in
  // Cleared after the new start, so the jobs that starting itself has caused are not counted.
  jobs.clear();
  sync();
  EXPECT_EQ(jobs, (Jobs{"importHighlights kobo", "syncWithLibrary kobo"}));

  // The sync fails here as well, but the books from before are enough for the pull to begin.
  fakes.library.books = books;  // a start at sea, where the library is the one from before
  fakes.library.errors["sync"] = away;
  root.emplace(fakes.clients(), computer.surroundings());
  jobs.clear();
  sync();
  EXPECT_EQ(jobs, (Jobs{"importHighlights kobo", "syncWithLibrary kobo"}));
}

TEST_F(Devices, BooksOfAReaderWaitForThoseThatAreOnTheirWayIntoTheLibraryAndMayBeTheSame) {
  const Jobs marks{"listBooks kobo", "importHighlights kobo"}, all{marks[0], marks[1], "syncWithLibrary kobo"};
  CalibreImportModel& calibre = library.get<CalibreImportModel>();
  Onboarding& onboarding = library.get<Onboarding>();
  fakes.calibre.libraries = {{"/calibre"}};
  fakes.library.errors["calibreLibraryInfo"] = {core::ErrorCategory::invalid_input, "That is no library."};
  // Each pair names the request to hold back and the action that starts it. While it is out, books
  // may still be coming that are the same as those on the reader.
  const std::pair<const char*, Action> ways[] = {
      {"importCalibreLibrary", [&] { calibre.start("/calibre", {}, false); }},
      {"calibreLibraryInfo", [&] { calibre.importFromCalibre(); }},
      {"importFile", [&] { library.imports.importFiles({"/books/a.epub"}); }},
      {"", [&] { library.account.user = model::Me{}; }}};
  for (const auto& [call, begin] : ways) {
    SCOPED_TRACE(call);
    // The reader has to leave first, so that plug() is an arrival again for each of the ways.
    client.unplug("kobo");
    settle();
    client.jobs.clear();
    fakes.library.hold(call);
    begin();
    settle();
    plug();
    // List and highlights go ahead at once; only the pull has to wait.
    EXPECT_EQ(client.jobs, marks);
    fakes.library.release(call);
    // An introduction that is still open also holds back the pull, so its steps are skipped.
    if (onboarding.isShown.peek()) onboarding.steps->skipAll();
    loop.until([&] { return client.jobs == all; });
    settle();
  }
}

TEST_F(Devices, AnImportThatBeginsPutsOffThePullThatRuns) {
  fakes.library.hold("syncWithLibrary");
  fakes.library.hold("importFile");
  plug();
  Jobs jobs{"listBooks kobo", "importHighlights kobo", "syncWithLibrary kobo"};
  EXPECT_EQ(client.jobs, jobs);
  library.imports.importFiles({"/books/a.epub"});
  library.reload();  // as a sync does, now and then
  // The pull's answer is still held, so the model can come to rest here only by giving the pull
  // up.
  loop.until([&] { return !devices.running(); });
  fakes.library.release("syncWithLibrary");
  settle();
  // Neither the reload nor the late answer may start the pull again while the import is running.
  EXPECT_EQ(client.jobs, jobs);
  fakes.library.release("importFile");
  jobs.push_back("syncWithLibrary kobo");
  loop.until([&] { return client.jobs == jobs; });
}

TEST_F(Devices, SwitchingOffThatBooksAreAddedEndsThePullThatAddsThem) {
  fakes.library.hold("syncWithLibrary");
  plug();
  page.press("sidebar-device-kobo");
  settle();
  client.jobs.clear();
  devices.setAutoAddBooks(false, "kobo");
  // The condition asks for one new pull and no other job, since the list was emptied before the
  // switch.
  loop.until([&] { return client.jobs == Jobs{"syncWithLibrary kobo"}; });  // which only counts them now
}

TEST_F(Devices, AReaderWhoseFilesCannotBeCopiedOffersToAddNone) {
  // Set before settle(), so the model never sees this reader with the capability.
  client.plug("boox", "BOOX").device.capabilities->read_books = false;
  client.put("boox", "Only There");
  settle();
  page.press("sidebar-device-boox");
  settle();
  inspect("boox/1");
  EXPECT_TRUE(page.has("Not in your library"));
  EXPECT_FALSE(page.text().contains("Add"));
  EXPECT_FALSE(page.has("device-auto-add-books"));
}

TEST_F(Devices, AChoreYieldsToASendAndGoesOnAfterwards) {
  fakes.library.hold("syncWithLibrary");
  fakes.library.hold("sendBooks");
  plug();
  // The reader reports itself busy with the pull, and the drop must be taken nonetheless.
  client.readers.at("kobo").device.busy = true;
  page.drop("sidebar-device-kobo", {.type = bookDrag, .text = book(2) + " " + book(3)});
  settle();
  EXPECT_TRUE(page.text().contains("Sending 2 books…"));
  // A second drop is refused while a send is running.
  EXPECT_ANY_THROW(page.drop("sidebar-device-kobo", {.type = bookDrag, .text = book(1)}));
  EXPECT_EQ(toast(), "Sending 2 books to Kobo…");

  devices.addToLibrary(devices.details->back(), "kobo");
  EXPECT_EQ(toast(), "Kobo is busy. Wait for the current operation to finish.");
  computer.wait(6s);
  // The refusal covers the progress for 6 s only, after which the send that still runs is shown
  // again.
  EXPECT_EQ(toast(), "Sending 2 books to Kobo…");
  fakes.library.release("syncWithLibrary");
  release("sendBooks");
  EXPECT_EQ(toast(), "Sent 2 books to Kobo");
  // The pull stands there twice because the send cut the first one short.
  EXPECT_EQ(client.jobs, (Jobs{"listBooks kobo", "importHighlights kobo", "syncWithLibrary kobo", "sendBooks kobo",
                               "syncWithLibrary kobo"}));
}

TEST_F(Devices, TheBarTellsOfAllBooksWhileOneOfThemIsConverted) {
  using Phase = model::Progress::Phase;
  client.of_send.push_back({Phase::converting, 3, 100});
  fakes.library.hold("sendBooks");
  plug();
  devices.send({fakes::id(2), fakes::id(3)}, "kobo");
  settle();
  // The client reports 3 of 100 for the book being converted, while the bar goes on counting books
  // and stays at 1 of 2.
  EXPECT_EQ(devices.activity->progress, (model::Progress{Phase::converting, 1, 2}));
}

TEST_F(Devices, BooksThatWereNotSentAreNamedOnTheirReadersPage) {
  open();
  client.plug("other", "Other");
  // Book 2 fails for its protection and books 1 and 3 for lack of space, so two of three share one
  // reason.
  fakes.library.books[1].protection = "adobe";
  for (const int book : {1, 3})
    client.unsent[fakes::id(book)] = model::device_problem(model::DeviceProblemKind::no_space, "not enough free space");
  settle();
  devices.send({fakes::id(1), fakes::id(2), fakes::id(3)}, "other");
  settle();
  EXPECT_EQ(toast(), "Sent 0 of 3 to Other. The device is full.");  // which is what most of them met
  const std::string line = "A Field Guide to Clouds: The device is full.";
  // The page still shows the other reader, which has nothing to do with this send.
  EXPECT_FALSE(page.has(line));
  page.press("sidebar-device-other");
  settle();
  EXPECT_TRUE(page.has(line));
}

TEST_F(Devices, ASendThatNeverAnswersEndsByCancelOrWithItsReader) {
  plug();
  // Never released in this test, so both sends have to end without an answer.
  fakes.library.hold("sendBooks");
  library.browse.selectedBooks = Ids{book(2)};
  settle();
  page.key("Ctrl+Shift+D");
  settle();
  page.press("Cancel");
  settle();
  // Whoever cancels knows it already, so no message is left behind.
  EXPECT_FALSE(devices.activity || devices.toast || devices.lastError);

  page.key("Ctrl+Shift+D");
  settle();
  client.unplug("kobo");
  // After the reader has gone, the send gets this long to answer before the model ends it itself.
  computer.wait(DevicesModel::lastWordsTime);
  EXPECT_EQ(toast(), "The device was disconnected.");
  EXPECT_FALSE(devices.activity || devices.lastError);
}

TEST_F(Devices, LeavingAsksWhileBooksAreBeingSentAndGoesOnWhenTheyAreThere) {
  plug();
  fakes.library.hold("sendBooks");
  devices.send({fakes::id(2), fakes::id(3)}, "kobo");
  settle();
  std::optional<bool> left;
  // The variable stays empty as long as the program has not decided, which is different from a
  // refusal to leave.
  const auto leave = [&] { root.quit([&](bool mayLeave) { left = mayLeave; }), settle(); };
  leave();
  EXPECT_FALSE(left);
  page.sheet().press("Keep Sending");
  settle();
  // Keeping on answers the quit with false and leaves the send untouched.
  EXPECT_EQ(left, false);
  EXPECT_TRUE(devices.activity);

  left = std::nullopt;
  leave();
  // Nobody answers the question this time: the end of the send settles it and lets the program go.
  release("sendBooks");
  computer.wait(LibraryModel::sendTime);
  EXPECT_EQ(left, true);
}

TEST_F(Devices, ASendThatFailsCallsOffNoQuitOfWhoWouldLeaveIt) {
  plug();
  fakes.library.hold("sendBooks");
  fakes.library.hold("importCalibreLibrary");
  // This send is going to fail, while an import gives a second reason to stay.
  client.unsent[fakes::id(2)] = model::device_problem(model::DeviceProblemKind::disconnected, "gone");
  devices.send({fakes::id(2)}, "kobo");
  library.get<CalibreImportModel>().start("/calibre", {}, false);
  settle();
  std::optional<bool> left;
  root.quit([&](bool mayLeave) { left = mayLeave; });
  settle();
  EXPECT_TRUE(page.sheet().text().contains("Books are still being sent"));
  page.sheet().press("Leave Anyway");
  settle();
  release("sendBooks");
  // Empty means undecided. A false here would mean that the failed send had called off the quit,
  // although the user had already chosen to leave.
  EXPECT_FALSE(left);
  // Each kind of open work asks its own question, so the import still needs an answer.
  EXPECT_TRUE(page.sheet().text().contains("Books are still being added")) << page.dump();
  page.sheet().press("Leave Anyway");
  settle();
  computer.wait(LibraryModel::sendTime);
  EXPECT_EQ(left, true);
}

TEST_F(Devices, WhatIsTypedIntoABooksFormAsTheReaderLeavesIsSavedBeforeAnythingIsAsked) {
  open();
  inspect("kobo/1");
  page.press("Edit Details…").sheet().type("Title", "The Salt Way");
  // The first save stays out while more is typed, so the later text has to be saved after it.
  fakes.library.hold("updateMetadata");
  std::optional<bool> left;
  root.quit([&](bool mayLeave) { left = mayLeave; });
  settle();
  page.sheet().type("Title", "The Salt Ways");
  fakes.library.release("updateMetadata");
  // The form may have closed by now, so the editor is looked at only if there still is one.
  loop.until([&] { return !devices.editing.peek() || !devices.editing.peek()->editor->isSaving; });
  settle();
  computer.wait(LibraryModel::sendTime);
  settle();
  EXPECT_EQ(left, true) << (page.hasSheet() ? page.sheet().text() : "");
  EXPECT_EQ(fakes.library.books[0].metadata.title, "The Salt Ways");
}

TEST_F(Devices, WhoLeavesSavesNothingThatWasOnlyFoundAgainInABooksForm) {
  open();
  inspect("kobo/1");
  page.press("Edit Details…").sheet().type("Title", "The Salt Way");
  // Gives the form time to put its text among the drafts before the second program looks for it.
  computer.wait(1s), settle();
  fakes.library.books[0].metadata.title = "The Salt Road, revised";  // on another computer
  // A second start on the same fakes, which finds the draft that the first one has left.
  AppModel next(fakes.clients(), computer.surroundings());
  LibraryModel& there = *next.library.peek();
  there.navigation.goTo({}), loop.run_steps();
  there.get<DevicesModel>().edit({.library_book_id = fakes::id(1)}, "kobo"), loop.run_steps();
  EXPECT_EQ(there.get<DevicesModel>().editing.peek()->editor->draft->title, "The Salt Way");
  std::optional<bool> left;
  next.quit([&](bool mayLeave) { left = mayLeave; });
  // No page shows this second program, so the loop is stepped by hand.
  for (int i = 0; i < 20; ++i) loop.run_steps();
  computer.wait(LibraryModel::sendTime);
  for (int i = 0; i < 20; ++i) loop.run_steps();
  EXPECT_EQ(left, true);
  // Saving the found draft without being asked would overwrite the newer title from the other
  // computer.
  EXPECT_EQ(fakes.library.books[0].metadata.title, "The Salt Road, revised");
  EXPECT_EQ(fakes.drafts.kept.size(), 1u) << "it waits for the next form";
}

TEST_F(Devices, TheQuestionWarnsOfTheOnlyCopyAndItsYesCountsUnderAChore) {
  open();
  // One of these books is in the library and the other only on the reader, so the warning counts
  // one.
  devices.selectedBookKeys = Ids{"kobo/1", "kobo/2"};
  settle();
  page.press("Remove…");
  EXPECT_TRUE(page.sheet().text().contains("1 of these books isn't in your library, so no copy is left."));
  client.readers.at("kobo").books[0].read_only_reason = "It sticks.";
  // Keeps a chore running on the reader while the question is answered, and the answer must still
  // count.
  fakes.library.hold("listBooks");
  devices.listBooks("kobo");
  page.sheet().press("Remove from Kobo");
  settle();
  // The book that could be removed is gone, while the one that stuck is named with its reason.
  EXPECT_FALSE(page.text().contains("Only Here"));
  EXPECT_TRUE(page.has("The Salt Road: The device didn't respond. io: stuck"));

  client.stuck = model::device_problem(model::DeviceProblemKind::unsupported, "operation not supported by this device");
  devices.requestDelete({"kobo/1"});
  settle();
  page.sheet().press("Remove from Kobo");
  settle();
  EXPECT_TRUE(page.has("The Salt Road: This book can only be removed on the reader itself."));
}

TEST_F(Devices, ABookOfALikeNameIsNotCalledKeptAndCanBeAdded) {
  open();
  inspect("kobo/1");
  page.press("Remove…");
  EXPECT_TRUE(page.sheet().text().contains("stays in your library"));
  page.sheet().press("Cancel");
  fakes::FakeDeviceClient::Book& book = client.readers.at("kobo").books[0];
  // Turns the firm link to the library book into a mere likeness. The link is taken out in the
  // same step, so the book no longer counts as a copy.
  book.possible_book = {*std::exchange(book.library_book_id, {})}, book.is_kept = false;
  devices.listBooks("kobo");
  settle();
  // None of these may appear, as they hold only for a book that is surely in the library.
  for (const char* ofACopy : {"In your library", "Edit Details…", "Mark as Read"})
    EXPECT_FALSE(page.text().contains(ofACopy)) << ofACopy;
  page.press("Remove…");
  EXPECT_TRUE(page.sheet().text().contains("so this may be the only copy."));
  page.sheet().press("Cancel");
  devices.requestDelete(
      {.book_id = fakes::id(1), .device_id = "kobo", .device_key = "kobo/1"});  // from the book's page
  settle();
  EXPECT_TRUE(page.sheet().text().contains("so this may be the only copy."));
  page.sheet().press("Cancel");
  page.press("Add to Library");
  settle();
  EXPECT_EQ(toast(), "Added “The Salt Road” to your library");
}

TEST_F(Devices, EditedDetailsAreNotThrownAwayAndGoToTheReaderTheyWereOpenedFrom) {
  open();
  inspect("kobo/1");
  page.press("Edit Details…").sheet().type("Title", "The Salt Way").press("Done");
  // Leaving the question about the reader must bring back the form with its new title, which Save
  // then finds.
  page.sheet().press("Cancel");
  client.plug("other", "Other");
  settle();
  // The form was opened from Kobo, so selecting another reader must not change where the title
  // goes.
  devices.selectedID = "other";
  settle();
  page.sheet().press("Save");
  settle();
  page.sheet().press("Update on Kobo");
  settle();
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(client.readers.at("kobo").books[0].title, "The Salt Way");
}

TEST_F(Devices, WhereABookCannotBeReplacedItIsSentAgain) {
  open();
  client.readers.at("kobo").books[0].can_update_in_place = false;
  // The fake was changed behind the model's back, so it has to announce that itself.
  client.changed();
  inspect("kobo/1");
  client.jobs.clear();
  page.press("Send to Kobo");
  settle();
  // Only the first job is compared, as the send may be followed by chores.
  EXPECT_EQ(client.jobs.at(0), "sendBooks kobo");
}

TEST_F(Devices, ABookAtItsEndIsOfferedToBeMarkedAsRead) {
  open();
  client.readers.at("kobo").books[0].progress = model::progress_view({.reached_end = true}, "Kobo");
  client.changed();
  inspect("kobo/1");
  ASSERT_TRUE(page.has("device-book-mark-read-prompt"));
  page.press("Mark as Read");
  settle();
  // The exact list shows that marking one book needs one job, which names both the reader and the
  // book's key.
  EXPECT_EQ(client.jobs, Jobs{"markReadOnDevice kobo kobo/1"});
  EXPECT_TRUE(page.text().contains("Read in your library"));
}

TEST_F(Devices, TheLibraryAsksWhereItsBooksAreOnlyWhileItShowsThat) {
  plug();
  library.browse.layout = Browse::Layout::table;
  settle();
  // The table alone doesn't ask; the column that shows the places does, and then exactly once.
  EXPECT_EQ(fakes.library.asked("presence"), 0);
  page.contextMenu("Title").press("On Device");
  settle();
  EXPECT_EQ(fakes.library.asked("presence"), 1);
  EXPECT_TRUE(page.text().contains("On Kobo"));

  // The title now differs from the one on the reader, which is why the form offers an update.
  fakes.library.books[0].metadata.title = "The Salt Way";
  library.reload();
  library.editing.editDetails(fakes::id(1));
  settle();
  page.press("Update");
  settle();
  EXPECT_EQ(toast(), "Updated on Kobo. Reading progress is kept.");
  // Once the reader has the new title, the offer has to go.
  EXPECT_FALSE(page.has("Update"));
}

TEST_F(Devices, AMenuSaysWhyAReaderCannotTakeTheBooks) {
  plug();
  // The second book is protected, so the entry for the reader stays in the menu but can't be
  // chosen.
  fakes.library.books[1].protection = "adobe";
  library.navigation.openBook(fakes::id(2));
  settle();
  EXPECT_TRUE(page.text().contains("Not on Kobo"));
  page.menu("Send");
  settle();
  EXPECT_FALSE(page.menu().item("Send to Kobo").enabled);
}

TEST_F(Devices, ColumnsAreSwitchedInTheToolbarAndKept) {
  open();
  page.menu("Columns").press("Size");
  EXPECT_TRUE(page.has("Size"));
  EXPECT_TRUE(computer.kept.contains("-format,size")) << computer.kept;
}

TEST_F(Devices, ToastsStandAboveOneAnother) {
  // Even a send without books or reader raises the device toast, whose place is needed below.
  devices.send({}, "");
  library.toasts.info("Something else", "other");
  settle();
  page.wait(2s);
  const Rect upper = page.place("device-toast"), lower = page.all("toast").back().place;
  // The lower edge of the device toast may touch the other toast but not overlap it.
  EXPECT_LE(upper.y + upper.h, lower.y);
}

TEST_F(Devices, APageSaysWhyThereAreNoReaders) {
  // The error is set after the program has started, so watch() is called to run into it.
  fakes.library.errors["startDevices"] = {.message = "the disk is full"};
  devices.watch();
  page.press("All Devices");
  settle();
  EXPECT_TRUE(page.text().contains("(the disk is full)"));
}

}  // namespace
}  // namespace app
