#pragma once
#include <memory>
#include <vector>

#include "core/features/context.h"
#include "core/interface/clients.h"

namespace features {

struct DeviceBackend;  // devices/backend.h

// Makes every feature over a core. Outlived by the core, and ended only after core.finish().
class Features {
 public:
  explicit Features(service::Core& core);
  Features(service::Core& core, const DeviceBackend& readers);      // with e-readers
  Features(service::Core& core, service::Credentials credentials);  // as somebody else than who is signed in

  const interface::Clients& clients() const { return clients_; }

 private:
  template <class T>
  T* keep(std::unique_ptr<T> feature) {
    T* const made = feature.get();
    features_.push_back(std::move(feature));
    return made;
  }

  const Context context_;
  std::vector<std::shared_ptr<void>> features_;
  interface::Clients clients_;
};

}  // namespace features
