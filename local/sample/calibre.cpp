/*
 * Builds a library folder with its database, book files and settings. `write_calibre` sets up the
 * tables, then numbers the books from 1 and hands each to `add_book`, which derives tags, ratings
 * and reading dates from that number, so that every run gives the same rows.
 */
#include "local/sample/calibre.h"

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/json/value.h"
#include "local/sample/books.h"
#include "local/sample/calibre_schema.h"
#include "local/sample/catalog.h"

namespace local::sample {
namespace {

namespace fs = std::filesystem;

constexpr int from_catalog = 24;

// Runs after the schema, whose tables it fills. The number in `custom_column_1` is the id of its
// row in `custom_columns`. `add_book` counts on these ids: tags 1 to 4 and ratings 1 to 4.
constexpr const char* shared_rows = R"(
  INSERT INTO tags VALUES (1, 'Favourites'), (2, 'To lend'), (3, 'Holidays'), (4, 'From calibre');
  INSERT INTO ratings VALUES (1, 6), (2, 7), (3, 8), (4, 10);
  INSERT INTO custom_columns(id, label, name, datatype) VALUES (1, 'read', 'Read', 'bool'),
                                                               (2, 'date_read', 'Date read', 'datetime');
  CREATE TABLE custom_column_1(id INTEGER PRIMARY KEY, book INTEGER, value BOOL);
  CREATE TABLE custom_column_2(id INTEGER PRIMARY KEY, book INTEGER, value TIMESTAMP);
)";

// The book's id serves for its author and series rows too, so the links need no lookup; an author
// of two books has two rows.
void add_book(core::Database& database, const fs::path& library, int id, const Work& work, const std::string& author,
              const std::vector<Chapter>& chapters) {
  const std::string number = std::to_string(id), path = "Book (" + number + ")";
  fs::create_directory(library / path);
  core::write_file(library / path / ("Book " + number + ".epub"), epub(work.title, author, chapters));
  database.run("INSERT INTO books(id, title, series_index, path, uuid) VALUES (?, ?, ?, ?, ?)", id, work.title,
               work.position.value_or(1), path, id_of("calibre", number).text());
  database.run("INSERT INTO data(book, format, name) VALUES (?, 'EPUB', ?)", id, "Book " + number);
  database.run("INSERT INTO authors(id, name) VALUES (?, ?)", id, author);
  database.run("INSERT INTO books_authors_link(book, author) VALUES (?1, ?1)", id);
  database.run("INSERT INTO comments(book, text) VALUES (?, ?)", id, work.description);
  // Book 5 gets tags 4 and 3. The second is never above 3, so the pair cannot break UNIQUE(book,
  // tag).
  database.run("INSERT INTO books_tags_link(book, tag) VALUES (?1, 4), (?1, ?1 % 3 + 1)", id);
  if (!work.series.empty()) {
    database.run("INSERT INTO series(id, name) VALUES (?, ?)", id, work.series);
    database.run("INSERT INTO books_series_link(book, series) VALUES (?1, ?1)", id);
  }
  // Book 6 gets row 6 / 2 % 4 + 1 = 4, which is the rating 10; book 8 gets row 1, which is 6.
  if (id % 2 == 0) database.run("INSERT INTO books_ratings_link(book, rating) VALUES (?1, ?1 / 2 % 4 + 1)", id);
  if (id % 3 == 0) {
    database.run("INSERT INTO custom_column_1(book, value) VALUES (?, 1)", id);
    // Book 3 was read 21 days after the first of January, on 2024-01-22.
    database.run("INSERT INTO custom_column_2(book, value) VALUES (?, datetime('2024-01-01 12:00', ?) || '+00:00')", id,
                 std::to_string(id * 7 % 365) + " days");
  }
}

}  // namespace

fs::path write_calibre(const fs::path& folder, int books) {
  const fs::path library = fs::absolute(folder) / "Calibre Library", settings = folder / "calibre-settings";
  fs::create_directories(library);
  fs::create_directories(settings);
  // Written even when the library is there already, so the settings name the place where it lies
  // now.
  core::write_file(settings / "global.py.json",
                   json::encode(json::Value(json::Value::Object{{"library_path", library.string()}})));
  if (exists(library / "metadata.db")) return library;

  core::write_file(library / "metadata.db", "");
  core::Database database(library / "metadata.db", core::Database::Access::foreign);
  core::Transaction transaction(database);
  database.script(std::string(calibre_schema) + shared_rows);
  database.run("INSERT INTO library_id(uuid) VALUES (?)", id_of("calibre", "library").text());
  int id = 0;
  for (const Work& work : catalog().works) {
    // Only a work's first author counts, and a work without one is passed over. An `id` goes up
    // only when a book is added, so the numbers have no gaps.
    for (const Author& author : catalog().authors)
      if (id < std::min(books, from_catalog) && !work.authors.empty() && author.key == work.authors.front())
        add_book(database, library, ++id, work, author.name, chapters_of(work.title));
  }
  const std::vector<Chapter> diaries = chapters_of("The Allotment Diaries");
  // Fills up to `books`: with 40 asked for and 24 from the catalog, years 1 to 16. The chapters
  // are used in turn, and begin again when they run out.
  for (int year = 1; id < books; ++year) {
    add_book(database, library, ++id,
             {.title = "The Allotment, Year " + std::to_string(year),
              .description = "What grew, and what the slugs had.",
              .series = "Allotment Diaries",
              .position = year},
             "Ida Marsh", {diaries[(year - 1) % diaries.size()]});
  }
  transaction.commit();
  return library;
}

}  // namespace local::sample
