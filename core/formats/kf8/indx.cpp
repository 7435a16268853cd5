/*
 * Reads and writes INDX tables, which consist of a header record, data records and string records,
 * in this order. decode() takes the tag rules from the header, finds the entries of a data record
 * through the offsets at its end and reads their numbers by the rules. encode() fills data records
 * in turn, notes each in the header and completes the header last. Strings packs texts into string
 * records and gives out keys, which Table::string_at() resolves.
 */
#include "core/formats/kf8/indx.h"

#include <bit>
#include <bitset>

#include "core/formats/error.h"
#include "core/formats/text.h"

namespace formats::kf8::indx {
namespace {

constexpr std::string_view entry_count = "INDX entry count", values_per_tag = "INDX values per tag";
constexpr Limit record_count{entry_count, 4096};
constexpr Limit value_count{values_per_tag, 1024};
// Entries may share their bytes, so the limits of one entry do not bound a table.
constexpr Limit table_values{values_per_tag, 4'000'000};
// The length is written in one byte.
constexpr Limit label_length{"INDX label length", 255};
// Offsets are written in 16 bits.
constexpr Limit record_size{"INDX record size", 0xFFFF};

constexpr std::uint64_t header_size = 192;
constexpr std::uint64_t data_record_size = 61'431;  // where a new data record starts
// Stays below 0x10000 because a key has 16 bits for the place in its record.
constexpr std::uint64_t string_record_size = 0xFF00;

// Numbers are written in groups of 7 bits. The last byte has the top bit.
std::optional<std::uint64_t> read_number(ByteView bytes, std::uint64_t& at) {
  std::uint64_t value = 0;
  // Nine groups make 63 bits, so nothing is shifted out. A number that has no end by then, or runs
  // off the bytes, is absent.
  for (int i = 0; i < 9; ++i) {
    const auto byte = bytes.u8(at++);
    if (!byte) return {};
    value = value << 7 | (*byte & 0x7F);
    if (*byte & 0x80) return value;
  }
  return {};
}

// Writes the highest group first: 273 is 2 * 128 + 17 and becomes 02 91. Zero becomes the single
// byte 80.
void append_number(std::string& to, std::uint64_t value) {
  int shift = 0;
  while (value >> shift > 0x7F) shift += 7;
  for (; shift > 0; shift -= 7) to += static_cast<char>(value >> shift & 0x7F);
  to += static_cast<char>(value | 0x80);
}

ByteView fetch_table_record(const Fetch& fetch, std::uint64_t index, std::string_view label) {
  const auto record = fetch(index);
  if (!record) throw FormatError::truncated(label);
  if (!record->starts_with("INDX")) throw FormatError::missing_entry(label);
  return *record;
}

std::uint32_t header_field(ByteView record, std::uint64_t at) {
  const auto value = record.u32be(at);
  if (!value) throw FormatError::truncated("INDX header");
  return *value;
}

struct TagRule {
  // The mask picks the bits of the control byte that belong to the tag; their number times
  // `values` is how many numbers follow.
  std::uint8_t tag = 0, values = 0, mask = 0;
  bool ends_byte = false;  // no tag: what follows is in the next control byte
};

struct TagRules {
  std::uint64_t control_bytes = 0;
  std::vector<TagRule> rules;
};

TagRules read_rules(ByteView header) {
  // The header says its own length here, and the TAGX section begins right behind it.
  const std::uint64_t start = header_field(header, 4);
  if (!header.has(start, "TAGX")) throw FormatError::missing_entry("INDX TAGX section");
  const std::uint64_t length = header_field(header, start + 4), control_bytes = header_field(header, start + 8);
  // The loop below indexes the header without further checks and relies on these bounds.
  if (length < 12 || length > 4096 || start + length > header.size() || control_bytes < 1 || control_bytes > 8)
    throw FormatError::malformed("INDX TAGX section", "bad length or control byte count");
  TagRules rules{control_bytes, {}};
  // The first 12 bytes are the mark, the length and the control byte count. Each rule then takes 4
  // bytes.
  for (std::uint64_t at = start + 12; at + 4 <= start + length; at += 4)
    rules.rules.push_back({header[at], header[at + 1], header[at + 2], (header[at + 3] & 1) != 0});
  return rules;
}

// `left` is how many values the table may still hold.
Entry read_entry(ByteView record, std::uint64_t start, std::uint64_t end, const TagRules& rules, std::uint64_t& left) {
  const auto damaged = [] { return FormatError::malformed("INDX entry", "runs past its record"); };
  const auto label_size = record.u8(start);
  if (!label_size) throw damaged();
  const auto label = record.slice(start + 1, start + 1 + *label_size);
  std::uint64_t at = start + 1 + *label_size;
  const auto control = record.slice(at, at + rules.control_bytes);
  if (!label || !control) throw damaged();
  at += rules.control_bytes;

  // The control bytes tell which tags an entry has, and the values come behind in the order of the
  // rules. So one pass over the rules collects the tags and their counts, and a second reads the
  // values.
  struct Present {
    std::uint8_t tag;
    std::uint64_t count;
  };
  std::vector<Present> present;
  std::uint64_t together = 0, control_byte = 0;
  for (const auto& rule : rules.rules) {
    if (rule.ends_byte) {
      // Stopping here keeps the index within the control bytes, even when more rules follow.
      if (++control_byte == rules.control_bytes) break;
      continue;
    }
    const std::uint8_t bits = (*control)[control_byte] & rule.mask;
    if (bits == 0) continue;
    // With mask 0x0C and 2 values per tag, the bits 0x08 mean 2 times, so 4 values.
    std::uint64_t count = (bits >> std::countr_zero(rule.mask)) * std::uint64_t{rule.values};
    if (bits == rule.mask && std::popcount(rule.mask) > 1) {
      const auto number = read_number(record, at);
      if (!number) throw damaged();
      count = *number;
    }
    value_count.check(count);
    // A tag without values costs one too, because it still takes a place in `present`.
    const std::uint64_t cost = std::max<std::uint64_t>(count, 1);
    if (cost > left) throw FormatError::limit_exceeded(table_values.label);
    left -= cost;
    together += count;
    present.push_back({rule.tag, count});
  }

  Entry entry{decode_utf8(*label), {}};
  entry.values.reserve(together);
  std::bitset<256> seen;
  for (const auto& [tag, count] : present) {
    for (std::uint64_t i = 0; i < count; ++i) {
      // A value has to start before the next entry does.
      const auto value = at < end ? read_number(record, at) : std::nullopt;
      if (!value) throw damaged();
      // When a tag comes again, its first values count. The later ones are still read, as the
      // values of other tags may follow them.
      if (!seen[tag]) entry.values.emplace_back(tag, *value);
    }
    seen.set(tag);
  }
  return entry;
}

// Gives one offset more than there are entries, so that entry i reaches from offset i to offset i
// + 1, also for the last.
std::vector<std::uint64_t> entry_offsets(ByteView record, std::uint64_t count) {
  const std::uint64_t start = header_field(record, 20);
  if (!record.has(start, "IDXT")) throw FormatError::missing_entry("INDX IDXT section");
  std::vector<std::uint64_t> offsets;
  for (std::uint64_t i = 0; i < count; ++i) {
    const auto offset = record.u16be(start + 4 + 2 * i);
    if (!offset) throw FormatError::truncated("INDX IDXT");
    offsets.push_back(*offset);
  }
  offsets.push_back(std::min<std::uint64_t>(start, record.size()));  // where the last entry ends
  return offsets;
}

std::string new_record(bool is_header) {
  constexpr std::uint32_t utf8 = 65001, none = 0xFFFFFFFF;
  // Fields not set here stay zero until finish_record(), encode() or its close() fills them in.
  std::string record(header_size, '\0');
  record.replace(0, 4, "INDX");
  put_u32be(record, 4, header_size);
  put_u32be(record, 12, is_header ? 0 : 1);
  put_u32be(record, 16, is_header ? 2 : 0);
  put_u32be(record, 28, is_header ? utf8 : none);
  put_u32be(record, 32, none);
  return record;
}

// Fills up with zeros to a multiple of 4: 193 bytes become 196.
void align(std::string& record) { record.resize((record.size() + 3) / 4 * 4); }

void finish_record(std::string& record, const std::vector<std::uint64_t>& offsets) {
  // The padding must come before the size is taken, since field 20 has to point exactly at the
  // IDXT mark.
  align(record);
  put_u32be(record, 20, record.size());
  record += "IDXT";
  for (const std::uint64_t offset : offsets) {
    record_size.check(offset);
    append_u16be(record, offset);
  }
  align(record);
}

void append_label(std::string& to, std::string_view label) {
  label_length.check(label.size());
  to += static_cast<char>(label.size());
  to += label;
}

std::string encode_entry(const std::vector<TagDefinition>& tags, const NewEntry& entry) {
  // The control byte stands before the values but is known only after all tags, so the values
  // gather in a string of their own.
  std::string bytes, values;
  append_label(bytes, entry.label);
  std::uint8_t control = 0;
  int bit = 0;
  for (const auto& [tag, count, times] : tags) {
    // The bits move on even when the entry lacks the tag, so that they agree with the masks that
    // encode() writes.
    const int first_bit = std::exchange(bit, bit + times);
    const auto found = std::ranges::find(entry.tags, tag, [](const auto& pair) { return pair.first; });
    if (found == entry.tags.end()) continue;
    if (found->second.size() != count) {
      throw FormatError::malformed("INDX entry",
                                   "tag " + std::to_string(tag) + " needs " + std::to_string(count) + " values");
    }
    // After a tag said once, a tag said twice owns the bits 0x06 and sets 2 << 1 = 0x04.
    control |= times << first_bit;
    for (int i = 0; i < times; ++i)
      for (const std::uint64_t value : found->second) append_number(values, value);
  }
  bytes += static_cast<char>(control);
  return bytes += values;
}

}  // namespace

std::optional<std::uint64_t> Entry::value(std::uint8_t tag, std::size_t index) const {
  // The index counts down over the values of this tag: with 10 and 20 under tag 6, index 1 gives
  // 20.
  for (const auto& [own, value] : values)
    if (own == tag && index-- == 0) return value;
  return {};
}

std::string Table::string_at(std::optional<std::uint64_t> key) const {
  // The upper bits of a key choose the record, the lower 16 the place in it: 0x10020 is byte 0x20
  // of record 1.
  if (!key || *key >> 16 >= string_records.size()) return {};
  const ByteView record = string_records[*key >> 16];
  std::uint64_t at = *key & 0xFFFF;
  const auto length = read_number(record, at);
  const auto text = length ? record.slice(at, at + *length) : std::nullopt;
  if (!text) return {};
  return utf8 ? decode_utf8(*text) : decode_cp1252(*text);
}

Table decode(const Fetch& fetch, std::uint64_t first_record, std::uint64_t most_entries, bool utf8) {
  const Limit most{entry_count, most_entries};
  const ByteView header = fetch_table_record(fetch, first_record, "INDX header record");
  const TagRules rules = read_rules(header);
  const std::uint64_t strings = header_field(header, 52), records = header_field(header, 24);
  record_count.check(records);
  // This total serves as an early check. The loop goes by the counts of the data records and
  // checks their sum again.
  most.check(header_field(header, 36));
  record_count.check(strings);

  Table table;
  table.utf8 = utf8;
  // Shared by all entries of all records.
  std::uint64_t left = table_values.most;
  for (std::uint64_t i = 1; i <= records; ++i) {
    const ByteView record = fetch_table_record(fetch, first_record + i, "INDX data record");
    const std::uint64_t count = header_field(record, 24);
    most.check(table.entries.size() + count);
    const auto offsets = entry_offsets(record, count);
    for (std::uint64_t at = 0; at < count; ++at)
      table.entries.push_back(read_entry(record, offsets[at], offsets[at + 1], rules, left));
  }
  for (std::uint64_t i = 1; i <= strings; ++i) {
    const auto record = fetch(first_record + records + i);
    // Missing string records are no error; string_at() gives an empty text for keys into them.
    if (!record) break;
    table.string_records.push_back(*record);
  }
  return table;
}

std::vector<std::string> encode(const std::vector<TagDefinition>& tags, const std::vector<NewEntry>& entries,
                                std::vector<std::string> string_records) {
  record_count.check(string_records.size());
  std::string header = new_record(true);
  header += "TAGX";
  // The 16 bytes are the head of 12 and the closing rule of 4.
  append_u32be(header, 16 + 4 * tags.size());
  append_u32be(header, 1);
  int bit = 0;
  for (const auto& [tag, count, times] : tags) {
    // A tag gets as many bits as its times. From two times on the number is smaller than the full
    // mask: 2 times sets 2 of a possible 3.
    const int mask = ((1 << times) - 1) << std::exchange(bit, bit + times);
    header += {static_cast<char>(tag), static_cast<char>(count), static_cast<char>(mask), '\0'};
  }
  // The closing rule has no tag, just the flag that ends the control byte.
  header += {'\0', '\0', '\0', '\1'};

  std::vector<std::string> records{{}};  // the header's place
  std::vector<std::uint64_t> summaries, offsets;
  std::string record = new_record(false);
  // Finishes the current data record, starts a fresh one and adds the last label and the number of
  // entries to the header. The header's IDXT later points at these notes.
  const auto close = [&](std::string_view last_label) {
    put_u32be(record, 24, offsets.size());
    finish_record(record, offsets);
    records.push_back(std::exchange(record, new_record(false)));
    summaries.push_back(header.size());
    append_label(header, last_label);
    Limit{"INDX entries per record", 0xFFFF}.check(offsets.size());
    append_u16be(header, offsets.size());
    offsets.clear();
  };
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const std::string entry = encode_entry(tags, entries[i]);
    // Counts the two bytes per entry that IDXT will need. An entry that is too large by itself
    // still gets a record, as an empty one is not closed.
    if (!offsets.empty() && record.size() + entry.size() + 2 * offsets.size() >= data_record_size)
      close(entries[i - 1].label);
    // The offset must be taken after a possible close(), which replaces the record.
    offsets.push_back(record.size());
    record += entry;
  }
  // A table without entries has no data record at all.
  if (!offsets.empty()) close(entries.back().label);

  put_u32be(header, 24, summaries.size());
  put_u32be(header, 36, entries.size());
  put_u32be(header, 52, string_records.size());
  // Comes after the last close(), which still appends to the header.
  finish_record(header, summaries);
  records[0] = std::move(header);
  std::ranges::move(string_records, std::back_inserter(records));
  return records;
}

std::uint64_t Strings::add(std::string_view text) {
  if (const auto known = keys_.find(text); known != keys_.end()) return known->second;
  std::string entry;
  append_number(entry, text.size());
  entry += text;
  // A text longer than the limit gets a record of its own and starts at 0, so the place in a
  // record fits the 16 bits of the key.
  if (records_.empty() || records_.back().size() + entry.size() > string_record_size) records_.emplace_back();
  const std::uint64_t key = (records_.size() - 1) << 16 | records_.back().size();
  records_.back() += entry;
  keys_.emplace(text, key);
  return key;
}

std::vector<std::string> Strings::take_records() {
  // Padding goes to the end of a record and leaves the keys valid. The known keys are kept, so no
  // text should be added after this.
  for (auto& record : records_) align(record);
  return std::move(records_);
}

}  // namespace formats::kf8::indx
