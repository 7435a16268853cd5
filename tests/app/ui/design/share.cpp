/*
 * Presses its way through the share sheet against a fake desktop, which records what was copied
 * and opened, and checks the card behind it. The other tests cover the picture's layout, the data
 * made from feed items and the case in which no button is offered.
 */
#include "app/ui/design/share.h"

#include <gtest/gtest.h>

#include "core/model/timeline/feed.h"
#include "view/desktop.h"
#include "view/probe.h"

namespace app {

TEST(Share, ThePanelPassesOnTheLinkTheTextAndThePicture) {
  FakeDesktop outside;
  const ShareCard card{"Book", "Winter Light", "by Ann Lee", "https://example.org/works/1", "Read this!"};
  Probe page{View(RichShareButton{card, {.title = "Winter Light"}}).environment(desktop, &outside)};
  page.press("Share").sheet().press("Copy Link");
  EXPECT_EQ(outside.copied, card.address);
  EXPECT_FALSE(page.hasSheet());
  page.press("Share").sheet().press("Copy Text");
  EXPECT_EQ(outside.copied, "Read this!\nhttps://example.org/works/1");
  page.press("Share").sheet().press("Write Email");
  EXPECT_EQ(outside.asked.back(),
            "open mailto:?subject=Winter%20Light&body=Read%20this!%0Ahttps://example.org/works/1");
  // Writing to this path is expected to fail, and the sheet must then stay open to give the
  // reason.
  outside.files = {"/nowhere/card.png"};
  page.press("Share").sheet().press("Save Picture…");
  EXPECT_TRUE(page.sheet().text().contains("Couldn't save the picture"));
}

TEST(Share, ThePictureIsTheSameForAllTextSizes) {
  const View image = ShareCardImage{{.title = "Winter Light"}, {}};
  // Doubling the text scale of the surroundings must not widen the title in the picture.
  Probe usual{image}, large{image.environment(textScale, 2)};
  EXPECT_EQ(large.place("Winter Light").w, usual.place("Winter Light").w);
}

TEST(Share, AReviewThatIsASpoilerIsSharedWithoutItsWords) {
  model::FeedItem item{.actor = {"ann", "Ann"}, .work = {{{}, "Emma"}}};
  const auto said = [&](bool spoiler) {
    item.kind = model::ReviewedItem{.spoiler = spoiler, .excerpt = "She marries him."};
    const model::ShareCardData card = model::share_card(*feedShareObject(item));
    // The three texts are joined so that the excerpt is found in whichever of them it lands.
    return card.subtitle + card.description + card.message;
  };
  EXPECT_TRUE(said(false).contains("marries"));
  EXPECT_FALSE(said(true).contains("marries"));
  item.kind = model::ClubPickItem{};
  EXPECT_FALSE(feedShareObject(item));
}

TEST(Share, WithoutAnAddressThereIsNoButton) {
  // "works/1" has no scheme or host, so there is nothing to share.
  Probe page{RichShareButton{{.title = "Winter Light", .address = "works/1"}, {}}};
  EXPECT_FALSE(page.has("Share"));
}

}  // namespace app
