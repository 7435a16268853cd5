#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "local/http_server.h"
#include "local/state.h"

namespace local {

// The stream of events for each reader. They are numbered, and the last thousand are kept for who comes back.
class Live {
 public:
  explicit Live(State& state);

  bool answer(Visit& visit, const core::Id& reader);  // false: not about this
  void emit(const core::Id& reader, std::string_view event, std::string_view data);

 private:
  std::int64_t newest(const core::Id& reader);
  std::string behind(const core::Id& reader, std::int64_t& number);  // the events, as they are sent

  State& state_;
  core::Guarded<std::uint64_t> emitted_;  // events of all readers, for those who wait for one
};

}  // namespace local
