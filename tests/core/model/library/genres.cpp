/*
 * Checks how free-text subjects are matched to a fixed table of genres. A subject is folded to a
 * plain spelling, split into candidate keys from most to least wanted, and the keys are looked up
 * in the table; genre_of gives the result of that path as a whole. Lookup expects text that is
 * already folded, so folding has to come first. Besides worked examples, the tests walk the whole
 * table for consistency and try random text against the folding rules.
 */
#include "core/model/library/genres.h"

#include <gtest/gtest.h>

#include <random>

#include "core/model/library/book.h"
#include "tests/support/seed.h"

namespace model::genres {
namespace {

using Keys = std::vector<std::string>;

TEST(Genres, FoldsSpellingsIntoOne) {
  // Folding lowers case, drops accents and apostrophes, and spells "&" as "and" with spaces around
  // it. Other punctuation becomes a space, and spaces at the ends go: "½" comes apart into 1, a
  // fraction slash and 2, hence "1 2". A capital sigma at the end of a word becomes the ordinary
  // small letter, not the word-final one.
  const std::pair<std::string_view, std::string_view> cases[] = {{"Sci-Fi", "sci fi"},
                                                                 {"Rock’n’Roll", "rocknroll"},
                                                                 {"Food & Drink", "food and drink"},
                                                                 {"Ciencia Ficción", "ciencia ficcion"},
                                                                 {"½", "1 2"},
                                                                 {"R&B", "r and b"},
                                                                 {"  Children's  ", "childrens"},
                                                                 {"ΟΔΟΣ", "οδοσ"},
                                                                 {"(…)", ""}};
  for (const auto& [text, folded] : cases) EXPECT_EQ(fold(text), folded) << text;
  EXPECT_EQ(subject_key("  Science   FICTION\t"), "science fiction");
  // A subject key is milder than a fold: it lowers case and tidies spaces but keeps the accent, so
  // the two must not be used in place of each other.
  EXPECT_EQ(subject_key("Ciencia Ficción"), "ciencia ficción");
}

TEST(Genres, LooksForTheLastAndNarrowestCategoryFirst) {
  // The whole folded subject comes first, then pairs of its parts, then single parts from the last
  // backwards. For "War—Sea--Air" the last pair, Air and Sea, is tried in both orders before Sea
  // and War. Bracketed remarks are dropped, repeated keys are allowed, and a subject with nothing
  // left gives one empty key, not an empty list.
  const std::pair<std::string_view, Keys> cases[] = {
      {"Fiction / Fantasy / Epic", {"fiction fantasy epic", "epic fantasy", "fantasy epic", "epic", "fantasy"}},
      {"Detective and mystery stories, English",
       {"detective and mystery stories english", "detective and mystery stories", "detective and mystery"}},
      {"Fiction - Romance", {"fiction romance", "romance", "romance fiction"}},
      {"Science Fiction (Classic) [Paperback]", {"science fiction", "science fiction", "science"}},
      {"General", {"general"}},
      {"(Abridged)", {""}},
      {"Juvenile Nonfiction", {"juvenile nonfiction", "juvenile nonfiction", "juvenile non"}},
      {"War—Sea--Air", {"war sea air", "air sea", "sea air", "sea war", "war sea", "air", "sea", "war"}}};
  for (const auto& [subject, expected] : cases) EXPECT_EQ(keys(subject), expected) << subject;
}

TEST(Genres, FindsAGenreByItsNameAndSynonyms) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"epic fantasy", "Epic Fantasy"},      {"detective and mystery stories", "Mystery"},
      {"food and drink", "Food & Drink"},    {"lgbtq", "LGBTQ+"},
      {"juvenile nonfiction", "Children's"}, {"cats", "Pets"}};
  for (const auto& [key, name] : cases) {
    ASSERT_NE(lookup(key), nullptr) << key;
    EXPECT_EQ(lookup(key)->name, name);
  }
  // The capital in "Fantasy" is enough to miss, since lookup does not fold its key. Words too
  // broad to be a genre, such as "general", have no entry either.
  for (const std::string_view key : {"", "general", "nonfiction", "Fantasy"}) EXPECT_EQ(lookup(key), nullptr) << key;
}

TEST(Genres, TakesTheFirstThatASubjectNames) {
  // The order of the keys decides when several parts could match: "Young Adult Nonfiction /
  // History" gives History, its last part. Where the last part alone names no genre, as in
  // "Thrillers / Political", an earlier one is used.
  const std::pair<std::string_view, std::string_view> cases[] = {{"Fiction / Fantasy / Epic", "Epic Fantasy"},
                                                                 {"Detective and mystery stories, English", "Mystery"},
                                                                 {"Fiction - Romance", "Romance"},
                                                                 {"General", ""},
                                                                 {"(Abridged)", ""},
                                                                 {"Nonfiction", ""},
                                                                 {"Murder -- Fiction", ""},
                                                                 {"Political novels", ""},
                                                                 {"Thrillers / Political", "Thriller"},
                                                                 {"Biography / Literary", "Biography"},
                                                                 {"Pirates -- Biography", "Biography"},
                                                                 {"Young Adult Nonfiction / History", "History"},
                                                                 {"Non-Fiction, Politics", "Politics"},
                                                                 {"Horror fiction -- Authorship", "Writing"}};
  for (const auto& [subject, name] : cases) {
    const Genre* genre = genre_of(subject);
    // A subject without a genre gives a null pointer, which the table of cases writes as an empty
    // name.
    EXPECT_EQ(genre ? genre->name : "", name) << subject;
  }
}

TEST(Genres, HasOneGenreForEachOfItsWords) {
  const Genre* first = lookup("fantasy");
  const Genre* last = lookup("pets");
  // The pointers are subtracted and then stepped through, so both must lie in one array, with
  // "fantasy" as its first entry and "pets" as its last. A difference of 93 means 94 genres; a
  // genre added or removed changes this number.
  ASSERT_EQ(last - first, 93);
  int synonyms = 0;
  for (const Genre* genre = first; genre <= last; ++genre) {
    // Finding the very same entry again proves that no other genre claims this name, as a name or
    // as a synonym.
    EXPECT_EQ(lookup(fold(genre->name)), genre);
    if (!genre->parent.empty()) {
      const Genre* parent = lookup(fold(genre->parent));
      ASSERT_NE(parent, nullptr) << genre->name;
      // A parent has no parent of its own, so the genres are at most two levels deep.
      EXPECT_EQ(parent->parent, "");
    }
    for (std::string_view rest = genre->synonyms; !rest.empty(); ++synonyms) {
      // Synonyms are separated by "|". After the last one find gives npos, and substr then takes
      // all that is left.
      const std::string_view synonym = rest.substr(0, rest.find('|'));
      EXPECT_EQ(lookup(synonym), genre) << synonym;
      EXPECT_EQ(fold(synonym), synonym);
      // The extra 1 skips the separator, which the last synonym lacks. For "a|bc" the first round
      // removes 2 of 4 characters; the second would remove 3 of the remaining 2, so the minimum
      // holds it to 2.
      rest.remove_prefix(std::min(synonym.size() + 1, rest.size()));
    }
  }
  EXPECT_EQ(synonyms, 347);
}

TEST(Genres, TakesAnyText) {
  // The pieces are chosen to be awkward: letters that change length when lowered or taken apart, a
  // lone combining accent, and a byte that is not valid UTF-8.
  static const std::string pieces[] = {"Fiction", " ", "-",    "--", "&",  "{", "}",   "é", "İ", "ẞ",
                                       "ﬁ",       "Σ", "\xFF", "/",  "日", "’", " - ", "—", "́"};
  std::mt19937 random(support::seed());
  for (int round = 0; round < 2000; ++round) {
    std::string text;
    for (unsigned at = random() % 12; at > 0; --at) text += pieces[random() % std::size(pieces)];
    // Folding twice must change nothing more, or a stored folded key could differ from a freshly
    // folded one.
    EXPECT_EQ(fold(fold(text)), fold(text)) << text;
    // This has to stop the test when it fails, because the next line calls front(), which is
    // undefined on an empty vector.
    ASSERT_FALSE(keys(text).empty()) << text;
    EXPECT_EQ(keys(text).front(), fold(text)) << text;
  }
}

TEST(Genres, ABookLeavesWithEachSubjectOnce) {
  // Tags go before subjects and the first spelling stays, so "FANTASY" is dropped in favour of the
  // trimmed "Fantasy". Blank entries are left out.
  EXPECT_EQ(export_subjects({.tags = {" Fantasy ", "fantasy", " "}, .subjects = {"FANTASY", "Magic"}}),
            (std::vector<std::string>{"Fantasy", "Magic"}));
}

}  // namespace
}  // namespace model::genres
