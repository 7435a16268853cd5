/*
 * Reads MOBI files of the older kind through mobi7::read_content, which gives text, contents and
 * images together. The records are listed by hand, and the header's numbers must match their
 * order. Damaged contents are left out while the rest is still read; missing text, encryption and
 * cancelling end the reading.
 */
#include "core/formats/mobi7.h"

#include <gtest/gtest.h>

#include "core/formats/kf8/indx.h"
#include "core/formats/palmdoc.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/mobi_maker.h"

using namespace formats;

TEST(Mobi7, ReadsTextContentsAndImages) {
  kf8::indx::Strings strings;
  // The titles must be added before take_records below, as the entries hold what add returned.
  // Entry 1 names entry 0 as its parent by tag 21.
  const std::vector<kf8::indx::NewEntry> entries = {{"0", {{1, {3}}, {3, {strings.add("One")}}}},
                                                    {"1", {{1, {7}}, {3, {strings.add("Two")}}, {4, {1}}, {21, {0}}}}};
  const auto table = kf8::indx::encode({{1, 1}, {3, 1}, {4, 1}, {21, 1}}, entries, strings.take_records());
  MobiHeader header;
  header.compression = 2;
  header.text_records = 2;
  header.text_length = 12;
  // Two bits ask for two kinds of trailing data. From the end, \x81 is an entry of one byte,
  // itself, and \0 says that no bytes of a split character follow the text. Both must go before
  // decompressing.
  header.flags = 3;
  header.toc = 3;
  // Record 0 is the header and 1 and 2 are text, so the table starts at 3 and the images follow
  // it.
  header.first_image = 3 + table.size();
  std::vector<std::string> records = {header.record(), palmdoc::compress("first ") + std::string("\0\x81", 2),
                                      palmdoc::compress("second") + std::string("\0\x81", 2)};
  records.insert(records.end(), table.begin(), table.end());
  // The run of images ends at FLIS, so "image 3" is not taken.
  records.insert(records.end(), {"image 1", "image 2", "FLIS", "image 3"});
  const auto content = mobi7::read_content(palm_file(records), {});
  EXPECT_EQ(content.text, "first second");
  EXPECT_TRUE(content.utf8);
  ASSERT_EQ(content.toc.size(), 2u);
  EXPECT_EQ(content.toc[0].title, "One");
  EXPECT_EQ(content.toc[1].offset, 7u);
  EXPECT_EQ(content.toc[1].parent, 0u);
  EXPECT_EQ(content.toc[1].depth, 1u);
  EXPECT_EQ(content.images, (std::vector<std::string>{"image 1", "image 2"}));

  records[3] = "damaged";
  EXPECT_TRUE(mobi7::read_content(palm_file(records), {}).toc.empty());
  std::stop_source stop;
  stop.request_stop();
  EXPECT_THROW(mobi7::read_content(palm_file(records), stop.get_token()), core::Cancelled);
}

TEST(Mobi7, TakesTextAsFarAsItGoes) {
  MobiHeader header;
  header.text_records = 1;
  header.encoding = 1252;
  const auto text = [&](std::string record) {
    return mobi7::read_content(palm_file({header.record(), record}), {}).text;
  };
  // A single text record gives at most 65,536 bytes.
  EXPECT_EQ(text(std::string(70'000, 'x')).size(), 65'536u);
  header.text_length = 2;
  EXPECT_EQ(text("long"), "lo");
  EXPECT_EQ(text("x"), "x");
  EXPECT_EQ(mobi7::decode("\x96", false), "–");
  EXPECT_EQ(mobi7::decode("\xE2\x80", true), "\uFFFD");
}

TEST(Mobi7, RefusesWhatItCannotRead) {
  MobiHeader header;
  header.text_records = 1;
  const auto error = [&] { return error_of([&] { mobi7::read_content(palm_file({header.record()}), {}); }); };
  EXPECT_EQ(error(), "truncated input: MOBI text record");
  header.compression = 17480;
  EXPECT_EQ(error_of([&] { mobi7::read_content(palm_file({header.record(), "x"}), {}); }), "unsupported format");
  // The text is still missing and the compression still unknown, so this shows that encryption is
  // checked first.
  header.encryption = 2;
  EXPECT_EQ(error(), "content is DRM-protected: MOBI record 0 is encrypted");
}
