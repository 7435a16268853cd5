#pragma once
// Books and works under the mouse. Their drags have kinds of their own, so text from another program is never one.

#include <vector>

#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace app {

inline constexpr char bookDrag[] = "book", workDrag[] = "work";  // a work has no copy in the library

Drag dragOf(const core::Id& book, const Ids& selected = {});  // with the others, when it is among the selected
std::vector<core::Id> droppedIds(const Drop&);

}  // namespace app
