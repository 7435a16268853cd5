/*
 * Turns bytes into MTP's numbers, strings, arrays and containers and back, with the lowest byte
 * first. Each read of a Cursor ends in take(), the one place that moves forward, and it throws
 * when too little is left. Header::parse checks type and length before decode_params relies on
 * them to read the parameters; encode_params is the way back.
 */
#include "core/mtp/container.h"

#include "core/formats/text.h"

namespace mtp {
namespace {

std::size_t param_limit(ContainerType type) { return type == ContainerType::event ? 3 : 5; }
std::string too_many(std::size_t params) { return std::to_string(params) + " parameters (max 5)"; }

MtpError short_container(std::size_t size) {
  return MtpError::protocol("short container: " + std::to_string(size) + " bytes");
}
MtpError bad_type(ContainerType type) {
  return MtpError::protocol("container type " + hex(std::to_underlying(type)) + " is invalid");
}

}  // namespace

std::string_view Cursor::take(std::size_t size) {
  if (size > rest_.size()) throw MtpError::protocol("truncated dataset");
  return std::exchange(rest_, rest_.substr(size)).substr(0, size);
}

std::uint64_t Cursor::number(std::size_t width) {
  const std::string_view bytes = take(width);
  // The lowest byte comes first, so the loop starts at the last: 34 12 gives 0x12, then 0x1234.
  std::uint64_t value = 0;
  while (width-- > 0) value = value << 8 | static_cast<std::uint8_t>(bytes[width]);
  return value;
}

std::size_t Cursor::count(std::size_t width) {
  const std::size_t claimed = number<std::uint32_t>();
  // Bounds the memory that a false count can ask for: a claim of 1000 two-byte values with 6 bytes
  // left becomes 3.
  return std::min(claimed, rest_.size() / width);
}

std::string Cursor::string() {
  const std::size_t claimed = number<std::uint8_t>();
  // The count is in UTF-16 units and takes in the closing zero, which the next line cuts off with
  // whatever follows it.
  std::string text = formats::decode_utf16(take(2 * std::min(claimed, rest_.size() / 2)), false);
  return text.substr(0, text.find('\0'));
}

std::size_t utf16_length(std::string_view text) { return formats::encode_utf16(text).size(); }

std::string encode_string(std::string_view text) {
  std::u16string units = formats::encode_utf16(text);
  // With its closing zero the longest name has 255 units, the most that the count byte holds.
  // Empty text becomes a lone zero byte without a terminator.
  if (units.size() > string_limit) throw MtpError::encode("name longer than 254 UTF-16 units");
  if (!units.empty()) units += u'\0';
  std::string bytes(1, static_cast<char>(units.size()));
  for (const std::uint16_t unit : units) put(bytes, unit);
  return bytes;
}

std::vector<std::uint32_t> decode_u32_array(std::string_view bytes) {
  // Without a whole count there is no array; from 4 bytes on, neither the count nor the cut array
  // can run past the end.
  if (bytes.size() < 4) return {};
  return Cursor(bytes).array<std::uint32_t>();
}

Header Header::parse(std::string_view bytes) {
  if (bytes.size() < size) throw short_container(bytes.size());
  Cursor in(bytes);
  const Header header{in.number<std::uint32_t>(), ContainerType{in.number<std::uint16_t>()}, in.number<std::uint16_t>(),
                      in.number<std::uint32_t>()};
  if (header.type < ContainerType::command || header.type > ContainerType::event) throw bad_type(header.type);
  if (header.length < size)
    throw MtpError::protocol("container length " + std::to_string(header.length) + " is smaller than the header");
  return header;
}

std::string Header::encode() const {
  std::string bytes;
  put(bytes, length, std::to_underlying(type), code, transaction_id);
  return bytes;
}

Container decode_params(std::string_view bytes) {
  const Header header = Header::parse(bytes);
  // The payload of a data container is no list of parameters.
  if (header.type == ContainerType::data) throw bad_type(header.type);
  if (bytes.size() < header.length) throw short_container(bytes.size());
  if (header.length % 4 != 0) throw MtpError::protocol("parameter bytes not a multiple of 4");
  // A length of 20 leaves 8 bytes after the header, so 2 parameters.
  const std::size_t count = (header.length - Header::size) / 4;
  if (count > param_limit(header.type)) throw MtpError::protocol(too_many(count));
  Cursor in(bytes.substr(Header::size));
  Params params(count);
  for (std::uint32_t& param : params) param = in.number<std::uint32_t>();
  return {header, params};
}

std::string encode_params(ContainerType type, std::uint16_t code, std::uint32_t transaction_id, const Params& params) {
  if (params.size() > param_limit(type)) throw MtpError::encode(too_many(params.size()));
  const auto length = static_cast<std::uint32_t>(Header::size + 4 * params.size());
  std::string bytes = Header{length, type, code, transaction_id}.encode();
  for (const std::uint32_t param : params) put(bytes, param);
  return bytes;
}

}  // namespace mtp
