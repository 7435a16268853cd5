#pragma once
#include "core/base/ids.h"
#include "core/model/storage.h"
#include "tests/service/state.h"
#include "tests/support/scripted_server.h"

namespace local {

constexpr std::uint64_t quota = 1ull << 30;

// Book files: uploads, downloads and the storage behind both.
class Uploads {
 public:
  explicit Uploads(State& state);

  bool answer(support::Visit& visit, const core::Id& reader);  // false: not about this
  bool answer_storage(support::Visit& visit);  // /storage/...: nobody is signed in there, the address is the secret

  model::StorageUsage usage(const core::Id& reader);

 private:
  struct Ticket;

  Ticket new_ticket(support::Visit& visit, std::string_view method, const core::Id& upload, std::uint64_t first_piece,
                    std::uint64_t size);
  void create(support::Visit& visit, const core::Id& reader, bool in_parts);
  model::UploadStatus status(const core::Id& upload, const core::Id& reader);
  model::PartUrls part_urls(support::Visit& visit, const model::UploadStatus& upload);
  model::UploadCompleted complete(const core::Id& upload, const core::Id& reader);
  model::DownloadTicket download(support::Visit& visit, const core::Id& book, const core::Id& reader);
  std::string bytes(const core::Id& upload, std::uint64_t piece);

  State& state_;
};

}  // namespace local
