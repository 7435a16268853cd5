/*
 * Writes small KF8 books and looks at the bytes that result. A test changes small_book, calls
 * write, and then follows the record numbers in record 0 to the tables and marks they name, using
 * field and table. Some results also go through the readers, to show that both sides agree. Books
 * that break a limit or name something missing must be refused with an exact message.
 */
#include "core/formats/kf8/write.h"

#include <gtest/gtest.h>

#include "core/formats/kf8/indx.h"
#include "core/formats/kf8/read.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_write.h"
#include "core/formats/palm_db.h"
#include "tests/core/formats/error_of.h"

using namespace formats;
using namespace formats::kf8;

namespace {

// The stored text is skeleton and then fragment, "abx", while a reader shows "axb" because the
// insert offset is 1.
NewBook small_book() {
  NewBook book;
  book.metadata.title = "Title: two";
  book.parts = {{"ab", "x", 1}};
  return book;
}

std::string error(const NewBook& book) {
  return error_of([&] { write(book, {}); });
}

// The number that record 0 holds there.
std::uint32_t field(std::string_view file, std::uint64_t at) { return *mobi::PalmDb(file).record(0)->u32be(at); }

indx::Table table(const mobi::PalmDb& database, std::uint64_t record) {
  return indx::decode([&](std::uint64_t index) { return database.record(index); }, record, 10'000, true);
}

}  // namespace

TEST(Kf8Write, LaysOutASmallBook) {
  const std::string file = write(small_book(), {});
  const mobi::PalmDb database(file);
  EXPECT_EQ(database.name(), "Title__two");
  EXPECT_EQ(ByteView(file).u32be(36), 0x6955B900u);
  EXPECT_EQ(ByteView(file).u32be(68), 2 * database.count() - 1);
  // The records begin behind the 78-byte PalmDB header, 8 bytes for each record and 2 bytes of
  // padding.
  EXPECT_EQ(database.offsets()[0], 80 + 8 * database.count());
  EXPECT_EQ(field(file, 4), 3u);
  // Two 16-bit numbers share this field: one text record, and 4096 bytes of text as the most a
  // record takes.
  EXPECT_EQ(field(file, 8), 1u << 16 | 4096);
  EXPECT_EQ(field(file, 108), mobi::none);
  EXPECT_EQ(field(file, 244), mobi::none);
  // The last byte tells how many bytes of a split character are repeated at the end of the record,
  // here none.
  EXPECT_EQ(database.record(1)->text(), std::string_view("abx\0", 4));

  const auto fragments = table(database, field(file, 248)), skeletons = table(database, field(file, 252));
  EXPECT_EQ(fragments.entries[0].label, "0000000001");
  EXPECT_EQ(fragments.entries[0].value(6, 1), 1u);
  EXPECT_EQ(fragments.string_at(fragments.entries[0].value(2)), "P-//*[@aid='0000']");
  EXPECT_EQ(skeletons.entries[0].label, "SKEL0000000000");
  EXPECT_EQ(skeletons.entries[0].value(6, 1), 2u);
  EXPECT_EQ(skeletons.entries[0].value(6, 3), 2u) << "a Kindle wants it twice";

  const auto flows = database.record(field(file, 192)), flis = database.record(field(file, 208));
  // The length is given because the literal holds zero bytes. Its numbers say that the entries
  // begin at 12, that there is one, and that it spans bytes 0 to 3.
  EXPECT_EQ(flows->text(), std::string_view("FDST\0\0\0\x0C\0\0\0\1\0\0\0\0\0\0\0\3", 20));
  EXPECT_EQ(flis->size(), 36u);
  EXPECT_EQ(database.record(field(file, 200))->size(), 44u);
  EXPECT_EQ(database.record(database.count() - 1)->text(), "\xE9\x8E\r\n");
}

TEST(Kf8Write, RepeatsTheRestOfASplitCharacter) {
  NewBook book = small_book();
  // The two bytes of "é" stand at 4095 and 4096, so the border at 4096 cuts it. Record 1 gets the
  // second byte again, uncompressed, and the count 1. Record 2 begins with that same byte as a
  // PalmDOC literal: \1, then one byte as it is. A reader that kept the repeat would show the byte
  // twice.
  book.parts = {{"", std::string(4095, 'x') + "é", 0}};
  const std::string file = write(book, {});
  const mobi::PalmDb database(file);
  EXPECT_TRUE(database.record(1)->text().ends_with("\xC3\xA9\1"));
  EXPECT_EQ(database.record(2)->text(), std::string_view("\1\xA9\0", 3));
  EXPECT_EQ(read_content(file, 1, {}).parts[0].text, book.parts[0].fragment);
}

TEST(Kf8Write, WritesTheMetadataThatThereIs) {
  NewBook book = small_book();
  auto& metadata = book.metadata;
  metadata.authors = {"B", " ", "A"};
  metadata.asin = " B000 ";
  metadata.language = "PT-br";
  metadata.has_vertical_lines = true;
  book.resources = {"cover", "thumbnail"};
  book.cover = 0;
  book.thumbnail = 1;
  const std::string file = write(book, {});
  const auto number = [](char last) { return std::string(3, '\0') + last; };
  // The blank author is left out, and the trimmed ASIN is written twice. The cover is 0 in record
  // 201 but 0001 in the link of 129, which counts from 1.
  EXPECT_EQ(mobi::read_exth(file)[0].records, (std::vector<mobi::ExthRecord>{{100, "B"},
                                                                             {100, "A"},
                                                                             {113, "B000"},
                                                                             {125, number(2)},
                                                                             {129, "kindle:embed:0001"},
                                                                             {201, number(0)},
                                                                             {202, number(1)},
                                                                             {203, number(0)},
                                                                             {501, "EBOK"},
                                                                             {503, "Title: two"},
                                                                             {504, "B000"},
                                                                             {524, "PT-br"},
                                                                             {525, "vertical-rl"}}));
  EXPECT_EQ(field(file, 92), 22u);
  const auto info = mobi::read(file);
  EXPECT_EQ(info.metadata.title, "Title: two");
  EXPECT_EQ(mobi::PalmDb(file).record(*info.cover_record)->text(), "cover");
  metadata.title = "Книга";
  // A title that leaves nothing usable for the PalmDB name gives this fixed one.
  EXPECT_EQ(mobi::PalmDb(write(book, {})).name(), "book");
}

TEST(Kf8Write, KeepsTheChildrenOfAContentsEntryTogether) {
  NewBook book = small_book();
  book.parts = {{"<a></a>", "0123456789", 3}};
  // The fragment goes in at 3, so "a" is at 3 and "a1" and "a2" at 3 + 2 = 5. "b" asks for 99, is
  // held to the fragment's 10 bytes and lands at 13. An entry runs to the next different position:
  // "a1" takes 13 - 5 = 8, passing over "a2". Level 5 becomes depth 1, as depths cannot skip.
  // Siblings stand side by side, so "b" comes before "a1", and "a" can name its children as 2 to
  // 3.
  book.toc = {{"a", 0, 0, 0}, {"a1", 0, 2, 5}, {"a2", 0, 2, 1}, {"b", 0, 99, 0}};
  const std::string file = write(book, {});
  const auto contents = table(mobi::PalmDb(file), field(file, 244));
  std::vector<std::string> found;
  for (const auto& entry : contents.entries) {
    std::string text = entry.label + " " + contents.string_at(entry.value(3));
    for (const int tag : {1, 2, 4, 21, 22, 23}) {
      const auto value = entry.value(tag);
      text += " " + (value ? std::to_string(*value) : "-");
    }
    found.push_back(text);
  }
  EXPECT_EQ(found, (std::vector<std::string>{"000 a 3 2 0 - 2 3", "001 b 13 4 0 - - -", "002 a1 5 8 1 0 - -",
                                             "003 a2 5 8 1 0 - -"}));
}

TEST(Kf8Write, RefusesWhatNobodyCouldRead) {
  NewBook book = small_book();
  // "é" has two bytes: offset 2 is its end and allowed, 1 would cut the character, and 3 lies
  // behind it.
  book.parts[0] = {"é", "", 2};
  EXPECT_EQ(error(book), "no error");
  for (const int offset : {1, 3}) {
    book.parts[0].insert_offset = offset;
    EXPECT_EQ(error(book), "malformed KF8 part: insert offset of part 0 is outside its skeleton");
  }
  book = small_book();
  book.toc = {{"there", 1}};
  EXPECT_EQ(error(book), "malformed KF8 TOC: entry there names a missing part");
  book.toc.assign(10'001, {"here"});
  EXPECT_EQ(error(book), "input exceeds safety limit: TOC entry count");
  book = small_book();
  book.cover = 0;
  EXPECT_EQ(error(book), "malformed KF8 book: cover/thumbnail index out of range");
  book.parts.resize(10'001);
  EXPECT_EQ(error(book), "input exceeds safety limit: KF8 file count");
  book.parts.clear();
  EXPECT_EQ(error(book), "malformed KF8 book: no parts");
  book = small_book();
  // This many records would still fit the 16-bit count of a PalmDB header; the limit on records is
  // what refuses them.
  book.resources.resize(60'000);
  EXPECT_EQ(error(book), "input exceeds safety limit: PalmDB record count");
}
