// The highlights of a full Kobo with the titles of their chapters, beside one pass over its chapter rows.
#include "bench/bench.h"
#include "core/kobo/rows.h"
#include "tests/support/folder.h"

// Times kobo::annotations on a database of 2,000 books with 60 chapters and one highlight each,
// beside a plain scan of the 120,000 chapter rows. The tables are created first, filled in one
// transaction, and only then looked at by kobo::Schema. It checks the result too: the exit status
// is 1 unless every highlight came back with the title of its chapter.
int main() {
  constexpr int books = 2'000, chapters = 60;
  const support::Folder folder;
  core::Database database(folder / "KoboReader.sqlite");
  database.script(
      "CREATE TABLE content(ContentID TEXT PRIMARY KEY, ContentType TEXT, BookID TEXT, Title TEXT, VolumeIndex INT,"
      "  Attribution TEXT);"
      "CREATE TABLE Bookmark(BookmarkID TEXT PRIMARY KEY, VolumeID TEXT, ContentID TEXT, Text TEXT, Annotation TEXT,"
      "  StartContainerPath TEXT, EndContainerPath TEXT, StartContainerChildIndex INT, StartOffset INT,"
      "  DateCreated TEXT, ChapterProgress REAL, Hidden BOOL)");
  // One transaction holds all 122,000 inserts; otherwise SQLite would commit each of them by
  // itself, which is far slower on a file.
  core::Transaction filling(database);
  for (int book = 0; book < books; ++book) {
    const std::string path = "/mnt/onboard/Some Author/The Book of Number " + std::to_string(book) + ".kepub.epub";
    // The chapter's row gets this id with "-1" after it, while the bookmark holds it bare:
    // "…!chapter7.xhtml-1" beside "…!chapter7.xhtml". A search for the bookmark's id as it stands
    // finds no row.
    const auto chapter_id = [&](int chapter) { return path + "!OEBPS!chapter" + std::to_string(chapter) + ".xhtml"; };
    for (int chapter = 0; chapter < chapters; ++chapter) {
      database.run("INSERT INTO content VALUES (?, 899, ?, 'A Chapter', ?, NULL)", chapter_id(chapter) + "-1",
                   "file://" + path, chapter);
    }
    // The remainder spreads the highlights over the chapters: that of book 61 stands in chapter 1.
    database.run(
        "INSERT INTO Bookmark VALUES (?, ?, ?, ?, NULL, 'a', 'b', 0, 5, '2026-03-12T22:10:04.000', 0, 'false')", book,
        "file://" + path, chapter_id(book % chapters), std::string(200, 'x'));
  }
  filling.commit();

  const kobo::Schema schema(database);
  std::ptrdiff_t named = 0;
  const auto ours = [&] {
    named = std::ranges::count(kobo::annotations(database, schema, {}), "A Chapter", &model::DeviceAnnotation::chapter);
  };
  const auto baseline = [&] {
    std::size_t bytes = 0;
    // Takes the text of each column, so that the baseline pays for fetching the values and not
    // just for stepping over rows.
    auto row = database.query("SELECT ContentID, BookID, Title FROM content WHERE ContentType = 899");
    while (row.next()) bytes += row.text(0).size() + row.text(1).size() + row.text(2).size();
    bench::keep(bytes);
  };
  bench::report("2,000 highlights, 120,000 chapters", ours, baseline, 3);
  return named == books ? 0 : 1;
}
