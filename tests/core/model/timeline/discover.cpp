/*
 * Checks how the discover page is decoded when the service sends words that this code doesn't
 * know. Unknown parts are either dropped or kept in a neutral form, and the rest of the answer
 * must still decode. The words for reasons are also checked on their own.
 */
#include "core/model/timeline/discover.h"

#include <gtest/gtest.h>

#include "tests/core/model/rewritten.h"

namespace model {
namespace {

TEST(Discover, KeepsWhatItKnowsOfThePage) {
  // Left open after "reason", so that a test can add a reason of its choice.
  const std::string book = R"({"work_id":"0a1b2c3d-0000-4000-8000-00000000000f","title":"T","authors":[],"reason":)";
  const std::string answer = R"({"sections":[{"id":"for_you","title":"Podcasts","podcasts":[],"kind":"podcasts"},)"
                             R"({"books":[)" +
                             book +
                             R"({"kind":"editors_choice","by":"Ada"},"explanation":"E"}],)"
                             R"("id":"staff_picks","title":"Picks","kind":"books"}]})";
  Discover page;
  json::Error error;
  ASSERT_TRUE(json::decode(answer, page, error)) << error.message;
  // The podcasts are dropped, while a books section survives an unknown id and unknown reasons.
  // Its kind comes last in the object, so decoding can't rely on the order of the keys.
  ASSERT_EQ(page.sections.size(), 1u);
  const auto& section = std::get<BooksSection>(page.sections[0]);
  EXPECT_EQ(section.id, SectionId::unknown);
  EXPECT_TRUE(std::holds_alternative<UnknownReason>(section.books.at(0).reason));
}

TEST(Discover, DropsPeopleWhoAreSuggestedForAnUnknownReason) {
  const auto person = [](std::string_view reason) {
    return R"({"person":{"handle":"ada","display_name":"Ada","account_visibility":"public","relationship":)"
           R"({"is_self":false,"following":"none","followed_by":false,"muted":false},"mutuals":{"sample":[],"total":0}},)"
           R"("reason":{"kind":")" +
           std::string(reason) + R"("},"explanation":"E"})";
  };
  const std::string known = person("new_reader");
  // Unlike a book, a person with an unknown reason is left out altogether.
  EXPECT_EQ(rewritten<Page<SuggestedPerson>>(R"({"items":[)" + person("neighbour") + "," + known + "]}"),
            R"({"items":[)" + known + "]}");
}

TEST(ReasonKind, KeepsTheWordOfAnotherKind) {
  for (const std::string_view word : {"because_you_liked", "for_you", "FOR_YOU", "for_you ", "popular_in_genre", ""}) {
    EXPECT_EQ(ReasonKind::from_word(word).word(), word);
  }
  EXPECT_EQ(ReasonKind::from_word("for_you").kind, ReasonKind::for_you);
  // Words match exactly; a blank at the end makes another kind, yet the word itself is kept.
  EXPECT_EQ(ReasonKind::from_word("for_you ").kind, ReasonKind::other);
}

}  // namespace
}  // namespace model
