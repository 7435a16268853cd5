/*
 * Checks how a start of the program behaves before there is a window: a later start passes its
 * words to the first through OneProgram, file addresses become paths, terminal questions are
 * answered at once, and service addresses are checked. The tests call the functions of the shell
 * directly and share no state. The first one alone needs an event loop, because its two starts
 * talk to each other while both are alive.
 */
#include "app/shell/start.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <future>

#include "app/shell/configuration.h"
#include "core/base/version.h"
#include "tests/support/folder.h"
#include "tests/support/token_store.h"
#include "tests/view/qt/settle.h"

namespace shell {
namespace {

using Words = std::vector<std::string>;

TEST(Start, ASecondStartHandsItsArgumentsToTheFirst) {
  int count = 0;
  QCoreApplication application(count, nullptr);
  const support::Folder folder;
  const std::filesystem::path data = folder / std::string(150, 'a');  // longer than the name of a socket may be
  auto first = std::make_unique<OneProgram>(data);
  ASSERT_TRUE(first->is_first());
  std::vector<Words> received;
  first->received = [&](const Words& words) { received.push_back(words); };

  const Words link{"quarrendel://oauth/callback?code=1&state=é", "/a book.epub"};
  for (const Words& arguments : {link, Words{}}) {
    // The second start runs on a thread of its own, so that this one stays free to receive while
    // hand_over is still under way.
    auto handed = std::async(std::launch::async, [&] {
      OneProgram second(data);
      return !second.is_first() && second.hand_over(arguments);
    });
    // A wait of zero seconds just asks whether the answer is there and does not block the loop
    // that has to produce it.
    settle_until([&] { return handed.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    EXPECT_TRUE(handed.get());
  }
  // A start without words arrives too, as an empty list, and the order of the starts is kept.
  EXPECT_EQ(received, (std::vector<Words>{link, {}}));

  // The folder is free again once the first is destroyed, so the next start on it becomes the
  // first.
  first.reset();
  EXPECT_TRUE(OneProgram(data).is_first());
}

TEST(Start, FilesAreFoundByTheirAddressesAndFromOtherFolders) {
  const std::filesystem::path here = std::filesystem::current_path();
  // Percent signs are decoded in file addresses alone: %20 becomes a space, %25 a percent sign and
  // %C3%A9 an é, while the plain path "/c%20d.epub" keeps its %20. A relative name is joined to
  // the current folder, and the sign-in link passes unchanged.
  EXPECT_EQ(absolute({"file:///home/ann/Bücher/A%20%25%20b%C3%A9.epub", "file://localhost/a.epub", "a b.epub",
                      "/c%20d.epub", "quarrendel://oauth/callback?code=1"}),
            (Words{"/home/ann/Bücher/A % bé.epub", "/a.epub", here / "a b.epub", "/c%20d.epub",
                   "quarrendel://oauth/callback?code=1"}));
}

TEST(Start, WhoAsksInATerminalIsAnsweredWithoutADesktop) {
  support::MemoryStore tokens;
  for (const std::string asked : {"--version", "--help"}) {
    std::string name = "quarrendel", option = asked;
    char* words[] = {name.data(), option.data(), nullptr};
    testing::internal::CaptureStdout();
    EXPECT_EQ(run(2, words, {}, tokens), 0);
    EXPECT_TRUE(testing::internal::GetCapturedStdout().contains(asked == "--help" ? "Usage: quarrendel"
                                                                                  : core::program_version));
  }
}

TEST(Start, OnlyALocalRunTakesOtherThanHttpsAddresses) {
  const struct {
    const char *api, *issuer;
    bool installed, local;
  } cases[] = {
      {" https://api.example.org/\t", "https://id.example.org", true, true},
      {"HTTPS://api.example.org", "https://id.example.org", true, true},
      {"https://api.example.org", " ", false, true},
      {"", "https://id.example.org", false, true},
      {"http://127.0.0.1:80", "https://id.example.org", false, true},
      {"https://api.example.org", "id.example.org", false, true},
  };
  for (const auto& row : cases) {
    for (const bool installed : {true, false}) {
      SCOPED_TRACE(std::string(row.api) + " | " + row.issuer);
      try {
        EXPECT_EQ(checked({row.api, row.issuer, "/tmp", installed}).api_base.find_first_of(" \t"), std::string::npos);
        EXPECT_TRUE(installed ? row.installed : row.local);
      } catch (const core::Failure& failure) {
        // Landing here is right just where the row's flag for this kind of run is false.
        EXPECT_FALSE(installed ? row.installed : row.local);
        EXPECT_STREQ(failure.what(),
                     "Quarrendel is misconfigured: this build needs https QVLAPIBase and QVLOIDCIssuer.");
      }
    }
  }
}

}  // namespace
}  // namespace shell
