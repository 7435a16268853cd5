/*
 * Drives the review card, review text, quote block and star controls through a Probe, which
 * presses labels and reads back text, values and positions. The spoiler tests also search the
 * whole dump, so hidden words must be absent from the tree and not merely out of sight. Link tests
 * pass a FakeDesktop through the environment and read what it was asked to open. Each test builds
 * its own views, so their order doesn't matter.
 */
#include "app/ui/social/review_card.h"

#include <gtest/gtest.h>

#include "app/ui/social/quote_block.h"
#include "app/ui/social/stars.h"
#include "view/desktop.h"
#include "view/probe.h"

namespace app {
namespace {

// The span count is passed apart from the body, so a test can let the two disagree.
model::Review review(std::string body, bool spoiler, std::uint32_t spans) {
  return {.author = {"ann", "Ann Lee"}, .body = std::move(body), .spoiler = spoiler, .spoiler_spans = spans};
}

TEST(ReviewCard, ASpoilerIsNowhereUntilItIsClicked) {
  Probe card{ReviewCard{review("It was ||the **butler**|| with ||a rope||.", false, 2)}};
  EXPECT_FALSE(card.dump().contains("butler"));
  ASSERT_EQ(card.all("\u00A0spoiler\u00A0").size(), 2u);
  // Two placeholders carry this label and the press opens the first: the butler shows while the
  // rope stays hidden.
  card.press("\u00A0spoiler\u00A0");
  EXPECT_TRUE(card.text().contains("the butler"));
  EXPECT_FALSE(card.dump().contains("rope"));
  card.press("Hide spoilers");
  EXPECT_FALSE(card.dump().contains("butler"));
  card.press("Show spoilers");
  EXPECT_TRUE(card.text().contains("It was the butler with a rope."));
}

TEST(ReviewCard, AWholeSpoilerStandsBehindAGate) {
  // The count still fits 32 bits but is far from the single span in the body, so the card must
  // cope with a number that the text doesn't bear out.
  Probe card{ReviewCard{review("All ||die||.", true, 4'000'000'000)}};
  EXPECT_FALSE(card.dump().contains("All"));
  card.press("This review contains spoilers. Show it");
  EXPECT_TRUE(card.text().contains("All die."));
  EXPECT_FALSE(card.has("Hide spoilers"));
}

TEST(ReviewCard, BrokenMarkupIsPlainTextAndOnlyWebLinksOpen) {
  FakeDesktop outside;
  for (const std::string body : {"<b>loud</b> **open", "[here](file:///etc/passwd)", "[here](javascript:x)"}) {
    Probe text{View(ReviewBodyView{body}).environment(desktop, &outside)};
    EXPECT_TRUE(text.text().contains(body)) << body;
    EXPECT_FALSE(text.has("here")) << body;
  }
  Probe text{View(ReviewBodyView{"See [here](https://example.org/a)."}).environment(desktop, &outside)};
  text.press("here");
  // Pressing a web link first names its host in a sheet; the desktop is asked for nothing until
  // that is confirmed.
  EXPECT_TRUE(text.sheet().text().contains("This text links to example.org.") && outside.asked.empty());
  text.sheet().press("Open in Browser");
  EXPECT_EQ(outside.asked, std::vector<std::string>{"open https://example.org/a"});
}

TEST(QuoteBlock, ASpoilerKeepsOnlyItsSource) {
  int opened = 0;
  Probe quote{QuoteBlock{true, "He dies.", "Page 3", "Emma", [&] { ++opened; }}};
  EXPECT_FALSE(quote.dump().contains("dies"));
  quote.press("— Emma · Page 3");
  EXPECT_EQ(opened, 1);
}

TEST(Stars, HalfStarsCountWithTheWholeStarAboveThem) {
  // The first nine entries run from 1 to 5 stars in half steps and add up to 45. A bar joins a
  // whole star with the half below it: 2 stars is 2 + 3 = 5, 5 stars is 8 + 9 = 17. The tenth
  // entry, 99, must appear in no bar.
  Probe all{RatingHistogram({.count = 45, .mean_half_stars = 7.4, .histogram = {1, 2, 3, 4, 5, 6, 7, 8, 9, 99}})};
  for (const char* bar : {"1 star: 1", "2 stars: 5", "3 stars: 9", "4 stars: 13", "5 stars: 17"})
    EXPECT_TRUE(all.has(bar)) << bar;
  Probe none{RatingHistogram({})};
  EXPECT_TRUE(none.has("5 stars: 0"));
  EXPECT_TRUE(none.text().contains("0 ratings"));
}

TEST(Stars, ThePickerTakesAClickAndNeverGivesHalfAStar) {
  Prop<HalfStars> rating;
  struct Row {
    Binding<HalfStars> rating;
    View body() const { return HalfStarPicker(rating); }
  };
  Probe picker{Row{rating.bind()}};
  picker.act("Rating", "raise");
  EXPECT_EQ(picker.find("Rating").value, "1 star");
  // Lowering from one star clears the rating instead of stopping at one or passing through a half.
  picker.act("Rating", "lower");
  EXPECT_EQ(*rating, std::nullopt);
  const Rect stepper = picker.place("Rating");
  // The place found is that of the stepper, so 12 to its left hits the last star.
  picker.click(Point{stepper.x - 12, stepper.y + stepper.h / 2});
  EXPECT_EQ(picker.find("Rating").value, "5 stars");
}

}  // namespace
}  // namespace app
