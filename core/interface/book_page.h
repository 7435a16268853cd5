#pragma once
#include <filesystem>
#include <optional>
#include <string>

#include "core/base/call.h"
#include "core/model/catalog/author.h"
#include "core/model/catalog/book_page.h"
#include "core/model/catalog/series.h"

namespace interface {

// What asks the service stores its answer, and what is called "cached" gives the stored one, also offline.
class BookPageClient {
 public:
  virtual ~BookPageClient() = default;
  virtual core::Call<model::BookPage> bookPage(core::Id book, bool social) = 0;  // social: with what others say

  // Shows what the book's file, or the catalog, says in one of the fields of MetadataSources.
  virtual core::Call<model::BookSummary> useFileValue(core::Id book, std::string field) = 0;
  virtual core::Call<model::BookSummary> resetFieldToCatalog(core::Id book, std::string field) = 0;

  // Each changes the match at the service, and then syncs. When that sync fails, the next brings the change.
  virtual core::Call<void> confirmLinkSuggestion(core::Id book) = 0;
  virtual core::Call<void> rejectLinkSuggestion(core::Id book) = 0;
  virtual core::Call<void> unlinkBook(core::Id book) = 0;

  virtual core::Call<model::CatalogWork> catalogWork(core::Id work) = 0;
  virtual std::optional<model::CatalogWork> cachedCatalogWork(const core::Id& work) = 0;

  virtual core::Call<model::AuthorPage> authorPage(std::string name) = 0;  // from the library alone
  // Nothing: the catalog has no such author. Without an id it is the library's, else the service goes by the name.
  virtual core::Call<std::optional<model::AuthorProfile>> authorProfile(std::string name,
                                                                        std::optional<core::Id> author) = 0;
  // Stored by name: with an id, a namesake's is not given.
  virtual std::optional<model::AuthorProfile> cachedAuthorProfile(const std::string& name,
                                                                  const std::optional<core::Id>& author) = 0;
  virtual std::optional<std::filesystem::path> authorPhotoPath(const core::Id& author) = 0;
  virtual core::Call<std::optional<std::filesystem::path>> fetchAuthorPhoto(core::Id author) = 0;  // nothing: has none

  virtual core::Call<std::optional<core::Id>> seriesID(std::string name) = 0;  // the catalog's, of a library series
  // All three mark the library's books as they are now.
  virtual core::Call<model::SeriesPage> seriesPage(core::Id series) = 0;
  virtual core::Call<std::optional<model::SeriesPage>> cachedSeriesPage(core::Id series) = 0;
  virtual core::Call<std::optional<model::SeriesBlock>> cachedSeriesBlock(core::Id series, std::optional<core::Id> work,
                                                                          std::optional<core::Id> book) = 0;
};

}  // namespace interface
