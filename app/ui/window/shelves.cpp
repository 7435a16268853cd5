/*
 * Puts the reader's own shelves into the sidebar and shows the books and works on the chosen one.
 * Shelves answers for the rows, menu, tools, scope and content, and goes by a shelf's name
 * throughout. Each row also takes dropped books and adds them to its shelf's collection.
 */
#include "app/ui/library/cells.h"
#include "app/ui/library/drags.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"

namespace app {
namespace {

struct ShelfRow {
  LibraryModel& library;
  std::string id;
  model::MyShelf shelf;
  State<bool> targeted{false};

  View body() const {
    const auto put = [this](const Drop& drop) {
      // A drop that yields no book ids changes nothing, and false is returned for it.
      const Edits::Books books = droppedIds(drop);
      if (!books.empty()) library.edits.setCollection(shelf.name, books, true);
      return !books.empty();
    };
    return Row(id, SidebarLabel(Icon("books.vertical"), CustomShelfRow(shelf)), int(shelf.count))
        .border(targeted ? QvlColor::accent : Clear, 2, rounded(6))
        .onDrop({bookDrag}, put, targeted.bind());
  }
};

struct Shelves final : BookPlace {
  explicit Shelves(LibraryModel& library) : BookPlace(library, SidebarItem::collection, "Shelves") {}
  CustomShelvesModel& shelves() { return library.get<CustomShelvesModel>(); }

  View rows() override {
    Views all;
    for (const model::MyShelf& shelf : shelves().customShelves())
      all.push_back(View(ShelfRow{library, rowId(shelf.name), shelf}).id(rowId(shelf.name)));
    // The button for a new shelf stands after the shelves, and only if they can be edited. With
    // neither, the result is an empty view and not an empty group.
    if (shelves().canEditShelves()) all.push_back(NewRowButton("New Shelf…", [this] { shelves().newCustomShelf(); }));
    return all.empty() ? View() : Group(std::move(all));
  }
  View menu(const std::string& name) override {
    if (!shelves().canEditShelves()) return {};
    return Group(
        {Button(Label("Shelf Settings…", "slider.horizontal.3"), [this, name] { shelves().editCustomShelf(name); }),
         Button(
             Label("Delete Shelf…", "trash"), [this, name] { shelves().shelfPendingDeletion = name; },
             ButtonRole::destructive)});
  }
  View tools(const std::string& name) override {
    // The tools ask whether the name is a custom shelf, while the menu asks whether shelves can be
    // edited at all.
    if (!shelves().customShelf(name)) return {};
    return Button(Icon("slider.horizontal.3"), [this, name] { shelves().editCustomShelf(name); })
        .label("Shelf Settings")
        .tooltip("Shelf Settings");
  }
  std::optional<model::BrowseScope> scope(const std::string& name) const override {
    return model::BrowseScope{model::BrowseScope::collection, name};
  }

  // Among covers the works stand in the same scroll as the books.
  View content(const std::string& name) override {
    const Browse& browse = library.browse;
    const bool hasBooks = !browse.books->empty(), hasWorks = !shelves().shelfWorks->empty();
    // Works alone fill the page, but only once loading has ended, since until then books may still
    // come.
    if (hasWorks && !hasBooks && !browse.isLoading)
      return Scroll(View(ShelfWorksSection{library})
                        .limit({.max_w = QvlTokens::pageWidth})
                        .fillWidth()
                        .padding(Horizontal, QvlSpace::pageWide)
                        .padding(Vertical, 32));
    // Only for the table, because the covers page adds the same section to its own scroll and the
    // works would stand there twice.
    const bool below = hasWorks && hasBooks && browse.layout == Browse::Layout::table;
    return VStack(
        {.gap = 0},
        {BookPlace::content(name).fill(), If(below, [&] {
           return Group({Divider(), Scroll(View(ShelfWorksSection{library, true}).padding(24)).frame(Ideal, 320)});
         })});
  }
  View empty() override {
    // While works are still awaited the space stays blank, so the shelf isn't called empty too
    // early.
    if (shelves().awaitsWorks) return Spacer();
    return EmptyState("books.vertical", "Nothing on this shelf yet",
                      "Add books from a book's menu or its page, or drag them onto the shelf in the sidebar.");
  }
};

}  // namespace

std::unique_ptr<Place> collectionsPlace(LibraryModel& library) { return std::make_unique<Shelves>(library); }

}  // namespace app
