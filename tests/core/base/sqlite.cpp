/*
 * Checks the SQLite wrapper: bound values, statements, transactions, several connections and
 * processes, and the errors that readers get to see. Most tests begin with make_books(), which
 * creates a table with one book and closes the database again, and then open connections of their
 * own. Some of them fork a second process and keep in step with it through pipes, or make the
 * system's calls fail on purpose.
 */
#include "core/base/sqlite.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "core/base/files.h"
#include "tests/support/folder.h"
#include "tests/support/full_disk.h"

using namespace core;

namespace {

struct Sqlite : testing::Test {
  support::Folder folder;
  // Built from `folder`, so it has to be declared after it.
  const std::filesystem::path path = folder / "library.sqlite3";

  void make_books() {
    Database database(path);
    database.script(
        "CREATE TABLE books(id INTEGER PRIMARY KEY, title, pages); INSERT INTO books VALUES (1, 'One', 10)");
  }
  static std::string titles(Database& database) {
    std::string all;
    // Each title is followed by a blank, so one book gives "One " and none gives an empty text.
    for (Statement books = database.query("SELECT title FROM books ORDER BY id"); books.next();) {
      (all += books.text(0)) += ' ';
    }
    return all;
  }
};

// Takes the place of system calls in SQLite and fails as if the user's quota were used up.
ssize_t over_quota(int, const void*, std::size_t, off_t) {
  errno = EDQUOT;
  return -1;
}

}  // namespace

TEST_F(Sqlite, GivesBackWhatWasBound) {
  Database database(path);
  const std::uint8_t bytes[] = {0, 1, 255};
  // The length is given because the literal would otherwise end at its NUL.
  const std::string with_nul("a\0'b", 4);
  Statement row = database.query("SELECT ?, ?, ?, ?, ?, ?, ?", with_nul, std::string_view(), std::int64_t{1} << 62, 0.5,
                                 std::span(bytes), std::optional<std::string>(), std::optional(7));
  ASSERT_TRUE(row.next());
  EXPECT_EQ(row.text(0), with_nul);
  // An empty view, even one without data behind it, is bound as empty text and not as NULL. Only
  // an empty optional gives NULL.
  EXPECT_FALSE(row.is_null(1));
  EXPECT_EQ(row.integer(2), std::int64_t{1} << 62);
  EXPECT_EQ(row.real(3), 0.5);
  EXPECT_EQ(row.text(4), std::string_view("\0\1\xFF", 3));
  EXPECT_EQ(row.optional_text(5), std::nullopt);
  EXPECT_EQ(row.integer(6), 7);
  EXPECT_FALSE(row.next());
}

TEST_F(Sqlite, ReadersAreToldThatTheDiskIsFullWhoeverFoundIt) {
  const auto told = [](const auto& write) {
    try {
      write();
    } catch (...) { return readable(to_error(std::current_exception())); }
    return std::string();
  };
  const std::string full = "This computer's disk is full. Make some room on it and try again.";
  // Writing to this device fails with "no space left", so no disk has to be filled.
  EXPECT_EQ(told([] { write_file("/dev/full", "One"); }), full);
  EXPECT_EQ(told([] {
              throw std::filesystem::filesystem_error("copy", std::make_error_code(std::errc::no_space_on_device));
            }),
            full);
  make_books();
  Database database(path);
  // The file may not grow beyond two pages, and a blob of 100,000 bytes needs more. SQLite itself
  // finds the disk full here, not the system.
  database.script("PRAGMA max_page_count = 2");
  EXPECT_EQ(told([&] { database.run("INSERT INTO books(title) VALUES (zeroblob(100000))"); }), full);

  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  // Replaced for the whole process, whichever of these calls SQLite uses to write. A used-up quota
  // must read like a full disk.
  for (const char* call : {"write", "pwrite", "pwrite64"})
    system->xSetSystemCall(system, call, reinterpret_cast<sqlite3_syscall_ptr>(over_quota));
  EXPECT_EQ(told([&] { database.run("INSERT INTO books(title) VALUES ('Two')"); }), full);
  EXPECT_EQ(told([&] { Database(folder / "new.sqlite3"); }), full);
  system->xSetSystemCall(system, "open", reinterpret_cast<sqlite3_syscall_ptr>(over_quota));
  EXPECT_EQ(told([&] { Database(folder / "other.sqlite3"); }), full);
  // No name means all calls: the system's own ones are put back for the tests that follow.
  system->xSetSystemCall(system, nullptr, nullptr);
}

TEST_F(Sqlite, ATransactionRollsBackUnlessCommitted) {
  make_books();
  Database database(path);
  try {
    // The exception leaves the block before commit(), so the end of the transaction object takes
    // the change back.
    Transaction transaction(database);
    EXPECT_EQ(database.run("UPDATE books SET title = ?", "Changed"), 1);
    throw std::runtime_error("in the midst");
  } catch (const std::runtime_error&) {}
  EXPECT_EQ(titles(database), "One ");
  {
    Transaction transaction(database);
    database.run("INSERT INTO books(title) VALUES (?)", "Two");
    transaction.commit();
  }
  EXPECT_EQ(database.last_row_id(), 2);
  EXPECT_EQ(titles(database), "One Two ");
}

TEST_F(Sqlite, OneStatementRunsInsideItself) {
  make_books();
  Database database(path);
  database.run("INSERT INTO books(title) VALUES ('Two')");
  Statement outer = database.query("SELECT title FROM books WHERE id >= ? ORDER BY id", 1);
  ASSERT_TRUE(outer.next());
  // Points into the outer statement's row and is compared again while the inner one stands on its
  // own row.
  const std::string_view title = outer.text(0);
  {
    // The same SQL text as the outer query, still in use: the two must not share one prepared
    // statement, or the inner one would reset the outer one's row.
    Statement inner = database.query("SELECT title FROM books WHERE id >= ? ORDER BY id", 2);
    ASSERT_TRUE(inner.next());
    EXPECT_EQ(inner.text(0), "Two");
    EXPECT_EQ(title, "One");
  }
  // The outer query goes on from its own place to the second book.
  ASSERT_TRUE(outer.next());
  EXPECT_EQ(outer.text(0), "Two");
}

TEST_F(Sqlite, KeepsNoEndOfStatements) {
  make_books();
  Database database(path);
  Statement open = database.query("SELECT title FROM books");
  ASSERT_TRUE(open.next());
  for (int number = 0; number < 1000; ++number) {
    // Each round has a different text, so no earlier statement can serve again. A thousand of them
    // must neither pile up nor push out the one that is still open.
    Statement row = database.query("SELECT " + std::to_string(number));
    ASSERT_TRUE(row.next());
    ASSERT_EQ(row.integer(0), number);
  }
  EXPECT_EQ(open.text(0), "One");
}

TEST_F(Sqlite, AnotherProcessHoldsTheLockForAWhile) {
  make_books();
  int locked[2], go_on[2];
  // The first pipe tells that the other process has the lock, the second lets it commit. A single
  // | makes both calls run.
  ASSERT_EQ(::pipe(locked) | ::pipe(go_on), 0);
  char byte = 0;
  // Forked before this process opens the database, since a connection of SQLite must not be
  // carried into a child.
  const pid_t other = ::fork();
  if (other == 0) {
    Database database(path);
    Transaction transaction(database);
    database.run("UPDATE books SET title = 'Theirs'");
    // Holds the lock, with its change not yet committed, until the parent has read the old title.
    const bool told = ::write(locked[1], &byte, 1) == 1 && ::read(go_on[0], &byte, 1) == 1;
    transaction.commit();
    ::_exit(told ? 0 : 1);
  }
  ASSERT_EQ(::read(locked[0], &byte, 1), 1);
  Database database(path);
  EXPECT_EQ(titles(database), "One ");  // readers do not wait
  ASSERT_EQ(::write(go_on[1], &byte, 1), 1);
  Transaction transaction(database);  // waits for the lock
  database.run("INSERT INTO books(title) VALUES ('Ours')");
  transaction.commit();
  // Both changes are there: ours was made after theirs was committed and did not overwrite it.
  EXPECT_EQ(titles(database), "Theirs Ours ");
  int status = 0;
  ::waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  for (const int end : {locked[0], locked[1], go_on[0], go_on[1]}) ::close(end);
}

// Closing any other handle of the file gives up the locks of the whole process. The next process to close the database
// then takes itself for the last one and removes the log that we still write to.
TEST_F(Sqlite, ASecondConnectionLeavesTheFirstItsLocks) {
  make_books();
  int go_on[2];
  ASSERT_EQ(::pipe(go_on), 0);
  char byte = 0;
  const pid_t other = ::fork();  // before we open anything: a child would know of our locks
  if (other == 0) {
    // Waits until the parent has both connections open, then opens and closes the database once.
    const bool told = ::read(go_on[0], &byte, 1) == 1;
    { Database theirs(path); }
    ::_exit(told ? 0 : 1);
  }
  Database database(path);
  EXPECT_EQ(titles(database), "One ");
  Database second(path);
  ASSERT_EQ(::write(go_on[1], &byte, 1), 1);
  int status = 0;
  ::waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  for (const int end : go_on) ::close(end);
  // The first connection writes after the other process has closed. Had its locks been lost, this
  // would go to a log that is no longer there.
  database.run("INSERT INTO books(title) VALUES ('Two')");
  // A new connection sees what truly is in the files, not what the first one remembers.
  Database later(path);
  EXPECT_EQ(titles(later), "One Two ");
}

TEST_F(Sqlite, ErrorsSayWhatHappened) {
  make_books();
  Database reader(path, Database::Access::read), writer(path);
  EXPECT_THROW(reader.run("DELETE FROM books"), DatabaseError);
  // Opening for reading must not create the file.
  EXPECT_THROW(Database(folder / "none", Database::Access::read), DatabaseError);
  EXPECT_FALSE(std::filesystem::exists(folder / "none"));

  reader.run("BEGIN");
  // BEGIN alone reads nothing; the first query fixes the state that the transaction sees.
  EXPECT_EQ(titles(reader), "One ");
  Database late(path);
  late.run("BEGIN");
  titles(late);
  // Commits while two others are in the midst of reading, which does not hold it up. The state
  // that `late` has read is now out of date.
  writer.run("UPDATE books SET pages = 11");
  try {
    late.run("UPDATE books SET pages = 12");  // would overwrite what it has not seen
    FAIL();
  } catch (const DatabaseError& error) { EXPECT_STREQ(error.what(), "sqlite: database is locked"); }

  // Long enough for a database, but without the header of one.
  write_file(folder / "damaged", std::string(5000, 'x'));
  try {
    Database damaged(folder / "damaged");
    FAIL();
  } catch (const DatabaseError& error) { EXPECT_TRUE(error.is_damaged()); }
}

// Each read copies 8 MB. The own database may give 1000 of them, the foreign one gives 100 (800
// MB) but not 200 more.
TEST_F(Sqlite, AForeignOneGivesNoMoreTextThanTheMemoryHolds) {
  make_books();
  Database own(path), foreign(path, Database::Access::foreign);
  own.run("UPDATE books SET title = zeroblob(8000000)");
  const auto read = [](Database& database, int times) {
    Statement row = database.query("SELECT title FROM books");
    row.next();
    while (times-- > 0) row.text(0);
  };
  read(own, 1'000);
  read(foreign, 100);
  EXPECT_THROW(read(foreign, 200), DatabaseError);
  // Fewer than the 100 that passed at first: the amount is counted over all statements of the
  // connection, not for each anew.
  EXPECT_THROW(read(foreign, 50), DatabaseError);
  // After this call the count starts again, so the same 50 reads pass.
  foreign.stop_with({});
  read(foreign, 50);
}

TEST_F(Sqlite, SaysWhyTheDiskRefused) {
  make_books();
  std::string message;
  try {
    // Lives only inside the try block, so the limit is lifted before the message is compared.
    const support::FullDisk disk(0);
    Database database(path);
    titles(database);
  } catch (const DatabaseError& error) { message = error.what(); }
  // SQLite's own text says only that reading or writing failed; the reason of the system has to be
  // added to it.
  EXPECT_EQ(message, "sqlite: disk I/O error: File too large");
}

TEST_F(Sqlite, FilesAreReadableByTheirOwnerOnly) {
  make_books();
  // Kept open while the files are counted, since closing the last connection would remove the log
  // and its index.
  Database database(path);
  database.run("UPDATE books SET pages = 11");
  int files = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder.path)) {
    EXPECT_EQ(static_cast<int>(file.status().permissions()), 0600) << file.path();
    ++files;
  }
  EXPECT_EQ(files, 3);  // the log and its index too
}
