#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/reading/views.h"

namespace app {

static View tile(LibraryModel& library, const std::string& shelf, const model::MyShelfWork& work, double width) {
  const auto authors = work.authors.empty() ? std::nullopt : std::optional(core::listed(work.authors));
  const ListedWork listed{.work = work.work_id,
                          .title = work.title,
                          .author = authors ? std::optional(work.authors.front()) : std::nullopt};
  const Action remove = [&library, shelf, subject = PageSubject{work.work_id, {}, work.title, work.authors}] {
    library.get<CustomShelvesModel>().set(shelf, subject, false);
  };
  return View(WorkTile{.navigation = library.navigation,
                       .work = listed,
                       .width = width,
                       .below = If(authors, [&] { return DetailText(authors).lines(1); }),
                       .spoken = *lineOf({work.title, authors}, ", ")})
      .contextMenu(Group(
          {Button(Label("Open Book", "book"), listed.opener(library.navigation)), GoToAuthors(library, work.authors, 2),
           Divider(), Button(Label("Remove from “" + shelf + "”", "minus.circle"), remove, ButtonRole::destructive)}));
}

View ShelfWorksSection::body() const {
  const auto works = std::make_shared<const CustomShelvesModel::Works>(*library.get<CustomShelvesModel>().shelfWorks);
  if (works->empty()) return {};
  const double width = qvlLargeText() ? 200 : compact ? 100 : 148;
  const Items tiles{works->size(), [works](std::size_t i) { return (*works)[i].work_id.text(); },
                    [works, width, &library = library, shelf = library.navigation.selection->name](std::size_t i) {
                      return tile(library, shelf, (*works)[i], width).fillWidth(Leading);
                    }};
  return VStack({.gap = 24, .align = Leading},
                {SectionHeader{.title = "Not in your library", .subtitle = counted(works->size(), "book")},
                 LazyGrid({.least = width, .gap = compact ? 16.0 : 24.0}, tiles)});
}

}  // namespace app
