/*
 * Builds MOBI files in memory in which single fields can be made wrong on purpose. MobiHeader
 * collects the values of a header record and record() writes them at their fixed offsets,
 * big-endian; palm_file then sets a list of such strings behind a PalmDB header and its record
 * list. Nothing is checked on the way, so contradictory values reach the file as they are.
 */
#pragma once
#include <string>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_write.h"

// MOBI files put together record by record, sound or not.
inline std::string palm_file(const std::vector<std::string>& records, std::string_view name = "palm name") {
  // A name of 32 bytes or more is cut and leaves no closing zero; a shorter one is filled up with
  // zeros by the resize.
  std::string file(name.substr(0, 32));
  file.resize(60);
  file += "BOOKMOBI";
  file.resize(76);
  formats::append_u16be(file, records.size());
  // The data follows the list at once, at 8 bytes for each entry: with three records the first
  // starts at 78 + 24 = 102.
  std::uint64_t offset = 78 + 8 * records.size();
  for (const auto& record : records) {
    formats::append_u32be(file, offset);
    formats::append_u32be(file, 0);
    offset += record.size();
  }
  for (const auto& record : records) file += record;
  return file;
}

struct MobiHeader {
  std::uint32_t version = 6, encoding = formats::mobi::utf8, text_length = 0, first_image = formats::mobi::none;
  std::uint32_t toc = formats::mobi::none, flows = formats::mobi::none, flags = 0;
  std::uint16_t compression = 1, encryption = 0, text_records = 0;
  std::vector<formats::mobi::ExthRecord> exth;
  std::string name;

  std::string record() const {
    constexpr std::uint32_t size = 256;
    std::string bytes(size, '\0');
    formats::put_u32be(bytes, 0, compression << 16);
    formats::put_u32be(bytes, 4, text_length);
    formats::put_u32be(bytes, 8, text_records << 16 | 4096);
    formats::put_u32be(bytes, 12, encryption << 16);
    bytes.replace(16, 4, "MOBI");
    formats::put_u32be(bytes, 20, size - 16);
    formats::put_u32be(bytes, 28, encoding);
    formats::put_u32be(bytes, 36, version);
    formats::put_u32be(bytes, 108, first_image);
    formats::put_u32be(bytes, 192, flows);
    formats::put_u32be(bytes, 240, flags);
    for (const int at : {244, 248, 252}) formats::put_u32be(bytes, at, formats::mobi::none);
    // Has to follow the loop, which has just put `none` at 244 as well.
    formats::put_u32be(bytes, 244, toc);
    if (!exth.empty()) {
      formats::put_u32be(bytes, 128, 0x40);
      bytes += formats::mobi::encode_exth(exth);
    }
    // Read only after the EXTH block was added, because the name stands right behind it: at 256
    // without a block.
    formats::put_u32be(bytes, 84, bytes.size());
    formats::put_u32be(bytes, 88, name.size());
    return bytes + name;
  }
};

inline std::string number(std::uint32_t value) {
  std::string bytes;
  formats::append_u32be(bytes, value);
  return bytes;
}
