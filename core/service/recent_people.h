#pragma once
#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "core/base/guarded.h"
#include "core/model/refs.h"

namespace service {

// The people whom the reader opened last, newest first, in a file of the account's folder.
class RecentPeople {
 public:
  using People = std::vector<model::ProfileSummary>;
  explicit RecentPeople(const std::filesystem::path& folder) : file_(folder / "people-recent.json") {}

  People list();
  People add(model::ProfileSummary person);  // these two give the new list
  People remove(std::string_view handle);
  void clear();

 private:
  core::Guarded<std::filesystem::path> file_;  // held from reading to writing, so that no change is lost
};

}  // namespace service
