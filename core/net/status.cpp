/*
 * Turns what an HTTP answer says into something to show or to reckon with: a status number into a
 * line for messages, and the "Date" header into seconds since 1970. Neither function throws over
 * an unknown number or a bad date; they fall back to the bare number and to no value.
 */
#include "core/net/status.h"

#include <curl/curl.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/net/http.h"

namespace net {
namespace {

// The search goes through it from the front, so the order is free. It begins at 300: a 200 comes
// out as plain "200".
constexpr std::pair<int, const char*> names[] = {
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Found"},
    {303, "See Other"},
    {304, "Not Modified"},
    {305, "Use Proxy"},
    {307, "Temporary Redirect"},
    {308, "Permanent Redirect"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {409, "Conflict"},
    {410, "Gone"},
    {411, "Length Required"},
    {412, "Precondition Failed"},
    {413, "Payload Too Large"},
    {414, "URI Too Long"},
    {415, "Unsupported Media Type"},
    {416, "Range Not Satisfiable"},
    {417, "Expectation Failed"},
    {421, "Misdirected Request"},
    {422, "Unprocessable Entity"},
    {423, "Locked"},
    {424, "Failed Dependency"},
    {426, "Upgrade Required"},
    {428, "Precondition Required"},
    {429, "Too Many Requests"},
    {431, "Request Header Fields Too Large"},
    {451, "Unavailable For Legal Reasons"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Gateway Timeout"},
    {505, "HTTP Version Not Supported"},
    {507, "Insufficient Storage"},
    {511, "Network Authentication Required"},
};

}  // namespace

std::string status_text(int status) {
  const auto found = std::ranges::find(names, status, &std::pair<int, const char*>::first);
  return std::to_string(status) + (found == std::end(names) ? "" : std::string(" ") + found->second);
}

std::optional<std::uint64_t> server_time(const Headers& answer) {
  // A missing header, one that is not printable ASCII, a date that libcurl cannot parse (it gives
  // -1) and one before 1970 end alike: without a value.
  const std::string* date = answer.find("Date");
  const time_t time = date ? curl_getdate(date->c_str(), nullptr) : -1;
  return time < 0 ? std::nullopt : std::optional<std::uint64_t>(time);
}

}  // namespace net
