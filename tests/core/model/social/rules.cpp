// The rules of fields, and the texts that are made of what readers have typed.
#include <gtest/gtest.h>

#include "core/model/social/forms.h"
#include "core/model/social/handle.h"
#include "core/model/social/quote.h"
#include "core/model/social/reasons.h"
#include "core/model/social/share_card.h"
#include "core/model/social/texts.h"
#include "tests/support/repeated.h"

namespace {

using namespace model;
using support::repeated;
using Names = std::vector<std::string>;

// One seen character built of five code points and 18 UTF-8 bytes, so a limit that counted either
// of those would refuse texts accepted below.
const std::string family = "👨‍👩‍👧", control = "control characters are not allowed";

std::string said(const Checked<>& checked) { return checked ? *checked : checked.error(); }
// An accepted result may still hold no value; "(none)" keeps that apart from an empty text.
std::string said(const Checked<std::optional<std::string>>& checked) {
  return checked ? checked->value_or("(none)") : checked.error();
}
void expect_all(std::initializer_list<std::pair<std::string, std::string>> cases) {
  for (const auto& [given, wanted] : cases) EXPECT_EQ(given, wanted);
}

TEST(Handles, AreClaimedOrRefused) {
  EXPECT_EQ(normalize_handle(" @@Ann_B2 "), "ann_b2");
  EXPECT_EQ(normalize_handle("modest"), "modest");
  for (const std::string& typed : Names{"", "@", "ab", repeated(31, "a"), "zoë", "a b c", "a-b"})
    EXPECT_EQ(said(normalize_handle(typed)), "handles are 3 to 30 characters: letters, digits and underscores")
        << typed;
  // Reserved words are matched after lowering and inside longer names too: "badminton" holds
  // "admin". It is no plain prefix test, as "modest" passes above while "mod_ann" is refused.
  for (const char* typed : {"ROOT", "mod_ann", "supporter", "ann_team", "badminton"})
    EXPECT_EQ(said(normalize_handle(typed)), "that handle is reserved") << typed;
  EXPECT_EQ(lookup_handle("@Support"), "support");
  EXPECT_FALSE(check_handle(" ann"));
}

TEST(Handles, AreFoundAndCompletedInTexts) {
  EXPECT_EQ(mentions("@Ann, me@mail.org é@bob @ANN @@cyd @no @dee@eve @" + repeated(31, "a")),
            (Names{"ann", "bob", "cyd", "dee"}));
  std::string many;
  for (int number = 100; number < 111; ++number) many += " @" + std::to_string(number);
  // Eleven handles are offered, 100 to 110, and the list stops at the tenth.
  EXPECT_EQ(mentions(many).back(), "109");
  // A completion replaces the unfinished handle at the end of the text and adds a blank. The text
  // stays as it is where the @ follows a letter or a blank has already ended the word. Shortening
  // the long query must not leave a blank at its end, so 63 characters remain.
  expect_all({{complete_mention("hi @An", "@ann"), "hi @ann "},
              {complete_mention("(@", "ann"), "(@ann "},
              {complete_mention("語\u3000@a", "ann"), "語\u3000@ann "},
              {complete_mention("@bo me@a", "ann"), "@bo me@a"},
              {complete_mention("@a b", "ann"), "@a b"},
              {*normalize_people_query(" @ @Ann \t Lee "), "Ann Lee"},
              {*normalize_people_query(repeated(63, "é") + " b"), repeated(63, "é")}});
  EXPECT_FALSE(normalize_people_query(" @@ "));
}

TEST(Forms, AProfileHasAllItsIssuesInOrder) {
  EXPECT_EQ(clean_profile({"@Ann", " Ann ", " a\r\n\tb "}), (ProfileInput{"ann", "Ann", "a\n\tb"}));
  EXPECT_EQ(validate_profile({"api", " ", repeated(501, "é")}),
            (std::vector<core::FieldIssue>{{"handle", "that handle is reserved"},
                                           {"display_name", "display name must be 1 to 64 characters"},
                                           {"bio", "bio must be at most 500 characters"}}));
  // A zero-width space and a Hangul filler are not empty, yet show nothing, so the check must go
  // by what is visible.
  EXPECT_EQ(validate_profile({"ann", "\u200B\u3164"}).size(), 1) << "a name that nobody sees";
  EXPECT_TRUE(validate_profile({"ann", "📚"}).empty());
  // The first \r of \r\r\n belongs to no line end. The third text holds U+202E, which turns the
  // direction of what follows it.
  for (const char* bio : {"a\rb", "a\r\r\nb", "a\xE2\x80\xAE!"}) EXPECT_EQ(said(validate_bio(bio)), control);
}

TEST(Forms, ARatingHasTwoToTenHalves) {
  // 258 is 256 + 2: narrowed to eight bits before the check, it would pass as 2.
  for (const int halves : {-4, 1, 2, 10, 11, 258})
    EXPECT_EQ(check_rating(halves).has_value(), halves == 2 || halves == 10);
}

TEST(Content, EachFieldHasItsLimits) {
  // Limits count characters: 1000 "é" are 2000 bytes and fit. Markup counts as typed, so "<b" 1001
  // times is 2002 characters and too long. Without `announce` even an empty progress note is
  // refused; with it, a blank one is accepted as no note.
  expect_all({{said(validate_list_title(" a\tb ")), "a\tb"},
              {said(validate_list_title(" ")), "title must not be empty"},
              {said(validate_list_title("\u200B")), "title must not be empty"},
              {said(validate_list_title("a\nb")), control},
              {said(validate_list_title(repeated(121, "é"))), "title is longer than 120 characters"},
              {said(validate_note(repeated(1000, "é"))), repeated(1000, "é")},
              {said(validate_note(repeated(1001, "é"))), "notes are at most 1000 characters"},
              {validate_comment(repeated(1001, "<b")).error(), "comment is longer than 2000 characters"},
              {said(validate_progress_note("", false)), "a note is only posted with `announce`"},
              {said(validate_progress_note(" ", true)), "(none)"},
              {said(validate_progress_note("e\u0301\r", true)), "é"},
              {said(validate_progress_note(repeated(280, family), true)), repeated(280, family)},
              {*check_progress_note(repeated(281, family)).error, "Keep the note to 280 characters."},
              {*check_progress_note("a\tb").error, "note can't contain control characters"}});
}

// Tidying trims each line, makes runs of blanks single and leaves one empty line between
// paragraphs, but keeps the no-break space. 1601 families are under the limit of 2000 and still
// refused, so seen characters are not the only bound: these are 8005 code points.
TEST(Quotes, AreTidiedCheckedAndFitted) {
  // The ellipsis takes one place of the limit. With 20, the first 19 characters are "The quick
  // brown fox", and the cut goes back to the last blank among them. With 10, going back would
  // leave just "An", so the long word itself is cut.
  expect_all(
      {{normalize_quote("\r\n  It was\t\tlate.  \r\n \r\n\r\n  Rain\u00a0fe\u0301ll.\n x\n\n"),
        "It was late.\n\nRain\u00a0féll.\nx"},
       {said(validate_quote_text(" \n\t", 50)), "the quote is empty"},
       {said(validate_quote_text("a\fb", 50)), "control characters are not allowed in a quote"},
       {said(validate_quote_text(repeated(50, family), 50)), repeated(50, family)},
       {said(validate_quote_text(repeated(1601, family), 2000)), "the quote is 1601 characters; the limit is 2000"},
       {validate_quote_comment("![a](http://x)").error(), "comment: images are not supported"},
       {said(validate_quote_location("a\nb")), "the location label must be one line of at most 120 characters"},
       {fit_quote("The quick brown fox jumps", 20).text, "The quick brown…"},
       {fit_quote("An unbreakable word", 10).text, "An unbrea…"},
       {fit_quote(repeated(4, family), 3).text, repeated(2, family) + "…"},
       {fit_quote(repeated(3, family), 3).text, repeated(3, family)},
       {fit_quote("ab", 0).text, "…"},
       {quote_attribution(" ", {" "}, " "), "— Untitled"},
       {quote_attribution("Tides", {"Bo", "", " Cy", "Di"}, "Page 1"), "— Tides, Bo, Cy & Di (Page 1)"}});
}

TEST(Quotes, SayWhereTheyStand) {
  const auto label = [](const Location& location) { return quote_location_label(location).value_or("(none)"); };
  // An end equal to the start is not repeated, a page label outranks the percentage, and a text of
  // two lines gives no label.
  expect_all({{label({"kindle_location", 12.0, 14.5}), "Location 12–14.5"},
              {label({"page", 12.0, std::string("12")}), "Page 12"},
              {label({"percent", 40.0, {}, std::string("xii")}), "Page xii"},
              {label({"cfi", 0.0, {}, {}, " The Letter "}), "The Letter"},
              {label({"cfi", 0.0, {}, {}, "Two\nlines"}), "(none)"}});
}

TEST(SocialTexts, CountAndRound) {
  const auto followed = [](const Names& names, std::uint64_t total) {
    MutualFollowers mutuals{{}, total};
    for (const std::string& name : names) mutuals.sample.push_back({"", name});
    return followed_by_text(mutuals).value_or("(none)");
  };
  // At most two names are shown, and the others are the total less those: 5 - 2 = 3. A blank name
  // is passed over but still counts among the others. Stars come in halves: 7.75 / 2 = 3.875 shows
  // as 3.9.
  expect_all({{followed({"A", "B", "C"}, 5), "Followed by A, B and 3 others"},
              {followed({"A", "B"}, 2), "Followed by A and B"},
              {followed({"", "B"}, 2), "Followed by B and 1 other"},
              {followed({"A"}, 0), "(none)"},
              {stars_label(7.75), "3.9 stars"},
              {stars_label(2.05), "1 star"},
              {explain(NextInSeries{{}, "Tides", " "}), "Next in Tides"},
              {explain(NextInSeries{{}, "Tides", " Book 2"}), "Book 2 · Tides"}});
  EXPECT_TRUE(is_suggestion_id("club:x"));
  // The last id is 6 + 195 = 201 characters long.
  for (const std::string& id : Names{"club:", "club", "club: x", "other:x", "books:" + repeated(195, "x")})
    EXPECT_FALSE(is_suggestion_id(id)) << id;
}

TEST(ShareCards, HaveTheTextsOfTheirKindAndLeadBack) {
  const Id id = Id::parse("00000000-0000-0000-0000-000401020408");
  const SharedClub club{id, " Owls ", "Secret", "🦉", false, 1, "Emma"};
  // The texts are title, subtitle, description and message, joined by bars. Blank authors drop out
  // before the count, so A, B and C give "A and 2 others". The long description is cut after a
  // word, without its comma.
  const std::pair<ShareObject, std::string> cases[] = {
      {club,
       "Owls|Private book club · 1 member · reading Emma|Private book club · 1 member · reading Emma|Join Owls on "
       "Quarrendel"},
      {SharedInvite{club, "/clubs/join/0123456789abcdef"},
       "Join Owls|An invitation to a book club|You're invited to join Owls, a book club on Quarrendel.|Join my book "
       "club Owls on Quarrendel"},
      {SharedBook{id, "Emma"}, "Emma|Book|Book|Emma on Quarrendel"},
      {SharedBook{id, "Emma", {"A", " ", "B", "C"}, -44, repeated(40, "word, ")},
       "Emma|by A and 2 others · -44|" + repeated(32, "word, ") + "word…|Emma by A and 2 others, on Quarrendel"},
      {SharedSeries{id, "Tides", {"A", "B"}},
       "Tides|Series · by A and B|Series · by A and B|The Tides series on Quarrendel"},
      {SharedReview{id, "Ann", "Emma", 7},
       "Ann’s review of Emma|★★★½ · Review|Contains spoilers.|Ann’s review of Emma on Quarrendel"},
      {SharedList{id, "Sea", "Ann", 0}, "Sea|List by Ann · 0 books|List by Ann · 0 books|Sea, a list on Quarrendel"},
      {SharedProfile{"ann", "Ann", " "},
       "Ann|@ann on Quarrendel|Follow Ann on Quarrendel|Follow Ann (@ann) on Quarrendel"}};
  for (const auto& [object, texts] : cases) {
    // The slashes at the end of the base must go, or the url would not equal base plus path below.
    const ShareCardData card = share_card(object, "https://x.org//");
    EXPECT_EQ(card.title + '|' + card.subtitle + '|' + card.description + '|' + card.message, texts);
    const ShareTarget target = parse_share_link(card.url).value();
    EXPECT_EQ(card.url, "https://x.org" + target.path());
    EXPECT_EQ(target.kind, card.kind);
    // The bytes of the id are added and subtracted in turn: 4 - 1 + 2 - 4 + 8 = 9, so 1 modulo 8.
    // A profile has no id and sums the letters of its handle: 317 modulo 8 is 5.
    EXPECT_EQ(card.cloth_index, card.kind == ShareKind::profile ? ('a' + 'n' + 'n') % 8 : (4 - 1 + 2 - 4 + 8) % 8);
  }
}

}  // namespace
