/*
 * Builds the sidebar from the lists in Browse and ties it to Navigation's `selection`. Row ids are
 * the link between them: SidebarItem::id writes each one, and the selection and the menu read it
 * back with SidebarItem::of. A row whose id were made in another way could be neither opened nor
 * given its menu.
 */
#include <algorithm>

#include "app/ui/library/views.h"

namespace app {

// There may be thousands of authors, so their rows are made when they are in sight.
static View facets(const std::string& title, SidebarItem::Kind kind, const Prop<Browse::Facets>& all) {
  // Without values the heading goes as well.
  if (all->empty()) return {};
  // The functions keep a reference to `all` and look up row i when they are called. It must
  // therefore outlive the view, and i must be within the list as it is by then.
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

// Looks at the first of the rows alone, and gives a menu to smart shelves only. The test for no
// rows comes first, as there is nothing to dereference then.
static View menuOf(LibraryModel& library, const Ids& rows) {
  const auto item = rows.empty() ? std::nullopt : SidebarItem::of(*rows.begin());
  if (!item || item->kind != SidebarItem::shelf) return {};
  // The id is parsed now and kept by value, so the button deletes this shelf whatever is selected
  // later.
  return Button(
      Label("Delete Shelf", "trash"), [&library, id = core::Id::parse(item->name)] { library.edits.deleteShelf(id); },
      ButtonRole::destructive);
}

View Sidebar::body() const {
  Browse& browse = library.browse;
  // Grows with the text but never shrinks below 18: a scale of 0.8 gives 18, and 1.5 gives 27,
  // which makes the button below at least 37 high.
  const double icon = 18 * std::max(1.0, textScale.get());  // as in the rows above it
  const View newShelf = Button(HStack({Icon("plus").frame(icon, icon).silent(), Text("New Smart Shelf…").lines(1)}),
                               [&library = library] { library.edits.showNewShelf = true; })
                            .buttonLook(PlainButton)
                            .color(QvlColor::inkSecondary)
                            .padding(Horizontal, 10)
                            .limit({.min_h = icon + 10});
  // An id that can't be split is ignored and the selection stays. This sets `selection` without
  // `goTo`, so nothing here closes pages or empties the search.
  const Binding<std::string> selected{[&library = library] { return library.navigation.selection->id(); },
                                      [&library = library](const std::string& id) {
                                        if (const auto item = SidebarItem::of(id)) library.navigation.selection = *item;
                                      }};
  // "Smart Shelves" stays even without a shelf, since the button for a new one stands in it. The
  // four sections after it come and go with their values.
  return List(selected,
              {Section("Library", {Row(SidebarItem{SidebarItem::library}.id(), Label("Books", "books.vertical")),
                                   Row(SidebarItem{SidebarItem::suggestions}.id(), Label("Suggestions", "sparkles"))}),
               Section("Smart Shelves", {ForEach(*browse.shelves,
                                                 [](const model::SmartShelf& shelf) {
                                                   // The id and not the name goes into the row, so
                                                   // shelves of the same name stay apart, and the menu
                                                   // can delete by it.
                                                   return Row(SidebarItem{SidebarItem::shelf, shelf.id.text()}.id(),
                                                              Label(shelf.name, "gearshape.2"));
                                                 }),
                                         newShelf}),
               facets("Series", SidebarItem::series, browse.series),
               facets("Authors", SidebarItem::author, browse.authors),
               facets("Genres", SidebarItem::genre, browse.genres), facets("Tags", SidebarItem::tag, browse.tags)},
              {.menu = [&library = library](const Ids& rows) { return menuOf(library, rows); }, .sidebar = true})
      .label("Sidebar")
      .pinned(Bottom, VStack({.gap = 0}, {Divider(), library.hooks.notice, SyncStatusBar{library}}))
      .background(QvlColor::well);
}

}  // namespace app
