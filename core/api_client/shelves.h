/*
 * Declares requests for the reader's own status of a work, and for the pages of one shelf of the
 * reader with a given handle.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/client.h"
#include "core/model/social/reviews.h"

namespace api_client {

RequestFor<model::ReadingStatus> my_work_shelf(const core::Id& work);
RequestFor<model::ReadingStatus> set_work_shelf(const core::Id& work, const model::PutReadingStatus& status);
RequestFor<model::Page<model::ReadingStatus>> user_shelf(std::string_view handle, model::Shelf shelf,
                                                         const std::optional<std::string>& cursor,
                                                         std::optional<std::uint32_t> limit);

}  // namespace api_client
