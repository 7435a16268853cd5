// A calibre library of 20,000 books, beside reading the rows of its tables.
#include "bench/bench.h"
#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/calibre/library.h"
#include "local/sample/calibre_schema.h"
#include "tests/support/folder.h"

int main() {
  const support::Folder folder;
  std::filesystem::create_directory(folder / "Books");
  const auto file = folder / "Books" / "metadata.db";
  // SQLite takes an empty file for an empty database, which the script then fills.
  core::write_file(file, "");
  // Book i gets author i % 5000 + 1, so each author has four books: 7, 5007, 10007 and 15007 share
  // author 8. The join on the remainder by 100 gives three tags a book, as 7, 107 and 207 for book
  // 7, and 60,000 links in all. Each comment holds 800 zeros.
  core::Database(file, core::Database::Access::foreign).script(std::string(calibre_schema) + R"(
    BEGIN;
    CREATE TABLE numbers(i INTEGER PRIMARY KEY);
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) INSERT INTO numbers SELECT i FROM n;
    INSERT INTO books SELECT i, 'The book number ' || i, 'book', '1965-08-01 00:00:00+00:00', 1, 'Lee, Ann',
                             'Ann Lee/Book (' || i || ')', NULL FROM numbers;
    INSERT INTO authors SELECT i, 'Author ' || i, 'Sorted ' || i FROM numbers WHERE i <= 5000;
    INSERT INTO books_authors_link SELECT i, i, i % 5000 + 1 FROM numbers;
    INSERT INTO tags SELECT i, 'Tag ' || i FROM numbers WHERE i <= 300;
    INSERT INTO books_tags_link SELECT NULL, n.i, t.id FROM numbers n JOIN tags t ON t.id % 100 = n.i % 100;
    INSERT INTO identifiers SELECT i, i, 'isbn', '9780306406157' FROM numbers;
    INSERT INTO comments SELECT i, i, '<p>' || hex(zeroblob(400)) || '</p>' FROM numbers;
    INSERT INTO data SELECT i, i, 'EPUB', 1000, 'Book - Ann Lee' FROM numbers;
    COMMIT;)");

  // Opens the database anew in each run, as `ours` has to, and copies two columns of each row, so
  // that SQLite must really fetch them.
  const auto tables = [&] {
    core::Database database(file, core::Database::Access::foreign);
    for (const char* table :
         {"books", "authors", "books_authors_link", "tags", "books_tags_link", "identifiers", "comments", "data"}) {
      core::Statement row = database.query("SELECT * FROM " + std::string(table));
      while (row.next()) bench::keep(std::string(row.text(1)) + std::string(row.text(2)));
    }
  };
  const auto ours = [&] { bench::keep(calibre::open(folder / "Books", folder / "scratch", {})); };
  bench::report("a calibre library of 20,000 books", ours, tables, 3);
  // The ratio could hold while both grew slow, so the time alone has a limit too: 1000 ms.
  bench::report("the same", bench::best(ours), 1000);
}
