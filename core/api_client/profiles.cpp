#include "core/api_client/profiles.h"

#include "core/api_client/addresses.h"

namespace api_client {

RequestFor<model::Profile> profile(std::string_view handle) {
  return {{.address = "/v1/social/users/" + segment(handle)}};
}

RequestFor<model::Page<model::BookList>> user_lists(std::string_view handle, const std::optional<std::string>& cursor) {
  return {{.address = page_address("/v1/social/users/" + segment(handle) + "/lists", cursor, {})}};
}

RequestFor<model::ListItem> put_list_item(const core::Id& list, const core::Id& work, const model::PutListItem& item) {
  return {{.method = "PUT",
           .address = "/v1/social/lists/" + list.text() + "/items/" + work.text(),
           .body = json_body(item)}};
}

}  // namespace api_client
