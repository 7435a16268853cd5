/*
 * Opens a PalmDB file by checking its header and reading where its records begin, then cuts out
 * single records as views into the file's bytes. The two free functions work on the bytes of one
 * record and need no database.
 */
#include "core/formats/palm_db.h"

#include "core/formats/error.h"
#include "core/formats/text.h"

namespace formats::mobi {

PalmDb::PalmDb(ByteView file) : file_(file) {
  constexpr std::uint64_t header = 78;
  if (file.size() < header) throw FormatError::truncated("PalmDB header");
  if (!file.has(60, "BOOKMOBI") && !file.has(60, "TEXtREAd"))
    throw FormatError::not_container("not a PalmDB BOOKMOBI file");
  const std::uint64_t count = *file.u16be(76);
  if (count == 0) throw FormatError::missing_entry("PalmDB record 0");
  for (std::uint64_t i = 0; i < count; ++i) {
    // Entries are eight bytes apart and only the first four, the offset, are read: record 2 has
    // its entry at 78 + 16 = 94.
    const auto offset = file.u32be(header + 8 * i);
    if (!offset) throw FormatError::truncated("PalmDB record list");
    offsets_.push_back(*offset);
  }
  const std::string_view name = file.first(32).text();
  name_ = decode_cp1252(name.substr(0, name.find('\0')));
}

std::optional<ByteView> PalmDb::record(std::uint64_t index) const {
  if (index >= count()) return {};
  return file_.slice(offsets_[index], index + 1 < count() ? offsets_[index + 1] : file_.size());
}

ByteView strip_trailing_entries(ByteView record, std::uint16_t flags) {
  const auto remove = [&](std::uint64_t count) {
    record = record.first(record.size() - std::min(count, record.size()));
  };
  // The highest flag's entry stands last, so flags are taken from the top down.
  for (int flag = 15; flag > 0; --flag) {
    if (!(flags >> flag & 1)) continue;
    std::uint64_t size = 0;  // it stands at the entry's end, and its first byte has the top bit
    for (std::uint64_t i = 0; i < 4 && i < record.size(); ++i) {
      const std::uint8_t byte = record[record.size() - 1 - i];
      // Read backwards, seven bits a byte: an end of 0x81 0x05 gives 5 + (1 << 7) = 133 bytes to
      // remove, the size's own included.
      size |= static_cast<std::uint64_t>(byte & 0x7F) << 7 * i;
      if (byte & 0x80) break;
    }
    remove(size);
  }
  if (flags & 1 && !record.empty()) remove((record[record.size() - 1] & 3) + 1);
  return record;
}

bool is_marker_record(ByteView record) {
  return record.starts_with("FLIS") || record.starts_with("FCIS") || record.starts_with("FDST") ||
         record.starts_with("BOUNDARY") || record.text() == "\xE9\x8E\r\n";
}

}  // namespace formats::mobi
