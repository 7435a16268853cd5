/*
 * Declares the requests about clubs, with a helper for those that carry a JSON body.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/api_client/client.h"
#include "core/model/clubs/club.h"
#include "core/model/timeline/discover.h"

namespace api_client {

// Encodes the record at once, so it need not outlive the call. The result is a plain Request
// without an answer type; ApiClient::ask() then needs the type spelled out.
template <class T>
Request with_body(const char* method, std::string address, const T& record) {
  return {method, std::move(address), json_body(record)};
}

RequestFor<model::Page<model::DiscoveredClub>> friends_clubs(std::optional<std::uint32_t> limit,
                                                             const std::optional<std::string>& cursor);
// Takes the limit before the cursor, the reverse of page_address.
RequestFor<model::Page<model::DiscoveredClub>> popular_clubs(std::optional<std::uint32_t> limit,
                                                             const std::optional<std::string>& cursor);
// Sent again under the same key it stays one post.
RequestFor<model::ClubPost> post_to_thread(const core::Id& thread, const model::CreateClubPost& post,
                                           std::optional<std::string> key);
// Club and pick are both plain ids; swapped, they still compile but address something else.
Request club_pick_progress(const core::Id& club, const core::Id& pick, const model::PutClubProgress& progress);

}  // namespace api_client
