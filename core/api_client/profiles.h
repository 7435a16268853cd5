#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/addresses.h"
#include "core/api_client/client.h"
#include "core/model/social/people.h"
#include "core/model/social/reviews.h"

namespace api_client {

RequestFor<model::MyProfile> my_profile();  // refused as not found when there is none
RequestFor<model::MyProfile> save_profile(const model::PutProfile& profile);

std::string user_address(std::string_view handle, std::string_view suffix = {});
// A list of a reader's, such as "/reviews" or "/followers".
template <class T>
RequestFor<model::Page<T>> user_page(std::string_view handle, std::string_view list,
                                     const std::optional<std::string>& cursor, std::optional<std::uint32_t> limit) {
  return {{.address = page_address(user_address(handle, list), cursor, limit)}};
}
RequestFor<model::Profile> profile(std::string_view handle);
RequestFor<model::Page<model::BookList>> user_lists(std::string_view handle, const std::optional<std::string>& cursor);
// Adds the work to the list, or changes its place or note there.
RequestFor<model::ListItem> put_list_item(const core::Id& list, const core::Id& work, const model::PutListItem& item);

}  // namespace api_client
