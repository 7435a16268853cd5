/*
 * Checks how covers are fetched, kept and asked for again. A fetch first asks the service for a
 * download ticket and then follows the ticket's link to the picture, so the tests script these two
 * answers separately. They count requests by path to see whether an answer came from the cache,
 * from a shared download or from the service. A failed fetch is remembered, and the tests move the
 * clock and call note_change to find when it is tried again. The last test calls the prefetch
 * directly, with a context of its own.
 */
#include "core/features/library/covers.h"

#include <latch>

#include "core/base/files.h"
#include "core/formats/cover.h"
#include "core/formats/thumbnail.h"
#include "core/interface/library.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/image_maker.h"
#include "tests/support/scripted_server.h"

using core::ErrorCategory;
using core::Id;
using interface::CoverReady;
using interface::CoverSize;
using model::ArtefactStatus;
using Path = interface::CoverClient::Path;

namespace {

struct Covers : testing::Test, support::Desk {
  interface::CoverClient& covers = *clients.covers;
  // Always hands out the same token, so the prefetch can run without the client around it.
  const features::Context context{core, [](const auto&, const auto&) { return api_client::Bearer{"token"}; }};
  const std::string picture = plain_png(2, 3, 0, "\x80");
  int books = 0;

  // The running number gives each book its own hash and its own title. Titles rise in the order of
  // creation, on which the prefetch test relies.
  Id book(json::Value::Object more = {}) {
    more.insert({"blake3", core::hex(core::blake3(std::to_string(++books)))});
    more.insert({"title", "Book " + std::to_string(books)});
    return add_book(std::move(more));
  }
  std::string download(const Id& book) { return "/v1/books/" + book.text() + "/download"; }

  // What the service says next.
  void reply(const std::string& path, int status, const std::string& body, const net::Headers& headers = {}) {
    service.answer_next("GET", path, [=](support::Visit& visit) { visit.answer(status, body, headers); });
  }
  model::DownloadTicket ticket() {
    // The media type has capitals and a parameter on purpose: fetches with this ticket succeed, so
    // neither may matter.
    return {"get", service.url() + "storage/cover", {{"X-Ticket", "1"}}, "", picture.size(), "Image/PNG; a=b", ""};
  }
  // Good for one fetch, since each of the two answers is used up by the request it serves.
  void give(const Id& book, const std::string& bytes) {
    reply(download(book), 200, json::encode(ticket()));
    reply("/storage/cover", 200, bytes);
  }
  std::size_t requests(const std::string& path) {
    return std::ranges::count(service.requests(), path, &local::LocalService::Request::path);
  }
};

}  // namespace

TEST_F(Covers, ThumbnailsComeWithASyncAndCoversWhenTheyAreWanted) {
  std::vector<CoverReady> ready;
  const auto listening = covers.onCoverReady([&](CoverReady cover) { ready.push_back(cover); });
  const std::string item = "<item id='c' href='c.png' media-type='image/png' properties='cover-image'/>";
  core::write_file(folder / "book.epub", small_epub({"<html/>"}, {{"c.png", plain_png(1000, 1500, 0, "\x80")}}, item));
  const Id id = get(clients.core->importFile(folder / "book.epub", [](model::Progress) {})).book_id;
  get(clients.core->sync([](model::Progress) {}));
  loop.until([&] { return !ready.empty(); });
  // The sync brings only the thumbnail; the full cover stays away until it is fetched below.
  EXPECT_EQ(ready, (std::vector{CoverReady{id, CoverSize::thumbnail}}));
  const auto width = [](const Path& file) {
    return formats::thumbnail::dimensions(core::read_file(file.value(), 1 << 20))->width;
  };
  EXPECT_EQ(width(covers.coverPath(id, CoverSize::thumbnail)), 314u);

  EXPECT_EQ(covers.coverPath(id, CoverSize::cover), std::nullopt);
  const Path cover = get(covers.fetchCover(id, CoverSize::cover));
  EXPECT_EQ(width(cover), 1000u);
  EXPECT_EQ(covers.coverPath(id, CoverSize::cover), cover);
  EXPECT_EQ(get(covers.fetchCover(id, CoverSize::cover)), cover);
  get(clients.core->signOut());
  EXPECT_EQ(get(covers.fetchCover(id, CoverSize::cover)), std::nullopt);
  // One for the thumbnail during the sync and one for the first fetch of the cover. The second
  // fetch was answered from the cache, and the one after signing out asked nothing.
  EXPECT_EQ(requests(download(id)), 2u);
}

TEST_F(Covers, ABookWithoutAFileHasNone) {
  const auto before = service.requests().size();
  // It has a hash for its cover but none for its file. The pending book and the unknown id are the
  // two other cases, and none of them may cost a request.
  const Id without_file = add_book({{"title", "A"}, {"cover", json::Value::Object{{"blake3", "c"}}}});
  for (const Id& id : {without_file, book({{"status", "pending"}}), Id::random()}) {
    EXPECT_EQ(covers.coverPath(id, CoverSize::cover), std::nullopt);
    EXPECT_EQ(get(covers.fetchCover(id, CoverSize::cover)), std::nullopt);
  }
  EXPECT_EQ(service.requests().size(), before);
}

TEST_F(Covers, TwoWhoWantOneShareItsDownloadAndMayLeaveIt) {
  const Id id = book();
  // The first latch tells that the request has reached the service, the second holds back its
  // answer. Between them the download is surely under way.
  std::latch arrived(1), may_go_on(1);
  service.answer_next("GET", download(id), [&](support::Visit& visit) {
    arrived.count_down();
    may_go_on.wait();
    visit.answer(200, json::encode(ticket()));
  });
  reply("/storage/cover", 200, picture);
  std::vector<core::Result<Path>> answers;
  const auto start = [&] {
    auto caller = std::make_shared<core::Caller>(loop);
    covers.fetchCover(id, CoverSize::cover).start(caller, [&](core::Result<Path> path) { answers.push_back(path); });
    return caller;
  };
  const auto leaves = start();
  arrived.wait();
  leaves->stop.request_stop();
  loop.until([&] { return answers.size() == 1; });
  // The only one waiting has left and is told so at once, while the download itself goes on.
  EXPECT_TRUE(answers[0].error().is_cancelled());
  start(), start();
  // Only after both have joined. If the answer came earlier, they could find the cover in the
  // cache and would share no download.
  may_go_on.count_down();
  loop.until([&] { return answers.size() == 3; });
  EXPECT_EQ(core::read_file(get(answers[1]).value(), 1 << 20), picture);
  EXPECT_EQ(answers[1], answers[2]);
  EXPECT_EQ(requests(download(id)), 1u);
}

TEST_F(Covers, AMissingOneIsAskedForOnceAndTriedAgainAfterASync) {
  using std::chrono::seconds;
  // The wait before the third try depends on what the service said of the thumbnail: a minute
  // where it is ready, an hour where it is unavailable.
  const std::pair<ArtefactStatus, seconds> cases[] = {{ArtefactStatus::ready, seconds(60)},
                                                      {ArtefactStatus::unavailable, seconds(3'600)}};
  for (const auto& [status, second_wait] : cases) {
    const Id id = book();
    const std::string artefacts = "/v1/books/" + id.text() + "/artefacts";
    service.answer_next("POST", artefacts, [status = status](support::Visit& visit) {
      visit.answer(200, json::encode(model::Artefact{model::ArtefactKind::thumbnail, status}));
    });
    reply(download(id), 500, "");
    EXPECT_NE(failure(covers.fetchCover(id, CoverSize::thumbnail)), "");
    const auto tries = [&] {  // from now on the service does not know the book
      EXPECT_EQ(get(covers.fetchCover(id, CoverSize::thumbnail)), std::nullopt);
      return requests(download(id));
    };
    // Longer than either wait, so time alone doesn't bring a second try; it takes the note of a
    // change as well.
    clock.advance(seconds(4'000));
    EXPECT_EQ(tries(), 1u);
    core.accounts.note_change();
    EXPECT_EQ(tries(), 2u);
    core.accounts.note_change();
    // One second short of the wait. The change is noted, yet there is no third request until the
    // next second has passed.
    clock.advance(second_wait - seconds(1));
    EXPECT_EQ(tries(), 2u);
    clock.advance(seconds(1));
    EXPECT_EQ(tries(), 3u);
    // Asked for once in spite of three tries at the download.
    EXPECT_EQ(requests(artefacts), 1u);

    // Another cover is another matter.
    const json::Value::Object cover{{"blake3", "another"}};
    // Arrives as a change from the service would, with an id and a time. The new hash makes it a
    // different cover, so the fetch below goes out at once and owes nothing to the earlier
    // failures.
    model::SyncOp change = core::sync::set_field("book", id.text(), "cover", cover);
    change.op_id = Id::random();
    change.hlc = model::Hlc{clock.unix_ms(), 0, "service"}.text();
    cache().apply_remote({&change, 1}, "");
    give(id, picture);
    EXPECT_NE(get(covers.fetchCover(id, CoverSize::thumbnail)), std::nullopt);
  }
}

TEST_F(Covers, WhatIsNoPictureToShowIsNotStored) {
  const struct {
    std::function<void(model::DownloadTicket&)> change;
    std::string message;
  } tickets[] = {
      {[](auto& ticket) { ticket.media_type = "image/gif"; }, "the server's cover is image/gif, not an image we show"},
      {[](auto& ticket) { ticket.size = (2 << 20) + 1; }, "the server's cover is too large (2097153 bytes)"},
      {[](auto& ticket) { ticket.url = "cover.png"; }, "the server's cover link isn't a URL"},
      {[](auto& ticket) { ticket.url = "ftp://example.org/"; }, "the server's cover link isn't one we fetch"},
      {[](auto& ticket) { ticket.method = "POST"; }, "the server's cover link isn't one we fetch"},
  };
  for (const auto& [change, message] : tickets) {
    const Id id = book();
    model::DownloadTicket changed = ticket();
    change(changed);
    reply(download(id), 200, json::encode(changed));
    EXPECT_EQ(failure(covers.fetchCover(id, CoverSize::thumbnail)), message);
  }
  // A bad ticket is turned down before its link is followed.
  EXPECT_EQ(requests("/storage/cover"), 0u);

  // Exactly 2 MiB. This passes the size check and fails only for not being a picture, while one
  // byte more is too large.
  const std::string large(2 << 20, 'x');
  const struct {
    int status;
    std::string body, type, message;
  } answers[] = {
      {403, "", "", "cover download refused (403 Forbidden)"},
      {200, picture, "text/html", "the cover arrived as text/html, not an image we show"},
      {200, large + "x", "image/png", "the cover is too large"},
      {200, large, "image/png", "the cover isn't a JPEG, PNG or WebP image"},
      {200, small_gif, "image/png", "the cover isn't a JPEG, PNG or WebP image"},
      {200, picture.substr(0, 20), "image/png", "the cover's size can't be read"},
      {200, png(16'384, 2'442, 0, ""), "image/png", "the cover is 16384×2442 pixels, too large to show"},
      {200, png(16'385, 1, 0, ""), "image/png", "the cover is 16385×1 pixels, too large to show"},
      {200, png(16'384, 2'441, 0, ""), "image/png", ""},
  };
  for (const auto& [status, body, type, message] : answers) {
    // Nothing may be stored by the cases before, so the one that succeeds has to be the last.
    EXPECT_EQ(cache().blob_usage().count, 0u);
    const Id id = book();
    reply(download(id), 200, json::encode(ticket()));
    reply("/storage/cover", status, body, {{"Content-Type", type}});
    EXPECT_EQ(failure(covers.fetchCover(id, CoverSize::thumbnail)), message);
    const auto before = service.requests().size();
    get(covers.fetchCover(id, CoverSize::thumbnail));
    // The second fetch asks nothing, either because the failure is remembered or because the
    // picture is stored.
    EXPECT_EQ(service.requests().size(), before);
  }
}

TEST_F(Covers, AreNotStoredForAnotherAccount) {
  const Id id = book();
  // Holds on to the first account, whose cache is examined after cache() has come to mean the
  // other one.
  const auto mine = core.accounts.current();
  reply(download(id), 200, json::encode(ticket()));
  service.answer_next("GET", "/storage/cover", [&](support::Visit& visit) {
    // The account changes when the ticket has been used and the picture is on its way, the last
    // moment before it would be stored.
    core.accounts.open(folder / "another", Id::random());
    visit.answer(200, picture);
  });
  EXPECT_NE(failure(covers.fetchCover(id, CoverSize::cover)), "");
  EXPECT_EQ(cache().blob_usage().count + mine->cache->blob_usage().count, 0u);
}

TEST_F(Covers, APrefetchTakesTheFirstByTitleAndUsesNoneThatIsHere) {
  // Titled Book 1 to Book 5 in this order, which is the order in which the prefetch goes through
  // them.
  const Id here = book(), failed = book(), pending = book({{"status", "pending"}}), next = book(), last = book();
  give(here, picture);
  get(covers.fetchCover(here, CoverSize::thumbnail));
  const auto last_use = [&] { return cache().book_blobs(here).at(0).last_access; };
  const auto before = last_use();
  // An hour later, so that a use by the prefetch would show in last_access.
  clock.advance(std::chrono::hours(1));

  reply(download(failed), 500, "");
  features::prefetch_thumbnails(context, 1, {});
  give(next, plain_png(1, 1, 0, "x"));
  // With a limit of one, this passes over Book 1, which is here, Book 2, which has just failed,
  // and Book 3, which is pending, and takes Book 4. Book 5 is beyond the limit.
  features::prefetch_thumbnails(context, 1, {});
  EXPECT_NE(covers.coverPath(next, CoverSize::thumbnail), std::nullopt);
  EXPECT_EQ(requests(download(failed)), 1u);
  EXPECT_EQ(requests(download(pending)) + requests(download(last)), 0u);
  EXPECT_EQ(last_use(), before);
}
