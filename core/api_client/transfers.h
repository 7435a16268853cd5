#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "core/api_client/client.h"
#include "core/model/library/storage.h"
#include "core/model/progress.h"

// Book files on their way to and from the service's storage. The service hands out tickets for its addresses there, to
// which no credential goes.
namespace api_client {

constexpr std::uint64_t largest_download = 512 << 20;  // bytes; they are held in memory

RequestFor<model::UploadTicket> create_upload(const model::CreateUpload& about, std::string key);
RequestFor<model::MultipartUpload> create_upload_in_parts(const model::CreateUpload& about, std::string key);
RequestFor<model::UploadStatus> upload_status(const core::Id& upload);
RequestFor<model::PartUrls> part_urls(const core::Id& upload, std::span<const std::uint16_t> parts);
// These two may arrive twice, where the first answer is lost. A service that takes them once refuses the second, and
// has the file by then.
RequestFor<model::UploadCompleted> complete_upload(const core::Id& upload);
RequestFor<model::UploadCompleted> complete_upload_in_parts(const core::Id& upload);

// Writes to the address of a ticket; the first three come from it. A ticket that asks for anything unusual is refused.
void write_to_storage(const ApiClient& api, const std::string& method, const std::string& url,
                      const std::vector<model::HeaderPair>& headers, std::string bytes, const core::Stop& stop);

// Asks for what lies behind a ticket. `refusals` are for a ticket without a URL, and for one that is no plain download.
struct TicketRefusals {
  const char *no_url, *not_fetched;
};
net::Response open_ticket(const ApiClient& api, const model::DownloadTicket& ticket, const TicketRefusals& refusals,
                          const core::Stop& stop);

// The file behind a ticket. Whether it is the right one is the caller's to check.
std::string fetch_file(const ApiClient& api, const model::DownloadTicket& ticket,
                       const std::function<void(model::Progress)>& report, const core::Stop& stop);

}  // namespace api_client
