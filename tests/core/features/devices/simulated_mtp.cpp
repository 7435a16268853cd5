// The drivers against a responder that was written apart from them.
#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/base/workers.h"
#include "core/features/devices/open_mtp.h"
#include "local/readers/readers.h"
#include "tests/support/folder.h"
#include "tests/support/listing_cache.h"

namespace {

using devices::DeviceError;
using Harm = local::Responder::Harm;
namespace ptp = local::ptp;

// Plugs in a simulated reader whose storage is a folder on disk, so a test can look at the same
// files through the driver and straight through the file system. `listings` belongs to the
// fixture, so what it remembers outlasts each reopening and replugging until a test clears it.
class SimulatedMtp : public testing::Test {
 protected:
  SimulatedMtp() { plug(); }

  // The key comes from each plugging, so the responder has to be looked up anew. The device goes
  // first because it was opened under the old key. The constructor arrives with an empty key and
  // has nothing to unplug.
  void plug() {
    device.reset();
    if (!key.empty()) readers.unplug(key);
    key = readers.plug(local::reader_kind("mtp"), folder.path);
    responder = readers.responder(key);
  }
  void open() {
    device.reset();
    devices::MtpOpening opening =
        readers.mtp_opening(key, {.workers = workers, .clock = clock, .listing_cache = &listings});
    // With no wait for the storage, a locked one is reported at once.
    opening.storage_wait = {};
    device = features::open_mtp(readers, opening, {});
  }
  model::SentBook send(std::shared_ptr<devices::BookSource> source) {
    return device->send_book({.format = model::BookFormat::epub, .metadata = {"Dune"}, .source = source}, {}, {});
  }
  model::SentBook send(const std::string& bytes) { return send(devices::bytes_source(bytes)); }
  std::string stored(const model::SentBook& book) { return core::read_file(folder / "main" / book.path, 1 << 20); }

  // Gives nothing when the step succeeds. Only a DeviceError becomes a value; another exception
  // goes on and fails the test.
  static std::optional<DeviceError::Kind> failure_of(const std::function<void()>& step) {
    try {
      step();
      return {};
    } catch (const DeviceError& error) { return error.kind; }
  }

  support::Folder folder;
  local::Readers readers;
  core::SystemClock clock;
  core::Workers workers;
  support::MemoryListingCache listings;
  std::string key;
  std::shared_ptr<local::Responder> responder;
  std::unique_ptr<devices::Device> device;
};

TEST_F(SimulatedMtp, AHarmedReplacementLeavesTheOldBookOrTheNewOne) {
  const std::string old_bytes = "old", new_bytes(1012, 'n');
  open();
  const model::SentBook book = send(old_bytes);
  // One undisturbed replacement is counted first, so that the loop below can harm each of its
  // transfers in turn.
  const std::size_t before = responder->transfers();
  send(new_bytes);
  const std::size_t transfers = responder->transfers() - before;

  for (const Harm harm : {Harm::stall, Harm::unplug, Harm::damage, Harm::cut, Harm::lengthen, Harm::repeat}) {
    int failures = 0;
    for (std::size_t n = 1; n <= transfers; ++n) {
      SCOPED_TRACE("harm " + std::to_string(std::to_underlying(harm)) + " to transfer " + std::to_string(n));
      // Puts the old bytes back, since the round before may have left the new ones.
      send(old_bytes);
      responder->harm(n, harm);
      const bool has_failed = failure_of([&] { send(new_bytes); }).has_value();
      failures += has_failed;
      if (harm == Harm::unplug) plug();
      open();
      // Two books besides the one sent: a harmed replacement neither loses a book nor leaves a
      // partial one in the list.
      ASSERT_EQ(device->list_books({}, {}, {}).size(), 3u);
      // The old bytes are accepted only if the sending reported a failure. A success has to mean
      // the new ones.
      ASSERT_TRUE(stored(book) == new_bytes || (has_failed && stored(book) == old_bytes));
    }
    // Without a single failure the harm would not have reached the driver, and the checks above
    // would prove little.
    EXPECT_GT(failures, 0);
  }
}

TEST_F(SimulatedMtp, OnlyAnOlderCopyOfTheSameBookIsReplaced) {
  const auto send_edition = [&](const char* id, const char* text) {
    return stored(device->send_book({.format = model::BookFormat::epub,
                                     .metadata = {"Dune"},
                                     .source = devices::bytes_source(text),
                                     .library_book_id = id},
                                    {}, {}));
  };
  open();
  const model::SentBook theirs = send("theirs");
  // With the cache emptied, nothing here remembers that "theirs" was sent by this computer.
  listings.entries.clear();
  for (const char* text : {"first", "second"})
    for (const char* id : {"a", "b"}) EXPECT_EQ(send_edition(id, text), text);
  EXPECT_EQ(stored(theirs), "theirs");
  // The two that were there, "theirs", and one for each id, as "second" took the place of "first"
  // under both.
  EXPECT_EQ(device->list_books({}, {}, {}).size(), 5u);
}

TEST_F(SimulatedMtp, AFileThatSomebodyHasPutInThePlaceOfOursStays) {
  open();
  const model::SentBook ours = send("first");
  // Goes past the driver and puts six bytes where five were sent, while `listings` still remembers
  // the sending.
  core::write_file(folder / "main" / ours.path, "theirs");
  plug();
  open();
  EXPECT_NE(send("second").path, ours.path);
  EXPECT_EQ(stored(ours), "theirs");
}

TEST_F(SimulatedMtp, WhatAnotherComputerHasSentIsKnownByItsContent) {
  const auto send_text = [&](const std::string& text) {
    return device->send_book({.format = model::BookFormat::epub,
                              .metadata = {"Dune"},
                              .source = devices::bytes_source(text),
                              .blake3 = core::blake3(text),
                              .library_book_id = "a"},
                             {}, {});
  };
  open();
  const std::string there = send_text("text").device_key;
  // "text" and "next" are equally long, so without the cache their size cannot tell them apart.
  listings.entries.clear();
  EXPECT_NE(send_text("next").device_key, there);
  listings.entries.clear();
  EXPECT_TRUE(send_text("text").already_present);
}

TEST_F(SimulatedMtp, EachObstacleIsToldAndPasses) {
  using enum DeviceError::Kind;
  responder->deny(true);
  EXPECT_EQ(failure_of([&] { open(); }), access_denied);
  responder->deny(false);
  auto file_manager = responder->claim();
  EXPECT_EQ(failure_of([&] { open(); }), busy);
  file_manager.reset();
  responder->set_storage({.is_locked = true});
  EXPECT_EQ(failure_of([&] { open(); }), needs_unlock);
  // Replaces the whole state of the storage, so this also ends the lock.
  responder->set_storage({.is_full = true});
  open();
  EXPECT_EQ(failure_of([&] { send("Sand."); }), no_space);
  // The lack of space is noticed before an object is sent.
  EXPECT_EQ(responder->operations(ptp::send_object), 0u);

  responder->set_storage({});
  // A reader that refuses to have properties set still gets its book, and over the connection
  // opened while it was full.
  responder->refuse(ptp::set_object_property, ptp::not_supported);
  device->storages({});
  EXPECT_EQ(stored(send("Sand.")), "Sand.");
}

TEST_F(SimulatedMtp, ABookTooLargeForItsContainersLengthArrives) {
  // 4,294,967,796 bytes, of which a 32-bit length would keep only 500.
  constexpr std::uint64_t size = (1ull << 32) + 500;
  // Only the size is kept. The source below likewise leaves the buffer as it is and just tells how
  // much of it counts, down to 0 at the end.
  responder->set_storage({.keeps_bytes = false});
  open();
  const model::SentBook book = send(devices::reader_source(size, [](std::uint64_t at, std::span<char> buffer, auto&) {
    return std::min<std::uint64_t>(buffer.size(), size - at);
  }));
  EXPECT_EQ(std::filesystem::file_size(folder / "main" / book.path), size);
}

}  // namespace
