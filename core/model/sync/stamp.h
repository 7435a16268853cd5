#pragma once
#include <compare>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

// When and where a change to the library was made, in the order that all replicas agree on (a hybrid logical clock).
// As text: 13 digits of milliseconds, 6 of the counter, the replica, with hyphens between. Texts sort like the stamps.
struct Hlc {
  static constexpr std::uint64_t max_ms = 9'999'999'999'999;
  static constexpr std::string_view malformed = "malformed HLC string";
  static constexpr std::string_view bad_replica = "replica id must be 1-64 chars of [A-Za-z0-9_.]";

  std::uint64_t ms = 0;  // since 1970
  std::uint32_t counter = 0;
  std::string replica;

  static std::expected<Hlc, std::string_view> parse(std::string_view text);  // or one of the messages above
  std::string text() const;
  auto operator<=>(const Hlc&) const = default;
};
bool json_read(json::Reader&, Hlc&);
void json_write(json::Writer&, const Hlc&);

bool is_replica_id(std::string_view text);

}  // namespace model
