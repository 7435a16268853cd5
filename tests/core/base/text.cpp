/*
 * Checks the text helpers on many scripts and on broken input: changing case, folding for search,
 * sorting names, trimming, cutting and writing numbers. Most tests are tables or single calls with
 * the expected result beside them. Malformed UTF-8 is never refused by the helpers that change
 * text: its bytes pass through and count as characters.
 */
#include "core/base/text.h"

#include <gtest/gtest.h>

#include "core/base/folded.h"
#include "core/base/words.h"

using namespace core;

TEST(Text, LowersWholeUnicodeWithTheFinalSigma) {
  // A sigma at the end of a word becomes ς, one elsewhere σ.
  EXPECT_EQ(lower("ΟΔΟΣ ΣΑΣ"), "οδος σας");
  EXPECT_EQ(lower("STRASSE Straße"), "strasse straße");
  EXPECT_EQ(lower("I\u0130"), "ii\u0307");  // the root's rules, whatever the user's language is
  // Lowering can lengthen a text: each İ grows from two bytes to three, so 1020 bytes become 1030.
  EXPECT_EQ(lower(std::string(1000, 'A') + "\u0130\u0130\u0130\u0130\u0130\u0130\u0130\u0130\u0130\u0130").size(),
            1030u);
  EXPECT_EQ(lower(""), "");
  EXPECT_EQ(upper("Brontë, Straße"), "BRONTË, STRASSE");
}

TEST(Text, FoldsNamesToWhatIsTyped) {
  // On the left a name as written, on the right what it is compared as. Accents, case, width and
  // kinds of quotes go, digits of other scripts become 0 to 9, and even the final sigma becomes a
  // plain one, so that half a word typed still matches.
  constexpr std::pair<const char*, const char*> names[] = {
      {"Gabriel García Márquez", "gabriel garcia marquez"},
      {"e\u0301tude É", "etude e"},
      {"STRASSE Straße", "strasse strasse"},
      {"İstanbul ışık IŞIK", "istanbul isik isik"},
      {"Łódź, Ægir Ørsted", "lodz, aegir orsted"},
      {"ＦＵＬＬ １２", "full 12"},
      {"L’Étranger – “Don‘t”", "l'etranger - \"don't\""},
      {"Καζαντζάκης ΟΔΟΣ", "καζαντζακησ οδοσ"},
      {"كِتاب أحمد", "كتاب احمد"},
      {"تاریخ کـتابة می\u200cروم\u200f", "تاريخ كتابه ميروم"},  // typed on a Persian keyboard or an Arabic one
      {"בְּרֵאשִׁית צה״ל", "בראשית צה\"ל"},
      {"ज़िंदगी २", "जिंदगी 2"},
      {"۱۹۸۴ ١٩٨٤", "1984 1984"},
      {"चाँद दिन", "चाँद दिन"},  // their vowels are letters
  };
  for (const auto& [name, typed] : names) EXPECT_EQ(folded(name), typed);
}

TEST(Text, SortsAuthorsByTheirFamilyNames) {
  // The last word moves to the front, unless a comma shows that the name is already turned round.
  // Titles such as "Jr." or "III, M.D." are dropped first, but not when nothing else would remain.
  // Chinese characters keep their order, as the family name already leads.
  constexpr std::pair<const char*, const char*> names[] = {{" Arthur Conan Doyle", "Doyle, Arthur Conan"},
                                                           {"Le Guin, Ursula K.", "Le Guin, Ursula K."},
                                                           {"Homer", "Homer"},
                                                           {"", ""},
                                                           {"Martin Luther King, Jr.", "King, Martin Luther"},
                                                           {"Ann Lee III, M.D.", "Lee, Ann"},
                                                           {"Jr.", "Jr."},
                                                           {"Nguyễn Ái", "Ái, Nguyễn"},
                                                           {"夏目 漱石", "夏目 漱石"}};
  for (const auto& [name, sorted] : names) EXPECT_EQ(author_to_sort_by(name), sorted);
}

TEST(Text, AFirstLetterKeepsItsAccents) {
  // The letter and its combining accent are two code points but one letter to a reader.
  EXPECT_EQ(first_letter("e\u0301tude"), "e\u0301");
  EXPECT_EQ(first_letter(""), "");
  // Written in two parts because "a" is a hexadecimal digit and would be taken into the escape.
  EXPECT_EQ(first_letter("\xFF"
                         "a"),
            "\xFF");
}

// The ligature is taken apart too, not only the accents.
TEST(Text, DecomposesForComparison) { EXPECT_EQ(decomposed("é ﬁ Å"), "e\u0301 fi A\u030A"); }

TEST(Text, TrimsAndCollapsesAllWhiteSpace) {
  // Only the ends are trimmed; the two blanks inside stay, unlike with collapse().
  EXPECT_EQ(trim(" \t\u00A0\u3000a  b\u2028\n"), "a  b");
  EXPECT_EQ(trim("\u2003 "), "");
  EXPECT_EQ(collapse("\u3000 one\n\n two\u00A0 three "), "one two three");
}

TEST(Text, IsCutBetweenCharacters) {
  EXPECT_EQ(cut("žluťoučký", 4), "žluť");
  EXPECT_EQ(cut("ab", 5), "ab");
  // The characters have 1, 2 and 4 bytes. With 6 allowed the last one does not fit and is left out
  // whole.
  EXPECT_EQ(cut_bytes("aé😀", 6), "aé");
  EXPECT_EQ(cut_bytes("aé😀", 7), "aé😀");
  EXPECT_EQ(cut_bytes("é", 1), "");
  EXPECT_EQ(length("aé😀"), 3u);
}

TEST(Text, TakesMalformedBytes) {
  const std::string_view broken = "a\xFF\xC3 \xE2\x82";
  EXPECT_FALSE(is_utf8(broken));
  EXPECT_FALSE(is_utf8("\xED\xA0\x80"));  // a surrogate
  EXPECT_TRUE(is_utf8("aé😀"));
  EXPECT_EQ(lower("A\xFF\xC3"), "a\xFF\xC3");
  EXPECT_EQ(decomposed("é\xFF"), "e\u0301\xFF");
  // a, FF, C3, the blank, and E2 82, the beginning of a longer character, which counts as one.
  EXPECT_EQ(length(broken), 5u);
  EXPECT_EQ(cut(broken, 2), "a\xFF");
  EXPECT_EQ(trim(" \xA0 a\u00A0\xA0 "), "\xA0 a\u00A0\xA0");  // half a blank is none
}

TEST(Words, CountThings) {
  EXPECT_EQ(counted(1, "book"), "1 book");
  EXPECT_EQ(counted(0, "book"), "0 books");
  // The third argument is the plural, for words that do not just add an s.
  EXPECT_EQ(counted(2, "series", "series"), "2 series");
}

TEST(Words, WriteNumbersShortly) {
  // Large numbers get no exponent, and a negative zero loses its sign.
  const std::pair<double, std::string> numbers[] = {
      {3, "3"}, {2.5, "2.5"}, {-0.0, "0"}, {0.1, "0.1"}, {1e9, "1000000000"}};
  for (const auto& [number, text] : numbers) EXPECT_EQ(number_text(number), text);
  // Units go by 1000. The unit is chosen before rounding, so 999,999 bytes are 999.999 KB and read
  // "1000.0 KB", not 1.0 MB. Beyond TB there is no larger unit, so the number grows instead.
  const std::pair<std::uint64_t, std::string> sizes[] = {{999, "999 B"},
                                                         {1250, "1.2 KB"},
                                                         {999'999, "1000.0 KB"},
                                                         {4'294'967'296, "4.3 GB"},
                                                         {5'000'000'000'000'000, "5000.0 TB"}};
  for (const auto& [size, text] : sizes) EXPECT_EQ(human_bytes(size), text);
}
