#pragma once
#include <filesystem>
#include <string>

#include "core/base/guarded.h"
#include "core/base/sqlite.h"
#include "tests/support/scripted_server.h"

namespace local {

// A small service to run and test against. Everything it knows lies in one SQLite file.
class LocalService {
 public:
  explicit LocalService(const std::filesystem::path& state, int port = 0);

  std::string url() const { return server_.url(); }

 private:
  void answer(support::Visit& visit);
  std::string me();

  core::Guarded<core::Database> state_;
  support::ScriptedServer server_;
};

}  // namespace local
