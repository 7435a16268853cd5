// The books of one reading status.
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/library/cells.h"
#include "app/ui/phone/library.h"
#include "app/ui/phone/rows.h"
#include "app/ui/reading/views.h"
#include "core/base/words.h"
#include "view/touch.h"

namespace app {

using model::BoardCard;
using Status = ReadingBoardModel::Status;

static View progressOf(const BoardCard& card) {
  return If(card.percent, [&](int percent) { return ProgressLine{.percent = percent, .label = card.progress_label}; });
}

// The authors and the progress are left out when the card has none, so a row is as tall as what it
// has to say.
View ShelfCardRow(const BoardCard& card) {
  constexpr double cover = 56;
  const View lines =
      VStack({.gap = 4, .align = Leading},
             {Text(card.title).serif(Heading).color(QvlColor::ink),
              If(!card.authors.empty(),
                 [&] { return Text(core::joined(card.authors)).font(Subheadline).color(QvlColor::inkSecondary); }),
              If(card.percent, [&] { return progressOf(card).padding(Top, 4); })});
  return HStack({.gap = 12, .align = Top},
                {View(cardCover(card, cover)).frame(cover).silent(), lines.fillWidth(Leading)});
}

namespace {

// One row of the shelf with its menu and swipes. It compares by value, so a row whose card, board
// and shelf are the same counts as unchanged. The board is a pointer for that reason: a defaulted
// comparison is deleted for a class with a reference member.
struct Card {
  ReadingBoardModel* board;
  BoardCard card;
  Status status;  // of the shelf
  bool operator==(const Card&) const = default;

  // An empty status takes the book off its shelf; menu and swipe pass {} for that. The action
  // copies the board pointer and the id, so it does not need this Card to live on.
  Action moveTo(Status to) const {
    return [board = board, id = card.id, to] { board->move(id, to); };
  }
  Action open() const {
    return [board = board, card = card] { board->openCard(card); };
  }

  View menu() const {
    LibraryModel& library = board->library;
    Views moves, items{Button(Label("Open Book", "book"), open())};
    // The shelf the book is on is no target, nor is a column without a status. From the "read"
    // shelf, for example, the menu offers the other statuses only.
    for (const model::BoardColumn& column : model::reading_columns())
      if (column.status && column.status != status)
        moves.push_back(Button(std::string(model::reading_title(column.status)), moveTo(column.status)));
    items.push_back(Menu(Label("Move to", "arrow.right"), moves));
    items.push_back(GoToAuthors(library, card.authors, 1));
    if (card.in_library)
      items.push_back(
          Button(Label("Edit Details", "pencil"), [&library, id = card.id] { library.editing.editDetails(id); }));
    if (status)
      items.push_back(Group(
          {Divider(), Button(Label("Remove from Shelf", "bookmark.slash"), moveTo({}), ButtonRole::destructive)}));
    return Group(items);
  }

  View body() const {
    // The swipes follow the shelf: one for marking as read makes no sense on the "read" shelf, and
    // a book can be removed only where there is a status to clear.
    SwipeActions swipes;
    if (status != model::Shelf::read)
      swipes.leading.push_back(
          {"Mark as Read", "checkmark", moveTo(model::Shelf::read), ButtonRole::normal, QvlColor::accent});
    if (status) swipes.trailing.push_back({"Remove from Shelf", "bookmark.slash", moveTo({}), ButtonRole::destructive});
    return swipeable(menuWithPreview(listRow(ShelfCardRow(card), open()).label(accessibility_label(card)), menu(),
                                     MenuPreview(cardCover(card, 0), progressOf(card))),
                     swipes);
  }
};

struct ReadingShelf {
  ReadingBoardModel& board;
  Status status;

  View content() const {
    const auto column = std::ranges::find(*board.columns, status, &model::BoardColumn::status);
    // The test against end() must come first, as the column may not be there yet. A missing column
    // and an empty one are treated alike.
    if (column == board.columns->end() || column->cards.empty()) {
      // The order decides what the reader is told. A board that has loaded is truly empty here,
      // even if a later load failed; an error is shown only before the first success, and while
      // neither is known the page stays blank.
      if (board.isLoaded)
        return EmptyState("books.vertical", "Nothing on this shelf", "Set a book's status from its page.");
      if (board.errorMessage)
        return EmptyState("exclamationmark.triangle", "Couldn't load this shelf", **board.errorMessage);
      return Spacer();
    }
    // Cards are looked up anew by position at each call, because the shelf can shrink while the
    // list is still asking. If 5 cards become 4, index 4 gives null: its id falls back to "4" and
    // its row is empty.
    const auto card = [&board = board, at = std::size_t(column - board.columns->begin())](std::size_t i) {
      const std::vector<BoardCard>& cards = board.columns.peek()[at].cards;
      return i < cards.size() ? &cards[i] : nullptr;
    };
    return Scroll(LazyList(
        0, {column->cards.size(), [card](std::size_t i) { return card(i) ? card(i)->id.text() : std::to_string(i); },
            [card, board = &board, status = status](std::size_t i) {
              return If(card(i), [&](const BoardCard& one) { return Card{board, one, status}; });
            }}));
  }
  View body() const { return board.keepLoaded(ZStack({content()}).fill()); }
};

}  // namespace

View PhoneReadingShelf(LibraryModel& library, Status status) {
  return View(ReadingShelf{library.get<ReadingBoardModel>(), status}).title(std::string(model::reading_title(status)));
}

}  // namespace app
