#pragma once
#include <filesystem>
#include <functional>
#include <string>

namespace core {

// Learns when any connection to a database finds it damaged. `found` runs on that connection's thread, before the
// DatabaseError is thrown, and gives the words that the error has for the user.
class DamageWatch {
 public:
  DamageWatch(const std::filesystem::path& database, std::function<std::string()> found);
  DamageWatch(const DamageWatch&) = delete;
  ~DamageWatch();

  const std::filesystem::path database;
  const std::function<std::string()> found;
};

}  // namespace core
