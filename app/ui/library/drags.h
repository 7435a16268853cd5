#pragma once
// Books and works under the mouse. Their drags have kinds of their own, so text from another program is never one.

#include <vector>

#include "app/ui/design/covers.h"
#include "app/ui/library/model.h"

namespace app {

inline constexpr char bookDrag[] = "book", workDrag[] = "work";  // a work has no copy in the library

Drag dragOf(const LibraryModel&, const model::BookSummary&);  // with the others, when it is among the selected
View DragPicture(const LibraryModel&, BookCover, const std::string& line);  // small: what can take it stays in sight
std::vector<core::Id> droppedIds(const Drop&);

}  // namespace app
