/*
 * Tests the feed as a reader meets it: posts arriving live, what each item tells about its book,
 * paging, saved quotes, recommendations and the page for new readers. Ann is mostly the one who
 * looks, while Bob and the sample readers supply the posts. Actions go through the typed clients
 * or as plain requests, and the result is then read back from the feed, the notifications or the
 * live events. Many steps build on the ones before, so a changed rating or follow can alter
 * expectations further down the same test.
 */
#include "core/interface/timeline.h"

#include "core/base/words.h"
#include "core/interface/community.h"
#include "core/interface/highlights.h"
#include "core/interface/library.h"
#include "core/interface/live.h"
#include "core/model/timeline/discover_page.h"
#include "core/model/timeline/layout.h"
#include "core/model/timeline/list.h"
#include "tests/local/community.h"

namespace {

using core::Id;
using model::Audience;
using model::FeedItem;
using support::work;
using Words = std::vector<std::string>;

// Short ways to post and to read back. The readers in them return plain strings where they can, so
// that a whole answer can be compared at once.
struct Timeline : support::Readers {
  // Looks at the top of the first page, which also holds the reader's own posts. An empty feed
  // makes at(0) throw.
  FeedItem newest(Reader& reader) { return get(reader->feed({})).items.at(0); }
  Id quote(Reader& reader, const model::CreateQuote& words) {
    const std::string path = "/works/" + work("Erewhon").text() + "/quotes";
    return Id::parse(*send(reader, "POST", path, json::encode(words)).body["id"].text());
  }
  // The answer is not looked at, so a refused comment shows up in later counts.
  void comment(Reader& reader, const Id& review, const std::string& body) {
    send(reader, "POST", "/reviews/" + review.text() + "/comments", json::encode(model::CreateComment{body}));
  }
  std::string news(Reader& reader) { return get(reader.clients.community->notifications({})).items.at(0).text; }
  // Small pages of 4 make the cursor matter, and a title that comes on two of them fails the test.
  // A caller who looks up a missing title with [] gets an empty reason.
  std::map<std::string, std::string> recommended(Reader& reader) {  // reasons by title
    std::map<std::string, std::string> all;
    model::RecommendationPage page;
    do {
      page = get(reader.clients.recommendations->recommendations(page.next_cursor, 4));
      for (const auto& [book, reason] : page.items) EXPECT_TRUE(all.emplace(book.title, reason.text).second);
    } while (page.next_cursor);
    return all;
  }
  // A card with a work must also have a line about people, or value() throws; other cards are told
  // by their explanation.
  Words suggested(Reader& reader) {
    Words all;
    for (const auto& card : get(reader.clients.timeline->feedSuggestions()))
      all.push_back(card.work ? card.work->title + ": " + card.people_line.value() : card.explanation);
    return all;
  }
};

// Feeds the same events to a timeline state and to a list of words, to compare what was sent with
// what a screen would then hold.
TEST_F(Timeline, APostItsCountsAndItsEndReachAFollowerAsTheyHappen) {
  get(ann->follow("bob"));
  model::TimelineState list;
  Words heard;
  interface::LiveClient& live = *ann.clients.live;
  const auto listening = live.onEvent([&](const model::LiveEvent& event) {
    list.apply(event);
    if (const auto* post = std::get_if<model::TimelineNew>(&event))
      heard.push_back(post->actor_handle + " " + post->kind);
    if (const auto* post = std::get_if<model::TimelineUpdated>(&event))
      heard.push_back(std::to_string(post->likes) + "/" + std::to_string(post->comments));
    if (std::holds_alternative<model::TimelineRemoved>(event)) heard.push_back("removed");
    if (std::holds_alternative<model::LiveReset>(event)) heard.push_back("reset");
  });
  // Waits for enough events, then takes out all that were heard and compares them in order. An
  // unexpected event therefore fails this call or, if it comes late, the next one.
  const auto hear = [&](const Words& expected) {
    loop.until([&] { return heard.size() >= expected.size(); });
    EXPECT_EQ(std::exchange(heard, {}), expected);
  };
  live.start();
  // Posts made before the stream is live might not be told as events, so nothing is posted until
  // then.
  loop.until([&] { return live.state() == model::LiveState::live; });

  get(bob->postReview(work("Emma"), {.body = "For myself", .audience = Audience::private_}));
  const Id review = get(bob->postReview(work("Erewhon"), {.body = "Fine"})).id;
  // The private review was posted first and must not be heard, so this is the only entry.
  hear({"bob reviewed"});
  // A new post is merely announced at first. It becomes a row when the feed's first page is merged
  // below.
  EXPECT_EQ(list.pending_actors(3), Words{"bob"});
  list.merge_head(model::timeline_rows(get(ann->feed({}))));
  ASSERT_EQ(list.rows().size(), 1);

  // Three likes but two events: Bob's second like changes nothing and must stay silent.
  for (Reader* reader : {&bob, &bob, &ann}) get(reader->clients.timeline->setLiked(newest(ann), true));
  comment(bob, review, "And ||he flies away||");
  hear({"1/0", "2/0", "2/1"});
  EXPECT_EQ(list.row(review)->counts.likes, 2);
  EXPECT_EQ(newest(ann).engagement, (model::Engagement{2, 1, 0, true}));
  // Text between double bars is a spoiler and is replaced in the excerpt.
  EXPECT_EQ(newest(ann).detail.top_comment.value().excerpt, "And [spoiler]");

  get(bob->deleteReview(review));
  hear({"removed"});
  EXPECT_TRUE(list.rows().empty());

  get(ann->setMuted("bob", true));
  // Posted while Ann mutes Bob. Lifting the mute must not deliver it later, or the next hear()
  // would find it.
  quote(bob, {"Unheard"});
  get(ann->setMuted("bob", false));
  get(bob->rate(work("Erewhon"), 4, {}));
  get(bob->rate(work("Erewhon"), 6, {}));
  get(bob->rate(work("Erewhon"), 6, Audience::private_));
  get(bob->rate(work("Erewhon"), 6, Audience::public_));
  get(bob->rate(work("Erewhon"), 8, Audience::private_));
  // Five ratings, six events: 4 is told; 6 removes that post and tells a new one; going private
  // removes it; public tells it again; the private 8 just removes.
  hear({"bob rated", "removed", "bob rated", "removed", "bob rated", "removed"});
  get(bob->setBlocked("ann", true));
  hear({"reset"});  // what she still shows of his must go
}

TEST_F(Timeline, AnItemTellsWhatBothReadersHaveDoneWithTheBook) {
  const Id lost = work("The Lost World"), machine = work("The Time Machine");
  for (const char* handle : {"bob", "tomas_v", "idris"}) get(ann->follow(handle));
  get(ann.clients.timeline->shareProgress(lost, 10, {}));
  get(bob.clients.timeline->shareProgress(lost, 40, " Dinosaurs! "));
  const FeedItem progress = newest(ann);
  // The item is Bob's, at 40, but "mine" holds Ann's own shelf and progress of 10. The blanks
  // around the note are gone.
  EXPECT_EQ(progress.detail,
            (model::FeedItemDetail{
                .note = "Dinosaurs!", .page_count = 288, .mine = model::FeedViewerState{model::Shelf::reading, 10}}));
  get(ann.clients.timeline->setLiked(progress, true));
  // Bob sees the like counted, but not as one of his own.
  EXPECT_EQ(newest(bob).engagement, (model::Engagement{.likes = 1}));
  EXPECT_EQ(news(bob), "Zoë ann liked your update on The Lost World");

  // Marks a book as read by Bob with a given day and audience; the day may be missing.
  const auto finish = [&](const char* title, std::optional<std::string> day, Audience audience) {
    const model::PutReadingStatus status{model::Shelf::read, {}, day, audience, true};
    send(bob, "PUT", "/works/" + work(title).text() + "/my-status", json::encode(status));
  };
  finish("Emma", "2022-12-31", Audience::public_);
  finish("Erewhon", "2023-01-05", Audience::public_);
  finish("Adam Bede", "2023-02-05", Audience::private_);
  finish("Persuasion", {}, Audience::public_);
  // Gives the next post a later time than the others, so that newest() is sure to find it.
  clock.advance(std::chrono::seconds(1));
  finish("Lady Susan", "2023-11-14", Audience::public_);
  // Lady Susan is the second book of 2023 after Erewhon. Emma belongs to 2022, Adam Bede is
  // private and Persuasion has no day.
  EXPECT_EQ(newest(ann).detail.year_ordinal, (model::FeedYearOrdinal{2023, 2}));

  get(bob->rate(machine, 7, {}));  // as Tomás and Mira did; Idris gave 10
  // Three ratings of 7 and one of 10 make 31 / 4 = 7.75. They are counted at index n - 2, so at 5
  // and 8.
  EXPECT_EQ(newest(ann).detail.work_rating, (model::FeedWorkRating{4, 7.75, {0, 0, 0, 0, 0, 3, 0, 0, 1}, 1}));
  get(bob->setBlocked("ann", true));
  // After a block even taking back an earlier like is refused.
  EXPECT_NE(failure(ann.clients.timeline->setLiked(progress, false)), "");
}

TEST_F(Timeline, ProgressThatIsSentAgainAfterALostAnswerIsToldOnce) {
  get(ann->follow("bob"));
  // Same book, same progress and same note count as one post sent twice. The changed note below
  // makes it a new one.
  for (int twice = 0; twice < 2; ++twice) get(bob.clients.timeline->shareProgress(work("Erewhon"), 40, "Upside down"));
  EXPECT_EQ(get(ann->feed({})).items.size(), 1u);
  get(bob.clients.timeline->shareProgress(work("Erewhon"), 40, "And backwards"));
  EXPECT_EQ(get(ann->feed({})).items.size(), 2u);
}

TEST_F(Timeline, ASavedQuoteComesOnceWithTheNextSync) {
  get(ann->follow("bob"));
  const Id words = quote(bob, {.text = "Exploring is delightful", .location_label = "Chapter 3"});
  get(ann.clients.timeline->setLiked(newest(ann), true));
  EXPECT_EQ(news(bob), "Zoë ann liked your quote from Erewhon");
  EXPECT_EQ(newest(ann).detail.saved, false);
  // Saving twice must leave one highlight, which the size after the sync confirms.
  for (int twice = 0; twice < 2; ++twice) get(ann.clients.timeline->saveQuoteToHighlights(words));
  EXPECT_EQ(newest(ann).detail.saved, true);
  get(ann.clients.core->sync([](auto) {}));
  const auto highlights = get(ann.clients.highlights->highlights({}));
  ASSERT_EQ(highlights.size(), 1);
  EXPECT_EQ(highlights[0].text, "Exploring is delightful");
  EXPECT_EQ(highlights[0].source_title, "Erewhon");
  // Ann follows Bob, but a private quote is still not hers to save.
  EXPECT_NE(failure(ann.clients.timeline->saveQuoteToHighlights(
                quote(bob, {.text = "Mine", .audience = Audience::private_}))),
            "");
}

// Bob posts after each page is read. The pages must still join up as if nothing had been added.
TEST_F(Timeline, TwoSampleReadersFillSeveralPagesThatHoldWhilePostsArrive) {
  for (const char* handle : {"mira_reads", "tomas_v", "bob"}) get(ann->follow(handle));
  std::vector<model::TimelineRow> rows;
  model::FeedPage page;
  int pages = 0;
  do {
    page = get(ann->feed(page.next_cursor));
    std::ranges::copy(model::timeline_rows(page).items, std::back_inserter(rows));
    quote(bob, {"Page " + std::to_string(++pages)});
  } while (page.next_cursor);
  // Makes sure that the cursor was carried over more than one page border.
  EXPECT_GT(pages, 2);
  Words paged, at_once;
  for (const auto& row : rows) paged.push_back(row.item.id.text());
  const Answer all = send(ann, "GET", "/feed/all?limit=100");
  for (const auto& item : local::body_of<model::Page<model::FeedItem>>(json::encode(all.body)).items)
    at_once.push_back(item.id.text());
  // The full feed starts with the quotes that Bob added meanwhile, one for each page. With those
  // skipped, for example 3 after 3 pages, the rest must match exactly.
  EXPECT_EQ(paged, Words(at_once.begin() + pages, at_once.end()));

  using enum model::TimelineCardKind;
  std::set<model::TimelineCardKind> kinds;
  // std::get throws if the layout has put anything but an entry among the rows.
  for (const auto& slot : model::timeline_layout(rows, {}, {}, {}, "ann", {}))
    kinds.insert(std::get<model::TimelineEntry>(slot).kind);
  EXPECT_EQ(kinds, (std::set{finished, review, progress, model::TimelineCardKind::quote, rated, book, group}));
}

TEST_F(Timeline, BooksAreRecommendedForTrueReasonsUntilThatIsSwitchedOff) {
  const std::string popular = "Popular with Quarrendel readers";
  interface::RecommendationsClient& advice = *ann.clients.recommendations;
  EXPECT_EQ(recommended(ann)["A Study in Scarlet"], popular);
  EXPECT_EQ(suggested(ann), Words{popular});

  get(ann->rate(work("The Warden"), 9, {}));
  get(ann->rate(work("Erewhon"), 3, {}));
  for (const char* handle : {"tomas_v", "idris"}) get(ann->follow(handle));
  get(advice.notInterested(work("A Study in Scarlet")));
  auto reasons = recommended(ann);
  EXPECT_EQ(reasons["Barchester Towers"], "Next in Chronicles of Barsetshire");
  EXPECT_EQ(reasons["Doctor Thorne"], "More by Anthony Trollope");
  EXPECT_EQ(reasons["The War of the Worlds"], "Readers you follow loved it");
  // The War of the Worlds, by contrast, has the stronger reason.
  EXPECT_EQ(reasons["The Time Machine"], popular);  // only one of the two loved it
  // An empty reason means not recommended: the first is already rated, the second shares its
  // author with the poorly rated Erewhon, and the third was declined.
  for (const char* title : {"The Warden", "The Way of All Flesh", "A Study in Scarlet"}) EXPECT_EQ(reasons[title], "");
  EXPECT_EQ(suggested(ann),
            (Words{"The Time Machine: Idris and Tomás", "The Sign of the Four: Tomás and Idris are members",
                   "More by Anthony Trollope", popular, "The War of the Worlds: Tomás and Idris"}));
  // Dismisses all cards but the popular one, which must then be the only one left.
  for (const auto& card : get(ann.clients.timeline->feedSuggestions()))
    if (card.explanation != popular) get(ann.clients.timeline->dismissFeedSuggestion(card.id));
  EXPECT_EQ(suggested(ann), Words{popular});

  get(advice.undoNotInterested(work("A Study in Scarlet")));
  EXPECT_FALSE(get(advice.setPersonalizedRecommendations(false)).personalized);
  EXPECT_FALSE(get(advice.recommendationSettings()).personalized);
  reasons = recommended(ann);
  EXPECT_TRUE(reasons.contains("A Study in Scarlet"));
  // Without personal reasons, popularity is the only one that may be given.
  for (const auto& [title, reason] : reasons) EXPECT_EQ(reason, popular) << title;
  // Ann's switch also takes her ratings out of what others are recommended. Once it is on again,
  // the book returns for Bob.
  EXPECT_FALSE(recommended(bob).contains("The Warden"));  // which Mira and Ann have rated
  get(advice.setPersonalizedRecommendations(true));
  EXPECT_TRUE(recommended(bob).contains("The Warden"));
}

TEST_F(Timeline, ANewReaderIsShownBooksReadersAndListsToStartWith) {
  // Bob's public list with one book is there to give the lists section something to show.
  const std::string list = *send(bob, "POST", "/lists", R"({"title":"Utopias"})").body["id"].text();
  send(bob, "PUT", "/lists/" + list + "/items/" + work("Erewhon").text(), "{}");
  const auto sections = [&] {
    Words ids;
    // Leaves out the clubs section, so the expected order does not depend on it.
    for (const auto& section : get(ann.clients.timeline->discover()).sections)
      if (!std::holds_alternative<model::ClubsSection>(section)) ids.emplace_back(model::section_id(section));
    return core::joined(ids);
  };
  EXPECT_EQ(sections(), "for_you, readers, popular_this_week, lists");
  get(ann->rate(work("The Warden"), 9, {}));
  // One well-rated first volume is enough to bring in the section for continuing a series.
  EXPECT_EQ(sections(), "for_you, continue_series, readers, popular_this_week, lists");
  get(ann.clients.recommendations->setPersonalizedRecommendations(false));
  // Switching personal recommendations off removes the series and the lists, while the other three
  // sections stay in order.
  EXPECT_EQ(sections(), "for_you, readers, popular_this_week");
}

}  // namespace
