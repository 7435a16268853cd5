/*
 * Answers HTTP requests with JSON from one SQLite database. The constructor makes the accounts
 * table and puts a sample account into an empty one; from then on each request goes through
 * answer, which serves GET /v1/me and gives a 404 problem for the rest. The handler uses state_,
 * so that member has to stay declared before server_.
 */
#include "tests/service/local_service.h"

#include "core/model/account.h"
#include "core/model/problem.h"

namespace local {

LocalService::LocalService(const std::filesystem::path& state, int port)
    : state_(state), server_([this](support::Visit& visit) { answer(visit); }, nullptr, port) {
  auto database = state_.lock();
  database->script("CREATE TABLE IF NOT EXISTS accounts (id TEXT PRIMARY KEY, subject TEXT, email TEXT, name TEXT)");
  // A state file from an earlier run keeps its account, and with it the id that clients saw
  // before.
  if (!database->query("SELECT 1 FROM accounts").next())
    database->run("INSERT INTO accounts VALUES (?, ?, ?, ?)", core::Id::random().text(), "sample-reader",
                  "reader@example.org", "Sample Reader");
}

void LocalService::answer(support::Visit& visit) {
  const net::Headers json{{"Content-Type", "application/json"}};
  if (visit.method == "GET" && visit.path == "/v1/me") return visit.answer(200, me(), json);
  const model::Problem problem{.type = "/problems/not-found",
                               .title = "Not found",
                               .status = 404,
                               .detail = visit.path + " is not here",
                               .category = core::ErrorCategory::not_found};
  visit.answer(404, json::encode(problem), json);
}

std::string LocalService::me() {
  auto database = state_.lock();
  auto row = database->query("SELECT id, subject, email, name FROM accounts");
  // Moves to the first row, which must happen before a column is read; the constructor saw to it
  // that there is one.
  row.next();
  return json::encode(model::Me{.id = core::Id::parse(row.text(0)),
                                .subject = std::string(row.text(1)),
                                .email = row.optional_text(2),
                                .display_name = row.optional_text(3)});
}

}  // namespace local
