/*
 * Checks the text about the computer and the export of diagnostics. The fixture points the data
 * and temporary folders of the process at a folder of its own, so a test can tell what an export
 * leaves behind by looking whether the temporary one is empty.
 */
#include "app/shell/system_log.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "core/base/files.h"
#include "core/base/version.h"
#include "tests/support/folder.h"
#include "tests/support/full_disk.h"

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t december = 1'797'845'415'000;  // 2026-12-21T09:30:15Z

struct SystemLog : testing::Test {
  // The environment has to be set before the shell asks for a folder; the member folder already
  // exists when this body runs.
  SystemLog() {
    ::setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
    ::setenv("TMPDIR", (folder / "temporary").c_str(), 1);
    fs::create_directory(folder / "temporary");
  }
  ~SystemLog() override {
    ::unsetenv("XDG_DATA_HOME");
    ::unsetenv("TMPDIR");
  }
  support::Folder folder;
};

}  // namespace

TEST_F(SystemLog, TheAboutTextDescribesTheComputer) {
  const std::string text = shell::about_text(true, december);
  EXPECT_TRUE(text.starts_with("Quarrendel " + std::string(core::program_version) + " (" +
                               std::string(shell::program_build) + ")\nBundle: "))
      << text;
  EXPECT_TRUE(text.ends_with("\nDetailed logging: on\nExported: 2026-12-21T09:30:15Z")) << text;
  // Six line breaks make seven lines, as the last has none after it.
  EXPECT_EQ(std::ranges::count(text, '\n'), 6) << text;
}

TEST_F(SystemLog, EachExportHasAFolderOfItsOwnThatGoesWithIt) {
  core::make_private_folder(shell::log_folder());
  EXPECT_TRUE(shell::log_folder().native().starts_with(folder.path.native()));
  // Both exports carry the same moment and so the same file name, which is why they need separate
  // folders.
  auto one = shell::export_diagnostics(false, december), other = shell::export_diagnostics(false, december);
  const fs::path first = *one, second = *other;
  EXPECT_EQ(first.filename(), "Quarrendel Diagnostics 2026-12-21T093015.zip");
  EXPECT_EQ(second.filename(), first.filename());
  EXPECT_NE(second, first);
  EXPECT_TRUE(fs::exists(first) && fs::exists(second));
  EXPECT_EQ(static_cast<int>(fs::status(first.parent_path()).permissions()), 0700);
  // Letting go of both results removes the files together with their folders.
  one = other = nullptr;
  EXPECT_TRUE(fs::is_empty(folder / "temporary"));
}

TEST_F(SystemLog, AFailedExportLeavesNothing) {
  const support::FullDisk disk(100);
  EXPECT_THROW(shell::export_diagnostics(false, december), core::Failure);
  EXPECT_TRUE(fs::is_empty(folder / "temporary"));
}
