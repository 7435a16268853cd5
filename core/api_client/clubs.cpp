/*
 * Builds the requests for finding clubs, posting to a thread and reporting progress on a club's
 * pick. The two lists differ only in path and leave their paging to page_address, which drops an
 * absent limit or cursor.
 */
#include "core/api_client/clubs.h"

#include "core/api_client/addresses.h"

namespace api_client {

RequestFor<model::Page<model::DiscoveredClub>> friends_clubs(std::optional<std::uint32_t> limit,
                                                             const std::optional<std::string>& cursor) {
  return {{.address = page_address("/v1/social/clubs/friends", cursor, limit)}};
}

RequestFor<model::Page<model::DiscoveredClub>> popular_clubs(std::optional<std::uint32_t> limit,
                                                             const std::optional<std::string>& cursor) {
  return {{.address = page_address("/v1/social/clubs/popular", cursor, limit)}};
}

// Without a key no Idempotency-Key header goes out, and ApiClient::send() then reports a 409 at
// once and does not wait and repeat.
RequestFor<model::ClubPost> post_to_thread(const core::Id& thread, const model::CreateClubPost& post,
                                           std::optional<std::string> key) {
  return {{.method = "POST",
           .address = "/v1/social/club-threads/" + thread.text() + "/posts",
           .body = json_body(post),
           .idempotency_key = std::move(key)}};
}

// A plain Request, as no record is read from its answer.
Request club_pick_progress(const core::Id& club, const core::Id& pick, const model::PutClubProgress& progress) {
  return {.method = "PUT",
          .address = club_address(club, "/picks/" + pick.text() + "/my-progress"),
          .body = json_body(progress)};
}

}  // namespace api_client
