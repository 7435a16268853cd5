/*
 * Describes requests for readers' profiles and lists without sending them. The reader's own
 * profile has a fixed address, while others are found by handle through user_address.
 */
#include "core/api_client/profiles.h"

namespace api_client {

RequestFor<model::MyProfile> my_profile() { return {{.address = "/v1/social/me/profile"}}; }

RequestFor<model::MyProfile> save_profile(const model::PutProfile& profile) {
  // Taken from my_profile, so that reading and saving can't drift apart.
  return {{.method = "PUT", .address = my_profile().address, .body = json_body(profile)}};
}

std::string user_address(std::string_view handle, std::string_view suffix) {
  // Just the handle goes through segment; the suffix is appended as it is and must bring its own
  // slash.
  return "/v1/social/users/" + segment(handle) + std::string(suffix);
}

RequestFor<model::Profile> profile(std::string_view handle) { return {{.address = user_address(handle)}}; }

RequestFor<model::Page<model::BookList>> user_lists(std::string_view handle, const std::optional<std::string>& cursor) {
  return user_page<model::BookList>(handle, "/lists", cursor, {});
}

RequestFor<model::ListItem> put_list_item(const core::Id& list, const core::Id& work, const model::PutListItem& item) {
  return {{.method = "PUT",
           .address = "/v1/social/lists/" + list.text() + "/items/" + work.text(),
           .body = json_body(item)}};
}

}  // namespace api_client
