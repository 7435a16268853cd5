/*
 * Checks ZipArchive on archives built byte by byte in memory, most of them by crafted_zip. The
 * tests go from finding and unpacking entries, through the treatment of names, to refusals. Some
 * faults stop the constructor and so the whole archive, which the opening helper reports; others
 * appear only when the entry concerned is read. Error messages are compared in full, so they are
 * part of what is fixed here.
 */
#include "core/formats/zip.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/zip_maker.h"

namespace formats {
namespace {

// The name turns up in the error message, and 1000 bytes is the largest entry that may be read
// with it.
constexpr Limit budget{"content document size", 1000};

// Gives the message of the constructor alone, or "no error"; no entry is read.
std::string opening(const std::string& file) {
  return error_of([&] { ZipArchive archive(file); });
}

TEST(Zip, GivesEachEntryUnpacked) {
  const std::string text(900, 'x');
  for (const std::string front : {"", "#!/bin/sh\n"}) {  // something may stand before the archive
    // crafted_zip counts its offsets from its own first byte. With the 10 bytes of the script line
    // in front, each stored offset is 10 too low, and the reader has to find that shift itself.
    const std::string file =
        front + crafted_zip({{"mimetype", "application/epub+zip"}, {"a/b.txt", text, 8}}, "a comment");
    const ZipArchive archive(file);
    EXPECT_EQ(archive.read(*archive.find("mimetype"), budget), "application/epub+zip");
    EXPECT_EQ(archive.read(*archive.find("a/b.txt"), budget), text);
    // packed gives the deflate stream as it lies in the file. The comparison holds because
    // crafted_zip packs with the same function and level.
    EXPECT_EQ(archive.packed(1).text(), deflated(text));
    EXPECT_FALSE(archive.find("b.txt"));
  }
}

TEST(Zip, FindsTheNumbersOfZip64) {
  const std::string bytes = "text";
  std::string file = "PK\3\4";
  // With the signature this makes the 30 bytes of a local header. Its sizes and checksum stay
  // zero, so reading works only with the numbers from the directory.
  put(file, 0, 22), put(file, 1, 2), put(file, 0, 2);  // what the directory says counts
  file += "a" + bytes;
  const std::uint64_t start = file.size();
  file += "PK\1\2";
  put(file, 0, 12), put(file, libdeflate_crc32(0, bytes.data(), bytes.size()), 4);
  // A field of all one bits says that the real number is in the Zip64 extra field. That field
  // takes 28 bytes: 4 for its id and length, then 24 for two sizes and the offset.
  put(file, 0xFFFFFFFF, 4), put(file, 0xFFFFFFFF, 4), put(file, 1, 2), put(file, 28, 2), put(file, 0, 10);
  put(file, 0xFFFFFFFF, 4);
  file += "a";
  put(file, 1, 2), put(file, 24, 2), put(file, bytes.size(), 8), put(file, bytes.size(), 8), put(file, 0, 8);
  const std::uint64_t end = file.size();
  file += "PK\6\6";
  // 44 is the length of what follows this number: 20 bytes of versions, disks and a first count,
  // then three numbers of 8 bytes.
  put(file, 44, 8), put(file, 0, 20), put(file, 1, 8), put(file, end - start, 8), put(file, start, 8);
  file += "PK\6\7";
  // The locator leads from the ordinary end record back to the Zip64 one, whose position is in
  // end.
  put(file, 0, 4), put(file, end, 8), put(file, 1, 4);
  file += "PK\5\6";
  put(file, 0, 4), put(file, 0xFFFF, 2), put(file, 0xFFFF, 2), put(file, 0xFFFFFFFF, 4), put(file, 0xFFFFFFFF, 4);
  put(file, 0, 2);
  const ZipArchive archive(file);
  EXPECT_EQ(archive.read(*archive.find("a"), budget), bytes);
}

TEST(Zip, TakesTheFirstOfSeveralEntriesOfOneName) {
  const std::string file = crafted_zip({{"a", "first"}, {"a", "second"}});
  const ZipArchive archive(file);
  EXPECT_EQ(archive.read(*archive.find("a"), budget), "first");
}

TEST(Zip, FindsNamesThatOtherSystemsTakeForTheSame) {
  const std::string file =
      crafted_zip({{"A/b.txt", ""}, {"a/B.txt", ""}, {"a/b.txt", ""}, {"E\u0301\\x", ""}, {"x²", ""}});
  const ZipArchive archive(file);
  // An exact name wins over earlier entries that differ only in case, so this is 2 and not 0.
  // Without an exact match the first equivalent one is taken.
  EXPECT_EQ(archive.find("a/b.txt"), 2u);
  EXPECT_EQ(archive.find("a\\B.TXT"), 0u);
  // Matches through case, the slash direction and the composed form of é. A superscript two,
  // however, isn't folded into a plain 2.
  EXPECT_EQ(archive.find("é/X"), 3u);
  EXPECT_EQ(archive.find("X²"), 4u);
  EXPECT_FALSE(archive.find("x2"));
}

TEST(Zip, LeavesTheFolderInWhichABookWasPacked) {
  const auto names = [](const std::vector<CraftedEntry>& entries) {
    const std::string file = crafted_zip(entries);
    const ZipArchive archive(file);
    std::string names;
    for (const auto& entry : archive.entries()) names.append(entry.name) += ' ';
    return names;
  };
  const CraftedEntry container{"b/META-INF/container.xml", ""};
  // The folder of the container file is cut off when the other entries lie in it too; the folder's
  // own entry and __MACOSX don't count against that. One entry elsewhere, or a second container
  // file at the root, leaves all names as they are.
  EXPECT_EQ(names({{"b/", ""}, {"b/p.opf", ""}, container, {"__MACOSX/b/._p.opf", ""}}),
            "b/ p.opf META-INF/container.xml __MACOSX/b/._p.opf ");
  EXPECT_EQ(names({{"a/p.opf", ""}, container}), "a/p.opf b/META-INF/container.xml ");
  EXPECT_EQ(names({container, {"META-INF/container.xml", ""}}), "b/META-INF/container.xml META-INF/container.xml ");
  // Cutting off "b/" would turn these into names that start at a root or a drive, so nothing is
  // cut.
  for (const std::string unsafe : {"b//x", "b/C:/x", "b/\\x"})
    EXPECT_EQ(names({container, {unsafe, ""}}), "b/META-INF/container.xml " + unsafe + " ");
}

TEST(Zip, ReadsNamesThatAreNotUtf8AsCodePage437) {
  // Byte 0x82 is é in code page 437 and isn't valid UTF-8 here. Neither entry sets a flag about
  // its encoding, so the bytes alone decide.
  const std::string file = crafted_zip({{"caf\x82.txt", ""}, {"é", ""}});
  const ZipArchive archive(file);
  EXPECT_TRUE(archive.find("café.txt"));
  EXPECT_TRUE(archive.find("é"));
}

TEST(Zip, RefusesTheWholeArchiveForAnUnsafeName) {
  // The message escapes backslashes, quotes and control characters and shows at most 80
  // characters: the last name has 100, of which the slash and 79 others remain.
  const std::pair<std::string, std::string> cases[] = {{"../x", "../x"},
                                                       {"x\\..\\y", "x\\\\..\\\\y"},
                                                       {"/x", "/x"},
                                                       {"C:x", "C:x"},
                                                       {"", ""},
                                                       {std::string("a\0\x1F\"", 4), "a\\0\\u{1f}\\\""},
                                                       {"/" + std::string(99, 'x'), "/" + std::string(79, 'x')}};
  for (const auto& [name, shown] : cases)
    EXPECT_EQ(opening(crafted_zip({{"good", ""}, {name, ""}})),
              "not a valid container: unsafe zip entry name \"" + shown + "\"");
}

TEST(Zip, NamesWhatIsWrongWithAnEntry) {
  // The fields after the method are flags, declared size and checksum change. The entry of 5000
  // bytes declares only 100, so it passes the limit and fails while unpacking.
  const std::pair<CraftedEntry, std::string> cases[] = {
      {{"a", std::string(1000, 'x'), 8}, "no error"},
      {{"a", std::string(1001, 'x'), 8}, "input exceeds safety limit: content document size"},
      {{"a", std::string(5000, 'x'), 8, 0, 100}, "not a valid container: entry is longer than declared"},
      {{"a", std::string(100, 'x'), 8, 0, 500}, "not a valid container: entry is shorter than declared"},
      {{"a", "x", 0, 0, 2}, "not a valid container: entry differs from its declared size"},
      {{"a", "x", 0, 0, -1, 1}, "not a valid container: wrong checksum"},
      {{"a", "x", 0, 1}, "not a valid container: encrypted entry"},
      {{"a", "x", 12}, "not a valid container: unsupported compression method"}};
  for (const auto& [entry, error] : cases) {
    const std::string file = crafted_zip({entry});
    const ZipArchive archive(file);
    EXPECT_EQ(error_of([&] { archive.read(0, budget); }), error);
  }
}

TEST(Zip, CountsEntriesBeforeItReadsThem) {
  EXPECT_EQ(opening(crafted_zip(std::vector<CraftedEntry>(50'000, {"a"}))), "no error");
  EXPECT_EQ(opening(crafted_zip(std::vector<CraftedEntry>(50'001, {"a"}))),
            "input exceeds safety limit: zip entry count");
}

// Every cut and every changed byte of a small archive ends in an error or a result, never outside the file.
TEST(Zip, StaysInsideADamagedFile) {
  const std::string file = crafted_zip({{"a", "text", 8}, {"b", "more"}}, "comment");
  const auto read_all = [](const std::string& damaged) {
    error_of([&] {
      const ZipArchive archive(damaged);
      // Each read has its own error_of, so a broken entry doesn't keep the later ones from being
      // tried. No result is compared.
      for (std::size_t i = 0; i < archive.entries().size(); ++i) error_of([&] { archive.read(i, budget); });
    });
  };
  // The index serves twice: as the length of a cut file, beginning with an empty one, and as the
  // position of the changed byte.
  for (std::size_t at = 0; at < file.size(); ++at) {
    read_all(file.substr(0, at));
    for (const char byte : {'\0', '\x7F', '\xFF'}) {
      std::string damaged = file;
      damaged[at] = byte;
      read_all(damaged);
    }
  }
}

TEST(Zip, ReadsXmlEntriesUpToEightMebibytes) {
  const std::string file = crafted_zip({{"a", std::string(8'388'608, ' '), 8}, {"b", std::string(8'388'609, ' '), 8}});
  const ZipArchive archive(file);
  EXPECT_EQ(read_xml_entry(archive, "a", "label").size(), 8'388'608);
  EXPECT_EQ(error_of([&] { read_xml_entry(archive, "b", "label"); }), "input exceeds safety limit: XML entry");
  // The message for a missing entry carries the label, not the name that was looked for.
  EXPECT_EQ(error_of([&] { read_xml_entry(archive, "c", "label"); }), "required entry missing: label");
}

}  // namespace
}  // namespace formats
