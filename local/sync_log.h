#pragma once
#include <cstdint>
#include <string_view>

#include "core/base/sqlite.h"
#include "core/model/sync/ops.h"

namespace local {

// What a reader's computers did to the library, in the order in which it arrived. How operations add up is written here
// once more, on purpose: a fault of the program must not agree with itself.
class SyncLog {
 public:
  static void prepare(core::Database& database);
  SyncLog(core::Database& database, const core::Id& reader) : database_(database), reader_(reader.text()) {}

  // Takes all operations or, throwing Refused, none.
  model::PushResult push(const model::PushOps& push, std::uint64_t now_ms);
  model::SyncPage page(std::string_view cursor, std::size_t limit);  // an empty cursor: from the start
  model::Snapshot snapshot();
  model::SyncOp operation(const core::Id& id);  // one that is known

  bool has_highlight(std::string_view source_key);

  // What the service itself has to say about a book. It wins over all that the service said before. Gives the id
  // of the operation.
  core::Id say(const core::Id& book, model::OpKind kind, std::optional<std::string> field, json::Value value,
               std::uint64_t now_ms, std::string entity = "book");

 private:
  bool add(const model::SyncOp& op);  // false: it was known

  core::Database& database_;
  const std::string reader_;
};

}  // namespace local
