#pragma once
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/mtp/error.h"

// MTP's types of data, and the containers in which all travels. What cannot be read throws MtpError, "protocol".
namespace mtp {

// Reads from the front. Counts that claim more than there is are cut, as devices need it.
class Cursor {
 public:
  explicit Cursor(std::string_view bytes) : rest_(bytes) {}

  template <std::unsigned_integral T>
  T number() {
    return static_cast<T>(number(sizeof(T)));
  }
  template <std::unsigned_integral T>
  std::vector<T> array() {
    std::vector<T> values(count(sizeof(T)));
    for (T& value : values) value = number<T>();
    return values;
  }
  std::uint64_t number(std::size_t width);  // of at most 8 bytes
  std::size_t count(std::size_t width);     // of an array whose elements are so wide
  std::string string();
  std::string optional_string() { return at_end() ? "" : string(); }
  std::string_view take(std::size_t size);
  bool at_end() const { return rest_.empty(); }

 private:
  std::string_view rest_;
};

template <std::unsigned_integral... T>
void put(std::string& bytes, T... numbers) {
  const auto one = [&](auto number) {
    for (std::size_t i = 0; i < sizeof number; ++i) bytes += static_cast<char>(number >> 8 * i);
  };
  (one(numbers), ...);
}

constexpr std::size_t string_limit = 254;  // in UTF-16 units
std::size_t utf16_length(std::string_view text);
std::string encode_string(std::string_view text);  // throws MtpError, "encode"

std::vector<std::uint32_t> decode_u32_array(std::string_view bytes);  // never fails

enum class ContainerType : std::uint16_t { command = 1, data, response, event };

struct Header {
  static constexpr std::size_t size = 12;

  std::uint32_t length = 0;  // with the header
  ContainerType type{};
  std::uint16_t code = 0;
  std::uint32_t transaction_id = 0;

  static Header parse(std::string_view bytes);
  std::string encode() const;
  bool operator==(const Header&) const = default;
};

using Params = std::vector<std::uint32_t>;

// A command, a response or an event.
struct Container {
  Header header;
  Params params;
};
Container decode_params(std::string_view bytes);  // what follows the container is ignored
std::string encode_params(ContainerType type, std::uint16_t code, std::uint32_t transaction_id, const Params& params);

}  // namespace mtp
