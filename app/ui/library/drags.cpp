#include "app/ui/library/drags.h"

#include <ranges>

#include "core/base/words.h"

namespace app {

Drag dragOf(const core::Id& book, const Ids& selected) {
  if (!selected.contains(book.text())) return {.type = bookDrag, .text = book.text()};
  return {.type = bookDrag, .text = core::joined({selected.begin(), selected.end()}, " ")};
}

std::vector<core::Id> droppedIds(const Drop& drop) {
  std::vector<core::Id> ids;
  for (const auto word : std::views::split(drop.text, ' '))
    if (core::Id id = core::Id::parse(std::string_view(word.begin(), word.end()))) ids.push_back(std::move(id));
  return ids;
}

}  // namespace app
