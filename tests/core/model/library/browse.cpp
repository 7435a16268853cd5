/*
 * Checks how books are browsed: a scope and typed text are joined into one query string, and a
 * list of books is sorted into titled groups. The first tests pass strings through browse_query
 * and feed the result back to check_query, so a joined query must also parse. The Grouping tests
 * share a fixture of three books, which a test fills in before it calls by(), since the groups are
 * worked out from the books at that moment. Expected groups are compared whole, so key, title,
 * member ids and the order of the groups all count.
 */
#include "core/model/library/browse.h"

#include <gtest/gtest.h>

#include "core/model/library/query.h"
#include "tests/support/settings.h"

namespace model {
namespace {

// The number must be a single digit, as it supplies the twelfth and last digit of the final group;
// 10 would make the text one character too long for an id.
Id id(int number) { return Id::parse("00000000-0000-0000-0000-00000000000" + std::to_string(number)); }

TEST(BrowseQuery, JoinsScopeAndText) {
  const BrowseScope all, ann{BrowseScope::author, R"(Ann "A\B" Lee)"}, query{BrowseScope::query, "tag:x or y"};
  const std::string author = R"(author="Ann \"A\\B\" Lee")";
  // With one side blank the other stands alone, without parentheses. With both present each side
  // is wrapped, so the "or" in "tag:x or y" cannot reach into the typed text. Text that does not
  // parse is quoted as a phrase first, so a typed ")" becomes (")") and cannot close the group
  // around it.
  const std::tuple<BrowseScope, std::string, std::string> cases[] = {
      {all, " \t", ""},
      {{BrowseScope::query, "  "}, "", ""},
      {ann, "", author},
      {all, " tag:sea ", "tag:sea"},
      {all, R"(5" disk)", R"("5\" disk")"},  // no query, so a phrase
      {ann, "sea -war", "(" + author + ") (sea -war)"},
      {query, ")", R"-((tag:x or y) (")"))-"}};
  for (const auto& [scope, text, expected] : cases) {
    EXPECT_EQ(browse_query(scope, text), expected);
    EXPECT_FALSE(check_query(expected)) << expected;
  }
}

TEST(BrowseQuery, SaysWhereAQueryIsWrong) {
  const auto issue = check_query("title:x (a or");
  ASSERT_TRUE(issue);
  EXPECT_EQ(issue->message, "expected a term");
  // The text has 13 bytes, so the position is its very end, where the term after "or" should have
  // stood.
  EXPECT_EQ(issue->position, 13u);
}

class Grouping : public testing::Test {
 protected:
  Grouping() {
    for (int number = 0; number < 3; ++number) books[static_cast<std::size_t>(number)].id = id(number);
  }
  std::vector<BookGroup> by(GroupKey key) { return group_books(books, key); }

  std::vector<BookSummary> books{3};
};

TEST_F(Grouping, SpellingsOfANameAreOneGroup) {
  // Book 0 carries one tag in two spellings and must still be listed once in the group. Blank tags
  // count as no tag: book 1 lands under "No Tags", but book 0 does not, because it has a real tag
  // besides.
  books[0].metadata.tags = {"fantasy", " Fantasy ", " "};
  books[1].metadata.tags = {" "};
  books[2].metadata.tags = {"Fantasy", "art"};
  EXPECT_EQ(by(GroupKey::tag), (std::vector<BookGroup>{{"tag:art", "art", {id(2)}},
                                                       {"tag:fantasy", "Fantasy", {id(0), id(2)}},
                                                       {"none", "No Tags", {id(1)}}}));
}

TEST_F(Grouping, AuthorsStandByTheirFamilyNames) {
  // Book 1 gives no sorting name for Zoe Lee, yet it joins the group of book 0. Bob Zed's sorting
  // name is blank, and he still stands after Lee and before the books without an author.
  books[0].metadata.authors = {{"Zoe Lee", "Lee, Zoe"}, {"Bob Zed", " "}};
  books[1].metadata.authors = {{"Zoe Lee", {}}};
  const auto groups = by(GroupKey::author);
  ASSERT_EQ(groups.size(), 3u);
  EXPECT_EQ(groups[0], (BookGroup{"author:zoe lee", "Zoe Lee", {id(0), id(1)}}));
  EXPECT_EQ(groups[1].title, "Bob Zed");
  EXPECT_EQ(groups[2].title, "No Author");
}

TEST_F(Grouping, TimesStandNewestFirst) {
  books[0].metadata.published = "2019-03-02";
  books[1].metadata.published = "2021";
  books[2].metadata.published = "c. 1999";
  EXPECT_EQ(by(GroupKey::published),
            (std::vector<BookGroup>{
                {"year:2021", "2021", {id(1)}}, {"year:2019", "2019", {id(0)}}, {"none", "No Year", {id(2)}}}));
  // The digits before the first dash are milliseconds since 1970 in UTC. The two stamps are
  // midnight on 31 December and midnight on 1 January, exactly a day apart on either side of the
  // new year.
  books[0].created_hlc = "1703980800000-000000-a";  // 31 December 2023
  books[1].created_hlc = "1704067200000-000000-a";
  EXPECT_EQ(by(GroupKey::added), (std::vector<BookGroup>{{"added:2024-01", "January 2024", {id(1)}},
                                                         {"added:2023-12", "December 2023", {id(0)}},
                                                         {"none", "No Date Added", {id(2)}}}));
  support::Settings desktop;
  desktop.set("TZ", "XXX8");  // where the new year begins 8 hours later
  // In that zone the second stamp is still 16:00 on 31 December, so both books fall in one month:
  // the month follows local time, not UTC.
  EXPECT_EQ(by(GroupKey::added)[0], (BookGroup{"added:2023-12", "December 2023", {id(0), id(1)}}));
}

TEST_F(Grouping, StatusesStandInTheOrderOfReading) {
  // Book 0 comes first in the list but is already read, so its group must follow that of book 1,
  // which is being read. Book 2 has no entry in the map and falls into the last group.
  const auto groups = group_books(books, GroupKey::reading_status, {{id(0), Shelf::read}, {id(1), Shelf::reading}});
  EXPECT_EQ(groups, (std::vector<BookGroup>{{"status:reading", "Currently Reading", {id(1)}},
                                            {"status:read", "Read", {id(0)}},
                                            {"none", "No Status", {id(2)}}}));
  EXPECT_EQ(by(GroupKey::none), (std::vector<BookGroup>{{"all", "All Books", {id(0), id(1), id(2)}}}));
  // Without books there is not even an "All Books" group, so an empty result means there is
  // nothing to show.
  EXPECT_TRUE(group_books({}, GroupKey::none).empty());
}

}  // namespace
}  // namespace model
