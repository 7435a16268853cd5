// Our client and our responder could share a misunderstanding. Here the real libusb stands between them, and libmtp's
// tools are the witness.
#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

#include <random>
#include <regex>

#include "core/base/files.h"
#include "core/mtp/client.h"
#include "core/usb/backend.h"
#include "tests/support/folder.h"
#include "tests/support/private_bus.h"
#include "tests/support/seed.h"
#include "tests/witness/bridge.h"

namespace {

using Harm = local::Responder::Harm;
using usb::EndpointKind;
using usb::UsbError;
using namespace std::chrono_literals;

constexpr mtp::StorageId storage = local::ptp::Objects::storage_id;

// The generator starts anew at each call, so equal seeds and sizes give equal bytes and a failure
// can be repeated.
std::string noise(std::size_t size) {
  std::mt19937 random(support::seed());
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// Empty if the step went well. Exceptions other than UsbError pass through and fail the test.
std::optional<UsbError::Kind> failure_of(const std::function<void()>& step) {
  try {
    step();
    return {};
  } catch (const UsbError& error) { return error.kind; }
}

// Stands in for the service that shows readers in a file manager, GNOME's or KDE's.
class FileManager {
 public:
  // The connection is opened and named here, and from then on only the thread uses it. Without
  // flags the request for a name does not queue, so a name that is already taken fails the
  // expectation.
  FileManager(const char* name, std::function<void()> let_go, const char* module = "kmtpd")
      : let_go_(std::move(let_go)), module_(module) {
    sd_bus_open_user(&bus_);
    sd_bus_add_fallback(bus_, nullptr, "/", answer, this);
    EXPECT_GE(sd_bus_request_name(bus_, name, 0), 0);
    thread_ = std::jthread([this](const core::Stop& stop) {
      // Waits only when nothing was left to process, and for 10,000 microseconds at most, so a
      // stop is noticed soon.
      while (!stop.stop_requested() && !has_quit_)
        if (sd_bus_process(bus_, nullptr) == 0) sd_bus_wait(bus_, 10'000);
      // Flushing sends the reply to a quit before the connection closes. Closing gives up the
      // name, which is how others see that the service is gone.
      sd_bus_flush_close_unref(bus_);
    });
  }

 private:
  // Serves every path. The questions are answered at once; only quit and Unmount go on to let_go_.
  // Returning 0 leaves a call unhandled.
  static int answer(sd_bus_message* call, void* self, sd_bus_error*) {
    if (sd_bus_message_is_method_call(call, "org.gtk.vfs.MountTracker", "ListMounts")) {
      const char* const me = sd_bus_message_get_destination(call);
      // The trash comes first, so a client that unmounts whatever is listed first is caught by the
      // check of the path below. In each entry the 1 is the boolean and the four zeros are the
      // lengths of empty arrays.
      return sd_bus_reply_method_return(call, "a(sossssssbay(aya{sv})ay)", 2,                             //
                                        me, "/org/gtk/vfs/mount/1", "Trash", "trash:",                    //
                                        "", "", "", "", 1, 0, 0, 0, 0,                                    //
                                        me, "/org/gtk/vfs/mount/2", "Reader", "mtp:host=Maker_Reader_1",  //
                                        "", "", "", "", 1, 0, 0, 0, 0);
    }
    if (sd_bus_message_is_method_call(call, "org.kde.kmtp.Daemon", "listDevices"))
      return sd_bus_reply_method_return(call, "ao", 1, "/modules/kmtpd/device0");
    // The bare module name stands where a real service would send XML.
    if (sd_bus_message_is_method_call(call, "org.freedesktop.DBus.Introspectable", "Introspect"))
      return sd_bus_reply_method_return(call, "s", static_cast<FileManager*>(self)->module_);
    if (sd_bus_message_is_method_call(call, "org.qtproject.Qt.QCoreApplication", "quit"))
      static_cast<FileManager*>(self)->has_quit_ = true;
    else if (sd_bus_message_is_method_call(call, "org.gtk.vfs.Mount", "Unmount"))
      EXPECT_STREQ(sd_bus_message_get_path(call), "/org/gtk/vfs/mount/2");
    else
      return 0;
    // Comes before the reply, so the interface is already free when the caller hears of it.
    static_cast<FileManager*>(self)->let_go_();
    return sd_bus_reply_method_return(call, "");
  }

  const std::function<void()> let_go_;
  const char* const module_;
  bool has_quit_ = false;  // only on its thread
  sd_bus* bus_ = nullptr;
  // Declared last and so destroyed first: it is stopped and joined while the members it uses still
  // exist.
  std::jthread thread_;
};

// Members are made in the order they are declared: the responder needs the folder, the bridge
// claims the responder, and the backend comes after the device exists. They go in reverse.
class Witness : public testing::Test {
 protected:
  Witness() { std::filesystem::create_directory(folder / "main"); }

  std::unique_ptr<usb::Link> link() { return backend->open_mtp(backend->devices().at(0).key, 0); }
  // Each call has a client of its own, closed before it returns, so that our client and libmtp's
  // tools take turns at the one responder.
  void with_client(const std::function<void(mtp::Client&)>& act) {
    mtp::Client client(link(), kind.usb.vendor_id, kind.usb.product_id, clock, {});
    client.storages({});
    act(client);
    client.close();
  }

  // What it has said. The tools end well whatever happens.
  std::string tool(const std::string& command) {
    // The shell sees the command as it is, so callers must quote names with spaces. A tool that
    // hangs is ended after 60 seconds with a status other than 0, which fails the expectation.
    const std::string line = "cd " + folder.path.string() + " && LC_ALL=C.UTF-8 timeout 60 " + command + " > said 2>&1";
    const int status = std::system(line.c_str());
    const std::string said = core::read_file(folder / "said", 1 << 24);
    EXPECT_EQ(status, 0) << command << ": " << said;
    return said;
  }
  std::string id_by_libmtp(const std::string& name, std::size_t size) {
    const std::string said = tool("mtp-files");
    // The space at the end keeps a size of 50 from matching 500. The name is used as a pattern, so
    // its dot matches any character. Without a match the id is empty.
    const std::regex entry("File ID: (\\d+)\\s+Filename: " + name + "\\s+File size " + std::to_string(size) + ' ');
    std::smatch found;
    EXPECT_TRUE(std::regex_search(said, found, entry)) << said;
    return found[1];
  }

  // With the header of 12 bytes, 500 and 1012 end at a packet's border, and 1,048,564 at that of a transfer.
  static constexpr std::size_t sizes[] = {1, 499, 500, 501, 512, 1012, 1'048'564, 3'000'000};
  // Accents, a Chinese character and spaces put the conversion of names to the test as well.
  const std::string name = "Été на 本.epub";

  support::Folder folder;
  const local::ReaderKind kind = local::reader_kind("kindle-mtp");
  local::Responder responder{kind, folder.path};
  witness::Bridge bridge{kind.usb, responder};
  const std::unique_ptr<usb::Backend> backend = usb::linux_backend();
  core::SystemClock clock;
};

TEST_F(Witness, WhatWeSendLibmtpListsFetchesAndDeletes) {
  for (const std::size_t size : sizes) {
    SCOPED_TRACE(size);
    const std::string bytes = noise(size), path = "documents/" + name;
    with_client([&](mtp::Client& client) { client.send(storage, path, mtp::DataSource::of(bytes), {}); });
    const std::string id = id_by_libmtp(name, size);
    tool("mtp-getfile " + id + " fetched");
    // Compared inside EXPECT_TRUE, so that a failure does not print megabytes of noise.
    EXPECT_TRUE(core::read_file(folder / "fetched", size) == bytes);
    tool("mtp-delfile -n " + id);
    with_client([&](mtp::Client& client) { EXPECT_FALSE(client.find(storage, path, {})); });
  }
}

TEST_F(Witness, WhatLibmtpSendsWeListFetchAndDelete) {
  for (const std::size_t size : sizes) {
    SCOPED_TRACE(size);
    const std::string bytes = noise(size);
    core::write_file(folder / name, bytes);
    const std::string said = tool("mtp-sendfile '" + name + "' /");
    with_client([&](mtp::Client& client) {
      const auto files = client.list(storage, "", {});
      // Leaves only the lambda: the file is then not deleted, and the loop goes on with the next
      // size.
      ASSERT_EQ(files.size(), 1u) << said;
      EXPECT_EQ(files[0].name, name);
      EXPECT_TRUE(client.read(files[0], {}) == bytes) << said;
      client.delete_file(storage, name, {});
    });
  }
  EXPECT_FALSE(tool("mtp-files").contains("File ID"));
}

TEST_F(Witness, TheLinuxLinkTellsItsFailuresApart) {
  using enum UsbError::Kind;
  const std::string key = backend->devices().at(0).key;
  // Both values come from the descriptors that Bridge::control answers with.
  EXPECT_EQ(backend->ms_os_descriptor(key, 5s), (usb::MsOsCompat{"MTP", 0xFE}));
  // A key that is not the listed one and a number other than the 0 used by link() both count as
  // disconnected.
  EXPECT_EQ(failure_of([&] { backend->open_mtp("1-1@3", 0); }), disconnected);
  EXPECT_EQ(failure_of([&] { backend->open_mtp(key, 1); }), disconnected);
  bridge.claim_error = EBUSY;
  EXPECT_EQ(failure_of([&] { link(); }), in_use);
  // Must be 0 again before the next line, which needs a claim that succeeds.
  bridge.claim_error = 0;

  const auto claimed = link();
  char packet[512];
  const auto read = [&](usb::Timeout limit) {
    return failure_of([&] { claimed->read(EndpointKind::bulk_in, packet, limit); });
  };
  EXPECT_EQ(read(0ms), timeout);
  // 100 bytes are no whole packet. The bridge would let such a read wait for data, so io shows
  // that our link refuses it itself.
  EXPECT_EQ(failure_of([&] { claimed->read(EndpointKind::bulk_in, {packet, 100}, 5s); }), io);
  responder.harm(1, Harm::stall);
  EXPECT_EQ(read(5s), stall);
  // The halt must show in the device's status too. Once it is cleared, a read runs into its limit
  // again instead of a stall.
  EXPECT_EQ(usb::device_status(*claimed, 5s).endpoints, std::vector{local::Responder::bulk_in});
  claimed->clear_halt(EndpointKind::bulk_in);
  EXPECT_EQ(read(20ms), timeout);

  responder.set_storage({.is_locked = true});
  responder.set_storage({});
  // An event is a header of 12 bytes and here one parameter of 4. The buffer has room for a whole
  // packet, as our link asks.
  EXPECT_EQ(claimed->read(EndpointKind::interrupt, {packet, claimed->packet_size(EndpointKind::interrupt)}, 5s), 16u);
  // Comes last, since nothing can be read after it.
  responder.unplug();
  EXPECT_EQ(read(5s), disconnected);
}

TEST_F(Witness, AReaderThatTheFileManagerHoldsIsTakenFromIt) {
  const support::PrivateBus bus("SESSION");
  for (const char* const name : {"org.gtk.vfs.Daemon", "org.kde.kmtpd5"}) {
    SCOPED_TRACE(name);
    bridge.claim_error = EBUSY;
    // With no file manager on the bus the claim must fail. Only that shows that the success below
    // is due to the one that lets go.
    EXPECT_EQ(failure_of([&] { link(); }), UsbError::Kind::in_use);
    // Runs on the file manager's thread while umockdev's thread reads the value, hence the atomic.
    const FileManager files(name, [&] { bridge.claim_error = 0; });
    EXPECT_EQ(failure_of([&] { link(); }), std::nullopt);
  }
  bridge.claim_error = EBUSY;
  // With this module loaded the service must not be told to quit. If it were, claim_error would
  // become 0 and the link would open.
  const FileManager files("org.kde.kmtpd5", [&] { bridge.claim_error = 0; }, "kioexecd");
  EXPECT_EQ(failure_of([&] { link(); }), UsbError::Kind::in_use) << "a document opened from a network folder is lost";
}

}  // namespace
