/*
 * Tests the INDX tables of KF8 books in both directions: tables are encoded, decoded and compared,
 * and others are altered byte by byte to see which error they cause. A table is a list of records,
 * with a header that holds the tag rules, then records of entries, then records of strings that
 * entries refer to by key. The decoder gets records through a callback, which the helper here
 * serves from a vector. Several cases concern small input that would unfold into a huge table.
 */
#include "core/formats/kf8/indx.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"

using namespace formats;
using namespace formats::kf8::indx;
using namespace std::string_literals;

namespace {

Table decode_all(const std::vector<std::string>& records, std::uint64_t most = 100'000) {
  // An index past the end gives no record, which is how the tests for missing records work.
  const auto fetch = [&](std::uint64_t index) {
    return index < records.size() ? std::optional<ByteView>(records[index]) : std::nullopt;
  };
  return decode(fetch, 0, most, true);
}

std::string error(const std::vector<std::string>& records, std::uint64_t most = 100'000) {
  return error_of([&] { decode_all(records, most); });
}

// A table of one record in which every second entry is this one, at the same place. The others are empty.
std::vector<std::string> crafted(std::string_view rules, int control_bytes, std::string_view entry, int count = 1) {
  // The encoder supplies sound headers, and only the rules, the entries and the numbers that
  // depend on them are replaced.
  auto records = encode({}, {{"", {}}}, {});
  std::string header = records[0].substr(0, 192) + "TAGX";
  // The 12 are the TAGX mark, this length and the number of control bytes, 4 bytes each.
  append_u32be(header, 12 + rules.size());
  append_u32be(header, control_bytes);
  header += rules;
  put_u32be(header, 36, count);
  std::string& data = records[1];
  // The two zeros form the empty entry: a label of length 0 and a control byte without bits.
  data = data.substr(0, 192).append(entry).append(count > 1 ? 2 : 0, '\0');
  put_u32be(data, 20, data.size());
  put_u32be(data, 24, count);
  data += "IDXT";
  // Positions may repeat, so thousands of entries share the same few bytes at 192 and cost 2 bytes
  // each.
  for (int i = 0; i < count; ++i) append_u16be(data, i % 2 == 0 ? 192 : 192 + entry.size());
  return {header, data};
}

}  // namespace

TEST(Indx, GivesBackWhatWasWritten) {
  Strings strings;
  std::vector<NewEntry> entries;
  for (std::uint64_t i = 0; i < 9000; ++i) {  // more than a record holds
    // The fourth power reaches about 6.6 * 10^15, so values wider than 32 bits are tested too.
    NewEntry entry{std::to_string(i), {{6, {i * i * i * i, i % 128}}}};
    if (i % 3 == 0) entry.tags.push_back({1, {strings.add("string " + std::to_string(i % 100))}});
    entries.push_back(std::move(entry));
  }
  // Longer than 65,536 bytes, to check that the key of the string after it still leads to the
  // right place.
  strings.add(std::string(70'000, 'x'));
  const auto last = strings.add("behind the long one");
  const auto records = encode({{1, 1}, {6, 2}}, entries, strings.take_records());
  const Table table = decode_all(records);
  // What remains without the header and the string records are the entry records. There must be
  // several, or the split between them would go untested.
  EXPECT_GT(records.size() - 1 - table.string_records.size(), 1u);
  ASSERT_EQ(table.entries.size(), entries.size());
  for (std::uint64_t i = 0; i < entries.size(); ++i) {
    const auto& entry = table.entries[i];
    ASSERT_EQ(entry.label, entries[i].label);
    ASSERT_EQ(entry.value(6, 0), i * i * i * i);
    ASSERT_EQ(entry.value(6, 1), i % 128);
    // Entries without tag 1 have no key, and looking that up gives an empty string.
    ASSERT_EQ(table.string_at(entry.value(1)), i % 3 == 0 ? "string " + std::to_string(i % 100) : "");
  }
  EXPECT_EQ(table.string_at(last), "behind the long one");
  EXPECT_EQ(error(records, 8999), "input exceeds safety limit: INDX entry count");
  EXPECT_TRUE(decode_all(encode({{1, 1}}, {}, {})).entries.empty());
}

TEST(Indx, IsLaidOutAsAKindleReadsIt) {
  const auto records = encode({{1, 1, 2}, {6, 2, 2}}, {{"a", {{1, {1}}, {6, {5, 300}}}}}, {});
  const auto numbers = [&](int record) {
    std::vector<std::uint32_t> found;
    for (const int at : {8, 12, 16, 28, 32}) found.push_back(*ByteView(records[record]).u32be(at));
    return found;
  };
  constexpr std::uint32_t none = 0xFFFFFFFF;
  EXPECT_EQ(numbers(0), (std::vector<std::uint32_t>{0, 0, 2, 65001, none}));
  EXPECT_EQ(numbers(1), (std::vector<std::uint32_t>{0, 1, 0, none, none}));
  // The length 0x18 is 12 plus three rules of 4 bytes, the last of which marks the end. Tag 1 has
  // the control bits 0x03 and tag 6 the bits 0x0C.
  EXPECT_EQ(records[0].substr(192, 24), "TAGX\0\0\0\x18\0\0\0\1\1\1\x03\0\6\2\x0C\0\0\0\0\1"s);
  // After the label comes the control byte 0x0A, which holds a 2 for both tags, so their values
  // are written twice. Numbers go 7 bits at a time with the top bit on the last byte: 300 is 2 *
  // 128 + 44, hence 02 AC.
  EXPECT_EQ(records[1].substr(192, 12), "\1a\x0A\x81\x81\x85\2\xAC\x85\2\xAC\0"s);
  EXPECT_EQ(decode_all(records).entries[0].value(6, 1), 300);
}

TEST(Indx, CountsTheValuesOfATag) {
  struct Case {
    std::string entry;
    std::vector<std::uint64_t> values;
  };
  // One tag with two bits and two values per entry.
  for (const auto& [entry, values] : {
           Case{"\0\0"s, {}}, Case{"\0\1\x81\x82"s, {1, 2}}, Case{"\0\2\x81\x82\x83\x84"s, {1, 2, 3, 4}},
           Case{"\0\3\x83\x81\x02\x80\x83"s, {1, 256, 3}},  // the number stands before them
       }) {
    const auto records = crafted("\x05\2\3\0\0\0\0\1"s, 1, entry);
    const Table table = decode_all(records);
    std::vector<std::uint64_t> found;
    for (const auto& [tag, value] : table.entries[0].values) found.push_back(value);
    EXPECT_EQ(found, values);
  }
  // 08 81 announces 8 * 128 + 1 = 1025 values and is refused for that number, although no values
  // follow. The next two run out of bytes: one value of a pair, and a label of 127 bytes with one
  // present.
  EXPECT_EQ(error(crafted("\x05\2\3\0"s, 1, "\0\3\x08\x81"s)), "input exceeds safety limit: INDX values per tag");
  EXPECT_EQ(error(crafted("\x05\2\3\0"s, 1, "\0\1\x81"s)), "malformed INDX entry: runs past its record");
  EXPECT_EQ(error(crafted("\x05\2\3\0"s, 1, "\x7Fx")), "malformed INDX entry: runs past its record");
}

TEST(Indx, RefusesATableThatRepeatsItsBytes) {
  const std::string values(1024, '\x81');
  // Half of the 30,000 entries point at the same 1024 values. That would make over 15 million
  // values from about 60 KB, so the sum over the table has to be limited.
  const auto records = crafted("\1\1\3\0"s, 1, "\0\3\x08\x80"s + values, 30'000);
  EXPECT_EQ(error(records), "input exceeds safety limit: INDX values per tag");
  std::string rules;  // tags without values cost memory too
  // All the rules share one control bit, so a single byte switches on 250 tags. With 20,000 such
  // entries that makes 5 million.
  for (int tag = 0; tag < 250; ++tag) rules += {static_cast<char>(tag), '\0', '\1', '\0'};
  EXPECT_EQ(error(crafted(rules, 1, "\0\1"s, 40'000)), "input exceeds safety limit: INDX values per tag");
}

TEST(Indx, ReadsStringsAsFarAsTheyGo) {
  Table table;
  const std::string record =
      "\x83"
      "abc\x80\x90 too short"s;
  table.string_records = {record};
  EXPECT_EQ(table.string_at(0), "abc");
  // Key 4 is a string of length 0. Key 5 announces 16 bytes where only 10 remain, and the others
  // lie beyond the record. None of them is an error.
  for (const std::uint64_t key : {4, 5, 100, 1 << 16}) EXPECT_EQ(table.string_at(key), "") << key;
  EXPECT_EQ(table.string_at({}), "");
}

TEST(Indx, NamesWhatIsDamaged) {
  const auto sound = encode({{1, 1}}, {{"x", {{1, {5}}}}}, {});
  // Copies the sound table and overwrites one 32-bit number, so the error can only come from that
  // field.
  const auto changed = [&](int record, std::uint64_t at, std::uint32_t value) {
    auto records = sound;
    put_u32be(records[record], at, value);
    return error(records);
  };
  EXPECT_EQ(error({}), "truncated input: INDX header record");
  EXPECT_EQ(error({"none"}), "required entry missing: INDX header record");
  EXPECT_EQ(changed(0, 4, 0xFFFFFFFF), "required entry missing: INDX TAGX section");
  // 196 holds the length of the TAGX section, which cannot be less than its fixed 12 bytes.
  EXPECT_EQ(changed(0, 196, 11), "malformed INDX TAGX section: bad length or control byte count");
  EXPECT_EQ(changed(0, 200, 9), "malformed INDX TAGX section: bad length or control byte count");
  // This field tells how many entry records follow. 4097 is refused at once, while 2 is accepted
  // until the second record turns out to be missing.
  EXPECT_EQ(changed(0, 24, 4097), "input exceeds safety limit: INDX entry count");
  EXPECT_EQ(changed(0, 24, 2), "truncated input: INDX data record");
  EXPECT_EQ(changed(1, 20, 0), "required entry missing: INDX IDXT section");
  EXPECT_EQ(changed(1, 24, 100), "truncated input: INDX IDXT");

  EXPECT_EQ(error_of([] { encode({{1, 2}}, {{"", {{1, {5}}}}}, {}); }), "malformed INDX entry: tag 1 needs 2 values");
  // A label's length is stored in one byte, so 255 is the most it can have.
  EXPECT_EQ(error_of([] { encode({}, {{std::string(256, 'x'), {}}}, {}); }),
            "input exceeds safety limit: INDX label length");
}
