/*
 * Draws one card of the reading board and turns what is done to it into calls on the board model.
 * Opening and moving are each defined once and shared by pointer, menu and accessibility actions;
 * keys open the same way but move by one column through `step`. After a move the board names the
 * card in `landed`, which lights the ring and, after a move by keys, brings the focus back to it.
 */
#include <algorithm>

#include "app/ui/library/cells.h"
#include "app/ui/library/drags.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/reading/views.h"
#include "core/base/words.h"

namespace app {

using model::BoardCard;

// Only a card in the library passes its id as a book. Others are known by their work alone, so
// their id must not be taken for that of a copy.
BookCover cardCover(const BoardCard& card, double width) {
  return {.book = card.in_library ? std::optional(card.id) : std::nullopt,
          .work = card.work_id,
          .title = card.title,
          .author = card.authors.empty() ? std::nullopt : std::optional(card.authors.front()),
          .width = width};
}

View cardThumbnail(const BoardCard& card, double width) {
  BookCover cover = cardCover(card, width);
  // The card prints the title beside the cover, so the cover need not repeat it.
  cover.showsTitle = false;
  return View(cover).frame(width);
}

static View titleOf(const BoardCard& card) {
  return Text(card.title).font(Callout, Weight::semibold).color(QvlColor::ink);
}

static View readingBar(int percent) {
  // Capped at 100 so the fill cannot outgrow its track. With 45 percent on a track 200 wide, the
  // part is 0.45 and the fill 90 wide.
  return Geometry([part = std::min(percent, 100) / 100.0](Size size) {
           return Filled(capsule(), QvlColor::accent).frame(size.w * part, size.h);
         })
      .background(QvlColor::rule, capsule())
      .frame(Ideal, 4);
}

static View face(const BoardCard& card) {
  const View lines = VStack(
      {.gap = 4, .align = Leading},
      {titleOf(card).lines(2),
       If(!card.authors.empty(), [&] { return DetailText(core::joined(card.authors)).lines(1); }),
       If(card.percent, readingBar), If(lineOf({card.progress_label, card.source_name}), [](const std::string& line) {
         return Text(line).font(Caption2).color(QvlColor::inkSecondary);
       })});
  return HStack({.gap = 10, .align = Top}, {cardThumbnail(card, 40), lines.fillWidth(Leading)})
      .padding(8)
      .background(QvlColor::surface, QvlShape::chip)
      .border(QvlColor::rule, 1, QvlShape::chip);
}

View ReadingCardView::body() const {
  const ReadingBoardModel::Landed& newest = board->landed;
  const bool landed = newest.card == card.id;
  // The action holds its own copy of the card, so it does not depend on this view still being
  // there.
  const Action open = [board = board, card = card] { board->openCard(card); };

  // The ring stays in place and only its opacity changes, which lets it fade. Landing wins over
  // focus: it appears within 0.1 at 0.9 and takes 0.6 to fade to 0.6 if focused, or else to
  // nothing.
  const View ring = Filled(QvlShape::chip, Clear)
                        .border(QvlColor::accent, 2, QvlShape::chip)
                        .opacity(landed    ? 0.9
                                 : focused ? 0.6
                                           : 0)
                        .animate(easeOut(landed ? 0.1 : 0.6), landed);
  View shown = face(card)
                   .overlay(ring, Center, false)
                   .shadow({.color = QvlColor::accent.opacity(landed ? 0.35 : 0), .radius = 8, .y = 0})
                   .combine()
                   .label(accessibility_label(card))
                   .action("Open Book", open);
  // Caps the named actions at three: a card with five authors gets them for the first three, and
  // one without authors gets none.
  for (std::size_t i = 0; i < std::min<std::size_t>(card.authors.size(), 3); ++i)
    shown = shown.action("Go to " + card.authors[i],
                         [board = board, name = card.authors[i]] { board->library.navigation.openAuthor(name, {}); });
  Views moves;
  for (const model::BoardColumn& column : model::reading_columns()) {
    // The card's own column is no target, since a move there would be left alone.
    if (column.status == card.status) continue;
    const std::string title(model::reading_title(column.status));
    const Action move = [board = board, id = card.id, to = column.status] { board->move(id, to); };
    moves.push_back(Button(title, move));
    shown = shown.action("Move to " + title, move);
  }

  return shown
      .drag([this] {
        // The text carries just an id, so the drag's type has to tell whether it names a book or a
        // work.
        return Drag{.type = card.in_library ? bookDrag : workDrag,
                    .text = card.id.text(),
                    .picture = DragPicture(board->library, cardCover(card, 0),
                                           card.authors.empty() ? std::string() : card.authors.front())};
      })
      .onDoubleTap(open)
      .contextMenu(Group({Button(Label("Open Book", "book"), open), GoToAuthors(board->library, card.authors),
                          Menu("Move to", moves)}))
      .focusable()
      .focus(focused.bind())
      .onKey([this, open](const KeyPress& key) {
        if (key.key == "Return" && !key.modifiers) {
          open();
          return true;
        }
        // False hands the key on; only Ctrl with Left or Right is taken here.
        if (!(key.modifiers & Ctrl) || (key.key != "Left" && key.key != "Right")) return false;
        board->step(card.id, key.key == "Left" ? -1 : 1);
        return true;
      })
      .task(landed && newest.takesFocus, [this, takes = landed && newest.takesFocus] {
        // The task also runs when its value falls back to false. Doing nothing then leaves the
        // focus where it is as the highlight ends.
        if (takes) focused = true;
      });
}

}  // namespace app
