/*
 * Runs edits against a real SQLite file in a temporary reader folder and looks at the rows and
 * files that are left. A WorkingCopy copies the database to a scratch folder and keeps a backup;
 * commit() applies the edits and puts the result in the place of the original. The tests break in
 * through one hook, which is asked at the steps of file work and can return an error or change
 * files behind the copy's back. The rows are then read again from the database on the reader.
 */
#include "core/kobo/database.h"

#include "core/kobo/rows.h"
#include "tests/core/kobo/kobo.h"
#include "tests/support/killed_change.h"

namespace kobo {
namespace {

namespace fs = std::filesystem;
using devices::FileStep;
using model::ReadStatus;

const std::string now = "2026-04-01T12:00:00Z";
const std::vector<Edit> finishing{{half_read, SetReadStatus{ReadStatus::finished}}};

// Serves as the Stall of its own working copies, so a test can override progress() to act while
// one is being made. The scratch and backup folders lie beside the reader's root, not in it.
struct KoboDisk : KoboFiles, devices::Stall {
  void progress() override {}
  void allow(core::Clock::Time, std::string_view) override {}

  WorkingCopy copy() { return {files, {folder / "scratch", folder / "backups"}, clock, *this, {}}; }
  void write(const std::vector<Edit>& edits, bool is_tolino = false) { copy().commit(edits, is_tolino, now, {}); }
  // select() has to be told how many columns to read, so they are counted by their commas: three
  // commas make four columns. An expression with a comma of its own would be counted wrongly. A
  // row comes back as "a|b;", with null for NULL.
  std::string of(const std::string& book, const std::string& columns) const {
    return select("SELECT " + columns + " FROM content WHERE ContentID = '" + book + "'",
                  1 + static_cast<int>(std::ranges::count(columns, ',')));
  }
  // Puts the rows of all tables into one text, so that two states can be compared or searched for
  // an id without naming tables. The number of columns is asked of SQLite, since some tests drop
  // columns.
  std::string everything() const {
    core::Database opened(database, core::Database::Access::foreign);
    std::string text;
    for (auto table = opened.query("SELECT name, (SELECT count(*) FROM pragma_table_info(m.name)) "
                                   "FROM sqlite_master m WHERE type = 'table'");
         table.next();) {
      text += select("SELECT * FROM " + std::string(table.text(0)), static_cast<int>(table.integer(1)));
    }
    return text;
  }

  devices::StepHook hook = [](FileStep, std::string_view) { return 0; };
  // The lambda looks up hook at each step instead of copying it, so a test can replace the hook
  // after the files and a working copy exist. A result of 0 lets the step go on; an errno makes it
  // fail.
  devices::VolumeFiles files{root, {}, [this](FileStep step, std::string_view path) { return hook(step, path); }};
};

// Rows for every branch of every edit, with booleans as texts.
const std::string more_rows = R"(
  INSERT INTO content(ContentID, ContentType, Title, Series, SeriesID, IsDownloaded, Accessibility) VALUES
    ('store', 6, 'Bought', 'Tides', 'id-of-tides', 'true', 1), ('gone', 6, 'Gone', NULL, NULL, 'true', -1),
    ('placeholder', 6, 'Not here', NULL, NULL, 'false', 1), ('preview', 6, 'Preview', NULL, NULL, 'false', 2);
  INSERT INTO content(ContentID, ContentType, BookID) VALUES ('gone-1', 899, 'gone');
  INSERT INTO Bookmark(BookmarkID, VolumeID) VALUES ('m', 'gone');
  INSERT INTO content_keys(volumeId) VALUES ('gone');
  INSERT INTO volume_shortcovers(volumeId) VALUES ('gone');
  INSERT INTO content_settings(ContentID) VALUES ('gone');
  INSERT INTO ratings(ContentID) VALUES ('gone');
  INSERT INTO Activity(Id) VALUES ('gone');
  INSERT INTO Shelf(Name, _IsDeleted) VALUES ('Old', 'true');
  INSERT INTO ShelfContent VALUES ('Old', 'store', 'then', 'true', 'true'), ('Bedside', 'gone', 'then', 'false', 'true'),
    ('Bedside', 'store', 'then', 'false', 'false');)";

// In each assignment the first = sets and the second compares, so 'true' becomes 1 and 'false'
// becomes 0, while a NULL stays NULL.
const std::string as_integers = R"(
  UPDATE content SET IsDownloaded = IsDownloaded = 'true', FirstTimeReading = FirstTimeReading = 'true',
    ReadStateSynced = ReadStateSynced = 'true';
  UPDATE Bookmark SET Hidden = 0;
  UPDATE Shelf SET _IsDeleted = _IsDeleted = 'true', _IsVisible = 1, _IsSynced = 1;
  UPDATE ShelfContent SET _IsDeleted = _IsDeleted = 'true', _IsSynced = _IsSynced = 'true';)";

// The largest unsigned size does not fit SQLite's signed integers. The names with quotes would
// break out of a statement that was pasted together, so they show that values are bound. DeleteRow
// is tried on three kinds of row and takes one, and "nobody" has no row at all, which must not
// fail the others.
const std::vector<Edit> every_edit{{half_read, SetFileSize{~0ull}},
                                   {half_read, SetNames{"Salt'); --", "Ek & Bo"}},
                                   {half_read, SetSeries{"Tides", 2.5}},
                                   {unread, SetSeries{"Hours'); --", 100}},
                                   {half_read, SetReadStatus{ReadStatus::finished}},
                                   {unread, SetReadStatus{ReadStatus::reading}},
                                   {"store", SetReadStatus{ReadStatus::unread}},
                                   {"placeholder", DeleteRow()},
                                   {"preview", DeleteRow()},
                                   {"store", DeleteRow()},
                                   {"gone", PurgeBook()},
                                   {unread, AddToShelf{"海の本"}},
                                   {"store", AddToShelf{"Old"}},
                                   {half_read, RemoveFromShelf{"Bedside"}},
                                   {"store", RemoveFromShelf{"Bedside"}},
                                   {"nobody", SetReadStatus{ReadStatus::finished}}};

TEST(KoboDatabase, EditsAreWrittenInTheFormThatTheDatabaseUses) {
  for (const bool has_integers : {false, true}) {
    SCOPED_TRACE(has_integers);
    const std::string yes = has_integers ? "1" : "true", no = has_integers ? "0" : "false";
    KoboDisk kobo;
    kobo.change(more_rows + (has_integers ? as_integers : ""));
    kobo.write(every_edit);

    const std::string series = "Series, SeriesNumber, SeriesNumberFloat, SeriesID",
                      reading = "ReadStatus, DateLastRead, FirstTimeReading, ReadStateSynced";
    // The size is held at the largest signed value, 2^63 - 1. Tides gets the SeriesID that another
    // book of that series already has, or the reader would show two series of one name. For a
    // series without a known id, as in the line for the unread book, the name itself serves as the
    // id.
    EXPECT_EQ(kobo.of(half_read, "___FileSize, " + series), "9223372036854775807|Tides|2.5|2.5|id-of-tides;");
    EXPECT_EQ(kobo.of(half_read, "Title, Attribution"), "Salt'); --|Ek & Bo;");
    EXPECT_EQ(kobo.of(unread, series), "Hours'); --|100|100.0|Hours'); --;");
    // A book that has a DateLastRead keeps it when it is finished; one without gets the time of
    // the edit. Going back to unread clears the date and makes the next reading the first again.
    EXPECT_EQ(kobo.of(half_read, reading), "2|2026-03-14T21:05:11Z|" + no + "|" + no + ";");
    EXPECT_EQ(kobo.of(unread, reading), "1|" + now + "|" + no + "|" + no + ";");
    EXPECT_EQ(kobo.of("store", reading), "0|null|" + yes + "|" + no + ";");
    // Ids of books from files have a slash, so this shows the other rows. The placeholder is gone,
    // but the preview and the downloaded book outlive their DeleteRow.
    EXPECT_EQ(kobo.select("SELECT ContentID FROM content WHERE ContentID NOT LIKE '%/%' ORDER BY 1"), "preview;store;");
    // The chapter row is called gone-1, so this search finds leftovers of it too, as well as those
    // in the side tables.
    EXPECT_FALSE(kobo.everything().contains("gone"));
    // A shelf that was marked deleted is revived in its old row and keeps its NULL type; a new one
    // gets UserTag.
    EXPECT_EQ(kobo.select("SELECT Name, LastModified, _IsDeleted, Type FROM Shelf WHERE Name <> 'Bedside'", 4),
              "Old|" + now + "|" + no + "|null;海の本|" + now + "|" + no + "|UserTag;");
    // Two books were taken from Bedside, but one row is left there, marked as deleted and not
    // synced. The membership revived in Old keeps its date.
    EXPECT_EQ(kobo.select("SELECT ShelfName, DateModified, _IsDeleted, _IsSynced FROM ShelfContent ORDER BY 1", 4),
              "Bedside|" + now + "|" + yes + "|" + no + ";Old|then|" + no + "|" + no + ";海の本|" + now + "|" + no +
                  "|" + no + ";");

    // An empty name removes the series, and the number given with it is not kept.
    kobo.write({{half_read, SetSeries{"", 1}}});
    EXPECT_EQ(kobo.of(half_read, series), "null|null|null|null;");
  }
}

TEST(KoboDatabase, EditsHoldWithAnyOptionalColumnOrTableMissingAndTwiceGiveTheSame) {
  std::vector<std::string> losses{""};
  const auto lose = [&](const std::string& table, std::initializer_list<const char*> columns) {
    for (const char* column : columns) losses.push_back("ALTER TABLE " + table + " DROP COLUMN " + column);
  };
  lose("content", {"Accessibility", "IsDownloaded", "___ExpirationStatus", "ReadStatus", "___PercentRead",
                   "DateLastRead", "ImageId", "___FileSize", "ExternalId", "Series", "SeriesNumber",
                   "SeriesNumberFloat", "SeriesID", "FirstTimeReading", "ReadStateSynced"});
  lose("Bookmark", {"Hidden", "Type", "Color", "DateCreated", "DateModified", "ChapterProgress"});
  lose("Shelf", {"Type", "InternalName", "CreationDate", "LastModified", "_IsDeleted", "_IsVisible", "_IsSynced"});
  // This rebuilds Shelf with two columns and without its keys and constraints, which CREATE TABLE
  // AS does not carry over.
  losses.push_back("ALTER TABLE Shelf RENAME TO s; CREATE TABLE Shelf AS SELECT Name, _IsDeleted FROM s; DROP TABLE s");
  for (const std::string table : {"Bookmark", "Shelf", "ShelfContent", "content_keys", "volume_shortcovers",
                                  "content_settings", "ratings", "Activity"}) {
    losses.push_back("DROP TABLE " + table);
  }

  for (const std::string& form : {std::string(), as_integers}) {
    for (const std::string& loss : losses) {
      SCOPED_TRACE(loss + (form.empty() ? ", texts" : ", integers"));
      KoboDisk kobo;
      // The loss must come last, because the statements before it name columns and tables that it
      // removes.
      kobo.change("BEGIN;" + more_rows + form + loss + "; COMMIT");
      kobo.write(every_edit);
      const std::string once = kobo.everything();
      EXPECT_FALSE(once.contains("gone"));

      WorkingCopy copy = kobo.copy();
      const auto books = list_books(copy.database(), copy.schema());
      // Three books are left: the two from files and the downloaded one. Without IsDownloaded
      // nothing tells a placeholder or a preview from a book, so DeleteRow spares both and the
      // list has 3 + 2 = 5.
      ASSERT_EQ(books.size(), loss.ends_with("IsDownloaded") ? 5u : 3u);
      EXPECT_EQ(books[0].reading.status == ReadStatus::finished, !loss.ends_with("ReadStatus"));
      EXPECT_EQ(books[0].metadata.series.has_value(), !loss.ends_with("Series"));
      const std::vector<model::DeviceCollection> expected{{"Bedside"}, {"Old", {"store"}}, {"海の本", {unread}}};
      // The prefix also matches ShelfContent, so the comparison is left out when either table is
      // dropped.
      if (!loss.starts_with("DROP TABLE Shelf")) { EXPECT_EQ(shelves(copy.database(), copy.schema()), expected); }
      EXPECT_EQ(annotations(copy.database(), copy.schema(), {}).size(), loss.ends_with("Bookmark") ? 0u : 3u);

      // An edit can be repeated after a pulled cable, so a second run with the same time must
      // change no value and add no row.
      copy.commit(every_edit, false, now, {});
      EXPECT_EQ(kobo.everything(), once);
    }
  }
}

TEST(KoboDatabase, AShelfThatWasRenamedOnTheReaderLeavesItsOldNameToAnother) {
  KoboDisk kobo;
  for (const char* name : {"Bedside", "Sea"}) {
    kobo.write({{unread, AddToShelf{name}}});
    // The rename changes Name alone, as on the reader, so the other columns of the row may still
    // hold the old name. A new shelf of that name must not run into them. Bedside was there
    // before; Sea was made by an edit.
    kobo.change("UPDATE Shelf SET Name = 'My ' || Name WHERE Name = '" + std::string(name) + "'");
    kobo.write({{unread, AddToShelf{name}}});
  }
  EXPECT_EQ(kobo.select("SELECT Name FROM Shelf ORDER BY Name"), "Bedside;My Bedside;My Sea;Sea;");
}

TEST(KoboDatabase, OfSeveralShelvesOfOneNameTheReaderShowsOne) {
  for (const char* last : {"true", "false"}) {
    KoboDisk kobo;
    kobo.change("INSERT INTO Shelf(Id, Name, _IsDeleted) VALUES (1, 'Sea', 'true'), (2, 'Sea', '" + std::string(last) +
                "')");
    kobo.write({{unread, AddToShelf{"Sea"}}});
    // The row with Id 2 has to be the living one, whether it was deleted before or not.
    EXPECT_EQ(kobo.select("SELECT Id FROM Shelf WHERE Name = 'Sea' AND _IsDeleted = 'false'"), "2;") << last;
  }
}

TEST(KoboDatabase, AnEmptyTableOfANewerTolinoGetsIntegers) {
  // With no rows there is nothing to read the form of booleans from, so the version and the kind
  // of reader decide: integers from 188 on a tolino, texts for 187 or for another reader.
  for (const auto& [version, is_tolino, expected] :
       {std::tuple(188, true, "0;"), {187, true, "false;"}, {188, false, "false;"}}) {
    KoboDisk kobo;
    kobo.change("DELETE FROM ShelfContent; UPDATE DbVersion SET version = " + std::to_string(version));
    kobo.write({{unread, AddToShelf{"Bedside"}}}, is_tolino);
    EXPECT_EQ(kobo.select("SELECT _IsDeleted FROM ShelfContent"), expected);
  }
}

TEST(KoboDatabase, AFailureOrAPulledCableAtAnyStepLeavesTheOldDatabaseOrTheNew) {
  for (const bool is_pulled : {false, true}) {
    std::set<std::string> outcomes;
    // Step 1 fails in the first round, step 2 in the second and so on, until a commit ends before
    // it reaches the failing step. A pulled cable also fails the steps that follow, which takes
    // away any chance to clean up.
    for (int failing = 1, steps = 0;; ++failing) {
      SCOPED_TRACE(failing);
      KoboDisk kobo;
      const std::string old = kobo.bytes();
      // The shared-memory file belongs to the old database and may not be left beside a new one.
      core::write_file(kobo.database.string() + "-shm", "stale");
      std::string error;
      {
        WorkingCopy copy = kobo.copy();
        steps = 0;
        kobo.hook = [&](FileStep, std::string_view) {
          return ++steps == failing || (is_pulled && steps > failing) ? EIO : 0;
        };
        error = error_of([&] { copy.commit(finishing, false, now, {}); });
      }
      const bool is_new = kobo.bytes() != old, is_done = steps < failing;
      // The old database without an error would be a lost edit. The new one with an error is
      // allowed, since a step after the exchange can fail.
      EXPECT_TRUE(is_new || error != "none");
      EXPECT_FALSE(is_new && fs::exists(kobo.database.string() + "-shm"));
      EXPECT_EQ(kobo.select("PRAGMA quick_check"), "ok;");
      outcomes.insert(kobo.of(half_read, "ReadStatus"));

      kobo.hook = [](FileStep, std::string_view) { return 0; };
      // The next connection clears away the part files that an interrupted one could not remove.
      kobo.copy();
      for (const std::string& path : files_in(kobo.root)) EXPECT_FALSE(path.contains("kvzpart")) << path;
      EXPECT_TRUE(files_in(kobo.folder / "scratch").empty());
      if (is_done) break;
    }
    // Both outcomes must occur, or the rounds did not reach both sides of the exchange.
    EXPECT_EQ(outcomes, (std::set<std::string>{"1;", "2;"}));
  }
}

TEST(KoboDatabase, OneThatChangedMeanwhileIsNeverOverwritten) {
  using Change = void (*)(const fs::path&);
  // One change shows in the time, one in the size, and two in a recovery file that was not there
  // before.
  const Change changes[] = {
      [](const fs::path& file) { last_write_time(file, last_write_time(file) + std::chrono::seconds(2)); },
      [](const fs::path& file) {
        // The old time is put back so that the size alone gives the change away.
        const auto time = last_write_time(file);
        resize_file(file, file_size(file) + 4096);
        last_write_time(file, time);
      },
      [](const fs::path& file) { core::write_file(file.string() + "-wal", ""); },
      [](const fs::path& file) { core::write_file(file.string() + "-journal", ""); }};
  for (const Change change : changes) {
    for (const bool is_late : {false, true}) {
      KoboDisk kobo;
      WorkingCopy copy = kobo.copy();
      std::string theirs;
      kobo.hook = [&](FileStep step, std::string_view) {
        // Early, the change comes at the first file step; late, at the sync, when the new file is
        // written but has not yet taken its name. It happens once, and theirs is read after it.
        if (theirs.empty() && (!is_late || step == FileStep::sync)) change(kobo.database), theirs = kobo.bytes();
        return 0;
      };
      EXPECT_TRUE(error_of([&] { copy.commit(finishing, false, now, {}); }).starts_with("the device database changed"));
      EXPECT_TRUE(kobo.bytes() == theirs);
      EXPECT_FALSE(fs::exists(kobo.root / ".kobo/.KoboReader.sqlite.kvzpart"));
    }
  }
}

TEST(KoboDatabase, NeitherTheCopyNorItsBackupCanMakeSqliteDeleteOtherFiles) {
  KoboDisk kobo;
  const std::string titles = "SELECT group_concat(Title) FROM content", before = kobo.select(titles);
  const fs::path other = kobo.folder / "other", backups = kobo.folder / "backups";
  core::write_file(other, "precious");
  // The change is killed halfway and leaves its recovery file behind. SQLite can delete a file
  // that a rollback journal names when it recovers, so the other file must outlive both openings,
  // and both must show the titles from before.
  support::leave_killed_change(kobo.database, "UPDATE content SET Title = 'After'", other);
  const auto first = [&](core::Database& database) {
    auto row = database.query(titles);
    return row.next() ? std::string(row.text(0)) + ";" : "";
  };
  WorkingCopy copy = kobo.copy();
  core::Database backup(backups / files_in(backups).at(0));  // as any program opens it
  EXPECT_EQ(first(copy.database()), before);
  EXPECT_EQ(first(backup), before);
  EXPECT_TRUE(fs::exists(other));
}

TEST(KoboDatabase, ASchemaThatNeverEndsIsStopped) {
  // The first sign of progress asks for the stop, which must then end the long check instead of
  // waiting for it.
  struct Impatient : KoboDisk {
    std::stop_source stop;
    void progress() override { stop.request_stop(); }  // comes before the first look into the copy
  } kobo;
  // Looking through these takes minutes.
  kobo.change(
      "PRAGMA ignore_check_constraints = ON; CREATE TABLE slow(i CHECK (length(hex(zeroblob(400000 + i))) > i));"
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200000) INSERT INTO slow SELECT i FROM "
      "n");
  // Made by hand because copy() passes an empty stop token.
  const WorkingCopy::Folders folders{kobo.folder / "scratch", kobo.folder / "backups"};
  EXPECT_THROW(WorkingCopy(kobo.files, folders, kobo.clock, kobo, kobo.stop.get_token()), core::Cancelled);
}

TEST(KoboDatabase, ACopyThatFailsSaysWhyAndLeavesNothing) {
  const auto on_read = [](KoboDisk& kobo, std::function<int()> act) {
    // act is captured by value, since on_read has returned by the time the hook runs.
    kobo.hook = [=](FileStep step, std::string_view) { return step == FileStep::read ? act() : 0; };
  };
  // The first file is one byte over the limit of 2^30, which resize_file makes without writing a
  // gigabyte. Two others change the file while it is being read: cut to 100 bytes it is too short,
  // and with another time it no longer counts as the same database.
  const std::pair<std::function<void(KoboDisk&)>, const char*> cases[] = {
      {[](KoboDisk& kobo) { fs::resize_file(kobo.database, (1 << 30) + 1); },
       "io: the reader's database is 1073741825 bytes, more than the 1073741824 Quarrendel copies"},
      {[](KoboDisk& kobo) { fs::remove(kobo.database); }, "io: No such file"},
      {[&](KoboDisk& kobo) { on_read(kobo, [] { return ENODEV; }); }, "device disconnected"},
      {[&](KoboDisk& kobo) { on_read(kobo, [&] { return fs::resize_file(kobo.database, 100), 0; }); },
       "io: short DB snapshot: 100 of "},
      {[&](KoboDisk& kobo) { on_read(kobo, [&] { return fs::last_write_time(kobo.database, {}), 0; }); },
       "the device database changed"},
      {[](KoboDisk& kobo) { core::write_file(kobo.folder / "backups", "in the way"); }, "io: "}};
  for (const auto& [spoil, expected] : cases) {
    KoboDisk kobo;
    spoil(kobo);
    const std::string error = error_of([&] { kobo.copy(); });
    EXPECT_TRUE(error.starts_with(expected)) << error;
    // A copy that failed halfway may not stay in the scratch folder.
    EXPECT_TRUE(files_in(kobo.folder / "scratch").empty()) << error;
  }
}

TEST(KoboDatabase, TheTenNewestBackupsStayWithinTheirBudget) {
  KoboDisk kobo;
  const fs::path backups = kobo.folder / "backups";
  // Eleven copies are made at seconds 20 to 30. The first is dropped, so the oldest one left is
  // that of second 21.
  for (int connection = 0; connection < 11; ++connection, kobo.clock.advance(std::chrono::seconds(1))) kobo.copy();
  auto stored = files_in(backups);
  ASSERT_EQ(stored.size(), 10u);
  EXPECT_EQ(stored[0], "KoboReader-2023-11-14T22-13-21Z.sqlite");
  EXPECT_TRUE(core::read_file(backups / stored[9], 1 << 30) == kobo.bytes());
  EXPECT_EQ(fs::status(backups / stored[9]).permissions(), fs::perms(0600));

  // The second of one second has a name that sorts first.
  kobo.copy();
  // The copy of second 31 grows to 3 GiB, which uses up the budget. The next one in that second
  // gets "-1", and a hyphen sorts before the dot of ".sqlite". Age by name alone would take the
  // large file for the newest; instead the new one stays, and the large one goes with those before
  // it.
  fs::resize_file(backups / files_in(backups).back(), 3ull << 30);
  kobo.copy();
  EXPECT_EQ(files_in(backups), std::vector<std::string>{"KoboReader-2023-11-14T22-13-31Z-1.sqlite"});
}

}  // namespace
}  // namespace kobo
