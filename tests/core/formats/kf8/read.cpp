/*
 * Builds small KF8 files record by record, many of them damaged on purpose, and checks what
 * read_content makes of them. crafted_book joins a text with a skeleton and a fragment table, so
 * that a test controls the lengths and positions the reader relies on. Other tests list the
 * records by hand; header fields name records by number, so the order of such a list matters. The
 * last test sends random books through write and back.
 */
#include "core/formats/kf8/read.h"

#include <gtest/gtest.h>

#include <random>

#include "core/formats/kf8/indx.h"
#include "core/formats/kf8/write.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/support/seed.h"

using namespace formats;
using namespace formats::kf8;

namespace {

struct Piece {
  std::string label;
  std::uint64_t length = 0;
};

struct File {
  std::uint64_t begin = 0, length = 0, fragments = 0;
};

// The text must hold each skeleton followed directly by the bytes of its fragments. A piece's
// label is its insert position. Nothing is checked here, so that damaged tables reach the reader.
std::string crafted_book(const std::string& text, const std::vector<File>& files, const std::vector<Piece>& pieces) {
  std::vector<indx::NewEntry> skeletons, fragments;
  for (const auto& [begin, length, count] : files) skeletons.push_back({"", {{1, {count}}, {6, {begin, length}}}});
  for (const auto& [label, length] : pieces) fragments.push_back({label, {{6, {0, length}}}});
  const auto skeleton_table = indx::encode({{1, 1}, {6, 2}}, skeletons, {});
  const auto fragment_table = indx::encode({{6, 2}}, fragments, {});
  MobiHeader header;
  header.version = 8;
  header.text_records = 1;
  std::vector<std::string> records = {header.record(), text};
  // The size is taken before the table is appended, so it is the number of the table's first
  // record, 2 for the skeletons. Field 252 leads to them and field 248 to the fragments.
  put_u32be(records[0], 252, records.size());
  records.insert(records.end(), skeleton_table.begin(), skeleton_table.end());
  put_u32be(records[0], 248, records.size());
  records.insert(records.end(), fragment_table.begin(), fragment_table.end());
  return palm_file(records);
}

}  // namespace

TEST(Kf8Read, PutsFragmentsBackIntoTheirSkeletons) {
  // Labels count from the start of the whole text. The second file begins at 13, so 14 puts "1"
  // between the brackets, and 15 puts "2" behind the "1" that was just inserted. Spaces around a
  // number and a plus sign are accepted.
  const auto content = read_content(
      crafted_book("ABCDEFGHIJxyz<>12", {{0, 10, 1}, {13, 2, 2}}, {{" 0000000005 ", 3}, {"14", 1}, {"+15", 1}}), 2, {});
  ASSERT_EQ(content.parts.size(), 2u);
  EXPECT_EQ(content.parts[0].text, "ABCDExyzFGHIJ");
  EXPECT_EQ(content.parts[1].text, "<12>");
  EXPECT_EQ(content.parts[1].start, 13u);
  EXPECT_EQ(content.parts[1].fragments, (std::vector<std::uint64_t>{1, 2}));
  EXPECT_EQ(content.fragments[2].position, 15u);
  EXPECT_EQ(content.fragments[2].file, 1u);
}

TEST(Kf8Read, NamesWhatIsDamaged) {
  struct Case {
    std::vector<File> files;
    std::vector<Piece> pieces;
    std::string error;
  };
  const std::uint64_t most = ~0ull >> 1;
  // Two files are allowed, so the last case fails with three. An insert position may equal the end
  // of its skeleton: with bytes 0 to 5, label 5 passes and the length fails instead, while 6 is
  // refused, as is 0 when the skeleton begins at 1.
  for (const auto& [files, pieces, error] : {
           Case{{{0, 5}, {4, 1}}, {}, "malformed KF8 skeleton index: skeleton overlaps the previous file"},
           Case{{{5, most}}, {}, "truncated input: KF8 skeleton"},
           Case{{{0, 5, 1}}, {}, "malformed KF8 fragment index: fewer fragments than skeletons need"},
           Case{{{0, 5, 1}}, {{"5a", 1}}, "malformed KF8 fragment index: label is not a position"},
           Case{{{0, 5, 1}}, {{"-1", 1}}, "malformed KF8 fragment index: label is not a position"},
           Case{{{0, 5, 1}}, {{"6", 1}}, "malformed KF8 fragment index: insert position outside its skeleton"},
           Case{{{1, 5, 1}}, {{"0", 1}}, "malformed KF8 fragment index: insert position outside its skeleton"},
           Case{{{0, 5, 1}}, {{"5", most}}, "truncated input: KF8 fragment"},
           Case{{{0, 1}, {1, 1}, {2, 1}}, {}, "input exceeds safety limit: KF8 file count"},
       })
    EXPECT_EQ(error_of([&] { read_content(crafted_book("0123456789", files, pieces), 2, {}); }), error);
}

TEST(Kf8Read, BoundsTheWorkOfABook) {
  // 50,000 small pieces, each put before all others.
  const std::string text(60'000, 'x');
  // An insert at 0 moves all that was inserted before, which adds up to about 50,000² / 2 = 1.25
  // billion bytes for a small file.
  const std::vector<Piece> pieces(50'000, {"0", 1});
  EXPECT_EQ(error_of([&] { read_content(crafted_book(text, {{0, 0, 50'000}}, pieces), 1, {}); }),
            "input exceeds safety limit: KF8 fragment insertion (work budget)");

  MobiHeader header;
  header.version = 8;
  header.text_records = 1;
  std::string record = header.record(), flows = "FDST";
  put_u32be(record, 192, 2);
  append_u32be(flows, 12);
  append_u32be(flows, 100);
  // A hundred flows over the same 60,000 bytes would copy 6 million bytes out of one short record.
  for (int i = 0; i < 100; ++i) flows += number(0) + number(60'000);
  EXPECT_EQ(error_of([&] { read_content(palm_file({record, text, flows}), 1, {}); }),
            "input exceeds safety limit: KF8 flows and files (copy budget)");
}

TEST(Kf8Read, CutsTheTextIntoFlows) {
  MobiHeader header;
  header.version = 8;
  header.text_records = 1;
  std::string record = header.record();
  const auto flows = [&](const std::string& table) {
    return read_content(palm_file({record, "0123456789", table}), 1, {}).flows;
  };
  EXPECT_EQ(flows("FDST"), std::vector<std::string>{"0123456789"});  // the header does not name it
  put_u32be(record, 192, 2);
  // The three entries start at byte 12. The flow from 8 to 99 is cut at the end of the ten bytes,
  // and the one from 20 to 30 lies wholly behind them but still keeps its place as an empty flow.
  EXPECT_EQ(
      flows("FDST" + number(12) + number(3) + number(0) + number(8) + number(8) + number(99) + number(20) + number(30)),
      (std::vector<std::string>{"01234567", "89", ""}));
  EXPECT_EQ(error_of([&] { flows("FDST" + number(12) + number(1)); }), "truncated input: FDST entry");
}

TEST(Kf8Read, RefusesWhatItCannotRead) {
  MobiHeader old, kf8;
  EXPECT_EQ(error_of([&] { read_content(palm_file({old.record()}), 1, {}); }), "unsupported format");
  kf8.version = 8;
  kf8.encryption = 1;
  EXPECT_EQ(error_of([&] { read_content(palm_file({kf8.record()}), 1, {}); }),
            "content is DRM-protected: MOBI record 0 is encrypted");
  old.exth = {{mobi::exth::kf8_boundary, number(1)}};
  EXPECT_EQ(error_of([&] { read_content(palm_file({old.record(), kf8.record()}), 1, {}); }),
            "content is DRM-protected: KF8 header is encrypted");
  kf8.encryption = 0;
  kf8.text_records = 1;
  // Text records are counted from the KF8 header, so the first one here is record 1 + 1 = 2.
  EXPECT_EQ(read_content(palm_file({old.record(), kf8.record(), "text"}), 1, {}).parts[0].text, "text");
}

TEST(Kf8Read, FindsTheImagesOfAJointFile) {
  MobiHeader old, kf8;
  old.exth = {{mobi::exth::kf8_boundary, number(4)}};
  old.first_image = 1;
  kf8.version = 8;
  kf8.text_records = 1;
  // Both times the images are those from the old header's first image, record 1, up to BOUNDARY,
  // whatever the KF8 header names.
  for (const std::uint32_t named : {2u, mobi::none}) {
    kf8.first_image = named;
    const auto content =
        read_content(palm_file({old.record(), "image 1", "image 2", "BOUNDARY", kf8.record(), "text", "FDST"}), 1, {});
    EXPECT_EQ(content.parts[0].text, "text");
    EXPECT_EQ(content.resources, (std::vector<std::string>{"image 1", "image 2"}));
  }
}

TEST(Kf8Read, GivesBackWhatWasWritten) {
  std::mt19937 random(support::seed());
  const auto text = [&](std::size_t most) {
    std::string made;
    for (std::size_t size = random() % most; made.size() < size;) made += random() % 9 ? "word " : "čtení ";
    return made;
  };
  for (int round = 0; round < 20; ++round) {
    NewBook book;
    // The bound is drawn again before every pass, which favours short books. The first test, 0 <=
    // n, holds for any draw, so there is at least one part, as the modulo for the contents below
    // needs.
    for (std::size_t i = 0; i <= random() % 30; ++i) book.parts.push_back({"<b></b>" + text(50), text(9000), 3});
    for (std::size_t i = random() % 4; i > 0; --i) book.flows.push_back(text(5000) + "p{}");
    for (std::size_t i = random() % 4; i > 0; --i) book.resources.push_back("image " + text(500));
    for (std::size_t i = random() % 20; i > 0; --i)
      book.toc.push_back({text(40), random() % book.parts.size(), 0, static_cast<std::uint32_t>(random() % 8)});
    const auto content = read_content(write(book, {}), 100, {});
    ASSERT_EQ(content.parts.size(), book.parts.size());
    std::uint64_t start = 0;
    for (std::size_t i = 0; i < book.parts.size(); ++i) {
      const auto& [skeleton, fragment, at] = book.parts[i];
      ASSERT_EQ(content.parts[i].text, "<b>" + fragment + skeleton.substr(3)) << "round " << round;
      ASSERT_EQ(content.fragments[i].position, start + 3);
      // In the written text a skeleton is followed by its fragment, so the next part begins after
      // both. Its insert position lies 3 bytes further, behind "<b>".
      start += skeleton.size() + fragment.size();
    }
    ASSERT_EQ(std::vector<std::string>(content.flows.begin() + 1, content.flows.end()), book.flows);
    ASSERT_EQ(content.resources, book.resources);
    ASSERT_EQ(content.toc.size(), book.toc.size());
    for (const auto& item : content.toc) {
      // The writer may reorder the contents and close gaps between levels, so an entry is checked
      // against its own position and parent, not against book.toc.
      ASSERT_EQ(item.offset, content.fragments[item.position->fragment].position);
      if (item.parent) { ASSERT_EQ(item.depth, content.toc.at(*item.parent).depth + 1); }
    }
  }
}
