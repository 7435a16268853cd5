/*
 * Runs the desktop's token store against a real keyring daemon on a session bus of its own.
 * Desktop prepares the environment, starts the bus and opens the keyring, or leaves that to a
 * service which D-Bus starts. KWallet then answers the wallet's calls on the same bus and notes
 * whether a sync came. A Desktop has to exist before anything else asks for the session bus,
 * because GLib shares one such connection within a process.
 */
#include "app/shell/token_store.h"

#include <gtest/gtest.h>
#include <libsecret/secret.h>
#include <signal.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "core/base/clock.h"
#include "core/base/error.h"
#include "core/base/files.h"
#include "tests/support/folder.h"

namespace {

// The daemon reads the password of the keyring from its input, here a single x without a line
// break.
const char* const open_keyring = "printf x | gnome-keyring-daemon --unlock --components=secrets > /dev/null 2>&1";

// A desktop of its own, with an open keyring. That of KDE is there once D-Bus was asked to start KWallet.
class Desktop {
 public:
  explicit Desktop(bool is_kde = false) {
    unsetenv("DISPLAY"), unsetenv("WAYLAND_DISPLAY");  // nobody is asked for a password
    // The keyring's files follow these folders, so they land in the temporary one and not in the
    // home of whoever runs the tests.
    setenv("HOME", folder.path.c_str(), 1);
    setenv("XDG_DATA_HOME", folder.path.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);
    const std::string here = folder.path;
    if (is_kde) {
      // D-Bus runs this script when KWallet is asked for. It opens the keyring, waits up to 60
      // seconds for the secret service to appear, and ends with 1 without having taken the
      // wallet's name, which leaves that name free for the class KWallet.
      core::write_file(folder.path / "wallet", open_keyring + std::string("\ngdbus wait --session --timeout 60 "
                                                                          "org.freedesktop.secrets; exit 1"));
      core::write_file(folder.path / "org.kde.kwalletd5.service",
                       "[D-BUS Service]\nName=org.kde.kwalletd5\nExec=/bin/sh " + here + "/wallet\n");
      // The bus looks for services in this folder alone, so the one written above is what it can
      // start.
      core::write_file(folder.path / "bus",
                       "<busconfig><type>session</type><listen>unix:dir=" + here + "</listen><servicedir>" + here +
                           "</servicedir><policy context=\"default\"><allow send_destination=\"*\"/>"
                           "<allow eavesdrop=\"true\"/><allow own=\"*\"/></policy></busconfig>");
    }
    // With --fork the command returns once the bus runs, and its output holds the address and then
    // the process number.
    const std::string start = "dbus-daemon --fork --print-address=1 --print-pid=1 " +
                              (is_kde ? "--config-file=" + here + "/bus" : "--session") + " 2> /dev/null";
    FILE* const bus = popen(start.c_str(), "r");
    char address[256];
    // The width of 255 leaves room for the closing zero. Unless both values were read, bus_ stays
    // 0 and is_open false.
    if (fscanf(bus, "%255s %d", address, &bus_) != 2) bus_ = 0;
    pclose(bus);
    if (!bus_) return;
    setenv("DBUS_SESSION_BUS_ADDRESS", address, 1);
    // The desktop ends a little before this process, which GLib would end with it.
    g_dbus_connection_set_exit_on_close(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr), false);
    // The command gives 0 when it worked. For KDE nothing is opened yet, since the script does so
    // later.
    is_open = is_kde || !std::system(open_keyring);
  }
  ~Desktop() {
    // The check matters: kill with 0 would signal the whole process group, this test included.
    if (bus_) kill(bus_, SIGTERM);  // and the keyring with it
  }

  const support::Folder folder;
  bool is_open = false;

 private:
  int bus_ = 0;
};

// What KWallet has beside the secret service, on this program's own connection.
class KWallet {
 public:
  // The object is registered before the name is requested, so a caller who finds the name also
  // finds its methods. Calls are answered on the thread that runs the main loop.
  KWallet() {
    static const GDBusInterfaceVTable table{answer, nullptr, nullptr, {}};
    GDBusNodeInfo* const about = g_dbus_node_info_new_for_xml(
        "<node><interface name='org.kde.KWallet'>"
        "<method name='networkWallet'><arg type='s' direction='out'/></method>"
        "<method name='isOpen'><arg type='s'/><arg type='b' direction='out'/></method>"
        "<method name='open'><arg type='s'/><arg type='x'/><arg type='s'/><arg type='i' direction='out'/></method>"
        "<method name='sync'><arg type='i'/><arg type='s'/></method></interface></node>",
        nullptr);
    g_dbus_connection_register_object(bus_, "/modules/kwalletd5", about->interfaces[0], &table, this, nullptr, nullptr);
    g_dbus_node_info_unref(about);
    g_variant_unref(g_dbus_connection_call_sync(bus_, "org.freedesktop.DBus", "/", "org.freedesktop.DBus",
                                                "RequestName", g_variant_new("(su)", "org.kde.kwalletd5", 0), nullptr,
                                                G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    std::thread([] { g_main_loop_run(g_main_loop_new(nullptr, false)); }).detach();  // its process ends soon
  }

  // Set on the thread of the main loop and read by the test, hence atomic.
  std::atomic<bool> is_written = false;

 private:
  // Open hands out the handle 7, and a sync counts as written just when it brings the same 7 back.
  // For sync, said stays null, which GLib sends as an empty answer.
  static void answer(GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant* asked,
                     GDBusMethodInvocation* call, void* self) {
    const std::string_view name(method);
    GVariant* said = nullptr;
    if (name == "networkWallet") said = g_variant_new("(s)", "kdewallet");
    if (name == "isOpen") said = g_variant_new("(b)", true);
    if (name == "open") said = g_variant_new("(i)", 7);
    if (name == "sync") {
      gint32 handle = 0;
      g_variant_get(asked, "(i&s)", &handle, nullptr);
      static_cast<KWallet*>(self)->is_written = handle == 7;
    }
    g_dbus_method_invocation_return_value(call, said);
  }

  GDBusConnection* const bus_ = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
};

}  // namespace

TEST(DesktopTokenStore, KeepsOneSession) {
  const Desktop desktop;
  ASSERT_TRUE(desktop.is_open) << "there is no secret service";
  std::thread([] {  // as the core, which never asks it on the main thread
    shell::DesktopTokenStore store;
    // Nothing stored is nullopt, which differs from a stored empty text, as the lines below show.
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
    // The new daemon was given no password, so the keyring is there but locked.
    ASSERT_EQ(std::system("gnome-keyring-daemon --replace --daemonize --components=secrets > /dev/null 2>&1"), 0);
    // Libsecret keeps its connection to the service; dropping it makes the next load turn to the
    // new daemon.
    secret_service_disconnect();
    EXPECT_THROW(store.load(), core::Failure);  // it is locked
  })
      .join();
}

TEST(DesktopTokenStore, StartsKWalletOnceAndHasItWriteAtOnce) {
  // In this style the child runs the test program anew and so begins without a bus connection from
  // an earlier test.
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process has one session bus
  const auto is_kept = [] {
    const Desktop desktop(true);
    // This first save comes before KWallet is on the bus, so it is the one that can have D-Bus
    // start the script. The save that is timed follows once the wallet answers.
    shell::DesktopTokenStore().save("first");
    const KWallet wallet;
    const core::SystemClock clock;
    const auto start = clock.now();
    shell::DesktopTokenStore().save("session");
    return shell::DesktopTokenStore().load() == "session" && wallet.is_written &&
           clock.now() - start < std::chrono::seconds(4);
  };
  // _Exit skips the handlers and destructors of statics, as the main loop still runs on its
  // detached thread. The Desktop is gone by then, since is_kept has returned.
  EXPECT_EXIT(std::_Exit(is_kept() ? 0 : 1), testing::ExitedWithCode(0), "");
}
