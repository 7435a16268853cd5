#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/bytes.h"

// INDX tables: labelled entries with numbers under small tags, over several records.
namespace formats::kf8::indx {

struct Entry {
  std::string label;
  std::map<std::uint8_t, std::vector<std::uint64_t>> tags;

  std::optional<std::uint64_t> first(std::uint8_t tag) const;
};

struct Table {
  std::vector<Entry> entries;
  std::map<std::uint64_t, std::string> strings;  // that the entries name by key

  std::string string_at(std::optional<std::uint64_t> key) const;  // empty when there is none
};

using Fetch = std::function<std::optional<ByteView>(std::uint64_t record)>;
Table decode(const Fetch& fetch, std::uint64_t first_record, std::uint64_t most_entries, bool utf8);

struct TagDefinition {
  std::uint8_t tag = 0, values = 0;  // values per entry
};

struct NewEntry {
  std::string label;
  std::vector<std::pair<std::uint8_t, std::vector<std::uint64_t>>> tags;
};

// The records of a table: at most 8 tags.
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
