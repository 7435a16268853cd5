#include "app/shell/updates.h"

#include <gtest/gtest.h>

#include "view/probe.h"

namespace shell {
namespace {

struct FakeUpdater final : Updater {
  explicit FakeUpdater(bool automatic) : automatic(automatic) {}
  void check(bool quietly) override { asked += quietly ? "quietly " : "loudly "; }
  bool checksAutomatically() const override { return automatic; }
  void setChecksAutomatically(bool on) override { automatic = on; }
  bool automatic;
  std::string asked;
};

TEST(Updates, AreCheckedAsTheReaderWishes) {
  FakeUpdater updater(false);
  Updates updates(&updater);
  EXPECT_EQ(updater.asked, "");
  view::Probe page(view::VStack({view::View(UpdateSettings{updates, "1.2 (?)"}), UpdateNotice{updates}}));
  EXPECT_FALSE(page.find("Check Now").enabled);
  page.press("Check for updates automatically");
  EXPECT_TRUE(updater.automatic);
  updater.onCanCheck(true);
  page.settle();
  page.press("Check Now");

  EXPECT_FALSE(page.has("Update"));
  updater.onFound("1.3");
  page.settle();
  EXPECT_TRUE(page.text().contains("Quarrendel 1.3 is available"));
  page.press("Update");
  updater.onFound("");
  page.settle();
  EXPECT_FALSE(page.has("Update"));
  EXPECT_EQ(updater.asked, "loudly loudly ");

  FakeUpdater daily(true);
  EXPECT_TRUE(Updates(&daily).checksAutomatically);
  EXPECT_EQ(daily.asked, "quietly ");
}

TEST(Updates, NothingCanBeCheckedWithoutAnUpdater) {
  Updates updates;
  view::Probe page(UpdateSettings{updates, "1.2 (?)"});
  EXPECT_FALSE(page.find("Check Now").enabled);
  EXPECT_FALSE(page.find("Check for updates automatically").enabled);
}

}  // namespace
}  // namespace shell
