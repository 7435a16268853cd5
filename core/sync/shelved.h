#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/reading/reads.h"
#include "core/model/sync/ops.h"

// A work can stand on shelves without a copy in the library. It then has fields of its own, like a book. Once there is
// a copy, both are shown as one.
namespace core::sync {

model::WorkSnapshot work_snapshot(std::string_view title, const std::vector<std::string>& authors);  // cut to fit
std::optional<model::WorkSnapshot> read_snapshot(const model::EntityState& work);

// What is said of a work is said to one of its copies, or to the work itself. They stand together: of each thing, what
// was said last counts. Progress is each copy's own.
inline constexpr const char* said_of_works[] = {"reading_status", "started_at", "finished_at", "private_note",
                                                "shelved_on",     "edition",    "read_edition"};
void add_said(model::EntityState& all, const model::EntityState& other);
bool says_later(const model::EntityState& one, const model::EntityState& other, const std::string& field);

std::vector<std::string> merged_collections(const model::EntityState& book, const model::EntityState& work);

}  // namespace core::sync
