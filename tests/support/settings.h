/*
 * Changes environment variables and notes what each was before, so that the destructor can put
 * that back.
 */
#pragma once
#include <cstdlib>
#include <ctime>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace support {

// Environment variables until the end of the test.
class Settings {
 public:
  Settings() = default;
  Settings(const Settings&) = delete;
  void set(const char* name, const std::string& value) {
    const char* const before = std::getenv(name);
    // Copies the old value, because setenv may invalidate what getenv gave. The name stays a bare
    // pointer and must outlive this object.
    before_.emplace_back(name, before ? std::optional<std::string>(before) : std::nullopt);
    ::setenv(name, value.c_str(), 1);
    ::tzset();  // which may have changed
  }
  ~Settings() {
    // Last change first: a name set to A and then to B goes back to A, then to what it was at the
    // start.
    for (; !before_.empty(); before_.pop_back()) {
      const auto& [name, value] = before_.back();
      value ? ::setenv(name, value->c_str(), 1) : ::unsetenv(name);
    }
    ::tzset();
  }

 private:
  std::vector<std::pair<const char*, std::optional<std::string>>> before_;
};

}  // namespace support
