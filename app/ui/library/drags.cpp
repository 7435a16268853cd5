/*
 * Turns books into something that can be dragged and reads them back on the drop. The ids travel
 * as one text with spaces between them, so dragOf() and droppedIds() must agree on that form.
 */
#include "app/ui/library/drags.h"

#include <ranges>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/base/words.h"

namespace app {

View DragPicture(const LibraryModel& library, BookCover cover, const std::string& line) {
  const View lines = VStack({.gap = 2, .align = Leading},
                            {Text(cover.title).font(Callout, Weight::semibold).color(QvlColor::ink),
                             If(!line.empty(), [&] { return Text(line).font(Caption).color(QvlColor::inkSecondary); })})
                         .lines(1);
  // The title stands beside the small cover, so the cover does not repeat it.
  cover.width = 32, cover.showsTitle = false;
  return HStack({.gap = 10}, {View(cover).frame(cover.width), lines})
      .padding(8)
      .frame(240, Ideal, Leading)
      .background(QvlColor::surface, QvlShape::chip)
      .shadow({.color = Black.opacity(0.25)})
      .rotation(-2)
      .padding(14)                                 // for the shadow
      .environment(covers, library.covers.get());  // it is drawn outside of the window
}

Drag dragOf(const LibraryModel& library, const model::BookSummary& book) {
  const Ids& selected = library.browse.selectedBooks.peek();
  // A book outside the selection is dragged alone, and the selection stays out of it. With three
  // selected and one of them grabbed, all three ids go along and the picture counts 2 others.
  const bool takesAll = selected.size() > 1 && selected.contains(book.id.text());
  return {.type = bookDrag,
          .text = takesAll ? core::joined({selected.begin(), selected.end()}, " ") : book.id.text(),
          .picture = DragPicture(library, {.book = book.id, .title = displayTitle(book), .author = firstAuthor(book)},
                                 takesAll ? "and " + counted(selected.size() - 1, "other book") : authorLine(book))};
}

std::vector<core::Id> droppedIds(const Drop& drop) {
  std::vector<core::Id> ids;
  // A word that is no valid id is passed over, so the result may be shorter than the text, or
  // empty.
  for (const auto word : std::views::split(drop.text, ' '))
    if (core::Id id = core::Id::parse(std::string_view(word.begin(), word.end()))) ids.push_back(std::move(id));
  return ids;
}

}  // namespace app
