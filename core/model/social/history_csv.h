#pragma once
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/social/imports.h"

// A reading history as other services export it. Days are "YYYY-MM-DD".
namespace model {

inline constexpr std::size_t largest_history = 25 << 20;  // bytes
inline constexpr std::size_t most_history_rows = 5'000;

struct ImportRead {
  std::optional<std::string> started, finished;
  bool operator==(const ImportRead&) const = default;
};

struct ImportRow {
  std::uint32_t line = 0;  // counts rows, the header as 1, however many lines a cell has
  std::string title;
  std::vector<std::string> authors;
  std::optional<std::string> isbn;
  std::optional<std::uint8_t> half_stars;
  std::optional<Shelf> shelf;
  std::optional<std::string> review;
  bool spoiler = false;
  std::optional<std::string> date_read, date_added;
  std::vector<ImportRead> reads;
  std::vector<std::string> tags;
  std::optional<std::string> private_note, year, publisher;
  std::optional<std::uint32_t> pages;
  std::optional<std::string> source_id;
};

struct ImportRowIssue {
  std::uint32_t line = 0;
  std::string message;
  bool operator==(const ImportRowIssue&) const = default;
};
inline constexpr std::string_view no_title = "no title";  // the message of most

struct History {
  ImportFormat format{};  // never auto_
  std::vector<ImportRow> rows;
  std::vector<ImportRowIssue> refused;
};
struct ImportError {
  enum Kind { too_large, too_many_rows, not_recognised, not_csv } kind;
  std::string message;
};
// A cell that cannot be read leaves its field empty.
std::expected<History, ImportError> parse_history(std::string_view bytes, ImportFormat format);

std::optional<std::string> import_isbn(std::string_view cell);  // its check digit may be wrong
std::optional<std::string> import_date(std::string_view cell);

// What the reader is told before anything is sent.
struct ImportPreview {
  ImportFormat format{};
  std::uint32_t rows = 0;  // with the invalid ones
  std::vector<ImportRowIssue> invalid;
  bool operator==(const ImportPreview&) const = default;
};
core::Result<ImportPreview> preview_import(std::string_view bytes, ImportFormat format);  // its issue is of "file"
core::CoreError history_too_large();

struct ImportFile {
  std::shared_ptr<const std::string> csv;
  ImportPreview preview;
};

}  // namespace model
