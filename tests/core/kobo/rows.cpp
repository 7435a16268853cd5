/*
 * Checks how database rows turn into timestamps and annotations. The second test replaces all
 * bookmarks of a fresh reader with rows that each bend one rule, reads them back through
 * annotations(), and compares kind, colour, chapter, location and order, then the book's title and
 * authors.
 */
#include "core/kobo/rows.h"

#include "tests/core/kobo/kobo.h"

namespace kobo {
namespace {

TEST(KoboRows, TimesOfEveryShapeBecomeUtc) {
  // The offset is subtracted to reach UTC, so 01:30 at +02:00 on 1 March 2024 falls on 29
  // February. Fractions are dropped, not rounded. An unreadable time may leave the date at
  // midnight, but a one-digit offset voids the whole value.
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {" 2024-03-05 ", "2024-03-05T00:00:00Z"},
      {"2024-03-05 10:20:30.123", "2024-03-05T10:20:30Z"},
      {"2024-03-01T01:30:00.5+02:00", "2024-02-29T23:30:00Z"},
      {"2023-12-31T23:00:00-0130", "2024-01-01T00:30:00Z"},
      {"2024-03-05T10:20:30+05", "2024-03-05T05:20:30Z"},
      {"2024-03-05T10-20-30", "2024-03-05T00:00:00Z"},
      {"2024-03-05T10:20:30+5", {}},
      {"2024-03-05T10:é:30Z", {}},
      {"2024/03/05", {}},
      {"", {}}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(parse_ts(text), expected) << text;
}

TEST(KoboRows, MarksGetTheirKindTheirBookAndItsChapter) {
  const KoboFiles kobo;
  // The old bookmarks go first so that only these rows can appear. 'ch-a-1' would match the
  // chapter prefix but belongs to another book, and mark 2 is inserted before mark 1 to show that
  // reading sorts them.
  kobo.change(R"(
    DELETE FROM Bookmark;
    INSERT INTO content(ContentID, ContentType, BookID, Title) VALUES
      ('ch-a-1', 899, 'other', 'Wrong book'), ('ch-a-2', 899, 'b', 'First'), ('ch-a-3', 899, 'b', 'Second'),
      ('plain', 899, 'b', 'Plain'), ('b#(3)c.xhtml#low', 9, 'b', 'Low Water '), ('b!!d.xhtml', 9, 'b', 'd.xhtml');
    INSERT INTO content(ContentID, ContentType, Title, Attribution, ___ExpirationStatus) VALUES
      ('c', 6, 'A Returned Loan', 'A & B', 3);
    INSERT INTO Bookmark(BookmarkID, VolumeID, ContentID, ChapterProgress, Text, Annotation, StartOffset, Type, Color,
                         Hidden, StartContainerPath, EndContainerPath) VALUES
      ('2', 'b', 'ch-a', 0.2, '', 'n', 4, '', 7, NULL, NULL, NULL),
      ('1', 'b', 'ch-a', 0.1, 't', 'n', 0, NULL, 3, 0, 'from', 'to'),
      ('hidden', 'b', 'ch-a', 0.3, 't', NULL, 0, NULL, 0, 'TRUE', NULL, NULL),
      ('3', 'b', 'plain', 0, NULL, NULL, 0, NULL, -1, 'false', NULL, NULL),
      ('4', 'c', 'plain', 0, NULL, NULL, 0, 'markup', 1, 'false', NULL, NULL),
      ('in epub', 'b', 'b#(3)c.xhtml#low', 0, 't', NULL, 0, '', 0, 'false', NULL, NULL),
      ('in file', 'b', 'b!!d.xhtml', 0, 't', NULL, 0, '', 0, 'false', NULL, NULL),
      ('5', 'file:///mnt/onboard/Ek/Gone - Ada Ek.kepub.epub', 'x', 0, 't', NULL, 0, '', 0, 'false', NULL, NULL))");
  core::Database database(kobo.database, core::Database::Access::foreign);
  const Schema schema(database);

  using Kind = model::AnnotationKind;
  using Seen = std::tuple<std::string, Kind, std::string, std::string, std::string, std::string>;
  std::vector<Seen> seen;
  for (const auto& mark : annotations(database, schema, {}))
    seen.emplace_back(*mark.id, mark.kind, mark.other_kind, *mark.colour, mark.chapter.value_or("none"), mark.location);
  // 'hidden' is left out, while NULL, 0 and 'false' all count as visible. Within a book, marks
  // follow content id and then progress, so "b!!" precedes "b#" and 0.1 precedes 0.2. Colours 7
  // and -1 fall back to yellow. A title that merely repeats the file name, as for 'd.xhtml', gives
  // no chapter, nor does 'plain' when the mark lies in book 'c'.
  EXPECT_EQ(seen, (std::vector<Seen>{{"in file", Kind::highlight, "", "yellow", "none", "b!!d.xhtml#.."},
                                     {"in epub", Kind::highlight, "", "yellow", "Low Water", "b#(3)c.xhtml#low#.."},
                                     {"1", Kind::note, "", "green", "First", "ch-a#from..to"},
                                     {"2", Kind::highlight, "", "yellow", "First", "ch-a#.."},
                                     {"3", Kind::bookmark, "", "yellow", "Plain", "plain#.."},
                                     {"4", Kind::other, "markup", "pink", "none", "plain#.."},
                                     {"5", Kind::highlight, "", "yellow", "none", "x#.."}}));
  using Book = std::pair<std::optional<std::string>, std::vector<std::string>>;
  const auto book_of = [&](const char* id) {
    const auto marks = annotations(database, schema, id);
    // Anything but exactly one mark gives an empty Book, which fails the comparison instead of
    // reading past the end.
    return marks.size() == 1 ? Book(marks[0].title, marks[0].authors) : Book();
  };
  EXPECT_EQ(book_of("c"), Book("A Returned Loan", {"A", "B"}));
  // This volume has no content row, so title and author come from the file name, split at " - ".
  EXPECT_EQ(book_of("file:///mnt/onboard/Ek/Gone - Ada Ek.kepub.epub"), Book("Gone", {"Ada Ek"}));
}

}  // namespace
}  // namespace kobo
