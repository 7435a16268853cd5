/*
 * Checks how the clippings file of a Kindle becomes annotations, and how its collections are
 * matched to books. entry() builds one entry as the device lays it out, and told() flattens what
 * to_annotations made of a file into one line, so a whole result can be compared as a string. The
 * tests move from single entries, over damaged or re-encoded files, to entries that replace
 * earlier ones; order in the file matters there, since the later entry wins.
 */
#include "core/kindle/clippings.h"

#include <gtest/gtest.h>

#include "core/formats/text.h"
#include "core/kindle/collections.h"

namespace kindle {
namespace {

std::string entry(const std::string& facts, const std::string& text, const std::string& book = "Dune (Frank Herbert)") {
  return "\uFEFF" + book + "\r\n" + facts + "\r\n\r\n" + text + "\r\n==========\r\n";
}

// "kind|location|time|text or note" for each, with ";" behind it.
std::string told(const std::string& file) {
  std::string text;
  for (const model::DeviceAnnotation& read : clippings::to_annotations(file)) {
    // Indexed by the number of the kind, so the order must follow that enumeration; the fourth is
    // empty because other_kind supplies the word. Missing and empty texts look alike in the
    // result.
    constexpr const char* kinds[] = {"highlight", "note", "bookmark", ""};
    text += kinds[static_cast<int>(read.kind)] + read.other_kind + "|" + read.location + "|" +
            read.created.value_or("") + "|" + read.text.value_or("") + (read.note ? "note:" + *read.note : "") + ";";
  }
  return text;
}

// A location wins over a page when both are given. A shortened end is completed from the start:
// 1234-56 becomes 1234-1256, and 1299-05 passes the hundred to 1305. An end that is missing, equal
// to the start or impossible leaves the start alone, while A-3 is one page label and no range.
TEST(Clippings, AreReadInTheLanguagesOfAKindle) {
  // Times keep the precision they came with, so 2:05 PM gives 14:05 without seconds, and 12:30:00
  // AM is 00:30:00. Of two-digit years, 22 is 2022 and 70 is 1970. Month 13 drops the time but not
  // the note. A line that opens with no dash or bullet is unreadable and loses its text too.
  const std::pair<const char*, const char*> cases[] = {
      {"- Your Highlight on page 5 | Location 73-74 | Added on Saturday, 12 March 2022 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Highlight Loc. 1234-56  | Added on Saturday, March 12, 2022, 2:05 PM",
       "highlight|loc:1234-1256|2022-03-12T14:05|x;"},
      {"- Highlight on Page 5 | Loc. 73-74  | Added on Saturday, 12 March 22 14:05:06 Greenwich Mean Time",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Highlight Loc. 73-74  | Added on Thursday, 1 January 70 00:03:11 Greenwich Mean Time",
       "highlight|loc:73-74|1970-01-01T00:03:11|x;"},
      {"- Subrayado Pos. 73-74  | Añadido el sábado 12 de marzo de 2022, 14H05'",
       "highlight|loc:73-74|2022-03-12T14:05|x;"},
      {"- Highlight on Page 5 Loc. 73-74 | Added", "highlight|loc:73-74||x;"},
      {"- Highlight Loc. 1299-05 | Added on March 12, 2022 12:30:00 AM",
       "highlight|loc:1299-1305|2022-03-12T00:30:00|x;"},
      {"- Ihre Notiz auf Seite iv | Hinzugefügt am Samstag, 12. März 2022 12:05:06",
       "note|page:iv|2022-03-12T12:05:06|note:x;"},
      {"- Votre surlignement sur l'emplacement 73-74 | Ajouté le samedi 12 mars 2022 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Ваш выделенный отрывок на странице 5 | Добавлено: суббота, 12 марта 2022 г. в 14:05:06",
       "highlight|page:5|2022-03-12T14:05:06|x;"},
      {"– Ваш выделенный отрывок на страницах 5–6 | Место 73–74 | Добавлено: суббота, 12 марта 2022 г. в 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Ваша заметка в месте 73–74 | Добавлено", "note|loc:73-74||note:x;"},
      {"– Ваш выделенный отрывок на страницах 5–6 | Добавлено", "highlight|page:5-6||x;"},
      {"- Seu destaque na posição 73- | Adicionado: sábado, 12 de março de 2022 14:05:06",
       "highlight|loc:73|2022-03-12T14:05:06|x;"},
      {"- La tua nota a pagina 5 | posizione 73 | Aggiunto in data sabato 12 marzo 2022 14:05:06",
       "note|loc:73|2022-03-12T14:05:06|note:x;"},
      {"- Je markering op pagina 5 | locatie 73 t/m 74 | Toegevoegd op zaterdag 12 maart 2022 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Je highlight op pagina xv t/m xvi | Toegevoegd op", "highlight|page:xv-xvi||x;"},
      {"- Your Highlight on page 3-3 | Added on Saturday, March 12, 2022 2:05:06\u202FPM",
       "highlight|page:3|2022-03-12T14:05:06|x;"},
      {"- La nota en la página A-3 | Añadido el sábado, 12 de marzo de 2022 2:05:06 p. m.",
       "note|page:A-3|2022-03-12T14:05:06|note:x;"},
      {"- 6page|location No. 85-87 |作成日: 2022年3月12日土曜日 14:05:06", "unknown|loc:85-87|2022-03-12T14:05:06|x;"},
      {"- 5. Sayfadaki Vurgulamanız | İşaret, Konum 73-74 | Eklenme Tarihi: 12 Mart 2022 Cumartesi 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Zaznaczenie na stronie 5 | lokalizacja 73-74 | Dodano: sobota, 12 marca 2022 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- Markeringen på sidan 5 | plats 73-74 | Tillagd 2022-03-12 14:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- 位置No. 1234-1240のハイライト |作成日: 2022年3月12日土曜日 14:05:06",
       "highlight|loc:1234-1240|2022-03-12T14:05:06|x;"},
      {"- 5ページ|位置No. 73のメモ |作成日: 2022年3月12日土曜日 14:05:06", "note|loc:73|2022-03-12T14:05:06|note:x;"},
      {"- 5ページのブックマーク |作成日: 2022年3月12日土曜日 14:05:06", "bookmark|page:5|2022-03-12T14:05:06|x;"},
      {"- 您在位置 #73-74的标注 | 添加于 2022年3月12日星期六 下午2:05:06",
       "highlight|loc:73-74|2022-03-12T14:05:06|x;"},
      {"- 您在第 5 页（位置 #74）的笔记 | 添加于 2022年3月12日星期六 下午2:05:06",
       "note|loc:74|2022-03-12T14:05:06|note:x;"},
      {"- 您在第iv页的笔记 | 添加于 2022年3月12日星期六 下午2:05:06", "note|page:iv|2022-03-12T14:05:06|note:x;"},
      {"- 我的标注 第5-6页（位置73-74） | 添加于", "highlight|loc:73-74||x;"},
      {"- 메모 | 2022년 13월 12일 2:05", "note|||note:x;"},
      {"- Clip This Article, a Note", "clip|||x;"},
      {"- סימון | 1", "unknown|||x;"},
      {"- Highlight Loc. 18446744073709551615-1", "highlight|loc:18446744073709551615||x;"},
      {"• Highlight Loc. 73 | Added on Saturday, 12 March 2022 14:05:06", "highlight|loc:73|2022-03-12T14:05:06|x;"},
      {"Highlight without a dash", "unreadable|||;"},
  };
  for (const auto& [facts, expected] : cases) EXPECT_EQ(told(entry(facts, "x")), expected) << facts;
}

TEST(Clippings, AreReadAsAnEditorHasSavedThem) {
  const std::string text = "Emma\r\n- Highlight\r\n\r\nDüne\r\n==========\r\n", expected = "highlight|||Düne;";
  std::string little = "\xFF\xFE", big = "\xFE\xFF", western;
  // Every character here is below U+0100, so the low bytes alone spell the text in Latin-1. The ü
  // tells the encodings apart: its single byte 0xFC is no valid UTF-8.
  for (const char16_t c : formats::encode_utf16(text)) {
    const char high = static_cast<char>(c >> 8), low = static_cast<char>(c);
    little += {low, high};
    big += {high, low};
    western += low;
  }
  for (const std::string& file : {little, big, western}) EXPECT_EQ(told(file), expected);
}

TEST(Clippings, KeepTheirLinesAndWaitForTheirEnd) {
  const std::string one = entry("- Highlight", "one \r\n\r\ntw\xFFo\r\n");
  // Cutting four bytes leaves eight of the ten equals signs, so the second copy is still
  // unfinished and is not reported. The separator at the very start ends nothing and yields
  // nothing.
  EXPECT_EQ(told("==========\n" + one + one.substr(0, one.size() - 4)), "highlight|||one\n\ntw\uFFFDo;");
  // Cutting twenty bytes stops right before the line with the bad byte and loses the separator.
  // The opening of the next entry then ends this one, which keeps "one".
  EXPECT_EQ(told(one.substr(0, one.size() - 20) + entry("- Note", "next")), "highlight|||one;note|||note:next;");
}

// The notice goes together with the blanks before it, the ideographic space included, and any
// words in front of it stay. Angle brackets alone are not enough: tags, a bracketed sentence and a
// template-like ending are part of the text.
TEST(Clippings, WhatAPublisherWithholdsIsNoText) {
  const std::pair<const char*, const char*> cases[] = {
      {" <You have reached the clipping limit for this item> ", ""},
      {" <您已达到本内容的剪贴上限>", ""},
      {"It was the age　 <このアイテムのクリップの上限に達しました>", "It was the age"},
      {"<p>", "<p>"},
      {"She looked up. <I will stay here with the others.>", "She looked up. <I will stay here with the others.>"},
      {"It ends with </a_very_long_name_of_a_tag_in_xml>", "It ends with </a_very_long_name_of_a_tag_in_xml>"},
      {"a vector<of something that has a very long name>", "a vector<of something that has a very long name>"},
  };
  for (const auto& [text, left] : cases)
    EXPECT_EQ(told(entry("- Highlight", text)), std::string("highlight|||") + left + ";");
}

TEST(Clippings, AChangedHighlightCountsOnceAndItsNeighbourStays) {
  const std::string here = "- Highlight Loc. 73", mark = entry("- Bookmark Loc. 73", "");
  EXPECT_EQ(told(entry(here, "Fear is the mind") + entry("- Note Loc. 73", "Ask Marit.") +
                 entry("- Note Loc. 73", "Teh worm.") + mark + entry(here, "I must not.") + mark +
                 entry(here + "-74", "Fear is the mind-killer.") + entry("- Note Loc. 73", "The worm.") +
                 entry(here, "Fear is", "Another")),
            "note|loc:73||note:Ask Marit.;bookmark|loc:73||;highlight|loc:73||I must not.;bookmark|loc:73||;"
            "highlight|loc:73-74||Fear is the mind-killer.;note|loc:73||note:The worm.;highlight|loc:73||Fear is;");
  // A note without text stays a note with an empty one and does not replace its neighbour.
  EXPECT_EQ(told(entry("- Note Loc. 73", "Ask Marit.") + "\uFEFFDune (Frank Herbert)\r\n- Note Loc. 73\r\n\r\n" + mark),
            "note|loc:73||note:Ask Marit.;note|loc:73||note:;bookmark|loc:73||;");
}

// Sharing a location and most words is not enough: wisdom and foolishness differ in one word of
// six and both stay. A passage counts as the same when it was shortened or shifted. In the
// repeated "day after" the overlap only shows from the third word of the earlier text, so
// comparing from the first word would miss it. An empty highlight yields to a later text, but a
// withheld text does not push out the one already there.
TEST(Clippings, OnlyTheSamePassageReplacesAHighlight) {
  const std::tuple<const char*, const char*, std::size_t> cases[] = {
      {"it was the age of wisdom", "it was the age of foolishness", 2},
      {"это было самое прекрасное время", "это было самое злосчастное время", 2},
      {"it was the age of wisdom", "<You have reached the clipping limit for this item>", 2},
      {"it was the age of wisdom", "the age of wisdom, it was", 1},
      {"it was the age of wisdom", "age", 1},
      {"day after day after day after day in", "day after day after day in, day out", 1},
      {"", "age", 1},
  };
  for (const auto& [earlier, later, left] : cases) {
    const std::string file = entry("- Highlight Loc. 7", earlier) + entry("- Highlight Loc. 7", later);
    EXPECT_EQ(clippings::to_annotations(file).size(), left) << later;
  }
}

TEST(Clippings, NameTheirBook) {
  // The last parenthesis, matched with those nested in it, holds the author, so "(1)" stays in the
  // title. A name that is nothing but a parenthesis is all title.
  const std::string file = entry("- Note", "a", "Dune (1) (Herbert (Frank))") + entry("- Note", "b", "(Anonymous)");
  const auto all = clippings::to_annotations(file);
  ASSERT_EQ(all.size(), 2);
  EXPECT_EQ(all[0].title, "Dune (1)");
  EXPECT_EQ(all[0].authors, std::vector<std::string>{"Herbert (Frank)"});
  EXPECT_EQ(all[1].title, "(Anonymous)");
  EXPECT_TRUE(all[1].authors.empty());

  // Given a book, only its own entries are returned; the title matches regardless of case, and the
  // key is taken from the book.
  const auto of_one = clippings::to_annotations(file, model::DeviceBook{.device_key = "k", .metadata = {"DUNE (1)"}});
  ASSERT_EQ(of_one.size(), 1);
  EXPECT_EQ(of_one[0].device_key, "k");
}

// The language behind @ is cut from a name, so "@x" becomes the empty name. Entries that fit no
// book are skipped: the number 7, a digest one digit too long, and "#" with nothing after it.
// Upper and lower case digits both match.
TEST(KindleCollections, NameBooksByAsinOrByADigestOfTheirPath) {
  // The digests are those of sha1sum and md5sum for "/mnt/us/documents/a.azw3".
  const auto read = collections::read(
      R"({"Z@en-US": {"items": ["#B000000001^EBOK", 7, "*F1FE5AF67FA33B73837B7A9B2D863866BCEDC05E"]}, "Old": {"items": ["*a7a90a7e87c0e43f49432fa48dc992a9"]},
    "@x": {"items": ["*aa7a90a7e87c0e43f49432fa48dc992a9", "#"]}, "Odd": []})",
      {{.path = "/documents/a.azw3", .device_key = "a"}, {"b.mobi", "B000000001", "b"}});
  // "Odd" holds a list where an object belongs and still counts as a collection, an empty one. Z
  // lists b before a in the input, yet a comes first here.
  EXPECT_EQ(read, (std::vector<model::DeviceCollection>{{"", {}}, {"Odd", {}}, {"Old", {"a"}}, {"Z", {"a", "b"}}}));
  // Damaged input gives no collections and does not throw.
  for (const char* damaged : {"[]", "{", ""}) EXPECT_TRUE(collections::read(damaged, {}).empty());
}

}  // namespace
}  // namespace kindle
