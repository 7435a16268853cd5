/*
 * Declares the requests that read, save and delete book lists and that put, remove and move their
 * items.
 */
#pragma once
#include "core/features/asking.h"
#include "core/interface/community.h"

// A reader's book lists at the service. What each does is told at CommunityClient.
namespace features {

interface::ListPage list_page(const Asking& service, const core::Id& list, const std::optional<std::string>& cursor);
// Without `list` a new one is made, and `seen` plays no part.
model::BookList save_list(const Asking& service, const std::optional<core::Id>& list, const model::ListInput& input,
                          const std::optional<model::ListInput>& seen);
void delete_list(const Asking& service, const core::Id& list);
model::ListItem put_list_item(const Asking& service, const core::Id& list, const core::Id& work,
                              const std::optional<std::string>& note);
void remove_list_item(const Asking& service, const core::Id& list, const core::Id& work);
// Takes the items as shown, and returns them sorted by the positions the service stored.
std::vector<model::ListItem> move_list_item(const Asking& service, const core::Id& list,
                                            std::vector<model::ListItem> items, std::size_t from, std::size_t to);

}  // namespace features
