/*
 * Checks that a reader is shown only as much of a story as they have read. The fixture publishes a
 * series of two books whose texts each have a place, then moves the reader along by hand, by
 * progress or by a synced shelf. Answers are read through the client, and also raw, because a text
 * that was merely hidden on the page would still have left the service. The position a test sets
 * stays with the service and decides what later calls show, so the order of the steps in a test
 * matters.
 */
#include "local/lore.h"

#include "core/base/words.h"
#include "core/interface/library.h"
#include "core/interface/lore.h"
#include "core/interface/reading.h"
#include "local/sync_log.h"
#include "tests/local/community.h"

namespace {

using core::Id;
using enum local::lore::Sort;
using enum model::LorePositionSource;

// Every text that lies ahead of the first book's second chapter has "LATER" in it.
struct Lore : support::Readers {
  Lore() {
    const auto person = model::EntityKind::character;
    // A place is a book and a chapter, and a text opens once the reader has reached it: at chapter
    // 2 of the first book "Pell" is open and the text of chapter 3 is not. The brother is placed
    // in chapter 1 but points to Rook, who first appears in chapter 6, so he stays closed until
    // then.
    service.publish_lore({{model::ScopeKind::series, saga.id, "Saga"},
                          {{one, "Glass", 10}, {two, "Iron", 10}},
                          {{wren,
                            person,
                            "Wren",
                            {one, 0},
                            {},
                            {{summary, {one, 5}, "LATER a spy"},
                             {summary, {one, 0}, "A courier"},
                             {alias, {one, 2}, "Pell", "nickname"},
                             {alias, {one, 5}, "LATER Magpie", "nickname"},
                             {fact, {one, 3}, "LATER fact", "secret"},
                             {trait, {one, 3}, "LATER trait"},
                             {info, {one, 4}, "LATER queen", "role"},
                             {passage, {two, 0}, "LATER fire", "history"},
                             {status, {two, 1}, "LATER falls", "dead"},
                             {relationship, {one, 1}, "LATER brother", "family", rook}}},
                           {rook, person, "LATER Rook", {one, 6}}},
                          {{story, {one, 1}, "She comes."},
                           {standing, {one, 1}, "She waits."},
                           {story, {one, 7}, "LATER she runs."},
                           {standing, {one, 7}, "LATER she is held."},
                           {story, {two, 1}, "LATER sequel."}}});
  }

  model::LorePageView page() { return get(lore.lore(saga, {})); }
  std::string position() {
    const auto at = page().position.value();
    return at.label + ": " + at.source_note;
  }
  // The names of the entries found, or an empty text when there are none. That lets a test add two
  // searches together and compare them at once.
  std::string found(const char* query) {
    std::vector<std::string> names;
    for (const auto& entry : get(lore.loreSearch(saga, query, {})).entries) names.push_back(entry.name);
    return core::joined(names);
  }
  // The copy is linked to the work through its catalog link, and that link is what lets its
  // progress count for the lore.
  Id add_copy(const Id& work) {
    return add_book({{"title", "Copy"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  }
  // Writes the book into the reader's sync log at the service and then syncs, so both sides know
  // the same copy. Progress on it can therefore reach the service as a shelf.
  Id add_synced_copy(const Id& work) {
    const Id book = Id::random();
    {
      // The connection lives only inside these braces and is closed before the sync begins.
      core::Database database(folder / "service");
      local::SyncLog(database, get(clients.core->me()).id)
          .say(book, model::OpKind::create, {},
               json::Value::Object{{"title", "Copy"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}},
               clock.unix_ms());
    }
    get(clients.core->sync([](auto) {}));
    return book;
  }
  // The answer as it was sent, before any client has left something out.
  std::string raw(const std::string& path) {
    return http.send({"GET", service.url() + "v1/lore" + path, {{"Authorization", "Bearer token"}}}, {}).all({});
  }

  // These come after the constructor in the text, but members are initialised before its body
  // runs, so the ids are ready when the lore is published.
  const Id one = Id::random(), two = Id::random(), wren = Id::random(), rook = Id::random();
  const model::LoreScopeRef saga{true, Id::random(), "Saga"};
  interface::LoreClient& lore = *clients.lore;
};

TEST_F(Lore, NothingThatLiesAheadLeavesTheService) {
  get(lore.setLorePosition(one, 2));
  for (const std::string& path : {"/series/" + saga.id.text(), "/works/" + two.text(), "/works/" + one.text() + "?q=e",
                                  "/entities/" + wren.text(), "/works/" + one.text() + "/overview"}) {
    const std::string answer = raw(path);
    // Without this check an empty answer or an error would pass as one that gives nothing away.
    EXPECT_TRUE(answer.contains("Wren")) << answer;
    for (const std::string& secret : {std::string("LATER"), std::string(R"("dead")"), rook.text()})
      EXPECT_FALSE(answer.contains(secret)) << answer;
  }
  // Someone not met yet must be answered exactly like an id that does not exist, or the difference
  // itself would tell. Asking for a reveal up to the end of the second book does not change that.
  EXPECT_EQ(raw("/entities/" + rook.text()), raw("/entities/" + Id::random().text()));
  EXPECT_EQ(loop.result(lore.loreEntity(rook, {}, {{}, two, 10})).error().category, core::ErrorCategory::not_found);
  // An alias finds its bearer whatever the case of its letters, but only once the alias itself is
  // open. At chapter 6 both searches succeed.
  EXPECT_EQ(found("PELL"), "Wren");
  EXPECT_EQ(found("magpie") + found("rook"), "");

  get(lore.setLorePosition(one, 6));
  EXPECT_EQ(found("magpie") + found("rook"), "WrenLATER Rook");
  EXPECT_EQ(page().sections.at(0).entries.at(0).summary, "LATER a spy");
}

TEST_F(Lore, ARevealOpensWhatItNamesAndIsNotRemembered) {
  const auto hidden = [&](interface::LoreReveal reveal) {
    return get(lore.loreEntity(wren, model::LorePositionView{one, "", 2}, reveal)).hidden_ids;
  };
  const std::vector<Id> all = hidden({});  // role, history, alias, brother, death
  ASSERT_EQ(all.size(), 5u);
  EXPECT_EQ(hidden({{all[1]}}), (std::vector{all[0], all[2], all[3], all[4]}));
  // Chapter 5 opens the role and the alias, and the death is named directly. The history belongs
  // to the second book and the brother waits for chapter 6, so these two remain.
  EXPECT_EQ(hidden({{all[4]}, one, 5}), (std::vector{all[1], all[3]}));
  EXPECT_EQ(hidden({all}), std::vector<Id>());
  EXPECT_EQ(hidden({}), all);
}

TEST_F(Lore, ThePositionIsSetByHandOrElseTheFurthestThatIsKnown) {
  EXPECT_EQ(position(), "The start of Glass: Not set yet");
  const Id first = add_copy(one), second = add_copy(one);
  get(clients.reading_year->setManualProgress(first, 45));
  get(clients.reading_year->setManualProgress(second, 20));
  // Of two copies the further one counts: 45 % of ten chapters makes four whole ones, and the 20 %
  // of the other copy are ignored.
  EXPECT_EQ(position(), "Glass, chapter 4: From your reading progress");
  get(clients.reading->markAsRead(second));
  EXPECT_EQ(position(), "Finished Glass: From your reading progress");
  const Id next = add_copy(two);
  get(clients.reading_year->setManualProgress(next, 9));
  // 9 % of ten chapters is not yet one whole chapter, while the 30 % below make three.
  EXPECT_EQ(position(), "Finished Glass: From your reading progress") << "the next one was only looked into";
  get(clients.reading_year->setManualProgress(next, 30));
  EXPECT_EQ(position(), "Iron, chapter 3: From your reading progress");

  get(lore.setLorePosition(two, 8));
  get(lore.setLorePosition(one, 1));
  // The position set last holds, even though it lies behind the one set just before and behind the
  // progress. Another reader of the same series is not touched by it.
  EXPECT_EQ(position(), "Glass, chapter 1: You set this");
  EXPECT_EQ(get(ann.clients.lore->lore(saga, {})).position->source, default_);
  get(lore.clearLorePosition(one));
  // Clearing returns to the progress and does not bring back the earlier position in the second
  // book.
  EXPECT_EQ(position(), "Iron, chapter 3: From your reading progress");
}

TEST_F(Lore, APositionSetByHandGivesWayToWhoReadsBeyondItButNotToWhoWasThereBefore) {
  const Id book = add_synced_copy(one);
  // Syncs after each change, since the service judges the position by the shelf it knows.
  const auto read = [&](int percent) {
    get(clients.reading_year->setManualProgress(book, percent));
    get(clients.core->sync([](auto) {}));
  };
  read(20);
  get(lore.setLorePosition(one, 4));  // on paper
  read(30);
  // 30 % is chapter 3 and still behind the 4 set by hand. At 60 % the shelf overtakes it.
  EXPECT_EQ(position(), "Glass, chapter 4: You set this");
  read(60);
  EXPECT_EQ(position(), "Glass, chapter 6: From your shelf");

  get(lore.setLorePosition(one, 4));
  read(80);
  // This time the shelf was already at chapter 6 when 4 was set, so going back was meant, and
  // reading on does not undo it.
  EXPECT_EQ(position(), "Glass, chapter 4: You set this");

  get(lore.setLorePosition(one, 9));  // ahead of the 80 %; then an older program sets it back
  // Writes over the stored row with chapter 2 and tells the service nothing else. The position has
  // to hold as set by hand, although the shelf stands at 80 %.
  core::Database(folder / "service")
      .run("REPLACE INTO lore_positions SELECT reader, scope, work, 2 FROM lore_positions");
  EXPECT_EQ(position(), "Glass, chapter 2: You set this");
}

TEST_F(Lore, TheSampleBookFollowsTheSyncedShelf) {
  const Id work = local::sample::id_of("work", "The Sign of the Four");
  EXPECT_EQ(get(lore.bookOverview(work)), std::nullopt);
  EXPECT_FALSE(get(lore.loreDirectory()).at(1).yours);
  EXPECT_FALSE(raw("/works/" + work.text()).contains("Morstan"));  // the description does not name her
  const Id book = add_synced_copy(work);
  get(clients.reading_year->setManualProgress(book, 33));  // where its chapter 5 begins
  get(clients.core->sync([](auto) {}));
  EXPECT_TRUE(get(lore.loreDirectory()).at(1).yours);
  EXPECT_EQ(get(lore.lore({false, work}, {})).position->source, shelf);
  EXPECT_EQ(get(lore.bookOverview(work)).value().caption, "Up to chapter 4 of 12, as far as you've read");

  get(clients.reading->markAsRead(book));
  get(clients.core->sync([](auto) {}));
  // With the book finished there must be nothing left to reveal for anyone in it.
  for (const local::lore::Entity& entity : local::lore::sample_story().entities)
    EXPECT_EQ(get(lore.loreEntity(entity.id, {}, {})).reveal_all_label, std::nullopt) << entity.name;
  EXPECT_EQ(get(lore.lore({false, local::sample::id_of("work", "Emma")}, {})).empty_title, "No lore yet");
}

TEST_F(Lore, AlwaysShowingSpoilersOpensTheWholeOverviewOfThatBookOnly) {
  get(lore.setLorePosition(one, 2));
  EXPECT_TRUE(get(lore.bookOverview(one)).value().later_note);
  EXPECT_EQ(get(lore.bookOverview(two)), std::nullopt);
  get(clients.settings->setSettingBool("lore_always_show_spoilers", true));
  const model::BookOverview whole = get(lore.bookOverview(one)).value();
  // The story gathers all its parts, while the standing gives only the latest one. The sequel's
  // text belongs to the second book and stays out.
  EXPECT_EQ(core::joined(whole.story, " "), "She comes. LATER she runs.");
  EXPECT_EQ(core::joined(whole.standing), "LATER she is held.");
  // Rook has no summary and comes without an id here, unlike Wren.
  EXPECT_EQ(whole.characters, (std::vector<model::BookOverviewItem>{{"Wren", "LATER a spy", wren}, {"LATER Rook"}}));
  EXPECT_EQ(whole.caption, "The whole book");
  EXPECT_FALSE(whole.later_note);
}

}  // namespace
