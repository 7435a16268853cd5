#pragma once
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/base/ids.h"

// Addresses of the service as ApiClient takes them: path and query, "/v1/me?limit=5".
namespace api_client {

// A text from outside as one part of a path. "", "." and ".." would lead to another address; they fail as the service
// answers for what it does not have.
std::string segment(std::string_view text);

// Adds the pairs that have a value, in their order.
using Pair = std::pair<std::string_view, std::optional<std::string>>;
std::string with_query(std::string address, std::initializer_list<Pair> pairs);

std::string page_address(std::string path, const std::optional<std::string>& cursor,
                         std::optional<std::uint32_t> limit);
std::string club_address(const core::Id& club, std::string_view suffix = {});

// How far somebody has read: a chapter, or the part of the whole work.
struct ReadSoFar {
  core::Id work;
  std::optional<std::uint32_t> chapter;
  double progress = 0;
};
std::string lore_address(std::string path, const std::optional<ReadSoFar>& position,
                         const std::optional<std::string>& kind, const std::optional<std::string>& search = {});

}  // namespace api_client
