#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/features/devices/backend.h"
#include "core/service/core.h"

namespace shell {

// One program a data folder. A second start hands its addresses and files to the first over a socket there, and ends.
class OneProgram {
 public:
  explicit OneProgram(const std::filesystem::path& data_folder);
  ~OneProgram();
  bool is_first() const;
  bool hand_over(const std::vector<std::string>& arguments);         // false: the first one does not answer
  std::function<void(std::vector<std::string> arguments)> received;  // by the first
  void close();  // the program is ending: who starts it now waits for that

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

// Files so that another process finds them too. Desktops give their addresses.
std::vector<std::string> absolute(std::vector<std::string> arguments);

// Everything from the first window to the end of the program. Its result is that of main.
int run(int count, char** arguments, const service::Configuration&, service::TokenStore&,
        const features::DeviceBackend& readers = {}, const std::string& update_feed = {});

}  // namespace shell
