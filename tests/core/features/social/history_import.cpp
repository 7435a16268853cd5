/*
 * Runs the community client's import, export and account-deletion calls against scripted answers,
 * and checks the requests that reach the desk and the words a refusal turns into. A test registers
 * its answers by method and path before it makes the call, and registering the same request again
 * replaces the earlier answer. Following a running import waits on the fixture's clock, so those
 * tests need a second thread that moves it. The last test goes through the import_ratings function
 * instead of the fixture's client.
 */
#include "core/features/social/history_import.h"

#include <random>
#include <thread>

#include "core/base/files.h"
#include "core/model/live_event.h"
#include "core/model/social/import_texts.h"
#include "local/answers.h"
#include "tests/core/features/scripted_desk.h"
#include "tests/support/full_disk.h"
#include "tests/support/seed.h"

namespace {

using namespace std::chrono_literals;
using core::Id;
using model::Audience;
using model::ImportFormat;
using model::ImportState;
using model::ImportSummary;
using support::Visit;

const Id job = Id::random(), row = Id::random(), work = Id::random();
const std::string imports = "/v1/social/me/imports", one = imports + "/" + job.text();
const auto csv = std::make_shared<const std::string>("title\nEmma");

struct HistoryImport : testing::Test, support::ScriptedDesk {
  interface::CommunityClient& client = *clients.community;

  // Gives the requests made, then " => " and the failure's words if there are any. The failure has
  // to be taken first, since that is what runs the call; seen() read earlier would miss its
  // requests.
  template <class T>
  std::string sent(core::Call<T> call) {
    const std::string told = failure(std::move(call));
    return seen() + (told.empty() ? "" : " => " + told);
  }
  // Each real millisecond counts as a second on the fixture's clock, so long waits pass quickly.
  // The caller must keep the returned thread, because destroying it asks the loop to stop and
  // joins it.
  std::jthread running_clock() {
    return std::jthread([this](const core::Stop& stop) {
      while (!stop.stop_requested()) clock.advance(1s), core::SystemClock().sleep(1ms, {});
    });
  }
};

TEST_F(HistoryImport, SendsItsRequestsAndWordsTheirRefusals) {
  answer("GET " + imports, model::Page<ImportSummary>{});
  answer("GET " + one + "/rows", model::ImportedRowPage{});
  answer("PUT " + one + "/rows/" + row.text(), model::ImportedRow{row});
  answer("PATCH " + one, ImportSummary{job});
  // A bare status goes through fail() even when it means success, as 204 does here.
  fail("DELETE " + one, 204);
  fail("GET /v1/social/me/export", 200, "not even JSON");
  for (const char* method : {"POST", "DELETE"})
    answer(method + std::string(" /v1/social/me/deletion"), model::AccountDeletion{});
  // The same 409 is worded differently for a start, a retry and an undo, so the client has to
  // choose the words by the call and not by the status.
  for (const std::string& busy : {imports, one + "/retry", one + "/undo"}) fail("POST " + busy, 409);
  const std::string running = " title\nEmma => Another import is still running. Wait for it to finish.";

  // The elements of a braced list are evaluated in order, so each sent() collects the requests of
  // its own call only. Values left at their default drop out of the request: auto_ sends no format
  // and unknown sends no outcome. The goodreads case and the empty id are refused before anything
  // is sent.
  const std::pair<std::string, std::string> cases[] = {
      {sent(client.startImport(csv, ImportFormat::auto_, Audience::private_)),
       "POST " + imports + "?audience=private" + running},
      {sent(client.startImport(csv, ImportFormat::generic, Audience::public_)),
       "POST " + imports + "?format=generic&audience=public" + running},
      {sent(client.startImport(csv, ImportFormat::goodreads, Audience::public_)),
       " => file: The first line of this file doesn't name a column \"Title\"."},
      {sent(client.currentImport()), "GET " + imports + "?limit=20"},
      {sent(client.importStatus({})), " => import_id: import_id must be a UUID"},
      {sent(client.importRows(job, model::ImportOutcome::unknown, {})), "GET " + one + "/rows?limit=200"},
      {sent(client.importRows(job, model::ImportOutcome::kept_existing, "7")),
       "GET " + one + "/rows?limit=200&outcome=kept_existing&after=7"},
      {sent(client.fixImportRow(job, row, {})), "PUT " + one + "/rows/" + row.text() + R"( {"skip":true})"},
      {sent(client.fixImportRow(job, row, work)),
       "PUT " + one + "/rows/" + row.text() + R"( {"work_id":")" + work.text() + "\"}"},
      {sent(client.setImportAudience(job, Audience::followers)), "PATCH " + one + R"( {"audience":"followers"})"},
      {sent(client.retryImport(job)),
       "POST " + one + "/retry => There is nothing to retry, or an import is still running."},
      {sent(client.undoImport(job)),
       "POST " + one + "/undo => The import is still running. Undo it once it has finished."},
      {sent(client.deleteImport(job)), "DELETE " + one},
      {sent(client.accountDeletion()), "GET /v1/social/me/deletion"},
      {sent(client.setAccountDeletion(true)), "POST /v1/social/me/deletion"},
      {sent(client.setAccountDeletion(false)), "DELETE /v1/social/me/deletion"},
  };
  for (const auto& [seen, wanted] : cases) EXPECT_EQ(seen, wanted);
  // The export is handed over as the text that came, without being parsed.
  EXPECT_EQ(loop.result(client.exportSocialData()), "not even JSON");
}

TEST_F(HistoryImport, AFileIsJudgedByItsSizeBeforeItIsRead) {
  core::write_file(folder / "huge.csv", "title\n");
  // 2^36 bytes are 64 GiB, far above the limit of 25 MiB. Reading such a file first would exhaust
  // time or memory before the refusal came.
  resize_file(folder / "huge.csv", 1ull << 36);
  EXPECT_EQ(sent(client.previewImport(folder / "huge.csv", {})), " => file: The file is larger than 25 MiB.");
  // A missing file and a folder are refused with the same words.
  for (const std::string path : {folder / "none.csv", folder.path})
    EXPECT_EQ(sent(client.previewImport(path, {})), " => file: This file can't be read.");
}

TEST_F(HistoryImport, AnExportToAFullDiskLeavesTheOlderFileWhole) {
  const std::string path = folder / "export.json";
  EXPECT_EQ(failure(client.saveSocialData(path, "old")), "");
  // The disk is limited to 1 MiB only after "old" has been saved, and the next export needs 2 MiB,
  // so it must run out of space midway.
  const support::FullDisk disk(1 << 20);
  EXPECT_EQ(failure(client.saveSocialData(path, std::string(2 << 20, 'x'))),
            "There isn't enough space to save the export. Free up some space or choose another disk.");
  // Up to 10 bytes are read though "old" has 3, so that anything left behind it would show.
  EXPECT_EQ(core::read_file(path, 10), "old");
}

TEST_F(HistoryImport, EveryRowIsReportedOnceThoughStreamsAreLostAndPagesFail) {
  constexpr std::uint32_t all = 40;
  struct Service {
    std::mt19937 random;
    std::uint32_t done = 0;
    int failures = 0;  // since the last whole refresh
  };
  const auto service = std::make_shared<core::Guarded<Service>>();
  on("GET /v1/live", [=](Visit& visit, const std::string&) {
    // About half of the attempts to open the stream get a 503. The others get a single event,
    // after which the handler returns.
    if (service->lock()->random() % 2) return visit.answer(503);
    visit.write("HTTP/1.1 200 OK\r\n\r\nevent: import.updated\ndata: " + json::encode(model::ImportUpdated{job}) +
                "\n\n");
  });
  on("GET " + one, [=](Visit& visit, const std::string&) {
    auto now = service->lock();
    // Each status request moves the import on by 0 to 8 rows, capped at 40: 36 and a step of 7
    // give 40, not 43. The state turns to done exactly when all rows are.
    now->done = std::min<std::uint32_t>(now->done + now->random() % 9, all);
    visit.answer(200,
                 json::encode(ImportSummary{job, {}, {}, now->done < all ? ImportState::running : ImportState::done}));
  });
  on("GET " + one + "/rows", [=](Visit& visit, const std::string&) {
    auto now = service->lock();
    // A broken body with status 200 stands for a lost page. At most five come between two complete
    // refreshes, so the client can't fail for ever.
    if (now->failures < 5 && now->random() % 4 == 0) return ++now->failures, visit.answer(200, "{");
    std::uint32_t line = std::atoi(local::Form(visit.query)["after"].c_str());
    model::ImportedRowPage page;
    while (line < now->done && page.items.size() < 3) page.items.push_back({row, ++line});
    if (line < now->done)
      page.next_cursor = std::to_string(line);
    else
      page.resume = std::to_string(line), now->failures = 0;
    visit.answer(200, json::encode(page));
  });

  const std::jthread time = running_clock();
  // Seeding with the round makes each round take other turns, and the assignment also sets done
  // and failures back to zero.
  for (unsigned round = 1; round <= 12; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    *service->lock() = {std::mt19937(support::seed() + round)};
    std::uint32_t shown = 0, ends = 0;
    std::optional<std::string> cursor;
    // Lines must come as 1, 2, 3 and so on, so a row that is skipped, repeated or out of order
    // fails here. The cursor is kept for the next followImport, which must not report earlier rows
    // again.
    const auto take = [&](const interface::ImportProgress& progress) {
      for (const model::ImportedRow& next : progress.rows) EXPECT_EQ(next.line, ++shown);
      ends += progress.summary.state == ImportState::done;
      cursor = progress.cursor;
    };
    const auto is_over = [&] {  // on a busy machine a request is lost now and then, and with it the following
      const auto last = loop.result(client.followImport(job, cursor, take));
      return last && !model::is_running(*last);
    };
    for (int tries = 0; tries < 100 && !is_over(); ++tries) {}
    EXPECT_EQ(shown, all);
    EXPECT_EQ(ends, 1u);
  }
}

TEST_F(HistoryImport, WithoutALineItAsksLessAndLessOftenAndGivesUpOnNonsense) {
  fail("GET /v1/live", 503);
  std::atomic<int> asked = 0;
  on("GET " + one, [&](Visit& visit, const std::string&) { ++asked, visit.answer(200, "{"); });
  // Each wait is one and a half times the last, cut to whole milliseconds: 1125 gives 1687 and
  // that gives 2530. Five waits lie between six requests, which is the count expected below.
  const std::jthread time([this] {
    for (const auto wait : {500ms, 750ms, 1125ms, 1687ms, 2530ms}) clock.await_waiter(wait), clock.advance(wait);
  });
  // An answer that can't be read must not reach the progress callback, so being called at all is a
  // failure.
  EXPECT_NE(failure(client.followImport(job, {}, [](auto) { ADD_FAILURE(); })), "");
  EXPECT_EQ(asked, 6);
}

TEST_F(HistoryImport, RatingsEndWithANoteWhateverGoesWrong) {
  const features::Context context(core, [](const auto&, core::Stop) { return api_client::Bearer{"token"}; });
  // Joins the number of ratings added and the note, as in "0 Ratings weren't brought: No room.",
  // so that one comparison covers both.
  const auto imported = [&](std::size_t files = 1) {
    const auto ratings = features::import_ratings({context, features::Errors::social, {}}, std::vector(files, *csv));
    return std::to_string(ratings.added) + " " + ratings.note.value_or("");
  };
  const auto ends = [&](ImportSummary summary) { summary.id = job, answer("GET " + one, summary); };

  fail("POST " + imports, 409);
  EXPECT_EQ(imported(), "0 Another import is still running. Import again later to bring your ratings.");
  answer("POST " + imports, ImportSummary{job});
  ends({.state = ImportState::failed, .reason = "No room."});
  EXPECT_EQ(imported(), "0 Ratings weren't brought: No room.");
  // The two ratings already published aren't counted while the import is unfinished; a status that
  // can't be fetched gets the same note.
  ends({.state = ImportState::paused, .published = 2});
  EXPECT_TRUE(imported().starts_with("0 Your ratings are still being imported."));
  fail("GET " + one, 503);
  EXPECT_TRUE(imported().starts_with("0 Your ratings are still being imported."));
  // With publishing refused, only the 2 ratings published before count. Once it succeeds its 5 are
  // added, which makes 7, and the 3 unmatched ones go into the note.
  ends({.state = ImportState::done, .matched = 5, .unmatched = 3, .published = 2});
  fail("POST " + one + "/publish", 409);
  EXPECT_TRUE(imported().starts_with("2 Ratings weren't brought: "));
  answer("POST " + one + "/publish", model::PublishResult{5});
  EXPECT_TRUE(imported().starts_with("7 3 ratings need a look"));
  // Two files add 7 each, 14 together, while the note still speaks of 3.
  EXPECT_TRUE(imported(2).starts_with("14 3 ratings need a look"));
  EXPECT_TRUE(seen().contains(R"(/publish {"audience":"private"})"));
}

}  // namespace
