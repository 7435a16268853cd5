/*
 * Checks the tables that are derived from the sync state of a book: its row with folded columns,
 * its JSON document, its authors, its sets and its full-text row. Operations go in through
 * apply_remote, which brings these tables up to date, and the tests read them back with plain SQL.
 * Since all of it can be made again from the state, the last two tests spoil the tables and expect
 * project_all or migrate to restore them exactly.
 */
#include "core/cache/projection.h"
#include "core/cache/schema.h"
#include "tests/core/cache/random_books.h"
#include "tests/support/seed.h"

using core::sync::add_to_set;
using core::sync::remove_from_set;
using core::sync::set_field;
using json::Value;
using support::id;
using support::Library;
using support::now;
using support::remote;

namespace {

const std::string work = "0190a0b1-0000-7000-8000-000000000002";

// In SQL, joining with NULL gives NULL, so the bare separators expected of an empty book also
// prove that no column is NULL.
std::string text_rows(Library& library) {
  return library.rows(
      "SELECT title || '|' || authors || '|' || series || '|' || tags || '|' || description FROM books_fts");
}

}  // namespace

TEST(BookProjection, ABookWithEverythingGetsItsRowsAndItsDocument) {
  Library library;
  // Odd on purpose: blanks around the title, capitals with an accent, a tag given twice, an author
  // with a sort name and one without, and a subject that is hidden as a genre further down.
  const Value::Object metadata{
      {"title", "  The ÉLAN "},
      {"authors", Value::List{Value::Object{{"name", "Bo"}, {"sort", "Yo"}}, Value::Object{{"name", "Ann"}}}},
      {"language", "EN"},
      {"publisher", "House"},
      {"published", "1999"},
      {"description", "<p>Wind</p>"},
      {"identifiers", Value::List{Value::Object{{"scheme", Value::Object{{"other", "lccn"}}}, {"value", "1"}}}},
      {"series", Value::Object{{"name", "Seas"}, {"index", 1.5}}},
      {"tags", Value::List{"Sea", "Sea"}},
      {"subjects", Value::List{"Fantasy", "Sailors"}},
  };
  const auto set = [&](const char* field, Value value) { return remote(set_field("book", id, field, value), now); };
  // The collection is added 5 ms after the rest, yet modified_hlc is expected to end in 000 and
  // not 005: putting a book into a collection does not count as modifying it.
  library.cache.apply_remote({{set("metadata", metadata), set("status", "Ready"), set("blake3", "b3"), set("size", 7),
                               set("media_type", "A/B"), set("catalog_link", Value::Object{{"work_id", work}}),
                               set("cover", Value::Object{{"blake3", "c3"}}), set("protection", "adept"),
                               remote(add_to_set("book", id, "collections", "Mine"), now + 5),
                               remote(add_to_set("book", id, "hidden_genres", "Fantasy"), now)}},
                             "c");
  // There are three forms of the title: as given, in small letters with blanks and accent kept,
  // and for sorting, where "  The ÉLAN " becomes "elan" without blanks, article and accent.
  // author_sort is the first author's sort name, not Ann's.
  EXPECT_EQ(library.rows(
                "SELECT title || '|' || title_fold || '|' || sort_title || '|' || authors || '|' || author_sort || '|' "
                "|| series || series_fold || series_index || '|' || language_fold || publisher_fold || "
                "published_fold || description_fold || status_fold || media_type_fold || size || blake3 || '|' || "
                "modified_hlc FROM books"),
            "  The ÉLAN |  the élan |elan|Bo, "
            "Ann|yo|Seasseas1.5|enhouse1999<p>wind</p>readya/b7b3|1700000000000-000000-other\n");
  // The document keeps the given spelling, also of "EN", "Ready" and the doubled tag. work_id is
  // taken out of catalog_link and cover_version out of the cover's hash.
  EXPECT_EQ(
      library.rows("SELECT doc FROM books"),
      R"({"metadata":{"title":"  The ÉLAN ","authors":[{"name":"Bo","sort":"Yo"},{"name":"Ann"}],"language":"EN",)"
      R"("publisher":"House","published":"1999","description":"<p>Wind</p>","identifiers":[{"scheme":{"other":"lccn"},)"
      R"("value":"1"}],"series":{"name":"Seas","index":1.5},"tags":["Sea","Sea"],"subjects":["Fantasy","Sailors"]},)"
      R"("collections":["Mine"],"status":"Ready","blake3":"b3","size":7,"media_type":"A/B","work_id":")" +
          work +
          R"(","cover_version":"c3","protection":"adept","hidden_genres":["Fantasy"],"other_subjects":["Sailors"]})"
          "\n");
  // Ann has no sort name, so her name stands in for it.
  EXPECT_EQ(library.rows("SELECT position || name || name_fold || sort FROM book_authors ORDER BY position"),
            "0BoboYo\n1AnnannAnn\n");
  // The doubled tag is one row here. "Fantasy" is a hidden genre and has no row, and "Sailors",
  // which is not a genre, is listed under subjects.
  EXPECT_EQ(library.rows("SELECT field || element || element_fold FROM book_sets ORDER BY field"),
            "collectionsMinemine\nsubjectsSailorssailors\ntagsSeasea\n");
  // Searching sees more than the lists: the hidden genre is still in the text. The markup of the
  // description is gone, so nobody finds a book by the letter p.
  EXPECT_EQ(text_rows(library), "  The ÉLAN |Bo, Ann|Seas|Sea Sea Fantasy Sailors|Wind\n");
}

TEST(BookProjection, ABookOfWhichNothingIsKnownGetsAnEmptyDocument) {
  Library library;
  // A size of 1.5 is no whole number, so it counts as unknown. It still brings the book into
  // being.
  library.cache.apply_remote({{remote(set_field("book", id, "size", 1.5), now)}}, "c");
  EXPECT_EQ(library.rows("SELECT doc FROM books"),
            R"({"metadata":{"title":"","authors":[],"identifiers":[],"tags":[]},"collections":[],"status":null,)"
            R"("blake3":null,"size":null,"media_type":null,"work_id":null,"cover_version":null})"
            "\n");
  // Titles and authors are empty texts and the rest is NULL. One NULL among the joined columns
  // would make the comparison fail and the count 0.
  EXPECT_EQ(library.rows("SELECT count(*) FROM books WHERE title || sort_title || authors || author_sort = '' AND "
                         "coalesce(series, language_fold, status_fold, size) IS NULL"),
            "1\n");
  EXPECT_EQ(text_rows(library), "||||\n");
}

TEST(BookProjection, OnlyWhatChangesIsWrittenAndARebuildGivesTheSame) {
  Library library;
  support::RandomBooks books(library, support::seed());
  const auto add = remote(add_to_set("book", id, "collections", "Mine"), now);
  library.cache.apply_remote({{remote(set_field("book", id, "title", "Sea"), now), add}}, "c");
  const std::string text_row = library.rows("SELECT max(rowid) FROM books_fts");
  // A field this program does not know moves modified_hlc on by 1 ms but leaves the full-text row
  // alone.
  library.cache.apply_remote({{remote(set_field("book", id, "of_a_newer_program", 1), now + 1)}}, "c");
  EXPECT_EQ(library.rows("SELECT max(rowid) FROM books_fts"), text_row);
  EXPECT_EQ(library.cache.book(core::Id::parse(id))->modified_hlc, "1700000000001-000000-other");
  // The removal works because it names the id of the add. Its stamp is no later than the add's.
  library.cache.apply_remote({{remote(remove_from_set("book", id, "collections", "Mine", {add.op_id}), now)}}, "c");
  EXPECT_EQ(library.cache.book(core::Id::parse(id))->collections, std::vector<std::string>());

  const std::string before = library.contents();
  // Damages only what is derived. The sync state stays, and project_all has to find everything
  // there.
  library.file.script(
      "DELETE FROM book_authors; DELETE FROM book_sets; DELETE FROM books_fts; UPDATE books SET title = ''");
  cache::project_all(library.file);
  EXPECT_EQ(library.contents(), before);
}

TEST(BookProjection, ANewerProgramRenewsGenresAndWhatSearchesFind) {
  Library library;
  const json::Value::Object about{
      {"title", "Crime"}, {"subjects", json::Value::List{"Fantasy"}}, {"description", "<p>Sad</p>"}};
  library.cache.apply_remote({{remote(set_field("book", id, "metadata", about), now)}}, "c");
  const std::string made = library.contents();
  // Puts the library into the state of an older version: another genre for the same subject,
  // markup in the search text, and a lower number in meta. migrate sees the number and has to
  // derive both anew.
  library.file.script(R"(
    UPDATE books SET doc = json_set(doc, '$.genres', json('["True Crime"]'));
    UPDATE book_sets SET element = 'True Crime', element_fold = 'true crime';
    UPDATE books_fts SET description = '<p>Sad</p>';
    UPDATE meta SET value = '4' WHERE key = 'schema.folded')");
  cache::migrate(library.file);
  EXPECT_EQ(library.contents(), made);
}
