/*
 * Decodes an index table made from the input and looks up strings by the values of its entries.
 * The records start either empty or as a sound table, and are then added to or damaged byte by
 * byte.
 */
#include "core/formats/kf8/indx.h"

#include "core/formats/error.h"
#include "tests/fuzz/mobi_input.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  Input input(data, size);
  std::vector<std::string> records;
  if (input.byte() % 2) records = fuzzed_table(input);
  while (input.has_more()) {
    // The test for no records comes first, as the other branch takes a remainder by their number.
    if (records.empty() || input.byte() % 4 == 0) {
      records.push_back("INDX" + std::string(input.text()));
    } else {
      auto& record = records[input.byte() % records.size()];
      if (!record.empty()) record[input.byte() % record.size()] = static_cast<char>(input.byte());
    }
  }
  const auto fetch = [&](std::uint64_t index) {
    return index < records.size() ? std::optional<formats::ByteView>(records[index]) : std::nullopt;
  };
  try {
    const auto table = formats::kf8::indx::decode(fetch, 0, 10'000, size % 2);
    for (const auto& entry : table.entries) table.string_at(entry.value(3));
  } catch (const formats::FormatError&) {}
  return 0;
}
