/*
 * Checks what the timeline and recommendations clients send to the server and what they make of
 * its answers. A test scripts an answer for a method and path, runs a call to its end and compares
 * the requests seen, the message for the reader or the decoded result. Answers that the model
 * types couldn't encode, such as unknown kinds, go in as raw JSON. The last test leaves the server
 * out and plants a page in the account's cache.
 */
#include "core/interface/social.h"
#include "core/interface/timeline.h"
#include "core/model/timeline/discover_page.h"
#include "tests/core/features/scripted_desk.h"

namespace features {
namespace {

using core::Id;

// The two ids differ so that a path shows which one was used: a liked review goes by the id inside
// its kind (other), a rated item by that of the feed item (some).
const std::string some = "01900000-0000-7000-8000-000000000001", other = "01900000-0000-7000-8000-000000000002";
const Id id = Id::parse(some);

struct Timeline : testing::Test, support::ScriptedDesk {
  interface::TimelineClient& timeline = *clients.timeline;
  interface::RecommendationsClient& advice = *clients.recommendations;

  // Its requests or, where it makes none, what the reader is told.
  template <class T>
  std::string outcome(core::Call<T> call) {
    // The order of the two matters: failure() runs the call, and only then has seen() its requests
    // to give.
    const std::string told = failure(std::move(call)), requests = seen();
    // Requests win over the message, so a call that sends something and then fails is judged by
    // what it sent.
    return requests.empty() ? told : requests;
  }
  // Left out, counts is an engagement with its default values; passing {} means none at all, and
  // such an item can't be liked.
  std::string like(model::FeedItemKind kind, bool liked,
                   std::optional<model::Engagement> counts = model::Engagement()) {
    return outcome(timeline.setLiked({.id = id, .kind = std::move(kind), .engagement = counts}, liked));
  }
};

TEST_F(Timeline, EachCallMakesItsRequestOrSaysWhatIsWrong) {
  // Sharing progress takes two requests, first reading the status and then writing it. The text
  // ends in a space because each row adds the body of its PUT.
  const std::string address = "/v1/social/works/" + some + "/my-status",
                    status = "GET " + address + "\nPUT " + address + " ";
  // The stored audience is private, yet the rows below expect "followers" in the PUT: sharing
  // doesn't take over the old audience.
  answer("GET " + address,
         model::ReadingStatus{.work = {id}, .audience = model::Audience::private_});  // from an import
  // The rows are evaluated from top to bottom, each call finished before the next, so requests
  // don't mix. For progress, -5 goes out as 0, 100 turns into the shelf "read" without a
  // percentage, and 300 is refused. The id is checked before the percentage and that before the
  // note, so 300 with a bad note complains of the percentage. Notes are trimmed, composed (e and
  // U+0301 become é) and given plain \n line ends; a blank one is left out.
  const std::pair<std::string, std::string> table[] = {
      {like(model::ReviewedItem{Id::parse(other)}, true), "PUT /v1/social/reviews/" + other + "/like"},
      {like(model::QuotedItem{Id::parse(other)}, false), "DELETE /v1/social/quotes/" + other + "/like"},
      {like(model::RatedItem(), true), "PUT /v1/social/activities/" + some + "/like"},
      {like(model::ShelvedItem(), true, {}), "This can't be liked yet."},
      {like(model::ClubPickItem(), true), "This can't be liked yet."},
      {outcome(timeline.setActivityLiked(id, false)), "DELETE /v1/social/activities/" + some + "/like"},
      {outcome(timeline.setActivityLiked({}, true)), "activity_id: activity_id must be a UUID"},
      {outcome(timeline.saveQuoteToHighlights(id)), "POST /v1/social/quotes/" + some + "/save"},
      {outcome(timeline.saveQuoteToHighlights({})), "quote_id: quote_id must be a UUID"},

      {outcome(timeline.shareProgress(id, -5, " \r\n")),
       status + R"({"shelf":"reading","progress_percent":0,"audience":"followers","announce":true})"},
      {outcome(timeline.shareProgress(id, 100, "\tCafe\u0301\r\nau lait")),
       status + "{\"shelf\":\"read\",\"audience\":\"followers\",\"announce\":true,\"note\":\"Caf\u00e9\\nau lait\"}"},
      {outcome(timeline.shareProgress({}, 101, {})), "work_id: work_id must be a UUID"},
      {outcome(timeline.shareProgress(id, 300, "a\tb")), "percent: Progress is 0 to 100 %."},
      {outcome(timeline.shareProgress(id, 1, "a\tb")), "note: note can't contain control characters"},
      {outcome(timeline.shareProgress(id, 1, std::string(281, 'a'))), "note: Keep the note to 280 characters."},

      {outcome(timeline.feedSuggestions()), "GET /v1/social/feed/suggestions"},
      {outcome(timeline.dismissFeedSuggestion("books:a/b%")),
       "POST /v1/social/feed/suggestions/books:a%2Fb%25/dismiss"},
      {outcome(timeline.dismissFeedSuggestion("club:")), "That suggestion isn’t available any more."},
      {outcome(timeline.discover()), "GET /v1/discover?limit=12"},

      {outcome(advice.recommendations({}, 5)), "GET /v1/recommendations?limit=5"},
      {outcome(advice.recommendations("a b", 5)), "GET /v1/recommendations?limit=5&cursor=a+b"},
      {outcome(advice.notInterested(id)),
       R"(POST /v1/recommendations/feedback {"work_id":")" + some + R"(","kind":"not_interested"})"},
      {outcome(advice.notInterested({})), "That book isn't in the catalog."},
      {outcome(advice.undoNotInterested(id)), "DELETE /v1/recommendations/feedback/" + some},
      {outcome(advice.recommendationSettings()), "GET /v1/recommendations/settings"},
      {outcome(advice.setPersonalizedRecommendations(false)),
       R"(PUT /v1/recommendations/settings {"personalized":false})"},
  };
  for (const auto& [made, expected] : table) EXPECT_EQ(made, expected);

  // The answer says true though false was asked for, which shows that the result comes from the
  // server and not from the argument.
  answer("PUT /v1/recommendations/settings", model::RecommendationSettings{true});
  EXPECT_TRUE(loop.result(advice.setPersonalizedRecommendations(false)).value().personalized);
}

TEST_F(Timeline, SuggestionsAndSectionsOfUnknownKindsAreLeftOut) {
  // A status of 200 makes this a success with a raw body. The quiz has an unknown type and the
  // circle has nothing but its type, so one card of three is left.
  fail("GET /v1/social/feed/suggestions", 200,
       R"({"generated_at":"","items":[{"type":"quiz","id":"quiz:1"},{"type":"circle"},
           {"type":"books","id":"books:1","explanation":"","reason":{"kind":"new","text":""},"works":[]}]})");
  const auto cards = loop.result(timeline.feedSuggestions()).value();
  ASSERT_EQ(cards.size(), 1);
  EXPECT_EQ(cards[0].id, "books:1");

  // The films are of an unknown kind and the people section is empty; both go, and the books
  // remain.
  fail("GET /v1/discover", 200,
       R"({"sections":[{"kind":"films","id":"for_you","title":"Films"},
           {"kind":"people","id":"readers","title":"Nobody","people":[]},
           {"kind":"books","id":"new","title":"New","books":[{"work_id":")" +
           some + R"(","title":"Emma","authors":["Ann","Bob","Cy"],"reason":{"kind":"new"},"explanation":" "}]}]})");
  const model::Discover page = loop.result(timeline.discover()).value();
  ASSERT_EQ(page.sections.size(), 1);
  // The section's id "new" isn't a known one, but that costs only its name, not the section.
  EXPECT_EQ(model::section_id(page.sections[0]), "unknown");
  const model::DiscoverBook& book = std::get<model::BooksSection>(page.sections[0]).books.at(0);
  EXPECT_EQ(model::reason_kind(book), model::DiscoverReasonKind::other);
  // Two authors are named and the third becomes "others". The blank explanation gives way to a
  // stock phrase.
  EXPECT_EQ(model::accessibility_label(book), "Emma by Ann, Bob and others. Trending on Quarrendel");
}

TEST_F(Timeline, ASectionIsReadByEitherNameOfItsList) {
  const std::string work = R"({"work_id":")" + some + R"(","title":"Emma","authors":[],"reason":{"kind":"popular"}})",
                    person = R"({"person":{"handle":"ann","display_name":"Ann","account_visibility":"public",
                                "relationship":{"is_self":false,"following":"none","followed_by":false,"muted":false},
                                "mutuals":{"sample":[],"total":0}},"reason":{"kind":"popular"},"explanation":""})";
  for (const auto& [books, people] : {std::pair("books", "people"), {"works", "readers"}}) {
    // The unknown field "x" and the book whose id can't be parsed are passed over without losing
    // the section, so at(0) below is Emma.
    fail("GET /v1/discover", 200,
         R"({"sections":[{"kind":"books","id":"for_you","title":"","x":[1],")" + std::string(books) +
             R"(":[{"work_id":"?"},)" + work + R"(]},{"kind":"people","id":"readers","title":"",")" + people + "\":[" +
             person + "]}]}");
    const model::Discover page = loop.result(timeline.discover()).value();
    ASSERT_EQ(page.sections.size(), 2) << books;
    // The book came without an explanation, so the text is made from its reason, "popular".
    EXPECT_EQ(std::get<model::BooksSection>(page.sections[0]).books.at(0).explanation,
              "Popular with Quarrendel readers");
    EXPECT_EQ(std::get<model::PeopleSection>(page.sections[1]).people.at(0).person.handle, "ann");
  }
}

TEST_F(Timeline, ADamagedStoredPageIsDropped) {
  const auto account = core.accounts.current();
  // The item's id is a number where text belongs, so the page is valid JSON but no feed.
  account->cache->put_page(account->id->text(), cache::PageKind::timeline, "", R"({"items":[{"id":7}]})");
  EXPECT_EQ(clients.social->cachedFeed(), std::nullopt);
  // Reading has a side effect: the bad page is removed from the cache, not just ignored.
  EXPECT_FALSE(account->cache->get_page(account->id->text(), cache::PageKind::timeline, ""));
}

}  // namespace
}  // namespace features
