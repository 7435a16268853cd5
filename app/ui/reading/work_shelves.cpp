// Putting books and works on the reader's shelves: in menus, on their pages and in the inspector.
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace app {

// The lock is the fallback: an audience that is neither public_ nor followers gets it.
const char* audienceSymbol(model::Audience audience) {
  return audience == model::Audience::public_ ? "globe" : audience == model::Audience::followers ? "person.2" : "lock";
}

// A private shelf is the bare name, so a row without a symbol means private. For the others the
// icon's label says the audience in words, and combine() joins it with the name.
View CustomShelfRow(const model::MyShelf& shelf) {
  if (shelf.audience == model::Audience::private_) return Text(shelf.name);
  return HStack({.gap = 6}, {Text(shelf.name), Icon(audienceSymbol(shelf.audience), IconSize::small)
                                                   .color(QvlColor::inkSecondary)
                                                   .label(std::string(audience_label(shelf.audience)))})
      .combine();
}

// Each shelf with its check mark, and "New Shelf…". Nothing when there is neither.
static View shelfItems(const CustomShelvesModel& model, const std::function<bool(const std::string&)>& holds,
                       const std::function<void(const std::string&, bool present)>& set, const Action& newShelf) {
  Views items;
  for (const model::MyShelf& shelf : model.customShelves()) {
    // The name is copied because `shelf` belongs to the temporary list of this loop, while the
    // toggle calls `put` long after.
    const auto put = [set, name = shelf.name](bool present) { set(name, present); };
    // holds() is asked now and its answer kept, so `holds` may refer to locals of the caller. The
    // check mark changes when the items are built again.
    items.push_back(Toggle(shelf.name, {[on = holds(shelf.name)] { return on; }, put}));
  }
  if (model.canEditShelves() && !items.empty()) items.push_back(Divider());
  if (model.canEditShelves()) items.push_back(Button(Label("New Shelf…", "plus"), newShelf));
  return items.empty() ? View() : Group(std::move(items));
}

// `holds` captures by reference, as it is called only while the items are built. The other two run
// at a press and therefore own their copy of `books`. A shelf is checked only if allOnShelf() says
// so for the whole selection.
View AddToShelfMenu(LibraryModel& library, const Edits::Books& books) {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  const View items = shelfItems(
      shelves, [&](const std::string& name) { return shelves.allOnShelf(name, books); },
      [&library, books](const std::string& name, bool present) { library.edits.setCollection(name, books, present); },
      [&shelves, books] { shelves.newCustomShelfWith(books); });
  return If(items, [&] { return Menu(Label("Add to Shelf", "books.vertical"), items); });
}

// Works for a subject outside the library too, since changes go through the shelves model with the
// whole subject and not through library.edits with book ids. For a new shelf, `set` runs with the
// name that the shelf was given.
View WorkShelvesButton(LibraryModel& library, const PageSubject& subject) {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  const std::vector<std::string> member = shelves.shelvesOf(subject);
  const auto set = [&shelves, subject](const std::string& name, bool present) { shelves.set(name, subject, present); };
  const View items = shelfItems(
      shelves, [&](const std::string& name) { return std::ranges::count(member, name) > 0; }, set,
      [&shelves, set] { shelves.newCustomShelf([set](const std::string& name) { set(name, true); }); });
  if (!items) return {};
  // No shelf gives "Shelves", one gives its name, three give "3 Shelves".
  std::string title = member.empty()       ? "Shelves"
                      : member.size() == 1 ? member.front()
                                           : std::to_string(member.size()) + " Shelves";
  // Only the visible title is cut; the spoken label below still has the full names.
  if (constexpr std::size_t longest = 28; core::length(title) > longest)
    title = std::string(core::cut(title, longest)) + "…";
  return Menu(Label(title, member.empty() ? "books.vertical" : "books.vertical.fill"), items)
      .with(qvlPill())
      .fixed()
      .label(member.empty() ? "Add to a shelf" : "Shelves: " + core::joined(member))
      .tooltip("Your own shelves");
}

View InspectorShelvesSection(LibraryModel& library, const model::BookSummary& book) {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  const model::BookSummary* listed = library.browse.find(book.id);  // newer than the form's
  // Both branches are lvalues, so this refers to one of the lists without a copy. The form's own
  // list serves when browse doesn't find the book.
  const std::vector<std::string>& member = listed ? listed->collections : book.collections;
  Views rows;
  for (const model::MyShelf& shelf : shelves.customShelves()) {
    const Binding<bool> on{[isOn = std::ranges::count(member, shelf.name) > 0] { return isOn; },
                           [&library, id = book.id, name = shelf.name](bool present) {
                             library.edits.setCollection(name, {id}, present);
                           }};
    rows.push_back(Toggle(CustomShelfRow(shelf), on).id(shelf.name));
  }
  if (shelves.canEditShelves())
    rows.push_back(Button(Label("New Shelf…", "plus"), [&shelves, id = book.id] {
                     shelves.newCustomShelfWith({id});
                   }).buttonLook(BorderlessButton));
  // With no shelves and no client to make one, the whole section is left out, heading included.
  return rows.empty() ? View() : Section("Shelves", std::move(rows));
}

}  // namespace app
