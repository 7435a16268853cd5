/*
 * Composes the paths and queries that requests carry. The page and lore builders turn their
 * optional arguments into named pairs and hand them to with_query, which drops the absent ones and
 * encodes the rest.
 */
#include "core/api_client/addresses.h"

#include <algorithm>
#include <charconv>

#include "core/api_client/client.h"
#include "core/net/url.h"

namespace api_client {

std::string segment(std::string_view text) {
  if (text.empty() || text == "." || text == "..") throw ApiError::refusal(404);
  return net::form_encode(text);
}

std::string with_query(std::string address, std::initializer_list<Pair> pairs) {
  // An address that already has a query is continued: "/rows?limit=5" with the pair after=x
  // becomes "/rows?limit=5&after=x".
  char separator = address.contains('?') ? '&' : '?';
  for (const auto& [name, value] : pairs) {
    // Only an absent value drops its pair; an empty string still goes out, as "name=".
    if (!value) continue;
    address += separator + net::form_encode(name) + "=" + net::form_encode(*value);
    separator = '&';
  }
  return address;
}

std::string page_address(std::string path, const std::optional<std::string>& cursor,
                         std::optional<std::uint32_t> limit) {
  return with_query(std::move(path),
                    {{"limit", limit ? std::optional(std::to_string(*limit)) : std::nullopt}, {"cursor", cursor}});
}

std::string club_address(const core::Id& club, std::string_view suffix) {
  return "/v1/social/clubs/" + club.text() + std::string(suffix);
}

std::string lore_address(std::string path, const std::optional<ReadSoFar>& position,
                         const std::optional<std::string>& kind, const std::optional<std::string>& search) {
  std::optional<std::string> work, chapter, progress;
  if (position) {
    work = position->work.text();
    // A known chapter wins, and progress is then not sent at all.
    if (position->chapter) {
      chapter = std::to_string(*position->chapter);
    } else {
      char digits[8];
      // Clamps to 0..1, and NaN fails the comparison and becomes 0. So the text has six
      // characters, "0.4568" for 0.45678, and fits the buffer.
      const double part = position->progress > 0 ? std::min(position->progress, 1.0) : 0;
      progress.emplace(digits, std::to_chars(digits, std::end(digits), part, std::chars_format::fixed, 4).ptr);
    }
  }
  return with_query(std::move(path),
                    {{"work_id", work}, {"chapter", chapter}, {"progress", progress}, {"kind", kind}, {"q", search}});
}

}  // namespace api_client
