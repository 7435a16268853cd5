#pragma once
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/base/error.h"
#include "core/model/refs.h"

namespace app {

// A title, sections that scroll, and buttons that stay below them.
View FormSheet(const std::string& title, Views sections, Views buttons);

View Remark(const std::string& text);  // small print within a section

// The first issue of that field, or nothing.
View IssueOf(const std::vector<core::FieldIssue>&, std::string_view field);

View AudiencePicker(Binding<std::optional<model::Audience>>);  // none: the reader's default

}  // namespace app
