#pragma once
#include <filesystem>
#include <functional>

#include "core/api_client/client.h"
#include "core/base/clock.h"
#include "core/base/gate.h"
#include "core/model/library/storage.h"
#include "core/model/progress.h"
#include "core/service/account.h"

namespace service {

struct UploadOutcome {
  model::UploadCompleted completed;
  bool already_present = false;  // the service had the file, nothing was sent
};

// Sends book files to the service.
class Uploads {
 public:
  using Report = std::function<void(model::Progress)>;
  Uploads(const api_client::ApiClient& api, const core::Clock& clock, Accounts& accounts, Credentials credentials);

  // One file at a time. What a broken upload has sent already is not sent again.
  UploadOutcome upload_book(Account& account, const std::filesystem::path& path, const model::CreateUpload& about,
                            const Report& report, const core::Stop& stop);

 private:
  const api_client::ApiClient& api_;
  const core::Clock& clock_;
  Accounts& accounts_;
  const Credentials credentials_;
  core::Gate one_at_a_time_;
};

}  // namespace service
