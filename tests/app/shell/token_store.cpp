#include "app/shell/token_store.h"

#include <gtest/gtest.h>
#include <libsecret/secret.h>
#include <signal.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "core/base/error.h"
#include "tests/support/folder.h"

namespace {

// A desktop of its own, with an open keyring.
class Desktop {
 public:
  Desktop() {
    unsetenv("DISPLAY"), unsetenv("WAYLAND_DISPLAY");  // nobody is asked for a password
    setenv("HOME", folder.path.c_str(), 1);
    setenv("XDG_DATA_HOME", folder.path.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);
    FILE* const bus = popen("dbus-daemon --session --fork --print-address=1 --print-pid=1 2> /dev/null", "r");
    char address[256];
    if (fscanf(bus, "%255s %d", address, &bus_) != 2) bus_ = 0;
    pclose(bus);
    if (!bus_) return;
    setenv("DBUS_SESSION_BUS_ADDRESS", address, 1);
    is_open = !std::system("printf x | gnome-keyring-daemon --unlock --components=secrets > /dev/null 2>&1");
  }
  ~Desktop() {
    if (bus_) kill(bus_, SIGTERM);  // and the keyring with it
  }

  const support::Folder folder;
  bool is_open = false;

 private:
  int bus_ = 0;
};

}  // namespace

TEST(DesktopTokenStore, KeepsOneSession) {
  const Desktop desktop;
  ASSERT_TRUE(desktop.is_open) << "there is no secret service";
  std::thread([] {  // as the core, which never asks it on the main thread
    shell::DesktopTokenStore store;
    EXPECT_EQ(store.load(), std::nullopt);
    store.clear();
    store.save("first");
    store.save("{\"name\":\"Zoë\"}");
    EXPECT_EQ(shell::DesktopTokenStore().load(), "{\"name\":\"Zoë\"}");
    store.save("");
    EXPECT_EQ(store.load(), "");
    store.clear();
    EXPECT_EQ(store.load(), std::nullopt);

    store.save("after a restart");
    ASSERT_EQ(std::system("gnome-keyring-daemon --replace --daemonize --components=secrets > /dev/null 2>&1"), 0);
    secret_service_disconnect();
    EXPECT_THROW(store.load(), core::Failure);  // it is locked
  })
      .join();
}
