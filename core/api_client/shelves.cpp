#include "core/api_client/shelves.h"

#include "core/api_client/addresses.h"

namespace api_client {
namespace {

std::string status_address(const core::Id& work) { return "/v1/social/works/" + work.text() + "/my-status"; }

}  // namespace

RequestFor<model::ReadingStatus> my_work_shelf(const core::Id& work) { return {{.address = status_address(work)}}; }

RequestFor<model::ReadingStatus> set_work_shelf(const core::Id& work, const model::PutReadingStatus& status) {
  return {{.method = "PUT", .address = status_address(work), .body = json_body(status)}};
}

RequestFor<model::Page<model::ReadingStatus>> user_shelf(std::string_view handle, model::Shelf shelf,
                                                         const std::optional<std::string>& cursor,
                                                         std::optional<std::uint32_t> limit) {
  const std::string path = "/v1/social/users/" + segment(handle) + "/shelves/" + *json::to_value(shelf).text();
  return {{.address = page_address(path, cursor, limit)}};
}

}  // namespace api_client
