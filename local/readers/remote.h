#pragma once
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "local/readers/hub.h"

namespace local {

// Plugs and unplugs for script/reader. That writes "plug KIND" or "unplug KIND" to the pipe `readers-in` of a program's
// data folder, and reads a line from `readers-out`: "ok" or "no", a blank, and what to tell. Of several programs with
// one data folder only the one that has locked the first pipe listens.
class Remote {
 public:
  Remote(Hub& hub, const std::filesystem::path& data_folder, std::vector<std::string> plugged_at_start);
  ~Remote();

 private:
  void listen(const std::vector<std::string>& kinds, const core::Stop& stop);
  std::string answer(const std::string& line);

  Hub& hub_;
  int in_ = -1, out_ = -1, end_ = -1;
  std::jthread thread_;
};

}  // namespace local
