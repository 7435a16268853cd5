/*
 * Checks what the database of devices keeps across a closing and reopening, and what it makes of
 * content it cannot use. The tests write through the store, or past it with raw SQL, meta values
 * and damaged bytes, then read back through the store. Keys, deny lists and pending edits that
 * cannot be read must not stop the rest from working. Whoever touches the file directly, other
 * than to add a row, closes the store first and reopens it afterwards.
 */
#include "core/features/devices/store.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

using features::DeviceStore;

class DeviceDatabase : public testing::Test {
 protected:
  // Closes the database before the same file is opened again, so that what is read next comes from
  // the disk and not from the former object.
  void reopen() {
    store.reset();
    store.emplace(path, clock);
  }

  support::Folder folder;
  support::ManualClock clock;
  const std::filesystem::path path = folder / "devices.sqlite3";
  // Declared last because it is built from `path` and `clock`, which must exist before it and
  // outlive it.
  std::optional<DeviceStore> store{std::in_place, path, clock};
};

TEST_F(DeviceDatabase, TheKeyOfIdsStaysUnlessItIsNoKey) {
  const core::Digest key = store->id_key();
  reopen();
  EXPECT_EQ(store->id_key(), key);
  // Capital digits are a valid key too; it is the same 32 bytes, written back in small letters.
  store->set_meta("id_key", std::string(64, 'A'));
  EXPECT_EQ(core::hex(store->id_key()), std::string(64, 'a'));
  // One digit too few, and the right length with a letter that is no hex digit.
  for (const std::string& wrong : {std::string(63, 'a'), std::string(63, 'a') + 'g'}) {
    store->set_meta("id_key", wrong);
    const core::Digest fresh = store->id_key();
    // The replacement is stored as well as returned, or each call would give another key.
    EXPECT_EQ(store->get_meta("id_key"), core::hex(fresh));
  }
}

TEST_F(DeviceDatabase, ADenyListThatCannotBeReadIsEmpty) {
  // A quote, a backslash and an empty entry have to survive being stored as JSON.
  const std::vector<std::string> keys{"1949:0004:\"G0\\", ""};
  store->set_deny_list(keys);
  EXPECT_EQ(store->deny_list(), keys);
  // A list of something other than strings, a good list with text after it, and an object in place
  // of a list.
  for (const char* wrong : {"[1]", "[\"a\"] x", "{}"}) {
    store->set_meta("deny", wrong);
    EXPECT_TRUE(store->deny_list().empty()) << wrong;
  }
}

TEST_F(DeviceDatabase, ALinkIsReplacedWholeAndBelongsToOneReader) {
  const core::Id emma = core::Id::random(), dune = core::Id::random();
  store->save_link("kobo", "a.epub", {emma, model::BookMetadata{"Emma"}});
  store->save_link("kindle", "a.epub", {emma, model::BookMetadata{"Emma"}});
  // Has no metadata, and that of the link before must not shine through.
  store->save_link("kobo", "a.epub", {dune});
  EXPECT_EQ(store->links("kobo").at("a.epub").book_id, dune);
  EXPECT_FALSE(store->links("kobo").at("a.epub").sent);
  store->remove_link("kobo", "a.epub");
  reopen();
  EXPECT_TRUE(store->links("kobo").empty());
  EXPECT_EQ(store->links("kindle").at("a.epub").sent.value().title, "Emma");
}

// A fresh link fits whatever file has its key. The first listing ties it to that file's size and
// title, and later listings leave this alone: after sizes 3 and 4 it still means 3. Saving the
// link again unties it.
TEST_F(DeviceDatabase, ALinkIsOfTheFileThatWasListedFirst) {
  const core::Id emma = core::Id::random();
  store->save_link("kobo", "a.epub", {emma});
  const auto is_of = [&](std::uint64_t size, const char* title) {
    return store->links("kobo").at("a.epub").is_of({.device_key = "a.epub", .size = size, .metadata = {title}});
  };
  EXPECT_TRUE(is_of(4, "Emma"));
  for (const std::uint64_t size : {3, 4})
    store->complete_links("kobo", {{.device_key = "a.epub", .size = size, .metadata = {"Emma"}}}, true);
  EXPECT_TRUE(is_of(3, "Emma"));
  EXPECT_FALSE(is_of(4, "Emma"));
  EXPECT_FALSE(is_of(3, "Persuasion"));
  store->save_link("kobo", "a.epub", {emma});
  EXPECT_TRUE(is_of(5, "Persuasion"));
}

TEST_F(DeviceDatabase, OnlyWhatAnOlderVersionHasSentIsStillKnownByItsLink) {
  const core::Id emma = core::Id::random();
  store.reset();
  core::Database(path).script(  // as the first version made it
      "DROP TABLE device_links; CREATE TABLE device_links (device TEXT NOT NULL, device_key TEXT NOT NULL, "
      "book_id TEXT NOT NULL, sent TEXT, PRIMARY KEY (device, device_key));");
  const std::vector<model::DeviceBook> listed{{.device_key = "a.epub", .size = 3, .metadata = {"Emma"}}};
  const std::string as_listed = json::encode(listed[0].metadata),
                    as_sent = json::encode(model::BookMetadata{.title = "Emma", .publisher = "Hill"});
  // A link is dropped if it has no metadata, or just what the reader lists anyway. The publisher
  // "Hill", which the listing lacks, shows that the metadata came from a sending. That counts only
  // where the reader does not note our books itself.
  for (const auto& [sent, notes_ours, is_ours] : {std::tuple(std::optional<std::string>(), false, false),
                                                  {as_listed, false, false},
                                                  {as_sent, false, true},
                                                  {as_sent, true, false}}) {  // the reader itself will tell
    // Names its columns, so that it works on the old table in the first round and on the one the
    // store has opened since.
    core::Database(path).run(
        "INSERT OR REPLACE INTO device_links (device, device_key, book_id, sent) "
        "VALUES ('kobo', 'a.epub', ?, ?)",
        emma.text(), sent);
    reopen();
    store->complete_links("kobo", listed, notes_ours);
    const auto links = store->links("kobo");
    ASSERT_EQ(links.contains("a.epub"), is_ours) << sent.value_or("") << notes_ours;
    if (is_ours) { EXPECT_EQ(links.at("a.epub").sign, features::Match::file); }
    store.reset();
  }
}

TEST_F(DeviceDatabase, EditsWaitInTheirOrderPastOneThatCannotBeRead) {
  const core::Id first = store->enqueue("kobo", "a", model::SetSeries{"Dune", 2});
  const core::Id other = store->enqueue("kindle", "a", std::string("Classics"));
  // An edit of a kind the store does not know, queued between two good ones.
  core::Database(path).run("INSERT INTO pending_device_ops (op_id, device, device_key, op) VALUES (?, 'kobo', 'b', ?)",
                           core::Id::random().text(), R"({"fold_corner": 3})");
  store->enqueue("kobo", "c", model::ReadingStateUpdate{model::ReadStatus::finished});
  reopen();
  auto waiting = store->take_for("kobo");
  ASSERT_EQ(waiting.size(), 2u);
  EXPECT_EQ(waiting[0].op, model::PendingOp(model::SetSeries{"Dune", 2}));

  // Both ids are acknowledged for the Kobo alone, so the Kindle's edit goes on waiting. "c" is
  // still there because taking edits does not remove them.
  store->ack("kobo", std::vector{first, other});
  waiting = store->take_for("kobo");
  ASSERT_EQ(waiting.size(), 1u);
  EXPECT_EQ(waiting[0].device_key, "c");
  EXPECT_EQ(store->take_for("kindle").size(), 1u);
}

TEST_F(DeviceDatabase, ADamagedFileIsSetAsideAndANewOneBegun) {
  // The second round damages the file begun in the first and leaves its first 4096 bytes whole.
  // The name ".damaged" is taken by then, so the copy gets a number and the earlier one is not
  // overwritten.
  for (const auto& [from, kept] :
       {std::pair(0, ".damaged"), std::pair(4096, ".damaged-2")}) {  // its head, or its tables
    store->put("kindle", "a.azw3", "facts");
    store.reset();
    std::string bytes = core::read_file(path, 1 << 20);
    std::fill(bytes.begin() + from, bytes.end(), 'x');
    core::write_file(path, bytes);

    reopen();
    EXPECT_EQ(core::read_file(path.string() + kept, 1 << 20), bytes);
    EXPECT_FALSE(store->get("kindle", "a.azw3"));
    store->put("kindle", "a.azw3", "new");
    EXPECT_EQ(store->get("kindle", "a.azw3"), "new");
  }
}

}  // namespace
