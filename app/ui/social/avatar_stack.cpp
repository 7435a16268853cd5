/*
 * Overlaps up to five avatars by a quarter of their size, 6 at size 24, each with a border in the
 * surface colour to set it off from its neighbour.
 */
#include "app/ui/social/avatar_stack.h"

#include <ranges>

#include "app/ui/design/avatars.h"

namespace app {

View AvatarStack(const std::vector<model::ProfileSummary>& people, double size) {
  if (people.empty()) return {};
  const auto face = [size](const model::ProfileSummary& person) {
    return View(AvatarView{person.display_name, person.handle, size}).border(QvlColor::surface, 2, circle());
  };
  return HStack({.gap = -size / 4}, {ForEach(people | std::views::take(5), face)}).fixed().silent();
}

}  // namespace app
