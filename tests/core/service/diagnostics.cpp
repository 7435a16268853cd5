/*
 * Checks the zip archive that write_diagnostics() makes from a log folder and a text. Each test
 * writes an archive into a temporary folder and reads it back through contents(), which keeps the
 * archive's own order, so the order of entries is tested as well.
 */
#include "core/service/diagnostics.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/formats/zip.h"
#include "tests/support/folder.h"

namespace fs = std::filesystem;

namespace {

struct Diagnostics : testing::Test {
  support::Folder folder;

  // "name=text" of each entry of the archive.
  std::vector<std::string> contents(const fs::path& path) {
    const std::string bytes = core::read_file(path, 1 << 20);
    const formats::ZipArchive archive(bytes);
    std::vector<std::string> all;
    for (std::size_t at = 0; at < archive.entries().size(); ++at) {
      all.push_back(std::string(archive.entries()[at].name) + "=" + archive.read(at, {"entry", 1 << 20}));
    }
    return all;
  }
};

}  // namespace

TEST_F(Diagnostics, HoldTheLogFilesAndTheTextInOrder) {
  const fs::path logs = folder / "logs";
  fs::create_directories(logs / "folder.log");
  // Four of these names count. Left out are the bare .log, the other ending, the capitals, the
  // name that is not UTF-8 and the directory folder.log.
  for (const char* name : {"quarrendel.log", "quarrendel.2.log", "quarrendel.1.log", ".hidden.log", ".log", "notes.txt",
                           "QUARRENDEL.LOG", "not-utf8-\xFF.log"}) {
    core::write_file(logs / name, name);
  }
  // The result counts log files only; about.txt is a fifth entry.
  EXPECT_EQ(service::write_diagnostics(logs, folder / "out.zip", "About\nthis"), 4);
  EXPECT_EQ(contents(folder / "out.zip"),
            (std::vector<std::string>{"about.txt=About\nthis", "logs/.hidden.log=.hidden.log",
                                      "logs/quarrendel.1.log=quarrendel.1.log",
                                      "logs/quarrendel.2.log=quarrendel.2.log", "logs/quarrendel.log=quarrendel.log"}));
  // Readable and writable by the owner alone, as logs may be private.
  EXPECT_EQ(static_cast<int>(fs::status(folder / "out.zip").permissions()), 0600);
}

TEST_F(Diagnostics, WorkWithoutLogs) {
  EXPECT_EQ(service::write_diagnostics(folder / "none", folder / "out.zip", "x"), 0);
  EXPECT_EQ(contents(folder / "out.zip"), std::vector<std::string>{"about.txt=x"});
}

TEST_F(Diagnostics, SayWhyTheyCannotBeWritten) {
  try {
    // The parent folder of the archive is missing and is not created.
    service::write_diagnostics(folder.path, folder / "none/out.zip", "x");
    FAIL();
  } catch (const core::Failure& failure) {
    EXPECT_EQ(failure.error().message, "diagnostics: No such file or directory");
  }
}
