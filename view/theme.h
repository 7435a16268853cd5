#pragma once
// Which trees have to be painted again when the theme changes.

#include <functional>

#include "view/style.h"

namespace view {

void watchTheme(const void* owner, std::function<void()>);
void unwatchTheme(const void* owner);

}  // namespace view
