/*
 * Runs the client against the in-memory Device and compares the files that the device ends up
 * with, so a test sees what a failed call leaves behind and not only what it returned. connect()
 * opens a session, the tests then set a refusal or a harm, and books_of() lists the storage, which
 * also clears up after interrupted sends. Much turns on handles, since the device deals them out
 * anew in each session.
 */
#include "core/mtp/client.h"

#include <gtest/gtest.h>

#include "core/base/ids.h"
#include "tests/core/mtp/device.h"

namespace {

using namespace mtp_test;
using namespace std::chrono_literals;
using Files = std::map<std::string, std::string>;

constexpr StorageId storage = Device::storage;
constexpr std::size_t mebibyte = 1 << 20;

// The device names its storages only in an open session, so transfers and transactions counted
// after this leave out the opening. Plugging in resets the device but keeps its files, which lets
// a test connect a second time.
Client connect(Device& device) {
  Client client(device.plug(), 0x1234, 1, device.clock, {});
  client.storages({});
  return client;
}

std::vector<std::string> books_of(Client& client) {
  std::vector<std::string> paths;
  for (const Found& book : client.books(storage, {}, {})) paths.push_back(book.path);
  return paths;
}

// Each call hands out the next piece, and empty ones at the end; min() is needed because substr()
// throws past the end. The pieces are views of the caller's bytes, which must outlive the source.
DataSource in_chunks(std::string_view bytes, std::size_t chunk) {
  return {bytes.size(), [rest = bytes, chunk]() mutable {
            return std::exchange(rest, rest.substr(std::min(chunk, rest.size()))).substr(0, chunk);
          }};
}

TEST(MtpSend, WhicheverTransferIsHarmedTheOldBookOrTheWholeNewOneStays) {
  const std::string fresh = core::random_bytes(2 * mebibyte + 500);  // with its header, whole packets
  const Files before{{"Books/Dune.epub", "old"}, {"Books/Emma.epub", "other"}, {"Books/Ulysses.epub", "third"}};
  Files after = before;
  after["Books/Dune.epub"] = fresh;
  for (const Harm harm :
       {Harm::cut, Harm::lengthened, Harm::repeated, Harm::refused, Harm::stalled, Harm::lost, Harm::unplugged}) {
    int failed = 0;
    // Harms the first transfer of a send, then the second, and so on, until the send is over in
    // fewer than n transfers and the harm can't strike.
    for (int n = 1;; ++n) {
      SCOPED_TRACE("harm " + std::to_string(static_cast<int>(harm)) + " at transfer " + std::to_string(n));
      Device device;
      for (const auto& [path, bytes] : before) device.add(path, bytes);
      Client client = connect(device);
      device.harm = harm;
      device.harmed_transfer = device.transfers + n;
      const bool is_sent = core::attempt([&] { client.send(storage, "Books/Dune.epub", DataSource::of(fresh), {}); });
      // Setting the number to 0 also switches the harm off for the checks below.
      if (device.transfers < std::exchange(device.harmed_transfer, 0)) break;
      failed += !is_sent;
      EXPECT_LT(device.clock.time, 75s);
      // The twin of the very last answer can only be met by the next transaction.
      if (harm == Harm::repeated && is_sent) core::attempt([&] { client.storages({}); });
      if (harm != Harm::unplugged) {
        EXPECT_EQ(failure_of([&] { client.storages({}); }), "");
      }

      // A new connection shows what really stays. A send that reported success must have left the
      // new book; one that failed may have left the old or the new, but no mixture.
      Client next = connect(device);
      EXPECT_EQ(books_of(next).size(), 3u);
      EXPECT_TRUE(device.files() == after || (!is_sent && device.files() == before));
    }
    // Without this the loop would pass even if the harm did nothing.
    EXPECT_GT(failed, 5);
  }
}

TEST(MtpSend, SizesAroundPacketsAndTransfersComeBackTheSame) {
  Device device;
  Client client = connect(device);
  const std::string noise = core::random_bytes(9 * mebibyte);
  for (const std::size_t border : {13ul, 512ul, 1024ul, mebibyte, 2 * mebibyte, 8 * mebibyte}) {
    // The header adds 12 bytes, so from 512 up, border - 12 fills whole packets and the transfer
    // needs an empty one to end it; its neighbours fall a byte short and a byte over. The smallest
    // border gives sizes 0, 1 and 2.
    for (const std::size_t size : {border - 13, border - 12, border - 11, border, border + 1}) {
      const std::string_view bytes(noise.data(), size);
      const Entry sent = client.send(storage, "本/Война 𝄞.epub", in_chunks(bytes, 99'999), {});
      EXPECT_TRUE(client.read_chunked(sent, {}) == bytes) << size;
    }
  }
  EXPECT_EQ(books_of(client), std::vector<std::string>{"本/Война 𝄞.epub"});
  EXPECT_EQ(device.counts[get_partial_object], 2);
  // The day's last digit is left open because noon UTC on the 15th is already the 16th far to the
  // east.
  EXPECT_TRUE(device.objects[device.handle_of("本/Война 𝄞.epub")].date.starts_with("2024031"));
}

TEST(MtpSend, SizesAroundFourGibibytesArriveWhole) {
  Device device;
  Client client = connect(device);
  const std::string chunk(mebibyte, 'x');
  // With the 12 bytes of the header the first makes 0xFFFF'FFFE, which a 32-bit length still
  // holds, and the second 0x1'0000'0000, which it doesn't. The third is a size that is itself too
  // large for 32 bits.
  for (const std::uint64_t size : {0xFFFF'FFF2ull, 0xFFFF'FFF4ull, 0x1'0000'0001ull}) {
    const auto read = [&, left = size]() mutable {
      const std::string_view next = std::string_view(chunk).substr(0, left);
      left -= next.size();
      return next;
    };
    EXPECT_EQ(client.send(storage, "Atlas.pdf", {size, read}, {}).size, size);
  }
}

TEST(MtpSend, ASourceThatStopsFailsOrLiesLeavesTheOldBook) {
  for (const std::uint16_t refusal : {0, 0x2005}) {  // of renames
    Device device;
    device.add("Dune.epub", "old");
    device.refusal = [&](Operation asked) { return asked == set_object_prop_value ? refusal : 0; };
    Client client = connect(device);
    client.send(storage, "Emma.epub", DataSource::of("other"), {});
    const std::string chunk(mebibyte, 'x');
    std::stop_source stop;
    int reads = 0;
    // The first two reads give a mebibyte each and `third` decides what follows, so the failure
    // meets a send that is under way. The files are compared right after it, with no listing in
    // between to tidy up.
    const auto send = [&](std::uint64_t size, const std::function<std::string_view()>& third) {
      reads = 0;
      const std::string failure = failure_of([&] {
        client.send(storage, "Dune.epub", {size, [&] { return ++reads < 3 ? std::string_view(chunk) : third(); }},
                    stop.get_token());
      });
      EXPECT_EQ(device.files(), (Files{{"Dune.epub", "old"}, {"Emma.epub", "other"}})) << failure;
      return failure;
    };
    EXPECT_EQ(send(3 * mebibyte, [] { return ""; }), "incomplete transfer: 2097152 of 3145728 bytes");
    // The source is read beyond its stated size, or the surplus byte would go unnoticed.
    EXPECT_EQ(send(2 * mebibyte, [] { return "x"; }), "incomplete transfer: 2097153 of 2097152 bytes");
    EXPECT_EQ(send(3 * mebibyte, []() -> std::string_view { throw std::runtime_error("disk"); }), "disk");
    // This comes last because a requested stop can't be taken back. It is requested during the
    // third read, and no fourth read may follow.
    EXPECT_EQ(send(9 * mebibyte, [&] { return stop.request_stop(), std::string_view(chunk); }), "cancelled");
    EXPECT_EQ(reads, 3);
  }
}

TEST(MtpSend, RefusedRenamesDatesAndFormatsAreWorkedAround) {
  const std::pair<Operation, std::uint16_t> refusals[] = {{set_object_prop_value, 0x2005},
                                                          {set_object_prop_value, 0xA80A},
                                                          {send_object_info, 0x2002},
                                                          {send_object_info, 0x200B},
                                                          {send_object_info, 0x201A}};
  for (const auto& refusal : refusals) {
    Device device;
    device.add("Dune.epub", "old");
    device.refusal = [&](Operation asked) {
      // The device counts a request before it asks for a refusal, so 1 means the first one, and a
      // second try gets through.
      return asked == refusal.first && device.counts[asked] == 1 ? refusal.second : 0;
    };
    Client client = connect(device);
    client.send(storage, "dune.epub", DataSource::of("new"), {});
    EXPECT_EQ(device.files(), (Files{{"dune.epub", "new"}})) << refusal.second;
  }
}

TEST(MtpSend, WithoutRenamesABookThatHasArrivedStaysThoughItsSizeCannotBeAsked) {
  Device device;
  device.add("Dune.epub", "old");
  device.refusal = [&](Operation asked) {
    if (asked == set_object_prop_value) return 0x2005;
    // With renames refused the book's bytes go over twice, and this fails the question that
    // follows the second time. The old copy is gone in the end, so removing the new one over an
    // unknown size would lose the book.
    return asked == get_object_info && device.counts[send_object] == 2 ? 0x2002 : 0;
  };
  Client client = connect(device);
  EXPECT_THROW(client.send(storage, "Dune.epub", DataSource::of("new"), {}), MtpError);
  EXPECT_EQ(device.files(), (Files{{"Dune.epub", "new"}}));
}

TEST(MtpSend, ABookWhoseNameDiffersOnlyInItsLettersCaseStays) {
  for (const std::uint16_t refusal : {0, 0x2002}) {  // of the rename that gives the new file its name
    Device device;
    for (const char* path : {"Emma.epub", "EMMA.epub"}) device.add(path, path);
    device.refusal = [&](Operation asked) {
      return asked == set_object_prop_value && device.counts[asked] == 2 ? refusal : 0;
    };
    Client client = connect(device);
    // The exact spelling decides which of the two files is replaced. When the second rename fails,
    // Emma.epub must get back both its name and its old bytes.
    EXPECT_EQ(core::attempt([&] { client.send(storage, "Emma.epub", DataSource::of("new"), {}); }), refusal == 0);
    EXPECT_EQ(device.files(), (Files{{"EMMA.epub", "EMMA.epub"}, {"Emma.epub", refusal ? "Emma.epub" : "new"}}));
  }
}

TEST(MtpSend, ANameThatLeavesNoRoomForAnEndingIsReplacedAsAnyOther) {
  // This makes 254 characters, and 255 are refused as a name. A temporary ending only fits if
  // letters are cut off, and the book with 240 letters shows that a shortened name harms no
  // neighbour.
  const std::string name = std::string(249, 'a') + ".epub";
  Device device;
  device.add(name, "old");
  device.add(std::string(240, 'a') + ".epub", "another");
  Client client = connect(device);
  client.send(storage, name, DataSource::of("new"), {});
  EXPECT_EQ(device.files(), (Files{{name, "new"}, {std::string(240, 'a') + ".epub", "another"}}));

  // The old one has given its name away, and the new one can't take it.
  int renames = 0;
  device.refusal = [&](Operation operation) {
    return operation == set_object_prop_value && ++renames == 2 ? 0x2002 : 0;
  };
  EXPECT_THROW(client.send(storage, name, DataSource::of("newer"), {}), MtpError);
  EXPECT_EQ(device.files(), (Files{{name, "new"}, {std::string(240, 'a') + ".epub", "another"}}));
}

TEST(MtpSend, WhatCannotBeSentIsRefusedBeforeAnythingIsWritten) {
  Device device;
  device.add("Books/Dune.epub", "old");
  Client client = connect(device);
  // Folders are matched without regard to case, as "books" meets Books. The two objects counted at
  // the end are Books and Dune.epub, so no folder was made for a path that then failed.
  const std::pair<std::string, std::string> cases[] = {
      {"books", "a folder exists with this name"},
      {"Books/Dune.epub/a.epub", "a file exists where a folder is needed"},
      {"a.kvzpart", "cannot encode: invalid file name"},
      {std::string(255, 'a'), "cannot encode: invalid file name"},
      {"DCIM/x/a.epub", "destination folder is ignored for this device"}};
  for (const auto& one : cases)
    EXPECT_EQ(failure_of([&] { client.write_path(storage, one.first, DataSource::of("x"), {}); }), one.second);
  EXPECT_EQ(device.objects.size(), 2u);
}

TEST(MtpClient, AListingSettlesWhatInterruptedSendsHaveLeftAndShowsOnlyBooks) {
  Device device;
  // Each file holds the path it was added under, so its bytes tell where it came from. An old copy
  // on its own gets its name back, as Cut.epub does; one beside a finished Done.epub is deleted,
  // and so are the parts.
  for (const char* path : {"a/b/Cut.epub.KVZOLD", "a/b/Cut.kvzpart", "a/Done.epub.kvzold", "a/Done.epub", "a b/Z.PDF",
                           "a/._Z.pdf", "notes.txt", "a/notes.txt", "Music/x.epub", ".morvenhale/x.epub",
                           ".morvenhale/covers/Cut.kvzpart", "a/README", "a/.kvzold"})
    device.add(path, path);
  // A slash inside a name makes this look like the path of a real book, which must still be listed
  // just once.
  device.objects[device.add("trap", "")].name = "a/Done.epub";
  Client client = connect(device);
  // The order goes folder by folder: as plain text "a b/" would come before "a/", since a space
  // sorts before a slash.
  EXPECT_EQ(books_of(client), (std::vector<std::string>{"a/Done.epub", "a/b/Cut.epub", "a/notes.txt", "a b/Z.PDF"}));
  EXPECT_EQ(client.read_path(storage, "A/B/cut.epub", 100, {}), "a/b/Cut.epub.KVZOLD");
  for (const char* path : {"a/b/Cut.kvzpart", "a/Done.epub.kvzold", ".morvenhale/covers/Cut.kvzpart"})
    EXPECT_FALSE(device.handle_of(path)) << path;
  EXPECT_TRUE(device.handle_of("a/.kvzold"));
}

TEST(MtpClient, WhatTheDeviceRemovesDuringAListingIsLeftOut) {
  Device device;
  for (const char* path : {"Books/a.epub", "Books/b.epub", "Books/c.epub"}) device.add(path, path);
  device.refusal = [&](Operation asked) {
    // The first question can only be about Books itself, so by the second the client already holds
    // the handles of its files. That of b.epub then leads nowhere, and the device answers 0x2009.
    if (asked == get_object_info && device.counts[asked] == 2) device.objects.erase(device.handle_of("Books/b.epub"));
    return 0;
  };
  Client client = connect(device);
  EXPECT_EQ(books_of(client), (std::vector<std::string>{"Books/a.epub", "Books/c.epub"}));
}

TEST(MtpClient, OneMoreBookCostsTheSameAmongFewAndMany) {
  const auto cost = [](int books) {
    Device device;
    for (int i = 0; i < books; ++i) device.add("documents/" + std::to_string(i) + ".azw3", "x");
    Client client = connect(device);
    books_of(client);
    // Counted only after the listing, whose own cost may grow with the books.
    const int before = device.transactions;
    client.send(storage, "documents/new.azw3", DataSource::of("x"), {});
    return device.transactions - before;
  };
  EXPECT_EQ(cost(3), cost(300));
}

TEST(MtpClient, AFolderIsDescribedAtOnceOrElseObjectByObject) {
  for (const bool is_refused : {false, true}) {
    Device device;
    device.extensions = "";
    device.refusal = [&](Operation asked) { return is_refused && asked == get_object_prop_list ? 0x2002 : 0; };
    for (const char* path : {"Books/a.epub", "Books/b.epub", "Books/c/d.epub"}) device.add(path, "12345");
    Client client = connect(device);
    EXPECT_EQ(books_of(client).size(), 3u);
    EXPECT_EQ(client.find(storage, "Books/b.epub", {})->size, 5u);
    // Two folders and three files are five objects: with the list refused each is described once,
    // and find() asks for none of them again.
    EXPECT_EQ(device.counts[get_object_info], is_refused ? 5 : 2);
  }
}

TEST(MtpClient, ARemovalTakesItsOwnFileAndOnlyFoldersThatWeMade) {
  Device device;
  for (const char* path : {"Theirs/A.epub", "Theirs/a.epub", "Tree/x/y", "Tree/z"}) device.add(path, path);
  Client client = connect(device);
  client.send(storage, "Books/Ours/Deep/b.epub", DataSource::of("b"), {});
  client.delete_file(storage, "Books/Ours/Deep/b.epub", {});
  // Books stays although the send made it; only the folders below it go with their last file.
  EXPECT_TRUE(device.handle_of("Books") && !device.handle_of("Books/Ours"));
  EXPECT_EQ(failure_of([&] { client.delete_file(storage, "Tree", {}); }), "not a file");
  EXPECT_EQ(failure_of([&] { client.delete_file(storage, "Tree//z", {}); }), "no such file");
  EXPECT_TRUE(client.delete_path(storage, "tree", {}));
  EXPECT_FALSE(client.delete_path(storage, "", {}));
  client.close();  // the next session has other handles
  client.delete_file(storage, "Theirs/a.epub", {});
  EXPECT_EQ(device.files(), (Files{{"Theirs/A.epub", "Theirs/A.epub"}}));
  client.delete_file(storage, "Theirs/A.epub", {});
  EXPECT_TRUE(device.handle_of("Theirs"));
}

TEST(MtpClient, AHandleIsNotUsedBeyondItsSession) {
  for (int n = 1; n <= 10; ++n) {
    SCOPED_TRACE("the session ends at transaction " + std::to_string(n));
    Device device;  // in its next session, "a" and "Other/y" swap their handles, and so do the folders
    // With five objects a new session turns handle h into 6 - h. While "a" is 5 and "Other/y" is
    // 1, the next session has them the other way round, so a handle kept too long would delete the
    // wrong file, or the wrong folder in place of Tree.
    for (const char* path : {"a", "Tree/x", "Other/y"}) device.add(path, path);
    Client client = connect(device);
    device.refusal = [&, at = device.transactions + n](Operation) { return device.transactions == at ? 0x2003 : 0; };
    core::attempt([&] { client.delete_file(storage, "a", {}); });
    core::attempt([&] { client.delete_path(storage, "Tree", {}); });
    device.refusal = {};
    EXPECT_EQ(client.read_path(storage, "Other/y", 100, {}), "Other/y");

    const Entry listed = client.find(storage, "Other/y", {}).value();
    client.close();
    client.storages({});
    EXPECT_EQ(failure_of([&] { client.read(listed, {}); }), "the device has ended its session");
    EXPECT_EQ(failure_of([&] { client.read_partial(listed, 0, 1, {}); }), "the device has ended its session");
  }
}

TEST(MtpClient, ABusyDeviceIsAskedSixTimes) {
  Device device;
  Client client = connect(device);
  int busy = 5;
  // Five refusals are outlasted by the sixth try, and the waits between come to 5750 ms on the
  // device's clock. Six refusals use up the tries.
  device.refusal = [&](Operation) { return busy-- > 0 ? 0x2019 : 0; };
  EXPECT_EQ(failure_of([&] { client.storages({}); }), "");
  EXPECT_EQ(device.clock.time, 5750ms);
  busy = 6;
  EXPECT_EQ(failure_of([&] { client.storages({}); }), "device busy");
}

}  // namespace
