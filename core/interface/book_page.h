#pragma once
#include <optional>
#include <string>

#include "core/base/call.h"
#include "core/model/catalog/book_page.h"

namespace interface {

class BookPageClient {
 public:
  virtual ~BookPageClient() = default;
  virtual core::Call<model::BookPage> bookPage(core::Id book, bool social) = 0;  // social: with what others say

  // Shows what the book's file, or the catalog, says in one of the fields of MetadataSources.
  virtual core::Call<model::BookSummary> useFileValue(core::Id book, std::string field) = 0;
  virtual core::Call<model::BookSummary> resetFieldToCatalog(core::Id book, std::string field) = 0;

  virtual core::Call<std::optional<core::Id>> seriesID(std::string name) = 0;  // the catalog's, of a library series
};

}  // namespace interface
