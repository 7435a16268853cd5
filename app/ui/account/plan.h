#pragma once
#include <optional>
#include <string>

#include "app/ui/library/model.h"
#include "core/interface/account.h"

namespace app {

std::optional<std::string> planFootnote(const model::PlanStatus&);  // too full, or how the plan goes on

struct StoragePlanSection {  // of the settings; only where there is a plan client
  LibraryModel& library;
  View body() const;
};

}  // namespace app
