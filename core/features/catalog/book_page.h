#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/model/catalog/book_page.h"
#include "core/service/account.h"
#include "core/sync/book_fields.h"

namespace features {

model::BookPage book_page(const service::Account& account, const core::Id& book, bool social);

// Shows what the book's file, or the catalog, says in one of core::sync::layered_fields.
model::BookSummary show_source(service::Account& account, const core::Id& book, const std::string& field,
                               core::sync::Source source);

// The catalog's series of this name that one of the library's books belongs to.
std::optional<core::Id> series_id_for_name(const service::Account& account, std::string_view name);

}  // namespace features
