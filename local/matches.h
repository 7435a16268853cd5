#pragma once
#include "core/model/library/book.h"
#include "local/state.h"

namespace local {

// Links a new book with the work whose edition it is, or suggests one of its title and first author. This happens once
// for a book, so what its reader refuses is never offered again. The caller holds the state's database.
void match_book(const State& state, core::Database& database, const core::Id& reader, const core::Id& book,
                const model::BookMetadata& file);

}  // namespace local
