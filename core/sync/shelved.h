#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/reading/reads.h"
#include "core/model/sync/ops.h"

// A work can stand on shelves without a copy in the library. It then has fields of its own, like a book. Once there is
// a copy, both are shown as one; what was written last counts. Either state may be empty.
namespace core::sync {

model::WorkSnapshot work_snapshot(std::string_view title, const std::vector<std::string>& authors);  // cut to fit
std::optional<model::WorkSnapshot> read_snapshot(const model::EntityState& work);

// Copies of one work stand together: of each thing that is said of the work, what was said last to any of them.
// Progress is each copy's own.
void add_copy(model::EntityState& copies, const model::EntityState& copy);

std::vector<std::string> merged_collections(const model::EntityState& book, const model::EntityState& work);
bool work_says_status(const model::EntityState& book, const model::EntityState& work);
model::BookReading merged_reading(const model::EntityState& book, const model::EntityState& work);
model::BookPersonal merged_personal(const model::EntityState& book, const model::EntityState& work);
// The value of "edition" or "read_edition".
std::optional<std::string> merged_edition(const model::EntityState& book, const model::EntityState& work,
                                          std::string_view field);

}  // namespace core::sync
