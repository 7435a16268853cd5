/*
 * Makes keys for repeated requests, and tells whether an object already holds a whole change.
 */
#include "core/features/asking.h"

#include <algorithm>

#include "core/base/digest.h"
#include "core/base/text.h"

namespace features {

std::string Asking::new_key(const std::string& prefix, const core::Id& attempt, std::string_view text) const {
  // These hex digits are 64 bits of the hash. Changed text thus gets another key, though the
  // attempt is the same.
  constexpr std::size_t enough = 16;
  return attempt ? prefix + "-" + attempt.text() + "-" + core::hex(core::sha256(text)).substr(0, enough)
                 : new_key(prefix);
}

bool Asking::has_all(const json::Value& thing, std::string_view change) {
  json::Value wished;
  json::Error unread;
  const auto is_there = [&](const auto& member) {
    const auto& [name, value] = member;
    return thing[name] == value || (thing[name].is_null() && value == json::Value(""));  // which takes it away
  };
  // Unreadable or non-object changes count as not held; an empty object counts as held.
  return json::decode(change, wished, unread) && wished.object() && std::ranges::all_of(*wished.object(), is_there);
}

}  // namespace features
