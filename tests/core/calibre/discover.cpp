/*
 * Checks which library folders are found from calibre's two settings files and the home folder.
 * The test runs discovery three times on the same folders: without settings, with settings that
 * name libraries, and with settings that give nothing to use.
 */
#include "core/calibre/discover.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "tests/support/folder.h"

using calibre::Candidate;
using calibre::CandidateSource;

TEST(CalibreDiscover, FindsTheLibrariesThatItsSettingsName) {
  const support::Folder folder;
  const std::filesystem::path config = folder / "config", home = folder / "home";
  for (const auto& path : {config, home, home / "Calibre Library", folder / "often", folder / "a", folder / "b"})
    std::filesystem::create_directory(path);
  // An empty metadata.db is enough for a folder to count as present.
  for (const auto& path : {home / "Calibre Library", folder / "often", folder / "a", folder / "b"})
    core::write_file(path / "metadata.db", "");
  const Candidate standard{home / "Calibre Library", CandidateSource::by_default, 0, true};
  EXPECT_EQ(calibre::discover(config, home), std::vector{standard});

  const auto quoted = [&](const char* name) { return '"' + (folder / name).string() + '"'; };
  core::write_file(config / "global.py.json", R"({"library_path": )" + quoted("gone") + "}");
  // The current library comes first, even though it is gone, with its count of 4. The rest follow
  // by falling count, and a precedes b at 2 each. "a/" loses its slash, the relative "a" is
  // ignored, and "gone too" is dropped because it does not exist.
  core::write_file(config / "gui.json", R"({"library_usage_stats": {)" + quoted("b") + ":2," + quoted("a/") + ":2," +
                                            quoted("often") + ":30," + quoted("gone") + ":4," + quoted("gone too") +
                                            R"(:5, "a": 9, )" + quoted("home/Calibre Library") + ":1}}");
  EXPECT_EQ(calibre::discover(config, home),
            (std::vector<Candidate>{{folder / "gone", CandidateSource::current, 4, false},
                                    {folder / "often", CandidateSource::recent, 30, true},
                                    {folder / "a", CandidateSource::recent, 2, true},
                                    {folder / "b", CandidateSource::recent, 2, true},
                                    {home / "Calibre Library", CandidateSource::recent, 1, true}}));

  core::write_file(config / "global.py.json", "[1]");
  // An array and an object of 4 MiB of blanks name no library, so the default returns.
  core::write_file(config / "gui.json", "{" + std::string(4 << 20, ' ') + "}");
  EXPECT_EQ(calibre::discover(config, home), std::vector{standard});
}
