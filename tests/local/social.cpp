// Several readers at one service, each through a core of their own.
#include "core/interface/social.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/interface/book_page.h"
#include "core/interface/clubs.h"
#include "core/interface/community.h"
#include "core/interface/library.h"
#include "core/interface/live.h"
#include "core/interface/shelves.h"
#include "core/model/social/content.h"
#include "local/sample/books.h"
#include "tests/local/community.h"

namespace {

using core::Id;
using model::AccountVisibility;
using model::Audience;
using support::work;
using Words = std::vector<std::string>;

// Gives the tests one set of Ann's posts and one way to ask what another reader sees of them. Ids
// are kept by work title, so an expectation can be written as a plain set of titles.
struct Community : support::Readers {
  // Of each kind one thing for each audience, on works that no sample reader has touched.
  static constexpr std::pair<const char*, Audience> audiences[] = {
      {"Erewhon", Audience::public_}, {"Adam Bede", Audience::followers}, {"Lady Susan", Audience::private_}};
  // Fills the three id maps that seen_by() reads, so it must run first. Each title gets a review,
  // a reading status, a quote and a custom shelf, all with the audience paired with it, and the
  // sync at the end comes after the last shelf change.
  void post_everything(Reader& reader) {
    for (const auto& [title, audience] : audiences) {
      const Id id = work(title);
      reviews[title] = get(reader->postReview(id, {.body = "Fine", .audience = audience, .half_stars = 7})).id;
      get(reader.clients.rate_read->setWorkShelf(id, model::Shelf::reading, model::WorkShelf{.audience = audience},
                                                 "2023-11-14"));
      // The quote goes out as a plain request, so its id has to be parsed from the answer's body.
      const std::string quote = json::encode(model::CreateQuote{.text = "So", .audience = audience});
      quotes[title] = Id::parse(*send(reader, "POST", "/works/" + id.text() + "/quotes", quote).body["id"].text());
      shelves[title] = get(reader.clients.custom_shelves->createCustomShelf(title, audience, {})).id.value();
      get(reader.clients.custom_shelves->setWorkCustomShelf(id, title, true, title, {}));
    }
    get(reader.clients.core->sync([](auto) {}));
  }

  // By each way there is to ask: the titles of Ann's things that the viewer gets.
  std::map<std::string, std::set<std::string>> seen_by(Reader& viewer) {
    // Collects titles along nine ways of asking. The first five come from Ann's profile page and
    // her list of shelves, the other four from asking for each work, review, quote and shelf
    // directly. A refusal adds nothing, so "refused" and "empty" look the same here.
    std::map<std::string, std::set<std::string>> seen;
    // Each way gets an entry even if it shows nothing. The caller loops over the map, so a way
    // without an entry would go unchecked instead of failing against the expected titles.
    for (const char* way : {"reading", "reviews", "ratings", "quotes", "shelves", "work", "review", "quote", "shelf"})
      seen[way];
    // The result is tested before use because a blocked reader may be refused the page. The four
    // sets it would have filled then stay empty.
    if (const auto page = loop.result(viewer->profilePage("ann"))) {
      for (const auto& status : page->currently_reading) seen["reading"].insert(status.work.title);
      for (const auto& preview : page->reviews) seen["reviews"].insert(preview.review.work.title);
      for (const auto& entry : page->read_recently) seen["ratings"].insert(entry.title);
      for (const auto& quote : page->quotes) seen["quotes"].insert(quote.work.title);
    }
    if (const auto page = loop.result(viewer.clients.public_shelves->userCustomShelves("ann", {})))
      for (const auto& shelf : page->items) seen["shelves"].insert(shelf.name);
    // Asks for each of the three things by its id, whether or not a list has shown it, so that
    // knowing an id gives no way round the audience.
    for (const auto& [title, audience] : audiences) {
      if (!get(viewer->workPage(work(title))).reviews.empty()) seen["work"].insert(title);
      if (loop.result(viewer->review(reviews[title]))) seen["review"].insert(title);
      if (loop.result(viewer->quote(quotes[title]))) seen["quote"].insert(title);
      // Takes the title from the work on the shelf, not from the shelf's name. A shelf that is
      // served without its work makes at(0) throw.
      if (const auto page = loop.result(viewer.clients.public_shelves->customShelfPage("ann", shelves[title], {})))
        seen["shelf"].insert(page->works.items.at(0).work.title);
    }
    return seen;
  }

  // Returns handles in the order of the answer, so a comparison with a Words value checks order
  // and number as well. The query is form-encoded since the tests search with spaces, an @ and
  // Cyrillic letters.
  Words found(Reader& viewer, const std::string& query) {
    Words handles;
    // The answer is held in the loop's own initializer so that it outlives the list being walked.
    // Calling list() on a temporary would leave the loop reading freed values.
    for (const Answer answer = send(viewer, "GET", "/people/search?q=" + local::form_encoded(query));
         const json::Value& person : *answer.body["items"].list())
      handles.push_back(*person["handle"].text());
    return handles;
  }
  // Gives the reason under which a reader is suggested. An empty string stands for "not among the
  // first 50 suggestions".
  std::string suggestion(Reader& viewer, const std::string& handle) {
    for (const auto& item : get(viewer->suggestedPeople(50)))
      if (item.person.handle == handle) return item.explanation;
    return "";
  }

  // Keyed by work title. Looking up a title that post_everything() has not stored would quietly
  // insert a default Id.
  std::map<std::string, Id> reviews, quotes, shelves;
};

// Ann posts once and Bob's relationship to her then changes row by row. After each change all ways
// of asking, the feed, the search and the plain section addresses must agree on what he may see.
TEST_F(Community, EveryWayOfAskingShowsWhatTheRuleAllows) {
  post_everything(ann);
  using Titles = std::set<std::string>;
  const Titles nothing, open{"Erewhon"}, for_followers{"Erewhon", "Adam Bede"};
  // Muting changes one way out of nine: Ann's review leaves the work page. In the row "muting her"
  // the set for "work" must be empty, while the other eight still hold Erewhon and Adam Bede.
  const auto expect = [&](Reader& viewer, const Titles& titles, bool mutes = false) {
    for (const auto& [way, seen] : seen_by(viewer)) EXPECT_EQ(seen, way == "work" && mutes ? nothing : titles) << way;
  };
  // The owner sees all three of her own things, the private one included, by each way of asking.
  expect(ann, {"Erewhon", "Adam Bede", "Lady Susan"});
  EXPECT_EQ(send(ann, "GET", "/me/export").body["custom_shelves"].list()->size(), 3u);

  // Each step goes on from the one before.
  const struct {
    const char* bob_is;
    std::function<void()> step;
    // Expected for each way in seen_by(), apart from the work page while Bob mutes her.
    Titles titles;
    // Counts Bob's feed, which needs a follow and not just permission to see. A stranger may read
    // Erewhon and still has 0 items; a follower has two works and so 8.
    std::size_t in_feed;  // four for each work
    // Being found and being readable are separate: a private account turns up in the search while
    // its followers and sections stay closed. The last flag is set by one row and is false for the
    // rest.
    bool finds_her, gets_followers, mutes_her = false;
  } table[] = {
      {"a stranger", [] {}, open, 0, true, true},
      {"followed by her", [&] { get(ann->follow("bob")); }, open, 0, true, true},
      {"a follower", [&] { get(bob->follow("ann")); }, for_followers, 8, true, true},
      {"muting her", [&] { get(bob->setMuted("ann", true)); }, for_followers, 0, true, true, true},
      {"muted by her", [&] { get(bob->setMuted("ann", false)), get(ann->setMuted("bob", true)); }, for_followers, 8,
       true, true},
      {"blocked", [&] { get(ann->setBlocked("bob", true)); }, nothing, 0, false, false},
      {"blocked, and tries to follow", [&] { EXPECT_NE(failure(bob->follow("ann")), ""); }, nothing, 0, false, false},
      {"no longer blocked", [&] { get(ann->setBlocked("bob", false)); }, open, 0, true, true},
      {"blocking her", [&] { get(bob->setBlocked("ann", true)); }, nothing, 0, false, false},
      {"a stranger to a private account",
       [&] { get(bob->setBlocked("ann", false)), make_profile(ann, AccountVisibility::private_); }, nothing, 0, true,
       false},
      {"asking", [&] { EXPECT_EQ(get(bob->follow("ann")), model::FollowStatus::pending); }, nothing, 0, true, false},
      {"declined", [&] { get(ann->answerFollowRequest("bob", false)); }, nothing, 0, true, false},
      {"approved", [&] { get(bob->follow("ann")), get(ann->answerFollowRequest("bob", true)); }, for_followers, 8, true,
       true},
      {"gone again", [&] { get(bob->unfollow("ann")); }, nothing, 0, true, false},
      {"asking while she opens her account",
       [&] { get(bob->follow("ann")), make_profile(ann, AccountVisibility::public_); }, for_followers, 8, true, true},
  };
  // The rows share one service, so they can't be reordered or run singly. "No longer blocked", for
  // example, expects the public title and an empty feed because the block before it ended Bob's
  // follow, and lifting the block does not bring the follow back.
  for (const auto& row : table) {
    SCOPED_TRACE(row.bob_is);
    row.step();
    expect(bob, row.titles, row.mutes_her);
    EXPECT_EQ(get(bob->feed({})).items.size(), row.in_feed);
    // The whole result is compared, so anything other than exactly one hit, Ann, counts as not
    // finding her.
    EXPECT_EQ(found(bob, "zoe ann") == Words{"ann"}, row.finds_her);
    // The client's call and the five plain addresses below must give the same verdict. For the
    // addresses, any status but 200 counts as refused.
    EXPECT_EQ(loop.result(bob->profilePeople("ann", true, {})).has_value(), row.gets_followers);
    for (const char* section :
         {"reviews", "ratings", "quotes", "shelves/reading", "following"})  // also of a locked page
      EXPECT_EQ(send(bob, "GET", "/users/ann/" + std::string(section)).status == 200, row.gets_followers) << section;
  }
  // Ann followed Bob in the second row and never unfollowed him.
  EXPECT_FALSE(get(bob->profile("ann")).relationship.followed_by);  // the block has ended that too
}

// Follows one rating from public to private and watches two places where it could leak: next to
// the review that it was posted with, and in the work's figures.
TEST_F(Community, APrivateRatingShowsNeitherBesideAReviewNorInTheAverage) {
  const Id id = work("Erewhon");
  get(ann->postReview(id, {.body = "Fine", .half_stars = 7}));
  get(bob->rate(id, 10, Audience::followers));
  // The nine slots stand for 2 to 10 half stars, so a rating of n is counted at index n - 2: Ann's
  // 7 at index 5 and Bob's 10 at index 8. His rating is for followers and is counted for Ann,
  // though nothing here makes her follow him.
  EXPECT_EQ(get(ann->workPage(id)).summary.histogram, (std::vector<std::uint64_t>{0, 0, 0, 0, 0, 1, 0, 0, 1}));
  EXPECT_EQ(get(bob->workPage(id)).reviews.at(0).half_stars, 7);
  get(ann->rate(id, 2, Audience::private_));
  // The page is fetched anew after Ann's rating has become a private 2. The review itself must
  // still be there, just without stars.
  const model::WorkPage page = get(bob->workPage(id));
  EXPECT_EQ(page.reviews.at(0).half_stars, std::nullopt);
  // The mean now rests on Bob's rating alone. Had Ann's 2 been counted it would be (2 + 10) / 2 =
  // 6, and with her earlier 7 it would be 8.5.
  EXPECT_EQ(page.summary.mean_half_stars, 10);
}

TEST_F(Community, WhatIsSentAgainAfterALostAnswerIsThereOnce) {
  // One attempt id serves for the review and for the clubs, which must not get in each other's
  // way.
  const Id attempt = Id::random(), emma = work("Emma");
  interface::ClubClient& clubs = *ann.clients.clubs;
  // The same attempt with the same content gives back the review that is already there, not a
  // second one and not an error.
  EXPECT_EQ(get(ann->postReview(emma, {.body = "Fine"}, attempt)).id,
            get(ann->postReview(emma, {.body = "Fine"}, attempt)).id);
  const Id club = get(clubs.createClub({"Owls"}, attempt)).id;
  EXPECT_EQ(get(clubs.createClub({"Owls"}, attempt)).id, club);
  // Another name under the same attempt is a new club, so the attempt id alone does not decide
  // what counts as a repeat.
  EXPECT_NE(get(clubs.createClub({"Night Owls"}, attempt)).id, club);
}

// Sends requests that break one rule each and checks their status, then looks at what they could
// have changed. The second half tries some of the same rules through the client, where they come
// back as messages or typed errors.
TEST_F(Community, WhatBreaksARuleIsRefusedAndChangesNothing) {
  const std::string emma = "/works/" + work("Emma").text(), erewhon = "/works/" + work("Erewhon").text();
  // Belongs to Ann and starts at version 1, which the edits at the end rely on.
  const model::Review review = get(ann->postReview(work("Emma"), {.body = "Fine"}));
  const std::string hers = "/reviews/" + review.id.text();
  // Signed in as a reader of her own but without a profile, which the table confirms with a 404.
  Reader newcomer(*this, "cyd");
  const struct {
    Reader& who;
    const char* method;
    std::string path, body;
    int status;
    // Empty for most rows. Bob's PATCH carries the right ETag, so that its 403 can come from
    // nothing but the review being Ann's; Ann's own PATCH leaves the header out and gets 428.
    net::Headers headers = {};
  } table[] = {
      {bob, "PUT", "/me/profile", R"({"handle":"ANN","display_name":"A"})", 409},
      {bob, "PUT", "/me/profile", R"({"handle":"admin","display_name":"A"})", 422},
      {bob, "PUT", "/users/bob/follow", "", 422},
      {bob, "POST", "/me/follow-requests/ann/approve", "", 404},
      {bob, "PUT", erewhon + "/my-rating", R"({"half_stars":1})", 422},
      {bob, "PUT", "/works/" + Id::random().text() + "/my-rating", R"({"half_stars":2})", 404},
      {bob, "PUT", erewhon + "/my-status", R"({"shelf":"read","announce":false,"finished_on":"2999-01-01"})", 422},
      {bob, "POST", erewhon + "/reviews", R"({"body":"<b>","spoiler":false,"half_stars":4})", 422},
      {bob, "POST", erewhon + "/reviews", R"({"body":"Fine","spoiler":false,"half_stars":11})", 422},
      {bob, "POST", erewhon + "/quotes", json::encode(model::CreateQuote{std::string(601, 'a')}), 422},
      {bob, "POST", "/reports", R"({"target_type":"review","target_id":"","reason":"spam"})", 422},
      {bob, "DELETE", hers, "", 403},
      {bob, "PATCH", hers, R"({"body":"Mine"})", 403, {{"If-Match", model::etag(review)}}},
      {ann, "PATCH", hers, R"({"body":"Better"})", 428},
      {ann, "POST", emma + "/reviews", R"({"body":"Again","spoiler":false})", 409},
      {newcomer, "GET", "/me/profile", "", 404},
      {newcomer, "GET", emma + "/reviews?cursor=x", "", 400},
  };
  // The first row takes "ANN" for Ann's handle, so letter case does not make a handle free. The
  // rating rows test both ends of the range with 1 and 11 half stars, and the quote is one of 601
  // letters.
  for (const auto& row : table)
    EXPECT_EQ(send(row.who, row.method, row.path, row.body, row.headers).status, row.status) << row.path << row.body;
  // Bob's refused rating, status, reviews and quote were all aimed at Erewhon, so a partly applied
  // request would show up on this page.
  const model::WorkPage untouched = get(bob->workPage(work("Erewhon")));
  EXPECT_TRUE(untouched.reviews.empty() && !untouched.my_rating);

  // An edit names the version that it was made from. The first moves the review from 1 to 2, so
  // the second, which still names 1, must be refused instead of overwriting "Better".
  EXPECT_EQ(get(ann->editReview(review.id, 1, {.body = "Better"})).version, 2);
  EXPECT_TRUE(failure(ann->editReview(review.id, 1, {.body = "Old"})).starts_with("This was changed somewhere else."));
  // Reading needs no profile. The text also shows that the refused edit left nothing behind.
  EXPECT_EQ(get(newcomer->review(review.id)).body, "Better");
  EXPECT_EQ(failure(bob->saveProfile({"ann", "Bob"})), "handle: That handle is taken.");
  // Rating and the feed do need a profile. The error has a kind of its own, so a caller can tell
  // this case from other failures without reading the message.
  EXPECT_TRUE(loop.result(newcomer->rate(work("Emma"), 8, {})).error().is_profile_required());
  EXPECT_TRUE(loop.result(newcomer->feed({})).error().is_profile_required());
}

// Works on plain requests with a fixed Idempotency-Key: the first answer is given again, the key
// is bound to its content, and it is bound to its reader.
TEST_F(Community, ARepeatedKeyGetsTheFirstAnswer) {
  const auto post = [&](Reader& reader, const char* text) {
    return send(reader, "POST", "/works/" + work("Emma").text() + "/quotes", json::encode(model::CreateQuote{text}),
                {{"Idempotency-Key", "quote-1"}});
  };
  const Answer first = post(ann, "So"), second = post(ann, "So");
  // The repeat gets the status of a creation too, so a sender who lost the first answer can't tell
  // the difference and need not.
  EXPECT_EQ(second.status, 201);
  EXPECT_EQ(second.body, first.body);
  // Reusing the key for other words is an error. Answering with the first quote would hide that
  // the second was never stored.
  EXPECT_EQ(post(ann, "Other").status, 422);
  EXPECT_EQ(get(ann->profilePage("ann")).quotes.size(), 1);
  // Bob uses the same key and the same words and must get a quote of his own, not Ann's.
  EXPECT_NE(post(bob, "So").body["id"], first.body["id"]);
}

// Changes the list between two pages. If pages were cut by position, the deletion would move later
// reviews up by one and the second page would skip one.
TEST_F(Community, PagesOfReviewsLoseAndRepeatNoneWhileOthersComeAndGo) {
  service.add_sample_world();  // as at a second start
  const Id scarlet = work("A Study in Scarlet"), mine = get(ann->postReview(scarlet, {.body = "Fine"})).id;
  // Must be read before Ann's review is deleted: the cursor and the first page come from a list
  // that still has it.
  const model::WorkPage first = get(bob->workPage(scarlet));
  get(ann->deleteReview(mine));
  const auto second = get(bob->moreReviews(scarlet, first.next_cursor.value()));
  EXPECT_FALSE(second.next_cursor);
  // The set does two jobs: a failed insert shows an author who came twice, and the final size
  // shows whether one was lost.
  std::set<std::string> authors;
  for (const auto* reviews : {&first.reviews, &second.items})
    for (const model::Review& review : *reviews) EXPECT_TRUE(authors.insert(review.author.handle).second);
  // Ann's handle can come from the first page alone, since her review is gone when the second is
  // asked for.
  EXPECT_EQ(authors.size(), 14);  // Ann, and all sample readers but the private one
}

// Goes through the reasons for suggesting a reader, from the weakest to the strongest, and then
// through the cases in which nobody may be suggested.
TEST_F(Community, ReadersAreFoundAndSuggestedForATrueReason) {
  // A leading @ and the case of letters make no difference to the search.
  EXPECT_EQ(found(ann, "@TOMAS vid"), Words{"tomas_v"});
  EXPECT_EQ(found(ann, "кат"), Words{"katya_b"});
  EXPECT_EQ(suggestion(ann, "bob"), "New to Quarrendel");
  EXPECT_EQ(suggestion(ann, "mira_reads"), "Popular on Quarrendel");
  get(ann.clients.rate_read->setWorkShelf(work("Doctor Thorne"), model::Shelf::reading, {}, "2023-11-14"));
  // The same reader now has a better reason. Later a followed reader in common replaces the shared
  // book, although the book is still on Ann's shelf, so the reasons have a fixed rank.
  EXPECT_EQ(suggestion(ann, "mira_reads"), "Also reading Doctor Thorne");
  get(ann->follow("old_pell"));
  EXPECT_EQ(suggestion(ann, "mira_reads"), "Followed by Ambrose Pell");
  get(ann->dismissSuggestion("mira_reads"));
  get(bob->saveProfile({.handle = "bob", .display_name = "Zoë", .discoverable = false}));
  // Four grounds for leaving someone out, in this order: dismissed, already followed, not
  // discoverable, and the reader herself.
  for (const char* handle : {"mira_reads", "old_pell", "bob", "ann"}) EXPECT_EQ(suggestion(ann, handle), "") << handle;
  // Bob is now called Zoë as well, but a reader who is not discoverable can't be found by name.
  // His exact handle still leads to him.
  EXPECT_EQ(found(ann, "zoe"), Words{"ann"});
  EXPECT_EQ(found(ann, "bob"), Words{"bob"});
}

TEST_F(Community, TheSampleReadersShowInTheCatalogAndHavePicturesAndAShelf) {
  const Id valley = work("The Valley of Fear");
  send(ann, "PUT", "/works/" + valley.text() + "/my-status", R"({"shelf":"want_to_read","announce":false})");
  const auto entries =
      get(ann.clients.book_page->seriesPage(local::sample::id_of("series", "Sherlock Holmes"))).entries;
  EXPECT_EQ(entries.front().rating_count, 14);
  // The status that Ann has just set must appear on the last book of the series.
  EXPECT_EQ(entries.back().status, model::Shelf::want_to_read);
  EXPECT_EQ(get(ann.clients.book_page->authorProfile("Arthur Conan Doyle", {})).value().readers_count, 15);

  // FF D8 are the bytes that a JPEG begins with, so this checks for a real picture and not just
  // any answer.
  EXPECT_TRUE(get(ann->avatar(ann->avatarURL("mira_reads", 64).value())).starts_with("\xFF\xD8"));
  // Having an address for a picture does not mean that there is one: value() succeeds here and the
  // fetch fails.
  EXPECT_FALSE(loop.result(ann->avatar(ann->avatarURL("lou", 64).value())));
  const model::CustomShelf shelf = get(ann.clients.public_shelves->userCustomShelves("mira_reads", {})).items.at(0);
  EXPECT_EQ(get(ann.clients.public_shelves->customShelfPage("mira_reads", shelf.id, {})).works.items.size(), 6);
}

// An imported book with no entry in the catalog lands on a public shelf. Its owner may count it,
// but neither its title nor its existence may reach others.
TEST_F(Community, BooksThatTheCatalogDoesNotKnowCountForTheirOwnerOnly) {
  core::write_file(folder / "own.epub", local::sample::epub("Notes from Our Street", "Zoë", {{"One", {"Text."}}}));
  const auto sync = [&] { get(ann.clients.core->sync([](auto) {})); };
  const Id book = get(ann.clients.core->importFile(folder / "own.epub", [](auto) {})).book_id;
  // Syncs again on each try until the imported book is in the list; the comma drops the sync and
  // tests the list.
  loop.until([&] { return sync(), loop.result(ann.clients.core->listBooks({}))->size() == 1; });
  get(ann.clients.custom_shelves->createCustomShelf("Ours", Audience::public_, {}));
  get(ann.clients.core->setCollection({book}, "Ours", true));
  // Sends the new shelf and the book's place on it to the service before anyone asks for them.
  sync();
  for (Reader* reader : {&ann, &bob}) {
    const model::CustomShelf shelf = get(reader->clients.public_shelves->userCustomShelves("ann", {})).items.at(0);
    // The comparison yields 1 for Ann and 0 for Bob, which is exactly the count that each should
    // get.
    EXPECT_EQ(shelf.work_count, reader == &ann);
    // Even Ann gets no entry for the book here; for her it shows in the count alone.
    EXPECT_TRUE(get(reader->clients.public_shelves->customShelfPage("ann", shelf.id, {})).works.items.empty());
  }
}

// Builds one thread of 22 comments and checks order, paging, rights and notifications on it. The
// later steps take things away again, so their counts depend on all that came before.
TEST_F(Community, CommentsFormAThreadAndTellThoseWhomTheyConcern) {
  interface::CommunityClient &anns = *ann.clients.community, &bobs = *bob.clients.community;
  // Returns the texts of the first page, newest first, so that an expectation also fixes the
  // order.
  const auto inbox = [&](interface::CommunityClient& client) {
    Words texts;
    for (const auto& one : get(client.notifications({})).items) texts.push_back(one.text);
    return texts;
  };
  const Id review = get(ann->postReview(work("Erewhon"), {.body = "Fine"})).id;
  get(bob->follow("ann"));
  // Ends as liked. Liking again after taking it back must give neither a second like nor a second
  // notification.
  for (const bool liked : {true, false, true}) get(bobs.setLiked(review, liked));
  const Id first = get(bobs.postComment(review, "One, @ann", {}, "key")).id;
  EXPECT_EQ(get(bobs.postComment(review, "One, @ann", {}, "key")).id, first);
  // Pushes the thread past one page. It also shows that Ann's comments on her own review don't
  // notify her.
  for (int i = 0; i < 20; ++i) get(anns.postComment(review, "Own", {}, {}));
  const Id reply = get(anns.postComment(review, "Two, @bob", first, {})).id;
  // The comment also mentions @ann, yet she is told once. Bob's reply below is the same case:
  // reply and mention make one notification.
  EXPECT_EQ(inbox(anns), (Words{"Zoë bob commented on your review of Erewhon", "Zoë bob liked your review of Erewhon",
                                "Zoë bob started following you"}));
  EXPECT_EQ(inbox(bobs), Words{"Zoë ann replied to your comment on Erewhon"});

  const auto page = get(bobs.comments(review, {}));
  // The reply was posted last but stands directly below the comment that it answers, so the order
  // is that of the thread and not of time.
  EXPECT_EQ(page.items.at(1).id, reply);
  EXPECT_EQ(page.items[1].depth, 1u);
  // Two pages hold them all: Bob's comment, Ann's 20 and her reply.
  EXPECT_EQ(page.items.size() + get(bobs.comments(review, page.next_cursor)).items.size(), 22u);
  // Bob may not delete a comment of Ann's, while Ann, whose review it is, may delete his.
  EXPECT_FALSE(loop.result(bobs.deleteComment(reply)));
  get(anns.deleteComment(first));
  const model::Review closed = get(anns.setCommentsEnabled(review, false));
  // Of 22 comments one is deleted and its reply still counts, which leaves 21. Turning comments
  // off is no edit, so edited_at stays empty.
  EXPECT_EQ(std::tuple(closed.like_count, closed.comment_count, closed.edited_at), std::tuple(1u, 21u, std::nullopt));
  EXPECT_EQ(loop.result(bobs.postComment(review, "Three", {}, {})).error().message,
            "Comments are turned off for this review.");

  get(anns.markNotificationsRead(get(anns.notifications({})).items.at(1).id));
  get(ann->setMuted("bob", true));
  // Takes the like back and gives it again while Ann mutes Bob, which must not raise her unread
  // count.
  for (const bool liked : {false, true}) get(bobs.setLiked(review, liked));
  EXPECT_EQ(get(anns.unreadNotifications()), 1u);
  get(ann->setBlocked("bob", true));
  // A block clears what he caused from her inbox and closes the thread to him.
  EXPECT_EQ(inbox(anns), Words{});
  EXPECT_FALSE(loop.result(bobs.comments(review, {})));
}

TEST_F(Community, ANotificationGoesOutOnTheLiveStreamAtOnce) {
  std::uint64_t unread = 0;
  // Both callbacks are set before start(), so the change to live can't be missed.
  const auto listening = ann.clients.live->onEvent([&](const model::LiveEvent& event) {
    if (const auto* told = std::get_if<model::NotificationUnread>(&event)) unread = told->count;
  });
  bool is_live = false;
  const auto watching =
      ann.clients.live->onState([&](model::LiveState now) { is_live = now == model::LiveState::live; });
  ann.clients.live->start();
  // Bob must not follow before the stream is live; otherwise the count might not come as an event
  // of its own.
  loop.until([&] { return is_live; });
  get(bob->follow("ann"));
  // This wait is the check: it ends when the event has brought a count of exactly 1.
  loop.until([&] { return unread == 1; });
}

// Covers reading by audience first, then writing: becoming a follower opens the list to Bob but
// gives him no right to change it.
TEST_F(Community, AListIsSeenByItsAudienceAndChangedByItsOwner) {
  interface::CommunityClient &anns = *ann.clients.community, &bobs = *bob.clients.community;
  const Id list = get(anns.saveList({}, {"Sea", "", Audience::followers})).id;
  // Each note is the title, so the order of the notes later tells the order of the works.
  for (const char* title : {"Erewhon", "Emma", "Adam Bede"}) get(anns.putListItem(list, work(title), title));
  get(anns.moveListItem(list, get(anns.listPage(list, {})).items.items, 2, 0));
  get(anns.putListItem(list, work("Adam Bede"), {}));
  // Before Bob follows, the list is refused by its id and also missing from Ann's lists.
  EXPECT_FALSE(loop.result(bobs.listPage(list, {})));
  EXPECT_TRUE(get(bobs.userLists("ann", {})).items.empty());

  get(bob->follow("ann"));
  Words notes;
  for (const auto& item : get(bobs.listPage(list, {})).items.items) notes.push_back(item.note);
  // Adam Bede was moved from index 2 to 0 and then put again without a note. Both its new place
  // and its old note must survive that.
  EXPECT_EQ(notes, (Words{"Adam Bede", "Erewhon", "Emma"}));
  EXPECT_FALSE(loop.result(bobs.removeListItem(list, work("Emma"))));
  EXPECT_FALSE(loop.result(bobs.putListItem(list, work("Emma"), "Mine")));
  EXPECT_FALSE(loop.result(bobs.deleteList(list)));

  const model::BookList sample = get(bobs.userLists("mira_reads", {})).items.back();
  const auto first = get(bobs.listPage(sample.id, {})).items;
  // Has to stop the test here, since the next step needs the cursor.
  ASSERT_TRUE(first.next_cursor);
  EXPECT_EQ(first.items.size() + get(bobs.listPage(sample.id, first.next_cursor)).items.items.size(),
            sample.item_count);
}

}  // namespace
