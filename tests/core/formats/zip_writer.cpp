/*
 * Checks ZipWriter from two sides: Python's zipfile reads an archive as an independent judge, and
 * ZipArchive reads back entries of many sizes. The rest covers cancelling and the limits of the
 * format. Each archive is built in memory, and finish gives its bytes.
 */
#include "core/formats/zip_writer.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "core/base/files.h"
#include "core/formats/zip.h"
#include "tests/support/folder.h"

using formats::ZipWriter;

namespace {

std::string output(const std::string& command) {
  std::string text;
  // Only standard output is captured. The number at the end is the status from pclose, which is 0
  // just when the command succeeded.
  FILE* const pipe = ::popen(command.c_str(), "r");
  for (int c = 0; (c = std::fgetc(pipe)) != EOF;) text += static_cast<char>(c);
  return text + "exit " + std::to_string(::pclose(pipe));
}

}  // namespace

TEST(ZipWriter, IsReadByOthers) {
  ZipWriter zip;
  // Written first and stored, so its 8 characters of name and 20 bytes of content directly follow
  // the 30 bytes of the header.
  zip.store("mimetype", "application/epub+zip");
  zip.deflate("OEBPS/příběh.xhtml", std::string(1'000'000, 'x'));
  zip.deflate("large", std::string(3'000'000, 'x'));
  zip.deflate("empty", "");
  const std::string archive = zip.finish();
  EXPECT_LT(archive.size(), 10'000u);
  // Where readers of EPUB look for the type.
  EXPECT_EQ(archive.substr(30, 28), "mimetypeapplication/epub+zip");

  const support::Folder folder;
  core::write_file(folder / "book.epub", archive);
  core::write_file(
      folder / "list.py",
      "import sys, zipfile\n"
      "book = zipfile.ZipFile(sys.argv[1])\n"
      "assert book.testzip() is None\n"
      "for e in book.infolist(): print(e.filename, e.compress_type, e.file_size, e.date_time, e.create_system, "
      "oct(e.external_attr >> 16))\n");
  // testzip unpacks the entries and compares their checksums. The empty entry is expected as
  // stored although deflate was called for it.
  EXPECT_EQ(
      output("PYTHONUTF8=1 python3 " + (folder / "list.py").string() + " " + (folder / "book.epub").string()),
      "mimetype 0 20 (1980, 1, 1, 0, 0, 0) 0 0o0\n"
      "OEBPS/příběh.xhtml 8 1000000 (1980, 1, 1, 0, 0, 0) 3 0o100644\n"  // so that "unzip" writes the name as it is
      "large 8 3000000 (1980, 1, 1, 0, 0, 0) 0 0o0\n"
      "empty 0 0 (1980, 1, 1, 0, 0, 0) 0 0o0\n"
      "exit 0");
}

TEST(ZipWriter, GivesBackWhatWasWritten) {
  std::vector<std::pair<std::string, std::string>> entries;
  ZipWriter zip;
  // Sizes run 0, 1, 3, 7 and so on, each one less than a power of two, up to 131071.
  for (std::size_t size = 0; size < 200'000; size = size * 2 + 1) {
    entries.emplace_back("entry " + std::to_string(size), core::random_bytes(size));
    size % 4 == 3 ? zip.store(entries.back().first, entries.back().second)
                  : zip.deflate(entries.back().first, entries.back().second);
  }
  const std::string archive = zip.finish();
  const formats::ZipArchive read(archive);
  ASSERT_EQ(read.entries().size(), entries.size());
  for (std::size_t at = 0; at < entries.size(); ++at) {
    EXPECT_EQ(read.entries()[at].name, entries[at].first);
    EXPECT_EQ(read.read(at, {"entry", 1 << 20}), entries[at].second);
  }
}

TEST(ZipWriter, StopsInALargeEntry) {
  std::stop_source stop;
  // The stop is requested before the call, so pack has to look at the token itself to throw.
  stop.request_stop();
  EXPECT_THROW(formats::pack(std::string(3'000'000, 'x'), stop.get_token()), core::Cancelled);
}

TEST(ZipWriter, RefusesMoreThanTheFormatHolds) {
  ZipWriter zip;
  // 65534 entries go in. One more would make the count 0xFFFF, the value that marks Zip64. A
  // name's length also has just 16 bits, too few for 70000.
  for (int count = 0; count < 0xFFFE; ++count) zip.store("x", "");
  EXPECT_THROW(zip.store("x", ""), core::Failure);
  EXPECT_THROW(ZipWriter().store(std::string(70'000, 'x'), ""), core::Failure);
}
