/*
 * Shows the works on the selected shelf that stand under “Not in your library”, as a grid of book
 * tiles. Each tile opens the work's page, and its menu can take the work off the shelf. With no
 * such works the whole section is left out.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/reading/views.h"

namespace app {

// It looks as the books of the shelf do.
static View cell(LibraryModel& library, const std::string& shelf, const model::MyShelfWork& work) {
  // The grid cell draws a book, so title and authors are put into an otherwise empty one; the
  // work's id goes beside it.
  model::BookSummary shown;
  shown.metadata.title = work.title;
  for (const std::string& author : work.authors) shown.metadata.authors.push_back({author, {}});
  const Action open = [&library, work] { library.navigation.openWork(work.work_id, work.title); };
  const Action remove = [&library, shelf, work] {
    // The subject names no book, so set() takes the path by work.
    library.get<CustomShelvesModel>().set(shelf, {work.work_id, {}, work.title, work.authors}, false);
  };
  return Button(BookGridCell{.book = shown, .work = work.work_id}, open)
      .buttonLook(PlainButton)
      .hint("Opens the book")
      .contextMenu(
          Group({Button(Label("Open Book", "book"), open), GoToAuthors(library, work.authors, 2), Divider(),
                 Button(Label("Remove from “" + shelf + "”", "minus.circle"), remove, ButtonRole::destructive)}));
}

View ShelfWorksSection::body() const {
  // The tiles are made by index, so both functions share one copy that a later change of
  // shelfWorks can't shorten.
  const auto works = std::make_shared<const CustomShelvesModel::Works>(*library.get<CustomShelvesModel>().shelfWorks);
  if (works->empty()) return {};
  const double width = qvlLargeText() ? 200 : compact ? 100 : 148;
  const Items tiles{works->size(), [works](std::size_t i) { return (*works)[i].work_id.text(); },
                    [works, &library = library, shelf = library.navigation.selection->name](std::size_t i) {
                      return cell(library, shelf, (*works)[i]);
                    }};
  return VStack({.gap = 24, .align = Leading},
                {SectionHeader{.title = "Not in your library", .subtitle = counted(works->size(), "book")},
                 LazyGrid({.least = width, .gap = compact ? 16.0 : 24.0}, tiles)});
}

}  // namespace app
