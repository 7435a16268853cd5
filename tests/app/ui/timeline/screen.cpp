/*
 * Plays the timeline and the Explore page against fake services and a fake clock, partly inside a
 * whole library window and partly on the model alone. A test changes the service's feed, which is
 * listed newest first, and may send a live event about it; rest() then lets requests, timers and
 * the page run before the result is read. Errors can be set for a named call, or its answer held
 * back, to try what happens when things fail or arrive late. One long random test checks that
 * posts are neither lost nor doubled.
 */
#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

#include <random>

#include "app/ui/account/recommendations.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/conversations.h"
#include "app/ui/social/people_model.h"
#include "app/ui/timeline/discover_model.h"
#include "app/ui/timeline/explore.h"
#include "app/ui/timeline/views.h"
#include "core/interface/catalog.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using core::Id;

const core::CoreError offline{core::ErrorCategory::unavailable, "The service is away."};

// Each is a card of its own, about "Book N".
model::FeedItem post(int n, const std::string& handle = "ann") {
  // Everything follows from n: post 1 has the id 5001, the work 10001 and the review 20001, and a
  // higher number is a day newer than the one before. Calling it again gives the same ids, so
  // tests use post(n).id to look a post up.
  return {.id = fakes::id(5000 + n),
          .actor = {handle, handle == "ann" ? "Ann Lee" : "Bo Berg"},
          .work = model::WorkRef{fakes::id(10'000 + n), "Book " + std::to_string(n)},
          .created_at = core::utc_text(1'600'000'000 + n * 86'400ull),
          .kind = model::ReviewedItem{.review_id = fakes::id(20'000 + n), .excerpt = "Words on " + std::to_string(n)},
          .engagement = model::Engagement{.likes = 3}};
}

struct Timeline : Screen {
  std::vector<model::FeedItem>& feed = fakes.social.feed_items;
  std::map<std::string, core::CoreError>& errors = fakes.library.errors;
  TimelineModel& timeline = library.get<TimelineModel>();
  // Empty until open() is called; the random test never opens it and works on the model alone, so
  // rest() has to ask first.
  std::unique_ptr<Probe> window;
  int posts = 0;

  Probe& page() { return *window; }
  // Adds posts up to number count, newest in front, and counts those made earlier: with posts at
  // 1, open(12) adds 2 to 12, and open(0) leaves the feed as the test set it.
  void open(int count, Size size = {1100, 800}) {
    while (posts < count) feed.insert(feed.begin(), post(++posts));
    library.navigation.goTo({timelineKind});
    window = std::make_unique<Probe>(LibraryWindow{root}, size);
    timeline.load();
    rest();
  }
  // Waits in three parts with the page settled before each, since an answer may start a timer or
  // another request that needs a turn of its own. The default of 1s gives 333 ms a turn; rest(60s)
  // gives 20 s.
  void rest(std::chrono::milliseconds time = 1s) {
    for (int i = 0; i < 3; ++i) {
      if (window) settle(*window);
      computer.wait(time / 3);
    }
    if (window) settle(*window), window->wait(2s);
  }
  // The post goes into the feed before the event is sent, so a request that the event sets off
  // will find it.
  void announce(const std::string& handle = "ann") {
    feed.insert(feed.begin(), post(++posts, handle));
    fakes.live.send(model::TimelineNew{feed.front().id, handle});
  }
  // Lists the posts that the model has laid out, in order, whether or not they are scrolled into
  // sight. One card can hold several posts; suggestions are passed over.
  std::vector<Id> shown() const {
    std::vector<Id> ids;
    for (const model::TimelineSlot& slot : **timeline.slots)
      if (const auto* entry = std::get_if<model::TimelineEntry>(&slot))
        ids.insert(ids.end(), entry->item_ids.begin(), entry->item_ids.end());
    return ids;
  }
  bool isShown(int n) const { return std::ranges::count(shown(), post(n).id); }
  bool says(const std::string& text) { return page().text().contains(text); }
  double topOf(int n) { return page().place("Words on " + std::to_string(n)).y; }
  int requests() const { return fakes.library.asked("feed"); }
};

// Takes random steps on the model and, after each one, compares what is shown with what was shown
// before. At the end of a round the errors are lifted, all pages are loaded, and the list must
// equal the service's feed.
TEST_F(Timeline, WhateverHappensNoPostIsLostOrDoubledAndNothingMovesUnderTheReader) {
  std::mt19937 random(support::seed());
  const auto below = [&](std::size_t n) { return random() % n; };
  // Needs a feed that is not empty, as below(0) would divide by zero. The announce() at the start
  // of each round sees to that.
  const auto any = [&] { return feed.begin() + long(below(feed.size())); };
  const auto recount = [&](const model::FeedItem& item) {
    fakes.live.send(model::TimelineUpdated{item.id, item.engagement->likes, item.engagement->comments});
  };
  for (int round = 0; round < 150; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    fakes.social.page_size = 2 + below(6);
    while (feed.size() > 12) fakes.live.send(model::TimelineRemoved{feed.back().id}), feed.pop_back();
    announce();
    for (int step = 0; step < 25; ++step) {
      const std::vector<Id> before = shown();
      const bool wasAtTop = timeline.isAtTop;
      bool isAsked = false;  // by the reader, who may be moved then
      // Emptied before the step, so that a request to scroll made during the step can be seen
      // afterwards.
      timeline.scrollTo = "";
      // The service's cursors are numbers, so a new post makes the next page overlap.
      switch (below(12)) {
        case 0:
          for (std::size_t n = below(9); n > 0; --n) announce(below(2) ? "ann" : "bo_b");
          break;
        case 1: timeline.isAtTop = !wasAtTop; break;
        case 2: timeline.loadMore(); break;
        case 3:
          if (!before.empty()) timeline.toggleLike(before[below(before.size())]);
          break;
        case 4: {
          const auto item = any();
          ++item->engagement->likes;
          recount(*item);
          break;
        }
        case 5: timeline.social.setMuted("bo_b", !timeline.social.hides("bo_b", 0)); break;
        case 6:
          // Each call is set to fail with a chance of one in three and is otherwise put right,
          // independently of the other two.
          for (const char* method : {"feed", "setLiked", "setMuted"})
            below(3) ? void(errors.erase(method)) : void(errors[method] = offline);
          break;
        case 7: fakes.live.send(model::LiveReset{}); break;
        case 8:
          loop.run_steps();
          isAsked = true;
          below(2) ? timeline.load() : timeline.showPending();
          loop.run_steps();
          break;
        case 9:  // a post of a kind that this program does not know
          // The place runs from 1 to the size of the feed, so an unknown post never becomes the
          // first. It is given an engagement because the step that adds a like may pick it and
          // reads the counts without asking.
          feed.insert(feed.begin() + long(1 + below(feed.size())),
                      {.id = post(++posts).id, .kind = model::UnknownItem{}})
              ->engagement.emplace();
          break;
        default: computer.wait(std::chrono::milliseconds(below(700)));
      }
      const std::vector<Id> now = shown();
      ASSERT_EQ(std::set(now.begin(), now.end()).size(), now.size());
      // Posts may move when the reader asked for it or was at the top before or after the step.
      // Otherwise no scrolling may be requested, and a post may vanish only if the service dropped
      // it or its author is muted.
      if (!isAsked && !wasAtTop && !timeline.isAtTop) {
        ASSERT_EQ(*timeline.scrollTo, "");
        for (const Id& id : before) {
          const auto item = std::ranges::find(feed, id, &model::FeedItem::id);
          ASSERT_TRUE(timeline.row(id) || item == feed.end() || timeline.social.hides(item->actor.handle, 0))
              << "it went from sight";
        }
      }
    }
    rest(2s);
    ASSERT_TRUE(timeline.pendingCount == 0u || timeline.showsPill());

    errors.clear();
    // Goes to false first, so that the model sees an arrival at the top even if the reader was
    // there already.
    timeline.isAtTop = false;
    timeline.isAtTop = true;
    rest(2s);
    // The bound makes a list that never ends fail the checks below instead of hanging the test.
    for (int times = 0; times < 1'000 && timeline.hasMore; ++times) timeline.loadMore(), loop.run_steps();
    const bool muted = timeline.social.hides("bo_b", 0);
    std::set<Id> listed;
    // Builds the expected set from the feed itself, without the unknown kinds and, while bo_b is
    // muted, without his posts.
    for (const model::FeedItem& item : feed) {
      if (std::holds_alternative<model::UnknownItem>(item.kind) || (muted && item.actor.handle == "bo_b")) continue;
      listed.insert(item.id);
      ASSERT_TRUE(timeline.row(item.id)) << item.work->title;
      ASSERT_EQ(timeline.counts(item.id).liked_by_me, item.engagement->liked_by_me) << item.work->title;
    }
    std::vector<Id> now = shown();
    // This service goes on listing a muted reader.
    if (muted) std::erase_if(now, [&](const Id& id) { return timeline.row(id)->item.actor.handle == "bo_b"; });
    ASSERT_EQ(std::set(now.begin(), now.end()), listed);
    std::erase_if(feed, [](const auto& item) { return std::holds_alternative<model::UnknownItem>(item.kind); });
    timeline.load(), loop.run_steps();  // the numbers that stand for cursors have shifted
  }
}

TEST_F(Timeline, NewPostsSlideInAtTheTopAndWaitBehindThePillBelowIt) {
  open(15);
  const int before = requests();
  // Three events within 300 ms must be gathered into a single request, which the count below
  // proves.
  for (int i = 0; i < 3; ++i) announce(), computer.wait(100ms);
  rest();
  EXPECT_TRUE(isShown(18));
  EXPECT_EQ(requests(), before + 1);

  page().scroll("Posts", 900), rest();
  announce("bo_b"), rest();
  EXPECT_FALSE(isShown(19));
  page().press("1 new post. Show it"), rest();
  EXPECT_TRUE(timeline.isAtTop);
  EXPECT_TRUE(says("Words on 19"));

  page().scroll("Posts", 900), rest();
  announce(), rest();
  // Reaching the top tries to bring in the waiting post and fails. Nobody pressed anything, so no
  // sheet may appear, and the pill must stay for another try.
  errors["feed"] = offline;
  page().scroll("Posts", -5000), rest();
  EXPECT_FALSE(page().hasSheet());
  errors.clear();
  page().press("1 new post. Show it"), rest();
  EXPECT_TRUE(says("Words on 20"));
}

TEST_F(Timeline, AMergeThatEndsAfterTheReaderHasScrolledMovesNothing) {
  open(15);
  // The answer is held back so that the reader can scroll between the request and its arrival. The
  // 700 ms before the scroll give the request time to go out; the place of post 12 is measured
  // after the scroll and must not shift when post 16 comes in.
  fakes.library.hold("feed");
  announce(), computer.wait(700ms);
  page().scroll("Posts", 700), page().wait(2s);
  const double top = topOf(12);
  fakes.library.release("feed");
  loop.until([&] { return isShown(16); });
  rest();
  EXPECT_NEAR(topOf(12), top, 1);
}

TEST_F(Timeline, OlderPagesLoadWhileTheFooterStaysInSight) {
  fakes.social.page_size = 2;
  // Four posts of an unknown kind fill the first two pages of two. Nothing of them is shown, so
  // the footer stays in sight and loading has to go on by itself until post 1 comes.
  for (int n = 100; n < 104; ++n) feed.push_back({.id = post(n).id, .kind = model::UnknownItem{}});
  feed.push_back(post(1));
  open(0), rest();
  EXPECT_TRUE(says("Words on 1"));

  posts = 1;
  open(12);
  errors["feed"] = offline;
  // All loaded posts are reviews, so this filter leaves an empty list and the footer in sight, and
  // the next page is asked for and fails.
  page().press("Quotes"), rest();
  EXPECT_TRUE(says("Nothing like that in what’s loaded so far."));
  EXPECT_TRUE(says(offline.message));
  errors.clear();
  page().press("Try Again"), rest(), rest();
  EXPECT_TRUE(says("You're all caught up"));
}

TEST_F(Timeline, TheStoredPostsStandUntilTheServiceIsBackAndAreNotTheNextReaders) {
  open(2);
  errors["feed"] = offline;
  // A second app over the same fakes stands for the restart. It has to show the stored posts at
  // once, before any time has passed and while the feed fails.
  AppModel restarted(fakes.clients(), computer.surroundings());
  window = std::make_unique<Probe>(LibraryWindow{restarted}, Size{1100, 800});
  EXPECT_TRUE(says("Words on 2"));
  fakes.live.set(model::LiveState::offline), rest();
  EXPECT_TRUE(says("These posts could not be refreshed."));
  EXPECT_TRUE(says("Offline"));
  EXPECT_FALSE(page().hasSheet());
  fakes.live.set(model::LiveState::connecting), rest();
  EXPECT_TRUE(says("Reconnecting…"));
  errors.clear();
  fakes.live.set(model::LiveState::live), rest();
  EXPECT_FALSE(says("could not be refreshed"));

  errors["feed"] = offline;
  // Nothing stored and an empty feed stored are different things: without any the failure is told,
  // while an empty one means that the reader follows nobody yet.
  for (const bool followsNobody : {false, true}) {
    restarted.signOut(), rest();
    fakes.social.stored_feed.reset();
    if (followsNobody) fakes.social.stored_feed.emplace();
    restarted.signedIn(), rest();
    EXPECT_EQ(says("Couldn't load your Timeline"), !followsNobody);
    EXPECT_EQ(says("Find readers to follow"), followsNobody);
  }
  // The window shows restarted, which ends with this function, while the window belongs to the
  // fixture and would outlive it.
  window.reset();
}

TEST_F(Timeline, AnOwnLikeIsCountedOnceAndTheCommentsBeginWithTheCardsCounts) {
  open(1);
  const Id item = post(1).id;
  fakes.social.reviews.push_back({.id = fakes::id(20'001), .body = "All the words", .comments_enabled = true});
  const auto likes = [&] { return timeline.counts(item).likes; };
  page().key("J");
  EXPECT_TRUE(page().find("Ann Lee reviewed Book 1. Words on 1, 3 years ago, 3 likes, 0 comments").live)
      << "a screen reader has no focus to say";
  page().key("L");
  // The press took the count from 3 to 4, and the service's 4 already holds that like. Adding it
  // once more would show 5.
  fakes.live.send(model::TimelineUpdated{item, 4, 1}), rest();
  EXPECT_EQ(likes(), 4u);
  fakes.live.send(model::TimelineUpdated{item, 10, 1}), rest();
  EXPECT_EQ(likes(), 10u);

  page().key("C"), rest();
  ASSERT_TRUE(page().hasSheet());
  // Takes the like back from within the comments; the card must follow, from 10 to 9.
  library.get<Conversations>().setLiked(fakes::id(20'001), false), rest();
  page().close(), rest();
  EXPECT_EQ(likes(), 9u);
  EXPECT_FALSE(timeline.counts(item).liked_by_me);
  page().key("O"), rest();
  EXPECT_EQ(top(), "work/" + fakes::id(10'001).text());
  EXPECT_EQ(timeline.friends(fakes::id(10'001)).size(), 1u);
}

TEST_F(Timeline, ALikeThatTheServiceHasAlreadyIsCountedOnce) {
  open(1);
  // The event below brings the count alone, so the model holds 4 without knowing that one of them
  // is the reader's own. Pressing L must end at 4, as the service has it, and not at 5.
  feed[0].engagement = model::Engagement{.likes = 4, .liked_by_me = true};  // given on another computer
  fakes.live.send(model::TimelineUpdated{feed[0].id, 4}), rest();
  page().key("J").key("L"), rest();
  EXPECT_EQ(timeline.counts(feed[0].id), *feed[0].engagement);
}

TEST_F(Timeline, AQuoteThatWasSharedByMistakeCanBeTakenBack) {
  feed = {post(2, "me_me"), post(1)};
  feed[0].kind = model::QuotedItem{fakes::id(30'000), false, "Badly done!"};
  fakes.social.quotes = {{.id = fakes::id(30'000)}};
  open(0);
  timeline.deleteQuote(feed[0].id), rest();
  EXPECT_FALSE(says("Badly done!"));
  page().press("Undo"), rest();
  EXPECT_TRUE(says("Badly done!"));
  // A minute without Undo lets the deletion reach the service, where the quote must then be gone.
  timeline.deleteQuote(feed[0].id), rest(60s);
  EXPECT_TRUE(fakes.social.quotes.empty());
  EXPECT_FALSE(says("Badly done!"));
}

TEST_F(Timeline, AWholeReviewIsReadAgainAfterARefresh) {
  open(1);
  fakes.social.reviews.push_back({.id = fakes::id(20'001), .body = "The butler did it"});
  page().press("Read the full review →"), rest();
  EXPECT_TRUE(says("The butler did it"));
  // The same words are now marked as a spoiler. The refresh must drop the opened text, and opening
  // it again must bring the marked one, which hides them.
  fakes.social.reviews[0].body = "||The butler did it||";
  page().key("Ctrl+R"), rest();
  EXPECT_FALSE(says("The butler did it"));
  page().press("Read the full review →"), rest();
  EXPECT_FALSE(says("The butler did it"));
}

TEST_F(Timeline, AnEditedReviewIsShownAnewWithTheNextPost) {
  open(2);
  fakes.social.reviews.push_back({.id = fakes::id(20'002), .body = "The butler did it"});
  page().press("Read the full review →"), rest();
  fakes.social.reviews[0].body = "No names";
  // The excerpt in the feed and the full review are separate records here, so an edit has to
  // change both.
  std::get<model::ReviewedItem>(feed[0].kind).excerpt = "No names";
  announce(), rest(2s);
  EXPECT_FALSE(says("The butler did it"));
  EXPECT_TRUE(says("No names"));
}

TEST_F(Timeline, AnOwnReviewIsShownAsItWasJustEdited) {
  feed = {post(1, "me_me")};
  open(0);
  const Id book = fakes::id(10'001);
  fakes.social.reviews = {{.id = fakes::id(20'001), .work = {book}, .author = {"me_me"}, .body = "The butler did it"}};
  page().press("Read the full review →"), rest();
  const auto work = library.get<Reviews>().page(book);
  work->load(), rest();
  work->compose();
  const auto composer = library.get<Reviews>().composer.peek();
  composer->body = "The cook did it";
  // Set before post(), so that a load of the feed after the edit already finds the new excerpt.
  std::get<model::ReviewedItem>(feed[0].kind).excerpt = "The cook";
  composer->post(), rest();
  EXPECT_TRUE(says("The cook"));
  page().press("Read the full review →"), rest();
  EXPECT_TRUE(says("The cook did it"));
}

TEST_F(Timeline, WhoWasUnmutedOrUnblockedElsewhereIsNoLongerHiddenAfterAReconnect) {
  open(1);
  SocialModel& social = timeline.social;
  fakes.social.blocked = {"bo_b"};  // on another computer
  // Ann is muted and Cora blocked in this app, while Bo is merely guessed to be blocked. After the
  // first reset the service confirms Ann and Bo; after the second it has released both, and only
  // Cora stays hidden.
  timeline.mute("ann"), timeline.block("cora"), social.guessBlocked("bo_b", true), rest();
  fakes.live.send(model::LiveReset{}), rest();
  EXPECT_TRUE(social.hides("ann", 0) && social.hides("bo_b", 0));
  fakes.social.profiles["ann"].relationship.muted = false;
  fakes.social.blocked.clear();
  fakes.live.send(model::LiveReset{}), rest();
  EXPECT_FALSE(social.hides("ann", 0) || social.hides("bo_b", 0));
  EXPECT_TRUE(social.hides("cora", 0)) << "who was blocked here is unblocked here";
}

TEST_F(Timeline, ARefusedMuteBringsThePostsBack) {
  open(2);
  errors["setMuted"] = offline;
  timeline.mute("ann");
  // The posts go at once, before the service has answered, and come back when it refuses.
  EXPECT_TRUE(shown().empty());
  rest();
  EXPECT_EQ(shown().size(), 2u);
}

TEST_F(Timeline, WhoTakesAnotherHandleStaysTheAuthorOfTheirPosts) {
  feed = {post(1, "me_me")};
  open(0);
  EXPECT_TRUE(says("You reviewed"));
  fakes.social.me->handle = feed[0].actor.handle = "mo";
  timeline.social.loadMe(), rest();
  EXPECT_TRUE(says("You reviewed"));
}

TEST_F(Timeline, AProfileThatIsMadeOnAnotherComputerIsKnownWithItsFirstPost) {
  // Takes the profile away but keeps it for later. loadMe() then has the model learn that there is
  // none, and the reader's own first post must make it look again.
  const auto mine = std::exchange(fakes.social.me, {});
  timeline.social.loadMe();
  open(0);
  ASSERT_TRUE(page().has("Create Profile"));
  fakes.social.me = mine;
  announce("me_me"), rest();
  EXPECT_EQ(timeline.social.myHandle(), "me_me");
}

TEST_F(Timeline, ANewReaderFindsBooksToStartWithAndThePostsOfWhomTheyFollow) {
  fakes.social.me.reset();
  const model::BooksSection books{{}, "Popular", {{.work_id = fakes::id(900), .title = "Emma", .explanation = "Read"}}};
  const model::PeopleSection readers{{}, "Readers", {{{"ann", "Ann Lee"}, model::NewReader{}, "New"}}};
  fakes.timeline.sections = {books, readers, readers};
  timeline.social.loadMe();
  open(0);
  page().press("Create Profile"), rest();
  page().sheet().type("Handle", "ada").type("Display name", "Ada King").press("Save"), rest();
  EXPECT_TRUE(says("Your Timeline fills up as you follow readers."));
  page().press("Want to Read Emma"), rest();
  EXPECT_EQ(fakes.social.shelves.at(fakes::id(900)).shelf, model::Shelf::want_to_read);
  EXPECT_TRUE(page().has("Added Emma to Want to Read"));
  fakes.library.book(fakes::id(3)).work_id = fakes::id(900);
  library.reload(), rest();
  EXPECT_TRUE(says("In Your Library"));
  EXPECT_FALSE(page().has("Added Emma to Want to Read"));

  // Bo is followed but has written nothing, which must read as a quiet timeline and no longer as
  // one that follows nobody.
  fakes.social.profiles["bo_b"].relationship.following = model::FollowStatus::accepted;
  timeline.load(), rest();
  EXPECT_TRUE(says("Quiet here for now."));
  feed = {post(1)};
  page().press("Follow Ann Lee"), rest();
  EXPECT_TRUE(page().has("Following, Ann Lee"));  // nothing moves before the page is left
  EXPECT_FALSE(says("Words on 1"));
  EXPECT_TRUE(page().has("New posts. Show them"));
  // Leaving the page and coming back is what lets the held posts in and takes the followed
  // reader's suggestion away.
  library.navigation.openProfile("bo_b"), rest();
  page().press("Back"), rest();
  EXPECT_FALSE(page().has("Following, Ann Lee"));
  EXPECT_TRUE(says("Words on 1"));
  EXPECT_TRUE(says(", Ada"));
  EXPECT_TRUE(says("More to explore"));
}

TEST_F(Timeline, WhoWantsASuggestedBookKeepsTheOthersInTheirPlaces) {
  fakes.timeline.sections = {
      model::BooksSection{{}, "Popular", {{.work_id = fakes::id(900), .title = "Emma", .explanation = "Read"}}}};
  fakes.timeline.suggestions = {*model::suggestion_card(
      model::BooksSuggestion{.id = "books", .explanation = "For you", .works = {{fakes::id(901), "Walden"}}})};
  // Wanting a book must not disturb the page: an own post announced right after it stays out until
  // the reader has left and returned. The first use tries an empty timeline and the second one
  // with posts, where the suggestion stands among them.
  const auto want = [this](const char* button) {
    page().press(button), announce("me_me"), rest();
    EXPECT_FALSE(isShown(posts));
    library.navigation.openProfile("bo_b"), rest();
    page().press("Back"), rest();
    EXPECT_TRUE(isShown(posts));
  };
  open(0, {1100, 2000});
  want("Want to Read Emma");
  open(4, {1100, 2000});
  want("Want to read Walden");
}

TEST_F(Timeline, TheEndOfASearchBringsThePostsOfWhomTheReaderFollowedThere) {
  open(1);
  timeline.people.text = "bo", rest();
  feed.insert(feed.begin(), post(2, "bo_b"));
  page().press("Follow Bo Berg"), rest();
  timeline.people.text = "", rest();
  EXPECT_TRUE(isShown(2));
}

TEST_F(Timeline, ThePostsOfWhomTheReaderFollowedHereCanBeAskedFor) {
  fakes.timeline.sections = {model::PeopleSection{
      {},
      "Readers",
      {{{"ann", "Ann Lee"}, model::NewReader{}, "New"}, {{"bo_b", "Bo Berg"}, model::NewReader{}, "New"}}}};
  open(0, {1100, 2000});
  feed = {post(1)};
  page().press("Follow Ann Lee"), rest();
  EXPECT_TRUE(says("Your Timeline fills up as you follow readers."));
  page().press("New posts. Show them"), rest();
  EXPECT_TRUE(says("Words on 1"));
  page().press("Follow Bo Berg"), rest();
  EXPECT_TRUE(page().has("New posts. Show them"));
  // Bo's post 0 is older than the one shown, so it goes to the end of the feed. Setting posts to 1
  // makes the next announced post number 2.
  feed.push_back(post(0, "bo_b")), posts = 1;
  announce(), rest();
  EXPECT_EQ(shown(), std::vector{post(1).id});  // an old post of Bo's would stand above newer ones
  page().press("1 new post. Show it"), rest();
  EXPECT_EQ(shown(), (std::vector{post(2).id, post(1).id, post(0).id}));
  page().key("Ctrl+R"), rest();
  EXPECT_FALSE(page().has("New posts. Show them"));
}

TEST_F(Timeline, SuggestionsComeWithAResetAndOutlastAFollowWhosePostsCannotBeLoaded) {
  open(0);
  // Set after the timeline was opened, so the section can appear only if the reset asks for
  // suggestions anew.
  fakes.timeline.sections = {
      model::PeopleSection{{}, "Early birds", {{{"ann", "Ann Lee"}, model::NewReader{}, "New"}}}};
  fakes.live.send(model::LiveReset{}), rest();
  ASSERT_TRUE(says("Early birds"));
  errors["feed"] = offline;
  page().press("Follow Ann Lee"), rest();
  EXPECT_EQ(timeline.phase(), TimelineModel::Phase::loaded);
}

struct Catalog final : interface::CatalogSearchClient {
  using Outcome = model::CatalogSearchOutcome;
  std::shared_ptr<Outcome> outcome = std::make_shared<Outcome>(Outcome{.kind = Outcome::idle});  // of all copies

  // The copy shares the outcome through its pointer, so a test can still change the answer after
  // the app has taken a client of its own.
  std::unique_ptr<CatalogSearchClient> another() const override { return std::make_unique<Catalog>(*this); }
  Search searchCatalog(std::string) override { return core::Result<Outcome>(*outcome); }
  Search searchCatalogMore(std::string) override { return searchCatalog({}); }
  Search retryCatalogSearch(std::string) override { return searchCatalog({}); }
  void cancelCatalogSearch() override {}
};

TEST_F(Screen, ExploreHasOneSearchFieldToWhichFindLeads) {
  // Declared before the app because the clients hold a plain pointer to it, and it has to outlive
  // their use.
  Catalog catalog;
  interface::Clients clients = fakes.clients();
  clients.catalog_search = &catalog;
  AppModel explorer(clients, computer.surroundings());
  Navigation& navigation = explorer.library.peek()->navigation;
  Probe page(LibraryWindow{explorer}, {1100, 800});
  navigation.goTo({exploreKind}), settle(page);
  EXPECT_FALSE(page.has("Search"));
  page.key("Tab");
  EXPECT_FALSE(page.find("explore-search").focused);
  navigation.searchIn({exploreKind}), settle(page);
  EXPECT_TRUE(page.find("explore-search").focused);
  page.type("explore-search", "V"), settle(page);
  EXPECT_TRUE(page.has("Type at least two characters.")) << "in place of a search that never ends";
  page.type("explore-search", "emma").key("Escape");
  EXPECT_EQ(page.find("explore-search").value, "");
  const Rect text = page.find("explore-search").place;
  // Eight units above the text, halfway along: outside the input itself but still within its
  // frame.
  page.click({text.x + text.w / 2, text.y - 8});
  EXPECT_TRUE(page.find("explore-search").focused) << "within its frame, beside the text";
}

TEST_F(Screen, ExploreTellsOnceWhatWasNotFoundAndWhatCouldNotBeSearched) {
  Catalog catalog;
  *catalog.outcome = {.items = {{.work_id = fakes::id(900), .title = "Emma"}}, .phase = model::CatalogPhase::results};
  interface::Clients clients = fakes.clients();
  clients.catalog_search = &catalog;
  AppModel explorer(clients, computer.surroundings());
  Probe page(LibraryWindow{explorer}, {1100, 800});
  explorer.library.peek()->navigation.goTo({exploreKind}), settle(page);
  // Empties the field before typing, so the same word counts as a new search each time, and then
  // waits a second for the answers.
  const auto search = [&] {
    page.type("explore-search", "").type("explore-search", "zzz"), settle(page);
    computer.wait(1s), settle(page);
    return page.text();
  };
  const std::string some = search();
  EXPECT_TRUE(some.contains("Emma") && some.contains("No readers or book clubs match “zzz”.")) << some;
  EXPECT_FALSE(some.contains("No Results"));
  *catalog.outcome = {.phase = model::CatalogPhase::no_results};
  EXPECT_TRUE(search().contains("No Results for “zzz”"));

  // Now all three searches fail: readers, clubs and the catalog. They must share a single Try
  // Again, also after it was pressed and everything failed once more.
  for (const char* call : {"searchPeople", "searchClubs"})
    fakes.library.errors[call] = {core::ErrorCategory::unavailable, "Away."};
  *catalog.outcome = {.phase = model::CatalogPhase::unreachable, .notice = model::unreachable_notice(false)};
  search();
  EXPECT_EQ(page.all("Try Again").size(), 1u) << page.dump();
  page.press("Try Again"), settle(page);
  computer.wait(1s), settle(page);
  EXPECT_EQ(page.all("Try Again").size(), 1u);
}

TEST_F(Timeline, ThePillKnowsAReaderWhoseCardsAreFilteredAway) {
  open(1);
  // Ann's one post is a review, so this filter leaves no card of hers, yet her name must still be
  // found.
  timeline.filter = model::TimelineFilter::quotes;
  EXPECT_EQ(timeline.displayName("ann"), "Ann Lee");
}

TEST_F(Timeline, CommentsOpenForTheReviewAskedLastAndOnlyWhileTheTimelineIsInSight) {
  open(3);
  for (const int n : {1, 2, 3}) {
    const Id review = fakes.social.reviews.emplace_back().id = fakes::id(20'000 + n);
    fakes.community.threads[review].emplace_back().body = "Said on " + std::to_string(n);
  }
  const auto answer = [&] {
    fakes.library.release("review");
    loop.until([&] { return timeline.loadingReview->empty(); });
    rest();
  };
  fakes.library.hold("review");
  // All three requests wait for held answers. Comments were asked for on post 1 and then on post
  // 2, with an expansion in between, so the sheet must belong to post 2.
  timeline.openComments(post(1).id), timeline.expand(post(2).id), timeline.openComments(post(2).id);
  answer();
  ASSERT_TRUE(page().hasSheet());
  EXPECT_TRUE(page().sheet().text().contains("Said on 2"));
  page().sheet().press("Done"), rest();

  fakes.library.hold("review");
  timeline.openComments(post(3).id);
  // The reader leaves before the answer comes, so no sheet may open over the page they went to.
  library.navigation.goTo({}), rest();
  answer();
  EXPECT_FALSE(page().hasSheet());
}

TEST_F(Timeline, TheBookInHandTakesAnUpdateThatIsShared) {
  open(1);
  page().press("Update progress"), rest();
  EXPECT_TRUE(library.get<ProgressUpdates>().open);
  page().sheet().press("50 percent").press("Share with my followers").type("Note for your followers", "Halfway.");
  page().sheet().press("Save and Share"), rest();
  EXPECT_EQ(fakes.timeline.shared_progress,
            (std::vector<fakes::FakeTimelineClient::Progress>{{fakes::id(101), 50, "Halfway."}}));
  EXPECT_FALSE(page().hasSheet());
}

TEST_F(Timeline, TheSwitchForRecommendationsGoesBackWhenItIsRefusedAndElseChangesWhatIsShown) {
  struct Pane {
    LibraryModel& library;
    View body() const { return Form({RecommendationSettingsSection(library)}); }
  };
  window = std::make_unique<Probe>(Pane{library});
  rest();
  // The first press is refused, so the switch has to go back to on. The second press then turns it
  // off, as the fake confirms; had it stayed off after the refusal, the same press would have
  // turned it on.
  errors["setPersonalizedRecommendations"] = offline;
  page().press("recommendations-personalized"), rest();
  EXPECT_TRUE(says(offline.message));
  errors.clear();
  fakes.timeline.sections = {model::PeopleSection{{}, "Readers", {{{"ann", "Ann Lee"}, model::NewReader{}, "New"}}}};
  page().press("recommendations-personalized"), rest();
  EXPECT_FALSE(fakes.timeline.personalized);
  EXPECT_FALSE(says(offline.message));
  EXPECT_EQ(timeline.discover.sections->size(), 1);
}

}  // namespace
}  // namespace app
