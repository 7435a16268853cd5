#pragma once
#include <functional>
#include <limits>

#include "local/routes.h"
#include "local/social/community.h"

namespace local::social {

// A request below /v1/social, whose sender is the viewer.
struct Asked : Community {
  const Request& request;
  std::string text;  // of the body
  int status = 200;  // of an answer that has a record
  net::Headers headers = {};

  const std::string& handle() const { return request.variable("handle"); }
  template <class Record>
  Record body() const {
    return body_of<Record>(text);
  }
  std::size_t limit(std::size_t usual = 20) const;  // at least 1

  // The part of `rows` that is asked for. Their `number`s fall, and a cursor is the last one given out, so that what
  // comes or goes meanwhile shifts nothing.
  template <class Row, class Make>
  auto page(const std::vector<Row>& rows, Make make, std::size_t usual = 20) const {
    const std::size_t most = limit(usual);
    std::size_t last = number_of(request, "cursor", std::numeric_limits<std::size_t>::max());
    model::Page<std::invoke_result_t<Make, const Row&>> page;
    for (const Row& row : rows) {
      if (static_cast<std::size_t>(row.number) >= last) continue;
      if (page.items.size() == most) {
        page.next_cursor = std::to_string(last);
        break;
      }
      page.items.push_back(make(row));
      last = static_cast<std::size_t>(row.number);
    }
    return page;
  }
};

enum class Profile : bool { needed_to_write, not_needed };

void add_route(Routes& routes, std::string_view route, Profile profile, std::function<std::string(Asked&)> answer);

// As Routes::add, with a handler that takes an `Asked&`. It holds the database; all its changes are made or, when it
// refuses, none; and a repeated Idempotency-Key gets the first answer. A path that begins with /v1/ stands as it is.
//   add(routes, "GET /users/{handle}/quotes", quotes_of_reader);
template <class Handler>
void add(Routes& routes, std::string_view route, Handler handler, Profile profile = Profile::needed_to_write) {
  add_route(routes, route, profile, [handler](Asked& asked) -> std::string {
    if constexpr (std::is_void_v<std::invoke_result_t<Handler, Asked&>>)
      return handler(asked), "";
    else
      return encoded(asked.request.state, handler(asked));
  });
}

}  // namespace local::social
