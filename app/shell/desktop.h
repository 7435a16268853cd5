#pragma once
#include <filesystem>
#include <memory>

#include "app/ui/design/surroundings.h"
#include "app/ui/library/sync.h"
#include "core/base/workers.h"

namespace shell {

// What the models need of this computer. Preferences lie in a small file, written on a worker.
class Computer {
 public:
  Computer(const std::filesystem::path& data_folder, const core::Clock&);
  ~Computer();
  const app::Surroundings& surroundings() const;

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

// The computer sleeps or wakes, or the reader goes to another program and comes back.
void happened(view::Desktop::Event, bool is_active, app::SyncRuns&);

}  // namespace shell
