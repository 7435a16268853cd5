// A book on its way to the service in parts, and a hundred over a slow line, beside the same bytes in bare requests.
#include "core/service/uploads.h"

#include "bench/bench.h"
#include "bench/slow_line.h"
#include "core/base/files.h"
#include "tests/support/folder.h"
#include "tests/support/scripted_server.h"

int main() {
  // Parts of 8,388,608 bytes, 25 of them: 209,715,200 bytes in all.
  constexpr std::uint64_t part = 8 << 20, parts = 25, size = parts * part;
  const std::string id = core::Id::random().text();
  // The server's handler reads this when it answers, so it can be set once the port is known, and
  // changed later to lead over the slow line.
  std::string url;
  support::ScriptedServer server([&](support::Visit& visit) {
    // Takes the body a megabyte at a time and drops it, but answers only after the last byte, so
    // an upload isn't done before everything has arrived.
    if (visit.method == "PUT") {
      while (!visit.read(1 << 20).empty()) continue;
      visit.answer(200);
    } else if (visit.path.ends_with("/part-urls")) {
      model::PartUrls answer;
      for (std::uint16_t number = 1; number <= parts; ++number) answer.parts.push_back({number, "PUT", url, {}});
      visit.answer(200, json::encode(answer));
    } else if (visit.path.ends_with("/complete")) {
      visit.answer(200, R"({"book_id":")" + id + R"(","job_id":")" + id + "\"}");
    } else if (visit.path == "/v1/uploads") {
      // One address for the whole book; the branch below offers 25 parts instead.
      visit.answer(200, json::encode(model::UploadTicket{core::Id::parse(id), false, "PUT", url, {}, ""}));
    } else {
      visit.answer(200, json::encode(model::MultipartUpload{core::Id::parse(id), false, part, parts, ""}));
    }
  });
  url = server.url("/storage");

  const core::SystemClock clock;
  net::Network network(clock);
  const net::Client client(network);
  const api_client::ApiClient api(client, clock, *net::Url::parse(server.url()));
  const support::Folder folder;
  service::Accounts accounts(clock);
  accounts.open(folder / "library", core::Id::random());
  const std::string book(size, 'b');
  core::write_file(folder / "book.epub", book);

  // The same bytes in a single request from memory, without tickets, parts or a file to read.
  const auto bare = [&] { bench::keep(client.send({.method = "PUT", .url = url, .body = book}, {})); };
  service::Uploads uploads(api, clock, accounts, [](auto&, auto&) { return api_client::Anonymous(); });
  const auto ours = [&] {
    uploads.upload_book(*accounts.current(), folder / "book.epub", {std::string(64, 'b'), size, "book.epub", ""},
                        [](model::Progress) {}, {});
  };
  bench::report("upload of 200 MB", ours, bare, 1.5);

  constexpr int count = 100;
  const std::string small(1'220'000, 'b');
  core::write_file(folder / "small.epub", small);
  // Leads to the same server, so only the way there differs from the measurement above.
  const bench::SlowLine line(*net::Url::parse(server.url())->port);
  // The handler now gives out this address, so the books themselves take the slow line, and not
  // only the requests around them. It has to come after the first measurement, which uses the
  // direct one.
  url = line.url() + "storage";
  const api_client::ApiClient far(client, clock, *net::Url::parse(line.url()));
  service::Uploads one_by_one(far, clock, accounts, [](auto&, auto&) { return api_client::Anonymous(); });
  const auto time = [](const auto& upload) {
    const auto all = [&] {
      for (int i = 0; i < count; ++i) upload();
    };
    return bench::best(all, 1, bench::passed);
  };
  const double books = time([&] {
    one_by_one.upload_book(*accounts.current(), folder / "small.epub",
                           {std::string(64, 'b'), small.size(), "small.epub", ""}, [](model::Progress) {}, {});
  });
  // On the line each book's 1,220,000 bytes take about 98 ms, and each further request that waits
  // for its answer adds at least 40 ms. That is what the comparison shows.
  const double bytes = time([&] { bench::keep(client.send({.method = "PUT", .url = url, .body = small}, {})); });
  bench::report("100 books over a slow line", books, bytes, 2);
}
