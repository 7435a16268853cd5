/*
 * Turns fuzzer input into books and index tables that are sound enough to get past the first
 * checks of a reader. Both functions draw their choices from an Input in turn, so adding or moving
 * a draw changes what a saved input means. Once the input is used up, the remaining draws give
 * zeros and empty texts.
 */
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/kf8/indx.h"
#include "core/formats/palmdoc.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/fuzz/input.h"

// A table whose entries have the tags that books use.
inline std::vector<std::string> fuzzed_table(Input& input) {
  std::vector<formats::kf8::indx::NewEntry> entries;
  for (int i = input.byte() % 8; i > 0; --i) {
    formats::kf8::indx::NewEntry entry{std::to_string(input.byte()), {}};
    for (const std::uint8_t tag : {1, 3, 4, 21}) entry.tags.push_back({tag, {input.byte()}});
    entry.tags.push_back({6, {input.byte(), input.byte()}});
    entries.push_back(std::move(entry));
  }
  formats::kf8::indx::Strings strings;
  strings.add(input.text());
  // The list pairs a tag with its number of values and has to fit the entries above: one value for
  // 1, 3, 4 and 21, two for 6.
  return formats::kf8::indx::encode({{1, 1}, {3, 1}, {4, 1}, {21, 1}, {6, 2}}, entries, strings.take_records());
}

// A book of sound pieces with damage in some places: random bytes alone would never get far.
inline std::string fuzzed_mobi(Input input) {
  MobiHeader header;
  header.version = input.byte() % 2 ? 8 : 6;
  header.compression = input.byte() % 4;
  header.text_records = input.byte() % 4;
  header.flags = input.byte() % 8;
  header.encoding = input.byte() % 2 ? 1252 : 65001;
  for (int i = input.byte() % 8; i > 0; --i) {
    // 121 stands here twice and so comes up about twice as often as any other type.
    constexpr std::uint32_t types[] = {100, 103, 104, 105, 113, 121, 121, 201, 202, 203, 501, 503, 504, 524};
    const std::uint32_t type = types[input.byte() % std::size(types)];
    // These types get a number as their value, the others a text.
    const bool is_number = type == 121 || (type > 200 && type < 204);
    header.exth.push_back({type, is_number ? number(input.byte()) : std::string(input.text())});
  }
  header.name = input.text();
  std::vector<std::string> records = {header.record()};
  // Overwrites fields of the finished header with 0 to 15, small enough to often name a record
  // that exists.
  for (const int at : {108, 192, 244, 248, 252}) formats::put_u32be(records[0], at, input.byte() % 16);
  // Each round takes at least one byte, so the loop ends. A table may add several records at once
  // and pass 40.
  while (input.has_more() && records.size() < 40) {
    const int kind = input.byte() % 8;
    if (kind < 2) records.emplace_back(input.text());
    if (kind == 2) records.push_back(formats::palmdoc::compress(input.text()));
    if (kind == 3) records.push_back("FDST" + number(12) + number(input.byte()) + std::string(input.text()));
    if (kind == 4) std::ranges::copy(fuzzed_table(input), std::back_inserter(records));
    if (kind == 5) records.push_back("GIF89a" + std::string(input.text()));
    if (kind == 6) {
      // The first record was made before this, so it keeps its version, and the book can hold a
      // version 6 header followed by one of version 8.
      header.version = 8;
      records.push_back(header.record());
    }
    // An empty record has no byte to damage, and the remainder below would divide by zero.
    if (kind == 7 && !records.back().empty()) {
      auto& record = records.back();
      record[(input.byte() << 8 | input.byte()) % record.size()] = static_cast<char>(input.byte());
    }
  }
  std::string file = palm_file(records);
  // If the loop used up the input, the byte is 0 and the file stays whole. It can be halved only
  // when the loop stopped at the limit of records.
  if (input.byte() % 8 == 1) file.resize(file.size() / 2);
  return file;
}
