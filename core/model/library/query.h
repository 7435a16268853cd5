#pragma once
#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// What people type to find books, and what a smart shelf keeps: words, "quoted words", author:le, tag=sf, size>2mb,
// has:series, with "and", "or", "not" or "-" and parentheses. Words side by side must all be there. The texts of a
// query are in lower case.
namespace model::query {

enum class Field {
  title,
  author,
  series,
  series_index,
  tag,
  genre,
  collection,
  language,
  publisher,
  published,
  description,
  status,
  format,
  size
};
enum class HasField { author, series, tag, genre, collection, description, file };
enum class Op { contains, equal, less, less_or_equal, greater, greater_or_equal };

struct Query;
struct And {
  std::vector<Query> members;  // none: every book
};
struct Or {
  std::vector<Query> members;
};
struct Not {
  std::vector<Query> member;  // one
};
struct Text {  // somewhere in title, series, authors, tags, genres or subjects
  std::string text;
};
struct Has {
  HasField field{};
};
struct Compare {
  Field field{};
  Op op{};
  std::variant<std::string, double, std::int64_t> value;  // a number for series_index, a whole one for size
};
struct OnShelf {  // the reader's own one of exactly this name; a typed query compares names in lower case
  std::string name, folded;
};
struct Query : std::variant<And, Or, Not, Text, Has, Compare, OnShelf> {
  using variant::variant;
};

struct Issue {
  std::string message;
  std::size_t position = 0;  // a byte of the query
  bool operator==(const Issue&) const = default;
};
std::expected<Query, Issue> parse(std::string_view text);

// The words of a text that need not be a query, as "Do Not Disturb" and "Algorithms to Live By: …" are none. Nothing
// for one with fields, quotes or "-", and where the query looks for the same.
std::optional<Query> as_words(std::string_view text);

// Whether what was typed, a query or only words, finds a book of which no more is known.
bool finds(std::string_view typed, const std::string& title, const std::vector<std::string>& authors);

}  // namespace model::query

namespace model {

using QueryIssue = query::Issue;
std::optional<QueryIssue> check_query(std::string_view text);  // nothing: it can be used

}  // namespace model
