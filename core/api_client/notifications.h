/*
 * Declares the request for one page of the reader's own notifications; the cursor continues from
 * an earlier page.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/api_client/client.h"
#include "core/model/social/inbox.h"

namespace api_client {

RequestFor<model::NotificationPage> notifications(const std::optional<std::string>& cursor,
                                                  std::optional<std::uint32_t> limit);

}  // namespace api_client
