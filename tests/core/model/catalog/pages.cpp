// The pages of a work, an author and a series, from the catalog's records.
#include <gtest/gtest.h>

#include <algorithm>

#include "core/model/catalog/author.h"
#include "core/model/catalog/buy.h"
#include "core/model/catalog/search.h"
#include "core/model/catalog/series.h"

namespace model {
namespace {

// The same number gives the same id on each run, so a work, its copy and the expected result can
// each spell it out anew.
Id id(int number) { return Id::from_digest(core::blake3(std::to_string(number))); }

TEST(WorkPage, NamesItsWritersAndItsYear) {
  // The subjects are nine copies of "s", of which the page keeps six. Ann alone is linked as a
  // writer, because her role is "aut" and Drew's is "ill".
  Work work{.authors = {{id(1), "Drew", "", "ill"}, {id(2), "Ann", "", "aut"}}, .subjects = {9, "s"}};
  EXPECT_EQ(catalog_work(work, {}).author_ids, (std::vector<AuthorLink>{{"Ann", id(2)}}));
  EXPECT_EQ(catalog_work(work, {}).subjects.size(), 6);
  // Now nobody has the role "aut", and both people are named rather than none.
  work.authors[1].role = "edt";
  EXPECT_EQ(catalog_work(work, {}).authors.size(), 2);
  // A full date is cut to its year; a text of another form is shown as it stands.
  for (const auto& [date, shown] : {std::pair{"1999-05-02", "1999"}, {"c. 1999", "c. 1999"}, {"99", "99"}}) {
    work.first_published = date;
    EXPECT_EQ(catalog_work(work, {}).first_published, shown);
  }
}

// Writes a bibliography as one line, so that a single comparison covers groups, order and marks:
// "!" follows the title of a group with a series id, and "*" an entry that has a copy in the
// library.
std::string outline(const AuthorProfile& profile) {
  std::string text;
  for (const BibliographyGroup& group : profile.bibliography) {
    text += "[" + group.title + (group.series_id ? "!" : "") + "]";
    for (const BibliographyEntry& entry : group.entries)
      text += " " + entry.title + entry.position_label.value_or("") + (entry.library_book_id ? "*" : "");
  }
  return text;
}

TEST(AuthorPage, GroupsWorksBySeriesAndMarksTheLibrarysCopies) {
  const auto of_saga = [](int number, const char* title, std::optional<double> position) {
    return AuthorWork{
        .id = id(number), .title = title, .first_published = "2001", .series_ref = {{id(90), "Saga", position}}};
  };
  // "One" has no series_ref, yet joins Saga: its series name matches once case, the article and
  // the bracketed note are disregarded. "Single" is not among the author's series, so "Alone" goes
  // to the other books and keeps its "#1".
  const std::vector<AuthorWork> works{
      of_saga(1, "Unplaced", {}),
      of_saga(2, "Two", 2),
      of_saga(3, "Between", 1.5),
      {.id = id(4), .title = "One", .series = {{"The SAGA (revised)", 1}}},
      {.id = id(5), .title = "Alone", .first_published = "c. 1850", .series = {{"Single", 1}}},
      {.id = id(6), .title = "(Untitled)"},
      {.id = id(7), .title = "Pinned", .first_published = "1990", .series_ref = {{id(91), "Early", {}, "I"}}},
      {.id = id(8), .title = "The Road: A Novel", .first_published = "12345"}};
  // Each copy has its own id, then that of its work. The copy without a work and the one of the
  // unknown work 99 must mark nothing.
  const std::vector<OwnedCopy> copies{{id(20), id(2), Shelf::read},
                                      {id(21), id(3), Shelf::read},
                                      {id(22), id(8)},
                                      {id(23)},
                                      {id(24), id(99)},
                                      {id(25), id(7)}};
  const AuthorDetail author{.death_date = "1990-01-01",
                            .average_rating = 7.75,
                            .series = {{id(90), "Saga", 4, 3}, {id(91), "Early", 2}, {id(92), "Short", 1}}};

  const AuthorProfile profile = author_profile(author, works, copies);
  // Within Saga the order is by position, 1, 1.5, 2, and the work without one comes last. "Pinned"
  // shows its label "I" in place of a number.
  EXPECT_EQ(
      outline(profile),
      "[Early!] PinnedI*[Saga!] One#1 Between#1.5* Two#2* Unplaced[Other books] Alone#1 (Untitled) The Road: A Novel*");
  // "Short" has no work in the list, so it is left out although the author names it.
  ASSERT_EQ(profile.series.size(), 2);
  // Two copies of Saga are read, but "Between" stands at 1.5 and does not count among the 3 whole
  // books.
  EXPECT_EQ(profile.series[0].progress_line, "1 of 3 read");
  EXPECT_EQ(profile.series[1].progress_line, "1 in your library");
  EXPECT_EQ(profile.life_line, "Died 1990");
  // The rating is halved and rounded to one decimal: 7.75 becomes 3.875, then 3.9.
  EXPECT_EQ(profile.average_rating, 3.9f);
  // With no series group before it, the remaining group is headed "Books" instead of "Other
  // books".
  EXPECT_EQ(outline(author_profile({}, {&works[4], 1}, {})), "[Books] Alone#1");
}

// Work n has the n-th position, and the status of the n-th letter: read, going on, abandoned, or none.
SeriesPage page_of(const std::vector<std::optional<double>>& positions, std::optional<std::uint32_t> total,
                   std::string_view statuses = "") {
  CatalogSeries series{.name = "Saga", .total = total};
  for (const auto& position : positions) {
    // Taken before the push, n is the index of the new work, counted from 0, and serves as both
    // its id and its title.
    const std::size_t n = series.works.size();
    series.works.push_back({.id = id(n), .title = std::to_string(n), .position = position});
    // Works beyond the end of the letters have no status.
    const char status = n < statuses.size() ? statuses[n] : '-';
    if (status != '-')
      series.works[n].viewer_shelf = status == 'r' ? Shelf::read : status == 'g' ? Shelf::reading : Shelf::abandoned;
  }
  return merge_series(series, {});
}

TEST(SeriesPage, SaysWhatThereIsWhatWasReadAndWhatIsNext) {
  const auto lines = [](const SeriesPage& page) {
    std::string next;
    // The id of the next work must be among the entries, since the result of find is used without
    // a check. The text ends with that work's title, its index in page_of.
    if (page.next_up)
      next = page.next_up->label + " " +
             std::ranges::find(page.entries, page.next_up->work_id, &SeriesEntry::work_id)->title;
    return page.books_line + "|" + page.progress_line.value_or("") + "|" + next + "|" + page.gaps_line.value_or("");
  };
  // In the first row the works arrive as 4, 2, 1, and the start is the work titled 2, which has
  // position 1. In the second, book 2 was abandoned and is passed over for book 3, while the read
  // 1.5 adds nothing to "1 of 3". Position 0 counts as a shorter work, like 0.5.
  const std::pair<SeriesPage, const char*> cases[] = {
      {page_of({4, 2, 1}, 5), "5 books||Start with 2|Books 3 and 5 aren't in the catalog yet."},
      {page_of({1, 1.5, 2, 3}, {}, "rra"), "3 books · 1 shorter work|1 of 3 read|Next up 3|"},
      {page_of({1, 3}, {}, "-g"), "2 books|Reading book 3 of 2|Start with 0|Book 2 isn't in the catalog yet."},
      {page_of({1, std::nullopt}, 2, "ag"), "2 books|Reading 1 of 2|Continue 1|"},
      {page_of({1, 2}, {}, "-r"), "2 books|1 of 2 read||"},
      {page_of({1, 2}, {}, "rr"), "2 books|All 2 read||"},
      {page_of({1}, {}, "r"), "1 book|Read||"},
      {page_of({0, 0.5}, {}), "2 shorter works|||"},
      {page_of({1}, 900), "900 books||Start with 0|50 books aren't in the catalog yet."},
      {page_of({4e9}, {}), "1 book||Start with 0|3999999999 books aren't in the catalog yet."},
  };
  for (const auto& [page, expected] : cases) EXPECT_EQ(lines(page), expected);
  // The text gives the full number of missing books, but the list of them stops at 1,000, so that
  // a huge position cannot fill the memory.
  EXPECT_EQ(cases[9].first.gaps.size(), 1'000);
}

TEST(SeriesPage, MarksTheLibrarysCopies) {
  const CatalogSeries series{.works = {{id(1), "(Lost)"}, {id(2), "The Road"}, {id(3), "Road: Again"}}};
  const std::vector<OwnedCopy> copies{{id(8)}, {id(9), id(2)}};
  // Copies are matched by the id of the work: the copy of "The Road" does not count for "Road:
  // Again" too.
  const SeriesPage page = merge_series(series, copies);
  EXPECT_EQ(page.owned_count, 1);
  EXPECT_EQ(page.entries[1].library_book_id, id(9));
  // A block can also be found by the id of the library's copy. An id that no entry has gives no
  // block.
  EXPECT_EQ(series_block(page, {}, id(9)).value().headline, "In ");
  EXPECT_FALSE(series_block(page, id(7), {}));
}

TEST(SeriesBlock, ShowsNeighboursAndRepeatsNoneOfThem) {
  const SeriesPage page = page_of({1, 1.5, 2, 3, 4}, {}, "r");
  const SeriesBlock first = series_block(page, id(0), {}).value(), between = series_block(page, id(1), {}).value(),
                    last = series_block(page, id(4), {}).value();
  // The work at 1.5 is left out of "of 4", but is one of the 5 to see.
  EXPECT_EQ(first.headline, "Book 1 of 4 in Saga");
  EXPECT_FALSE(first.previous || first.next_up);
  EXPECT_EQ(between.headline, "Book 1.5 in Saga");
  // The titles are indices, so "02" means that works 0 and 2 stand on either side of work 1.
  EXPECT_EQ(between.previous.value().title + between.next.value().title, "02");
  // The next book to read is far from the last one, so it gets a place of its own.
  EXPECT_EQ(last.next_up_entry.value().title, "2");
  EXPECT_EQ(last.see_all, "See all 5");
}

TEST(CatalogTexts, QueriesAndCountriesAreCleaned) {
  EXPECT_EQ(normalize_query(" a\t\n b "), "a b");
  // A lone é is refused as too short, although it takes two bytes in UTF-8.
  EXPECT_FALSE(normalize_query(" é "));
  EXPECT_EQ(normalize_query(std::string(300, 'a')), std::string(200, 'a'));
  EXPECT_EQ(country_of("de_AT.UTF-8@euro"), "AT");
  // A region of digits is no country, and an underscore after the dot belongs to the encoding, not
  // to the region.
  for (const char* locale : {"C.UTF-8", "es_419", "", "en.a_BC"}) EXPECT_FALSE(country_of(locale)) << locale;
}

}  // namespace
}  // namespace model
