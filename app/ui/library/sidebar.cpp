#include "app/ui/library/views.h"

namespace app {

// There may be thousands of authors, so their rows are made when they are in sight.
static View facets(const std::string& title, SidebarItem::Kind kind, const Prop<Browse::Facets>& all) {
  if (all->empty()) return {};
  return Section(title,
                 {Rows({all->size(), [kind, &all](std::size_t i) { return SidebarItem{kind, all.peek()[i].name}.id(); },
                        [&all](std::size_t i) {
                          const model::Facet& facet = all.peek()[i];
                          return HStack({Text(facet.name).lines(1), Spacer(),
                                         Text(std::to_string(facet.count))
                                             .font(Subheadline, Weight::regular)
                                             .color(QvlColor::inkSecondary)
                                             .equalDigits()
                                             .offset(8, 0)});  // in line with the numbers of other rows
                        }})});
}

static View smartShelf(LibraryModel& library, const model::SmartShelf& shelf) {
  const Action remove = [&library, id = shelf.id] { library.edits.deleteShelf(id); };
  return Row(SidebarItem{SidebarItem::shelf, shelf.id.text()}.id(), Label(shelf.name, "gearshape.2"))
      .contextMenu(Button(Label("Delete Shelf", "trash"), remove, ButtonRole::destructive))
      .action("Delete Shelf", remove);
}

View Sidebar::body() const {
  Browse& browse = library.browse;
  const View newShelf =
      Button(Label("New Smart Shelf…", "plus"), [&library = library] { library.edits.showNewShelf = true; })
          .buttonLook(PlainButton)
          .lines(1)
          .color(QvlColor::inkSecondary)
          .padding(Horizontal, 10)
          .limit({.min_h = 28});
  const Binding<std::string> selected{[&library = library] { return library.navigation.selection->id(); },
                                      [&library = library](const std::string& id) {
                                        if (const auto item = SidebarItem::of(id)) library.navigation.selection = *item;
                                      }};
  return List(selected,
              {Section("Library", {Row(SidebarItem{SidebarItem::library}.id(), Label("Books", "books.vertical")),
                                   Row(SidebarItem{SidebarItem::suggestions}.id(), Label("Suggestions", "sparkles"))}),
               Section("Smart Shelves",
                       {ForEach(*browse.shelves,
                                [this](const model::SmartShelf& shelf) { return smartShelf(library, shelf); }),
                        newShelf}),
               facets("Series", SidebarItem::series, browse.series),
               facets("Authors", SidebarItem::author, browse.authors),
               facets("Genres", SidebarItem::genre, browse.genres), facets("Tags", SidebarItem::tag, browse.tags)},
              {.sidebar = true})
      .pinned(Bottom, VStack({.gap = 0}, {Divider(), SyncStatusBar{library}}))
      .background(QvlColor::well);
}

}  // namespace app
