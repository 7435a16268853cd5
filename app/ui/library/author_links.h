#pragma once
#include "app/ui/library/navigation.h"
#include "core/model/catalog/pages.h"

namespace app {

// "by A, B, and C", in the font around it. Each name leads to its author.
View AuthorLinks(Navigation&, const std::vector<std::string>& names, const std::vector<model::AuthorLink>& ids,
                 const std::string& prefix = "by");
std::optional<core::Id> authorID(const std::vector<model::AuthorLink>&, const std::string& name);

}  // namespace app
