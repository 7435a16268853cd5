/*
 * Decodes the datasets in which a device describes itself, its storages and its objects, and
 * encodes the ObjectInfo for a new object. The fixed datasets have no tags, so their parsers read
 * or skip the fields in order, and one missing skip would shift all that follow. Strings at their
 * end may be absent and then stay empty. A property list carries a type with each value, which
 * read_value decodes.
 */
#include "core/mtp/datasets.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/mtp/container.h"

namespace mtp {
namespace {

using std::uint16_t, std::uint32_t, std::uint64_t;

constexpr std::size_t picture_fields_size = 26;  // of an ObjectInfo: thumbnail, width, height, depth

decltype(PropElement::value) read_value(Cursor& in) {
  constexpr uint16_t string_type = 0xFFFF, array_flag = 0x4000, last_integer_type = 0x000A;
  const auto type = in.number<uint16_t>();
  // Tested first, because 0xFFFF has the array bit set too.
  if (type == string_type) return in.string();
  const int scalar = type & ~array_flag;  // signed and unsigned in turn, each pair twice as wide
  if (scalar == 0 || scalar > last_integer_type) throw MtpError::protocol("unknown data type");
  // Types 1 and 2 give 1 byte, 5 and 6 give 4, 9 and 10 give 16.
  const std::size_t width = 1u << (scalar - 1) / 2;
  if (type & array_flag) {
    // Arrays are stepped over, so that the next element is still found.
    in.take(in.count(width) * width);
    return {};
  }
  const uint64_t value = in.number(std::min<std::size_t>(width, 8));
  // Of 16 bytes the upper 8 must be zero. Narrower odd types are signed, and a set top bit means a
  // negative number: type 1 with 0xFF gives 255 >> 7 = 1, so no value.
  const bool is_outside = width > 8 ? in.number<uint64_t>() != 0 : scalar % 2 == 1 && value >> (8 * width - 1);
  if (is_outside) return {};
  return value;
}

}  // namespace

DeviceInfo DeviceInfo::parse(std::string_view bytes) {
  Cursor in(bytes);
  DeviceInfo info;
  in.take(8);  // versions of the standard and its extension
  info.vendor_extension_desc = in.string();
  in.take(2);  // functional mode
  info.operations = in.array<uint16_t>();
  in.array<uint16_t>();  // events
  info.device_properties = in.array<uint16_t>();
  in.array<uint16_t>();  // capture formats
  info.playback_formats = in.array<uint16_t>();
  for (std::string* text : {&info.manufacturer, &info.model, &info.device_version, &info.serial_number})
    *text = in.optional_string();
  return info;
}

bool DeviceInfo::supports(Operation operation) const { return std::ranges::count(operations, operation); }

StorageInfo StorageInfo::parse(std::string_view bytes) {
  Cursor in(bytes);
  // Braces evaluate from left to right, so this order must match both the bytes and the members.
  return {in.number<uint16_t>(), in.number<uint16_t>(), in.number<uint16_t>(), in.number<uint64_t>(),
          in.number<uint64_t>(), in.number<uint32_t>(), in.optional_string(),  in.optional_string()};
}

ObjectInfo ObjectInfo::parse(std::string_view bytes) {
  Cursor in(bytes);
  ObjectInfo info{.storage_id = in.number<uint32_t>(), .format = in.number<uint16_t>()};
  in.take(2);  // protection
  info.compressed_size = in.number<uint32_t>();
  in.take(picture_fields_size);
  info.parent = in.number<uint32_t>();
  in.take(10);  // kind of folder, sequence number
  info.filename = in.optional_string();
  in.optional_string();  // capture date
  info.modification_date = in.optional_string();
  return info;
}

std::string ObjectInfo::encode() const {
  const uint16_t association_type = format == format::folder ? 1 : 0;
  std::string bytes;
  put(bytes, storage_id, format, uint16_t{}, compressed_size);
  bytes.append(picture_fields_size, '\0');
  put(bytes, parent, association_type, uint32_t{}, uint32_t{});
  // The capture date and the last string go out empty; ObjectInfo::parse stops before the last.
  return bytes + encode_string(filename) + encode_string("") + encode_string(modification_date) + encode_string("");
}

std::optional<std::vector<PropElement>> parse_prop_list(std::string_view bytes) {
  Cursor in(bytes);
  std::vector<PropElement> elements;
  const bool is_read = core::attempt([&] {
    // Elements differ in size, so the count cannot be checked beforehand. Too high a count runs
    // out of data, too low a one leaves bytes over, and either way the whole list is dropped.
    for (auto left = in.number<uint32_t>(); left > 0; --left)
      elements.push_back({in.number<uint32_t>(), in.number<uint16_t>(), read_value(in)});
  });
  if (!is_read || !in.at_end()) return {};
  return elements;
}

uint16_t format_code_for(std::string_view name, std::span<const uint16_t> playback_formats) {
  constexpr std::pair<std::string_view, uint16_t> codes[] = {
      {".txt", format::text}, {".jpg", format::jpeg}, {".jpeg", format::jpeg}, {".png", format::png}};
  const std::string folded = core::lower_ascii(name);
  // A format is named only if the device lists it: "A.JPG" gives jpeg there, and undefined on a
  // device without it.
  for (const auto& [ending, code] : codes)
    if (folded.ends_with(ending) && std::ranges::count(playback_formats, code)) return code;
  return format::undefined;
}

}  // namespace mtp
