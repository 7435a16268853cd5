/*
 * Tests cache::migrate, which brings a library database to version 12, and what a Cache keeps from
 * one opening to the next. The typical test migrates a new database, turns it back into an older
 * state with a script, migrates again, and compares table definitions or rows. The first call is
 * needed because the scripts change tables that it makes. The last two tests open whole libraries
 * and follow the replica id, which waiting edits must agree with.
 */
#include "core/cache/schema.h"

#include <gtest/gtest.h>

#include "core/cache/cache.h"
#include "core/cache/error.h"
#include "core/cache/text.h"
#include "core/sync/op.h"
#include "core/sync/validate.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

using core::Database;

namespace {

// Leaves out the keys that migrate keeps for its own bookkeeping, so that tests see just the other
// entries.
constexpr const char* notes = "SELECT key FROM meta WHERE key <> 'schema.folded' AND key NOT LIKE 'projected.%'";

struct Schema : testing::Test {
  support::Folder folder;
  // Built from folder, so it must be declared after it.
  const std::filesystem::path path = folder / "library.sqlite3";

  static std::string all(Database& database, std::string_view sql) {
    std::string text;
    for (core::Statement rows = database.query(sql); rows.next();) (text += rows.text(0)) += '\n';
    return text;
  }
  static std::string definitions(Database& database) {
    // SQLite stores no SQL for its automatic indexes, and a NULL would swallow the name in front
    // of it. Sorting by name makes the result independent of the order in which things were made.
    return all(database, "SELECT name || ': ' || coalesce(sql, '') FROM sqlite_schema ORDER BY name");
  }
};

}  // namespace

TEST_F(Schema, ANewDatabaseGetsAllTablesAndOpensAgainUnchanged) {
  Database database(path);
  cache::migrate(database);
  EXPECT_EQ(all(database, "PRAGMA user_version"), "12\n");
  const std::string made = definitions(database);
  // The colon and blank match the form that definitions gives, so a mere mention of the name
  // within other SQL does not count.
  for (const char* name : {"reading_sessions: ", "highlights_newest: ", "books_fts_by_id: "})
    EXPECT_NE(made.find(name), std::string::npos) << name;
  cache::migrate(database);
  EXPECT_EQ(definitions(database), made);
}

TEST_F(Schema, AnOlderDatabaseKeepsItsEditsAndReadsTheLogAgain) {
  Database database(path);
  cache::migrate(database);
  // An upgraded database must end with the very definitions of a new one.
  const std::string newest = definitions(database);
  // As version 7 left it.
  database.script(R"(
    DROP TABLE shelved_works; DROP TABLE highlight_reviews; DROP TABLE collections; DROP TABLE reading_sessions;
    PRAGMA user_version = 7;
    INSERT INTO meta VALUES ('sync.cursor', 'c1'), ('replica.id', 'r');
    INSERT INTO applied_ops VALUES ('theirs'), ('ours');
    INSERT INTO pending_ops(op_id, hlc, entity_id, body) VALUES ('ours', 'h', 'e', '{}'))");
  cache::migrate(database);
  EXPECT_EQ(definitions(database), newest);
  // The cursor and the op "theirs" are forgotten, so the log can be read from its start and
  // applied anew. "ours" is still in the queue and stays known.
  EXPECT_EQ(all(database, "SELECT op_id FROM applied_ops"), "ours\n");
  EXPECT_EQ(all(database, notes), "replica.id\n");
}

TEST_F(Schema, WhatAnOlderProgramStillHadToDoIsOwed) {
  Database database(path);
  cache::migrate(database);
  // The version is already 12 here, so these two entries are turned into rows of owed without any
  // version step.
  database.script(R"(INSERT INTO meta VALUES ('sync.moved_statuses', '["Emma"]'), ('sync.sent_notes',
    '[{"entity":"book","entity_id":"b","field":"note","value":"A"},{"entity":"book","entity_id":"b","field":"note","value":"AB"}]')
  )");
  cache::migrate(database);
  // Two notes were sent for the same field, and only the later one, "AB", is owed. The status has
  // no details, which leaves a blank at the end of its line.
  EXPECT_EQ(all(database, "SELECT kind || ' of ' || about || ' ' || details FROM owed"),
            "status of Emma \n"
            "sent_note of book b note {\"entity\":\"book\",\"entity_id\":\"b\",\"field\":\"note\",\"value\":\"AB\"}\n");
}

TEST_F(Schema, TheNamesOfAnOlderDatabaseAreSortedWithoutTheirAccents) {
  Database database(path);
  cache::migrate(database);
  database.script(R"(
    INSERT INTO books(id) VALUES ('b');
    INSERT INTO fields VALUES ('b', 'title', '"Émile"', '1700000000000-000000-other', 'o');
    DELETE FROM meta)");
  cache::migrate(database);
  // With meta empty, nothing says how the names were folded, so migrate must fold them again:
  // "émile" and "çelik" lose their accents.
  database.script("DELETE FROM meta; UPDATE books SET sort_title = 'émile', author_sort = 'çelik'");
  cache::migrate(database);
  EXPECT_EQ(all(database, "SELECT sort_title || author_sort FROM books"), "emilecelik\n");
  // Its letters were not those of Arabic.
  database.script("UPDATE meta SET value = '1'; UPDATE books SET title = 'کتاب', sort_title = 'کتاب'");
  cache::migrate(database);
  // The Persian kaf of the title has become the Arabic one, so both spellings sort alike.
  EXPECT_EQ(all(database, "SELECT sort_title FROM books"), "كتاب\n");
  // Another older value in meta makes migrate sort once more. The expected text comes from
  // sort_key, so this holds whatever form a number takes in a key.
  database.script("UPDATE meta SET value = '2'; UPDATE books SET title = 'Vol. 10', sort_title = 'vol. 10'");
  cache::migrate(database);
  EXPECT_EQ(all(database, "SELECT sort_title FROM books"), cache::sort_key("Vol. 10") + "\n");
}

TEST_F(Schema, TheTextsOfAnOlderDatabaseAreIndexedByLetter) {
  Database database(path);
  cache::migrate(database);
  const std::string newest = definitions(database);
  // The old index splits texts into words. The books table has no "b", so the row found below can
  // only have been carried over from this index, with its rowid 7.
  database.script(R"(
    DROP TABLE books_fts;
    CREATE VIRTUAL TABLE books_fts USING fts5(
      id UNINDEXED, title, authors, series, tags, description, tokenize = 'unicode61 remove_diacritics 2');
    INSERT INTO books_fts(rowid, id, title, description) VALUES (7, 'b', 'Sea', 'Waves'))");
  cache::migrate(database);
  EXPECT_EQ(definitions(database), newest);
  // One letter is enough to find "Waves".
  EXPECT_EQ(all(database, "SELECT rowid || id || title || description FROM books_fts('w*')"), "7bSeaWaves\n");
}

TEST_F(Schema, ANewerDatabaseIsRefusedUnchanged) {
  Database database(path);
  // One version above the newest that is supported, with a table that migrate does not know and
  // must leave alone.
  database.script("CREATE TABLE theirs(x); PRAGMA user_version = 13");
  const std::string before = definitions(database);
  try {
    cache::migrate(database);
    FAIL();
  } catch (const cache::CacheError& error) {
    EXPECT_STREQ(error.what(), "cache schema v13 is newer than this app supports (v12); update the app");
  }
  EXPECT_EQ(definitions(database), before);
}

// The first try ends between the last step and the new rows for lists and searches.
TEST_F(Schema, AProjectionThatFailedIsMadeAtTheNextOpening) {
  Database database(path);
  cache::migrate(database);
  database.script(R"(
    DROP TABLE page_cache; DROP TABLE shelved_works; DROP TABLE highlight_reviews; DROP TABLE collections;
    DROP TABLE reading_sessions; PRAGMA user_version = 5;
    ALTER TABLE reading_events RENAME TO away)");
  // The steps to version 12 go through, then the projection misses reading_events, which the
  // script has renamed.
  EXPECT_THROW(cache::migrate(database), core::DatabaseError);
  EXPECT_EQ(all(database, "PRAGMA user_version"), "12\n");
  // As the version is already 12, it cannot tell that work is left. This entry does, and it goes
  // once a later migrate succeeds.
  EXPECT_EQ(all(database, notes), "schema.project\n");
  database.script("ALTER TABLE away RENAME TO reading_events");
  cache::migrate(database);
  EXPECT_EQ(all(database, notes), "");
}

TEST_F(Schema, ALibraryKeepsItsReplicaIdAndItsNotes) {
  const support::ManualClock clock;
  std::string replica;
  {
    cache::Cache library(folder.path, clock);
    replica = library.replica_id();
    EXPECT_EQ(replica.size(), 33u);
    library.set_meta("a", "1");
    library.set_meta("a", "2");
    library.set_meta("b", "3");
    library.delete_meta("b");
  }
  // The first Cache is closed by now, so these values come from the disk.
  cache::Cache library(folder.path, clock);
  EXPECT_EQ(library.replica_id(), replica);
  EXPECT_EQ(library.get_meta("a"), "2");
  EXPECT_EQ(library.get_meta("b"), std::nullopt);
}

TEST_F(Schema, ACopyOfALibraryGoesByANameOfItsOwnAndSoDoItsWaitingEdits) {
  const support::ManualClock clock;
  const support::Folder copy;
  std::string replica;
  {
    cache::Cache library(folder.path, clock);
    replica = library.replica_id();
    library.record({core::sync::set_field("book", core::Id::random().text(), "title", "Mine")});
  }
  // Copied after the library was closed, so that no edit is still on its way into the file.
  std::filesystem::copy(folder.path, copy.path, std::filesystem::copy_options::recursive);
  // This Cache lives only for the one statement. The opening gives the copy its own id, and the
  // loop below checks that the id stays the same at the next one.
  const std::string own = cache::Cache(copy.path, clock).replica_id();
  EXPECT_NE(own, replica);
  for (const auto& [path, name] : {std::pair(copy.path, own), {folder.path, replica}}) {
    cache::Cache library(path, clock);
    EXPECT_EQ(library.replica_id(), name);
    const auto waiting = library.pending_batch(2).ops;
    ASSERT_EQ(waiting.size(), 1u);
    // The op is checked against the name of the library it waits in, so in the copy it must have
    // changed over to the new id.
    EXPECT_EQ(core::sync::validate_client_op(waiting[0], name, clock.unix_ms()), std::nullopt);
    // The stored field and the waiting op carry the same stamp, so both must be renamed together.
    EXPECT_EQ(library.entity_state(waiting[0].entity_id).fields.at("title").hlc.text(), waiting[0].hlc);
  }
}
