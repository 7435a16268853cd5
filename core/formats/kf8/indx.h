#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/formats/bytes.h"

// INDX tables: labelled entries with numbers under small tags, over several records.
namespace formats::kf8::indx {

struct Entry {
  std::string label;
  std::vector<std::pair<std::uint8_t, std::uint64_t>> values;  // each under its tag

  std::optional<std::uint64_t> value(std::uint8_t tag, std::size_t index = 0) const;
};

struct Table {
  std::vector<Entry> entries;
  std::vector<ByteView> string_records;  // borrowed from the file
  bool utf8 = true;

  // The string that an entry names by its key. Empty when there is none.
  std::string string_at(std::optional<std::uint64_t> key) const;
};

// The records that it gives must outlive the table.
using Fetch = std::function<std::optional<ByteView>(std::uint64_t record)>;
Table decode(const Fetch& fetch, std::uint64_t first_record, std::uint64_t most_entries, bool utf8);

struct TagDefinition {
  std::uint8_t tag = 0, values = 0;
  std::uint8_t times = 1;  // that each entry says the values
};

struct NewEntry {
  std::string label;
  std::vector<std::pair<std::uint8_t, std::vector<std::uint64_t>>> tags;
};

// The records of a table. The times of all tags together are 8 at most.
std::vector<std::string> encode(const std::vector<TagDefinition>& tags, const std::vector<NewEntry>& entries,
                                std::vector<std::string> string_records);

// Collects the strings of one table, each once.
class Strings {
 public:
  std::uint64_t add(std::string_view text);  // its key
  std::vector<std::string> take_records();

 private:
  std::vector<std::string> records_;
  std::map<std::string, std::uint64_t, std::less<>> keys_;
};

}  // namespace formats::kf8::indx
