#pragma once
#include "core/model/catalog/book_page.h"
#include "core/sync/layered.h"

namespace features {

// Explains field by field whose value a book shows.
model::MetadataSources metadata_sources(const core::sync::Layered& layers,
                                        std::optional<model::CatalogSuggestion> suggestion,
                                        std::optional<std::string> link_method);

}  // namespace features
