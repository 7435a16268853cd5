#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/highlights/highlight.h"
#include "core/model/refs.h"

// What the library is asked for, and what its lists hold beside books and highlights.
namespace model {

enum class SortKey { title, author, series, added, published, modified };
struct BookSort {
  SortKey key = SortKey::title;
  bool ascending = true;
  bool operator==(const BookSort&) const = default;
};

// An author, a series, a tag ... and how many there are of it.
struct Facet {
  std::string name;
  std::uint32_t count = 0;
  bool operator==(const Facet&) const = default;
};

// A search that was kept under a name.
struct SmartShelf {
  Id id;
  std::string name, query;
  BookSort sort;
  std::int64_t position = 0;  // among the shelves
  bool operator==(const SmartShelf&) const = default;
};

// Changes that the service has not seen.
struct PendingSummary {
  std::uint32_t queued = 0, parked = 0;  // parked: refused by the service, until somebody tries again
  std::optional<std::string> last_error;
  bool operator==(const PendingSummary&) const = default;
};

// What somebody has changed here: nothing but how far books were read, or anything else.
enum class Edited { progress, library };

// The files of books and covers on this computer.
struct BlobUsage {
  std::uint32_t count = 0;
  std::uint64_t total_bytes = 0, pinned_bytes = 0;
  bool operator==(const BlobUsage&) const = default;
};

// One time that a work was read, or is being read.
struct ReadingSession {
  Id id, work_id;
  std::string source;
  std::optional<Id> book_id;
  std::optional<std::string> started_on, finished_on;  // days
  std::optional<Id> edition;
  bool operator==(const ReadingSession&) const = default;
};

enum class HighlightOrder { automatic, newest, location, shuffled };  // automatic: what suits the question
struct HighlightQuery {
  HighlightOrder order = HighlightOrder::automatic;
  std::uint64_t shuffle_seed = 0;
  std::optional<Id> book_id;
  std::optional<std::string> tag, search, due_by, colour;
  std::optional<std::uint32_t> limit;
  bool favourites_only = false, unmatched_only = false, include_bookmarks = false;
  std::optional<bool> has_note;
};

struct HighlightCounts {
  std::uint32_t all = 0, favourites = 0, unmatched = 0;  // unmatched: of no book in the library
  std::uint32_t due = 0;                                 // in today's review
  bool operator==(const HighlightCounts&) const = default;
};

struct DatedHighlight {
  Highlight highlight;
  std::uint64_t created = 0;  // seconds since 1970
};

enum class ReviewChoice { more_often, keep, less_often, never_again };

// The highlights to look at again today.
struct ReviewSession {
  std::vector<Highlight> items;
  std::uint32_t done = 0, total = 0;  // of the day, total with those done
};

}  // namespace model
