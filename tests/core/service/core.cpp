/*
 * Tests what happens before a reader can sign in: which addresses a configuration may hold, and
 * how the data folder is claimed and brought up to date. The address table runs through refusal(),
 * which turns an accepted configuration into an empty string. The folder tests lay out old files
 * first and then construct a service::DataFolder, because its constructor does the locking and the
 * moving.
 */
#include "core/service/core.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/token_store.h"

namespace {

// Gives the message of the refusal, or an empty string if the addresses pass, so one table can
// hold both outcomes.
std::string refusal(const service::Configuration& configuration) {
  try {
    service::check_addresses(configuration);
    return "";
  } catch (const core::Failure& failure) {
    EXPECT_EQ(failure.error().category, core::ErrorCategory::invalid_input);
    return failure.error().message;
  }
}

TEST(Configuration, OnlyHttpsLeavesTheComputer) {
  const std::string good = "https://api.example.org", redirect = "quarrendel://oauth/callback";
  const struct {
    std::string api_base, issuer, redirect_uri;
    bool requires_https;
    std::string message;
  } cases[] = {
      {good, good, redirect, true, ""},
      {"HTTPS://api.example.org", good, redirect, true, ""},
      {"http://127.0.0.1/", good, redirect, true, "api_base must be an https address in this build: http://127.0.0.1/"},
      {good, "ftp://id.example.org", redirect, true,
       "oidc_issuer must be an https address in this build: ftp://id.example.org"},
      {good, good, "http://example.org/", true,
       "redirect_uri must be an https address in this build: http://example.org/"},
      {"http://a", "http://b", redirect, true, "api_base must be an https address in this build: http://a"},
      {"http://LocalHost:8080", "http://[::1]/", redirect, false, ""},
      {"http://127.9.9.9", good, "http://example.org", false, ""},
      {"http://192.168.0.1", "http://b", redirect, false, "the API address must use https: http://192.168.0.1/"},
      {good, "ftp://localhost/", redirect, false, "the identity provider address must use https: ftp://localhost/"},
  };
  for (const auto& [api_base, issuer, redirect_uri, requires_https, message] : cases) {
    service::Configuration configuration{api_base, issuer, "/", requires_https};
    configuration.redirect_uri = redirect_uri;
    EXPECT_EQ(refusal(configuration), message);
  }
  // Only the start of the message is compared; the rest describes the parse error.
  EXPECT_TRUE(refusal({"no address", good, "/"}).starts_with("api_base: "));
}

struct DataFolder : testing::Test {
  support::Folder folder;
  const core::Id one = core::Id::random(), two = core::Id::random();
  // Each file holds its own name as its text, so a test can recognise it after a move.
  void write(const std::string& name) {
    std::filesystem::create_directories((folder / name).parent_path());
    core::write_file(folder / name, name);
  }
  bool has(const std::string& name) { return std::filesystem::exists(folder / name); }
};

TEST_F(DataFolder, OneProgramAtATime) {
  {
    const service::DataFolder first(folder.path);
    try {
      const service::DataFolder second(folder.path);
      FAIL();
    } catch (const core::Failure& failure) { EXPECT_EQ(failure.error().message, "Quarrendel is already open."); }
  }
  // The first holder is gone at the end of the block, so the folder can be claimed again.
  const service::DataFolder next(folder.path);
}

TEST_F(DataFolder, TheLibraryOfOlderVersionsGoesToTheFirstReader) {
  write("library.sqlite3");
  write("library.sqlite3-wal");
  write("blobs/aa");
  const service::DataFolder data(folder.path);
  EXPECT_FALSE(has("library.sqlite3"));
  const auto first = data.of_account(one);
  EXPECT_EQ(core::read_file(first / "library.sqlite3-wal", 100), "library.sqlite3-wal");
  EXPECT_TRUE(std::filesystem::exists(first / "blobs/aa"));
  // of_account() only names the second reader's folder here; nothing exists there yet.
  EXPECT_FALSE(std::filesystem::exists(data.of_account(two)));
  EXPECT_EQ(data.of_account(one), first);
}

TEST_F(DataFolder, AMoveThatWasBrokenOffIsFinished) {
  // The state after a move stopped halfway: the library is already in legacy.moving, its -wal
  // still in the old place. Both must end up in legacy, since SQLite needs them side by side.
  write("accounts/legacy.moving/library.sqlite3");
  write("library.sqlite3-wal");
  const service::DataFolder data(folder.path);
  EXPECT_TRUE(has("accounts/legacy/library.sqlite3"));
  EXPECT_TRUE(has("accounts/legacy/library.sqlite3-wal"));
  EXPECT_FALSE(has("library.sqlite3-wal"));
}

// The place is taken, so moving the old library there would overwrite another one.
TEST_F(DataFolder, ASecondOldLibraryIsLeftAlone) {
  write("library.sqlite3");
  write("accounts/legacy/library.sqlite3");
  const service::DataFolder data(folder.path);
  EXPECT_TRUE(has("library.sqlite3"));
}

}  // namespace
