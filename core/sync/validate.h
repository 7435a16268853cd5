#pragma once
#include <cstdint>
#include <string_view>

#include "core/model/sync/ops.h"
#include "core/sync/errors.h"

namespace core::sync {

inline constexpr std::uint64_t most_ahead_ms = 300'000;  // that a stamp may be before the service refuses it

// May a client with this replica id send the operation? Its stamp must be set.
Refusal validate_client_op(const model::SyncOp& op, std::string_view replica, std::uint64_t now_ms);

// The rules of each kind of entity, called by validate_client_op and defined in the file of their subject. A field's
// name is well formed then, not of a set and not the service's own.
Refusal check_book_field(std::string_view field, const json::Value& value);          // book_fields.cpp
Refusal check_reading_field(std::string_view field, const json::Value& value);       // reading.cpp; of books, works
bool is_reading_field(std::string_view field);                                       // reading.cpp
Refusal check_setting(std::string_view field, const json::Value& value);             // settings.cpp
Refusal check_highlight_field(std::string_view field, const json::Value& value);     // highlight.cpp
Refusal check_collection_field(std::string_view field, const json::Value& value);    // collection.cpp
Refusal check_shelved_work_field(std::string_view field, const json::Value& value);  // shelved.cpp

Refusal check_new_highlight(const json::Value& value);        // highlight.cpp
Refusal check_new_reading_event(const json::Value& value);    // reading.cpp
Refusal check_new_reading_session(const json::Value& value);  // session.cpp

}  // namespace core::sync
