#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/highlights/highlight.h"
#include "core/model/library/lists.h"

// What all highlights come to. Days are those of the user's calendar, as "YYYY-MM-DD".
namespace model {

struct HighlightReviewStats {
  std::uint32_t streak_days = 0;
  bool reviewed_today = false;
  std::uint32_t done = 0, total = 0;  // of today's review
  bool operator==(const HighlightReviewStats&) const = default;
};

struct HighlightDay {
  std::string date;
  std::uint32_t count = 0;
  bool operator==(const HighlightDay&) const = default;
};
struct HighlightBookRef {
  std::optional<Id> book_id;
  std::string title;
  bool operator==(const HighlightBookRef&) const = default;
};
struct HighlightWeek {
  std::vector<HighlightDay> days;  // seven, today last
  std::uint32_t total = 0, book_count = 0;
  std::optional<HighlightBookRef> top_book;
  bool operator==(const HighlightWeek&) const = default;
};

struct HighlightBookStats {
  std::optional<Id> book_id;  // absent: not of a book in the library
  std::string title;
  std::vector<std::string> authors;
  std::uint32_t count = 0, notes = 0, favourites = 0;
  std::vector<std::string> sources;
  std::string last_added_at;
  bool operator==(const HighlightBookStats&) const = default;
};
inline std::string list_id(const HighlightBookStats& book) {
  return book.book_id ? book.book_id->text() : "title:" + book.title;
}

// A highlight made on this day, some years ago.
struct HighlightOnThisDay {
  std::uint32_t years_ago = 0;
  Highlight highlight;
  bool operator==(const HighlightOnThisDay&) const = default;
};

struct HighlightSummary {
  std::uint32_t total = 0, book_count = 0, favourites = 0, with_notes = 0, unmatched = 0;
  HighlightReviewStats review;
  HighlightWeek week;
  std::vector<HighlightBookStats> books;
  std::vector<Facet> tags, sources, colours;
  std::optional<HighlightOnThisDay> on_this_day;
  bool operator==(const HighlightSummary&) const = default;
};

}  // namespace model
