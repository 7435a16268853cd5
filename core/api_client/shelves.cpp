/*
 * Builds the requests that read and set a work's reading status, and that page through one shelf
 * of a reader. The status lies below the work's address and a shelf below the user's, so they
 * build on the helpers for reviews and profiles.
 */
#include "core/api_client/shelves.h"

#include "core/api_client/profiles.h"
#include "core/api_client/reviews.h"

namespace api_client {
namespace {

std::string status_address(const core::Id& work) { return work_address(work, "/my-status"); }

}  // namespace

RequestFor<model::ReadingStatus> my_work_shelf(const core::Id& work) { return {{.address = status_address(work)}}; }

RequestFor<model::ReadingStatus> set_work_shelf(const core::Id& work, const model::PutReadingStatus& status) {
  return {{.method = "PUT", .address = status_address(work), .body = json_body(status)}};
}

RequestFor<model::Page<model::ReadingStatus>> user_shelf(std::string_view handle, model::Shelf shelf,
                                                         const std::optional<std::string>& cursor,
                                                         std::optional<std::uint32_t> limit) {
  // The shelf's JSON name doubles as its name in the address, so a Shelf must be encoded as text.
  return user_page<model::ReadingStatus>(handle, "/shelves/" + *json::to_value(shelf).text(), cursor, limit);
}

}  // namespace api_client
