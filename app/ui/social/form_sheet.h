#pragma once
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/model/refs.h"

namespace app {

// A title, sections that scroll, and buttons that stay below them.
View FormSheet(const std::string& title, Views sections, Views buttons);

View AudiencePicker(Binding<std::optional<model::Audience>>);  // none: the reader's default

}  // namespace app
