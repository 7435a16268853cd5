/*
 * Checks that a passage quoted once is found again in a page's text. xhtml_text takes the text out
 * of a page's markup, squash drops what may differ between two readings of the same text, and
 * AnchorText compares in that form but answers with a span of the text it was given. Spans count
 * UTF-16 units, so "😀" takes two. Where several places fit equally well, the answer is none rather
 * than a guess. The last test runs these steps together on random pages.
 */
#include "core/features/reader/anchor.h"

#include <gtest/gtest.h>

#include <random>

#include "core/base/text.h"
#include "tests/support/seed.h"

using features::AnchorText;
using features::squash;
using features::TextSpan;
using features::xhtml_text;
using Span = std::optional<TextSpan>;

// The third page has a plain space where the unknown "&unheard;" stood. The fourth and fifth break
// off at an unfinished tag and at an end tag that doesn't match; what was read before that stays.
TEST(Anchor, PageSaysWhatItsReadersSee) {
  constexpr std::pair<const char*, const char*> pages[] = {
      {"<html><head><title>T</title><style>s</style></head><body><p>One</p><p>two</p></body></html>", "Onetwo"},
      {"<x:BODY>a<script>if (a) b</script><style/><br/>b<!-- c --><![CDATA[<&]]></x:BODY>after", "ab<&"},
      {"<body>1&#8217;2&#x1F600;3&lt;&mdash;&rsquo;&eacute;&nbsp;&unheard;4</body>", "1’2😀3<—’é\u00A0 4"},
      {"<body><p>Whole. <b class='bro", "Whole. "},
      {"<body><i>a</b>b</i></body>", "a"},
      {"", ""},
  };
  for (const auto& [page, text] : pages) EXPECT_EQ(xhtml_text(page), text) << page;
  EXPECT_EQ(squash("a b\u00ADc\u200Bd\u3000\uFEFF\r\n"), "abcd");
  for (const char* divided : {"moun\uFFFEtain", "moun-tain", "moun‐ tain"}) EXPECT_EQ(squash(divided), "mountain");
  EXPECT_EQ(squash("⽣きる︑"), squash("生きる、"));
  // The accent stands alone before its letter here, once before a dotless i. Both sides are
  // squashed, so only their likeness is checked, not the form they take.
  EXPECT_EQ(squash("na¨ıve Schr¨odinger"), squash("naïve Schrödinger"));
}

TEST(Anchor, RepeatedPassageIsToldByWhatStandsAroundIt) {
  struct Case {
    const char* text;
    model::TextQuote quote;
    std::optional<double> progression;
    Span span;
  };
  // In the first text "end" begins at unit 10 and the span ends at 27, before the full stop: the
  // second space and the soft hyphen count, though the quote lacks them. "aaa" has "aa" at 0 and
  // at 1, so overlapping places are rivals too. In "xnoxxnox" 3.0 / 8 means unit 3, midway between
  // the places 1 and 5.
  const Case cases[] = {
      {"😀 At the end of  the\u00AD line.", {"", "end of\nthe line", ""}, {}, TextSpan{10, 27}},
      {"aaa", {"", "aa", ""}, {}, {}},
      {"aaa", {"", "aa", ""}, 0.0, {}},  // without surroundings a place alone says too little
      {"x no y no z", {"y", "no", ""}, {}, TextSpan{7, 9}},
      {"x no y no z", {"", "no", " y n"}, {}, TextSpan{2, 4}},
      {"x no y no z", {"?", "no", "?"}, 0.0, {}},
      {"x no x no x", {"x", "no", "x"}, {}, {}},
      {"x no x no x", {"x", "no", "x"}, 0.0, TextSpan{2, 4}},
      {"x no x no x", {"x", "no", "x"}, 7.0, TextSpan{7, 9}},
      {"x no x no x", {"x", "no", "x"}, NAN, {}},
      {"xnoxxnox", {"x", "no", "x"}, 3.0 / 8, {}},  // just between them
      {"short", {"", "shorter", ""}, {}, {}},
      {"any", {"", "\u00AD ", ""}, {}, {}},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(AnchorText(each.text).find(each.quote, each.progression), each.span)
        << each.text << ": " << each.quote.before << "|" << each.quote.highlight << "|" << each.quote.after;
  }
}

TEST(Anchor, AnArabicPassageIsFoundThoughItsJoinedLettersAreTurned) {
  const std::string text = "كان عدد الأنظمة قليلا، لا شيء";
  // Gives the words found instead of their offsets; a passage that isn't found becomes an empty
  // span, and so "".
  const auto find = [&](const char* passage) {
    const TextSpan span = AnchorText(text).find_turned(passage).value_or(TextSpan());
    return std::string(features::up_to(text, span.end).substr(features::up_to(text, span.start).size()));
  };
  EXPECT_EQ(find("عدد األنظمة قليال"), "عدد الأنظمة قليلا");
  EXPECT_EQ(find("األنظمة"), "الأنظمة");
  EXPECT_EQ(find("ال شيء"), "لا شيء");
  EXPECT_EQ(find("ال"), "") << "nothing tells where";
  EXPECT_EQ(find("الكتب"), "");
}

TEST(Anchor, OffsetInsideACharacterStandsBeforeIt) {
  // "😀" fills units 1 and 2, so offset 2 is cut back to 1. Offset 10 lies past the end and gives
  // the whole text.
  constexpr std::pair<std::uint32_t, const char*> cases[] = {{0, ""}, {1, "a"}, {2, "a"}, {3, "a😀"}, {10, "a😀b"}};
  for (const auto& [offset, text] : cases) EXPECT_EQ(features::up_to("a😀b", offset), text) << offset;
}

// A page is read once from the book's file and once as the view shows it; a passage was taken from a third form.
TEST(Anchor, AnyPassageIsFoundWhereItWasTakenFrom) {
  std::mt19937 random(support::seed());
  const auto any = [&](std::size_t count) { return static_cast<std::size_t>(random() % count); };
  struct Letter {
    const char *plain, *markup;
    std::uint32_t units;
  };
  constexpr Letter letters[] = {{"a", "a", 1},          {"é", "&eacute;", 1}, {"—", "&mdash;", 1},
                                {"😀", "&#x1F600;", 2}, {"&", "&amp;", 1},    {"b", "<i>b</i>", 1}};
  constexpr Letter gaps[] = {{" ", "\r\n ", 1}, {"\u00AD", "&shy;", 1}, {"\u00A0", "&nbsp;", 1}};

  for (int round = 0; round < 200; ++round) {
    std::string shown, markup = "<body>";
    std::vector<std::pair<const char*, std::uint32_t>> kept;  // with their places
    std::uint32_t units = 0;
    for (std::size_t left = 1 + any(60); left > 0; --left) {
      const bool is_gap = any(4) == 0;
      const Letter& letter = is_gap ? gaps[any(std::size(gaps))] : letters[any(std::size(letters))];
      shown += letter.plain;
      markup += letter.markup;
      // A gap moves the place on but isn't kept, so a span begins and ends at a letter.
      if (!is_gap) kept.emplace_back(letter.plain, units);
      units += letter.units;
    }
    ASSERT_EQ(squash(xhtml_text(markup + "</body>")), squash(shown));
    if (kept.empty()) continue;

    const std::size_t first = any(kept.size()), last = first + any(kept.size() - first);
    std::string passage, plain, all;
    for (std::size_t i = 0; i < kept.size(); ++i) all += kept[i].first;
    for (std::size_t i = first; i <= last; ++i) {
      plain += kept[i].first;
      // About one letter in three is followed by a gap that the page needn't have there.
      passage.append(kept[i].first).append(any(3) ? "" : gaps[any(std::size(gaps))].plain);
    }
    // Overlapping repeats count as well: "aa" in "aaa" is first found at 0 and last at 1, so no
    // span is expected.
    const bool is_unique = all.find(plain) == all.rfind(plain);
    const std::uint32_t end = kept[last].second + (kept[last].first == std::string_view("😀") ? 2 : 1);
    EXPECT_EQ(AnchorText(shown).find({"", passage, ""}), is_unique ? Span(TextSpan{kept[first].second, end}) : Span())
        << shown << ": " << passage;
  }
}
