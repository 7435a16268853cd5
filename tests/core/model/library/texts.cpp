/*
 * Checks the texts shown to a reader about a book: series lines, dates, description paragraphs,
 * subjects, a list of facts and a note on protection. Most cases feed in uneven data, such as
 * broken dates, unclosed markup or unknown codes, and expect either a shorter text or the
 * original, not an error. The last test compares two titles for sameness instead of producing
 * text.
 */
#include "core/model/library/texts.h"

#include <gtest/gtest.h>

namespace model {
namespace {

using Texts = std::vector<std::string>;

TEST(BookTexts, ASeriesNumberHasNoNeedlessDecimals) {
  EXPECT_EQ(series_label({"River Saga", 3.0}), "River Saga #3");
  EXPECT_EQ(series_label({"River Saga", {}}), "River Saga");
  // Zero is a real place in a series and is shown, whereas a negative number or NaN is treated
  // like a missing one and leaves the bare name.
  const std::pair<std::optional<double>, std::string> cases[] = {{1.0, "Dune · Book 1"},
                                                                 {1.5, "Dune · Book 1.5"},
                                                                 {0.0, "Dune · Book 0"},
                                                                 {-1.0, "Dune"},
                                                                 {std::numeric_limits<double>::quiet_NaN(), "Dune"},
                                                                 {{}, "Dune"}};
  for (const auto& [index, line] : cases) EXPECT_EQ(series_line({"Dune", index}), line);
}

TEST(BookTexts, DatesAreSaidAsFarAsTheyAreKnown) {
  // A part that is out of range is dropped together with what follows: day 32 leaves "March 2024",
  // and month 13 leaves "2024". When a day follows the impossible month, or the year is not four
  // digits, the text is shown as it came, apart from outer spaces.
  const std::pair<std::string_view, std::string_view> cases[] = {{"2024-03-05T10:20:00Z", "5 March 2024"},
                                                                 {"2024-03-05 10:20", "5 March 2024"},
                                                                 {" 2024-3 ", "March 2024"},
                                                                 {"2024-03-32", "March 2024"},
                                                                 {"2024-13", "2024"},
                                                                 {"2024", "2024"},
                                                                 {"2024-13-05", "2024-13-05"},
                                                                 {"24-03-05", "24-03-05"},
                                                                 {" last spring ", "last spring"},
                                                                 {"", ""}};
  for (const auto& [date, text] : cases) EXPECT_EQ(friendly_date(date), text) << date;
}

TEST(BookTexts, DescriptionsBecomeParagraphs) {
  // A blank line or a paragraph tag starts a new paragraph, while a single line break is just a
  // space. Scripts and styles vanish with their contents, even when never closed. A "<" that opens
  // no tag stays. Entities are decoded after tags are removed, so "&lt;i&gt;" shows as <i>. Number
  // 55296 is half of a surrogate pair and no character, so its entity is left as written.
  const std::pair<std::string_view, Texts> cases[] = {
      {"One\r\nline.\r\n\r\n\r\nTwo.", {"One line.", "Two."}},
      {"a & b <c", {"a & b <c"}},
      {"<P class='x'>One</P><p>two&nbsp;three</p>", {"One", "two three"}},
      {"One<br/>two<b>!</b>", {"One", "two!"}},
      {"One<script>if (a<b) x()</script> two<STYLE>p{}</Style>.", {"One two."}},
      {"One<script>never closed", {"One"}},
      {"&#x1F600; &#8212; &mdash; &#55296; &unknown; &lt;i&gt;", {"😀 — — &#55296; &unknown; <i>"}},
      {"Aur&eacute;lien &bull; L&apos;été <p>end. **</p><p>**</p>", {"Aurélien • L'été", "end."}},
      {"<", {"<"}},
      {"</>", {}},
      {"", {}}};
  for (const auto& [description, expected] : cases) EXPECT_EQ(paragraphs(description), expected) << description;
}

TEST(BookTexts, OneSubjectMayHoldAList) {
  EXPECT_EQ(subjects_in("dragons; fantasy;;war "), (Texts{"dragons", "fantasy", "war"}));
  // The entity must be decoded before the text is split, because it ends in a semicolon itself;
  // otherwise this would fall apart into "R&amp" and "B".
  EXPECT_EQ(subjects_in("R&amp;B"), Texts{"R&B"});
}

TEST(BookTexts, FactsLeaveOutWhatIsNotKnown) {
  BookSummary book;
  EXPECT_TRUE(facts(book).empty());
  book.created_hlc = "1709633415000-000000-a";
  book.media_type = "application/epub+zip; charset=utf-8";
  book.size = 2'500'000;
  book.metadata.published = "2024";
  book.metadata.language = "en-GB";
  // The uuid and calibre entries are left out of the facts, and the repeated one is listed once. A
  // scheme without a label of its own is shown in capitals, except "unknown", which becomes plain
  // "Identifier".
  book.metadata.identifiers = {{{IdentifierScheme::uuid, ""}, "1"},
                               {{IdentifierScheme::other, "calibre"}, "0f0e9b5c-5f0a-4d4c-8d5e-3d1f0a9b7c11"},
                               {{IdentifierScheme::other, "goodread"}, "2"},
                               {{IdentifierScheme::other, "goodread"}, "2"},
                               {{IdentifierScheme::other, "unknown"}, "3"}};
  // Sizes here use decimal units, so 2,500,000 bytes are 2.5 MB. The charset after the media type
  // does not disturb the format label, and the region in "en-GB" is not shown.
  EXPECT_EQ(facts(book), (std::vector<BookFact>{{"Published", "2024"},
                                                {"Language", "English"},
                                                {"GOODREAD", "2"},
                                                {"Identifier", "3"},
                                                {"File", "EPUB · 2.5 MB"},
                                                {"Added", "5 March 2024"}}));
  EXPECT_EQ(format_label("image/webp"), "WEBP");
  EXPECT_EQ(format_label("application/vnd.comicbook-rar"), "CBR");
  // The first element spells out std::pair because the list's type is deduced from it; the braces
  // after it have no type of their own. A code without a known name comes back as it was given.
  for (const auto& [code, name] : {std::pair("Xx-y", "Xx-y"), {"cs", "cs"}, {"ger", "German"}, {"PT_br", "Portuguese"}})
    EXPECT_EQ(language_name(code), name);
}

TEST(BookTexts, AProtectedBookSaysWhereItOpens) {
  BookSummary book;
  // No protection gives no note at all, rather than an empty one.
  EXPECT_FALSE(protection_note(book));
  book.protection = "kobo_store";
  EXPECT_EQ(protection_note(book), "Store book — read it on your Kobo.");
  // A kind that is not recognised still gets a general note, so the reader is told that the book
  // is protected.
  book.protection = "new_kind";
  EXPECT_EQ(protection_note(book), "Copy-protected book — read it on the device it came from.");
}

}  // namespace
}  // namespace model

TEST(BookTexts, KnowTheSameTitle) {
  // Case, accents, punctuation, a leading article, a subtitle after a colon and a bracketed series
  // are all ignored. That must not empty a title: "A" is an article and still equals "a". Two
  // titles that are mostly brackets must not be taken for the same because little is left of them.
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"The Long Road: A Novel", "long road", true},
      {"Red Harbor (Harbor Trilogy, #1)", "RED-HARBOR", true},
      {"A", "a", true},
      {"Éclair & Co.", "éclair co", true},
      {"The Road", "The Long Road", false},
      {"(Un)happy", "[Anonymous]", false},
  };
  for (const auto& [one, other, is_same] : cases) EXPECT_EQ(model::is_same_title(one, other), is_same) << one;
}
