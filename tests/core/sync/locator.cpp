/*
 * Checks how a place in a book is written as JSON, read back, compared, turned into progress and
 * sorted. Reading and writing both tidy what they carry, so several tests compare the text written
 * again and not the input. The small helpers at the top each name a place in one way: by the share
 * of the whole book, by a part and the share of it, or by a page. The later tests build progress
 * and highlights on such places.
 */
#include "core/sync/locator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "core/base/text.h"
#include "tests/support/repeated.h"
#include "tests/support/seed.h"

using namespace core::sync;
using model::Locator;
using support::repeated;

namespace {

Locator at_total(double total) {
  Locator locator;
  locator.total = total;
  return locator;
}

Locator at_spine(std::uint32_t spine, double prog) {
  Locator locator;
  locator.spine = spine;
  locator.prog = prog;
  return locator;
}

Locator at_page(std::uint32_t page, std::optional<std::uint32_t> pages = {}) {
  Locator locator;
  locator.page = page;
  locator.pages = pages;
  return locator;
}

// With a locator the percent given is not used, since reader_progress derives it, so callers pass
// 0. Without one the record has a percent but no place.
model::ReadingProgress progress(std::string source, double percent, std::optional<Locator> locator = {}) {
  if (locator) return reader_progress(*locator, source, "2026-05-01T10:00:00Z");
  model::ReadingProgress progress;
  progress.source = std::move(source);
  progress.percent = percent;
  return progress;
}

}  // namespace

TEST(Locator, ReadsOnlyWhatMakesSense) {
  // 9 bytes before the 1013 and 2 after make 1024, which is still read, though the href is gone
  // when it is written again. One more blank makes 1025 and is refused.
  const std::string longest = R"({"href":")" + std::string(1013, 'x') + R"("})";
  // An input without expected text is refused whole: a wrong type, a negative or broken index, a
  // number past 32 bits, a key given twice or text after the end. Shares out of range are clamped
  // instead, and unknown keys are ignored. Pages count from 0, so page 12 of 10 becomes 9.
  const struct {
    std::string text;
    std::optional<std::string> expected;  // written again
  } cases[] = {
      {"{}", R"({"prog":0.0,"total":0.0})"},
      {R"( {"total":1.7,"prog":-3} )", R"({"prog":0.0,"total":1.0})"},
      {R"({"spine":null,"theirs":[1],"at_end":true})", R"({"prog":0.0,"total":0.0,"at_end":true})"},
      {R"({"page":12,"pages":10})", R"({"prog":0.0,"total":0.0,"page":9,"pages":10})"},
      {R"({"page":5,"pages":0})", R"({"prog":0.0,"total":0.0,"page":0})"},
      {R"({"device":"  ","href":"","text":{"before":" \n "}})", R"({"prog":0.0,"total":0.0})"},
      {R"({"text":{"after":" two \n words "}})", R"({"prog":0.0,"total":0.0,"text":{"after":"two words"}})"},
      {longest, R"({"prog":0.0,"total":0.0})"},
      {longest + " ", {}},
      {R"({"spine":-1})", {}},
      {R"({"page":1.5})", {}},
      {R"({"pages":4294967296})", {}},
      {R"({"href":"a","href":"b"})", {}},
      {R"({"total":"0.5"})", {}},
      {"{}{}", {}},
      {"", {}},
  };
  for (const auto& [text, expected] : cases) {
    const auto locator = read_locator(text);
    // Must stop on a mismatch, since the next line reads *expected whenever a locator came back.
    ASSERT_EQ(locator.has_value(), expected.has_value()) << text;
    if (locator) { EXPECT_EQ(locator_text(*locator), *expected) << text; }
  }
}

TEST(Locator, ItsQuoteIsCutToFitAndThePlaceIsKept) {
  Locator locator = at_spine(3, 0.25);
  locator.href = "text/chapter.xhtml";
  // 100 characters each, of 2, 3 and 4 bytes. The letters b, h and a show which end outlives a
  // cut: the last of before and the first of the other two. Cuts count characters, so none is
  // split.
  locator.text = {repeated(99, "Ж") + "b", "h" + repeated(99, "本"), "a" + repeated(99, "🌊")};
  auto read = read_locator(locator_text(locator));
  EXPECT_EQ(read->text->before, repeated(79, "Ж") + "b");  // 720 bytes in all
  // At 80 characters each the quote has 714 bytes, which with 400 for the href pass 1024. So each
  // is cut to 40, and the 354 bytes left fit.
  locator.href = std::string(400, 'x');
  read = read_locator(locator_text(locator));
  EXPECT_EQ(read->text,
            (model::TextQuote{repeated(39, "Ж") + "b", "h" + repeated(39, "本"), "a" + repeated(39, "🌊")}));
  EXPECT_EQ(read->href, locator.href);

  // That makes 1024 bytes for the href alone, so href, quote and device all go, and the part and
  // its share stay.
  locator.href = repeated(512, "\\");  // each takes two bytes in JSON
  locator.device = "d";
  read = read_locator(locator_text(locator));
  EXPECT_EQ(*read, at_spine(3, 0.25));
}

TEST(Locator, WhatIsWrittenIsReadBack) {
  std::mt19937 random(support::seed());
  const auto pick = [&](unsigned below) { return static_cast<std::uint32_t>(random() % below); };
  const auto text = [&] {
    std::string text;
    // Three of four characters are ASCII, control characters among them. The rest come from the
    // whole range up to 0x10FFFF, surrogates included, so escapes and code points that are no
    // characters are tried too.
    for (auto left = pick(120); left-- > 0;) core::append(text, pick(4) ? pick(128) : pick(0x11'0000));
    return text;
  };
  for (int round = 0; round < 2'000; ++round) {
    Locator locator;
    if (pick(2)) locator.href = text();
    if (pick(2)) locator.spine = pick(99);
    if (pick(2)) locator.page = pick(99);
    if (pick(2)) locator.pages = pick(99);
    if (pick(2)) locator.text = {text(), text(), text()};
    if (pick(2)) locator.device = text();
    // Up to 999 / 900 = 1.11, so some shares lie above 1 and have to be clamped, and one in nine
    // is not finite.
    locator.prog = pick(9) ? pick(1'000) / 900.0 : NAN;
    locator.total = pick(9) ? pick(1'000) / 900.0 : -INFINITY;
    const std::string written = locator_text(locator);
    ASSERT_LE(written.size(), longest_locator);
    const auto read = read_locator(written);
    ASSERT_TRUE(read) << written;
    ASSERT_EQ(locator_text(*read), written);
    const Locator whole = sanitized(locator);
    ASSERT_TRUE(is_same_place(*read, whole)) << written;
    // A longer one has lost its quote or more on the way, so for it the place is all that can be
    // compared.
    if (json::encode(whole).size() <= longest_locator) { ASSERT_EQ(*read, whole) << written; }
  }
}

// Within a part 0.009 is still the same place and 0.02 is not; over the whole book 0.001 is and
// 0.003 is not. Pages compare by number, whatever their count. In the last line just one side has
// a part, so the totals decide, with NaN as 0.
TEST(Locator, SmallStepsAreTheSamePlace) {
  EXPECT_TRUE(is_same_place(at_spine(1, 0.500), at_spine(1, 0.509)));
  EXPECT_FALSE(is_same_place(at_spine(1, 0.50), at_spine(1, 0.52)));
  EXPECT_FALSE(is_same_place(at_spine(1, 0.5), at_spine(2, 0.5)));
  EXPECT_TRUE(is_same_place(at_page(3, 10), at_page(3, 20)));
  EXPECT_FALSE(is_same_place(at_page(3), at_page(4)));
  EXPECT_TRUE(is_same_place(at_total(0.5), at_total(0.501)));
  EXPECT_FALSE(is_same_place(at_total(0.5), at_total(0.503)));
  EXPECT_TRUE(is_same_place(at_total(NAN), at_spine(0, 0.9)));
}

TEST(Locator, TheWholeBookIsMeasuredByTheSizesOfItsParts) {
  using Weights = std::vector<std::uint64_t>;
  using Place = std::pair<std::uint32_t, double>;
  // 10 of 20 is both the end of part 1 and the start of part 3; the later one is chosen, past the
  // empty part 2.
  EXPECT_EQ(from_total(Weights{0, 10, 0, 10}, 0.5), Place(3, 0));
  EXPECT_EQ(from_total(Weights{10, 0}, 1), Place(1, 1));
  EXPECT_EQ(from_total(Weights{}, 0.4), Place(0, 0.4));
  // Without any sizes the parts count alike: 0.75 of 2 parts is 1.5, so half of part 1.
  EXPECT_EQ(from_total(Weights{0, 0}, 0.75), Place(1, 0.5));
  EXPECT_EQ(total_progression(Weights{}, 9, 0.3), 0.3);
  // A part past the end is taken as the last one: (1 + 0.5) / 2 = 0.75.
  EXPECT_EQ(total_progression(Weights{1, 1}, 7, 0.5), 0.75);
  EXPECT_EQ(total_progression(Weights{0, 0}, 1, 0.5), 0.75);
  // NaN counts as 0, which leaves the 1 of 4 that lies before the part.
  EXPECT_EQ(total_progression(Weights{1, 3}, 1, NAN), 0.25);
  const Weights weights{300, 0, 5'000, 70, 12'345};
  for (double total = 0; total < 1; total += 0.01) {
    const auto [spine, progression] = from_total(weights, total);
    EXPECT_NEAR(total_progression(weights, spine, progression), total, 1e-9);
  }
}

TEST(Locator, ProgressSaysTheExactPlace) {
  const auto half = reader_progress(at_total(0.5), reader_source("r1"), "2026-05-01T10:00:00Z");
  EXPECT_EQ(json::encode(half),
            R"({"percent":50.0,"position":"{\"prog\":0.0,\"total\":0.5}","scheme":"kvz_locator","approximate":false,)"
            R"("reached_end":false,"source":"reader-r1","source_kind":"reader","updated_at":"2026-05-01T10:00:00Z"})");
  EXPECT_TRUE(is_reader_progress(half));
  // From 0.995 on the end counts as reached and percent is 100, not 99.5. The flag at_end does the
  // same even with a total of 0.
  EXPECT_EQ(reader_progress(at_total(0.995), "s", "").percent, 100);
  EXPECT_TRUE(reader_progress(at_total(0.995), "s", "").reached_end);
  EXPECT_FALSE(reader_progress(at_total(0.9949), "s", "").reached_end);
  Locator end;
  end.at_end = true;
  EXPECT_EQ(reader_progress(end, "s", "").percent, 100);
}

TEST(Locator, ReadingGoesOnWhereItWasLastOnAnyDevice) {
  using List = std::vector<model::ReadingProgress>;
  const auto own = progress("me", 0, at_total(0.3)), far = progress("kobo", 42), done = progress("kindle", 100),
             exact = progress("phone", 0, at_total(1));
  // Makes plain values of a Resume: -1 where there is no place of its own, and an empty source
  // where nothing newer was found elsewhere.
  const auto plan = [](const List& newest_first) {
    const Resume found = resume(newest_first, "me");
    return std::pair(found.here ? found.here->total : -1, found.elsewhere ? found.elsewhere->progress.source : "");
  };
  EXPECT_EQ(plan({}), std::pair(-1.0, std::string()));
  EXPECT_EQ(plan({own, far}), std::pair(0.3, std::string()));
  // A bare 100 percent gives no place to go to, so kindle is passed over for kobo, which is still
  // newer than own.
  EXPECT_EQ(plan({done, far, own}), std::pair(0.3, std::string("kobo")));
  EXPECT_EQ(plan({done, far}), std::pair(-1.0, std::string("kobo")));
  EXPECT_EQ(plan({exact, far, own}), std::pair(0.3, std::string("phone")));  // it says where the end was reached
  // 0.301 and 0.3 are the same place, so there is nothing to offer.
  EXPECT_EQ(plan({progress("kobo", 30.1), own}), std::pair(0.3, std::string()));
  EXPECT_EQ(resume(List{far}, "me").elsewhere->locator, at_total(0.42));
}

TEST(Locator, HighlightsAreSortedByTheirPlace) {
  Locator page = at_page(4, 10);
  page.prog = 1;
  const model::Location made = reader_location(page, "  ");
  EXPECT_EQ(made.chapter, std::nullopt);
  EXPECT_EQ(made.page, model::Position(5.0));
  EXPECT_EQ(locator_of(made), page);
  // Page 4 counted from 0 is shown as 5. The full share adds 0.999 and not 1, which keeps the end
  // of this page before page 6.
  EXPECT_EQ(sort_key(made), 5.999);
  EXPECT_EQ(sort_key(reader_location(at_total(0.42), " One ")), 42);
  EXPECT_EQ(reader_location(at_total(0.42), " One ").chapter, " One ");
  // A kvz_locator that cannot be read as a locator has no key, even if it holds a number. Other
  // schemes give their number or the first digits of their text, so p.12a4 is 12.
  const std::pair<model::Location, std::optional<double>> cases[] = {
      {{"kvz_locator", 3.0}, {}}, {{"kvz_locator", "3"}, {}},     {{"page", 12.5}, 12.5},
      {{"pdf", "p.12a4"}, 12},    {{"pdf", "xii"}, std::nullopt},
  };
  for (const auto& [location, expected] : cases) {
    EXPECT_EQ(sort_key(location), expected);
    EXPECT_EQ(locator_of(location), std::nullopt);
  }
}
