#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "local/routes.h"

namespace local {

// The stream of events for each reader. They are numbered, and the last thousand are kept for who comes back.
class Live {
 public:
  Live(Routes& routes, State& state);

  void emit(const core::Id& reader, std::string_view event, std::string_view data);
  // The same in two steps, for who holds the database: the event is part of their transaction, and goes out at the next
  // `wake`. Every request below /v1/social that may change something ends with one.
  static void store(core::Database& database, const core::Id& reader, std::string_view event, std::string_view data);
  void wake() { ++*emitted_.lock(); }

 private:
  void stream(Visit& visit, const core::Id& reader);  // until the listener or the service goes
  std::int64_t newest(const core::Id& reader);
  std::string behind(const core::Id& reader, std::int64_t& number);  // the events, as they are sent

  State& state_;
  core::Guarded<std::uint64_t> emitted_;  // events of all readers, for those who wait for one
};

}  // namespace local
