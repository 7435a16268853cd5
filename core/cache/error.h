#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

#include "core/base/error.h"
#include "core/base/ids.h"

namespace cache {

// What the library's database refuses. Failures of SQLite itself are core::DatabaseError, those of stored files
// core::FileError.
struct CacheError : core::Failure {
  static CacheError corrupt_op(const std::string& text);  // an operation that cannot be read or applied
  static CacheError invalid_query(const std::string& message, std::size_t position);  // a byte of the query
  static CacheError not_found(const std::string& kind, const core::Id&);  // a "book"; only the log names its id
  static CacheError schema_too_new(std::int64_t found, std::int64_t known);

 private:
  using Failure::Failure;
};

}  // namespace cache
