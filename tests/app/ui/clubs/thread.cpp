// Threads, polls, schedules and meetings.
#include "app/ui/clubs/meeting.h"
#include "app/ui/clubs/poll.h"
#include "app/ui/clubs/thread_views.h"
#include "app/ui/clubs/views.h"
#include "app/ui/library/leave_question.h"
#include "core/base/time.h"
#include "tests/app/late.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using core::Id;
using model::Role;
using Titles = std::vector<std::string>;

// The name of the field for writing. Tests type into it by this name, and its absence means that
// the reader can't write here.
constexpr char prompt[] = "Add to the discussion";
const core::CoreError offline{core::ErrorCategory::unavailable, "Away."};
const model::ProfileSummary ann{"ann", "Ann Lee"};

// Puts the post straight into the service's store, as if it had been written elsewhere. The app
// learns of it through tell() or a load. The returned id is a copy, so it stays valid when the
// store grows.
Id addPost(fakes::FakeClients& fakes, const Id& thread, const std::string& body, model::ProfileSummary author = ann) {
  return fakes.clubs.posts
      .emplace_back(model::ClubPost{.id = fakes.library.new_id(), .thread_id = thread, .author = author, .body = body})
      .id;
}

// All that is drawn as letters: blurred ones can still be read.
std::string letters(view::Element& e) {
  std::string all;
  // A redacted element adds nothing of its own, but its children are still visited. The line break
  // after each run keeps neighbouring texts from joining into a word that nobody drew.
  if (const auto* text = e.find<view::TextAttribute>(); text && !e.style->redacted)
    for (const view::Run& run : text->runs) all += run.text + '\n';
  for (const auto& child : e.children) all += letters(*child);
  return all;
}

// Nominations 801 to 803 stand for works 901 to 903, titled "Book 1" to "Book 3". Tests count on
// this: the winner 802 must become the pick with work 902.
model::ClubPoll pollOfThree() {
  model::ClubPoll poll{.id = fakes::id(800)};
  for (int i = 1; i <= 3; ++i)
    poll.nominations.push_back(
        {.id = fakes::id(800 + i), .work = {fakes::id(900 + i), "Book " + std::to_string(i)}, .nominated_by = ann});
  return poll;
}

// Shows a single thread or sheet without the library window around it. `thread` is shared with the
// view, so a test can look into the model that is on screen. `general` is the club's first thread,
// and the reader owns the club unless a test changes that.
struct ClubThreads : Screen {
  fakes::FakeClubClient& service = fakes.clubs;
  const Id club = service.add("Night Owls", Role::owner).club.id, general = service.page(club).threads[0].id;
  ClubsModel& clubs = library.get<ClubsModel>();
  std::shared_ptr<ClubThreadModel> thread;
  std::optional<Probe> page;

  // Needs a page. A test that has closed its page runs the loop directly.
  void rest() { settle(*page), settle(*page); }
  // Drops the old page before its model is replaced, then makes a new model, so the thread is read
  // from the service again as on a new visit.
  void open(const Id& which) {
    page.reset();
    thread = std::make_shared<ClubThreadModel>(library, club, which, "");
    page.emplace(ClubThreadView{thread});
    rest();
  }
  // Shows whatever sheet the clubs model holds, but opens none itself; the sheet is chosen before
  // or after this call, for example by openClubPoll().
  void openSheet() {
    page.emplace(ClubSheets(library, Text("Club")), Size{900, 1400});
    rest();
  }
  void send(const std::string& text) { page->type(prompt, text).press("Send"), rest(); }
  // Only sends the event. What the app does with it is seen after rest(), so several can be sent
  // before it reacts.
  void tell(model::ClubChange what, std::optional<Id> in = {}) { fakes.live.send(model::ClubUpdated{club, what, in}); }
  std::string me() { return clubs.social.myHandle().value(); }
  // In the order in which the thread holds them, with posts that are still waiting to be sent
  // among them.
  Titles bodies() {
    Titles all;
    for (const auto& post : thread->posts()) all.push_back(post->body);
    return all;
  }
  std::string toast() { return library.toasts.current.peek() ? library.toasts.current.peek()->message : ""; }
};

// Before the gate is opened neither the title, a post, its author nor the field for writing may be
// found. After it the post is readable except for its spoilers, which open one at a time.
TEST_F(ClubThreads, AGateTellsNothingOfItsThreadAndAPostNothingOfItsSpoilers) {
  const auto pick = service.add_pick(
      service.page(club),
      {.work_id = fakes::id(900), .schedule = {"2024-03-01", "2024-03-09", {}, {{"Part 1", "2024-03-09"}}}});
  std::ranges::find(service.page(club).threads, pick.book_thread_id, &model::ClubThread::id)->title = "The wedding";
  addPost(fakes, pick.book_thread_id, "It was ||the butler|| with ||a rope||.");
  open(pick.book_thread_id);
  EXPECT_EQ(thread->title(), "Hidden thread");
  // The dump and the drawn letters are both searched, since a secret may be kept out of one and
  // still stand in the other.
  for (const char* secret : {"wedding", "It was", "Ann Lee", prompt})
    EXPECT_FALSE((page->dump() + letters(page->tree().root())).contains(secret)) << secret;

  fakes.library.errors["clubThread"] = offline;  // it has all that is to be shown
  page->press("Show Anyway"), rest();
  EXPECT_TRUE(page->has("The wedding") && page->has(prompt) && page->dump().contains("It was"));
  EXPECT_FALSE(page->dump().contains("butler") || page->dump().contains("rope"));
  // Spoilers are counted from 1 in the order of the text, so this opens "a rope" and must leave
  // "the butler" covered.
  page->press("Show spoiler 2");
  EXPECT_TRUE(page->dump().contains("rope") && !page->dump().contains("butler"));
}

TEST_F(ClubThreads, APostsMenuFollowsRoleAuthorAndLock) {
  // Added below to the menu of each post that isn't the reader's own, whatever their role.
  const Titles others{"-", "Report Post…", "Mute @ann", "Block @ann…"};
  const struct {
    std::optional<Role> role;
    bool mine, locked;
    Titles first;
  } cases[] = {{Role::member, false, false, {"Reply", "Copy"}},
               {Role::member, true, false, {"Reply", "Copy", "Delete Post"}},
               {Role::moderator, false, false, {"Reply", "Copy", "Hide Post"}},
               {Role::owner, true, true, {"Copy", "Delete Post"}},
               {std::nullopt, false, false, {"Copy"}}};
  // Each row is copied, so `expected` can be extended here without changing the table.
  for (auto [role, mine, locked, expected] : cases) {
    // Turns a role into a membership; without a role the club has no membership, and the reader is
    // a stranger.
    service.page(club).club.me = role.transform([](Role as) { return model::MyClubMembership{as}; });
    service.page(club).threads[0].locked = locked;
    service.posts.clear();
    addPost(fakes, general, "Hello", mine ? model::ProfileSummary{me(), "Me"} : ann);
    open(general);
    if (!mine) expected.insert(expected.end(), others.begin(), others.end());
    EXPECT_EQ(page->menu("post-more").titles(), expected);
    // Writing needs both a membership and an open thread. The owner's locked thread has no field
    // either.
    EXPECT_EQ(page->has(prompt), role && !locked);
  }
}

TEST_F(ClubThreads, AnAnswerSaysToWhomUnlessItStandsRightBelow) {
  const Id first = addPost(fakes, general, "Who did it?"),
           second = addPost(fakes, general, "The butler.", {"bo", "Bo"});
  // Links the post that was added last to the one it answers, which need not exist.
  const auto answer = [&](const char* body, const Id& to) {
    addPost(fakes, general, body, {"cy", "Cy"});
    service.posts.back().parent_id = to;
  };
  answer("A fair bet!", second), answer("I wonder, too.", first), answer("To whom?", fakes::id(7));
  open(general);
  EXPECT_GT(page->place("A fair bet!").x, page->place("The butler.").x);
  EXPECT_FALSE(page->has("Replying to Bo"));
  EXPECT_LT(page->place("Replying to Ann Lee").y, page->place("I wonder, too.").y);
  EXPECT_EQ(page->place("I wonder, too.").x, page->place("The butler.").x);
  EXPECT_TRUE(page->has("Replying to a post"));
}

// Follows one draft from the service into the field, through a failed saving at quitting, to the
// post that is sent. The post it answers must survive all of this.
TEST_F(ClubThreads, ADraftIsWrittenAfterAPauseAndComesBackAsAReply) {
  const Id parent = addPost(fakes, general, "Who else cried?");
  service.drafts[general] = {club, general, "I did", parent};
  open(general);
  EXPECT_TRUE(page->has("Replying to Ann Lee"));
  // The second text restarts the pause. Nothing is saved after 299 ms, and at 300 ms the last text
  // is, in one go.
  page->type(prompt, "I did, t").type(prompt, "I did, twice"), computer.wait(299ms);
  EXPECT_EQ(fakes.library.asked("saveClubDraft"), 0);
  computer.wait(1ms);
  EXPECT_EQ(service.drafts[general].body, "I did, twice");

  page->type(prompt, "I did, thrice");
  // The newest text isn't saved yet and can't be, so quitting has to ask first. Answering with
  // false stays, and the text can still be sent.
  fakes.library.errors["saveClubDraft"] = offline;
  root.quit([](bool) {}), rest();
  EXPECT_TRUE(library.get<LeaveQuestion>().message.peek());
  library.get<LeaveQuestion>().answer(false);
  fakes.library.errors.clear();
  page->key("Ctrl+Return"), rest();
  EXPECT_EQ(service.posts.back().body, "I did, thrice");
  EXPECT_EQ(service.posts.back().parent_id, parent);
  EXPECT_TRUE(service.drafts.empty());
}

// Locking takes the right to send, not the text: the field stays with what was typed, so it can
// still be copied, while "Send" is disabled.
TEST_F(ClubThreads, WhatIsTypedStaysInSightWhenTheThreadIsLocked) {
  open(general);
  page->type(prompt, "Too late");
  service.page(club).threads[0].locked = true;
  fakes.live.send(model::LiveReset{}), rest();
  EXPECT_EQ(page->find(prompt).value, "Too late");
  EXPECT_FALSE(page->find("Send").enabled);
}

// The thread already holds an equal post by the reader, so matching by words alone would go wrong.
// The new post must be there once from the moment it is sent: before the event, after it, and
// after the delayed answer.
TEST_F(ClubThreads, AnOwnPostStandsOnceThoughItsEventComesBeforeItsAnswer) {
  addPost(fakes, general, "Yes", {me(), "Me"});
  open(general);
  fakes.library.hold("postToClubThread");
  page->type(prompt, "Yes").press("Send");
  EXPECT_EQ(bodies(), (Titles{"Yes", "Yes"}));
  // The event makes the thread load while the answer to the sending is still held back, so the
  // loaded post and the one shown in advance have to be recognised as the same.
  rest(), tell(model::ClubChange::post, general), rest();
  EXPECT_EQ(bodies(), (Titles{"Yes", "Yes"}));
  EXPECT_EQ(*thread->composer.body, "");
  fakes.library.release("postToClubThread");
  // Waits for the held answer to be worked off; the count must not change by it.
  loop.until([&] { return !thread->composer.sending.peek(); });
  EXPECT_EQ(bodies(), (Titles{"Yes", "Yes"}));

  // Once the service no longer has the post, no copy kept from the sending may remain.
  rest(), service.posts.pop_back(), thread->load(), rest();  // deleted on another computer
  EXPECT_EQ(bodies(), Titles{"Yes"});
}

// The post is still queued here although the service has it. The thread must see that they are one
// and stop showing it as waiting, on the first visit and on the second.
TEST_F(ClubThreads, APostWhoseAnswerWasLostStandsOnce) {
  open(general);
  service.is_offline = true;
  send("Yes");
  EXPECT_EQ(page->all("Waiting to send").size(), 1u);
  addPost(fakes, general, "Yes", {me(), "Me"});  // it has arrived
  for (int visit = 0; visit < 2; ++visit) {
    open(general);
    EXPECT_EQ(bodies(), Titles{"Yes"});
    EXPECT_FALSE(page->has("Waiting to send"));
  }
}

// The counterpart of the test above: the equal post is two minutes older than the waiting one, so
// it can't be its arrival, and the waiting one must stay.
TEST_F(ClubThreads, APostThatWaitsStaysThoughTheSameWordsWereSaidBefore) {
  addPost(fakes, general, "Yes", {me(), "Me"});
  service.posts.back().created_at = "2023-11-01T12:00:00Z";
  service.is_offline = true;
  service.queue.push_back({"k", club, general, {"Yes"}, {me(), "Me"}, *core::parse_time("2023-11-01T12:02:00Z")});
  // The entry was put into the service's queue behind the app's back; the flush makes the outbox
  // take notice of it.
  library.get<ClubOutbox>().flush();
  open(general);
  EXPECT_EQ(page->all("Waiting to send").size(), 1u);
  fakes.library.hold("postToClubThread");
  send("Yes");
  // One that was posted, one that waits and one that is being sent, all with the same words, are
  // three posts.
  EXPECT_EQ(bodies(), (Titles{"Yes", "Yes", "Yes"}));
  fakes.library.release("postToClubThread");
}

// A long thread opens at its newest posts and stays there as others write. Events must cost few
// requests, and no post may be lost or doubled by them.
TEST_F(ClubThreads, ALongOneOpensAtItsEndAndFollowsIt) {
  for (int i = 0; i < 60; ++i) addPost(fakes, general, "Post " + std::to_string(i));
  open(general);
  EXPECT_TRUE(page->has("Post 59"));
  EXPECT_FALSE(page->has("Post 19"));

  const int before = fakes.library.asked("clubThread");
  // Progress in the club and a post in another thread don't concern this one, so they must not
  // cause a request.
  tell(model::ClubChange::progress), tell(model::ClubChange::post, fakes::id(7)), rest();
  EXPECT_EQ(fakes.library.asked("clubThread"), before);
  fakes.library.hold("clubThread");
  // More events than there are pages arrive while an answer is held; they must be gathered, not
  // answered one by one.
  for (int i = 0; i < 51; ++i) tell(model::ClubChange::post, general);
  rest(), fakes.library.release("clubThread");
  loop.until([&] { return !thread->list.isRefreshing.peek(); });
  EXPECT_LE(fakes.library.asked("clubThread"), before + 2 + 3);  // its end twice, and all three pages

  send("Mine");
  EXPECT_EQ(bodies().size(), 61u);
  EXPECT_TRUE(page->has("Mine"));
  // One event for twenty posts: the thread has to read on until it has them all, 61 and 20.
  for (int i = 0; i < 20; ++i) addPost(fakes, general, "Later");
  tell(model::ClubChange::post, general), rest();
  EXPECT_EQ(bodies().size(), 81u);
}

// The service gives 560 as the place where the end begins, so the last 40 of 600 posts come first.
// The other 560 are read afterwards and must not move what the reader is looking at.
TEST_F(ClubThreads, ALongOneShowsItsEndBeforeAllIsRead) {
  for (int i = 0; i < 600; ++i) addPost(fakes, general, "Post " + std::to_string(i));
  service.thread_ends[general] = "560";  // it has grown since
  page.reset();
  thread = std::make_shared<ClubThreadModel>(library, club, general, "");
  page.emplace(ClubThreadView{thread});
  EXPECT_FALSE(page->has("Post 599"));
  loop.until([&] { return thread->isOpen.peek(); });
  // Holding the next request stops the loading at the point where only the end is there.
  fakes.library.hold("clubThread"), rest();
  EXPECT_EQ(bodies().size(), 40u);
  EXPECT_TRUE(page->has("Post 599"));
  const double at = page->place("Post 599").y;
  fakes.library.release("clubThread"), loop.until([&] { return !thread->list.hasMore.peek(); }), rest();
  EXPECT_EQ(bodies().size(), 600u);
  // 560 posts were put in above this one, so the view must have been scrolled by exactly their
  // height.
  EXPECT_EQ(page->place("Post 599").y, at);
}

// New posts keep coming while the thread is read. If each event began the reading anew it would
// not end, so the number of requests is bounded.
TEST_F(ClubThreads, ALongOneIsReadToItsEndWhileManyWrite) {
  for (int i = 0; i < 600; ++i) addPost(fakes, general, "Post " + std::to_string(i));
  int told = fakes.library.asked("clubThread");
  const int most = told + 50;
  page.reset();
  thread = std::make_shared<ClubThreadModel>(library, club, general, "");
  page.emplace(ClubThreadView{thread});
  loop.until([&] {
    const int asked = fakes.library.asked("clubThread");
    // Another post is written after every ten requests, so the end moves on while it is being
    // approached.
    if (asked >= told + 10) told = asked, addPost(fakes, general, "New"), tell(model::ClubChange::post, general);
    // Also stops when the limit is passed, so that endless reading fails the test instead of
    // hanging it.
    return *thread->isOpen || asked > most;
  });
  EXPECT_LE(fakes.library.asked("clubThread"), most);
  rest();
  EXPECT_EQ(bodies().size(), service.posts.size());
}

// The price of an event depends on what changed: news at the end of the thread takes one request,
// while a change further up must still be found, though it may take more.
TEST_F(ClubThreads, ANewPostCostsOneRequestAndAChangeOnAnEarlierPageIsSeen) {
  for (int i = 0; i < 50; ++i) addPost(fakes, general, "Post " + std::to_string(i));
  open(general);
  // Sends the events together, lets the app settle and returns how many requests that took.
  const auto requestsFor = [&](int events) {
    const int before = fakes.library.asked("clubThread");
    for (int i = 0; i < events; ++i) tell(model::ClubChange::post, general);
    return rest(), fakes.library.asked("clubThread") - before;
  };
  addPost(fakes, general, "New");
  EXPECT_EQ(requestsFor(1), 1);
  EXPECT_EQ(bodies().back(), "New");
  // Post 45 of 50 is near the end, so the same single request that looks for new posts brings its
  // like.
  service.posts[45].like_count = 1;
  EXPECT_EQ(requestsFor(1), 1);
  EXPECT_EQ(thread->likes(*thread->posts()[45]).count, 1u);

  addPost(fakes, general, "Newer");
  // Post 3 is far from the end, and a new post arrives with it. The thread mustn't be content with
  // the end alone.
  service.posts[3].like_count = 1;
  requestsFor(2);
  EXPECT_EQ(bodies().back(), "Newer");
  EXPECT_EQ(thread->likes(*thread->posts()[3]).count, 1u);
  // 50 posts and the two new ones make 52, less this one 51. "Post 8" must move up to its place
  // without a gap.
  service.posts.erase(service.posts.begin() + 7);
  requestsFor(1);
  EXPECT_EQ(bodies().size(), 51u);
  EXPECT_EQ(bodies()[7], "Post 8");
}

// A refused post goes back to the field if that is empty, and is kept as a draft. If something
// else has been typed meanwhile it must not be overwritten, so the refused post stays in the
// thread with the reason and a choice.
TEST_F(ClubThreads, ARefusedTextReturnsToAnEmptyComposerAndElseWaitsWithItsReason) {
  open(general);
  service.refusal = "Couldn't post your message. Locked.";
  send("First");
  EXPECT_EQ(*thread->composer.body, "First");
  EXPECT_EQ(service.drafts[general].body, "First");
  EXPECT_EQ(toast(), service.refusal);
  EXPECT_TRUE(service.queue.empty() && bodies().empty());

  // "Second" is typed after sending but before the refusal is in, so the field is taken when
  // "First" comes back.
  page->press("Send").type(prompt, "Second"), rest();
  EXPECT_TRUE(page->has("Don't Send") && page->dump().contains("Locked."));
  service.refusal.reset();
  // Sends "First" from the thread and leaves "Second" in the field alone.
  page->press("Try Again"), rest();
  ASSERT_EQ(service.posts.size(), 1u);
  EXPECT_EQ(bodies(), Titles{"First"});
  EXPECT_EQ(*thread->composer.body, "Second");
}

// Posts wait in the outbox, not in the page: they go out after the thread was closed, and a
// refusal still reaches the reader as a message, with the text saved as a draft of its thread.
TEST_F(ClubThreads, WhatWaitsGoesOutAtTheReconnectAndARefusalInAClosedThreadIsTold) {
  open(general);
  service.is_offline = true;
  fakes.live.set(model::LiveState::offline);
  send("Later"), send("Never");
  EXPECT_EQ(page->all("Waiting to send").size(), 2u);
  // Withdraws "Never", the second of the two, so that only "Later" may go out.
  thread->outbox.discard(thread->posts()[1]->pending_id), rest();
  // Both go, since the page shares the model and would keep it alive.
  page.reset(), thread.reset();
  service.is_offline = false;
  fakes.live.set(model::LiveState::live), loop.run_steps();
  ASSERT_EQ(service.posts.size(), 1u);
  EXPECT_EQ(service.posts[0].body, "Later");

  // Left over from an earlier run, for a thread that isn't open. Signing in must send it without
  // anyone visiting the thread.
  service.queue = {{"key", club, fakes::id(7), {"From yesterday"}}};
  service.refusal = "Couldn't post your message. Gone.";
  root.signedIn(), loop.run_steps();
  EXPECT_EQ(toast(), service.refusal);
  EXPECT_EQ(service.drafts[fakes::id(7)].body, "From yesterday");
}

// Needs the whole window, as the message is laid over the page there. Its lower edge may touch the
// field but not cover it.
TEST_F(ClubThreads, AToastStandsAboveTheComposer) {
  page.emplace(LibraryWindow{root}, Size{900, 700});
  library.navigation.openClubThread(club, general, ""), rest();
  clubs.social.inform("Post hidden"), rest();
  EXPECT_EQ(page->all("toast").size(), 1u);
  EXPECT_LE(page->place("toast").bottom(), page->place(prompt).y);
}

TEST_F(ClubThreads, AHighlightIsQuotedAndAFirstLoadThatFailsCanBeTriedAgain) {
  // Says which of the reader's books belongs to the club; its highlights are the ones offered for
  // quoting.
  service.local[club].book = fakes::id(1);
  fakes.library.highlights = {{.id = fakes::id(50), .book_id = fakes::id(1), .text = "Call me early."}};
  fakes.library.errors["clubThread"] = offline;
  open(general);
  fakes.library.errors.clear();
  page->press("Try Again"), rest();
  EXPECT_TRUE(page->has("No posts yet. Start the conversation."));
  page->press("Quote a Highlight"), rest();
  page->sheet().press("Call me early."), rest();
  EXPECT_FALSE(page->hasSheet());
  // After a highlight is chosen the reader can write at once, without going back to the field
  // first.
  EXPECT_TRUE(page->find(prompt).focused);
  send("So true");
  EXPECT_EQ(service.posts.at(0).quote.value().text, "Call me early.");
}

// Follows a poll from a vote that fails, through the votes of others and a tie, to the schedule
// for the winner and the next poll. The same sheet has to change with the poll, and to tell its
// own failures.
TEST_F(ClubThreads, APollShowsOthersVotesAndItsWinnerBecomesTheNextBook) {
  service.page(club).poll = pollOfThree();
  openClubPoll(clubs, club), openSheet();
  fakes.library.errors["setClubVotes"] = offline;
  page->sheet().act("Book 2", "Approve"), rest();
  fakes.library.errors.clear();
  page->sheet().press("Retry"), rest();
  EXPECT_TRUE(page->sheet().has("1 member has voted"));
  model::ClubPoll& poll = *service.page(club).poll;
  // Another member votes. The numbers are changed in the service and reach the sheet through the
  // event.
  poll.voters = 2, poll.winner_nomination_id = fakes::id(802), tell(model::ClubChange::poll), rest();
  EXPECT_TRUE(page->sheet().has("2 members have voted"));
  EXPECT_TRUE(page->sheet().has("Leading"));
  // The service still names a winning nomination, but with a tie nobody may be shown as leading.
  poll.tied = true, tell(model::ClubChange::poll), rest();
  EXPECT_FALSE(page->sheet().has("Leading"));

  page->sheet().press("Make It the Next Pick"), rest();
  // The book was settled by the vote, so the schedule offers no way to choose another.
  EXPECT_FALSE(page->sheet().has("Change"));
  page->sheet().press("Percent").type("Label", "");
  // With an empty label the schedule can't be saved, and the press on "Save" throws.
  EXPECT_THROW(page->sheet().press("Save"), std::exception);
  page->sheet().type("Label", "The letters");
  // Saving the pick and closing the poll are separate requests. If the second fails the sheet
  // stays, and "Save" must be able to finish the work.
  fakes.library.errors["closeClubPoll"] = offline;
  page->sheet().press("Save"), rest();
  fakes.library.errors.clear();
  page->sheet().press("Save"), rest();
  const model::ClubPick pick = service.page(club).pick.value();
  EXPECT_EQ(pick.work.id, fakes::id(902));
  EXPECT_EQ(pick.sections.at(0).label, "The letters");
  // The schedule has four parts unless it is changed, and in percent the last one has to end at
  // 100.
  EXPECT_EQ(pick.sections.at(3).end_percent, 100);
  EXPECT_TRUE(page->sheet().has("The poll is closed"));

  // lastError is emptied first, so that what the sheet tells about its own loading can't hide
  // behind, or be joined by, a general error.
  fakes.library.errors["clubPoll"] = offline, clubs.social.lastError = std::nullopt;
  openClubPoll(clubs, club), openSheet();
  EXPECT_TRUE(page->sheet().has("Couldn't load the poll"));
  EXPECT_FALSE(*clubs.social.lastError);
  fakes.library.errors.clear();
  openClubPoll(clubs, club), openSheet();
  page->sheet().press("Open a Poll"), rest();
  EXPECT_TRUE(page->sheet().has("0 members have voted"));
}

// The note goes with the nomination that is sent. While the request is on its way the field is
// disabled, since words typed then would not be part of it.
TEST_F(ClubThreads, ANominationTakesItsNoteAndNoneIsTypedTooLate) {
  service.page(club).poll = pollOfThree();
  const auto poll = std::make_shared<ClubPollModel>(clubs, club);
  page.emplace(ClubPollSheet{poll}), rest();
  page->press("Nominate a Book").sheet().type("A note for the club", "Short.");
  fakes.library.hold("nominateForClubPoll");
  poll->nominate(fakes::id(910)), page->settle();
  EXPECT_FALSE(page->sheet().find("A note for the club").enabled);
  fakes.library.release("nominateForClubPoll");
  loop.until([&] { return !poll->isWorking.peek(); });
  EXPECT_EQ(service.page(club).poll->nominations.back().note, "Short.");

  rest(), page->press("Nominate a Book");
  // The same work again: the sheet says so in its own words. For another work the service's
  // refusal is shown in the same place.
  poll->nominate(fakes::id(910)), rest();
  EXPECT_TRUE(page->sheet().text().contains("is already in the poll."));
  fakes.library.errors["nominateForClubPoll"] = {core::ErrorCategory::conflict, "That book is already nominated."};
  poll->nominate(fakes::id(911)), rest();
  EXPECT_TRUE(page->sheet().text().contains("That book is already nominated."))  // by another member, just now
      << page->sheet().text();
}

// The finish may be put before the start, as happens while a date is typed, but then saving is off
// and the issue names the field. A valid day makes it possible again.
TEST_F(ClubThreads, AScheduleThatEndsBeforeItStartsCannotBeSaved) {
  ClubScheduleModel schedule(clubs, club);
  schedule.choose(fakes::id(900), "Emma", {});
  EXPECT_TRUE(schedule.canSave());
  schedule.finishBy = *schedule.startsOn - std::chrono::days(1);
  EXPECT_FALSE(schedule.canSave());
  EXPECT_EQ(schedule.issues->at(0).field, "finish_by");
  schedule.finishBy = *schedule.startsOn + std::chrono::days(7);
  EXPECT_TRUE(schedule.canSave());
}

// The club's books end on 9 February and 9 March, the later one listed first. The new one begins
// the day after the latest end, 10 March, and its last part is due 28 days later, on 7 April.
TEST_F(ClubThreads, TheNextBookIsPlannedForTheEndOfThoseThatTheClubHas) {
  for (const auto& [state, start, finish] : {std::tuple(model::PickState::upcoming, "2099-02-10", "2099-03-09"),
                                             {model::PickState::current, "2020-01-01", "2099-02-09"}})
    service.add_pick(service.page(club), {fakes::id(900), {}, state, {start, finish, {}, {{"Part 1", finish}}}});
  ClubScheduleModel schedule(clubs, club);
  openSheet();
  schedule.choose(fakes::id(901), "Emma", {});
  // The first day and the day on which the last part is due, which together show whether the parts
  // moved with the dates.
  const auto days = [&] { return schedule.form().starts_on + " " + schedule.sections->back().due_on; };
  EXPECT_EQ(days(), "2099-03-10 2099-04-07");
  schedule.startNow = true;
  EXPECT_TRUE(days().starts_with(clubs.today()));
  schedule.startNow = false;
  EXPECT_EQ(days(), "2099-03-10 2099-04-07");
  // Now the finish is chosen by hand: 17 March. Starting today must then move only the beginning,
  // while before it the whole plan moved.
  schedule.finishBy = *schedule.startsOn + std::chrono::days(7);
  schedule.startNow = true;
  EXPECT_EQ(days(), clubs.today() + " 2099-03-17");
  EXPECT_TRUE(schedule.canSave());
}

// Only the end of a saved plan is moved. The last part must follow to 28 March, and the names and
// percentages must stay as they were.
TEST_F(ClubThreads, ABookCanBeGivenAWeekMore) {
  const model::SectionMode percent = model::SectionMode::percent;
  const auto pick = service.add_pick(
      service.page(club),
      {.work_id = fakes::id(900),
       .schedule = {
           "2099-03-01", "2099-03-21", percent, {{"The ship", "2099-03-04", 30}, {"The wreck", "2099-03-21", 100}}}});
  clubs.changed(club), openSheet();
  const auto schedule = std::make_shared<ClubScheduleModel>(clubs, club, pick);
  EXPECT_EQ(schedule->sections->front().due_on, "2099-03-04");
  // Opening a plan fills in the form, which must not count as something the reader has typed.
  EXPECT_FALSE(schedule->hasInput());
  const core::Day finish = *schedule->finishBy;
  // For a moment the finish lies before the start. The parts can't be spread over such a span, and
  // passing through it must not lose them.
  schedule->finishBy = *schedule->startsOn - std::chrono::days(1);  // while the day is typed before its month
  schedule->finishBy = finish + std::chrono::days(7);
  ASSERT_TRUE(schedule->canSave());
  schedule->save(), rest();
  EXPECT_TRUE(*schedule->isSaved);
  const model::ClubPick& now = *service.page(club).pick;
  // Both days are joined into one text: the finish and the day of the last part must each be 28
  // March.
  EXPECT_EQ(now.finish_by + now.sections[1].due_on, "2099-03-282099-03-28");
  EXPECT_EQ(now.sections[0].label + std::to_string(*now.sections[0].end_percent), "The ship30");
}

// Members may already have marked parts of a book that has begun, so parts can be added to it but
// not taken away. One that lies ahead can have both.
TEST_F(ClubThreads, ABookThatHasBegunGetsNoFewerPartsToMark) {
  for (const char* start : {"2020-03-01", "2099-03-01"}) {
    const auto pick = service.add_pick(
        service.page(club),
        {.work_id = fakes::id(900),
         .schedule = {start, "2099-03-21", {}, {{"The ship", "2099-03-04"}, {"The wreck", "2099-03-21"}}}});
    openClubSchedule(clubs, club, pick);
    openSheet();
    // Days written as year, month and day sort as text in the order of time, so this is true for
    // 2099 and false for 2020.
    EXPECT_EQ(page->sheet().find("Less").enabled, start > clubs.today());
    EXPECT_TRUE(page->sheet().find("More").enabled);
  }
}

// Going from four parts to three takes "The wreck" away, and five brings it back in fourth place;
// changed dates, even an impossible one, leave the names alone. Only regenerate() replaces them
// all with numbers.
TEST_F(ClubThreads, WhatTheSectionsAreCalledStaysWhenTheBookIsDividedAnew) {
  ClubScheduleModel schedule(clubs, club);
  schedule.sections.edit([](auto& all) { all[0].label = "The ship", all[3].label = "The wreck"; });
  schedule.sectionCount = 3, schedule.sectionCount = 5;
  schedule.finishBy = *schedule.startsOn - std::chrono::days(1);
  schedule.finishBy = *schedule.startsOn + std::chrono::days(50);
  const auto labels = [&] {
    Titles all;
    for (const auto& section : *schedule.sections) all.push_back(section.label);
    return all;
  };
  EXPECT_EQ(labels(), (Titles{"The ship", "Part 2", "Part 3", "The wreck", "Part 5"}));
  schedule.regenerate();
  EXPECT_EQ(labels(), (Titles{"Part 1", "Part 2", "Part 3", "Part 4", "Part 5"}));
}

TEST_F(ClubThreads, AMeetingSavedUnchangedStaysUnchanged) {
  // Chosen for times that are hard to turn back into UTC: Berlin's hour that comes twice, the
  // first moment after New York's clocks jump from 2:00 to 3:00, and Lord Howe's change of half an
  // hour, where 1:45 comes twice. Kathmandu, at 5:45 ahead, is just at midnight on New Year's Day.
  // The last zone doesn't exist.
  const std::pair<const char*, const char*> cases[] = {
      {"2026-10-25T00:30:00Z", "Europe/Berlin"},  // half past two, the first time
      {"2026-10-25T01:30:00Z", "Europe/Berlin"},  // and the second
      {"2026-03-08T07:00:00Z", "America/New_York"}, {"2026-04-04T15:15:00Z", "Australia/Lord_Howe"},
      {"2026-12-31T18:15:00Z", "Asia/Kathmandu"},   {"2026-06-01T12:00:00Z", "Mars/Olympus"}};
  for (const auto& [start, zone] : cases) {
    const model::ClubMeeting meeting{
        .id = fakes::id(70), .starts_at = start, .duration_minutes = 90, .time_zone = zone, .note = "Cake"};
    service.page(club).next_meeting = meeting;
    openClubMeeting(clubs, club, meeting), openSheet();
    // Changing the zone and changing it back must not move the start either, or settle on the
    // other of two equal times.
    page->sheet().type("Time zone", "UTC").type("Time zone", zone).press("Save"), rest();
    EXPECT_FALSE(page->hasSheet()) << zone;
    EXPECT_EQ(service.page(club).next_meeting, meeting) << start;
  }
  // A start that can't be read gives the form today's date to begin with.
  const ClubMeetingEditorModel unreadable(clubs, club, model::ClubMeeting{.id = fakes::id(70), .starts_at = "soon"});
  EXPECT_EQ(core::day_text(core::local_day(unreadable.startsAt())), clubs.today());
}

// A place that isn't a zone and a link that isn't one each keep the meeting from being saved. When
// the service then fails, pressing "Save" again has to be enough, with nothing typed twice.
TEST_F(ClubThreads, AMeetingsTimeIsThatOfItsZoneAndItsTextOutlastsAFailure) {
  openClubMeeting(clubs, club, {}), openSheet();
  page->sheet().type("Time zone", "America/Boston");
  EXPECT_THROW(page->sheet().press("Save"), std::exception);
  page->sheet().type("Time zone", "America/New_York").type("Video link (optional)", "call me");
  EXPECT_THROW(page->sheet().press("Save"), std::exception);
  fakes.library.errors["createClubMeeting"] = offline;
  page->sheet().type("Video link (optional)", "https://example.org/owls").press("Save"), rest();
  fakes.library.errors.clear();
  page->sheet().press("Save"), rest();
  const model::ClubMeeting meeting = service.page(club).next_meeting.value();
  // The zone was changed after the form had proposed its time, so 18:00 must mean the clock there:
  // with New York five hours behind, that is 23:00 UTC.
  EXPECT_TRUE(meeting.starts_at.ends_with("T23:00:00Z")) << meeting.starts_at;  // 18:00 there, in November
  EXPECT_EQ(meeting.video_url, "https://example.org/owls");
  EXPECT_TRUE(toast().starts_with("Meeting planned for ")) << "a later one isn't shown";
}

// As current() is set here, before the test's body runs, the clients that each round makes are
// already under this object's control.
struct ClubThreadCrossings : Late {
  support::TestLoop timers;
  const bool is_late = (current() = this);
};

// The reader likes, votes, deletes and undoes at random while answers come late. At rest each post
// that is shown must exist with the same likes, no post may be missing, and the votes must agree.
TEST_F(ClubThreadCrossings, LikesVotesAndDeletionsAgreeWithTheServiceAtRest) {
  // Ends at the first round that fails, which keeps its messages from being buried under those of
  // later ones.
  for (int round = 0; round < 60 && !HasFailure(); ++round) {
    fakes::FakeClients fakes;
    fakes::FakeSurroundings computer{timers};
    AppModel root{fakes.clients(), computer.surroundings()};
    LibraryModel& library = *root.library.peek();
    answerAll();
    model::ClubPage& club = fakes.clubs.add("Night Owls", Role::member);
    const Id general = club.threads[0].id;
    club.poll = pollOfThree();
    // Eight posts at three to a page need three pages, so actions also fall between the loading of
    // pages.
    fakes.social.page_size = 3;
    // Written as the reader, because the steps below also delete posts.
    for (int i = 0; i < 8; ++i) addPost(fakes, general, "Post", library.get<SocialModel>().myProfileSummary().value());
    const auto thread = std::make_shared<ClubThreadModel>(library, club.club.id, general, "");
    const auto poll = std::make_shared<ClubPollModel>(library.get<ClubsModel>(), club.club.id);
    thread->watch(), poll->load(), answerAll();

    // Every other round runs without failures, and those are held to the stricter check at the
    // end.
    const bool fails = round % 2;
    std::map<Id, bool> liked;  // as last wished
    std::set<Id> approved;
    for (int step = 0; step < 60; ++step) {
      fakes.library.errors.clear();
      for (const char* method : {"setClubPostLiked", "deleteClubPost", "setClubVotes", "clubThread", "clubPoll"})
        if (fails && below(4) == 0) fakes.library.errors[method] = offline;
      const ShownPosts posts = thread->posts();
      const auto post = posts.empty() ? nullptr : posts[below(posts.size())];
      const Id nomination = fakes::id(801 + int(below(3)));
      switch (below(12)) {
        case 0:
        case 1:
          // Notes the state right after the press, which is what the reader wants in the end if
          // nothing fails.
          if (post) thread->toggleLike(*post), liked[post->id] = thread->likes(*post).liked;
          break;
        case 2:
        case 3:
          poll->toggle(nomination);
          // Turns the approval round, like the press itself: what was in the set is taken out, and
          // what wasn't is put in.
          if (!approved.erase(nomination)) approved.insert(nomination);
          break;
        case 4:
          if (post && below(2)) thread->deletePost(*post);
          break;
        case 5: below(2) ? library.toasts.performAction() : library.toasts.dismiss(); break;
        case 6: thread->load(), poll->load(); break;
        case 7: thread->loadMore(); break;
        // Cases 8 to 11, a third of the steps, deliver one answer each.
        default: answerOne();
      }
    }
    fakes.library.errors.clear();
    // The minute lets deletions pass the time in which they can be undone; the requests that this
    // sends are answered in the next turn.
    for (int i = 0; i < 4; ++i) answerAll(), computer.wait(60s);
    if (thread->list.hasMore) thread->load(), answerAll();  // the fake's cursors are places, which deletions move
    // Bounded, so that pages which never come to an end fail the checks below and don't hang the
    // test.
    for (int times = 0; times < 1'000 && thread->list.hasMore; ++times) thread->loadMore(), answerAll();

    std::map<Id, model::LikeState> shown, stored;
    for (const auto& post : thread->posts()) shown[post->id] = thread->likes(*post);
    for (const model::ClubPost& post : fakes.clubs.posts) stored[post.id] = {post.liked_by_me, post.like_count};
    // One direction only: what is shown must be stored. That nothing stored is missing is checked
    // after the load, by the number of posts.
    for (const auto& [id, like] : shown) EXPECT_TRUE(stored.contains(id) && stored[id] == like) << round;
    thread->load(), answerAll();
    EXPECT_EQ(thread->posts().size(), stored.size());
    EXPECT_EQ(poll->poll()->nominations, club.poll->nominations);
    const auto votes = poll->poll()->my_votes;
    // The order of votes has no meaning, so only the members of the two lists are compared.
    EXPECT_TRUE(std::ranges::is_permutation(votes, club.poll->my_votes));
    // A request that failed may rightly have taken a wish back, so wishes are compared only in
    // rounds without failures.
    if (!fails) {
      EXPECT_TRUE(std::ranges::is_permutation(votes, approved));
      // A post that was never pressed isn't in `liked`, and looking it up gives false, which is
      // how all posts began.
      for (const auto& [id, like] : stored) EXPECT_EQ(like.liked, liked[id]);
    }
    // The clients and models of this round are destroyed at the end of the loop, so no answer to
    // them may still be on its way.
    answerAll();
  }
}

}  // namespace
}  // namespace app
