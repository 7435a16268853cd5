#pragma once
#include "app/ui/design/covers.h"

namespace app {

// What is shared: a link, a sentence, and a picture of 600 x 315 points made from them.
struct ShareCard {
  std::string kind;  // "Book club"
  std::string title, subtitle, address, message;
  bool operator==(const ShareCard&) const = default;
};
struct ShareArt {
  enum Kind : std::uint8_t { book, person, emblem } kind = book;
  std::optional<core::Id> book_id{}, work_id{};
  std::string name{}, detail{};  // title and author; name and handle; name and emoji
  std::uint32_t cloth = 0;       // of an emblem
  bool operator==(const ShareArt&) const = default;
};

View ShareCardImage(const ShareCard&, const ShareArt&, const Picture& cover);

// Opens a panel: copy the link, copy the text, save the picture, write an e-mail. The picture is drawn then.
struct RichShareButton {
  ShareCard card;
  ShareArt art;
  View label;
  View body() const;
};

}  // namespace app
