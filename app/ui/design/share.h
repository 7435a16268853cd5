#pragma once
#include "app/ui/design/tokens.h"
#include "core/model/social/share_card.h"

namespace model {
struct FeedItem;
struct SeriesPage;
}  // namespace model

namespace app {

// What is shared: a link, a sentence, and a picture of 600 x 315 points made from them.
struct ShareCard {
  std::string kind;  // "Book club"
  std::string title, subtitle, address, message;
};
ShareCard shareCard(const model::ShareCardData&);

model::SharedSeries seriesShareObject(const model::SeriesPage&);
std::optional<model::ShareObject> feedShareObject(const model::FeedItem&);  // none of what is about a club

struct ShareArt {
  std::optional<core::Id> book{}, work{};  // a cover; `book` wins
  std::string title{};
  std::optional<std::string> author{};
  View other{};  // in place of a cover: an emblem or a reader's picture, 190 points wide
};

struct ShareCardImage {
  ShareCard card;
  ShareArt art;
  Picture cover{};
  View body() const;
};

// Opens a panel: copy the link, copy the text, save the picture, write an e-mail. The picture is drawn then. Nothing
// is shown for an address that is none.
struct RichShareButton {
  ShareCard card;
  ShareArt art;
  View label = Label("Share", "square.and.arrow.up");
  State<bool> open{false};
  View body() const;
};

View SharePanel(ShareCard, ShareArt);  // that panel, for a popover of one's own

// The button for a toolbar.
View ShareTool(const model::ShareObject&, ShareArt);

}  // namespace app
