#include "app/shell/widget_refresher.h"

#include <gtest/gtest.h>

#include "tests/fakes/surroundings.h"

namespace shell {
namespace {

using namespace std::chrono_literals;
using model::LockScreenPrivacy;

struct Widgets final : interface::WidgetSnapshotClient {
  core::Call<bool> writeWidgetSnapshot(std::filesystem::path) override {
    ++writes;
    return core::Result<bool>(true);
  }
  LockScreenPrivacy widgetLockScreenPrivacy() override { return {}; }
  core::Call<void> setWidgetLockScreenPrivacy(LockScreenPrivacy) override { return answer; }
  int writes = 0;
  core::Result<void> answer;
};

TEST(WidgetRefresher, WritesAfterAPauseAndAlsoWhileSomethingAlwaysChanges) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  for (int i = 0; i < 5; ++i) {
    widgets.set_needs_write();
    computer.wait(1s);
  }
  EXPECT_EQ(client.writes, 0);
  computer.wait(1s);
  EXPECT_EQ(client.writes, 1);

  for (int i = 0; i < 31; ++i) {
    widgets.set_needs_write();
    computer.wait(1s);
  }
  EXPECT_EQ(client.writes, 2);
  widgets.flush();
  computer.wait(60s);
  EXPECT_EQ(client.writes, 3);
}

TEST(WidgetRefresher, APrivacyThatIsNotStoredIsNotShown) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  client.answer = std::unexpected(core::CoreError{});
  widgets.set_privacy(LockScreenPrivacy::hide_all);
  computer.wait(5s);
  EXPECT_NE(widgets.privacy.peek(), LockScreenPrivacy::hide_all);
  client.answer = {};
  widgets.set_privacy(LockScreenPrivacy::hide_all);
  computer.wait(0s);
  EXPECT_EQ(widgets.privacy.peek(), LockScreenPrivacy::hide_all);
  EXPECT_EQ(client.writes, 1);
}

}  // namespace
}  // namespace shell
