#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/clock.h"
#include "core/model/reading/my_shelf.h"
#include "core/service/account.h"

// The reader's own shelves. Books and works name the shelves that they stand on; a shelf has an entity of its own only
// for its settings, and exists without one while something names it.
namespace features {

std::vector<model::MyShelf> custom_shelves(const service::Account& account);

model::MyShelf create_custom_shelf(service::Account& account, const core::Clock& clock, std::string_view name,
                                   std::optional<model::Audience> audience, std::optional<std::string> description);
// With the name of another shelf, both become one.
model::MyShelf update_custom_shelf(service::Account& account, const core::Clock& clock, std::string_view name,
                                   model::ShelfSettings settings);
std::uint32_t delete_custom_shelf(service::Account& account, std::string_view name);  // how many stood on it

std::vector<model::MyShelfWork> custom_shelf_works(const service::Account& account, std::string_view name);
std::vector<std::string> work_custom_shelves(const service::Account& account, const core::Id& work);
std::vector<std::string> set_work_custom_shelf(service::Account& account, const core::Id& work, std::string_view shelf,
                                               bool present, std::string_view title,
                                               const std::vector<std::string>& authors);
void set_collection(service::Account& account, std::span<const core::Id> books, std::string_view shelf, bool present);

}  // namespace features
