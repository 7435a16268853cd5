/*
 * Sets texts through letters() and checks the blocks that come back: where their lines begin, how
 * large they are, whether they were cut and where a range of bytes lies. Places in a text are byte
 * offsets into the UTF-8 input. Most tests measure one text against another set in the same font,
 * so that they do not rest on the exact widths of a font. The test of italics compares drawn
 * pixels instead.
 */
#include "view/qt/text.h"
#include "tests/support/seed.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <random>

using namespace view;

static std::shared_ptr<const TextBlock> set(const std::string& text, TextFit fit, Font font = {}) {
  return letters().set({{.text = text, .font = font}}, fit);
}

TEST(Text, BreaksAlikeInTheSizeItReported) {
  std::mt19937 random(support::seed());
  static const char* const words[] = {"a",       "Middlemarch", "fjord,", "WAVE",   "of", "and",
                                      "quality", "(1848)",      "東京都", "Straße", "\n"};
  const Font fonts[] = {serifFont(Title),
                        serifFont(Body),
                        sansFont(Caption),
                        {.size = 17, .italic = true},
                        {.size = 13, .tracking = 0.7}};
  for (int i = 0; i < 400; ++i) {
    std::string text;
    // One to 14 words, each with a blank after it, also after a line break.
    for (size_t n = 1 + random() % 14; n > 0; --n) text += words[random() % std::size(words)] + std::string(" ");
    const Font font = fonts[random() % std::size(fonts)];
    const TextFit fit{.width = 30 + double(random() % 3000) / 10, .align = i % 2 ? Center : Leading};
    const auto first = set(text, fit, font);
    set(text, {.width = fit.width / 2}, font);  // the same text elsewhere
    // The size that the first block reported becomes the limit of the second. Were it reported a
    // little too small, a word would move to the next line or the last line would be cut.
    const auto again = set(text, {.width = first->size.w, .height = first->size.h, .align = fit.align}, font);
    EXPECT_EQ(first->lines, again->lines) << text << " in " << fit.width;
    EXPECT_FALSE(again->cut) << text << " in " << fit.width;
    // Where the room is narrower than the font size, the block may still be as wide as that size.
    EXPECT_LE(first->size.w, std::max(fit.width, font.size));
  }
}

TEST(Text, TitlesAndWhatIsCentredLeaveNoWordAlone) {
  const std::string text = "Choose how others see you";
  const Font title = serifFont(Title);
  // One less than the width of the text on a single line, so that it just fails to fit and has to
  // break.
  const double room = set(text, {}, title)->size.w - 1, small = set(text, {})->size.w - 1;
  const size_t last = text.find("you"), third = text.find("others");
  // The lines are given by the byte at which each begins. Breaking before "others" leaves three
  // words below; breaking as late as possible, as in the last case, would leave "you" alone.
  EXPECT_EQ(set(text, {.width = room}, title)->lines, (std::vector<size_t>{0, third}));
  EXPECT_EQ(set(text, {.width = small, .align = Center})->lines, (std::vector<size_t>{0, third}));
  EXPECT_EQ(set(text, {.width = small})->lines, (std::vector<size_t>{0, last}));  // as paragraphs are
}

TEST(Text, InvalidBytesBecomeMarksAndPlacesStayBytes) {
  // A lone continuation, a cut sequence, an overlong slash, half a surrogate pair, beyond the last character.
  const std::string text =
      "a\x80"
      "b\xE2\x82"
      "c\xC0\xAF"
      "d\xED\xA0\x80"
      "e\xF4\x90\x80\x80"
      "f\xF0\x9F\x93\x9A"
      "g";
  const auto block = set(text, {});
  const size_t last = text.size() - 1;
  // Offsets count the bytes of the input, although invalid ones are shown as marks. The final g
  // and the f before the emoji are therefore looked up by their places in the string, and at() has
  // to lead from the drawn g back to the same byte.
  const auto g = block->areas(last, text.size()), f = block->areas(text.find('f'), text.find('f') + 1);
  ASSERT_EQ(g.size(), 1U);
  ASSERT_EQ(f.size(), 1U);
  EXPECT_GT(g[0].x, f[0].right());
  EXPECT_EQ(block->at({g[0].x + 0.1, 3}), last);
  // The marks take up room of their own: dropped bytes would leave little more than the seven
  // letters.
  EXPECT_GT(block->size.w, set("abcdefg", {})->size.w);
}

TEST(Text, AnEndlessWordIsMeasuredAsFarAsItCanBeSeen) {
  // Over a million letters without a place to break. The block has to be cut under each of these
  // limits, also where neither a width nor a number of lines is given or where the width is 0.
  const std::string word(1 << 20, 'x');
  for (const TextFit fit : {TextFit{}, TextFit{.width = 0}, TextFit{.width = 200}, TextFit{.width = 200, .lines = 2}}) {
    const auto block = set(word, fit);
    EXPECT_TRUE(block->cut);
    EXPECT_LT(block->lines.size(), 10'000U);
  }
}

static std::string many(const std::string& part, int times) {
  std::string all;
  while (times-- > 0) all += part;
  return all;
}

TEST(Text, AParagraphWithoutBlanksIsShownToItsEnd) {
  for (const char* const part : {"吾輩は猫である。", "カタカナデモ、", "ที่นี่มีหนังสือ"}) {
    const std::string text = many(part, 1500);
    const auto block = set(text, {.width = 400});
    EXPECT_FALSE(block->cut) << part;
    // The last character of each text takes 3 bytes. One area for it shows that the end was laid
    // out, so these scripts do not count as one endless word.
    EXPECT_EQ(block->areas(text.size() - 3, text.size()).size(), 1U) << part;
  }
}

TEST(Text, AnEndlessWordIsCutBetweenTwoLetters) {
  // A letter here is 2 bytes long. The longer text is as wide as 5000 whole letters and an
  // ellipsis; a cut inside a letter would show a mark for the broken half.
  EXPECT_EQ(set(many("é", 6000), {})->size.w, set(many("é", 5000) + "…", {})->size.w);
}

TEST(Text, IsCutToWholeLinesOrShrinksBefore) {
  const std::string text = "The Tenant of Wildfell Hall";
  const Font font{.size = 20};
  const auto whole = set(text, {.width = 120}, font), cut = set(text, {.width = 120, .lines = 1}, font);
  ASSERT_GT(whole->lines.size(), 1U);
  EXPECT_EQ(cut->lines.size(), 1U);
  EXPECT_TRUE(cut->cut);
  EXPECT_LE(cut->size.w, 120);
  // One unit less than the full height leaves no room for the last line, which then goes as a
  // whole.
  EXPECT_EQ(set(text, {.width = 120, .height = whole->size.h - 1}, font)->lines.size(), whole->lines.size() - 1);
  // With a least_scale the letters may shrink down to half their size before anything is cut, so
  // the one line is lower than the cut one and still complete.
  const auto shrunk = set(text, {.width = 200, .lines = 1, .least_scale = 0.5}, font);
  EXPECT_FALSE(shrunk->cut);
  EXPECT_LT(shrunk->size.h, cut->size.h);
  EXPECT_EQ(set("Frankenstein", {.width = 100, .least_scale = 0.5}, font)->lines.size(),
            1U);  // rather than in two parts
}

TEST(Text, ShrinksBeforeAWordBreaks) {
  struct Case {
    const char* text;
    // 0 sets no limit.
    int lines;  // at most
    bool shrinks;
  };
  for (const auto& [text, lines, shrinks] :
       std::vector<Case>{{"Mansfield Park", 0, true},
                         {"The Mansfield letters and what became of them", 2, true},
                         {"Park", 0, false},
                         {"Donaudampfschifffahrtsgesellschaft", 0, false},  // smaller letters would not help
                         {"吾輩は猫である。名前はまだ無い。", 0, false}}) {
    const auto one = set("x", {}, {.size = 30}), block = set(text, {.width = 110, .lines = lines}, {.size = 30});
    // The height of the first letter's area tells the size in use: below that of an "x" in the
    // same font, the text has shrunk.
    const double line = block->areas(0, 1)[0].h;
    EXPECT_EQ(line < one->size.h, shrinks) << text;
    // Where the lines are limited the text is cut even after shrinking; without a limit it is not.
    EXPECT_EQ(block->cut, lines > 0) << text;
  }
  // What belongs to a word stays with it.
  for (const auto& [text, begins] : {std::pair("Mansfield, a Park", "Mansfield"),
                                     {"Gardener's Tale", "Gardener'"},
                                     {"Gardener’s Tale", "Gardener’"}}) {
    // The room fits the beginning and one unit more, but not the comma or the letter after the
    // apostrophe. Shrinking shows that these were not put on the next line.
    const auto block = set(text, {.width = set(begins, {}, {.size = 30})->size.w + 1}, {.size = 30});
    EXPECT_LT(block->areas(0, 1)[0].h, set("x", {}, {.size = 30})->size.h) << text;
  }
}

TEST(Text, KeepsToItsLinesInEveryScript) {
  for (const char* text :
       {"ألف ليلة وليلة: حكايات شهرزاد للملك شهريار في الليالي الطويلة",
        "吾輩は猫である。名前はまだ無い。どこで生れたか", "गोदान: मुंशी प्रेमचंद का अंतिम और प्रसिद्ध उपन्यास"})
    for (const int lines : {1, 2})
      for (double width = 30; width < 200; ++width)
        ASSERT_LE(set(text, {.width = width, .lines = lines}, {.size = 11, .weight = Weight::semibold})->lines.size(),
                  size_t(lines))
            << text << " in " << width;
}

TEST(Text, EqualDigitsStandBelowEachOther) {
  Font font{.size = 13};
  // The premise of the test: without equalDigits the two numbers differ in width in this font.
  EXPECT_NE(set("1111", {}, font)->size.w, set("0808", {}, font)->size.w);  // else the font needs no help
  font.equalDigits = true;
  EXPECT_EQ(set("1111", {}, font)->size.w, set("0808", {}, font)->size.w);
}

TEST(Text, RunsInTheDirectionOfItsFirstLetter) {
  const std::string hebrew = "שלום", text = hebrew + " Emma " + hebrew + " " + hebrew + " " + hebrew;
  const auto line = set(text, {});
  // The text begins with a Hebrew letter and so runs from right to left, which puts its first word
  // to the right of "Emma". Each Hebrew word is 8 bytes long, so Emma is found at bytes 9 to 13.
  EXPECT_GT(line->areas(0, hebrew.size())[0].x, line->areas(hebrew.size() + 1, hebrew.size() + 5)[0].x);

  const auto wrapped = set(text, {.width = line->size.w * 0.7});
  const Rect first = wrapped->areas(0, hebrew.size())[0];
  // When the text is broken, its first line begins at the right edge of the block, give or take
  // one unit for rounding.
  EXPECT_NEAR(first.x + first.w, wrapped->size.w, 1);
}

TEST(Text, OnlyScriptsWithItalicsAreSlanted) {
  // Draws black on white, so that two pictures are equal only if the letters have the same shapes
  // at the same places.
  const auto drawn = [](const std::string& text, bool italic) {
    QImage image(200, 30, QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    const Font font{.size = 17, .italic = italic};
    drawText(painter, *letters().set({{.text = text, .font = font, .color = Color::hex(0)}}, {}), {}, 1);
    return image;
  };
  // The quotation marks around the Hebrew word belong to no script of their own; they must not be
  // slanted either.
  for (const char* text : {"名前はまだ無い。", "كليلة ودمنة", "“טוב”"})
    EXPECT_TRUE(drawn(text, true) == drawn(text, false)) << text;
  for (const char* text : {"“Emma”", "Война", "Straße"}) EXPECT_FALSE(drawn(text, true) == drawn(text, false)) << text;
}

TEST(Text, AnUrduWordIsOfOneFont) { EXPECT_EQ(shapesOf(*set("نہیں", {})).size(), 1U); }
