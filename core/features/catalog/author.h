/*
 * Declares the author's page as the library knows it, and the fuller profile that asks the
 * catalog.
 */
#pragma once
#include <optional>
#include <string>

#include "core/features/context.h"
#include "core/model/catalog/author.h"

namespace features {

// Needs no request; author_id is set only if a book's catalog record names the author.
model::AuthorPage author_page(const service::Account& account, const std::string& name);

// Nothing: the catalog has no such author.
std::optional<model::AuthorProfile> author_profile(const Context& context, const std::string& name,
                                                   const std::optional<core::Id>& author, const core::Stop& stop);
// Only reads the stored profile, and gives nothing if it has another id.
std::optional<model::AuthorProfile> cached_author_profile(service::Account& account, const std::string& name,
                                                          const std::optional<core::Id>& author);

}  // namespace features
