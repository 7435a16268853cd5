/*
 * Feeds small CSV texts in the Goodreads, StoryGraph and generic layouts through the import and
 * checks what comes out. `parse_history` gives the rows, `preview_import` the detected layout with
 * a count and the rows left out, or one message when the file can't be used. Rows are flattened by
 * `described` so that a whole row is compared at once. The last tests cover the sentences shown
 * about an import and the choice of the one to show.
 */
#include "core/model/social/history_csv.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/csv.h"
#include "core/model/social/import_texts.h"

namespace model {
namespace {

using enum ImportFormat;

// Missing and empty values leave no trace, so an expected "" means that nothing but the title was
// read. A spoiler flag shows just as the name of the review, and is not seen on a row without one.
std::string described(const ImportRow& row) {  // all but the title
  std::vector<std::string> parts, reads;
  const auto add = [&](const std::string& name, const std::optional<std::string>& value) {
    if (value && !value->empty()) parts.push_back(name + " " + *value);
  };
  // A read without dates becomes ">", which is not empty and so can be told from no read at all.
  for (const ImportRead& read : row.reads)
    reads.push_back(read.started.value_or("") + ">" + read.finished.value_or(""));
  add("by", core::joined(row.authors, "|"));
  add("isbn", row.isbn);
  if (row.half_stars) add("halves", std::to_string(*row.half_stars));
  if (row.shelf) add("on", json::encode(*row.shelf));
  add(row.spoiler ? "spoiler" : "review", row.review);
  add("added", row.date_added);
  add("reads", core::joined(reads, "|"));
  add("tags", core::joined(row.tags, "|"));
  add("note", row.private_note);
  add("year", row.year);
  add("from", row.publisher);
  if (row.pages) add("pages", std::to_string(*row.pages));
  add("id", row.source_id);
  return core::joined(parts, "; ");
}

std::string repeated(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

TEST(HistoryCsv, ReadsTheCellsOfEachLayout) {
  // The first of two columns with one name wins: ratings "0.2" and "5" give 2 half stars, the
  // least a low rating comes to, while 3.25 stars are 6.5 halves and round to 7. A read count of 3
  // with one date gives one dated read and two undated. In the "Dates Read" case a lone date is a
  // finish, an unreadable start is dropped, and the range without a readable end is left as the
  // undated fourth read. Numbers out of range, such as 5.1 stars or -3 pages, are skipped without
  // losing the row.
  const struct {
    ImportFormat format;
    std::vector<std::string> header, cells;
    const char* row;
  } cases[] = {
      {goodreads, {"Author", "Additional Authors", "My Rating"}, {"A", "B, A,, C   D", "0"}, "by A|B|C D"},
      {goodreads, {"ISBN", "ISBN13"}, {"=\"014143951x\"", "=\"\""}, "isbn 014143951X"},
      {goodreads, {"ISBN", "ISBN13"}, {"0141439513", "=\"9780141439518\""}, "isbn 9780141439518"},
      {goodreads, {"Exclusive Shelf", "Read Count"}, {"Currently-Reading", "+2"}, "on \"reading\"; reads >"},
      {goodreads,
       {"Exclusive Shelf", "Date Read", "Read Count"},
       {"currently-reading", "2021/03/05", "2"},
       "on \"reading\"; reads >2021-03-05|>"},
      {goodreads, {"Exclusive Shelf", "Read Count"}, {"to-read", "1"}, "on \"want_to_read\""},
      {goodreads,
       {"Exclusive Shelf", "Date Read", "Read Count"},
       {"read", "2021/03/05", "3"},
       "on \"read\"; reads >2021-03-05|>|>"},
      {goodreads, {"Exclusive Shelf", "Bookshelves"}, {"owned", "Owned, é, É, a\tb"}, "tags é|owned"},
      {goodreads,
       {"Bookshelves", "Bookshelves with positions"},
       {"to-read, favourites, Favourites", "favourites (#3), sci-fi (#12), (x)"},
       "tags favourites|sci-fi|(x)"},
      {goodreads, {"Exclusive Shelf", "Bookshelves"}, {"to-read", "to-read, dnf"}, "on \"want_to_read\"; tags dnf"},
      {goodreads, {"Exclusive Shelf", "Bookshelves"}, {"wont-finish", "dnf, wont-finish"}, "on \"abandoned\""},
      {goodreads,
       {"My Review", "Spoiler", "Private Notes"},
       {"a<br/><br />b<BR>", "TRUE", "c<br>d"},
       "spoiler a\n\nb<BR>; note c\nd"},
      {goodreads, {"Spoiler", "Year Published", "Original Publication Year"}, {"y", "=\"2004\"", " "}, "year 2004"},
      {goodreads,
       {"Book Id", "Publisher", "Number of Pages", "Date Added"},
       {"7", "P", "12", "5 March 2021"},
       "added 2021-03-05; from P; pages 12; id 7"},
      {storygraph,
       {"Read Status", "Star Rating", "ISBN/UID"},
       {"did-not-finish", "3.25", "12345"},
       "halves 7; on \"abandoned\""},
      {storygraph,
       {"Dates Read", "Read Count"},
       {"2021/01/01-2021/01/10; 2022-03-04, x - 2023-01-02, 2024/01/01-x", "4"},
       "reads 2021-01-01>2021-01-10|>2022-03-04|>2023-01-02|>"},
      {generic, {"rating", "rating", "year", "pages"}, {"0.2", "5", "0000", "0"}, "halves 2"},
      {generic, {"rating", "pages", "read_count", "isbn"}, {"5.1", "-3", "99999999999", "X141439513"}, ""},
      {generic, {"rating", "note", "authors", "tags"}, {"nan", "say \"so\",\nthen"}, "note say \"so\",\nthen"},
      {generic, {"author"}, {"A", "more cells than names"}, "by A"},
  };
  // Copied, not referenced, because the title column is put in front of both lists. The blanks
  // around T check that cells are trimmed.
  for (auto [format, header, cells, row] : cases) {
    header.insert(header.begin(), format == generic ? "title" : "Title");
    cells.insert(cells.begin(), " T ");
    const History history = parse_history(csv_line(header) + csv_line(cells), format).value();
    EXPECT_EQ(history.rows.at(0).title, "T");
    EXPECT_EQ(described(history.rows[0]), row);
  }
}

TEST(HistoryCsv, ReadsDaysAsPeopleWriteThem) {
  for (const char* day : {"2021-03-05", "2021/3/5 10:42", "2021-03-05T10:42:00Z", "03/05/2021", "03.05.2021",
                          "March 5, 2021", " 5 March 2021", "Mar. 5th 2021"})
    EXPECT_EQ(import_date(day), "2021-03-05") << day;
  // Slashed days are read month first, as 03/05 above is 5 March; 13 can't be a month, so here the
  // day comes first.
  EXPECT_EQ(import_date("13/05/2021"), "2021-05-13");
  EXPECT_EQ(import_date("Sept. 1st, 2020"), "2020-09-01");
  for (const char* none : {"", "3/5/21", "2021-02-29", "March 2021", "2021--03-05", "0999-01-01", "2021-259-01",
                           "300/5/2021", "Ma 5 2021", "Marched 5 2021", "5 March 2021 x"})
    EXPECT_EQ(import_date(none), std::nullopt) << none;
}

TEST(HistoryCsv, ThePreviewTellsLayoutAndCountOrWhatIsWrong) {
  const std::string unknown = "This doesn't look like a Goodreads, StoryGraph or generic export. Choose the layout.";
  const std::string resaved =
      "This file isn't comma-separated CSV in UTF-8. Open it in a spreadsheet and save it as that.";
  // "title\nT," is 8 bytes, so this is exactly the largest size allowed and one more byte is too
  // many. The filler sits in a cell beyond the header, where the limit on the length of a review
  // doesn't apply.
  const std::string largest = "title\nT," + std::string(largest_history - 8, 'x');
  const std::tuple<std::string, ImportFormat, std::string> cases[] = {
      {"\xEF\xBB\xBF Title ,title,My Rating,Exclusive Shelf\n", auto_, "\"goodreads\" 0"},
      {"Title,Read Status,Star Rating\r\n\r\nA\rB", auto_, "\"storygraph\" 2"},
      {"title,review\nA,\"1\n2\"\n ,x\nB,\xFF\n\"\"\nC,\"cut", auto_,
       "\"generic\" 5, 3 no title, 4 cell 2 of line 5 is not UTF-8, 5 no title"},
      {"title,review\nA," + repeated("é", 20'000) + "\nB," + repeated("e", 20'001), auto_,
       "\"generic\" 2, 3 review longer than 20000 characters"},
      {"title\n" + repeated("A\n", 5'000), auto_, "\"generic\" 5000"},
      {"title\n" + repeated("A\n", 5'000) + ",", auto_, "the file has more than 5000 rows"},
      {largest, auto_, "\"generic\" 1"},
      {largest + "x", auto_, "The file is larger than 25 MiB."},
      {"Title\nA", auto_, unknown},
      {"title\nA", storygraph, "The first line of this file doesn't name a column \"Title\"."},
      {"Emma,Jane Austen,5", generic, "The first line of this file doesn't name a column \"title\"."},
      {"", auto_, unknown},
      {"Title;My Rating;Exclusive Shelf\nEmma, a novel;5;read", auto_, resaved},
      {"Title\tAuthor\r\nEmma\tAusten", goodreads, resaved},
      {std::string("\xFF\xFET\0i\0\t\0", 8), auto_, resaved},
      {std::string("t\0i\0,\0a\0", 8), auto_, resaved},
      {"Titel;Autor, Reihe;Jahr\nEmma;Austen;1815", auto_, resaved},
      {"PK\x03\x04", auto_, resaved},
      {"\x89PNG", auto_, "not a readable CSV file: cell 1 of line 1 is not UTF-8"},
  };
  for (const auto& [bytes, format, told] : cases) {
    const auto preview = preview_import(bytes, format);
    std::string text = preview ? json::encode(preview->format) + " " + std::to_string(preview->rows)
                               : preview.error().issues.at(0).message;
    if (preview)
      for (const auto& [line, message] : preview->invalid) text += ", " + std::to_string(line) + " " + message;
    EXPECT_EQ(text, told);
  }
}

TEST(HistoryCsv, CutsWhatIsTooLongByCharacters) {
  std::string names;
  for (int i = 0; i < 60; ++i) names += std::to_string(i) + ",";
  // Held by value, since the parsed history it comes from is gone after this statement. The title
  // is 501 characters but 1,503 bytes, so a cut by bytes would fail below.
  const ImportRow row =
      parse_history(
          "title,authors,tags,shelf,read_count\n" + csv_line({repeated("猫", 501), names, names, "read", "900"}), auto_)
          ->rows.at(0);
  EXPECT_EQ(row.title, repeated("猫", 500));
  EXPECT_EQ(std::tuple(row.authors.size(), row.tags.size(), row.reads.size()), std::tuple(20u, 30u, 50u));
}

TEST(ImportTexts, CountInWordsAndNeverBelowNothing) {
  using enum ImportState;
  EXPECT_EQ(import_headline({.state = done, .published = 1'234'567}), "Imported 1,234,567 books");
  // 4 pending and 7 matched are more than the 10 rows there are; the line then says 0 done, not a
  // negative number.
  EXPECT_EQ(import_progress_line({.rows = 10, .pending = 4, .matched = 7, .published = 1}),
            "1 book on your shelves so far, 0 of 10 rows done.");
  EXPECT_EQ(import_paused_text({.state = paused, .resume_at = "x"}),
            "The import is paused at the daily lookup limit. It carries on by itself.");
  EXPECT_EQ(
      import_count_lines({.counts = {{.added = 100, .invalid = 1}}}),
      (std::vector<std::string>{"100 books added to your shelves", "1 in the file had no title and was left out"}));
  // The two rows with other troubles share one line, which quotes the first reason, "too long".
  EXPECT_EQ(left_out_lines({.invalid = {{2, "no title"}, {3, "too long"}, {4, "bad"}}}),
            (std::vector<std::string>{"1 row has no title and will be left out.",
                                      "2 rows can't be read and will be left out (too long)."}));
}

TEST(ImportTexts, TheCurrentImportRunsOrHasEndedWithinAWeek) {
  using enum ImportState;
  constexpr std::uint64_t now = 1'700'000'000, week = 7 * 24 * 3'600;
  const auto picked = [&](std::vector<ImportSummary> all) {
    // The clock is passed in milliseconds, while `now` and `week` are in seconds. An import that
    // is paused wins over one that is done, even when listed after it. An ended one counts for
    // less than a week: one second short of it is picked, exactly a week is not, and neither is
    // one whose finish can't be read, though it was created today.
    return pick_current_import(all, now * 1000).transform([](const ImportSummary& one) { return one.state; });
  };
  const std::string today = core::utc_text(now);
  EXPECT_EQ(picked({{.created_at = today, .state = done}, {.state = paused}}), paused);
  EXPECT_EQ(picked({{.created_at = today, .state = undone},
                    {.state = failed, .finished_at = core::utc_text(now - week + 1)}}),
            failed);
  EXPECT_EQ(picked({{.state = done, .finished_at = core::utc_text(now - week)},
                    {.created_at = today, .state = done, .finished_at = "some day"}}),
            std::nullopt);
}

}  // namespace
}  // namespace model
