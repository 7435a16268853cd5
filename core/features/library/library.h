#pragma once
#include <filesystem>
#include <optional>
#include <vector>

#include "core/model/library/browse.h"
#include "core/model/library/lists.h"
#include "core/service/account.h"

namespace features {

// Throws "That book isn't in your library."
model::BookSummary library_book(const service::Account& account, const core::Id& id);

std::vector<model::BookSummary> browse(const service::Account& account, const model::BrowseScope& scope,
                                       std::string_view text, model::BookSort sort);

// The book's own file, if it is on this computer. Counts as use.
std::optional<std::filesystem::path> cached_file(service::Account& account, const core::Id& book);

}  // namespace features
