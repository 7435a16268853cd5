#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/client.h"
#include "core/model/social/people.h"
#include "core/model/social/reviews.h"

namespace api_client {

RequestFor<model::Profile> profile(std::string_view handle);
RequestFor<model::Page<model::BookList>> user_lists(std::string_view handle, const std::optional<std::string>& cursor);
// Adds the work to the list, or changes its place or note there.
RequestFor<model::ListItem> put_list_item(const core::Id& list, const core::Id& work, const model::PutListItem& item);

}  // namespace api_client
