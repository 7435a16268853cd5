/*
 * Checks the social client, and the clubs, highlights, shelf and reading clients beside it, from
 * the arguments of a call to the requests it makes and the value it returns or stores. A test
 * scripts the service's answers, runs calls on the fixture's loop and compares what seen() has
 * collected since it was last read. Changing an answer between two calls plays a service that
 * fails, forgets or moves on, and the cached... getters then show what was kept. People searches
 * wait on the fixture's clock, so a worker has to advance it while the loop is running.
 */
#include "core/interface/social.h"

#include <atomic>
#include <memory>

#include "core/interface/clubs.h"
#include "core/interface/highlights.h"
#include "core/sync/op.h"
#include "tests/core/cache/library.h"
#include "tests/core/features/scripted_desk.h"
#include "tests/core/formats/image_maker.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using core::Id;
using model::Audience;
using model::Page;
using model::ProfileSection;
using support::Visit;

// Handles are given to the calls as "@Ann", "@@Ann" or " @ANN " and must all end up at this
// lower-case path.
const std::string some = "01900000-0000-7000-8000-000000000001", ann = "/v1/social/users/ann";
const Id id = Id::parse(some);

struct Social : testing::Test, support::ScriptedDesk {
  interface::SocialClient& social = *clients.social;

  // The result is dropped, so a test can check a request without scripting an answer to it. The
  // call has to finish before seen() is read.
  template <class T>
  void sends(core::Call<T> call, const std::string& requests) {
    loop.result(std::move(call));
    EXPECT_EQ(seen(), requests);
  }
  // Besides the words, this checks that the call was turned down before any request went out.
  template <class T>
  void refuses(core::Call<T> call, const std::string& issue) {
    EXPECT_EQ(failure(std::move(call)), issue);
    EXPECT_EQ(seen(), "") << issue;
  }
  // A search that has to ask the service first waits 200 ms, and the worker lets that time pass
  // once the wait has begun. Pass waits as false when the answer should come without a request,
  // from memory or because there is nothing to search for. The worker is waited for because it
  // uses this fixture and the arguments by reference.
  model::PeopleSearchOutcome search(const std::string& text, bool waits) {
    const auto time = core.workers.start([&, waits](core::Stop) {
      if (waits) clock.await_waiter(200ms), clock.advance(200ms);
    });
    const auto outcome = loop.result(social.searchPeople(text));
    time.wait({});
    return outcome.value();
  }
};

TEST_F(Social, EachCallMakesItsRequest) {
  const std::string work = "/v1/social/works/" + some, review = "/v1/social/reviews/" + some;
  sends(social.myProfile(), "GET /v1/social/me/profile");
  // The profile is fetched before it is saved. What is sent is tidied: the handle loses its
  // spaces, its @ and its capitals, the name is trimmed, and "\r\n" becomes "\n".
  sends(social.saveProfile({" @Ann ", " Ann Lee ", "a\r\nb"}),
        "GET /v1/social/me/profile\n"
        R"(PUT /v1/social/me/profile {"handle":"ann","display_name":"Ann Lee","bio":"a\nb"})");
  sends(social.profile("@@Ann"), "GET " + ann);
  sends(social.profilePeople("ann", true, {}), "GET " + ann + "/followers?limit=50");
  // The cursor is encoded for the query, which turns its space into a plus.
  sends(social.profilePeople("ann", false, "c 1"), "GET " + ann + "/following?limit=50&cursor=c+1");
  sends(social.follow("Ann"), "PUT " + ann + "/follow");
  sends(social.unfollow("Ann"), "DELETE " + ann + "/follow");
  sends(social.followRequests(), "GET /v1/social/me/follow-requests");
  sends(social.answerFollowRequest("ann", true), "POST /v1/social/me/follow-requests/ann/approve");
  sends(social.answerFollowRequest("ann", false), "DELETE /v1/social/me/follow-requests/ann");
  sends(social.setBlocked("ann", true), "PUT /v1/social/me/blocks/ann");
  sends(social.setMuted("ann", false), "DELETE /v1/social/me/mutes/ann");
  // A note of nothing but white space is left out of the report.
  sends(social.report(model::ReportTargetType::club_thread, "t", model::ReportReason::self_harm, " \n"),
        R"(POST /v1/social/reports key report- {"target_type":"club_thread","target_id":"t","reason":"self_harm"})");
  sends(social.suggestedPeople(0), "GET /v1/social/people/suggested?limit=0");
  sends(social.dismissSuggestion("ann"), "POST /v1/social/people/suggested/ann/dismiss");
  sends(social.moreReviews(id, "c"), "GET " + work + "/reviews?cursor=c");
  sends(social.rate(id, 10, Audience::public_), "PUT " + work + R"(/my-rating {"half_stars":10,"audience":"public"})");
  // Having no rating is sent as a DELETE, not as a PUT with an empty value.
  sends(social.rate(id, {}, Audience::public_), "DELETE " + work + "/my-rating");
  sends(social.review(id), "GET " + review);
  sends(social.postReview(id, {" a\r\nb "}),
        "POST " + work + "/reviews key review-" + some + R"(- {"body":"a\nb","spoiler":false})");
  // Version 3 goes into the condition as ".v3", so that the service can refuse an edit of an
  // outdated review. The stars aren't part of an edit: 99 is neither sent nor refused.
  sends(social.editReview(id, 3, {.body = "a", .spoiler = true, .half_stars = 99}),
        "PATCH " + review + " if \"" + some + R"(.v3" {"body":"a","spoiler":true})");
  sends(social.deleteReview(id), "DELETE " + review);
  sends(social.quote(id), "GET /v1/social/quotes/" + some);
  sends(social.setQuoteLiked(id, false), "DELETE /v1/social/quotes/" + some + "/like");
  sends(social.deleteQuote(id), "DELETE /v1/social/quotes/" + some);
  sends(social.feed("c"), "GET /v1/social/feed/all?cursor=c");
  sends(clients.highlights->quoteMaxChars(), "GET /v1/social/quote-policy");
  sends(clients.rate_read->myWorkShelf(id), "GET " + work + "/my-status");
  sends(clients.rate_read->setWorkShelf(id, model::Shelf::read, {}, "2024-03-05"),
        "PUT " + work + R"(/my-status {"shelf":"read","finished_on":"2024-03-05","announce":true})");
  // When the book already has a status, its date is kept: 2023-01-02 is sent although the call
  // offers 2024-03-05, and the status's audience goes along with it.
  sends(
      clients.rate_read->setWorkShelf(id, model::Shelf::read, {{model::Shelf::read, "2023-01-02"}}, "2024-03-05"),
      "PUT " + work + R"(/my-status {"shelf":"read","finished_on":"2023-01-02","audience":"private","announce":true})");
  sends(clients.public_shelves->userCustomShelves("@Ann", "c"), "GET " + ann + "/custom-shelves?cursor=c");

  answer("GET " + ann + "/custom-shelves/" + some, model::CustomShelf{id});
  sends(clients.public_shelves->customShelfPage("ann", id, "c"),
        "GET " + ann + "/custom-shelves/" + some + "\nGET " + ann + "/custom-shelves/" + some + "/works?cursor=c");
  // No answer is scripted for my-rating, and the page still goes on to the summary and the
  // reviews, since a missing rating is an ordinary case.
  answer("GET " + work + "/rating-summary", model::RatingSummary{id});
  sends(social.workPage(id), "GET " + work + "/my-rating\nGET " + work + "/rating-summary\nGET " + work + "/reviews");
}

TEST_F(Social, WhatIsWrongIsNotSent) {
  // The handle becomes part of the request's path, so one with slashes or dots could lead to
  // another address.
  refuses(social.follow("an/../x"), "handle: That isn't a valid handle.");
  refuses(social.profilePage("a b"), "handle: That isn't a valid handle.");
  refuses(social.saveProfile({"admin", "Ann"}), "handle: that handle is reserved");
  // Ratings count half stars from 2 to 10, so 1 lies just below the range.
  refuses(social.rate(id, 1, {}), "half_stars: rating must be 2..=10 half-stars (1 to 5 stars in half steps), got 1");
  refuses(social.postReview({}, {}), "work_id: work_id must be a UUID");
  refuses(social.postReview(id, {"||open"}), "body: a spoiler (||…||) is not closed in the same paragraph");
  refuses(social.report({}, "t", {}, "a\a"), "note: control characters are not allowed");
  // The last argument serves as today, 1 March, and the book would be finished on 2 March. Nothing
  // at all may be sent, so the rating doesn't go out without its shelf.
  refuses(clients.rate_read->rateAndMarkRead(id, {}, 6, "2024-03-02", "2024-03-01"),
          "finished_on: The date read can't be in the future.");
}

TEST_F(Social, ATakenHandleIsAnIssueOfItsField) {
  // A reader without a profile is a successful answer that holds nothing, not a failure.
  EXPECT_EQ(loop.result(social.myProfile()).value(), std::nullopt);
  // The service's problem names no field. The client ties it to the handle, so that a form can
  // show it in the right place.
  fail("PUT /v1/social/me/profile", 409,
       json::encode(model::Problem{"x", "Conflict", 409, "that handle is taken", {}, core::ErrorCategory::conflict}));
  EXPECT_EQ(failure(social.saveProfile({"ann", "Ann"})), "handle: That handle is taken.");
}

TEST_F(Social, AnEmptyFormChangesOnlyWhatWasTypedOfAProfileThatHasCome) {
  using enum model::AccountVisibility;
  answer("GET /v1/social/me/profile", model::MyProfile{"ann", "Ann", "Reads.", public_});
  // The second argument is what the form held at first. Its bio was empty and still is, so the
  // stored "Reads." is sent back unchanged, as is the visibility; only the handle differs.
  loop.result(social.saveProfile({"ann_lee", "Ann"}, {.display_name = "Ann"}));
  EXPECT_TRUE(
      seen().ends_with(R"({"handle":"ann_lee","display_name":"Ann","bio":"Reads.","account_visibility":"public"})"));
}

TEST_F(Social, AProfileShowsTheSectionsThatCouldBeLoaded) {
  const model::WorkRef emma{id, "Emma"}, dune{Id::random(), "Dune"};
  answer("GET " + ann, model::Profile{"ann"});
  answer(
      "GET " + ann + "/shelves/read",
      Page<model::ReadingStatus>{{{.work = emma, .finished_on = "2024-03-05", .updated_at = "2024-01-01T00:00:00Z"}}});
  // Emma is on the read shelf and among the ratings, while Dune has only a rating. That gives the
  // merge below one book from two sources and one book from a single source.
  answer("GET " + ann + "/ratings",
         Page<model::RatingView>{{{.id = id, .work = dune, .half_stars = 4, .updated_at = "2024-02-01T00:00:00Z"},
                                  {.id = id, .work = emma, .half_stars = 7}}});
  on("GET " + ann + "/reviews", [&](Visit& visit, const std::string&) {  // the first page may be empty
    // The page behind the cursor has four equal reviews, one more than the three the profile
    // shows, which is why more_reviews must be set.
    const Page<model::Review> rest{{4, {.id = id, .work = emma, .body = "a ||b||"}}};
    visit.answer(200, json::encode(visit.query.contains("cursor=c") ? rest : Page<model::Review>{{}, "c"}));
  });
  fail("GET " + ann + "/quotes", 500);

  const model::ProfilePageData page = loop.result(social.profilePage("@Ann")).value();
  EXPECT_EQ(page.failed, std::vector{ProfileSection::quotes});  // what is not there has not failed
  ASSERT_EQ(page.reviews.size(), 3u);
  EXPECT_TRUE(page.more_reviews);
  // Text between double bars is a spoiler and must not appear in an excerpt.
  EXPECT_EQ(page.reviews[0].excerpt, "a [spoiler]");
  ASSERT_EQ(page.read_recently.size(), 2u);
  // Emma's two sources become one entry with the 7 half stars of the rating and the date of the
  // shelf. The day she was finished, 5 March, counts rather than the time of the last update, and
  // puts her before Dune's 1 February.
  EXPECT_EQ(page.read_recently[0], (model::ReadEntry{id, "Emma", 7, "2024-03-05", "2024-03-05T00:00:00Z"}));
  // The stored page is found under the tidied handle, however the reader writes it.
  EXPECT_EQ(social.cachedProfilePage(" @ANN"), page);
}

TEST_F(Social, AListBeginsBehindPagesThatAreEmptyAndEndsWhereTheyLeadInACircle) {
  const std::string shelves = "GET " + ann + "/custom-shelves", clubs = "GET /v1/social/clubs/search";
  // Without a cursor the answer is an empty page that leads to "b&c", that one is empty and leads
  // to "d", and only "d" has the rows. The ampersand must be escaped as %26, or it would end the
  // cursor and begin another parameter. The rows are captured by value because the handler is
  // called after this lambda has returned.
  const auto script = [this](const std::string& request, const std::string& rows) {
    on(request, [rows](Visit& visit, const std::string&) {
      const bool is_second = visit.query.contains("cursor=b%26c"), is_last = visit.query.contains("cursor=d");
      visit.answer(200,
                   is_last ? rows : R"({"items":[],"next_cursor":")" + std::string(is_second ? "d" : "b&c") + "\"}");
    });
  };
  script(shelves, json::encode(Page<model::CustomShelf>{{{.id = id}}}));
  script(clubs, json::encode(Page<model::DiscoveredClub>{{{.club = {.id = id}}}}));
  EXPECT_EQ(loop.result(clients.public_shelves->userCustomShelves("ann", {})).value().items.size(), 1u);
  EXPECT_EQ(seen(), shelves + "\n" + shelves + "?cursor=b%26c\n" + shelves + "?cursor=d");
  EXPECT_EQ(loop.result(clients.clubs->searchClubs("owl", {})).value().items.size(), 1u);
  // Each further page must repeat the limit and the search text, not just add the cursor.
  const std::string start = clubs + "?limit=20&q=owl";
  EXPECT_EQ(seen(), start + "\n" + start + "&cursor=b%26c\n" + start + "&cursor=d");

  // This page leads to "e", and "e" leads to itself. The client stops after the second request and
  // offers no next cursor, as otherwise it would ask without end.
  answer(shelves, Page<model::CustomShelf>{{}, "e"});
  EXPECT_FALSE(loop.result(clients.public_shelves->userCustomShelves("ann", {})).value().next_cursor);
  EXPECT_EQ(seen(), shelves + "\n" + shelves + "?cursor=e");
}

TEST_F(Social, StoredPagesOfAReaderGoWhenTheyMayNoLongerBeSeen) {
  // Stores a profile page and a list of followers, then empties the record of requests. It also
  // scripts the profile anew, which undoes the failure left by the round before.
  const auto visit = [&] {
    answer("GET " + ann, model::Profile{"ann"});
    answer("GET " + ann + "/followers", Page<model::ProfileSummary>{{{"bo_b", "Bo"}}});
    loop.result(social.profilePage("ann")), loop.result(social.profilePeople("ann", true, {}));
    seen();
  };
  const auto kept = [&] {
    return std::pair(social.cachedProfilePage("ann").has_value(), social.cachedProfilePeople("ann", true).has_value());
  };
  // A failing service says nothing about the profile, so both stored pages stay. A 404 says that
  // it is gone, and both go with it.
  for (const auto& [status, stays] : {std::pair(500, true), std::pair(404, false)}) {
    visit(), fail("GET " + ann, status), loop.result(social.profilePage("ann"));
    EXPECT_EQ(kept(), std::pair(stays, stays));
  }
  // An account that has turned private still shows its own page, but its sections aren't asked for
  // and the stored list of followers is dropped.
  visit(), answer("GET " + ann, model::Profile{"ann", "", "", model::AccountVisibility::private_});
  sends(social.profilePage("ann"), "GET " + ann);
  EXPECT_EQ(kept(), std::pair(true, false));

  // Blocking removes both pages by itself, without the profile being fetched again.
  visit(), fail("PUT /v1/social/me/blocks/ann", 204), loop.result(social.setBlocked("ann", true));
  EXPECT_EQ(kept(), std::pair(false, false));
}

TEST_F(Social, WhomTheReaderBlocksIsKnownHereUntilTheyUnblockThem) {
  const std::string block = "/v1/social/me/blocks/";
  for (const char* handle : {"ann", "bo_b"}) fail("PUT " + block + handle, 204), fail("DELETE " + block + handle, 204);
  // A block that the service didn't accept must not be listed, so cora is missing below.
  fail("PUT " + block + "cora", 503);
  for (const char* handle : {"@Ann", "bo_b", "cora"}) loop.result(social.setBlocked(handle, true));
  loop.result(social.setBlocked("bo_b", false));
  EXPECT_EQ(social.blockedHere(), std::vector<std::string>{"ann"});
  // A 404 here means that there is no block any more, which is what the reader wanted; it counts
  // as success and clears the local entry.
  fail("DELETE " + block + "ann", 404);  // on another computer they did so before
  EXPECT_TRUE(loop.result(social.setBlocked("ann", false)));
  EXPECT_TRUE(social.blockedHere().empty());
  loop.result(social.setBlocked("ann", true));
  // The list belongs to the account, so a new sign-in starts with an empty one although ann has
  // just been blocked again.
  sign_in();
  EXPECT_TRUE(social.blockedHere().empty());
}

TEST_F(Social, AnEditWhoseAnswerWasLostIsSavedAndNobodyElsesChange) {
  const std::string review = "/v1/social/reviews/" + some;
  const model::Review now{.id = id, .work = {id}, .body = "a\nb", .spoiler = true, .version = 4};
  // A 412 tells the client that version 3 is outdated, but not whose change made it so. It fetches
  // the review and compares the text to find out.
  fail("PATCH " + review, 412);
  answer("GET " + review, now);
  // Tidied, " a\r\nb" is the "a\nb" that the service now has, and the spoiler mark agrees too. The
  // edit has therefore arrived and its new version is returned.
  EXPECT_EQ(loop.result(social.editReview(id, 3, {.body = " a\r\nb", .spoiler = true})), now);
  // Here the text differs from the stored one, so somebody else's change would be lost if the edit
  // were simply sent again.
  EXPECT_EQ(failure(social.editReview(id, 3, {.body = "a", .spoiler = true})),
            "This was changed somewhere else. Reload it, then make your edit again.");
}

TEST_F(Social, TheReviewsOfAWorkStayStoredWhileTheServiceFails) {
  const std::string work = "GET /v1/social/works/" + some;
  answer(work + "/rating-summary", model::RatingSummary{.work_id = id, .count = 3});
  answer(work + "/reviews", Page<model::Review>{{{.id = id, .work = {id, "Emma"}, .body = "Fine"}}, "next"});
  const model::WorkPage page = loop.result(social.workPage(id)).value();
  EXPECT_TRUE(page.summary.count == 3 && !page.my_rating && page.reviews.size() == 1 && page.next_cursor);

  fail(work + "/rating-summary", 404);
  // In the first round the 500 of my-rating decides, and the stored page stays. In the second its
  // 404 only means that there is no rating, so the 404 of the summary decides and the page is
  // dropped.
  for (const auto& [status, stays] : {std::pair(500, true), std::pair(404, false)}) {
    fail(work + "/my-rating", status);  // its failure comes first, unless there is just no rating
    EXPECT_FALSE(loop.result(social.workPage(id)));
    EXPECT_EQ(social.cachedWorkPage(id), stays ? std::optional(page) : std::nullopt);
  }
}

TEST_F(Social, TheReaderIsKnownWhileTheServiceIsAway) {
  const std::string profile = "GET /v1/social/me/profile";
  // Nothing has been stored yet, so the failure comes through. After one good answer the same 503
  // gives the stored profile instead.
  fail(profile, 503);
  EXPECT_FALSE(loop.result(social.myProfile()));
  answer(profile, model::MyProfile{"ann"});
  loop.result(social.myProfile());
  fail(profile, 503);
  EXPECT_EQ(loop.result(social.myProfile()).value()->handle, "ann");
  fail(profile, 404);  // it was deleted on another computer
  EXPECT_FALSE(loop.result(social.myProfile()).value());
  // The 404 has cleared the stored profile as well, so there is nothing left to fall back on.
  fail(profile, 503);
  EXPECT_FALSE(loop.result(social.myProfile()));
}

TEST_F(Social, TheReadersOwnReviewStandsAboveManyNewerOnes) {
  const std::string work = "GET /v1/social/works/" + some;
  const model::WorkRef emma{id, "Emma"}, dune{Id::random(), "Dune"};
  answer(work + "/rating-summary", model::RatingSummary{id});
  answer(work + "/my-rating", model::RatingView{.id = id, .work = emma, .half_stars = 8});
  // The reader has rated the work, but the first page holds only somebody else's review and leads
  // on to more.
  answer(work + "/reviews",
         Page<model::Review>{{{.id = id, .work = emma, .author = {"bo_b"}, .body = "Newer"}}, "next"});
  answer("GET /v1/social/me/profile", model::MyProfile{"ann"});
  // The reader's own reviews are searched for the one about this work, so the one about Dune has
  // to be passed over. Dune's id serves as the id of the other review merely to keep it apart from
  // the one by bo_b.
  answer("GET " + ann + "/reviews",
         Page<model::Review>{{{.id = id, .work = dune, .author = {"ann"}},
                              {.id = dune.id, .work = emma, .author = {"ann"}, .body = "Mine"}}});
  const model::WorkPage page = loop.result(social.workPage(id)).value();
  ASSERT_EQ(page.reviews.size(), 2u);
  EXPECT_EQ(page.reviews[0].body, "Mine");

  // Failing to find the reader's own review must not cost them the rest of the page.
  fail("GET " + ann + "/reviews", 500);
  EXPECT_EQ(loop.result(social.workPage(id)).value().reviews.size(), 1u);
}

TEST_F(Social, AReviewWithoutStarsStaysOnItsPageUntilItIsDeleted) {
  const std::string work = "GET /v1/social/works/" + some;
  const model::Review mine{.id = id, .work = {id, "Emma"}, .author = {"ann"}, .body = "Mine"};
  // No answer for my-rating is scripted, so a rating can't hint that the reader has written a
  // review.
  answer(work + "/rating-summary", model::RatingSummary{id});
  answer("GET /v1/social/me/profile", model::MyProfile{"ann"});
  answer("GET /v1/social/reviews/" + some, mine);
  answer(work + "/reviews", Page<model::Review>{{mine}, "next"});
  // On this first visit the review is still on the page, and from here the client knows that it
  // exists.
  loop.result(social.workPage(id));
  answer(work + "/reviews", Page<model::Review>{{{.id = Id::random(), .work = mine.work, .author = {"bo_b"}}}, "next"});
  // The second round matters: the page stored by the first has to carry the review on, or it would
  // vanish one visit later. The client asks for it by its id, as the service's page no longer has
  // it.
  for (int visit = 0; visit < 2; ++visit) EXPECT_EQ(loop.result(social.workPage(id)).value().reviews[0], mine);

  // Once the service no longer knows the review, it must leave the page instead of being shown
  // from memory.
  fail("GET /v1/social/reviews/" + some, 404);
  EXPECT_EQ(loop.result(social.workPage(id)).value().reviews.size(), 1u);
}

TEST_F(Social, TheFeedLeavesOutWhatItCannotReadAndStoresItsFirstPage) {
  // The kind is pasted in as raw JSON members, so that items can be made which the model's own
  // types couldn't express.
  const auto item = [](const std::string& kind) {
    return R"({"id":")" + some + R"(","actor":{"handle":"ann","display_name":"Ann"},"created_at":"",)" + kind + "}";
  };
  // Three of the four items are unusable: a bare number, an unknown type and a rating without
  // stars. They are skipped one by one, and the single good item and the cursor survive.
  fail("GET /v1/social/feed/all", 200,
       R"({"next_cursor":"c","items":[7,)" + item(R"("type":"danced")") + "," + item(R"("type":"rated")") + "," +
           item(R"("type":"rated","half_stars":7)") + "]}");
  const model::FeedPage first = loop.result(social.feed({})).value();
  EXPECT_EQ(first.items.size(), 1u);

  // The page behind the cursor is empty and must not replace the stored first page.
  answer("GET /v1/social/feed/all", model::FeedPage{});
  EXPECT_TRUE(loop.result(social.feed(first.next_cursor)).value().items.empty());
  EXPECT_EQ(social.cachedFeed(), first);
}

TEST_F(Social, AnAnswerThatComesAfterTheSignOutIsNotTheNextReaders) {
  const auto step = std::make_shared<core::Guarded<int>>();  // the server may still hold it at the end
  // The handler reports 1 when the request has arrived and holds its answer back until it sees 2.
  // The worker signs in between the two, so the answer always belongs to the account that has
  // left.
  on("GET /v1/social/feed/all", [step](Visit& visit, const std::string&) {
    auto now = step->lock();
    *now = 1, now.wait({}, [&] { return *now == 2; });
    visit.answer(200, R"({"items":[]})");
  });
  const auto change = core.workers.start([&](core::Stop) {
    {
      // The inner block gives the lock back before the sign-in and before the 2 is written, which
      // needs the same lock.
      auto now = step->lock();
      now.wait({}, [&] { return *now == 1; });
    }
    sign_in();
    *step->lock() = 2;
  });
  loop.result(social.feed({}));
  change.wait({});
  EXPECT_EQ(social.cachedFeed(), std::nullopt);
}

TEST_F(Social, ASearchIsRememberedUntilARelationOrTheAccountChanges) {
  const std::string request = "GET /v1/social/people/search";
  answer(request, Page<model::PersonResult>{{{"ann"}}});
  // The extra spaces and the @ signs are dropped, but the capitals are sent as typed. For the
  // memory they make no difference, so "ann lee" finds this answer again.
  EXPECT_EQ(search(" @@Ann   Lee ", true).items.size(), 1u);
  EXPECT_EQ(seen(), request + "?q=Ann+Lee&limit=8");
  EXPECT_TRUE(search("ann lee", false).cached);
  // Nothing is left of the text once it is tidied, so the search stays idle and sends no request.
  EXPECT_EQ(search(" @", false).kind, model::PeopleSearchOutcome::idle);

  // Results can show how the reader stands to a person, so a follow makes the remembered ones
  // outdated; a sign-in does so too.
  loop.result(social.follow("ann"));
  EXPECT_FALSE(search("ann lee", true).cached);
  sign_in();
  EXPECT_FALSE(search("ann lee", true).cached);

  // The service has made its answer when the follow comes between.
  on(request, [&](Visit& visit, const std::string&) {
    // The fixture's loop is busy with the search that this handler answers, so the follow needs a
    // loop of its own.
    support::TestLoop().result(social.follow("ann"));
    visit.answer(200, json::encode(Page<model::PersonResult>{{{"bo"}}}));
  });
  search("bo", true);
  answer(request, Page<model::PersonResult>{});
  // The answer for "bo" was made before the follow took effect, so it must not have been
  // remembered when it came in afterwards.
  EXPECT_FALSE(search("bo", true).cached);
}

TEST_F(Social, AFriendWhoJoinsIsFoundBySearchingAgain) {
  const std::string request = "GET /v1/social/people/search";
  // An empty result isn't remembered, so the same text asks again at once and finds the friend who
  // has joined.
  answer(request, Page<model::PersonResult>{});
  EXPECT_TRUE(search("dan", true).items.empty());
  answer(request, Page<model::PersonResult>{{{"dan_y"}}});
  EXPECT_EQ(search("dan", true).items.size(), 1u);
  answer(request, Page<model::PersonResult>{{{"dan_y"}, {"dan_z"}}});
  EXPECT_TRUE(search("dan", false).cached);
  // Results that did find somebody are remembered, but not for longer than a minute, after which
  // dan_z turns up as well.
  clock.advance(1min);
  EXPECT_EQ(search("dan", true).items.size(), 2u);
}

TEST_F(Social, OnlyTheLastOfManyKeystrokesIsAsked) {
  answer("GET /v1/social/people/search", Page<model::PersonResult>{});
  int superseded = 0;
  const auto caller = std::make_shared<core::Caller>(loop);
  // Both searches are started while the clock stands still, so neither gets past its 200 ms. The
  // second supersedes the first, and asking for "ann" supersedes the second.
  for (const char* const text : {"a", "an"})
    social.searchPeople(text).start(caller,
                                    [&](const auto& outcome) { superseded += outcome->kind == outcome->superseded; });
  auto last = social.searchPeople("ann");
  loop.until([&] { return superseded == 2; });
  // The clock moves only after both earlier searches have ended, so the one request seen must be
  // that of the last.
  const auto time = core.workers.start([&](core::Stop) { clock.await_waiter(200ms), clock.advance(200ms); });
  sends(std::move(last), "GET /v1/social/people/search?q=ann&limit=8");
  time.wait({});
}

TEST_F(Social, AQuoteIsSharedAsItsPreviewShowsIt) {
  const Id book = Id::random();
  // A quote is posted to a work of the catalogue, so the book needs a link to one. It is put into
  // the cache as a change that came from the service.
  const json::Value::Object about{{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", some}}}};
  core.accounts.current()->cache->apply_remote({{support::remote(core::sync::create("book", book.text(), about), 1)}},
                                               "c");
  interface::HighlightsClient& highlights = *clients.highlights;
  const Id loose = loop.result(highlights.createHighlight({{}, "Words"}))->id;
  // The passage has 81 characters: two words of 40 and a space.
  const Id passage =
      loop.result(highlights.createHighlight({book, std::string(40, 'a') + " " + std::string(40, 'b')}))->id;
  answer("GET /v1/social/quote-policy", model::QuotePolicy{10});

  EXPECT_EQ(failure(highlights.shareQuote(loose, {}, {}, false)),
            "highlight: Link this highlight to a book in your library first.");
  const model::QuotePreview preview = highlights.quotePreview(passage, "", 10).value();
  // With room for 50 characters the cut goes back to the end of a word, not into the second one.
  // The 40 letters and the ellipsis make 41.
  EXPECT_EQ(preview.text, std::string(40, 'a') + "…");
  EXPECT_TRUE(preview.truncated && preview.max_chars == 50 && preview.chars == 41);
  seen();
  // The text sent must be exactly that of the preview, since this is what the reader has agreed
  // to. The blank comment is left out.
  sends(highlights.shareQuote(passage, {}, " ", true), "GET /v1/social/quote-policy\nPOST /v1/social/works/" + some +
                                                           "/quotes key quote- {\"text\":\"" + preview.text +
                                                           "\",\"spoiler\":true}");
}

TEST_F(Social, APictureIsAskedForAgainOnlyWhenItIsNoLongerFresh) {
  // The size of 4096 asked for here is limited to 512 in the requests below.
  const std::string url = social.avatarURL("@ann", 4096).value(), picture = plain_png(2, 2, 0, "\x80");
  // The picture is fresh for 60 seconds. After that the client should send the tag it holds, and a
  // 304 without a body confirms the stored picture.
  on("GET " + ann + "/avatar", [&](Visit& visit, const std::string&) {
    const net::Headers headers{{"ETag", "\"1\""}, {"Cache-Control", "public, max-age=60"}};
    visit.header("If-None-Match") == "\"1\"" ? visit.answer(304, "", headers) : visit.answer(200, picture, headers);
  });
  // The visits come at 0, 40 and 80 seconds. The second lies within the 60 and sends nothing; the
  // third has to ask again.
  for (const std::string& request :
       {"GET " + ann + "/avatar?size=512", std::string(), "GET " + ann + "/avatar?size=512"}) {
    EXPECT_EQ(loop.result(social.avatar(url)).value(), picture);
    EXPECT_EQ(seen(), request);
    clock.advance(40s);
  }
  clock.advance(1min);
  fail("GET " + ann + "/avatar", 503);
  EXPECT_EQ(loop.result(social.avatar(url)), picture) << "nobody loses their face while the service is away";
  // Unlike a 503, a 404 means that the picture is gone, so the stored one is deleted and the next
  // failure has nothing to fall back on.
  fail("GET " + ann + "/avatar", 404);
  EXPECT_FALSE(loop.result(social.avatar(url)));
  fail("GET " + ann + "/avatar", 503);
  EXPECT_FALSE(loop.result(social.avatar(url))) << "she has taken it away";
  EXPECT_FALSE(loop.result(social.avatar(social.avatarURL("nobody", 0).value())));

  // The content is judged by its bytes, so a success status doesn't get an SVG accepted.
  on("GET " + ann + "/avatar", [](Visit& visit, const std::string&) { visit.answer(200, "<svg/>"); });
  EXPECT_EQ(failure(social.avatar(social.avatarURL("ann", 64).value())), "the cover isn't a JPEG, PNG or WebP image");
}

}  // namespace
}  // namespace features
