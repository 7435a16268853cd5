/*
 * Lays out an author's bibliography as one block per group: a ruled header, with a link if the
 * group is a series, above a lazy grid of work tiles. Bibliography() walks the groups, groupView()
 * prepares a shared copy of each for the grid, and item() turns one entry into a tile when the
 * grid asks for it.
 */
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/library/work_tile.h"
#include "core/base/words.h"

namespace app {

static View item(Navigation& navigation, const model::BibliographyEntry& entry, const std::string& author,
                 bool inSeries, double width) {
  const ListedWork work{entry.work_id, entry.library_book_id, entry.title, author, entry.status};
  auto position = entry.position_label;
  // The catalog's own label wins over the bare index; an index of 3 without a label reads "Book
  // 3". Outside a series the position is dropped below, and the year stands alone.
  if (!position && entry.series_index) position = "Book " + core::number_text(*entry.series_index);
  const auto detail = lineOf({inSeries ? position : std::nullopt, entry.year});
  // The title is always part of the spoken line, so that can be dereferenced, while `detail` may
  // be empty. A pending entry counts as awaiting details just while neither position nor year is
  // there to show.
  return View(WorkTile{.navigation = navigation,
                       .work = work,
                       .width = width,
                       .below = DetailText(detail),
                       .spoken = *lineOf({entry.title, detail, work.status()}, ", "),
                       .awaitsDetails = entry.pending && !detail})
      .value(entry.summary.value_or(""))
      .tooltip(entry.summary.value_or(""))
      .fillWidth(Leading);
}

static View groupView(Navigation& navigation, const model::BibliographyGroup& group, const std::string& author,
                      bool wide) {
  const View link = If(group.series_id, [&] {
    return ChevronLink("Series",
                       [&navigation, name = group.title, id = group.series_id] { navigation.openSeries(name, id); })
        .font(Caption, Weight::medium)
        .label("Open the series " + group.title);
  });
  const View header = HStack({.gap = 8, .align = Baseline},
                             {TitleText(group.title).heading(),
                              DetailText(core::counted(group.entries.size(), "book")).fixed(), Spacer(), link});
  // One width serves both the tile and the grid's least column, so a tile fits its column.
  const double width = (wide ? 120 : 100) * letterGrowth(1.15);
  // The grid makes its tiles later, when the caller's group may be gone. Both functions below
  // share this one copy, so ids and tiles come from the same entries.
  const auto kept = std::make_shared<const model::BibliographyGroup>(group);
  const Items tiles{group.entries.size(), [kept](std::size_t i) { return kept->entries[i].work_id.text(); },
                    [&navigation, kept, author, width](std::size_t i) {
                      return item(navigation, kept->entries[i], author, kept->is_series, width);
                    }};
  // A group without a series has no id of its own and is told apart by its title.
  return VStack({.gap = 16, .align = Leading},
                {header.padding(Bottom, 4).with(qvlRule()),
                 LazyGrid({.least = width, .gap = wide ? 24.0 : 16.0, .row_gap = 24, .stretch = false}, tiles)})
      .id(group.series_id ? group.series_id->text() : group.title);
}

View Bibliography(Navigation& navigation, const std::vector<model::BibliographyGroup>& groups,
                  const std::string& author, bool wide) {
  SectionHeader header{.title = "Bibliography"};
  if (groups.size() > 1) header.subtitle = "By series, then the other books";
  return VStack({.gap = 32, .align = Leading}, {header, ForEach(groups, [&](const model::BibliographyGroup& group) {
                                                  return groupView(navigation, group, author, wide);
                                                })});
}

}  // namespace app
