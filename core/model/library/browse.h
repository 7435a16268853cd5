#pragma once
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"

// A part of the library, and its books in groups.
namespace model {

// All books, those of one author, series ... by its name, or those that a query finds.
struct BrowseScope {
  enum Kind { all, author, series, tag, genre, collection, query };
  Kind kind = all;
  std::string text;  // the name, or the query
  bool operator==(const BrowseScope&) const = default;
};

// The query that finds the books of the scope in which `text` is found too. People may type a query as text. Empty for
// all books.
std::string browse_query(const BrowseScope& scope, std::string_view text);

enum class GroupKey { none, author, reading_status, genre, tag, series, collection, format, published, added };
struct BookGroup {
  std::string key, title;
  std::vector<Id> books;
  bool operator==(const BookGroup&) const = default;
};
struct GroupedBooks {
  std::vector<BookSummary> books;
  std::vector<BookGroup> groups;
  bool operator==(const GroupedBooks&) const = default;
};

// What a window shows of a library until the whole list has been read.
struct LibraryStart {
  std::vector<BookSummary> books, newest;
  std::size_t count = 0;  // of all books
};

// A book stands in each group that it belongs to; those without any come last, in a group of their own. `statuses` are
// the reading statuses by book, needed only to group by them.
std::vector<BookGroup> group_books(std::span<const BookSummary> books, GroupKey by,
                                   const std::map<Id, Shelf>& statuses = {});

}  // namespace model
