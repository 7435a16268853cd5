#pragma once
#include "core/interface/book_page.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeBookPageClient final : public interface::BookPageClient {
 public:
  explicit FakeBookPageClient(FakeLibrary& library) : library_(library) {}

  std::optional<model::MetadataSources> sources;            // of every book
  std::map<std::string, core::Id> series;                   // in the catalog, by name
  std::vector<std::pair<std::string, std::string>> resets;  // field and "file" or "catalog"; the book stays as it is

  // What the catalog has, and what was stored of it. Loading stores; what the catalog lacks is not found.
  std::map<core::Id, model::CatalogWork> works, stored_works;
  std::map<core::Id, model::CatalogSeries> catalog_series, stored_series;  // marked with the library's books when read
  std::vector<model::AuthorProfile> authors;
  std::map<std::string, model::AuthorProfile> stored_authors;  // by the name asked for
  std::map<std::string, core::Id> author_ids;                  // that the library knows, by name
  std::map<core::Id, std::filesystem::path> photos, stored_photos;

  core::Call<model::BookPage> bookPage(core::Id id, bool social) override;
  core::Call<model::BookSummary> useFileValue(core::Id book, std::string field) override;
  core::Call<model::BookSummary> resetFieldToCatalog(core::Id book, std::string field) override;
  core::Call<std::optional<core::Id>> seriesID(std::string name) override;

  // They change the book's work and `sources`.
  core::Call<void> confirmLinkSuggestion(core::Id book) override;
  core::Call<void> rejectLinkSuggestion(core::Id) override;
  core::Call<void> unlinkBook(core::Id book) override;

  core::Call<model::CatalogWork> catalogWork(core::Id work) override;
  std::optional<model::CatalogWork> cachedCatalogWork(const core::Id& work) override;

  core::Call<model::AuthorPage> authorPage(std::string name) override;
  core::Call<std::optional<model::AuthorProfile>> authorProfile(std::string name, std::optional<core::Id> id) override;
  std::optional<model::AuthorProfile> cachedAuthorProfile(const std::string& name,
                                                          const std::optional<core::Id>& id) override;
  std::optional<std::filesystem::path> authorPhotoPath(const core::Id& id) override;
  core::Call<std::optional<std::filesystem::path>> fetchAuthorPhoto(core::Id id) override;

  core::Call<model::SeriesPage> seriesPage(core::Id id) override;
  core::Call<std::optional<model::SeriesPage>> cachedSeriesPage(core::Id id) override;
  core::Call<std::optional<model::SeriesBlock>> cachedSeriesBlock(core::Id id, std::optional<core::Id> work,
                                                                  std::optional<core::Id> book) override;

 private:
  template <class Key, class T>
  static std::optional<T> look_up(const std::map<Key, T>& all, const Key& key) {
    return all.contains(key) ? std::optional(all.at(key)) : std::nullopt;
  }
  template <class T>
  static T load(const std::map<core::Id, T>& catalog, std::map<core::Id, T>& stored, const core::Id& id,
                const std::string& kind) {
    stored.erase(id);
    if (!catalog.contains(id))
      throw core::Failure(core::ErrorCategory::not_found, "That " + kind + " isn't in the catalog.");
    return stored[id] = catalog.at(id);
  }
  model::SeriesPage merged(const model::CatalogSeries& record) const;

  core::Call<model::BookSummary> reset(const char* method, const core::Id& book,
                                       std::pair<std::string, std::string> to);

  FakeLibrary& library_;
};

}  // namespace fakes
