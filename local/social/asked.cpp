/*
 * Runs each social route inside one locked database transaction and turns the handler's result
 * into a JSON answer. The transaction is committed only once the handler, or the stored first
 * answer, has supplied the body, so a throw discards the changes and the stored answer together.
 */
#include "local/social/asked.h"

#include "core/base/digest.h"
#include "local/live.h"
#include "local/social/social.h"

namespace local::social {
namespace {

constexpr std::size_t largest_page = 100;

struct Answer {
  int status;
  std::string body;
  net::Headers headers = {};
};

Answer answer_once(Asked& asked, const std::function<std::string(Asked&)>& answer) {
  // The digest covers method, path and text, so a key sent again with another body is refused. A
  // handler that throws stores nothing, and its key stays free for another try.
  const Visit& visit = asked.request.visit;
  const std::string key = visit.header("Idempotency-Key"),
                    request = core::hex(core::sha256(visit.method + ' ' + visit.path + ' ' + asked.text));
  if (core::Statement first = asked.database.query(
          "SELECT request, status, body FROM first_answers WHERE reader = ? AND key = ?", asked.viewer.text(), key);
      first.next()) {
    if (first.text(0) != request) throw invalid("the idempotency key belongs to another request");
    return {static_cast<int>(first.integer(1)), std::string(first.text(2))};
  }
  std::string body = answer(asked);
  if (!key.empty())
    asked.database.run("INSERT INTO first_answers VALUES (?, ?, ?, ?, ?)", asked.viewer.text(), key, request,
                       asked.status, body);
  return {asked.status, std::move(body), asked.headers};
}

}  // namespace

std::size_t Asked::limit(std::size_t usual) const {
  // A limit of 0 becomes 1 and a limit of 500 becomes 100.
  return std::clamp<std::size_t>(number_of(request, "limit", usual), 1, largest_page);
}

void add_route(Routes& routes, std::string_view route, Profile profile, std::function<std::string(Asked&)> answer) {
  // "GET /users/{handle}" becomes "GET /v1/social/users/{handle}", as the prefix goes in behind
  // the first space.
  const char* const below = route.contains(" /v1/") ? "" : "/v1/social";
  routes.add(std::string(route).insert(route.find(' ') + 1, below), [=](Request& request) {
    const Answer given = [&, text = request.visit.body()] {
      auto database = request.state.database.lock();
      core::Transaction transaction(*database);
      Asked asked{{*database, request.state.catalog(), request.reader, request.state.clock.unix_ms()}, request, text};
      // Runs before the profile check and the handler, so both meet the state it leaves.
      carry_out_deletions(asked);
      if (request.visit.method != "GET" && profile == Profile::needed_to_write) asked.my_profile();
      Answer made = answer_once(asked, answer);
      transaction.commit();
      return made;
    }();
    // By now the lock is released and the changes are committed.
    if (request.visit.method != "GET") request.live.wake();
    if (!given.body.empty()) answer_json(request.visit, given.body, given.status, given.headers);
  });
}

}  // namespace local::social
