#pragma once
#include <filesystem>

#include "core/base/files.h"
#include "core/service/token_store.h"

namespace local {

// Keeps a sign-in at a local service in a file of the data folder: a bare machine has no secret service, and these
// secrets open nothing else.
class FileStore final : public service::TokenStore {
 public:
  explicit FileStore(const std::filesystem::path& folder) : path_(folder / "session") {}

  std::optional<std::string> load() override { return core::read_file_if_there(path_, 1 << 20); }
  void save(const std::string& session) override {
    core::make_private_folder(path_.parent_path());
    core::write_file(path_, session);
  }
  void clear() override { std::filesystem::remove(path_); }

 private:
  const std::filesystem::path path_;
};

}  // namespace local
