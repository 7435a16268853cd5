/*
 * Turns a stamp into its text and back, for JSON as well. Reading is strict: parse takes only the
 * exact widths that text writes, and json_read passes its message on as the reader's failure.
 */
#include "core/model/sync/stamp.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/words.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {
namespace {

constexpr std::size_t ms_digits = 13, counter_digits = 6;

// Takes digits without checking them. parse has tested them and their count before, and 13 digits
// fit in 64 bits, as 6 do in the 32 of the counter.
std::uint64_t number(std::string_view digits) {
  std::uint64_t value = 0;
  for (const char digit : digits) value = value * 10 + static_cast<std::uint64_t>(digit - '0');
  return value;
}

}  // namespace

bool is_replica_id(std::string_view text) {
  return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
    return core::is_digit(c) || core::is_letter(c) || c == '_' || c == '.';
  });
}

std::expected<Hlc, std::string_view> Hlc::parse(std::string_view text) {
  // Only the first two hyphens split the text. A third lands in the replica, where is_replica_id
  // turns it down.
  const std::size_t first = text.find('-');
  const std::size_t second = first == text.npos ? first : text.find('-', first + 1);
  if (second == text.npos) return std::unexpected(malformed);
  const std::string_view ms = text.substr(0, first), counter = text.substr(first + 1, second - first - 1);
  if (ms.size() != ms_digits || counter.size() != counter_digits || !std::ranges::all_of(ms, core::is_digit) ||
      !std::ranges::all_of(counter, core::is_digit)) {
    return std::unexpected(malformed);
  }
  const std::string_view replica = text.substr(second + 1);
  if (!is_replica_id(replica)) return std::unexpected(bad_replica);
  return Hlc{number(ms), static_cast<std::uint32_t>(number(counter)), std::string(replica)};
}

std::string Hlc::text() const {
  // The fixed widths make texts sort like numbers: ms 5, counter 12 and replica a give
  // 0000000000005-000012-a.
  return core::padded(ms, ms_digits) + "-" + core::padded(counter, counter_digits) + "-" + replica;
}

bool json_read(json::Reader& reader, Hlc& to) {
  std::string_view text;
  if (!reader.text(text)) return false;
  auto stamp = Hlc::parse(text);
  if (!stamp) return reader.fail(std::string(stamp.error()));
  to = std::move(*stamp);
  return true;
}

void json_write(json::Writer& writer, const Hlc& from) { writer.text(from.text()); }

}  // namespace model
