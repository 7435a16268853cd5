#pragma once
#include <cstdint>

#include "core/base/call.h"
#include "core/model/account.h"

namespace interface {

// What one pass of sync did, in changes.
struct SyncReport {
  std::uint32_t pushed = 0, push_duplicates = 0;  // the service has them now; had them already
  std::uint32_t pulled = 0, rejected = 0;         // applied here; not understood here
  std::uint32_t parked = 0, pending = 0;          // refused by the service; still to be sent
  std::uint32_t repointed = 0;                    // highlights that the service knew under another id

  bool operator==(const SyncReport&) const = default;
};

class CoreClient {
 public:
  virtual ~CoreClient() = default;
  virtual core::Call<model::Me> me() = 0;
};

}  // namespace interface
