#pragma once
#include <functional>

#include "app/ui/library/work_search.h"

namespace app {

// A search field, and below it the first books found. For a section of a form.
struct WorkPicker {
  WorkSearch& search;
  std::function<void(const model::CatalogHit&)> choose;
  View body() const;
};

}  // namespace app
