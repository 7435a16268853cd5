/*
 * Lets other readers act on the tour's service over HTTP, with the handle itself as the bearer
 * token. add_reader comes first for a handle, since it makes the service accept that token before
 * send uses it.
 */
#include "tests/tour/other_readers.h"

#include "core/net/http.h"
#include "local/service.h"

namespace tour {

void add_reader(Tour& tour, const std::string& handle, const std::string& name) {
  tour.service.accept_token(handle, handle + "@example.org");
  send(tour, handle, "PUT", "/v1/social/me/profile",
       R"({"handle":")" + handle + R"(","account_visibility":"public","display_name":")" + name + "\"}");
}

std::string send(const Tour& tour, const std::string& handle, const char* method, const std::string& path,
                 const std::string& body) {
  const core::SystemClock clock;
  net::Network network(clock);
  // The service's address ends in a slash, so the path gives up its own.
  return net::Client(network)
      .send({method, tour.service.url() + path.substr(1), {{"Authorization", "Bearer " + handle}}, body}, {})
      .all({});
}

std::string open_thread(const Tour& tour) {
  std::string path;
  // Goes through to the end, so the latest match wins; without one the path is empty.
  for (const auto& request : tour.service.requests())
    if (request.path.ends_with("/posts")) path = request.path;
  return path;
}

}  // namespace tour
