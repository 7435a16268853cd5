#include "app/ui/design/icons.h"

#include <algorithm>
#include <iterator>

namespace app {

struct Row {
  std::string_view symbol;
  view::IconDrawing drawing;
};
static constexpr Row rows[] = {
#include "icon_rows.inc"
};
static_assert(std::ranges::is_sorted(rows, {}, &Row::symbol), "icons.txt is sorted by name");

view::IconDrawing icon(std::string_view symbol) {
  const Row* found = std::ranges::lower_bound(rows, symbol, {}, &Row::symbol);
  return found != std::end(rows) && found->symbol == symbol ? found->drawing : view::IconDrawing();
}

std::vector<std::string_view> icons() {
  std::vector<std::string_view> names;
  for (const Row& row : rows) names.push_back(row.symbol);
  return names;
}

}  // namespace app
