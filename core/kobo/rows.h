#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/sqlite.h"
#include "core/kobo/schema.h"
#include "core/model/devices/book.h"

// What a Kobo's database says, whichever firmware wrote it. Throws DatabaseError.
namespace kobo {

// The key of a book that lies on the reader as a file of the user's.
std::string content_id_of(std::string_view path, bool on_card);

struct ContentRow {
  std::string content_id;
  std::string path;      // where its file should be; foreign text
  bool is_file = false;  // else it was bought in the store
  bool on_card = false;
  std::optional<std::uint64_t> file_size;  // when the reader looked into it
  model::BookMetadata metadata;
  model::ReadingStateUpdate reading;
};

struct RowState {
  bool is_placeholder = false;  // the reader knows of the book, but not that its file is there
  std::optional<std::string> image_id, last_read;
  std::optional<std::uint64_t> file_size;  // when the reader looked into it
  bool has_marks = false;
};

std::vector<ContentRow> list_books(core::Database& database, const Schema& schema);  // by content id
std::optional<RowState> row_state(core::Database& database, const Schema& schema, std::string_view content_id);
bool has_shelves(const Schema& schema);
std::vector<model::DeviceCollection> shelves(core::Database& database, const Schema& schema);
// Of one book or of all, each with the title of its chapter.
std::vector<model::DeviceAnnotation> annotations(core::Database& database, const Schema& schema,
                                                 const std::optional<std::string>& content_id);

// Any of the shapes in which firmwares write times, as "2024-03-05T10:20:30Z".
std::optional<std::string> parse_ts(std::string_view text);

// Conditions for statements. Booleans are integers in some databases and texts in others; null is not true.
std::string true_sql(const std::string& column);
std::string placeholder_sql(const Schema& schema);

}  // namespace kobo
