/*
 * Builds the cache's failures, most of them from two texts: one in the `CoreError` and a more
 * technical one for the log.
 */
#include "core/cache/error.h"

namespace cache {

using core::CoreError;
using core::ErrorCategory;

CacheError CacheError::corrupt_op(const std::string& text) {
  return CacheError(CoreError{ErrorCategory::invalid_input, text}, "corrupt op: " + text);
}

// The position goes into both texts: "bad word" at 7 reads "bad word (at 7)".
CacheError CacheError::invalid_query(const std::string& message, std::size_t position) {
  const std::string text = message + " (at " + std::to_string(position) + ")";
  return CacheError(CoreError::invalid({{"query", text}}), "invalid smart-shelf query: " + text);
}

// `kind` lands in the middle of a sentence, so it must be a plain noun in lower case.
CacheError CacheError::not_found(const std::string& kind, const core::Id& id) {
  return CacheError(CoreError{ErrorCategory::not_found, "That " + kind + " isn't in your library."},
                    "not found: " + kind + " " + id.text());
}

CacheError CacheError::schema_too_new(std::int64_t found, std::int64_t known) {
  return CacheError(ErrorCategory::internal, "cache schema v" + std::to_string(found) +
                                                 " is newer than this app supports (v" + std::to_string(known) +
                                                 "); update the app");
}

}  // namespace cache
