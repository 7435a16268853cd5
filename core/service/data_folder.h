#pragma once
#include <filesystem>
#include <optional>
#include <string_view>

#include "core/base/ids.h"

namespace service {

// The folder in which the program keeps everything, and where in it the libraries of its readers lie. One running
// program has it at a time.
class DataFolder {
 public:
  // Also brings a library that lies directly in it, as older versions had it, to its new place.
  explicit DataFolder(std::filesystem::path path);
  ~DataFolder();
  DataFolder(const DataFolder&) = delete;

  // The reader's library. The first reader without one gets that of the older versions.
  std::filesystem::path of_account(const core::Id& account) const;
  // Where a reader's changes wait while the service has not said whose account it is. `subject` is the identity
  // provider's name for them. Need not be there.
  std::filesystem::path of_subject(std::string_view subject) const;
  // Whose account it was when this reader was last signed in here.
  std::optional<core::Id> account_of(std::string_view subject) const;
  void remember(std::string_view subject, const core::Id& account) const;
  std::filesystem::path without_account();  // a new one, for while nobody is signed in; the last one is gone
  bool is_nobodys(const std::filesystem::path&) const;  // whether it is one of these
  std::filesystem::path unclaimed() const;              // the older versions' library; need not be there

  const std::filesystem::path path;

 private:
  int lock_ = -1;
  int without_account_ = 0;
};

}  // namespace service
