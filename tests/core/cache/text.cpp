/*
 * Checks how typed words become a quoted prefix query and how titles become sort keys.
 */
#include "core/cache/text.h"

#include <gtest/gtest.h>

using cache::match_text, cache::sort_key;

TEST(Texts, SearchWordsAreNeverOperators) {
  EXPECT_EQ(match_text(" sea\tOR \"x* "), R"("sea"* "OR"* """x*"*)");
  // The explicit length keeps the NUL in the view, where it separates words.
  EXPECT_EQ(match_text(std::string_view("a\0b", 3)), R"("a"* "b"*)");
  EXPECT_EQ(match_text(" \n"), "");
}

TEST(Texts, TitlesSortWithoutOneArticle) {
  EXPECT_EQ(sort_key("\u00A0The  A Team "), "a team");
  EXPECT_EQ(sort_key("Anthem"), "anthem");
  EXPECT_EQ(sort_key("A\tB"), "a\tb");
  EXPECT_EQ(sort_key("The"), "the");
  EXPECT_EQ(sort_key("À la recherche"), "a la recherche") << "no article";
  EXPECT_EQ(sort_key("¿Qué?"), "que?");
  EXPECT_EQ(sort_key("“The Tide"), "tide");
  EXPECT_EQ(sort_key("?!"), "?!");
  EXPECT_LT(sort_key("Kitsune, Vol. 09"), sort_key("Kitsune, Vol. 10"));
  // Compared as plain characters, 9 would come after 10.
  EXPECT_LT(sort_key("Kitsune, Vol. 9"), sort_key("Kitsune, Vol. 10"));
}
