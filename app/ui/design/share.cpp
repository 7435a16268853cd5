#include "app/ui/design/share.h"

#include "app/ui/design/covers.h"
#include "app/ui/design/links.h"
#include "app/ui/design/placeholder.h"
#include "core/base/files.h"
#include "core/base/text.h"

namespace app {

static constexpr Size cardSize{600, 315};

// The same in all themes and text sizes, since it leaves the program.
static constexpr Color ground = Color::hex(0xF7F5ED), ink = Color::hex(0x1F1C17), grey = Color::hex(0x615950),
                       clay = Color::hex(0xA64A29);
static Font letters(double size, Family family, Weight weight = Weight::regular, double tracking = 0) {
  return qvlFixed({.size = size, .weight = weight, .family = family, .tracking = tracking});
}

static View picture(const ShareArt& art, const Picture& cover) {
  if (art.other) return art.other;
  const View book = cover ? Image(cover, 166, 250) : View(CoverPlaceholder{art.title, art.author}).frame(166, 250);
  return book.clip(rounded(5)).shadow({.color = Black.opacity(0.25), .radius = 10, .y = 5});
}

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
struct SharePanel {
  ShareCard card;
  ShareArt art;
  std::string address;
  State<std::string> failure{};

  View body() const {
    CoverStore* const store = art.other ? nullptr : covers.get();
    const std::optional<core::Id> id = art.book || !art.work || !store ? art.book : store->bookOf(*art.work);
    constexpr auto thumbnail = interface::CoverSize::thumbnail;
    const Picture cover = store && id ? store->slot(*id, thumbnail).picture.get() : nullptr;
    const View image = ShareCardImage{card, art, cover};
    const std::string text = card.message + "\n" + address;

    Desktop* const outside = desktop;
    const Action close = dismiss;
    const auto item = [&](const char* title, const char* symbol, Action act) {
      return Button(Label(title, symbol).fillWidth(Leading), std::move(act)).buttonLook(ToolbarButton);
    };
    const auto save = [outside, image, failure = failure.bind()] {
      failure.set("");
      outside->saveFile({.title = "Save Picture", .endings = {"png"}, .name = "Quarrendel.png"},
                        [outside, image, failure](const std::string& path) {
                          if (path.empty()) return;
                          try {
                            core::write_file(path, outside->draw(image, cardSize, 2));
                          } catch (const core::Failure& error) {
                            failure.set("Couldn't save the picture: " + error.error().message);
                          }
                        });
    };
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
                If(!failure->empty(),
                   [&] { return Text(failure).font(Caption).color(QvlColor::red).fixed(false, true).live(); })})
            .frame(cardSize.w / 2)
            .padding(16);
    if (!store || !id) return panel;
    return panel.task(*id, [store, id = *id] { return store->want(id, thumbnail, 500); });
  }
};

View RichShareButton::body() const {
  const auto address = webLink(card.address);
  if (!address) return {};
  return Button(label, [this] { open = true; }).popover(open.bind(), [this, address = *address] {
    return SharePanel{card, art, address};
  });
}

}  // namespace app
