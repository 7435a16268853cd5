#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "core/base/sqlite.h"
#include "core/kobo/schema.h"
#include "core/model/devices/pending_ops.h"

namespace kobo {

struct SetFileSize {
  std::uint64_t size = 0;
};
struct SetNames {
  std::string title, author;  // of several authors the first, as the reader has it from files
};
struct DeleteRow {};  // of a book that is not downloaded, so that the reader looks at the file anew
struct PurgeBook {};  // with its chapters, highlights and places on shelves
struct SetSeries {
  std::string series;  // empty: none
  std::optional<float> index;
};
struct SetReadStatus {
  model::ReadStatus status{};
};
struct AddToShelf {
  std::string shelf;  // made where there is none
};
struct RemoveFromShelf {
  std::string shelf;
};

// One change of one book in the reader's database.
struct Edit {
  std::string content_id;
  std::variant<SetFileSize, SetNames, DeleteRow, PurgeBook, SetSeries, SetReadStatus, AddToShelf, RemoveFromShelf>
      change;
};

// Writes edits in the forms that a database already uses, and passes over the tables and columns that it lacks.
struct Editor {
  core::Database& database;
  const Schema& schema;
  std::uint32_t db_version = 0;
  bool is_tolino = false;
  std::string now;  // "2024-03-05T10:20:30Z"

  void apply(const Edit& edit) const;  // inside the caller's transaction; a book without a row is no error
};

}  // namespace kobo
