/*
 * Starts a dbus-daemon whose socket and rules lie in a folder of the object's own, then points the
 * environment variable of the replaced bus there. Create it before anything in the process
 * connects to that bus, since a connection already made stays with the old one.
 */
#pragma once
#include <signal.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "core/base/files.h"
#include "tests/support/folder.h"

namespace support {

// A bus of the test's own, in place of that of the "SYSTEM" or the "SESSION".
class PrivateBus {
 public:
  explicit PrivateBus(const std::string& replaced) {
    const std::string address = "unix:path=" + (folder_ / "bus").string();
    core::write_file(folder_ / "rules", "<busconfig><listen>" + address + R"(</listen><policy context="default">
        <allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/></policy></busconfig>)");
    const std::string command = "dbus-daemon --fork --print-pid --config-file=" + (folder_ / "rules").string();
    std::FILE* const told = ::popen(command.c_str(), "r");
    // The daemon prints its process number before the command returns; the destructor needs that
    // to end it.
    if (std::fscanf(told, "%d", &daemon_) != 1) throw std::runtime_error("no dbus-daemon");
    ::pclose(told);
    ::setenv(("DBUS_" + replaced + "_BUS_ADDRESS").c_str(), address.c_str(), true);
  }
  ~PrivateBus() { ::kill(daemon_, SIGTERM); }

 private:
  Folder folder_;
  pid_t daemon_ = 0;
};

}  // namespace support
