#pragma once
#include <optional>
#include <string>

namespace service {

// Where a sign-in is kept between runs: on the desktop its secret service. May wait for a dialog, so it is never asked
// on the main thread, and never twice at a time. Throws core::Failure when it cannot do what it is asked.
class TokenStore {
 public:
  virtual ~TokenStore() = default;
  virtual std::optional<std::string> load() = 0;  // nothing: there is none
  virtual void save(const std::string& session) = 0;
  virtual void clear() = 0;  // no error when there is none
};

}  // namespace service
