#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "core/model/reading/my_shelf.h"
#include "core/model/sync/ops.h"
#include "core/sync/errors.h"

namespace core::sync {

// The entity of a shelf that the reader made. Its books know the shelf by its name, and are not counted here.
using Collection = model::MyShelf;
std::optional<Collection> read_collection(const Id& id, const model::EntityState& state);

// Shelves are listed by this: those with a position first, the others by name.
std::tuple<bool, double, std::string, std::string> shelf_order(std::optional<double> position, std::string_view name);

// The name of a shelf or a tag as it is kept, or what to tell the user who typed it.
std::expected<std::string, OpError> clean_element(std::string_view text);

}  // namespace core::sync
