/*
 * Checks what timeline cards say, offer and do, with the cards laid out on their own and not
 * inside the timeline page. A test hands posts to the fake social service through show(), which
 * loads the model and lets the page come to rest, and then reads labels, actions and texts or
 * presses buttons. Effects are looked for on the page, in the records of the fake services and in
 * the fake clipboard. Later tests put suggestions and clubs among the posts.
 */
#include "app/ui/timeline/cards.h"

#include "app/ui/clubs/times.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/rate_read.h"
#include "app/ui/social/report.h"
#include "app/ui/timeline/views.h"
#include "core/base/time.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using namespace model;
using fakes::id;
using Texts = std::vector<std::string>;

const ProfileSummary ann{"ann", "Ann Lee"}, me{"me_me", "Me"};
const WorkRef emma{id(701), "Emma"}, kim{id(702), "Kim"};
const ClubRef owls{id(601), "Night Owls", {}};
const core::Id reviewID = id(401), quoteID = id(402);

// All that the model has laid out, each card with its number as its tag.
struct AllCards {
  TimelineModel& timeline;
  View body() const {
    Views cards;
    for (const TimelineSlot& slot : **timeline.slots) {
      const auto* const entry = std::get_if<TimelineEntry>(&slot);
      const View card = entry ? View(TimelineEntryCard{*entry, &timeline, true})
                              : SuggestionCardView{std::get<FeedSuggestionCard>(slot), &timeline};
      // The tag is made before the push, so counting starts at card 0. The id comes from the slot
      // and does not depend on its place.
      cards.push_back(card.tag("card " + std::to_string(cards.size())).id(slot_id(slot)));
    }
    return SocialSheets{timeline.social, VStack(cards).environment(desktop, &timeline.library.surroundings.desktop)};
  }
};

// Members are built in the order written: timeline has to stand before page, whose view keeps a
// reference to it.
struct Cards : Screen {
  TimelineModel& timeline = library.get<TimelineModel>();
  Probe page{AllCards{timeline}, {640, 2000}};
  int posts = 0;

  Cards() { computer.clock.advance(24h); }
  // Makes a post two hours old: the clock in seconds less 7200, hence the “2h” and “2 hours ago”
  // expected below. Ids run from 801, so id(800 + posts) is the post made last. Empty counts
  // differ from an Engagement of zeros: a shelved post offers Like with the zeros and not without
  // counts.
  FeedItem post(FeedItemKind kind, std::optional<Engagement> counts = {}, FeedItemDetail detail = {},
                std::optional<WorkRef> work = emma, ProfileSummary by = ann) {
    const std::string twoHoursAgo = core::utc_text(computer.clock.unix_ms() / 1000 - 7200);
    return {id(800 + ++posts), by, work, twoHoursAgo, std::move(kind), counts, std::move(detail)};
  }
  void show(std::vector<FeedItem> items) {
    fakes.social.feed_items = std::move(items);
    timeline.load(), rest();
  }
  void rest() { settle(page), page.wait(1s); }
  // An open sheet takes the press, so “Cancel” or “Block” means the button of the question and not
  // one on the cards behind it.
  void press(const std::string& name) { (page.hasSheet() ? page.sheet() : page).press(name), rest(); }
  bool says(const std::string& text) { return page.text().contains(text); }
  Texts actions() {
    Texts names;
    for (const SpokenAction& action : page.find("card 0").actions) names.push_back(action.name);
    return names;
  }
};

TEST_F(Cards, OnesOwnPostWithoutABookIsToldToOneself) {
  show({post(ShelvedItem{Shelf::reading}, {}, {}, {}, me)});
  EXPECT_TRUE(says("You are reading"));
}

TEST_F(Cards, EachKindOfPostHasItsTextsActionsAndSpokenLabel) {
  // Ends the list of actions on another reader's post; a note is named in the report action. Own
  // posts and club reminders go without it, having nobody to mute, block or report.
  const auto others = [](Texts first, const char* report = "Report") {
    first.insert(first.end(), {"Hide This Post", "Mute @ann", "Block @ann", report});
    return first;
  };
  const struct {
    // Several rows have to fold into one card: Ann's finishing and rating of Emma become “finished
    // and rated”, and two books put on one shelf become “added 2 books”.
    std::vector<FeedItem> rows;
    // Ratings count half stars, so 9 is spoken as 4½, 7 as 3½ and 2 as 1 star. From 1 to 12 March
    // makes 12 days because both ends count. 50% of 320 pages gives p. 160.
    std::string label;
    // Texts need only occur somewhere inside the card, while actions must match in full and in
    // order.
    Texts texts, actions;
  } cases[] = {
      {{post(ShelvedItem{Shelf::read, {}, "2025-03-12"}, Engagement{1},
             {.started_on = "2025-03-01",
              .note = "Wept.",
              .page_count = 1200,
              .mine = FeedViewerState{.half_stars = 7}}),
        post(RatedItem{9})},
       "Ann Lee finished and rated Emma. 4½ stars. 12 days to finish. 1,200 pages. Wept.. You rated it 3½ stars, "
       "2 hours ago, 1 like",
       {"Ann Lee finished and rated", "2h", "12 days, to finish", "Wept.", "You rated it"},
       others({"Like", "Open Book", "View Profile", "Copy Link"}, "Report Note")},
      {{post(ReviewedItem{reviewID, false, "Sly.", 8}, Engagement{3, 1, 0, true},
             {.top_comment = FeedCommentPreview{id(403), {"bo_b", "Bo Berg"}, "[spoiler]!"}})},
       "Ann Lee reviewed Emma. 4 stars. Sly.. Comment from Bo Berg: spoiler hidden!, 2 hours ago, 3 likes, liked by "
       "you, 1 "
       "comment",
       {"Read the full review →", "Bo Berg spoiler hidden!", "1 comment", "Want to read"},
       others({"Unlike", "Comment", "Open Book", "View Profile", "Copy Link", "Want to Read"})},
      {{post(ShelvedItem{Shelf::reading, 50}, {}, {.page_count = 320, .mine = FeedViewerState{Shelf::read}})},
       "Ann Lee is making progress Emma. Ann Lee is 50% through. 50% read. p. 160 of 320, 2 hours ago",
       {"Ann Lee is 50% through", "p. 160 of 320"},
       others({"Open Book", "View Profile", "Copy Link"})},
      {{post(QuotedItem{quoteID, false, "Badly done!", "Chapter 43", "— Emma, Jane Austen (Chapter 43)"},
             Engagement{0, 2})},
       "Ann Lee shared a quote Emma. Badly done!. Jane Austen · Chapter 43, 2 hours ago, 0 likes",
       {"Badly done!", "Emma, Jane Austen · Chapter 43", "2 comments", "Share", "Save to my highlights"},
       others({"Like", "Open Book", "View Profile", "Copy Link", "Save to My Highlights"})},
      {{post(RatedItem{2}, Engagement{}, {}, emma, me)},
       "You rated Emma. 1 star, 2 hours ago",
       {"Write a review →"},
       {"Open Book", "View Profile", "Copy Link", "Hide This Post"}},
      {{post(QuotedItem{quoteID, false, "Badly done!"}, {}, {}, emma, me)},
       "You shared a quote Emma. Badly done!, 2 hours ago, 0 likes",
       {"Badly done!", "Share"},
       {"Like", "Open Book", "View Profile", "Copy Link", "Hide This Post", "Delete Quote"}},
      {{post(ShelvedItem{}, {}, {.mine = FeedViewerState{Shelf::want_to_read}}), post(ShelvedItem{}, {}, {}, kim)},
       "Ann Lee added 2 books to Want to read: Emma and Kim. You also want Emma, 2 hours ago",
       {"Emma and Kim", "1 in common"},
       others({"Open Book", "View Profile", "Copy Link"})},
      {{post(ClubPostsItem{.club = owls, .post_count = 1, .thread_count = 1, .authors = {ann}}, {}, {}, {})},
       "Ann Lee is talking with their book club, Night Owls, " + club_posts_text({owls, 1, 1, {}, {ann}}) +
           ", 2 hours ago",
       {"Ann Lee posted in a book club", "Share"},
       others({"View Profile", "Copy Link"})},
      {{post(ClubMeetingItem{owls, id(602), "2025-03-08T18:00:00Z"})},
       "Ann Lee is meeting their book club about Emma, Night Owls, meets " + meetingTimeLabel("2025-03-08T18:00:00Z") +
           ", 2 hours ago",
       {"Ann Lee scheduled a meeting", "Night Owls", "meets "},
       others({"Open Book", "View Profile", "Copy Link"})},
      {{post(ClubDeadlineItem{owls, id(602), 2, 5, "2025-03-07"})},
       "Reminder from Night Owls, Section 2 of 5 is due 7 March 2025, 2 hours ago",
       {"Night Owls reminder", "Section 2 of 5 is due 7 March 2025, Emma"},
       {"Open Book", "Open Club", "Copy Link", "Hide This Post"}},
      {{post(ShelvedItem{Shelf::abandoned}, Engagement{}, {}, {})},
       "Ann Lee put down, 2 hours ago, 0 likes",
       {"Did not finish"},
       others({"Like", "View Profile", "Copy Link"})},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.label);
    show(one.rows);
    ASSERT_EQ((*timeline.slots)->size(), 1u);
    EXPECT_EQ(page.find("card 0").label, one.label);
    EXPECT_EQ(actions(), one.actions);
    // Gathers the children alone, so a text found only in the card's own label does not count.
    std::string inside;
    for (const Spoken& child : page.find("card 0").children) inside += describe(child);
    for (const std::string& text : one.texts) EXPECT_TRUE(inside.contains(text)) << text << '\n' << inside;
  }
}

TEST_F(Cards, NoSpoilerIsSpokenOrSharedUntilTheReaderAsksForIt) {
  for (const std::optional<WorkRef>& work : {std::optional(emma), std::optional<WorkRef>()})
    for (const bool whole : {true, false}) {
      SCOPED_TRACE(std::string(work ? "with a book" : "without") + (whole ? ", all of it" : ", a passage"));
      // A whole spoiler has a plain body and the spoiler flag; a passage stands between double
      // bars and sets spoiler_spans instead.
      fakes.social.reviews = {{.id = reviewID,
                               .work = emma,
                               .author = ann,
                               .body = whole ? "It is Knightley." : "It is ||Knightley||.",
                               .spoiler = whole,
                               .spoiler_spans = !whole}};
      // A service that sends along what it should have held back.
      show(
          {post(ReviewedItem{reviewID, whole, whole ? "It is Knightley." : "It is [spoiler]."}, Engagement{}, {}, work),
           post(QuotedItem{quoteID, true, "Mr Knightley must marry no one but herself!"}, Engagement{}, {}, work)});
      // Searches the dump and not just the text that says() reads, because a label or an action
      // could give the ending away as well.
      EXPECT_FALSE(page.dump().contains("Knightley")) << page.dump();
      EXPECT_FALSE(page.dump().contains("Save to")) << page.dump();
      if (work) {
        EXPECT_FALSE(page.has("Share"));
      } else {
        for (const Spoken& share : page.all("Share")) {
          // Buttons of the same name cannot be told apart by name, so each is clicked at its own
          // place, just inside its corner.
          page.click({share.place.x + 4, share.place.y + 4});
          page.hasMenu() ? page.menu().press("Copy Text") : press("Copy Text");
          EXPECT_TRUE(computer.desktop.copied.contains("Ann Lee"));
          // Emptying the clipboard here keeps the next button from passing on an old copy.
          EXPECT_FALSE(std::exchange(computer.desktop.copied, {}).contains("Knightley"));
        }
      }

      if (!whole) press("Read the full review →");
      EXPECT_FALSE(page.dump().contains("Knightley")) << page.dump();
      press(whole ? "This review contains spoilers. Show it" : "Show spoilers");
      // Both kinds end in the same sentence, since the bars are taken out once the passage is
      // shown.
      EXPECT_TRUE(says("It is Knightley."));
      if (whole) continue;
      press("Hide spoilers");
      EXPECT_FALSE(page.dump().contains("Knightley")) << page.dump();
    }
}

TEST_F(Cards, AQuoteIsShownWithItsReadersCommentAndCanBeLikedSharedAndSaved) {
  fakes.social.quotes = {{.id = quoteID, .comment = "He was ||right||."}};
  show({post(QuotedItem{quoteID, false, "Badly done!"}, Engagement{4})});
  EXPECT_TRUE(says("He was"));
  EXPECT_FALSE(says("right"));
  press("Like, 4 likes");
  EXPECT_TRUE(page.find("card 0").label.ends_with("5 likes, liked by you"));
  page.menu("Share").press("Copy Text");
  EXPECT_EQ(computer.desktop.copied, "“Badly done!” — Emma");
  press("Save to my highlights");
  EXPECT_TRUE(says("In your highlights"));
  EXPECT_EQ(fakes.timeline.saved_quotes, std::vector{quoteID});
  // Aims at the post made last. The event brings new counts but no word on the highlight, so the
  // saved mark must survive it; the full load below replaces the mark with what the feed says.
  fakes.live.send(TimelineUpdated{.item_id = id(800 + posts), .likes = 7}), rest();
  EXPECT_TRUE(says("In your highlights")) << "the event tells nothing of it";
  timeline.load(), rest();  // the highlight was deleted
  EXPECT_TRUE(page.has("Save to my highlights"));
}

// In the menus an ellipsis marks the entries that open a form or a question first, so their names
// differ from those of the spoken actions.
TEST_F(Cards, TheMenuCopiesReportsAsksBeforeABlockAndHides) {
  show({post(ShelvedItem{Shelf::reading, 10}, {}, {.note = "Hm."})});
  page.menu("card-more").press("Copy Link");
  EXPECT_TRUE(computer.desktop.copied.ends_with("/works/" + emma.id.text()));
  page.contextMenu("card 0").press("Report Note…"), rest();
  EXPECT_EQ(timeline.social.reportForm->subject, "@ann's note");
  press("Cancel");
  page.menu("card-more").press("Block @ann…"), rest();
  press("Cancel");
  EXPECT_TRUE(fakes.social.blocked.empty());
  page.menu("card-more").press("Hide This Post"), rest();
  EXPECT_FALSE(page.has("card 0"));
}

TEST_F(Cards, AConfirmedBlockTakesThePostAway) {
  show({post(ShelvedItem{Shelf::reading, 10})});
  page.menu("card-more").press("Block @ann…"), rest();
  press("Block");
  EXPECT_FALSE(fakes.social.blocked.empty());
  EXPECT_FALSE(page.has("card 0"));
}

// The line break in the expected text shows that the sentence ends there, with no quotation marks
// around a missing title.
TEST_F(Cards, AClubPostWithoutABookIsSharedWithoutEmptyQuotes) {
  show({post(ClubPollItem{owls, id(602), true}, {}, {}, {})});
  page.menu("Share").press("Copy Text");
  EXPECT_TRUE(computer.desktop.copied.starts_with("Ann Lee is choosing a book with their book club on Quarrendel\n"))
      << computer.desktop.copied;
}

TEST_F(Cards, AgesGrowWhileTheWindowStaysOpen) {
  const std::int64_t noon = *core::parse_time("2025-03-07T12:00:00Z");
  // Ages are rounded down: 59,999 ms is still “now”, 3599 s is 59m and 604,799 s is 6d. A post
  // stamped five minutes in the future also reads “now”.
  const std::pair<std::chrono::milliseconds, const char*> ages[] = {
      {-5min, "now"}, {59999ms, "now"}, {60s, "1m"}, {3599s, "59m"}, {86399s, "23h"}, {24h, "1d"}, {604799s, "6d"}};
  for (const auto& [age, text] : ages)
    EXPECT_EQ(shortRelativeTime("2025-03-07T12:00:00.000Z", noon + age.count()), text);
  // At seven full days the date of the post takes over from its age. Either order of day and month
  // will do.
  const std::string day = shortRelativeTime("2025-03-07T12:00:00.000Z", noon + 604800'000);
  EXPECT_TRUE(day == "Mar 7" || day == "7 Mar") << day << " is in the order of no country";
  EXPECT_TRUE(shortRelativeTime("2022-03-07T12:00:00Z", noon).contains("2022"));

  FeedItem timeless = post(RatedItem{8}, {}, {}, kim);
  timeless.created_at = "2025-03-07";
  show({post(RatedItem{8}), timeless});
  EXPECT_EQ(page.find("card 1").label, "Ann Lee rated Kim. 4 stars");
  // Sixty minutes on top of two hours make 3h, without another load of the feed.
  for (int minute = 0; minute < 60; ++minute) computer.wait(1min), page.settle();
  EXPECT_TRUE(page.has("3h"));
  EXPECT_TRUE(page.find("card 0").label.ends_with("3 hours ago"));
  // The clock jumps with no minutes played through, as when a computer sleeps, and the wake event
  // has to bring the age up to date: 3 hours and 24 make 27, shown as 1d.
  computer.clock.advance(24h), computer.desktop.send(Desktop::Event::wake), page.settle();
  const Rect age = page.find("1d").place, menu = page.find("card-more").place;
  EXPECT_LE(age.x + age.w, menu.x) << "the menu of a card in hand, which phones always show, lies on its age";
}

TEST_F(Cards, ABookIsOfferedOnlyToThoseWhoHaveItOnNoShelf) {
  show({post(ReviewedItem{reviewID})});
  fakes.social.shelves[emma.id] = {Shelf::read, "2020-02-02"};  // since the feed was loaded
  // The card still offers the book from older data. The press must not move it from read back to
  // want to read, and the offer then goes.
  press("Want to read");
  EXPECT_EQ(fakes.social.shelves[emma.id].shelf, Shelf::read);
  EXPECT_FALSE(page.has("Want to read"));
  fakes.social.shelves.clear();
  library.get<RateRead>().of(emma.id).load(), rest();
  EXPECT_TRUE(page.has("Want to read"));
  // A book in the library that is linked to the work counts as having it, even on no shelf.
  fakes.library.book(id(3)).work_id = emma.id;
  library.reload(), rest();
  EXPECT_FALSE(page.has("Want to read"));
}

TEST_F(Cards, TheBooksPageNamesThoseWhomTheReaderFollows) {
  // Ten posts leave three lines. Bo's first post wins, so 40% and not 20%; Cyd's review and rating
  // make one line; the reader's own post, the one on Kim and the club posts drop out.
  show({post(RatedItem{7}), post(ShelvedItem{Shelf::reading, 40}, {}, {}, emma, {"bo_b", "Bo Berg"}),
        post(ShelvedItem{Shelf::reading, 20}, {}, {}, emma, {"bo_b", "Bo Berg"}), post(RatedItem{2}, {}, {}, emma, me),
        post(ClubDeadlineItem{owls}), post(RatedItem{4}, {}, {}, kim),
        post(ReviewedItem{reviewID, false, {}, 4}, {}, {}, emma, {"cyd", "Cyd Ek"}),
        post(RatedItem{4}, {}, {}, emma, {"cyd", "Cyd Ek"}), post(ClubPickItem{owls}, {}, {}, emma, {"dee", "Dee Fox"}),
        post(ClubPostsItem{owls}, {}, {}, emma, {"dee", "Dee Fox"})});
  Probe friends(FriendsOnWork(library, emma.id));
  EXPECT_EQ(friends.text(),
            "People you follow\nAnn Lee, rated it, 3½ stars\nBo Berg, is 40% through\nCyd Ek, reviewed it, 2 stars\n")
      << "who posts in a club may be followed by nobody here";
  friends.press("Cyd Ek, reviewed it, 2 stars");
  EXPECT_EQ(library.get<Reviews>().openedOf(emma.id), reviewID);
  // With nobody to name for this work, the view is empty and tests as false.
  EXPECT_FALSE(FriendsOnWork(library, id(703)));
}

// --- Suggestions and clubs

struct Suggested : Cards {
  void suggest(const FeedSuggestion& suggestion) {
    fakes.timeline.suggestions = {*suggestion_card(suggestion)};
    show({post(RatedItem{8}), post(RatedItem{8}, {}, {}, kim), post(RatedItem{8}, {}, {}, kim, me)});
  }
  const WorkSummary walden{.id = id(704), .title = "Walden", .authors = {"Henry Thoreau"}};
};

TEST_F(Suggested, ABookIsWantedOnceAndItsCardCanBePutAside) {
  // The second work of the suggestion has the id of this book in the fake library, so it is owned
  // and must be left out.
  const model::BookSummary& owned = fakes.library.books[0];
  suggest(BooksSuggestion{
      .id = "books", .explanation = "For you", .works = {walden, {.id = owned.work_id.value(), .title = "Mine"}}});
  EXPECT_FALSE(page.has("Open Mine"));
  press("Want to read Walden");
  EXPECT_FALSE(page.find("Walden is on Want to read").enabled);
  page.act("Suggestion: For you", "Not Now"), rest();
  EXPECT_FALSE(says("Walden"));

  // Walden is still wanted from the first half, so this card starts with its button disabled. Of
  // three readers Ann is named, which leaves “2 others”.
  suggest(CircleSuggestion{"circle", "Much read", walden, {ann}, 3, 30, 7.4});
  EXPECT_TRUE(says("Ann and 2 others"));
  EXPECT_FALSE(page.find("On Want to read").enabled);
  press("Not interested: Much read");
  EXPECT_FALSE(says("Walden"));
}

TEST_F(Suggested, AClubIsJoinedOrAskedAndAFailureLeavesTheOffer) {
  for (const JoinPolicy policy : {JoinPolicy::open, JoinPolicy::request}) {
    const bool isOpen = policy == JoinPolicy::open;
    Club& club = fakes.clubs.add("Night Owls", {}).club;
    // The policy has to be set before the suggestion is made from the club.
    club.join_policy = policy;
    suggest(ClubSuggestion{.id = club.id.text(), .club = club, .work = {walden.id, walden.title}});
    const std::string join = isOpen ? "Join club" : "Ask to join";

    fakes.library.errors["joinClub"] = {core::ErrorCategory::unavailable, "The service is away."};
    // The first press fails and its message has to be dismissed. The same button must then still
    // be there for the second try.
    press(join), press("OK");
    fakes.library.errors.clear();
    press(join);
    EXPECT_FALSE(page.has("Not now"));
    // An open club gets a link once it is joined; after a request the button itself leads there
    // under its new name.
    press(isOpen ? "Open the club →" : "Asked to join");
    EXPECT_TRUE(top().contains(club.id.text())) << top();
  }
}

TEST_F(Cards, ABuddyReadIsStartedOnlyAfterAYesAndOpensItsClub) {
  show({post(ShelvedItem{Shelf::reading, 10}, {}, {.mine = FeedViewerState{Shelf::want_to_read}})});
  press("Buddy-read with Ann"), press("Cancel");
  EXPECT_TRUE(fakes.clubs.pages.empty());
  press("Buddy-read with Ann");
  EXPECT_TRUE(page.sheet().has("A private club for “Emma”, with Ann Lee invited."));
  press("Start Buddy Read");
  // Stops the test when no club was made, because the next line reads the first one.
  ASSERT_EQ(fakes.clubs.pages.size(), 1u);
  EXPECT_TRUE(top().contains(fakes.clubs.pages[0].club.id.text())) << top();
}

}  // namespace
}  // namespace app
