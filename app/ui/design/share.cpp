/*
 * Turns something in the program into a card to share, and offers ways to send it. Pages and feed
 * items become a share object, the model makes card data of that, and shareCard gives it the form
 * that the views use. A button opens the panel if the card has a usable web link. The panel uses
 * one ShareCardImage both as its preview and as the picture it saves, so the two agree.
 */
#include "app/ui/design/share.h"

#include "app/ui/design/covers.h"
#include "app/ui/design/links.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/texts.h"
#include "core/base/files.h"
#include "core/base/text.h"
#include "core/model/catalog/series.h"
#include "core/model/timeline/feed.h"

namespace app {

ShareCard shareCard(const model::ShareCardData& data) {
  // Indexed by `data.kind`, so the order must be that of the model's kinds, and a new kind needs
  // its word at the same place or the read goes past the end.
  static constexpr const char* kinds[] = {"Book club", "Invitation", "Book", "Series", "Review", "List", "Reader"};
  return {kinds[data.kind], data.title, data.subtitle, data.url, data.message};
}

model::SharedSeries seriesShareObject(const model::SeriesPage& page) {
  // Without a known total it counts the entries at hand: a page with 12 entries says 12.
  model::SharedSeries series{page.id, page.name, {}, page.total.value_or(std::uint32_t(page.entries.size()))};
  for (const model::AuthorLink& author : page.author_links) series.authors.push_back(author.name);
  return series;
}

std::optional<model::ShareObject> feedShareObject(const model::FeedItem& item) {
  using namespace model;
  // A review can be shared even when the item has no work; its title is then empty. The excerpt is
  // left out for spoilers, so that it can't reach the card.
  if (const auto* review = std::get_if<ReviewedItem>(&item.kind))
    return SharedReview{review->review_id, item.actor.display_name, item.work ? item.work->title : "",
                        review->half_stars, review->spoiler ? std::nullopt : review->excerpt};
  // These kinds are shared as the book they are about, and need a work for it. Other kinds give
  // nothing, and so does a new one until it is listed here.
  const bool isOfWork = holds_alternative<RatedItem>(item.kind) || holds_alternative<ShelvedItem>(item.kind) ||
                        holds_alternative<QuotedItem>(item.kind) || holds_alternative<UnknownItem>(item.kind);
  if (!isOfWork || !item.work) return {};
  return SharedBook{item.work->id, item.work->title};
}

static constexpr Size cardSize{600, 315};

// The same in all themes and text sizes, since it leaves the program.
static constexpr Color ground = Color::hex(0xF7F5ED), ink = Color::hex(0x1F1C17), grey = Color::hex(0x615950),
                       clay = Color::hex(0xA64A29);

// A picture of the caller's own wins, then the cover, then the placeholder. The last two have the
// same size, so the texts don't move when the cover arrives. The shadow follows the clip, which
// would otherwise cut it off.
static View picture(const ShareArt& art, const Picture& cover) {
  if (art.other) return art.other;
  const View book = cover ? Image(cover, 166, 250) : View(CoverPlaceholder{art.title, art.author}).frame(166, 250);
  return book.clip(rounded(5)).shadow({.color = Black.opacity(0.25), .radius = 10, .y = 5});
}

// Uses `letters` throughout, so the reader's text size doesn't change the card. Inside the padding
// there are 536 by 251 points: the cover takes 166 by 250 and the gap 28, which leaves 342 for the
// texts. The Spacer pushes the footer to the bottom.
View ShareCardImage::body() const {
  const View footer = HStack({.gap = 6}, {Icon("books.vertical.fill").font(letters(13, Family::sans)),
                                          Text("Quarrendel").font(letters(15, Family::serif, Weight::semibold))});
  const View texts =
      VStack({.gap = 10, .align = Leading},
             {Text(core::upper(card.kind)).font(letters(13, Family::sans, Weight::semibold, 1.4)).color(clay),
              Text(card.title).font(letters(34, Family::serif, Weight::semibold)).color(ink).lines(3).shrink(0.6),
              Text(card.subtitle).font(letters(17, Family::sans)).color(grey).lines(2), Spacer(), footer.color(grey)});
  return HStack({.gap = 28}, {picture(art, cover), texts.padding(Vertical, 8).fill(Leading)})
      .padding(32)
      .frame(cardSize.w, cardSize.h)
      .background(ground);
}

// While it is open it wants the cover.
namespace {
// `address` is what webLink made of the card's address; copying and writing use this one.
// `failure` holds the message of the last attempt to save, empty when there is none.
struct Panel {
  ShareCard card;
  ShareArt art;
  std::string address;
  State<std::string> failure{};

  View body() const {
    // With a picture of the caller's own no cover is needed, so there is no store, hence no key,
    // and nothing is requested at the end.
    CoverStore* const store = art.other ? nullptr : covers.get();
    const std::optional<CoverKey> key = store ? store->keyOf(art.book, art.work) : std::nullopt;
    constexpr auto thumbnail = interface::CoverSize::thumbnail;
    const Picture cover = key ? store->slot(*key, thumbnail).picture.get() : nullptr;
    const View image = ShareCardImage{card, art, cover};
    const std::string text = card.message + "\n" + address;

    // Taken here and captured by value, because the actions run after body has returned. Without a
    // desktop the buttons aren't built, so the actions can use the pointer unchecked.
    Desktop* const outside = desktop;
    const Action close = dismiss;
    const auto item = [&](const char* title, const char* symbol, Action act) {
      return Button(Label(title, symbol).fillWidth(Leading), std::move(act)).buttonLook(ToolbarButton);
    };
    // Clears an old message before asking for a place. An empty path means there is nothing to
    // write. Unlike the other actions this one doesn't close the panel, so a failure can still be
    // shown in it.
    const auto save = [outside, image, failure = failure.bind()] {
      failure.set("");
      outside->saveFile({.title = "Save Picture", .endings = {"png"}, .name = "Quarrendel.png"},
                        [outside, image, failure](const std::string& path) {
                          if (path.empty()) return;
                          try {
                            core::write_file(path, outside->draw(image, cardSize, 2));
                          } catch (const core::Failure& error) {
                            failure.set("Couldn't save the picture: " + readable(error.error()));
                          }
                        });
    };
    // Half of 600 by 315 is 300 by 157.5, and the panel below is as wide.
    const View preview = image.scale(0.5).frame(cardSize.w / 2, cardSize.h / 2).clip(rounded(QvlRadius::m));
    const View panel =
        VStack({.gap = 4, .align = Leading},
               {preview.combine().role(Role::image).label(card.title).padding(Bottom, 8),
                If(outside,
                   [&] {
                     return Group({item("Copy Link", "link", [=, this] { outside->copy(address), close(); }),
                                   item("Copy Text", "doc.on.doc", [=] { outside->copy(text), close(); }),
                                   item("Save Picture…", "square.and.arrow.down", save),
                                   item("Write Email", "envelope",
                                        [=, this] { outside->openAddress(mailDraft(card.title, text)), close(); })});
                   }),
                If(!failure->empty(), [&] { return IssueLabel(failure).live(); })})
            .frame(cardSize.w / 2)
            .padding(16);
    if (!key) return panel;
    // Asks for the same key and size as the slot read above; with another size the preview
    // wouldn't get its picture.
    return panel.task(*key, [store, key = *key] { return store->want(key, thumbnail, 500); });
  }
};
}  // namespace

// Shows nothing when the address is no web link.
View SharePanel(ShareCard card, ShareArt art) {
  return If(webLink(card.address), [&](const std::string& address) { return Panel{card, art, address}; });
}

View RichShareButton::body() const {
  // The same test as in SharePanel, made earlier, so that no button opens an empty popover.
  if (!webLink(card.address)) return {};
  return Button(label, [this] { open = true; }).popover(open.bind(), [this] { return SharePanel(card, art); });
}

View ShareTool(const model::ShareObject& object, ShareArt art) {
  return View(RichShareButton{shareCard(model::share_card(object)), std::move(art),
                              Icon("square.and.arrow.up").label("Share")})
      .tooltip("Share");
}

}  // namespace app
