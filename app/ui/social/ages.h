#pragma once
// How long ago something was posted. Moments are milliseconds since 1970, `createdAt` is as the service sends it, and
// one that can't be read gives an empty text.

#include <cstdint>
#include <string>
#include <string_view>

#include "app/ui/library/model.h"
#include "core/base/time.h"

namespace app {

std::string shortRelativeTime(std::string_view createdAt, std::int64_t now);   // "now", "5m", "3h", "6d", "Dec 21"
std::string spokenRelativeTime(std::string_view createdAt, std::int64_t now);  // "3 hours ago"

// The time for texts that grow old: library.get<Minute>().now(). A view that reads it is evaluated each minute, so it
// should be a small one.
class Minute final : public AccountModel {
 public:
  explicit Minute(LibraryModel&);
  ~Minute() override;
  std::int64_t now();        // within a body; `qvlNow` where that is set
  const core::Day& today();  // for texts that change only at midnight

 private:
  void run();
  void pass();

  const core::Clock& clock_;
  Prop<int> passed_{0};
  Prop<core::Day> day_;
  bool follows_day_ = false;
  Timer timer_;  // runs only while somebody reads, and on once somebody follows the day
  Action unlisten_;
};

struct Age {  // the short text, never cut; font and colour are inherited
  LibraryModel* library;
  std::string createdAt;
  View body() const;
  bool operator==(const Age&) const = default;
};

}  // namespace app
