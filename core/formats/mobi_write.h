#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/formats/mobi.h"

// Changes the metadata of a MOBI or AZW3 file and nothing else of it.
namespace formats::mobi {

// Without `value` every record of the type goes; with it, it takes their place, or joins them when `keeps_others`.
struct ExthEdit {
  std::uint32_t type = 0;
  std::optional<std::string> value;
  bool keeps_others = false;
};

struct HeaderExth {
  std::vector<ExthRecord> records;
  std::uint64_t header = 0;  // number of the record that holds them
};

std::vector<HeaderExth> read_exth(ByteView file);  // of record 0, then of the KF8 header if there is another
std::string rewrite_exth(ByteView file, const std::vector<ExthEdit>& edits);

std::string encode_exth(const std::vector<ExthRecord>& records);  // the block, with its padding

}  // namespace formats::mobi
