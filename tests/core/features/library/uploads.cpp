// Book files on their way up and down, with the local service at the other end.
#include "core/service/uploads.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <memory>

#include "core/api_client/books.h"
#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/features/sync/sync.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

using model::Progress;

// A part has 8'388'608 bytes, so a file of 17 megabytes goes up in three: 8, 8 and 1.
constexpr std::uint64_t megabyte = 1 << 20, part = 8 * megabyte;

// Runs real uploads against a local service, all on one clock that the tests move by hand. Members
// are destroyed in reverse order, so uploads goes before the api it refers to, and clock and
// accounts outlast both; keep the declarations in this order.
struct Uploads : testing::Test {
  const support::Folder folder;
  support::ManualClock clock;
  net::Network network{clock};
  service::Accounts accounts{clock};
  core::Workers edits{core::Workers::Order::as_asked};
  std::unique_ptr<local::LocalService> server;
  std::unique_ptr<api_client::ApiClient> api;
  std::unique_ptr<service::Uploads> uploads;
  std::vector<Progress> progress;
  // Called after each step has been noted. Tests replace it to stop, break or change something at
  // an exact point in the middle of an upload.
  std::function<void(Progress)> on_progress = [](Progress) {};
  int tokens = 0;

  Uploads() {
    accounts.open(folder / "library", core::Id::random());
    start("service");
  }

  // Restarts the service on the folder of the given name: the same name goes on with what it knew,
  // a new name begins with nothing. The accounts are untouched, so what the client remembers of an
  // unfinished upload survives. The client is built anew because it takes its address from the new
  // service.
  void start(const std::string& state) {
    // The old service must be gone before the new one opens the same folder; the assignment alone
    // would construct the new one first.
    server.reset();
    server = std::make_unique<local::LocalService>(folder / state, clock);
    api = std::make_unique<api_client::ApiClient>(net::Client(network), clock, *net::Url::parse(server->url()));
    uploads = std::make_unique<service::Uploads>(*api, clock, accounts, [this](auto& account, auto&) {
      accounts.check(account);
      return fresh();
    });
  }

  // Every token is good for one request.
  api_client::Credential fresh() {
    const std::string token = "token-" + std::to_string(++tokens);
    // A test may have taken the service down in the middle of an upload, and a token can still be
    // asked for then.
    if (server) {
      server->expire_tokens();
      server->accept_token(token);
    }
    return api_client::Bearer{token};
  }

  std::filesystem::path book(std::uint64_t size) {
    std::string bytes(size, '\0');
    // Marks one byte in each 1024 with a count that runs from 0 to 250. Since 251 does not divide
    // the 8192 such blocks of a part, the parts begin differently, with 0, 160 and 69, so parts
    // that were swapped or repeated would show in the download.
    for (std::uint64_t at = 0; at < size; at += 1024) bytes[at] = static_cast<char>(at / 1024 % 251);
    core::write_file(folder / "Dune.epub", bytes);
    return folder / "Dune.epub";
  }

  // Announces the file as it is now. The overload below takes the announcement from the caller, so
  // a test can announce something that is not true, and it does not clear the noted progress.
  service::UploadOutcome upload(const std::filesystem::path& path, const core::Stop& stop = {}) {
    progress.clear();
    const core::FileDigest file = core::hash_file(path, {});
    return upload(path, {file.hash.text(), file.size, "Dune.epub", "application/epub+zip"}, stop);
  }
  service::UploadOutcome upload(const std::filesystem::path& path, const model::CreateUpload& about,
                                const core::Stop& stop = {}) {
    // Taken once, so the upload keeps to the account it began with even if a test opens another
    // meanwhile.
    const auto account = accounts.current();
    const auto report = [this](Progress step) {
      progress.push_back(step);
      on_progress(step);
    };
    return uploads->upload_book(*account, path, about, report, stop);
  }
  // Gives the message of a core::Failure, or an empty string if the step went through. Exceptions
  // of other kinds are not caught here.
  std::string failure(const std::function<void()>& step) {
    try {
      step();
      return "";
    } catch (const core::Failure& failure) { return failure.error().message; }
  }

  std::string download(const core::Id& book) {
    const auto ticket = api->ask(api_client::download_ticket(book, {}), fresh(), {}).value;
    return api_client::fetch_file(*api, ticket, [](Progress) {}, {});
  }

  // How often a request came whose method and path begin so.
  std::ptrdiff_t count(const std::string& start) {
    // The list begins anew with each start(), so counts cover only the service that is running
    // now.
    const auto requests = server->requests();
    return std::ranges::count_if(
        requests, [&](const auto& request) { return (request.method + " " + request.path).starts_with(start); });
  }
};

TEST_F(Uploads, ComeDownAsTheyWentUp) {
  // Besides the smallest file, these are exactly two parts and one byte less than that.
  for (const std::uint64_t size : {std::uint64_t{1}, 16 * megabyte - 1, 16 * megabyte}) {
    SCOPED_TRACE(size);
    const auto path = book(size);
    const auto outcome = upload(path);
    EXPECT_FALSE(outcome.already_present);
    // Compared inside EXPECT_TRUE, since EXPECT_EQ would print megabytes of bytes on a failure.
    EXPECT_TRUE(download(outcome.completed.book_id) == core::read_file(path, size));
    EXPECT_EQ(progress.front(), (Progress{Progress::Phase::uploading, 0, size}));
    EXPECT_EQ(progress.back(), (Progress{Progress::Phase::finishing, size, size}));

    const auto sent = count("PUT /storage/");
    const auto again = upload(path);
    EXPECT_TRUE(again.already_present);
    EXPECT_EQ(again.completed, outcome.completed);
    // A file that the service already has skips the sending: the only step reported is the
    // finishing one, with the full size done.
    EXPECT_EQ(progress, std::vector({Progress{Progress::Phase::finishing, size, size}}));
    EXPECT_EQ(count("PUT /storage/"), sent);
  }
  EXPECT_EQ(count("POST /v1/uploads/multipart"), 2);

  features::Sync(*api, clock, accounts, edits, [this](auto&, auto&) { return fresh(); }).pass([](Progress) {}, {});
  const auto books = accounts.current()->cache->list_books();
  EXPECT_EQ(books.size(), 3);
  for (const model::BookSummary& book : books) {
    EXPECT_EQ(book.status, "ready");
    EXPECT_EQ(book.metadata.title, "Dune");
    EXPECT_EQ(core::BlobHash(core::blake3(download(book.id))).text(), book.blake3);
  }
}

TEST_F(Uploads, GoOnWhereTheyBrokeOff) {
  // Five parts, the last one five bytes short.
  const std::uint64_t size = 40 * megabyte - 5;
  const auto path = book(size);
  std::stop_source stop;
  // The inner function outlives this call, so it has to hold its own copy of what to do then.
  const auto after_part_3 = [&](std::function<void()> then) {
    on_progress = [=](Progress step) {
      if (step.phase == Progress::Phase::uploading && step.done == 3 * part) then();
    };
  };

  after_part_3([&] { stop.request_stop(); });
  EXPECT_THROW(upload(path, stop.get_token()), core::Cancelled);
  EXPECT_EQ(count("PUT /storage/"), 3);

  start("service");
  // This upload resumes at three parts and reports that first, so the service disappears before it
  // has received anything new.
  after_part_3([&] { server.reset(); });
  EXPECT_TRUE(failure([&] { upload(path); }).starts_with("network: "));

  start("service");
  on_progress = [](Progress) {};
  const auto outcome = upload(path);
  // Only parts four and five were missing. No upload is begun anew, and the steps start at three
  // parts, not at zero.
  EXPECT_EQ(count("PUT /storage/"), 2);
  EXPECT_EQ(count("POST /v1/uploads/multipart"), 0);
  const std::vector<std::uint64_t> steps{3 * part, 4 * part, size, size};
  EXPECT_TRUE(std::ranges::equal(progress, steps, {}, &Progress::done));
  EXPECT_TRUE(download(outcome.completed.book_id) == core::read_file(path, size));
}

TEST_F(Uploads, GoOnAfterASleepInWhichTheirAddressesHaveEnded) {
  const auto path = book(17 * megabyte);
  // Eight hours pass as soon as the first of the three parts is through.
  on_progress = [&](Progress step) {
    if (step.phase == Progress::Phase::uploading && step.done == part) clock.advance(std::chrono::hours(8));
  };
  try {
    upload(path);
    ADD_FAILURE() << "the clock stood still";
  } catch (const core::Failure& failure) { EXPECT_EQ(failure.error().category, core::ErrorCategory::unavailable); }
  on_progress = [](Progress) {};
  upload(path);
  // The part sent before the sleep is not sent again.
  EXPECT_EQ(progress.front().done, part);
}

TEST_F(Uploads, StartAnewWhenTheServiceKnowsNothingOfThem) {
  const auto path = book(17 * megabyte);
  std::stop_source stop;
  // Stops at the very first report, when the upload is already remembered.
  on_progress = [&](Progress) { stop.request_stop(); };
  EXPECT_THROW(upload(path, stop.get_token()), core::Cancelled);
  start("another service");
  on_progress = [](Progress) {};
  upload(path);
  // The client asks once after the upload it remembers. As this service does not know it, all
  // three parts are sent.
  EXPECT_EQ(count("GET /v1/uploads/"), 1);
  EXPECT_EQ(count("PUT /storage/"), 3);
}

TEST_F(Uploads, OfAFileThatChangesMeanwhileFailAndLeaveNothing) {
  for (const std::uint64_t size : {megabyte, 17 * megabyte}) {
    SCOPED_TRACE(size);
    const auto path = book(size);
    const std::string changed = path.string() + " changed while it was read; try again";
    const auto change = [&] {
      // Overwrites the first seven bytes and leaves the size as it was, so the size cannot give
      // the change away. The time is moved on by a second in case the file system's own clock is
      // too coarse to show a difference.
      std::fstream file(path);
      file << "changed";
      file.close();
      std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + std::chrono::seconds(1));
    };
    on_progress = [&](Progress step) {
      if (step.done == 0) change();
    };
    EXPECT_EQ(failure([&] { upload(path); }), changed);

    on_progress = [&](Progress step) {
      // Cuts the file to nine bytes before any of it has been sent. The digest was taken before
      // that, so the announced size is no longer there to read.
      if (step.done == 0) std::filesystem::resize_file(path, 9);
    };
    EXPECT_EQ(failure([&] { upload(path); }), changed);
    on_progress = [](Progress) {};

    // Changed before the upload began: only the service can tell.
    book(size);
    // The digest is taken before the change, so the file stays the same during the whole upload
    // and yet does not fit its announcement.
    const core::FileDigest announced = core::hash_file(path, {});
    change();
    const model::CreateUpload about{announced.hash.text(), size, "Dune.epub", "application/epub+zip"};
    EXPECT_EQ(failure([&] { upload(path, about); }), "That didn't work: the file is not the one that was announced");
    book(size);
    // With the old bytes back, the same announcement goes through, so the failed attempt has left
    // nothing in the way.
    upload(path, about);
  }
}

TEST_F(Uploads, ThatTheServiceHasDoNotFail) {
  // Drops the client's table at the last step, when the bytes are with the service. Failing to
  // clean up its own notes must not turn a finished upload into a failed one.
  on_progress = [&](Progress step) {
    if (step.phase == Progress::Phase::finishing)
      core::Database(folder / "library/library.sqlite3").script("DROP TABLE meta");
  };
  EXPECT_TRUE(upload(book(17 * megabyte)).completed.book_id);
  // Shows that the table was really gone, without which the line before would prove nothing.
  EXPECT_NE(failure([&] { accounts.current()->cache->delete_meta("upload"); }), "");
}

TEST_F(Uploads, CanBeFetchedInPiecesAndWaitForTheirCopies) {
  const auto path = book(17 * megabyte);
  const core::Id id = upload(path).completed.book_id;
  const std::string bytes = core::read_file(path, 17 * megabyte);
  const auto ticket = api->ask(api_client::download_ticket(id, {}), fresh(), {}).value;
  // Both ends of a range are included, so 8388000-8389000 has 1001 bytes: 608 from the first part
  // and 393 from the second. An end beyond the file is cut to it, which leaves 17'825'792 -
  // 17'825'000 = 792 bytes. A start beyond it gives 416 and no content.
  const std::tuple<const char*, int, std::uint64_t, std::uint64_t> ranges[] = {
      {"bytes=0-0", 206, 0, 1},
      {"bytes=8388000-8389000", 206, 8'388'000, 1001},  // in two of its pieces
      {"bytes=17825000-99999999", 206, 17'825'000, 792},
      {"bytes=-3", 206, 17 * megabyte - 3, 3},
      {"bytes=99999999-", 416, 0, 0},
  };
  for (const auto& [range, status, from, size] : ranges) {
    net::Request request{.url = ticket.url, .headers = {{"Range", range}}};
    for (const auto& [name, value] : ticket.headers) request.headers.push_back({name, value});
    net::Response response = api->http().send(std::move(request), {});
    EXPECT_EQ(response.status, status) << range;
    EXPECT_TRUE(response.all({}) == bytes.substr(from, size)) << range;
  }

  const auto copy = api->ask(api_client::request_artefact(id, model::ArtefactKind::cover), fresh(), {}).value;
  EXPECT_EQ(copy.status, model::ArtefactStatus::unavailable);
  const api_client::Request list{.address = "/v1/books/" + id.text() + "/artefacts"};
  EXPECT_EQ(api->ask<model::ArtefactList>(list, fresh(), {}).value.artefacts, std::vector{copy});
  EXPECT_THROW(api->ask(api_client::download_ticket(id, model::ArtefactKind::cover), fresh(), {}),
               api_client::ApiError);
}

// Nobody can tell whether the service has heard the last word, so it hears it again.
TEST_F(Uploads, AreThereOnceThoughTheLastAnswerIsLost) {
  for (const bool is_taken_once : {false, true}) {
    for (const std::uint64_t size : {megabyte, 17 * megabyte}) {
      SCOPED_TRACE(size);
      // Each round has a service folder of its own; otherwise a file from an earlier round would
      // already be there and nothing would be sent.
      start((is_taken_once ? "strict " : "patient ") + std::to_string(size));
      std::vector<std::string> heard;
      server->door = [&](local::Visit& visit, const std::function<void()>& serve) {
        if (!visit.path.ends_with("/complete")) return serve();
        // Has to be asked before the path is added below, or the first request would already count
        // as a repeated one.
        const bool is_again = std::ranges::count(heard, visit.path) > 0;
        // Only the first completion of a round loses its answer, though the service has carried it
        // out.
        visit.loses_answers = heard.empty();
        heard.push_back(visit.path);
        // The strict service refuses to complete the same upload twice, and the upload must still
        // come out as done.
        is_again&& is_taken_once ? visit.answer(409) : serve();
      };
      const auto path = book(size);
      const auto outcome = upload(path);
      EXPECT_TRUE(download(outcome.completed.book_id) == core::read_file(path, size));
      EXPECT_EQ(heard.size(), is_taken_once ? 3 : 2);
      // However often the completion is repeated, the parts are sent once.
      EXPECT_EQ(count("PUT /storage/"), size > 16 * megabyte ? 3 : 1);
    }
  }
}

TEST_F(Uploads, EndWithTheirAccount) {
  const auto path = book(17 * megabyte);
  on_progress = [&](Progress step) {
    // Another account is opened after the first of three parts. The upload must fail and send no
    // more parts, rather than go on for an account that is no longer open.
    if (step.done == part) accounts.open(folder / "other", core::Id::random());
  };
  EXPECT_NE(failure([&] { upload(path); }), "");
  EXPECT_EQ(count("PUT /storage/"), 1);
  EXPECT_EQ(count("POST /v1/uploads/"), 2);  // the upload and its addresses
}

TEST_F(Uploads, NeedRoomAndAFileThatCanBeRead) {
  const model::CreateUpload large{std::string(64, 'a'), 1, "Dune.epub", ""};
  EXPECT_EQ(failure([&] { upload(folder / "none.epub", large); }),
            "can't read " + (folder / "none.epub").string() + ": No such file or directory");
  core::write_file(folder / "large.epub", "");
  // Gives the file one byte more than the quota without writing its content.
  std::filesystem::resize_file(folder / "large.epub", local::quota + 1);
  try {
    // The digest is made up, which spares hashing so large a file. The upload is refused for its
    // size, so the digest does not come into it.
    upload(folder / "large.epub", {std::string(64, 'a'), local::quota + 1, "large.epub", ""});
    ADD_FAILURE();
  } catch (const core::Failure& failure) { EXPECT_EQ(failure.error().category, core::ErrorCategory::quota_exceeded); }
}

}  // namespace
