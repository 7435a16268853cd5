// Comments, lists and the inbox: on screen, and with answers that come late, in any order, or never.
#include "app/ui/library/leave_question.h"
#include "app/ui/social/comments_model.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/lists_model.h"
#include "tests/app/late.h"
#include "tests/app/ui/screen.h"
#include "view/input.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;

// These tests put the models and the window over fakes and compare what the reader sees with what
// the fake service keeps. CommunityCrossings takes random steps and answers calls at random
// moments, then lets everything come to rest and checks rules that hold whatever the order was.
// CommunityScreen plays fixed scenes in a window: it changes the service's data directly, acts
// through presses, keys or model calls, settles, and reads the text. An error stored under a
// method's name makes that method fail until the entry is cleared, so each scene sets and clears
// it around the step it is meant for.
const core::CoreError away{core::ErrorCategory::unavailable, "Away."};
const model::ProfileSummary me{"me_me", "Me"}, ann{"ann", "Ann Lee"};

model::Review reviewBy(const model::ProfileSummary& author) {
  return {.id = id(500), .work = {id(900), "Emma"}, .author = author, .body = "Fine.", .comments_enabled = true};
}

std::vector<core::Id> works(const std::vector<model::ListItem>& items) {
  std::vector<core::Id> all;
  for (const model::ListItem& item : items) all.push_back(item.work.id);
  return all;
}

struct CommunityCrossings : Late {
  support::TestLoop timers;
  // The value is of no interest, the assignment is: members are initialized in order of
  // declaration, so current() points to this test before the fakes and the AppModel are built.
  const bool is_late = (current() = this);
  fakes::FakeClients fakes;
  fakes::FakeCommunityClient& service = fakes.community;
  fakes::FakeSurroundings computer{timers};
  AppModel root{fakes.clients(), computer.surroundings()};
  LibraryModel& library = *root.library.peek();

  CommunityCrossings() { answerAll(); }
  // Starts from no errors at all, then gives each named method one chance in five to fail. A
  // failure therefore lasts until the next call of this method or of rest(), and methods that
  // aren't named can't fail.
  void mayFail(std::initializer_list<const char*> methods) {
    fakes.library.errors.clear();
    for (const char* method : methods)
      if (below(5) == 0) fakes.library.errors[method] = away;
  }
  void rest() {
    fakes.library.errors.clear();
    // Waiting can let timers start new calls, so answers and waits alternate, and a last
    // answerAll() takes what the final wait set off.
    for (int i = 0; i < 4; ++i) answerAll(), computer.wait(120s);
    answerAll();
  }
};

// Each round has a review of its own, 5000 + round, so threads of different rounds can't mix.
// Thirty random steps follow, then a rest, and each text that was posted must be accounted for.
TEST_F(CommunityCrossings, EachCommentArrivesOnceOrStaysOrIsGivenUp) {
  Conversations& conversations = library.get<Conversations>();
  for (int round = 0; round < 200; ++round) {
    model::Review review = reviewBy(ann);
    review.id = id(5000 + round);
    fakes.social.reviews = {review};
    conversations.open(review, library.wishes.now());
    // Holds the model itself, because a later step sets the sheet to null while the checks at the
    // end still read this thread.
    const std::shared_ptr<CommentsModel> thread = conversations.sheet;
    // What the reader tried to post, and what the reader threw away. The second excuses a text
    // that is found nowhere at the end.
    std::set<std::string> posted, givenUp;
    for (int step = 0; step < 30; ++step) {
      mayFail({"postComment", "comments", "review"});
      service.loses_answers = below(4) == 0;
      const std::vector<ThreadRow> rows = thread->rows();
      const ThreadRow row = rows.empty() ? ThreadRow{.delivery = Delivery::sending} : rows[below(rows.size())];
      // Of ten equal chances two type, two post, one presses the toast's action, one acts on a
      // row, one closes the sheet and three let an answer arrive.
      switch (below(10)) {
        case 0:
        case 1:
          // The step's number makes the text unique within its round, so counting bodies is enough
          // to find a comment that was sent twice.
          if (thread->draft->empty()) thread->draft = "Text " + std::to_string(step);
          break;
        case 2:
        case 3:
          // Noted before post(), which may take the text out of the field. post() is called even
          // when canPost() is false: if it sent something then, the service would hold a text that
          // isn't in the set, and the check below would fail.
          if (thread->canPost()) posted.insert(thread->draft);
          thread->post();
          break;
        case 4: library.toasts.performAction(); break;
        case 5:
          // A reply is begun only with an empty field, so a text already typed doesn't turn into
          // an answer to somebody.
          if (row.delivery == Delivery::posted && thread->draft->empty()) thread->replyingTo = row.comment;
          if (row.delivery != Delivery::failed) break;
          // Two times in three the failed comment is tried again, otherwise it is given up. Its
          // body is noted first; row is a copy, so it stays valid when the thread drops its own.
          below(3) ? thread->tryAgain(row.comment.id)
                   : (givenUp.insert(row.comment.body), thread->discard(row.comment.id));
          break;
        case 6:
          // The draft is noted before it is discarded. An empty one may get in too, which does no
          // harm, as only texts from posted are looked up.
          givenUp.insert(thread->draft), thread->discardDraft(), conversations.sheet = nullptr;
          if (below(2)) conversations.open(review, 0);
          break;
        default: answerOne();
      }
    }
    rest();
    conversations.open(review, 0);
    answerAll();
    const std::vector<model::Comment>& atService = service.threads[review.id];
    const std::vector<ThreadRow> rows = thread->rows();
    // Nothing may reach the service that the reader didn't post.
    for (const model::Comment& comment : atService) ASSERT_TRUE(posted.contains(comment.body)) << comment.body;
    for (const std::string& text : posted) {
      const auto times = std::ranges::count(atService, text, &model::Comment::body);
      // A text counts as shown in any row, whatever its delivery, or when it is back in the field.
      const bool isShown =
          thread->draft == text || std::ranges::count(rows, text, [](const ThreadRow& r) { return r.comment.body; });
      ASSERT_LE(times, 1) << text;
      ASSERT_FALSE(times && thread->draft == text) << "in the thread and in the field: " << text;
      // A text that is shown nowhere must be missing at the service as well and have been given
      // up. If "Text 7" is at the service once but in no row, this fails even if it was discarded.
      ASSERT_TRUE(isShown || (times == 0 && givenUp.contains(text))) << text;
    }
    // Both the rows marked as posted and the count on the review must agree with the service, so
    // neither a doubled row nor a stale count gets through.
    ASSERT_EQ(std::size_t(std::ranges::count(rows, Delivery::posted, &ThreadRow::delivery)), atService.size());
    ASSERT_EQ(conversations.shown(review, 0).comment_count, atService.size());
  }
}

TEST_F(CommunityCrossings, AtRestAListIsInTheOrderOfTheService) {
  Lists& lists = library.get<Lists>();
  for (int round = 0; round < 80; ++round) {
    // Even rounds run without errors and odd ones with them, so a wrong order that needs no
    // failure shows up in an even round.
    const bool fails = round % 2;
    const core::Id list = id(5000 + round);
    // Every tenth round has 200 books, the others 1 to 45. With a spacing of 1 there is no whole
    // number between the positions of two neighbours, with 1024 there is plenty of room.
    const int length = round % 10 == 0 ? 200 : 1 + int(below(45)), spacing = below(2) ? 1 : 1024;
    service.lists = {{list, me}};
    for (int i = 0; i < length; ++i) service.items[list].push_back({{id(10000 + i)}, i * spacing});
    const auto page = lists.detail(list);
    page->load();
    answerAll();
    for (int step = 0; step < 25; ++step) {
      if (fails) mayFail({"moveListItem", "listPage", "removeListItem", "putListItem"});
      // A copy, so the books and indices picked below belong to the list as it was shown at this
      // step.
      const std::vector<model::ListItem> shown = page->items();
      // The cases from 7 on pick a row. An empty list draws from 0 to 6 only and never gets there.
      switch (below(shown.empty() ? 7 : 10)) {
        case 0: library.toasts.performAction(); break;
        // Five ids lie beyond the books the list began with. With 3 books the draw is from 10000
        // to 10007, so it can be a book that is there already or a new one.
        case 1: lists.add(list, id(10000 + int(below(length + 5)))); break;
        case 2: below(2) ? page->load() : page->pages.more(); break;
        case 3: computer.wait(7s); break;
        case 7: page->remove(shown[below(shown.size())]); break;
        case 8:
        case 9: page->move(below(shown.size()), below(shown.size())); break;
        default: answerOne();
      }
    }
    rest();
    // A page whose last load failed is loaded anew, since only a list read to its end can be
    // compared.
    if (*page->pages.error) page->load(), answerAll();
    // The limit ends the loop even if hasMore never turns false; the comparison below then tells
    // what is wrong.
    for (int times = 0; times < 1'000 && page->pages.hasMore; ++times) page->pages.more(), answerAll();
    ASSERT_FALSE(page->isMoving());
    ASSERT_EQ(works(page->items()), works(service.items[list])) << "round " << round;
  }
}

// Adds a window of 1100 by 800 to the signed-in reader. The points and heights in the tests below
// depend on that size.
struct CommunityScreen : Screen {
  fakes::FakeCommunityClient& service = fakes.community;
  Probe window{LibraryWindow{root}, {1100, 800}};
  const core::Id list = id(600);

  CommunityScreen() { settle(window); }
  // Settles before it looks, so what was pressed or changed just before has had its answers when
  // the sheet is read.
  Probe& sheet() { return settle(window), window.sheet(); }
  // The author given here is the review's. The one comment in the thread is by ann in either case,
  // and the review's count of 1 matches it.
  Probe& openThread(const model::ProfileSummary& author, const std::string& comment = "First!") {
    fakes.social.reviews = {reviewBy(author)};
    fakes.social.reviews[0].comment_count = 1;
    service.threads[id(500)] = {{id(501), id(500), {}, 0, ann, comment}};
    library.get<Conversations>().open(fakes.social.reviews[0], 0);
    return sheet();
  }
  // Book i has the id i and the position i * 1024, so Book 3 stands at 3072 and a test can put
  // another book in by its position.
  std::shared_ptr<ListDetailModel> openList(int length) {
    service.lists = {{list, me, "Sea"}};
    for (int i = 1; i <= length; ++i) service.items[list].push_back({{id(i), "Book " + std::to_string(i)}, i * 1024});
    library.navigation.push(listPage(library, list));
    settle(window);
    return library.get<Lists>().detail(list);
  }
};

TEST_F(CommunityScreen, ACommentThatFailsWhileTheNextIsTypedStaysInTheThread) {
  openThread(ann).type("Add a comment", "One");
  // Set after the typing and before Post, so it is this comment that fails while the next one is
  // begun.
  fakes.library.errors["postComment"] = away;
  window.sheet().press("Post").type("Add a comment", "Tw");
  EXPECT_TRUE(sheet().text().contains("Not posted"));

  library.get<Conversations>().sheet = nullptr;
  // Starts as true, so the check below passes only if the callback has run and said no.
  bool mayLeave = true;
  library.save([&](bool may) { mayLeave = may; });
  library.get<LeaveQuestion>().answer(false);
  EXPECT_FALSE(mayLeave);

  fakes.library.errors.clear();
  sheet().press("Try Again");  // who stays is led there
  EXPECT_EQ(sheet().find("Add a comment").value, "Tw");
  EXPECT_EQ(service.threads[id(500)].back().body, "One");
  // "First!" and "One" make two; "Tw" is still in the field and isn't counted.
  EXPECT_TRUE(sheet().has("2 comments"));
}

TEST_F(CommunityScreen, ANotificationLeadsToTheReviewAndItsComment) {
  const model::WorkRef work{id(900), "Emma"};
  // Sixty paragraphs push the reviews far down the page, so the review is in sight only if the
  // page was scrolled to it.
  fakes.book_page.works[work.id] = {
      .id = work.id, .title = "Emma", .description = std::vector<std::string>(60, "A long one.")};
  fakes.social.reviews = {reviewBy(me)};
  // The ids run from 501 to 515, so the notification's comment 515 is the last one, "Comment 14".
  for (int i = 0; i < 15; ++i)
    service.threads[id(500)].push_back({id(501 + i), id(500), {}, 0, ann, "Comment " + std::to_string(i)});
  library.get<NotificationsModel>().open(
      {.kind = model::NotificationKind::comment, .review_id = id(500), .comment_id = id(515), .work = work});
  const auto isInSight = [&](Probe& where, const char* text) {
    settle(window);
    // In sight means between the upper edge and the window's height of 800.
    const double y = where.place(text).y;
    return 0 < y && y < 800;
  };
  EXPECT_TRUE(isInSight(sheet(), "Comment 14"));
  library.get<Conversations>().sheet = nullptr;
  EXPECT_TRUE(isInSight(window, "Fine."));
}

TEST_F(CommunityScreen, OpenCommentsShowWhatOthersWriteMeanwhile) {
  openThread(me);
  // Only the first event names the review. The other two don't say what changed, yet an open
  // thread has to read again after them too.
  const model::LiveEvent news[] = {model::TimelineUpdated{id(500)}, model::NotificationNew{}, model::LiveReset{}};
  for (int i = 0; const model::LiveEvent& event : news) {
    const std::string answer = "Answer " + std::to_string(++i);
    service.threads[id(500)].push_back({id(510 + i), id(500), {}, 0, ann, answer});
    fakes.live.send(event);
    settle(window);
    EXPECT_TRUE(sheet().text().contains(answer));
  }
}

TEST_F(CommunityScreen, AListWhoseAnswerWasLostIsMadeOnce) {
  Lists& lists = library.get<Lists>();
  lists.edit({});
  // The form is saved twice, the first time with the answer lost. The service must end up with one
  // list, whichever of the two calls made it.
  service.loses_answers = true;
  sheet().type("Title", "Sea").press("Save").press("Cancel");
  sheet().press("OK");  // it has come back
  service.loses_answers = false;
  sheet().press("Save");
  settle(window);
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(service.lists.size(), 1u);
  lists.remove(service.lists[0]);
  settle(window);
  EXPECT_TRUE(window.has("Deleted list “Sea”"));
}

TEST_F(CommunityScreen, AListsFormFollowsWhatWasChangedElsewhere) {
  openList(1);
  // Copied before the description changes, so the form is opened with a list that is out of date.
  const model::BookList old = service.lists[0];
  service.lists[0].description = "Wet";
  library.get<Lists>().edit(old);
  sheet().type("Title", "Seas");
  EXPECT_EQ(sheet().find("Description").value, "Wet");
  // This change comes while the form is open. Saving must send the new title without putting back
  // the old audience, so the end is "Seas", "Wet" and public.
  service.lists[0].audience = model::Audience::public_;
  sheet().press("Save");
  settle(window);
  EXPECT_EQ(service.lists[0].title + service.lists[0].description, "SeasWet");
  EXPECT_EQ(service.lists[0].audience, model::Audience::public_);
}

TEST_F(CommunityScreen, ListsThatStayedOpenShowWhatWasDoneElsewhereOnceTheReaderIsBack) {
  const auto comeBack = [&] {
    // The new value is what tells the models that the reader is back. No live event is sent, so
    // nothing else asks for the news.
    library.sync.returns = library.sync.returns.peek() + 1;
    settle(window);
  };
  openList(1);
  service.items[list].push_back({{id(2), "Emma"}, 2048});
  comeBack();
  EXPECT_TRUE(window.text().contains("Emma"));

  library.navigation.goTo({"lists"});
  settle(window);
  service.lists[0].title = "Ocean";
  comeBack();
  EXPECT_TRUE(window.text().contains("Ocean"));
}

TEST_F(CommunityScreen, WhoPostsAfterCommentsWentOffIsToldAndKeepsTheText) {
  openThread(ann).type("Add a comment", "Too late");
  // Comments go off at the service after the sheet was opened, so the reader can still press Post
  // and learns it from the refusal.
  fakes.social.reviews[0].comments_enabled = false;
  sheet().press("Post");
  EXPECT_TRUE(sheet().text().contains("Comments are turned off for this review."));
  EXPECT_TRUE(sheet().has("Comments are off, 1 comment"));
  EXPECT_EQ(sheet().find("Add a comment").value, "Too late");
}

TEST_F(CommunityScreen, CommentsGoWithTheirReviewAndWhatIsTypedStays) {
  openThread(ann).type("Add a comment", "Too late");
  // Review and comments are both gone, so the thread can't be kept by reading either of them.
  fakes.library.errors["review"] = fakes.library.errors["comments"] = {core::ErrorCategory::not_found, "Gone."};
  library.get<Conversations>().sheet->load();
  EXPECT_TRUE(sheet().text().contains("This review isn't available any more."));
  EXPECT_FALSE(sheet().text().contains("First!"));
  EXPECT_EQ(sheet().find("Add a comment").value, "Too late");
}

TEST_F(CommunityScreen, ADeletedCommentStaysAwayThroughAReloadUntilItIsUndone) {
  openThread(me).menu("comment-more").press("Delete Comment");
  // The service still has the comment, as deleteComment is never asked in this test. The reload
  // brings it back, and the thread must go on hiding it.
  library.get<Conversations>().sheet->load();
  EXPECT_FALSE(sheet().text().contains("First!"));
  EXPECT_TRUE(sheet().has("0 comments"));
  EXPECT_FALSE(window.has("Undo"));  // beneath the sheet
  sheet().press("Undo").press("Like, 0 likes");
  // Long enough for a delayed deletion to be sent if Undo had not called it off; the count of 0 at
  // the end proves that it did.
  computer.wait(1min);
  EXPECT_TRUE(sheet().text().contains("First!"));
  EXPECT_TRUE(sheet().has("Unlike, 1 like"));
  EXPECT_EQ(fakes.library.asked("deleteComment"), 0);
}

TEST_F(CommunityScreen, WhoWasMutedStaysAwayThoughTheServiceStillSendsTheirComments) {
  openThread(ann).menu("comment-more").press("Mute @ann");
  // The service's count leaves the muted comment out, while its thread still holds it. The reload
  // below therefore has to drop "First!" on the reader's side.
  fakes.social.reviews[0].comment_count = 0;
  settle(window);
  EXPECT_TRUE(sheet().has("0 comments"));
  library.get<Conversations>().sheet->load();
  EXPECT_FALSE(sheet().text().contains("First!"));
}

TEST_F(CommunityScreen, AllSpoilersShowAndAnAuthorClosesTheSheetAfterItsQuestion) {
  std::string text;
  // The last of a hundred, s99, shows that revealing doesn't stop after the first few.
  for (int i = 0; i < 100; ++i) text += "||s" + std::to_string(i) + "|| ";
  EXPECT_FALSE(openThread(ann, text).text().contains("s99"));
  EXPECT_TRUE(sheet().press("Show spoilers").text().contains("s99"));
  // The half-written comment is why the author's link leads to a question first. Only after the
  // text is discarded does the sheet close and the profile open.
  sheet().type("Add a comment", "Half").press("Ann Lee, @ann");
  sheet().press("Discard Changes");
  settle(window);
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(top(), "profile/ann");
}

TEST_F(CommunityScreen, ABookDroppedAtTheEndOfWhatIsLoadedStaysThere) {
  const auto page = openList(200);
  // Book 1 goes to index 19, just before Book 21. The next move puts Book 2 after Book 3, so the
  // list begins 3, 2 and has 1 and 21 at indices 19 and 20.
  page->move(0, 19);
  page->move(0, 1);
  settle(window);
  const std::vector<core::Id> order = works(service.items[list]);
  EXPECT_EQ(std::vector({order[0], order[1], order[19], order[20]}), std::vector({id(3), id(2), id(1), id(21)}));
  EXPECT_EQ(works(page->items()), order);

  // Counted before the move, so that a move to a far index that reads pages from the service is
  // noticed.
  const int reads = fakes.library.asked("listPage");
  page->move(5, 150);
  settle(window);
  EXPECT_EQ(fakes.library.asked("listPage"), reads);
}

TEST_F(CommunityScreen, ABookThatIsAddedAgainWhileItsToastStandsStays) {
  const auto page = openList(3);
  window.swipe("Book 2", -500);
  EXPECT_EQ(page->items().size(), 2u);
  library.get<Lists>().openAddToList({id(2), "Book 2"});
  // The row still counts 3 books though the page shows 2. Choosing the list must cancel the
  // removal, or the minute below would let it take the book away.
  sheet().press("Sea, 3 books, Only me").press("Done");
  computer.wait(1min);
  EXPECT_EQ(works(service.items[list]), std::vector({id(1), id(2), id(3)}));
  EXPECT_EQ(page->items().size(), 3u);
}

TEST_F(CommunityScreen, BooksAreReorderedByMouseAndKeys) {
  openList(3);
  window.drag("Book 1", "Book 3");
  settle(window);
  EXPECT_EQ(works(service.items[list]), std::vector({id(2), id(3), id(1)}));
  // The drag left the order 2, 3, 1. End goes to Book 1, and two steps up give 2, 1, 3 and then 1,
  // 2, 3.
  window.key("End").key("Alt+Up").key("Alt+Up");
  settle(window);
  EXPECT_EQ(works(service.items[list]), std::vector({id(1), id(2), id(3)}));
}

TEST_F(CommunityScreen, BesideItsColumnAListHasNoRowsYetTheWheelMovesIt) {
  openList(20);
  const double before = window.place("Book 4").y;
  // The point is 20 short of the window's right edge but level with Book 4, so a menu here would
  // mean that the row reaches beyond its column.
  window.tree().input().contextMenu(view::Point{1080, before + 5});
  EXPECT_FALSE(window.hasMenu());
  window.tree().input().wheel({1080, 400}, 0, 100);
  settle(window);
  EXPECT_LT(window.place("Book 4").y, before);
}

TEST_F(CommunityScreen, ALongDescriptionOfAListCanBeReadToItsEnd) {
  const auto page = openList(1);
  // 1908 characters with the ending last, so "the end" appears only when the whole text is shown.
  service.lists[0].description = std::string(1900, 'a') + " the end";
  page->load();
  settle(window);
  EXPECT_FALSE(window.text().contains("the end"));
  EXPECT_TRUE(window.press("More of the description").text().contains("the end"));
}

TEST_F(CommunityScreen, ASelectedBookThatWasRemovedHasNoMenu) {
  openList(2);
  window.press("2, Book 2").contextMenu("Book 2").press("Remove from List");
  settle(window);
  // Book 2 was selected when it was removed. A menu opened off the rows must not fall back on that
  // selection.
  window.tree().input().contextMenu(view::Point{650, 600});  // below the rows
  EXPECT_FALSE(window.hasMenu());
}

TEST_F(CommunityScreen, ANoteStaysInItsSheetUntilItIsAccepted) {
  openList(1);
  window.contextMenu("Book 1").press("Edit Note…");
  // One character over the limit that the message names.
  EXPECT_TRUE(sheet().type("Why it's here", std::string(1001, 'a')).text().contains("Note is longer than 1000"));
  fakes.library.errors["putListItem"] = away;
  sheet().type("Why it's here", "The storm").press("Save");
  EXPECT_TRUE(sheet().text().contains("Away."));
  EXPECT_FALSE(*library.toasts.current);  // the sheet has told it
  fakes.library.errors.clear();
  sheet().press("Save");
  settle(window);
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(service.items[list][0].note, "The storm");
}

TEST_F(CommunityScreen, TheBadgeCountsOnEveryPageAndWhatCameUnseenStaysUnread) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  fakes.live.send(model::NotificationUnread{150});
  settle(window);
  // The service tells 150 and the badge stops at 99.
  EXPECT_EQ(inbox.badge(), 99);
  service.inbox = {{.id = id(700), .kind = model::NotificationKind::follow, .actor = ann, .text = "Ann follows"}};
  fakes.live.send(model::LiveReset{});
  settle(window);
  EXPECT_EQ(inbox.badge(), 1);

  library.navigation.goTo({"notifications"});
  settle(window);
  // Put in at the service after the page was read, so the reader hasn't seen it. Marking all as
  // read must stop at what was shown, which leaves this one for the badge.
  service.inbox.insert(service.inbox.begin(), {.id = id(701), .actor = ann, .text = "Later"});
  window.press("Mark All Read");
  settle(window);
  EXPECT_EQ(inbox.badge(), 1);
  EXPECT_EQ(window.find("Later").value, "Unread");
  EXPECT_EQ(window.find("Ann follows").value, "");
}

TEST_F(CommunityScreen, WhatANewerServiceTellsIsNotShownAndCanBeMarkedAsRead) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  // The newest notification has a kind that isn't shown. It counts in the badge, so marking as
  // read has to cover it, or the badge would stay above 0 with nothing to see.
  service.inbox = {{.id = id(701), .kind = model::NotificationKind::unknown, .actor = ann, .text = "Ann danced"},
                   {.id = id(700), .kind = model::NotificationKind::follow, .actor = ann, .text = "Ann follows"}};
  library.navigation.goTo({"notifications"});
  settle(window);
  EXPECT_EQ(inbox.badge(), 2);
  EXPECT_FALSE(window.has("Ann danced"));
  window.press("Mark All Read");
  settle(window);
  EXPECT_EQ(inbox.badge(), 0);
}

TEST_F(CommunityScreen, NotificationsAreThereOnceTheServiceIsThoughItWasAwayAtTheStart) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  service.inbox = {{.id = id(700), .kind = model::NotificationKind::follow, .actor = ann, .text = "Ann follows"}};
  // Badge and page are separate calls and both must fail here, so that the reload has to bring
  // back each of them.
  fakes.library.errors = {{"unreadNotifications", away}, {"notifications", away}};
  inbox.refreshBadge();
  library.navigation.goTo({"notifications"});
  settle(window);
  EXPECT_EQ(inbox.badge(), 0);
  EXPECT_TRUE(window.has("Try Again"));
  fakes.library.errors.clear();
  library.reload();  // by a sync that has ended
  settle(window);
  EXPECT_EQ(inbox.badge(), 1);
  EXPECT_TRUE(window.has("Ann follows"));
}

TEST_F(CommunityScreen, EachNotificationLeadsToWhatItIsAbout) {
  using enum model::NotificationKind;
  const model::WorkRef work{id(900), "Emma"};
  const std::string page = "work/" + work.id.text();
  // A like without a work falls back to the profile of who liked. The last two kinds lead nowhere
  // here, even with a work given.
  const std::tuple<model::NotificationKind, std::optional<model::WorkRef>, std::string> table[] = {
      {follow, work, "profile/ann"},
      {follow_request, {}, "profile/ann"},
      {like, work, page},
      {like, {}, "profile/ann"},
      {comment, work, page},
      {reply, work, page},
      {mention, work, page},
      {club_pick, work, ""},
      {book_recommendation, work, ""}};
  for (const auto& [kind, about, leadsTo] : table) {
    // Back to the start each time, or the page of the row before could pass for this one's.
    library.navigation.goTo({});
    library.get<NotificationsModel>().open({.kind = kind, .actor = ann, .work = about});
    EXPECT_EQ(top(), leadsTo) << int(kind);
  }
}

TEST_F(CommunityScreen, NoSettingIsForgottenWhenOthersAreChangedWhileOneIsSaved) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  inbox.loadSettings();
  loop.run_steps();
  fakes.library.hold("saveNotificationSettings");
  // All three changes are made while saving is held, and the digest goes on and off again. Only
  // push may remain on, so a late answer to the first change must not win over the last.
  inbox.setEmailDigest(true), inbox.setPush(true), inbox.setEmailDigest(false);
  fakes.library.release("saveNotificationSettings");
  loop.until([&] { return library.wishes.unsent().empty(); });
  EXPECT_EQ(service.settings, model::NotificationSettings{.push_enabled = true});
  EXPECT_EQ(inbox.settings(), service.settings);
}

TEST_F(CommunityScreen, ARefusedSettingGoesBack) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  inbox.loadSettings();
  loop.run_steps();
  inbox.setEmailDigest(true);
  // Set between the two changes, so it meets the second. Push goes back to its default, and the
  // digest that was changed before stays on.
  fakes.library.errors["saveNotificationSettings"] = away;
  inbox.setPush(true);
  loop.run_steps();
  EXPECT_EQ(inbox.settings(), (model::NotificationSettings{.email_digest = true}));
}

}  // namespace
}  // namespace app
