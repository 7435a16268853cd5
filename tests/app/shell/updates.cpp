/*
 * Runs the update check against a real local HTTP service and looks at both places that show its
 * result: the sheet over the settings and the notice beside them. A test queues an answer with
 * offer, ask presses the button and waits until checking is possible again, and the text of the
 * open sheet tells the outcome. The page stays on one Updates object throughout, so a notice
 * outlives the sheet and carries over from one check to the next. Sheets must be closed between
 * two asks.
 */
#include "app/shell/updates.h"

#include <gtest/gtest.h>

#include "core/base/version.h"
#include "local/service.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/folder.h"
#include "view/probe.h"

namespace shell {
namespace {

struct UpdatesTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  support::Folder folder;
  core::SystemClock clock;
  local::LocalService service{folder / "service", clock};
  // The false lets a plain http address through, which the local service needs. Without it the
  // same address leaves checking disabled, as the last test shows.
  const UpdateFeed feed{service.url() + "updates.json", false};
  Updates updates{computer.surroundings(), feed};
  view::Probe page{view::VStack({view::View(UpdateSettings{updates, "0.1.0 (1)"}), UpdateNotice{updates}})};

  // One call answers one request. A further check without a new offer gets whatever the service
  // itself says at that path.
  void offer(std::string body, int status = 200) {
    service.answer_next("GET", "/updates.json",
                        [=](local::Visit& visit) { local::answer_json(visit, body, status, {}); });
  }
  // The parts are joined without escaping, so a quote or backslash in either would change the JSON
  // itself.
  static std::string release(const std::string& version, const std::string& address = "https://example.org/new") {
    return R"({"version": ")" + version + R"(", "page": ")" + address + R"("})";
  }
  void waitFor(const Updates& checking) {
    loop.until([&] { return checking.canCheck(); });
    page.settle();
  }
  // Leaves the sheet open for the caller to press or close. The button must be disabled right
  // after the press, before the loop runs, so that a second check can't start beside the first.
  std::string ask() {
    page.press("Check Now");
    EXPECT_FALSE(page.find("Check Now").enabled);
    waitFor(updates);
    return page.sheet().text();
  }
};

TEST_F(UpdatesTest, ANewerVersionLeadsToItsPageUntilACheckFindsNone) {
  offer(release("100.0"));
  EXPECT_TRUE(ask().contains("Quarrendel 100.0 is available"));
  EXPECT_TRUE(computer.desktop.asked.empty());
  page.sheet().press("Update");
  page.press("app-update");
  // One opening comes from the sheet and one from the notice. The check alone opened nothing.
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>(2, "open https://example.org/new"));

  // An object without a version is a failed check, and a failure must not take away an update that
  // was already found.
  offer("{}");
  ask(), page.close();
  EXPECT_TRUE(page.has("app-update"));
  EXPECT_TRUE(ask().contains("You're up to date"));  // the service's own answer
  page.close();
  EXPECT_FALSE(page.has("app-update"));
}

TEST_F(UpdatesTest, OnlyASoundFeedWithAHigherVersionIsAnUpdate) {
  const std::string own(core::program_version), current = "You're up to date", damaged = "Couldn't check for updates";
  // A trailing zero adds nothing: the program's own version with ".0" is still current, while with
  // ".1" it is newer. The last body is valid JSON followed by 100,000 spaces, so its size is what
  // gets it refused.
  const std::pair<std::string, std::string> cases[] = {{release(own + ".0"), current},
                                                       {release("0.0.99"), current},
                                                       {release(own + ".1"), "is available"},
                                                       {release("100."), damaged},
                                                       {release("100 call us"), damaged},
                                                       {release(""), damaged},
                                                       {release("99999999999999999999"), damaged},
                                                       {release("100", "http://example.org"), damaged},
                                                       {release("100", "file:///bin/sh"), damaged},
                                                       {R"({"version": 100})", damaged},
                                                       {"<html>", damaged},
                                                       {release("100") + std::string(100'000, ' '), damaged}};
  for (const auto& [body, said] : cases) {
    offer(body);
    EXPECT_TRUE(ask().contains(said)) << body.substr(0, 80);
    page.close();
  }
  // The same body would be an update with status 200, so here the status decides.
  offer(release("100"), 503);
  EXPECT_TRUE(ask().contains(damaged));
}

TEST_F(UpdatesTest, ALostConnectionIsToldWithoutAddresses) {
  Updates lost(computer.surroundings(), {"http://127.0.0.1:1/updates.json", false});
  view::Probe settings(UpdateSettings{lost, "0.1.0 (1)"});
  settings.press("Check Now");
  waitFor(lost), settings.settle();
  EXPECT_TRUE(settings.sheet().text().contains("Can't reach Quarrendel.")) << settings.sheet().text();
}

TEST_F(UpdatesTest, TheSwitchIsKeptAndItsChecksAreQuiet) {
  EXPECT_TRUE(updates.canCheck());  // none runs
  offer("broken");
  page.press("Check for updates automatically");
  waitFor(updates);
  offer(release("100"));
  // Once the pause is over the next check starts without a press. Its result reaches the notice,
  // but no sheet opens over what the reader is doing.
  computer.wait(Updates::pause);
  waitFor(updates);
  EXPECT_TRUE(page.has("app-update"));
  EXPECT_FALSE(page.hasSheet());
  {
    offer(release("101"));
    // The switch was stored as on, so a new object checks as soon as it is made.
    const Updates next_start(computer.surroundings(), feed);
    waitFor(next_start);
    EXPECT_EQ(next_start.version.peek(), "101");
  }
  page.press("Check for updates automatically");
  computer.wait(Updates::pause);
  EXPECT_TRUE(updates.canCheck());
  EXPECT_FALSE(Updates(computer.surroundings(), feed).checksAutomatically.peek());
  // The three are the switch being turned on, the pause running out and the next start. Turning
  // the switch off, waiting again and making another object add none.
  EXPECT_EQ(service.requests().size(), 3);
}

TEST_F(UpdatesTest, NothingCanBeCheckedWithoutAnHttpsFeed) {
  for (const std::string& address : {std::string(), feed.address}) {
    Updates none(computer.surroundings(), {address});
    view::Probe settings(UpdateSettings{none, "0.1.0 (1)"});
    EXPECT_FALSE(settings.find("Check Now").enabled);
    EXPECT_FALSE(settings.find("Check for updates automatically").enabled);
  }
}

}  // namespace
}  // namespace shell
