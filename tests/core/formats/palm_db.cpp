/*
 * Checks how a PalmDB container is split into records and what is taken off or passed over in
 * them. PalmDb refuses a file whose header or list is incomplete, but a bad offset costs only the
 * records it touches. strip_trailing_entries and is_marker_record then work on the bytes of a
 * single record.
 */
#include "core/formats/palm_db.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/mobi_maker.h"

using namespace formats::mobi;

TEST(PalmDb, GivesTheRecordsWhoseRangeIsSound) {
  // palm_file cuts the name after 32 bytes, so \x81 is its last one; it stands for no letter and
  // is read as U+FFFD.
  std::string file = palm_file({"first", "second", "third"}, std::string(31, 'n') + '\x81' + "more");
  {
    const PalmDb database(file);
    EXPECT_EQ(database.name(), std::string(31, 'n') + "\uFFFD");
    EXPECT_EQ(database.record(1)->text(), "second");
    EXPECT_EQ(database.record(2)->text(), "third");
    EXPECT_FALSE(database.record(3));
  }
  // A record ends where the next one starts. Record 0 would now end before its start and is
  // refused, while record 1 runs from 10 to the third record and is still given.
  formats::put_u32be(file, 78 + 8, 10);  // the second record starts before the first
  const PalmDb database(file);
  EXPECT_FALSE(database.record(0));
  EXPECT_TRUE(database.record(1));
  // Beyond the file, this offset spoils both the end of record 1 and the start of record 2.
  formats::put_u32be(file, 78 + 16, 0xFFFFFFFF);
  EXPECT_FALSE(PalmDb(file).record(1));
  EXPECT_FALSE(PalmDb(file).record(2));
}

TEST(PalmDb, NamesWhatIsDamaged) {
  const std::string file = palm_file({"a"}), no_record = palm_file({});
  // The braces matter: `PalmDb(bytes);` would declare a variable named bytes instead of reading
  // the file.
  const auto error = [](std::string_view bytes) { return error_of([&] { PalmDb{bytes}; }); };
  EXPECT_EQ(error(file.substr(0, 77)), "truncated input: PalmDB header");
  EXPECT_EQ(error(std::string(100, 'x')), "not a valid container: not a PalmDB BOOKMOBI file");
  EXPECT_EQ(error(no_record), "required entry missing: PalmDB record 0");
  // 81 bytes hold the header of 78 and only 3 of the 8 bytes of the first list entry.
  EXPECT_EQ(error(file.substr(0, 81)), "truncated input: PalmDB record list");
}

TEST(PalmDb, StripsWhatFollowsTheText) {
  struct Case {
    std::string_view record;
    std::uint16_t flags;
    std::string_view text;
  };
  // Each flag above bit 0 stands for one entry at the end, whose size includes its own size bytes:
  // \x83 is 3. Bit 0 is handled last: the low two bits of the final byte, plus one, give the bytes
  // to drop, so \1 drops 2.
  for (const auto& [record, flags, text] : {
           Case{"text", 0, "text"},
           Case{"text\1\2\1xx\x83", 3, "text\1"},   // an entry of 3 bytes, then 2 of a split character
           Case{"text.\x82.\x82", 0x8002, "text"},  // two entries
           Case{"text\x7F\x7F\x7F\x7F", 2, ""},     // larger than the record
           Case{"", 0xFFFF, ""},
       })
    EXPECT_EQ(strip_trailing_entries(record, flags).text(), text) << record;
  // Sizes are read backwards, 7 bits a byte, up to a byte with the high bit: 2 * 128 + 0x2C = 300.
  const std::string long_entry = "text" + std::string(298, '.') + "\x82\x2C";  // 300 bytes
  EXPECT_EQ(strip_trailing_entries(long_entry, 2).text(), "text");
}

TEST(PalmDb, KnowsTheRecordsThatAreNoImages) {
  for (const std::string_view marker : {"FLIS", "FCIS...", "FDST", "BOUNDARY", "\xE9\x8E\r\n"})
    EXPECT_TRUE(is_marker_record(marker)) << marker;
  // The last marker counts only as a whole record, so one byte more makes it no marker, whereas
  // FCIS may be followed by others.
  for (const std::string_view image : {"FLI", "BOUNDAR", "\xE9\x8E\r\nx", "\xFF\xD8\xFF", ""})
    EXPECT_FALSE(is_marker_record(image)) << image;
}
