/*
 * Checks reading a calibre library from its metadata.db: book details, dates, files, custom
 * columns, unfinished changes and the errors for databases that can't be read. The fixture builds
 * a library in a temporary folder, and tests change it through SQL or directly on disk before
 * opening it. Opening works through a scratch folder, which the tests expect to be empty again
 * afterwards, also after a failure. Several tests compare against the state before a change that
 * was never committed.
 */
#include "core/calibre/library.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/calibre/error.h"
#include "core/calibre/read_columns.h"
#include "local/sample/calibre_schema.h"
#include "tests/support/folder.h"
#include "tests/support/killed_change.h"

namespace fs = std::filesystem;
using calibre::CalibreError;
using calibre::CustomValue;
using core::Database;

namespace {

// The order of the fields matters: the other paths are built from folder, so it has to be
// initialized first.
struct Calibre : testing::Test {
  const support::Folder folder;
  const fs::path library = folder / "Books", scratch = folder / "scratch", file = library / "metadata.db";

  Calibre() {
    fs::create_directory(library);
    write(calibre_schema);
  }

  // As calibre does, with a journal that is gone after each change.
  void write(const std::string& sql) const {
    // SQLite takes an empty file as an empty database, so the first script can create the schema
    // in it.
    if (!fs::exists(file)) std::ofstream(file).close();
    // The connection is a temporary that ends with this statement, so it is not open while a
    // library is read. Without syncing, the many small writes stay quick.
    Database(file, Database::Access::foreign).script("PRAGMA synchronous = OFF;" + sql);
  }
  void add_file(const fs::path& name, std::string_view bytes = "book") const {
    fs::create_directories((library / name).parent_path());
    core::write_file(library / name, bytes);
  }

  // The empty stop token can't be triggered, so these calls are not cancelled.
  calibre::Library open() const { return calibre::open(library, scratch, {}); }
  calibre::Book only_book() const {
    auto books = open().books;
    EXPECT_EQ(books.size(), 1u);
    // EXPECT_EQ does not end the test, so an empty list must not be indexed.
    return books.empty() ? calibre::Book() : std::move(books[0]);
  }
  // Opens the library, expects an error of the given kind and returns its message for the caller
  // to compare. Exceptions of another type pass through and fail the test. The scratch folder may
  // be missing, because some failures can come before it is made.
  std::string failure(CalibreError::Kind kind) const {
    try {
      open();
      ADD_FAILURE() << "opened";
      return "";
    } catch (const CalibreError& error) {
      EXPECT_EQ(error.kind, kind);
      EXPECT_TRUE(!fs::exists(scratch) || fs::is_empty(scratch));
      return error.error().message;
    }
  }

  // Every file with its bytes and time.
  std::map<fs::path, std::pair<std::string, fs::file_time_type>> content() const {
    // Comparing two of these maps shows a file that was added, removed, rewritten or merely
    // touched.
    std::map<fs::path, std::pair<std::string, fs::file_time_type>> all;
    for (const auto& entry : fs::recursive_directory_iterator(library))
      if (entry.is_regular_file())
        all[entry.path()] = {core::read_file(entry.path(), 1 << 30), entry.last_write_time()};
    return all;
  }
};

}  // namespace

TEST_F(Calibre, GivesItsBooksWithAllThatItKnowsOfThem) {
  write(R"(
    INSERT INTO library_id VALUES (1, '0B1D2F3A-0000-4000-8000-000000000001');
    INSERT INTO books VALUES (7, 'Good Omens', '', '1990-05-09 22:00:00+00:00', 2.5, '', 'Terry Pratchett/Good Omens (7)',
                              '5d2c0a0e-0000-4000-8000-000000000007'),
                             (3, 'Untold', '', '0101-01-01 00:00:00+00:00', 1.0, '', '', 'none');
    INSERT INTO authors VALUES (1, 'Neil Gaiman', 'Gaiman, Neil'), (2, 'Terry Pratchett| OBE', '');
    INSERT INTO books_authors_link VALUES (1, 7, 2), (2, 7, 1), (3, 99, 1), (4, 3, 99);
    INSERT INTO series VALUES (1, 'Omens', '');
    INSERT INTO books_series_link VALUES (1, 7, 1);
    INSERT INTO tags VALUES (1, 'Angels'), (2, 'Demons;Fate &amp; War; ');
    INSERT INTO books_tags_link VALUES (1, 7, 2), (2, 7, 1);
    INSERT INTO publishers VALUES (1, 'Gollancz &amp; Co.');
    INSERT INTO books_publishers_link VALUES (1, 7, 1);
    INSERT INTO ratings VALUES (1, 9), (2, 0);
    INSERT INTO books_ratings_link VALUES (1, 7, 1), (2, 3, 2);
    INSERT INTO languages VALUES (1, 'eng'), (2, 'deu');
    INSERT INTO books_languages_link VALUES (1, 7, 1), (2, 7, 2);
    INSERT INTO identifiers VALUES (1, 7, 'isbn', '0-575-04800-x'), (2, 7, 'goodreads', '12067');
    INSERT INTO comments VALUES (1, 7, '<p>The end.</p>');
  )");
  // Books come ordered by id, so 3 is first although 7 was inserted before it.
  const calibre::Library found = open();
  EXPECT_EQ(found.folder, library);
  EXPECT_EQ(found.id, "0b1d2f3a-0000-4000-8000-000000000001");
  ASSERT_EQ(found.books.size(), 2u);
  // Book 3 shows what counts as unknown: a date in the year 101, a link to a missing author, a
  // uuid that is none, a rating of 0, and a series index without a series.
  EXPECT_EQ(found.books[0].metadata, model::BookMetadata{.title = "Untold"});
  EXPECT_EQ(found.books[0].uuid, std::nullopt);
  EXPECT_EQ(found.books[0].rating, std::nullopt);
  const calibre::Book& book = found.books[1];
  EXPECT_EQ(book.id, 7);
  EXPECT_EQ(book.uuid, "5d2c0a0e-0000-4000-8000-000000000007");
  EXPECT_EQ(book.rating, 9);
  using model::IdentifierScheme;
  // Authors and tags follow the ids of their links, so author 2 comes first. A bar in an author's
  // name stands for a comma. The tag text splits at semicolons after its entities are accounted
  // for: "Demons;Fate &amp; War; " gives two tags and no blank one. The first language is used,
  // and the ISBN loses its hyphens and gets a capital X.
  EXPECT_EQ(book.metadata,
            (model::BookMetadata{.title = "Good Omens",
                                 .authors = {{"Terry Pratchett, OBE", {}}, {"Neil Gaiman", "Gaiman, Neil"}},
                                 .language = "eng",
                                 .publisher = "Gollancz & Co.",
                                 .published = "1990-05-10",
                                 .description = "<p>The end.</p>",
                                 .identifiers = {{{IdentifierScheme::isbn}, "057504800X"},
                                                 {{IdentifierScheme::other, "goodreads"}, "12067"}},
                                 .series = model::Series{"Omens", 2.5},
                                 .tags = {"Demons", "Fate & War", "Angels"}}));
}

TEST_F(Calibre, ADayIsTheOneThatWasMeantWhereverItWasWritten) {
  // The stored UTC time is taken as midnight somewhere, and the day is the one that began there.
  // 11:00 on 31 December plus 13 hours is midnight on 1 January, as is 10:15 plus 13:45. 10:00 on
  // 1 January is read as midnight ten hours behind UTC, so the day stays. A time that fits no
  // midnight keeps its UTC day.
  const std::pair<std::string, std::string> cases[] = {
      {"2024-01-01 10:00:00", "2024-01-01"},  // Honolulu
      {"2024-01-01 00:00:00", "2024-01-01"},  // London
      {"2023-12-31 11:00:00", "2024-01-01"},  // Auckland in its summer
      {"2023-12-31 10:15:00", "2024-01-01"},  // Chatham
      {"2024-01-01 12:42:55", "2024-01-01"},  // no midnight
  };
  // One insert per case gives rising ids, so book i belongs to case i.
  for (const auto& [time, day] : cases) write("INSERT INTO books(pubdate) VALUES ('" + time + "+00:00')");
  const calibre::Library found = open();
  for (std::size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(found.books.at(i).metadata.published, cases[i].second) << cases[i].first;
}

TEST_F(Calibre, OffersTheFilesOfABookTheBestToImportFirst) {
  write(R"(
    INSERT INTO books(id, path) VALUES (1, 'Ada/Notes (1)');
    INSERT INTO data(book, format, name) VALUES (1, 'PDF', 'Notes'), (1, 'DJVU', 'Notes'), (1, 'KFX', 'Notes'),
      (1, 'MOBI', 'Notes'), (1, 'AZW3', 'Notes'), (1, 'EPUB', 'Notes'), (1, 'KEPUB', 'Notes'), (1, 'ODT', 'Notes'),
      (1, 'TXT', 'Notes');
  )");
  // Each file holds its own ending as its bytes, so the expected size is the length of the word,
  // such as 3 for pdf. TXT has a row but gets no file.
  for (const char* ending : {"pdf", "djvu", "kfx", "mobi", "azw3", "epub", "kepub", "odt"})
    add_file("Ada/Notes (1)/Notes." + std::string(ending), ending);
  std::string formats;
  for (const calibre::BookFile& found : only_book().files) {
    (formats += found.format.word()) += ' ';
    EXPECT_EQ(found.path, library / "Ada/Notes (1)" / ("Notes." + std::string(found.format.word())));
    EXPECT_EQ(found.size, found.format.word().size());
  }
  // ODT is missing although its file exists, and TXT because its file doesn't.
  EXPECT_EQ(formats, "epub kepub azw3 mobi pdf kfx djvu ");
}

TEST_F(Calibre, HandsOutNoFileFromOutsideItsFolder) {
  core::write_file(folder / "secret.txt", "secret");
  fs::create_directory(folder / "Books2");
  core::write_file(folder / "Books2/secret.txt", "secret");
  add_file("Ada/inside.txt");
  fs::create_symlink(folder.path, library / "out");
  // Books2 begins with the same letters as Books, so comparing the paths as plain text would take
  // it for part of the library.
  fs::create_symlink(folder / "Books2", library / "neighbour");
  fs::create_symlink(library / "Ada", library / "in");
  fs::create_directory(library / "Ada/folder.txt");
  const std::string outside = folder.path.string();
  // The values are SQL expressions, quotes included, so that one can append char(0). A link is
  // followed and accepted if it ends inside the library, but a path with ".." is refused even
  // where it would lead back inside. An absolute part would replace the library's path when joined
  // to it. A name cut at its NUL would hit the real inside.txt, and folder.txt is a directory.
  const std::tuple<std::string, std::string, std::string, bool> cases[] = {
      {"'Ada'", "'inside'", "'TXT'", true},
      {"'in'", "'inside'", "'TXT'", true},
      {"'out'", "'secret'", "'TXT'", false},
      {"'neighbour'", "'secret'", "'TXT'", false},
      {"'..'", "'secret'", "'TXT'", false},
      {"'Ada/../Ada'", "'inside'", "'TXT'", false},
      {"'" + outside + "'", "'secret'", "'TXT'", false},
      {"'Ada'", "'" + outside + "/secret'", "'TXT'", false},
      {"'Ada'", "'../../secret'", "'TXT'", false},
      {"'Ada'", "'x'", "'/../../../secret.TXT'", false},
      {"'Ada'", "'inside.txt' || char(0)", "'TXT'", false},
      {"'Ada'", "'folder'", "'TXT'", false},
  };
  for (const auto& [path, name, format, is_offered] : cases) {
    // Both tables are emptied first, so each case sees one book with one format.
    write("DELETE FROM books; DELETE FROM data; INSERT INTO books(id, path) VALUES (1, " + path +
          "); INSERT INTO data(book, format, name) VALUES (1, " + format + ", " + name + ")");
    EXPECT_EQ(only_book().files.size(), is_offered ? 1u : 0u) << path << ' ' << name << ' ' << format;
  }
}

TEST_F(Calibre, GivesTheColumnsThatItsReaderMade) {
  write(R"(
    INSERT INTO books(id) VALUES (1);
    INSERT INTO custom_columns(id, label, name, datatype, mark_for_delete, is_multiple, normalized) VALUES
      (1, 'read', 'Read it', 'bool', 0, 0, 0), (2, 'when', 'Date Read', 'datetime', 0, 0, 0),
      (3, 'moods', 'Moods', 'text', 0, 1, 1), (4, 'pages', 'Pages', 'int', 0, 0, 0), (5, 'old', 'Old', 'int', 1, 0, 0),
      (6, 'made', 'Made of others', 'composite', 0, 0, 0), (7, 'shelf', 'Shelf', 'enumeration', 0, 0, 1);
    CREATE TABLE custom_column_1(id INTEGER PRIMARY KEY, book INTEGER, value BOOL);
    INSERT INTO custom_column_1 VALUES (1, 1, 1);
    CREATE TABLE custom_column_2(id INTEGER PRIMARY KEY, book INTEGER, value TIMESTAMP);
    INSERT INTO custom_column_2 VALUES (1, 1, '2024-02-29 12:00:00+00:00');
    CREATE TABLE custom_column_3(id INTEGER PRIMARY KEY, value TEXT);
    INSERT INTO custom_column_3 VALUES (1, 'calm'), (2, 'sad');
    CREATE TABLE books_custom_column_3_link(id INTEGER PRIMARY KEY, book INTEGER, value INTEGER);
    INSERT INTO books_custom_column_3_link VALUES (1, 1, 2), (2, 1, 1);
    CREATE TABLE custom_column_4(id INTEGER PRIMARY KEY, book INTEGER, value INTEGER);
    INSERT INTO custom_column_4 VALUES (1, 1, 320), (2, 1, NULL);
    CREATE TABLE custom_column_7(id INTEGER PRIMARY KEY, value TEXT);
    INSERT INTO custom_column_7 VALUES (1, 'top');
    CREATE TABLE books_custom_column_7_link(id INTEGER PRIMARY KEY, book INTEGER, value INTEGER);
    INSERT INTO books_custom_column_7_link VALUES (1, 1, 1);
  )");
  const calibre::Library found = open();
  std::string labels;
  for (const calibre::Column& column : found.columns) (labels += column.label) += column.is_date ? "! " : " ";
  // Column 5 is marked for deletion and left out. The composite column is listed although no table
  // holds values for it.
  EXPECT_EQ(labels, "read when! moods pages made shelf ");
  // Several values follow the order of their links, so sad precedes calm. Whole numbers come as
  // doubles, and the NULL row for pages does not replace 320. The composite column has no entry.
  const std::map<std::string, CustomValue> values{{"read", true},
                                                  {"when", "2024-02-29 12:00:00+00:00"},
                                                  {"moods", std::vector<std::string>{"sad", "calm"}},
                                                  {"pages", 320.0},
                                                  {"shelf", "top"}};
  EXPECT_EQ(found.books.at(0).values, values);
  const auto columns = calibre::guess_read_columns(found.columns);
  EXPECT_EQ(calibre::read(found.books[0], columns).value().day, "2024-02-29");
}

TEST_F(Calibre, IsReadAsItWasBeforeAChangeThatIsUnderWay) {
  write("INSERT INTO books(id, title) VALUES (1, 'Before')");
  for (const char* mode : {"DELETE", "WAL"}) {
    SCOPED_TRACE(mode);
    // The writer stays open with its transaction while the library is read, so the reader has to
    // cope with a database in use.
    Database writer(file, Database::Access::foreign);
    writer.script("PRAGMA journal_mode = " + std::string(mode) + "; PRAGMA cache_size = 1; BEGIN");
    writer.script("UPDATE books SET title = 'After'");
    // More than is kept in memory, so that the file already has it.
    writer.script(
        "WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)"
        " INSERT INTO books(id, title) SELECT i, hex(zeroblob(500)) FROM n");
    const auto before = content();
    // More than one file means that a journal or WAL lies beside the database, which the reader
    // needs to get back to the committed title.
    EXPECT_GT(before.size(), 1u);
    EXPECT_EQ(only_book().metadata.title, "Before");
    // EXPECT_TRUE rather than EXPECT_EQ keeps megabytes of file content out of a failure message.
    EXPECT_TRUE(content() == before);
    EXPECT_TRUE(fs::is_empty(scratch));
    // The rollback restores the title for the second round, which repeats the test in WAL mode.
    writer.script("ROLLBACK");
  }
}

TEST_F(Calibre, IsReadAsItWasAlsoWhereItsDatabaseIsALink) {
  write("INSERT INTO books(id, title) VALUES (1, 'Before')");
  support::leave_killed_change(file, "UPDATE books SET title = 'After'", folder / "none");
  const fs::path real = folder / "real.db";  // SQLite keeps the journal beside this one
  // The journal moves along with the database, so a reader that looked beside the link would not
  // find it.
  for (const std::string ending : {"", "-journal"}) fs::rename(file.string() + ending, real.string() + ending);
  fs::create_symlink(real, file);
  EXPECT_EQ(only_book().metadata.title, "Before");
}

// A rollback journal can end with the name of a super-journal, which SQLite may delete during
// recovery. Reading the library must restore the old title and still leave the other file in
// place.
TEST_F(Calibre, CanNotMakeSqliteDeleteOtherFiles) {
  write("INSERT INTO books(id, title) VALUES (1, 'Before')");
  const fs::path other = folder / "other", journal = file.string() + "-journal";
  core::write_file(other, "precious");
  support::leave_killed_change(file, "UPDATE books SET title = 'After'", other);
  const std::string once = core::read_file(journal, 1 << 30);
  // With the last eight bytes repeated, taking away one mark still leaves another at the end.
  for (const std::string& end : {once, once + once.substr(once.size() - 8)}) {  // with its last mark twice
    core::write_file(journal, end);
    EXPECT_EQ(only_book().metadata.title, "Before");
    EXPECT_TRUE(fs::exists(other));
  }
}

TEST_F(Calibre, SaysWhyALibraryCanNotBeRead) {
  using Kind = CalibreError::Kind;
  write("DROP TABLE tags; PRAGMA user_version = 9");
  const std::string too_old =
      "this calibre library is too old to read (schema 9); open it once in a current calibre, then try again";
  EXPECT_EQ(failure(Kind::too_old), too_old);
  // This view has endless rows, so the library has to be refused without reading through it.
  write(
      "CREATE VIEW tags AS WITH RECURSIVE n(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM n) SELECT id, id AS name "
      "FROM n");
  EXPECT_EQ(failure(Kind::too_old), too_old);
  // A generated column computes its text when read, here longer with each higher id, and is
  // refused in the same way.
  write("DROP VIEW tags; CREATE TABLE tags(id INTEGER PRIMARY KEY, name AS (hex(zeroblob(id))))");
  EXPECT_EQ(failure(Kind::too_old), too_old);

  core::write_file(file, std::string(5000, 'x'));
  EXPECT_EQ(failure(Kind::unreadable),
            "calibre's database can't be read right now (sqlite: file is not a database); open the library in calibre "
            "once, then try again");
  fs::remove(file);
  EXPECT_EQ(failure(Kind::not_a_library), library.string() + " is not a calibre library (it has no metadata.db)");
  // From here on the path exists but can't be copied: it is a directory, then a pipe, then too
  // large.
  fs::create_directory(file);
  EXPECT_EQ(failure(Kind::copy_failed), "couldn't copy calibre's database: Is a directory");
  fs::remove(file);
  for (const char* ending : {"", "-wal", "-journal"}) {
    const std::string pipe = file.string() + ending;
    // Opening a pipe to read normally waits for a writer, so an ordinary open would hang here.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);  // which nobody writes into
    EXPECT_TRUE(failure(Kind::copy_failed).starts_with("couldn't copy calibre's database: "));
    fs::remove(pipe);
    // After the first round this leaves a plain database file, so the next pipe is met as its WAL
    // or journal.
    core::write_file(file, "");
  }
  // Growing the file this way writes no data, so the size limit can be tested cheaply. The ull
  // suffix is needed because 5 << 30 does not fit in an int.
  fs::resize_file(file, 5ull << 30);
  EXPECT_EQ(failure(Kind::copy_failed), "couldn't copy calibre's database: it is too large");
  // The file is made small again so that the size limit can't hide the cancellation.
  fs::resize_file(file, 100);

  std::stop_source stop;
  stop.request_stop();
  // Cancelling throws its own type instead of a CalibreError, so failure() can't be used here.
  EXPECT_THROW(calibre::open(library, scratch, stop.get_token()), core::Cancelled);
  EXPECT_TRUE(fs::is_empty(scratch));
}

// The limit must count text for each book that receives it. The name is stored once with 2,000,000
// characters, two for each zero byte, but 1,000 books link to it, which would make 2,000,000,000
// characters in the result.
TEST_F(Calibre, ANameThatFillsEveryBookIsTooMuch) {
  write(R"(
    INSERT INTO publishers VALUES (1, hex(zeroblob(1000000)));
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) INSERT INTO books(id) SELECT i FROM n;
    INSERT INTO books_publishers_link(book, publisher) SELECT id, 1 FROM books;
  )");
  EXPECT_NE(failure(CalibreError::Kind::unreadable).find("too much text"), std::string::npos);
}
