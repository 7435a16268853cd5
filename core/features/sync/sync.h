#pragma once
#include <atomic>
#include <exception>
#include <functional>
#include <optional>

#include "core/api_client/client.h"
#include "core/base/digest.h"
#include "core/base/gate.h"
#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "core/interface/library.h"
#include "core/model/progress.h"
#include "core/service/account.h"

namespace features {

// Brings the library and the service to the same state: first the edits made here go out, then those of the reader's
// other devices come in.
class Sync {
 public:
  // A credential that holds for the next request. Throws when the account is no longer the current one.
  using Credentials = std::function<api_client::Credential(const service::Account&, const core::Stop&)>;
  using Report = std::function<void(model::Progress)>;

  Sync(const api_client::ApiClient& api, const core::Clock& clock, service::Accounts& accounts, core::Workers& edits,
       Credentials credentials);

  // While many books come in, with passes between them, what compares the whole library waits for the pass after the
  // last one, and so does what the import may still do itself.
  class Series {
   public:
    explicit Series(Sync& sync) : sync_(sync) { ++sync_.series_; }
    Series(const Series&) = delete;
    ~Series() { --sync_.series_; }

   private:
    Sync& sync_;
  };

  // One at a time; a second pass waits for the first. What a pass has done stays done when it fails or is stopped.
  interface::SyncReport pass(const Report& report, const core::Stop& stop);

 private:
  void check_wait();
  void note_wait(const std::exception_ptr& failure);

  const api_client::ApiClient& api_;
  const core::Clock& clock_;
  service::Accounts& accounts_;
  core::Workers& edits_;  // see service::Core
  const Credentials credentials_;
  core::Gate one_pass_;
  std::atomic<int> series_ = 0;                                 // that go on
  core::Guarded<std::optional<core::Clock::Time>> not_before_;  // the service asked for a wait
};

// Before the service is asked to write into the library. This computer then sees to what follows from that, as from an
// edit that was made here, also where it has only listened until now.
void take_part(const service::Account& account);

// What the account's e-readers get their ids from; nothing before a pass has brought it.
std::optional<core::Digest> device_id_salt(const cache::Cache& cache);

}  // namespace features
