#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "core/json/value.h"
#include "core/model/problem.h"
#include "local/http_server.h"

namespace local {

// An answer that says no. Thrown by whoever finds a reason.
struct Refused {
  model::Problem problem;
  json::Value::Object more = {};  // other members of its body
  net::Headers headers = {};
};
Refused refused(std::uint16_t status, std::string_view type, core::ErrorCategory category, std::string detail);
Refused not_found(std::string what);

void answer_json(Visit& visit, const std::string& json, int status, net::Headers headers);
template <class Record>
void answer(Visit& visit, const Record& record, int status = 200, net::Headers headers = {}) {
  answer_json(visit, json::encode(record), status, std::move(headers));
}
inline void answer(Visit& visit, const json::Value::Object& object, int status = 200, net::Headers headers = {}) {
  answer(visit, json::Value(object), status, std::move(headers));
}
void answer(Visit& visit, const Refused& refused);

template <class Record>
Record body_of(std::string_view body) {
  Record record;
  json::Error error;
  if (!json::decode(body, record, error))
    throw refused(400, "invalid-body", core::ErrorCategory::invalid_input, error.message);
  return record;
}
template <class Record>
Record body_of(Visit& visit) {
  return body_of<Record>(visit.body());
}

// "a=1&b=x+y", as forms and query strings have it. A later value replaces an earlier one.
class Form : public std::map<std::string, std::string, std::less<>> {
 public:
  explicit Form(std::string_view encoded);
  const std::string& operator[](std::string_view name) const;  // empty when it is not there
};
std::string form_encoded(std::string_view text);
std::string percent_decoded(std::string_view text);  // as in a path, where "+" is itself

std::string new_secret();  // 43 characters, as tokens and salts are sent

}  // namespace local
