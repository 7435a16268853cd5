#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "core/base/ids.h"
#include "local/answers.h"
#include "local/http_server.h"
#include "local/rephrase.h"
#include "local/state.h"

namespace local {

class Accounts;
class Live;
class Uploads;

// What every subject may use.
struct Shared {
  State& state;
  Accounts& accounts;
  Uploads& uploads;
  Live& live;
};

// A request that has found its route.
struct Request : Shared {
  Visit& visit;
  core::Id reader;  // who asks; nothing on a route for anybody
  Form query;
  std::map<std::string, std::string, std::less<>> variables;  // of the path, decoded

  const std::string& variable(const std::string& name) const { return variables.at(name); }
  core::Id id(const std::string& name = "id") const;  // a variable; what is no id is not found
  template <class Record>
  Record body() const {
    return body_of<Record>(visit);
  }
};

std::size_t number_of(const Request& request, std::string_view name, std::size_t otherwise);  // in its query

// The one table of what the service answers:
//
//   routes.add("GET /v1/catalog/authors/{id}/works", works_of_author);
//
// A handler takes a `Request&` and may throw `Refused`. A record that it returns is the answer, with status 200.
// Otherwise it answers the visit itself, and where it does not, the answer is 204. Where two paths fit, the one with a
// word in the place of the other's first variable holds, in whatever order they were added.
class Routes {
 public:
  using Recognise = std::function<core::Id(const Visit&)>;  // throws Refused

  template <class Handler>
  void add(std::string_view route, Handler handler) {  // for readers who are signed in
    insert(route, true, answering(std::move(handler)));
  }
  template <class Handler>
  void add_for_anybody(std::string_view route, Handler handler) {
    insert(route, false, answering(std::move(handler)));
  }

  void answer(Visit& visit, const Shared& shared, const Recognise& recognise) const;  // throws Refused

 private:
  using Answer = std::function<void(Request&)>;
  struct Route {
    std::string method;
    std::vector<std::string> steps;
    bool needs_reader;
    Answer answer;
  };

  template <class Handler>
  static Answer answering(Handler handler) {
    if constexpr (std::is_void_v<std::invoke_result_t<Handler, Request&>>)
      return handler;
    else
      return [handler](Request& request) {
        answer_json(request.visit, encoded(request.state, handler(request)), 200, {});
      };
  }
  void insert(std::string_view route, bool needs_reader, Answer answer);

  std::multimap<std::string, Route> routes_;  // by the kinds of their steps, which is the order to try them in
};

}  // namespace local
