/*
 * Drives a whole window over fake services through the end of one reader's account and the start
 * of the next, and checks what is kept, what is dropped and what is asked first. A test begins
 * with a reader signed in, ends that by a sign-out or by a sign-in that lapses, and then lets the
 * same or another person in through the form. Where another person comes, the fakes' data has to
 * be swapped before that sign-in, or it would load the first reader's things again. Calls held at
 * the fakes keep work unanswered across the change, and releasing them shows what a late answer
 * does.
 */
#include <chrono>

#include "app/ui/library/leave_question.h"
#include "app/ui/reader/model.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/model.h"
#include "app/ui/social/report.h"
#include "core/model/account/session.h"
#include "tests/app/ui/screen.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct AccountChange : Screen {
  // Any of these on screen after the change counts as a leak. They are looked for as parts of the
  // whole text, so nothing that the second reader gets may contain one: a book called "Study in
  // Red" would fail through "Study".
  static constexpr const char* of_first[] = {"The Salt Road", "Winter Light", "Clouds", "Ann Lee", "Bo Berg", "Cora",
                                             "River Saga",    "Fantasy",      "Study",  "weather", "At Sea",  "Ada"};
  // Held by pointer so that it can be built in the constructor's body, after the fakes have got
  // their shelf and name.
  std::unique_ptr<Probe> window;

  AccountChange() {
    fakes.library.shelves = {{fakes::id(50), "At Sea", "tag:sea", {}}};
    fakes.core.account.display_name = "Ada";
    window = std::make_unique<Probe>(LibraryWindow{root}, Size{1200, 760});
    // The library model comes from the base and is older than the shelf set above, so it has to
    // read again before a test relies on that shelf.
    root.library->reload();
    settle(*window);
  }

  // Changes only what the fakes hold; models that are loaded keep the first reader's data until
  // they read again. The new id makes this another account, so a test that signs in without
  // calling this gets the first reader back.
  void second() {  // has the computer now
    model::BookSummary book;
    book.id = fakes::id(9);
    book.metadata.title = "Night Trains";
    fakes.library.books = {book};
    fakes.library.shelves.clear();
    fakes.core.account.id = fakes::id(501);
    fakes.core.account.display_name = "Ben";
  }

  // An open sheet has its own text, which is added so that a question or a form can't hide a leak.
  std::string shown() const { return window->text() + (window->hasSheet() ? window->sheet().text() : ""); }
  // Looks at the window between all steps of the loop.
  void look(int turns = 40) {
    window->settle();
    const std::string now = shown();
    for (const char* text : of_first) EXPECT_FALSE(now.contains(text)) << text << '\n' << window->dump();
    // Posting the next look, instead of looping here, lets other queued steps run in between.
    // look(40) checks 41 times, for turns 40 down to 0, and the chain ends at the first failure so
    // that one leak doesn't fill the output with dumps.
    if (turns && !HasFailure()) loop.post([this, turns] { look(turns - 1); });
  }
  // The first chain of looks runs during the wait, the second after it. Without the last line the
  // looks posted by the second would be left over for whatever the test does next.
  void lookOn(std::chrono::milliseconds time) {
    look();
    computer.wait(time);
    look();
    loop.run_steps();
  }

  // Reports one end twice, first through the account fake and then as a refused call. The window
  // settles in between, so the second report comes when the first has already been dealt with.
  void endSignIn() {  // nobody asked for it, and several meet it
    fakes.account.end_sign_in();
    settle(*window);
    root.presentError({.category = core::ErrorCategory::unauthenticated, .message = "not signed in"});
    settle(*window);
  }

  // Returns before the sign-in is complete: a caller has to let the loop run before it uses the
  // new library. The posted step checks for a library because the sign-in may not have brought one
  // by then.
  void signIn() {
    root.auth->show(AuthModel::Screen::signIn);
    root.auth->email = "ben@example.org";
    root.auth->password = "Trains at night 7";
    root.auth->submit();
    loop.post([this] {  // after its answer
      if (root.library) root.library->navigation.goTo({});
    });
  }
};

TEST_F(AccountChange, NothingOfTheFirstReaderIsSeenByTheSecond) {
  // All that may hold on to something: a page, a search, a selection, an open reader, messages, a question.
  root.auth->email = "ada@example.org";  // from signing in
  root.library->navigation.selection = SidebarItem{SidebarItem::author, "Ann Lee"};
  settle(*window);
  root.library->browse.selectedBooks = Ids{book(1)};
  root.library->navigation.showInspector = true;
  // Held here beyond the sign-out, so that isClosed can still be read when the library has let go
  // of it.
  const auto reader = root.library->reader(fakes::id(2));
  root.library->toasts.info("Added “Winter Light”", "one");
  root.library->toasts.failure({.message = "Couldn't change “The Salt Road”."});
  root.library->account.presentError(
      {.category = core::ErrorCategory::internal, .message = "“Winter Light” is damaged."});
  settle(*window);
  // Without this, the looks below could pass merely because nothing of the first reader was ever
  // on screen.
  ASSERT_TRUE(shown().contains("The Salt Road"));

  // This hold lasts through both accounts. The first reader's sync is unanswered when the account
  // goes, and the second reader's own sync is still running when the books are checked.
  fakes.library.hold("sync");
  root.library->sync.syncNow();
  root.library->account.signOut();
  loop.run_steps();
  second();
  lookOn(1s);
  EXPECT_EQ(root.phase, AppModel::Phase::signedOut);
  EXPECT_TRUE(reader->isClosed);
  EXPECT_FALSE(fakes.core.is_signed_in);
  EXPECT_EQ(root.auth->email, "");

  signIn();
  lookOn(1s);
  EXPECT_TRUE(root.library->sync.isSyncing);
  // The books are shown although the sync is still held, so the window doesn't wait for it.
  EXPECT_TRUE(window->text().contains("Night Trains")) << window->dump();
  // The swap of the fakes sets no email, so this is the address typed into the form.
  EXPECT_EQ(root.library->account.user->email, "ben@example.org");
  fakes.library.release("sync");
}

TEST_F(AccountChange, ASignInThatEndedByItselfLeavesNothingToAnother) {
  // Two texts are left unsaved, an edit of a book and the note of a report. Neither brings up a
  // question when the sign-in ends: the edit must not be sent under the second reader, and the
  // report stays among the drafts under its own key.
  root.library->browse.selectedBooks = Ids{book(1)};
  root.library->editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = "The Salt Road, signed"; });
  root.library->get<SocialModel>().report(model::ReportTargetType::list, "7", "it");
  root.library->get<SocialModel>().reportForm->note = "It begins";
  settle(*window);
  endSignIn();
  EXPECT_EQ(root.auth->screen, AuthModel::Screen::signIn);
  EXPECT_TRUE(window->text().contains("Your sign-in has ended.")) << window->dump();
  EXPECT_FALSE(window->hasSheet()) << "nothing stands before the page";
  second();
  lookOn(1s);
  fakes.library.hold("sync");
  signIn();
  lookOn(1s);
  EXPECT_TRUE(window->text().contains("Night Trains")) << window->dump();
  EXPECT_EQ(fakes.library.asked("updateMetadata"), 0) << "the first reader's edit is none of the second's books";
  EXPECT_TRUE(fakes.drafts.kept.contains("report/7")) << "the first reader may come back to it";
  fakes.library.release("sync");
}

TEST_F(AccountChange, WhoComesBackAfterAYearIsToldWithWhichEmail) {
  fakes.core.account.email = "ada@example.org";
  library.account.refreshUser();
  settle(*window);
  // Each call plays another start of the program: new models over the same clients and the same
  // computer. What such a model knows at once has to come from what was kept outside the earlier
  // ones.
  const auto start = [this] { return std::make_unique<AppModel>(fakes.clients(), computer.surroundings()); };
  // With "me" failing, the new start can't learn the email from the service and has to use the one
  // kept from before.
  fakes.library.errors["me"] = {.category = core::ErrorCategory::unauthenticated, .message = "session expired"};
  const auto later = start();
  fakes.account.end_sign_in();
  loop.run_steps();
  EXPECT_EQ(later->auth->email, "ada@example.org") << "though nothing was answered since the start";
  const auto again = start();
  EXPECT_EQ(again->auth->screen, AuthModel::Screen::signIn);
  EXPECT_EQ(again->auth->email, "ada@example.org");

  fakes.library.errors.clear();
  signIn();
  settle(*window);
  root.signOut();
  settle(*window);
  // A sign-out that was asked for forgets the email and leads to the welcome page, unlike the end
  // above, which keeps it and leads to the sign-in form.
  const auto next = start();
  EXPECT_EQ(next->auth->screen, AuthModel::Screen::welcome);
  EXPECT_EQ(next->auth->email, "");
}

TEST_F(AccountChange, FilesOnTheirWayWaitForTheirReader) {
  const core::Id first = fakes.core.account.id;
  fakes.library.hold("importFile");
  // Files go one at a time: the first is held, so the second hasn't been asked for yet. The count
  // of calls therefore tells where the second is: 1 while it waits, 2 once it has been sent.
  library.imports.importFiles({"/books/one.epub", "/books/two.epub"});
  settle(*window);
  endSignIn();
  second();
  fakes.core.is_signed_in = true;  // the window hears of it later
  fakes.library.release("importFile");
  loop.until([&] { return library.imports.importing.peek()->done == 1; });
  settle(*window);
  signIn();
  // A minute gives a timer that might send the second file the chance to do so under the wrong
  // reader.
  computer.wait(1min);
  EXPECT_EQ(fakes.library.asked("importFile"), 1);
  endSignIn();
  // An empty id must not pass for the first reader's. The count stays at 1 here and rises only
  // after the id is back and refreshUser has read it.
  fakes.core.account.id = {};  // the service doesn't say yet who comes
  signIn();
  computer.wait(1min);
  EXPECT_EQ(fakes.library.asked("importFile"), 1);
  fakes.core.account.id = first;
  root.library->account.refreshUser();
  computer.wait(1min);
  EXPECT_EQ(fakes.library.asked("importFile"), 2);
}

TEST_F(AccountChange, ANoteTypedWhenTheSignInEndsIsStoredThoughSomebodyElseComes) {
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  settle(*window);
  // Offsets 9 and 19 cut "dark night" out of the sentence, the end not included. The last argument
  // opens the new highlight for editing, which the note below needs.
  reader->highlight({.segment_text = "It was a dark night.", .start = 9, .end = 19}, {}, true);
  settle(*window);
  reader->note = "Or was it?";
  endSignIn();
  // Editing is still open after the end itself. By the close of the test the reader is closed and
  // the note is stored, though nothing was called to save it.
  EXPECT_TRUE(*reader->editing);
  second();
  signIn();
  settle(*window);
  EXPECT_EQ(fakes.library.highlights.back().note, "Or was it?");
  EXPECT_TRUE(*reader->isClosed);
}

TEST_F(AccountChange, ALibraryThatTheServiceNamesLateIsReadAnew) {
  root.signOut();
  settle(*window);
  // Keeps the id for later and leaves an empty one in the fake. Together with the failing "me"
  // this gives a library that works without knowing whose it is.
  const core::Id known = std::exchange(fakes.core.account.id, {});
  fakes.library.errors["me"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  signIn();
  settle(*window);
  const auto now = root.library.peek();
  now->browse.query = "typed";
  EXPECT_FALSE(*now->account.id);

  fakes.library.errors.clear();
  fakes.core.account.id = known;
  // The count is taken before syncNow because that one call leads to two syncs: the one asked for,
  // and another when the id has become known. The library object stays the same throughout, so
  // what was typed into it isn't lost by a replacement.
  const int syncs = fakes.library.asked("sync");
  now->sync.syncNow();
  settle(*window);
  EXPECT_EQ(now->account.id, known);
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 2) << "what was edited before";
  EXPECT_EQ(root.library.peek(), now);
}

TEST_F(AccountChange, AWrongClockIsToldOnceThoughNobodyAsked) {
  const core::CoreError clock{.category = core::ErrorCategory::unavailable, .cause = core::Cause::wrong_clock};
  // The same error comes twice. The first pass sets lastError, and after dismissError the second
  // leaves it empty, so dismissing the error doesn't make it news again.
  for (const bool isNews : {true, false}) {
    root.presentError(clock, true);
    EXPECT_EQ(bool(root.lastError), isNews);
    root.dismissError();
  }
}

TEST_F(AccountChange, ARefusalWhileTheSignInHoldsIsAnErrorLikeOthers) {
  core::CoreError refused{.category = core::ErrorCategory::unauthenticated, .message = "Refused."};
  // The fake account is still signed in, so this refusal doesn't end anything. With true as the
  // second argument it is dropped; without it, lastError is set and the phase stays ready. A
  // further message is joined to an unread one after a blank line.
  root.presentError(refused, true);
  EXPECT_FALSE(root.lastError);
  root.presentError(refused);
  EXPECT_EQ(root.lastError->message, "Refused.");
  EXPECT_EQ(root.phase, AppModel::Phase::ready);
  refused.message = "The other one, too.";
  root.presentError(refused);
  EXPECT_EQ(root.lastError->message, "Refused.\n\nThe other one, too.") << "nobody has read the first";
}

TEST_F(AccountChange, WhoIsSignedInIsReadInSilence) {
  // An internal error is used because it says neither that the computer is offline nor that the
  // sign-in has ended, and even so it must not reach lastError.
  fakes.library.errors["me"] = {.category = core::ErrorCategory::internal, .message = "Broken."};
  library.account.refreshUser();
  settle(*window);
  EXPECT_FALSE(root.lastError);
}

TEST_F(AccountChange, TheSameReaderFindsAnEditAgain) {
  root.library->browse.selectedBooks = Ids{book(1)};
  root.library->editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = "The Salt Road, signed"; });
  endSignIn();
  signIn();
  settle(*window);
  computer.wait(1s);
  // Has to stop the test when it fails: library refers to the first model, and the checks below
  // would then say nothing about the one in use.
  ASSERT_EQ(root.library.peek().get(), &library);
  EXPECT_EQ(library.editing.editor->draft->title, "The Salt Road, signed");
  EXPECT_EQ(library.browse.selectedBooks, Ids{book(1)});
}

// Work that is never finished: the callback reports something unsaved whenever it is asked, so
// leaving needs the reader's consent. It holds its own copy of the words because it outlives the
// constructor.
struct Sending : AccountModel {
  explicit Sending(LibraryModel& library) {
    const LeaveWords words{"Books are still being sent", "Stay", "Leave Anyway"};
    library.get<LeaveQuestion>().addWork(
        [words] { return std::optional(Unsaved{"They would have to be sent again.", {}, words}); });
  }
};

TEST_F(AccountChange, WhatIsHalfWrittenWaitsForItsReaderWhoQuitsAfterTheSignInHasEnded) {
  root.library->browse.selectedBooks = Ids{book(1)};
  root.library->editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = ""; });  // can't be saved
  library.get<Lists>().edit({}), settle(*window);
  window->sheet().type("Description", "It begins");
  // The first get creates the model, and its constructor registers the work; nothing else has to
  // be called.
  library.get<Sending>();
  endSignIn();
  bool has_quit = false;
  root.quit([&](bool may_quit) { has_quit = may_quit; });
  settle(*window);
  EXPECT_TRUE(window->sheet().text().contains("Books are still being sent")) << "but nobody could reach the forms";
  window->sheet().press("Leave Anyway");
  loop.until([&] { return has_quit; });

  fakes.core.is_signed_in = true;
  // This model shares only the clients and the computer with root, as after a restart. The empty
  // title, which can't be saved, and the text typed into the list's form can therefore come only
  // from the kept drafts.
  AppModel next(fakes.clients(), computer.surroundings());
  LibraryModel& again = *next.library.peek();
  again.navigation.goTo({}), loop.run_steps();
  again.browse.selectedBooks = Ids{book(1)};
  EXPECT_EQ(again.editing.editor->draft->title, "");
  again.get<Lists>().edit({});
  EXPECT_EQ(again.get<Lists>().editor.peek()->description, "It begins");
}

TEST_F(AccountChange, AnEmptyLibraryIsNotAnnouncedBeforeItWasRead) {
  root.library->account.signOut();
  computer.wait(1s);
  window->settle();
  // The fake does have books. While their reading is held the window can't know that, so it must
  // not call the library empty.
  fakes.library.hold("browse");
  signIn();
  computer.wait(1s);
  window->settle();
  EXPECT_FALSE(window->text().contains("Your library starts here")) << window->dump();
  fakes.library.release("browse");
}

TEST_F(AccountChange, NorBeforeTheFirstSyncHasBroughtItHere) {
  root.library->account.signOut();
  computer.wait(1s);
  fakes.library.books.clear();
  // Reading the books succeeds here and finds none, but with the first sync held that proves
  // nothing yet, and the window has to say that it is still fetching.
  fakes.library.hold("sync");
  signIn();
  computer.wait(1s);
  window->settle();
  EXPECT_TRUE(window->text().contains("Fetching your library")) << window->dump();
  fakes.library.books = fakes::three_books();
  fakes.library.release("sync");
  // Checked at every turn until a book shows, as the wrong text could flash up between the end of
  // the sync and the next reading of the books.
  loop.until([&] {
    window->settle();
    EXPECT_FALSE(window->text().contains("Your library starts here"));
    return window->text().contains("The Salt Road");
  });
}

TEST_F(AccountChange, NorWhenTheFirstSyncFails) {
  root.library->account.signOut();
  computer.wait(1s);
  fakes.library.books.clear();
  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  signIn();
  computer.wait(1s);
  settle(*window);
  EXPECT_TRUE(window->text().contains("Couldn't fetch your library")) << window->dump();
  fakes.library.errors.clear();
  // The library really is empty in this test, so the announcement is due as soon as a sync has
  // succeeded.
  window->press("Try Again");
  settle(*window);
  EXPECT_TRUE(window->text().contains("Your library starts here")) << window->dump();
}

TEST_F(AccountChange, WhoSignsOutWhereNobodyCanSignInIsAsked) {
  fakes.live.set(model::LiveState::offline);
  fakes.library.errors["backgroundSync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  root.library->sync.background(1s, [] {});
  settle(*window);
  // "Stay" has to leave everything as it was: the second round finds the library still there and
  // is asked again. Only the second answer ends the account.
  for (const char* answer : {"Stay", "Sign Out Anyway"}) {
    root.library->account.signOut();
    settle(*window);
    ASSERT_TRUE(window->hasSheet());
    EXPECT_TRUE(root.library.peek());
    window->sheet().press(answer);
    settle(*window);
  }
  EXPECT_FALSE(root.library.peek());
}

TEST_F(AccountChange, WhatEndsLaterSaysNothing) {
  // Two deletions are left in different states. The first shows its toast and is set to fail when
  // it is committed; the second is held without an answer. Both end after their account has gone,
  // and neither may put a toast before the next reader.
  root.library->edits.requestDelete({fakes::id(1)});
  settle(*window);
  ASSERT_TRUE(root.library->toasts.current);
  fakes.undo.commit_failure = {"“The Salt Road” couldn't be deleted."};
  fakes.library.hold("deleteBooksUndoable");
  root.library->edits.requestDelete({fakes::id(2)});
  root.library->account.signOut();
  loop.run_steps();
  second();
  computer.wait(1s);
  signIn();
  fakes.library.release("deleteBooksUndoable");
  lookOn(1s);
  EXPECT_EQ(root.phase, AppModel::Phase::ready);
  EXPECT_FALSE(root.library->toasts.current);
}

// Whatever is on its way when the account goes: no flag stays set, and all of it works for the next reader.
TEST_F(AccountChange, NothingWaitsOn) {
  // Pairs a call of the library fake with an act that leads to it, often indirectly: reload serves
  // for both authors and collections. The acts read root.library when they run, so each round
  // reaches the library of that round.
  const std::pair<const char*, std::function<void()>> waits[] = {
      {"me", [&] { root.library->account.refreshUser(); }},
      {"browse", [&] { root.library->browse.query = "salt"; }},
      {"browseGrouped", [&] { root.library->browse.groupBy = model::GroupKey::tag; }},
      {"authors", [&] { root.library->reload(); }},
      {"collections", [&] { root.library->reload(); }},
      {"sync", [&] { root.library->sync.syncNow(); }},
      {"queryBooks", [&] { root.library->sync.settle(); }},
      {"backgroundSync", [&] { root.library->sync.background(1s, [] {}); }},
      {"retryParked", [&] { root.library->sync.retryParked(); }},
      {"importFile", [&] { root.library->imports.importFiles({"/a.epub", "/b.epub"}); }},
      {"setTag", [&] { root.library->edits.addTag("north", fakes::id(2)); }},
      {"createShelf", [&] { root.library->edits.createShelf("North", "tag:north", [](const auto&) {}); }},
      {"deleteBooksUndoable", [&] { root.library->edits.requestDelete({fakes::id(1)}); }},
  };
  for (const auto& [method, begin] : waits) {
    SCOPED_TRACE(method);
    // The fake counts calls over the whole test, so a round compares with the count before its own
    // act. That also catches an act that no longer leads to its call.
    const int asked = fakes.library.asked(method);
    fakes.library.hold(method);
    begin();
    computer.wait(1s);
    EXPECT_GT(fakes.library.asked(method), asked) << "nothing was waiting";
    root.library->account.signOut();
    if (const auto leaving = root.library.peek()) leaving->get<LeaveQuestion>().answer(true);  // files are on their way
    computer.wait(1s);
    EXPECT_EQ(root.phase, AppModel::Phase::signedOut);
    EXPECT_FALSE(root.auth->busy);
    // Released after the sign-out is complete, so that the answer meets an account that has gone,
    // and before signIn, which may need the same call itself.
    fakes.library.release(method);
    signIn();
    computer.wait(1s);
    EXPECT_TRUE(root.library->account.user);
    EXPECT_FALSE(root.library->browse.isLoading || root.library->sync.isSyncing || root.library->imports.importing);
    EXPECT_EQ(root.library->browse.books->size(), fakes.library.books.size());
    EXPECT_FALSE(root.library->browse.authors->empty() || root.library->browse.collections->empty());
  }
}

TEST_F(AccountChange, TheAccountGoesAfterTheLastPlacesAreSaved) {
  const auto reader = root.library->reader(fakes::id(1));
  reader->open();
  settle(*window);
  ASSERT_TRUE(reader->book.get());
  computer.wait(5s);
  reader->next();
  // Turning the page has left a place to save. While flush is held signOut must not be asked for,
  // since the place has to be stored under the account that is about to go.
  fakes.library.hold("flush");
  root.library->account.signOut();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("signOut"), 0);
  fakes.library.release("flush");
  loop.until([&] { return fakes.library.asked("signOut") == 1; });
  EXPECT_TRUE(reader->isClosed);
}

// A feature's model, with all that one can ask for.
struct Diary final : AccountModel {
  explicit Diary(LibraryModel& library) : listening(library.onEvent([this](const auto&) { ++events; })) {
    library.get<LeaveQuestion>().addText([this] { return may_leave ? std::nullopt : std::optional(Unsaved{"Dear"}); });
  }
  void reload() override { ++reloads; }
  // Keeps the action and never runs it, so for the library this model is still sending until the
  // time allowed for that is over.
  void send(const Action& sent) override { sending = sent; }

  int events = 0, reloads = 0;
  bool may_leave = true;
  Action sending;
  // Lives as long as the model does; a weak pointer to it tells when the model has been destroyed.
  std::shared_ptr<char> alive = std::make_shared<char>();
  // Declared last, so that it begins after the counter its callback changes and ends before that
  // counter is gone.
  core::Feed<model::LiveEvent>::Listening listening;
};

TEST_F(AccountChange, AFeaturesModelIsHeardBeforeTheEndAndGoesWithTheAccount) {
  Diary& diary = library.get<Diary>();
  const std::weak_ptr alive = diary.alive;
  fakes.live.send(model::NotificationUnread{3});
  library.sync.syncNow();
  settle(*window);
  EXPECT_EQ(library.get<Diary>().events, 1);
  EXPECT_EQ(diary.reloads, 1);

  // Unsaved text stops the sign-out for as long as nobody answers, here for 10 s. Unfinished
  // sending, tried next, only delays it.
  diary.may_leave = false;
  root.signOut();
  computer.wait(10s);
  ASSERT_EQ(root.phase, AppModel::Phase::ready);
  diary.may_leave = true;
  root.signOut();
  computer.wait(1s);
  EXPECT_EQ(fakes.library.asked("signOut"), 0);
  bool has_quit = false;
  root.quit([&](bool may_quit) { has_quit = may_quit; });
  // One second has passed since the sign-out, so this wait completes exactly sendTime. Then the
  // library stops waiting for the diary, and both the sign-out and the quit go ahead.
  computer.wait(LibraryModel::sendTime - 1s);  // it never ends its sending
  EXPECT_EQ(fakes.library.asked("signOut"), 1);
  EXPECT_TRUE(has_quit);
  window->settle();
  computer.wait(1s);
  EXPECT_TRUE(alive.expired());
  signIn();
  settle(*window);
  EXPECT_EQ(root.library->get<Diary>().events, 0);
}

TEST_F(AccountChange, QuittingWaitsForTheSignOut) {
  fakes.library.hold("signOut");
  root.signOut();
  computer.wait(1s);
  ASSERT_EQ(fakes.library.asked("signOut"), 1);
  bool has_quit = false;
  // The quit comes while the sign-out is under way, and its callback isn't called until that call
  // has ended.
  root.quit([&](bool may_quit) { has_quit = may_quit; });
  computer.wait(1s);
  EXPECT_FALSE(has_quit);
  fakes.library.release("signOut");
  loop.until([&] { return has_quit; });
  EXPECT_TRUE(has_quit);
}

TEST_F(AccountChange, AHeldWishGoesOutAsItsReadersOrNotAtAll) {
  // Filled when a wish is carried out, not when it is held. The size goes from 1 after
  // backgrounding to 2 after the sign-out, and stays 2 when the sign-in ends by itself, as that
  // wish is dropped.
  std::vector<bool> sent;  // whether somebody was signed in
  const auto hold = [&] {
    root.library->wishes.hold(
        WishKey<bool>{"follow"}, false, "Unfollowed Ann",
        {"unfollow Ann",
         [&] { return fakes.library.later("unfollow", [&] { sent.push_back(fakes.core.is_signed_in); }); }});
  };
  hold();
  library.sync.appBackgrounded();
  // Checked before the loop runs again: going to the background has to send the wish within the
  // call itself.
  EXPECT_EQ(sent.size(), 1u);
  settle(*window);
  hold();
  root.signOut();
  computer.wait(1s);
  EXPECT_EQ(sent, (std::vector{true, true}));

  signIn();
  settle(*window);
  hold();
  endSignIn();
  second();
  signIn();
  computer.wait(60s);
  EXPECT_EQ(sent.size(), 2u);
}

TEST_F(AccountChange, SigningInWaitsUntilTheOtherIsSignedOut) {
  fakes.library.hold("signOut");
  root.library->account.signOut();
  loop.run_steps();
  root.auth->show(AuthModel::Screen::signIn);
  // Nothing has been submitted yet; the form is busy only because the earlier account's sign-out
  // is still held.
  EXPECT_TRUE(root.auth->busy);
  fakes.library.release("signOut");
  loop.until([&] { return !root.auth->busy.peek(); });
}

}  // namespace
