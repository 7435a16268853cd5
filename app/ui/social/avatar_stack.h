#pragma once
#include <vector>

#include "app/ui/design/tokens.h"
#include "core/model/refs.h"

namespace app {

// The faces of the first five, each a little over the one before. It is not spoken: a line beside it names them.
View AvatarStack(const std::vector<model::ProfileSummary>& people, double size = 24);

}  // namespace app
