/*
 * Draws highlights as a lazy list of cards for the phone. The list makes a card for an index when
 * it is asked to, and sets a chapter's name above the first card of each run when the model is in
 * book order. A card holds a copy of its highlight and a pointer to the model, through which it
 * finds the source, toggles the favourite and gets the text to share. Opening a card pushes the
 * highlight's own screen on the phone's navigator.
 */
#include "app/ui/highlights/views.h"
#include "app/ui/phone/highlights/parts.h"
#include "app/ui/social/share_quote.h"

namespace app {
namespace {

using model::Highlight;

struct PhoneHighlightCard {
  // A pointer and not a reference: with a reference member the defaulted comparison below would be
  // deleted.
  HighlightsModel* model;
  Highlight highlight;
  bool showsBook;
  bool operator==(const PhoneHighlightCard&) const = default;

  View line() const {
    // Within a single book the cover and title would be the same on every card, so the line tells
    // about the highlight itself.
    if (!showsBook) return Text(highlightMetaLine(highlight, DateFrame::of(*model), false)).lines(2);
    const HighlightsModel::Source source = model->sourceOf(highlight);
    return HStack({HighlightCover(highlight, source, 18), Text(sourceLine(highlight, source)).lines(1)});
  }

  static View symbol(const char* name) { return Icon(name).frame(32 * textScale, 32 * textScale); }

  View star() const {
    return Button(highlight.favourite ? symbol("star.fill").color(QvlColor::accent) : symbol("star"),
                  [model = model, id = highlight.id] { model->toggleFavourite(id); })
        .label(highlight.favourite ? "Remove from Favourites" : "Add to Favourites");
  }

  View share() const {
    const View sign = symbol("square.and.arrow.up");
    // In static mode the sign stays for its looks, but without a menu.
    if (qvlStatic) return sign.silent();
    // The text is composed when something is shared or copied, not each time a card is drawn.
    const auto text = [model = model, highlight = highlight] { return model->copyText(highlight); };
    return Menu(sign, {ShareButton(Label("Share Text", "square.and.arrow.up"),
                                   [text] { return std::vector<Drag>{{.text = text()}}; }),
                       ShareToFeed(model->library, highlight),
                       Button(Label("Copy", "doc.on.doc"),
                              [text, &outside = model->library.surroundings.desktop] { outside.copy(text()); })})
        .label("Share");
  }

  View body() const {
    const Action open = [phone = model->library.navigation.phone, id = highlight.id] {
      phone->push(route::Highlight{id});
    };
    const bool hasPassage = !highlight.text.empty();  // else the note stands in its place
    // Without a passage there is no marked text whose colour could be named, so the value is left
    // empty.
    const View passage = Button(HighlightPassage(highlight, Body), open)
                             .value(hasPassage ? colourDisplayName(highlight.colour) + " highlight" : "");
    const View note =
        If(hasPassage && !highlight.note.value_or("").empty(), [this] { return HighlightNoteBox(*highlight.note); });
    const View footer =
        HStack({line().font(Caption).fillWidth(Leading), star(), share()}).color(QvlColor::inkSecondary);
    // The same action hangs on the passage, on the rest of the card and on a named action, so all
    // three ways lead to one screen. The star and the share sign are buttons of their own.
    return VStack({.gap = 12, .align = Leading}, {passage, note, footer})
        .buttonLook(PlainButton)
        .padding(Horizontal, 16)
        .padding(Top, 16)
        .padding(Bottom, 8)
        .with(qvlFill(QvlColor::surface, QvlShape::card))
        .onTap(open)
        .action("Open", open)
        .contextMenu(HighlightMenuItems(*model, highlight));
  }
};

}  // namespace

// The list may have become shorter before this is evaluated again.
View PhoneHighlightCards(HighlightsModel& model) {
  const HighlightsModel::Highlights& items = model.items;
  const bool showsBook = model.scope->kind != HighlightScope::book, hasChapters = model.isBookOrder();
  // An index beyond the end still needs an id, for which its own number serves.
  const auto id = [&items](std::size_t i) { return i < items.size() ? items[i].id.text() : std::to_string(i); };
  const auto make = [=, &model, &items](std::size_t i) -> View {
    if (i >= items.size()) return {};
    const View card = PhoneHighlightCard{&model, items[i], showsBook};
    const std::string chapter = highlightChapter(items[i]);
    // Compares with the item just before. Chapters A, A, B give a name above the first and third
    // cards; A, B, A gives three. The i > 0 keeps the first card from looking at items[-1].
    if (!hasChapters || (i > 0 && chapter == highlightChapter(items[i - 1]))) return card;
    return VStack({.gap = 12, .align = Leading},
                  {If(!chapter.empty(), [&] { return HighlightEyebrow(chapter).padding(Leading, 4); }), card})
        .padding(Top, i > 0 ? 12 : 0);
  };
  // In static mode three cards at most are made.
  return LazyList(12, {qvlStatic ? std::min<std::size_t>(items.size(), 3) : items.size(), id, make})
      .tag("highlight-cards");
}

}  // namespace app
