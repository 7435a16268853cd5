#pragma once
#include "app/ui/social/work_model.h"

namespace app {

// A work's ratings and reviews as a sheet, for windows that open no pages.
struct WorkPageView {
  std::shared_ptr<WorkPageModel> page;
  std::string title;
  View body() const;
};

}  // namespace app
