/*
 * Feeds MOBI files made from a MobiHeader and a list of records to the metadata, length and cover
 * readers. In a joint file, record 0 holds the old header and its EXTH data leads to a second, KF8
 * header. The tests fix which of the two is asked for what, and what is used instead when a value
 * is missing. Sums that would wrap around in 32 bits get cases of their own, since record numbers
 * and offsets come from the file.
 */
#include "core/formats/mobi.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/mobi_maker.h"

using namespace formats;
using namespace formats::mobi;

namespace {

// The first bytes are the signatures of JPEG and GIF, by which a record is known as an image.
const std::string picture = "\xFF\xD8\xFF\xE0 cover", gif = "GIF89a thumbnail";

std::vector<std::string> values(const std::vector<model::Identifier>& identifiers) {
  std::vector<std::string> texts;
  for (const auto& [scheme, value] : identifiers) texts.push_back(std::to_string(scheme.kind) + " " + value);
  return texts;
}

}  // namespace

TEST(Mobi, ReadsTheMetadataOfABook) {
  MobiHeader header;
  header.encoding = 1252;
  // Authors are split at "&" and ";", subjects at ";", and repeated or blank ones are dropped. The
  // title's length is given so that its final zero byte is part of the data; the reader removes it
  // and decodes \x93 and \x94 as curly quotes by code page 1252. This title also wins over
  // header.name below.
  header.exth = {{exth::author, "Ann & Bo; Ann"},   {exth::author, " \t\1 "},
                 {exth::subject, "x;;y"},           {exth::subject, "x"},
                 {exth::isbn, "0-306-40615-2"},     {exth::asin, "B000000001"},
                 {exth::second_asin, "B000000002"}, {exth::title, std::string("\x93Title\x94\0", 8)},
                 {exth::language, "en-GB"},         {exth::published, "2020-01"},
                 {exth::description, "<p>Text"},    {exth::content_type, "EBOK"}};
  header.name = "full name";
  const Info info = mobi::read(palm_file({header.record()}));
  EXPECT_EQ(info.metadata.title, "“Title”");
  ASSERT_EQ(info.metadata.authors.size(), 2u);
  EXPECT_EQ(info.metadata.authors[1].name, "Bo");
  EXPECT_EQ(info.metadata.subjects, (std::vector<std::string>{"x", "y"}));
  EXPECT_EQ(values(info.metadata.identifiers),
            (std::vector<std::string>{"0 0306406152", "1 B000000001", "1 B000000002"}));
  EXPECT_EQ(info.metadata.language, "en-GB");
  EXPECT_EQ(info.metadata.published, "2020-01");
  EXPECT_EQ(info.metadata.description, "<p>Text");
  EXPECT_EQ(info.asin, "B000000001");
  EXPECT_EQ(info.cde_type, "EBOK");
  EXPECT_EQ(info.format, model::BookFormat::mobi);
  EXPECT_FALSE(info.has_kf8 || info.encrypted || info.cover_record);
}

TEST(Mobi, FindsATitleWhereThereIsOne) {
  MobiHeader header;
  EXPECT_EQ(mobi::read(palm_file({header.record()})).metadata.title, "palm name");
  header.name = std::string("full name\0", 10);
  EXPECT_EQ(mobi::read(palm_file({header.record()})).metadata.title, "full name");
  header.name = std::string(5000, 'x');
  EXPECT_EQ(mobi::read(palm_file({header.record()})).metadata.title.size(), 4096u);
  // A name that reaches behind its record is none, even when the sum overflows 32 bits.
  std::string record = header.record();
  // The name is 5000 bytes long here, so in 32 bits its end would wrap to 5000 - 16 = 4984 and
  // seem to lie inside the record.
  put_u32be(record, 84, 0xFFFFFFF0);
  EXPECT_EQ(mobi::read(palm_file({record})).metadata.title, "palm name");
}

TEST(Mobi, PrefersTheKf8PartOfAJointFile) {
  MobiHeader old, kf8;
  old.exth = {{exth::title, "old"}, {exth::kf8_boundary, number(2)}, {exth::cover, number(0)}};
  old.text_length = 100;
  old.first_image = 1;
  kf8.version = 8;
  kf8.exth = {{exth::title, "new"}};
  kf8.text_length = 200;
  const std::string file = palm_file({old.record(), picture, kf8.record()});
  const Info info = mobi::read(file);
  EXPECT_EQ(info.metadata.title, "new");
  EXPECT_EQ(info.format, model::BookFormat::mobi);
  EXPECT_TRUE(info.has_kf8 && info.joint);
  // The KF8 header has no cover, so the old one gives it: first image 1 + cover 0 = record 1.
  EXPECT_EQ(info.cover_record, 1u);
  EXPECT_EQ(text_lengths(file).mobi7, 100u);
  EXPECT_EQ(text_lengths(file).kf8, 200u);

  // A file of which only the start was fetched, up to the end of record 0, still has its metadata.
  const Info start = mobi::read(ByteView(file).first(78 + 3 * 8 + old.record().size()));
  // The cut at 78 + 3 * 8 bytes plus record 0 keeps the PalmDB header and its list of three
  // records. The boundary then leads behind the end, so the old header is used alone.
  EXPECT_EQ(start.metadata.title, "old");
  EXPECT_FALSE(start.has_kf8);

  kf8.version = 6;
  EXPECT_FALSE(mobi::read(palm_file({old.record(), picture, kf8.record()})).has_kf8);
}

// Behind them stand its style sheets, which nobody reads.
TEST(Mobi, AKf8BookIsAsLongAsItsPages) {
  // Makes a flow table of two entries, the pages from 0 to the given end and the rest up to 200.
  const auto flows = [](std::uint32_t end) {
    return "FDST" + number(12) + number(2) + number(0) + number(end) + number(end) + number(200);
  };
  const MobiHeader kf8{.version = 8, .text_length = 200, .flows = 1};
  const auto length = [&](const std::string& record) { return text_lengths(palm_file({kf8.record(), record})).kf8; };
  EXPECT_EQ(length(flows(120)), 120u);
  // An end of 300 passes the text length of 200, 19 bytes break off inside the first entry, and
  // "none" lacks the signature. In these cases the whole text length is used.
  for (const std::string& damaged : {flows(300), flows(120).substr(0, 19), std::string("none")})
    EXPECT_EQ(length(damaged), 200u);

  const MobiHeader old{.text_length = 100, .flows = 1, .exth = {{exth::kf8_boundary, number(1)}}};
  // The flow record is counted from the KF8 header: 1 + 1 = 2. The old header also has a flows
  // value, but its length stays that of its own text.
  EXPECT_EQ(text_lengths(palm_file({old.record(), kf8.record(), flows(120)})).kf8, 120u);
  EXPECT_EQ(text_lengths(palm_file({old.record(), kf8.record(), flows(120)})).mobi7, 100u);
}

TEST(Mobi, GivesTheCoverOrElseTheThumbnail) {
  MobiHeader header;
  header.version = 8;
  header.first_image = 1;
  header.exth = {{exth::cover, number(0)}, {exth::thumbnail, number(1)}};
  EXPECT_EQ(mobi::extract_cover(palm_file({header.record(), picture, gif}))->bytes, picture);
  // The thumbnail is tried when the cover's record is no image, as well as when there is no cover.
  const auto thumbnail = mobi::extract_cover(palm_file({header.record(), "no image", gif}));
  EXPECT_EQ(thumbnail->bytes, gif);
  EXPECT_EQ(thumbnail->type, ImageType::gif);
  EXPECT_FALSE(mobi::extract_cover(palm_file({header.record(), "no image"})));
  header.first_image = 0xFFFFFFF0;
  header.exth = {{exth::cover, number(0x11)}};  // 1, if the sum had only 32 bits
  EXPECT_FALSE(mobi::extract_cover(palm_file({header.record(), picture})));
}

TEST(Mobi, NamesWhatIsDamaged) {
  const auto error = [](const std::string& record) { return error_of([&] { mobi::read(palm_file({record})); }); };
  MobiHeader header;
  header.exth = {{100, "x"}};
  const std::string sound = header.record();
  // Works on a copy, so that a single field differs from the intact record in each case.
  const auto changed = [&](std::uint64_t at, std::uint32_t value) {
    std::string record = sound;
    put_u32be(record, at, value);
    return error(record);
  };
  EXPECT_EQ(error(sound), "no error");
  EXPECT_EQ(error(sound.substr(0, 13)), "truncated input: PalmDOC header");
  EXPECT_EQ(error(sound.substr(0, 16)), "truncated input: MOBI header");
  EXPECT_EQ(changed(16, 0), "required entry missing: MOBI header");
  EXPECT_EQ(changed(20, 20), "malformed MOBI header: header length 20 is too small");
  // The EXTH data begins at 16 plus the header length, 256 here, which makes the length 240. With
  // 241 the search for its signature starts one byte too late.
  EXPECT_EQ(changed(20, 241), "required entry missing: EXTH header (flag set)");
  EXPECT_EQ(changed(20, 0xFFFFFFF0), "truncated input: EXTH header");  // 0 in 32 bits
  EXPECT_EQ(changed(256 + 8, 4097), "input exceeds safety limit: EXTH record count");
  EXPECT_EQ(changed(256 + 8, 2), "truncated input: EXTH record");
  // A length counts the record's own 8 bytes of type and length, so 7 cannot be right.
  EXPECT_EQ(changed(256 + 16, 7), "malformed EXTH record: record 100 has length 7 < 8");
  EXPECT_EQ(changed(256 + 16, 0xFFFFFFFF), "truncated input: EXTH record");

  // The record now ends before the fields for name and EXTH flags, and such a short header is
  // still accepted.
  std::string shortest = sound.substr(0, 36);
  put_u32be(shortest, 20, 24);
  EXPECT_EQ(error(shortest), "no error");
}
