/*
 * Picks what the inspector shows: the place's own view unless something is open on top, then the
 * form of the book being edited, and failing both an empty state worded by how many books are
 * selected.
 */
#include "app/ui/design/texts.h"
#include "app/ui/window/views.h"

namespace app {

bool hasInspector(const Navigation& navigation) { return navigation.top() || navigation.place().hasInspector(); }

View Inspector::body() const {
  if (const View own = library.navigation.top() ? View() : library.navigation.place().inspector()) return own;
  if (const std::shared_ptr<MetadataEditor> editor = library.editing.editor) return MetadataForm{library, editor};
  const std::size_t count = library.browse.selectedBooks->size();
  if (count < 2) return EmptyState("sidebar.trailing", "No selection", "Select a book to see and edit its details.");
  return EmptyState("books.vertical", counted(count, "book") + " selected");
}

}  // namespace app
