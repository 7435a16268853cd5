/*
 * Tests the lore client from two sides. A scripted desk shows the exact requests that calls turn
 * into, and how given answers and refusals come back. A desk with a local service then shows what
 * is told when the place in a book has changed here and the service has not heard of it.
 */
#include "core/interface/lore.h"

#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "tests/core/features/desk.h"
#include "tests/core/features/scripted_desk.h"

namespace {

using core::Id;

struct LoreRequests : testing::Test, support::ScriptedDesk {
  const Id work = Id::random(), wren = Id::random();
  // The finished place names no chapter and goes out as the largest 32-bit signed number, so that
  // no chapter lies beyond it.
  const std::string page = "/v1/lore/works/" + work.text(), entity = "/v1/lore/entities/" + wren.text(),
                    at_end = "?work_id=" + work.text() + "&chapter=2147483647";
  const model::LorePositionView finished{work};
  interface::LoreClient& lore = *clients.lore;
};

TEST_F(LoreRequests, AreWordedAsTheServiceExpects) {
  const auto sent = [&](auto call) {
    loop.result(std::move(call));
    return seen();
  };
  const std::string id = work.text();
  // A blank search sends nothing, and a long one is trimmed and cut from 150 letters to 100. Items
  // or a work to reveal turn the GET into a POST; the through_chapter of 3 alone does not, and the
  // finished place is sent unchanged.
  const std::pair<std::string, std::string> requests[] = {
      {sent(lore.lore({true, work}, model::LoreKind::concept_)), "GET /v1/lore/series/" + id + "?kind=concept"},
      {sent(lore.lore({false, work}, model::LoreKind::other)), "GET " + page},
      {sent(lore.loreSearch({false, work}, " \n", finished)), ""},
      {sent(lore.loreSearch({false, work}, " " + std::string(150, 'a'), finished)),
       "GET " + page + at_end + "&q=" + std::string(100, 'a')},
      {sent(lore.loreEntity(wren, finished, {.through_chapter = 3})), "GET " + entity + at_end},
      {sent(lore.loreEntity(wren, {}, {{work}})), "POST " + entity + R"(/reveal {"items":[")" + id + R"("]})"},
      {sent(lore.loreEntity(wren, {}, {{}, work})),
       "POST " + entity + R"(/reveal {"items":[],"through":{"work_id":")" + id + R"(","chapter":0}})"},
      {sent(lore.setLorePosition(work, 0)), R"(PUT /v1/lore/position {"work_id":")" + id + R"(","chapter":0})"},
      {sent(lore.clearLorePosition(work)), "DELETE /v1/lore/position/" + id},
      {sent(lore.bookOverview(work)), "GET " + page + "/overview"}};
  for (const auto& [made, wanted] : requests) EXPECT_EQ(made, wanted);
  EXPECT_EQ(failure(lore.lore({}, {})), "scope id is not an id");
  // One empty id among good ones is enough to refuse the call, and the check comes before anything
  // is sent.
  EXPECT_EQ(failure(lore.loreEntity(wren, {}, {{work, Id()}})), "item id is not an id");
  EXPECT_EQ(seen(), "");
}

TEST_F(LoreRequests, AnEntityArrivesWithoutItsBooksAndAMissingOverviewIsNoFailure) {
  answer("GET " + entity, model::LoreEntity{wren, {}, "Wren", {model::ScopeKind::work, work}, {work, 3}, {work, 2}});
  fail("GET " + page, 403);
  EXPECT_EQ(loop.result(lore.loreEntity(wren, {}, {})).value().first_seen, "First seen: Chapter 2");
  // Nothing is scripted for the overview yet, and that counts as having none; the 403 below is a
  // real failure.
  EXPECT_EQ(loop.result(lore.bookOverview(work)).value(), std::nullopt);
  fail("GET " + page + "/overview", 403);
  EXPECT_NE(failure(lore.bookOverview(work)), "");
}

// A window reads all anew when a book closes, a moment before the service hears of the last place.
TEST(Lore, WhoHasGoneBackIsToldNoMoreThoughTheServiceDoesNotKnowIt) {
  support::Desk desk;
  desk.service.add_sample_world();
  interface::LoreClient& lore = *desk.clients.lore;
  const Id work = local::sample::id_of("work", "The Sign of the Four");
  const auto sync = [&] { desk.get(desk.clients.core->sync([](auto) {})); };
  // This has to be the file of the work named above, since the lore is asked for by that work.
  const std::filesystem::path file = local::sample::write_books(desk.folder / "books").at(1);
  const Id book = desk.get(desk.clients.core->importFile(file, [](auto) {})).book_id;
  sync();
  const auto read_to = [&](std::uint8_t percent) {
    desk.get(desk.clients.reading_year->setManualProgress(book, percent));
  };
  const auto chapter = [&] { return desk.get(lore.lore({false, work}, {})).position->chapter; };
  read_to(90);
  sync();
  // Asserted, because the rest means something only if the service holds the place at 90 percent.
  ASSERT_TRUE(desk.get(lore.bookOverview(work)));
  ASSERT_EQ(chapter(), 10);
  // No sync follows from here on, so the service still knows chapter 10. The place here has to win
  // both ways: back to 0, and then on to 11.
  read_to(0);
  EXPECT_FALSE(desk.get(lore.bookOverview(work)));
  EXPECT_EQ(chapter(), 0);
  read_to(95);
  EXPECT_TRUE(desk.get(lore.bookOverview(work)));
  EXPECT_EQ(chapter(), 11);
}

}  // namespace
