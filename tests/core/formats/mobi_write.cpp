/*
 * Checks how EXTH metadata is rewritten inside a finished MOBI file. Each test builds a file with
 * MobiHeader and palm_file, passes it through rewrite_exth and reads the result back with
 * read_exth, or compares the error text. The block changes its size, so the offsets behind it have
 * to move along while the other records keep their bytes.
 */
#include "core/formats/mobi_write.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/mobi_maker.h"

using namespace formats;
using namespace formats::mobi;

namespace {

ExthEdit set(std::uint32_t type, std::string value) { return {type, std::move(value)}; }
ExthEdit add(std::uint32_t type, std::string value) { return {type, std::move(value), true}; }

// `header` counts the MOBI headers of the file: 0 is the one in record 0, 1 the KF8 header of a
// joint file.
std::vector<ExthRecord> records(ByteView file, std::size_t header = 0) { return read_exth(file)[header].records; }

}  // namespace

TEST(MobiWrite, ChangesTheMetadataAndNothingElse) {
  MobiHeader header;
  header.name = "name";
  const std::string file = palm_file({header.record(), "second", "third"});
  const std::string written = rewrite_exth(file, {set(exth::content_type, "EBOK")});
  // The block has a head of 12 bytes and the record one of 8, with 4 bytes of value: 24. A length
  // that is already a multiple of 4 still gets 4 bytes of padding, hence 28.
  EXPECT_EQ(written.size(), file.size() + 28);  // with the block's head and padding
  EXPECT_EQ(records(written), (std::vector<ExthRecord>{{exth::content_type, "EBOK"}}));
  const Info info = read(written);
  EXPECT_EQ(info.metadata.title, "name");
  EXPECT_EQ(info.cde_type, "EBOK");
  // 78 + 8 is the list entry of the second record, which must move by as much as record 0 has
  // grown.
  EXPECT_EQ(ByteView(written).u32be(78 + 8), *ByteView(file).u32be(78 + 8) + 28);
  EXPECT_TRUE(written.ends_with("secondthird"));
}

TEST(MobiWrite, AppliesEditsInTheirOrder) {
  MobiHeader header;
  header.exth = {{504, "x"}, {113, "a"}, {100, "author"}, {113, "b"}};
  const std::string file = palm_file({header.record()});
  using List = std::vector<ExthRecord>;
  // Even without edits the records come back sorted by type, while those of one type keep their
  // order.
  EXPECT_EQ(records(rewrite_exth(file, {})), (List{{100, "author"}, {113, "a"}, {113, "b"}, {504, "x"}}));
  // Setting a type replaces all its records by one; an edit without a value, like {504}, removes
  // the type.
  EXPECT_EQ(records(rewrite_exth(file, {set(113, "c"), {504}})), (List{{100, "author"}, {113, "c"}}));
  EXPECT_EQ(records(rewrite_exth(file, {add(113, "c"), {100}})),
            (List{{113, "a"}, {113, "b"}, {113, "c"}, {504, "x"}}));
}

TEST(MobiWrite, EditsBothHeadersOfAJointFile) {
  MobiHeader old, kf8;
  // EXTH 121 of the old header holds the number of the record with the KF8 header, here record 1.
  old.exth = {{exth::kf8_boundary, number(1)}};
  kf8.version = 8;
  EXPECT_EQ(records(rewrite_exth(palm_file({old.record(), kf8.record()}), {set(501, "PDOC")}), 1),
            (std::vector<ExthRecord>{{501, "PDOC"}}));
  kf8.encryption = 1;
  EXPECT_EQ(error_of([&] { read_exth(palm_file({old.record(), kf8.record()})); }),
            "content is DRM-protected: KF8 header is encrypted");
  // A boundary that leads to something other than a MOBI header is passed over, and the old header
  // is still read.
  EXPECT_EQ(read_exth(palm_file({old.record(), "damaged"})).size(), 1u);
}

TEST(MobiWrite, FindsTheNameBehindAShortPadding) {
  MobiHeader header;
  header.exth = {{100, "12"}};  // 22 bytes and 2 of padding
  std::string record = header.record();
  // One of the two padding bytes goes, so the name now starts at 256 + 23 = 279. A reader that
  // rounds the block up to 4 or skips zeros would lose the name's first byte.
  record.pop_back();
  put_u32be(record, 84, record.size());
  put_u32be(record, 88, 5);
  record += std::string("\0name", 5);  // begins like padding
  const std::string written = rewrite_exth(palm_file({record}), {set(100, "longer than before")});
  const ByteView view = *ByteView(written).slice(78 + 8, written.size());
  EXPECT_TRUE(view.has(*view.u32be(84), std::string_view("\0name", 5)));
}

TEST(MobiWrite, RefusesWhatItCannotKeepSound) {
  MobiHeader header;
  header.exth = {{100, "x"}};
  const auto error = [](std::string_view file, const std::vector<ExthEdit>& edits = {}) {
    return error_of([&] { rewrite_exth(file, edits); });
  };
  const std::string file = palm_file({header.record(), "second"});
  // The file is no book either, so the edits are evidently checked before the file is.
  EXPECT_EQ(error("no book", {{121}}),
            "malformed EXTH edit: EXTH 121 (KF8 boundary) is structural and can't be edited");
  EXPECT_EQ(error(file, std::vector<ExthEdit>(4097, add(1, ""))), "input exceeds safety limit: EXTH record count");
  // The value stays 16 bytes below 0x100000; only the heads of 8 and 12 bytes take the block past
  // it.
  EXPECT_EQ(error(file, {set(1, std::string(0xFFFFF0, 'x'))}), "input exceeds safety limit: EXTH block size");

  std::string changed = file;
  // The list of two records ends at 78 + 16 = 94, so a first record at 80 would lie inside it.
  put_u32be(changed, 78, 80);
  EXPECT_EQ(error(changed), "required entry missing: MOBI header");
  changed = palm_file({header.record(), "second", "third"});
  put_u32be(changed, 78 + 16, 200);  // the last record starts before the second
  EXPECT_EQ(error(changed), "malformed PalmDB record list: record offsets overlap the header or are not monotonic");

  std::string record = header.record();
  // The EXTH block covers 256 to 280, so a name at 260 would be overwritten with it.
  put_u32be(record, 84, 260);
  put_u32be(record, 88, 4);
  EXPECT_EQ(error(palm_file({record})), "malformed MOBI header: full name is stored inside the EXTH block");
  record = MobiHeader().record();
  // The length counts from offset 16: 16 + 115 = 131, one byte short of the end of the flag at 128
  // to 132.
  put_u32be(record, 20, 115);
  EXPECT_EQ(error(palm_file({record})), "malformed MOBI header: too short to carry the EXTH flag (offset 128)");
  header.encryption = 2;
  EXPECT_EQ(error(palm_file({header.record()})), "content is DRM-protected: MOBI record 0 is encrypted");
}
