#pragma once
#include <cstdint>
#include <string_view>

#include "core/base/sqlite.h"
#include "core/json/value.h"

// The rows and documents that lists and searches read are made anew from an entity's fields and sets, once for each
// batch of operations that touches it. All of this runs inside the caller's transaction.
namespace cache {

// The kinds without rows: nothing. A work on shelves: its copies, which show what it holds.
void project(core::Database& database, std::string_view entity, std::string_view id);
void project_all(core::Database& database);
// Rows made before their records had the members that they have now: an older program keeps the fields of a newer one,
// but knows no rows for them.
void project_outgrown(core::Database& database);

void project_book(core::Database& database, std::string_view id);           // book_projection.cpp
void project_highlight(core::Database& database, std::string_view id);      // highlight_projection.cpp
void project_reading_event(core::Database& database, std::string_view id);  // event_projection.cpp

// A highlight was reviewed: `value` is what the operation wrote into its field "review".
void record_review(core::Database& database, std::string_view op_id, std::string_view hlc,
                   const json::Value& value);  // highlight_projection.cpp

}  // namespace cache
