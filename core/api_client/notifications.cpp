/*
 * Builds the request for one page of the reader's own notifications; page_address works cursor and
 * limit into the address.
 */
#include "core/api_client/notifications.h"

#include "core/api_client/addresses.h"

namespace api_client {

RequestFor<model::NotificationPage> notifications(const std::optional<std::string>& cursor,
                                                  std::optional<std::uint32_t> limit) {
  return {{.address = page_address("/v1/social/me/notifications", cursor, limit)}};
}

}  // namespace api_client
