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

  core::Call<model::BookPage> bookPage(core::Id id, bool social) override {
    return library_.later("bookPage", [&] {
      using Section = model::BookPageSection;
      model::BookPage page{.book = library_.book(id), .sources = sources};
      const model::BookMetadata& about = page.book.metadata;
      page.description = model::paragraphs(about.description.value_or(""));
      page.facts = model::facts(page.book);
      for (const model::BookSummary& other : library_.books) {
        if (about.series && other.metadata.series && other.metadata.series->name == about.series->name)
          page.series.push_back(other);
      }
      page.highlight_count =
          static_cast<std::uint32_t>(std::ranges::count(library_.highlights, id, &model::Highlight::book_id));
      page.sections = {Section::overview};
      if (!page.description.empty()) page.sections.push_back(Section::about);
      if (page.highlight_count) page.sections.push_back(Section::highlights);
      if (social && page.book.work_id) page.sections.push_back(Section::community);
      page.sections.push_back(Section::details);
      if (page.series.size() > 1) page.sections.push_back(Section::series);
      return page;
    });
  }
  core::Call<model::BookSummary> useFileValue(core::Id book, std::string field) override {
    return reset("useFileValue", book, {field, "file"});
  }
  core::Call<model::BookSummary> resetFieldToCatalog(core::Id book, std::string field) override {
    return reset("resetFieldToCatalog", book, {field, "catalog"});
  }
  core::Call<std::optional<core::Id>> seriesID(std::string name) override {
    return library_.later("seriesID", [&] {
      const auto found = series.find(name);
      return found == series.end() ? std::nullopt : std::optional(found->second);
    });
  }

  // They change the book's work and `sources`.
  core::Call<void> confirmLinkSuggestion(core::Id book) override {
    return library_.later("confirmLinkSuggestion", [&] {
      if (!sources || !sources->suggestion)
        throw core::Failure(core::ErrorCategory::not_found, "There's no suggested match for this book.");
      library_.book(book).work_id = std::exchange(sources->suggestion, {})->work_id;
      sources->linked = true;
    });
  }
  core::Call<void> rejectLinkSuggestion(core::Id) override {
    return library_.later("rejectLinkSuggestion", [&] {
      if (sources) sources->suggestion.reset();
    });
  }
  core::Call<void> unlinkBook(core::Id book) override {
    return library_.later("unlinkBook", [&] {
      library_.book(book).work_id.reset();
      if (sources) sources->linked = false;
    });
  }

  core::Call<model::CatalogWork> catalogWork(core::Id work) override {
    return library_.later("catalogWork", [&] { return load(works, stored_works, work, "book"); });
  }
  std::optional<model::CatalogWork> cachedCatalogWork(const core::Id& work) override {
    return look_up(stored_works, work);
  }

  core::Call<model::AuthorPage> authorPage(std::string name) override {
    return library_.later("authorPage", [&] {
      model::AuthorPage page{name, {}, look_up(author_ids, name)};
      for (const model::BookSummary& book : library_.books)
        if (std::ranges::count(book.metadata.authors, name, &model::Author::name)) page.library.push_back(book);
      return page;
    });
  }
  core::Call<std::optional<model::AuthorProfile>> authorProfile(std::string name, std::optional<core::Id> id) override {
    return library_.later("authorProfile", [&] {
      if (!id) id = look_up(author_ids, name);
      const auto found = std::ranges::find_if(
          authors, [&](const model::AuthorProfile& author) { return id ? author.id == id : author.name == name; });
      stored_authors.erase(name);
      return found == authors.end() ? std::nullopt : std::optional(stored_authors[name] = *found);
    });
  }
  std::optional<model::AuthorProfile> cachedAuthorProfile(const std::string& name,
                                                          const std::optional<core::Id>& id) override {
    const auto stored = look_up(stored_authors, name);
    return stored && id && stored->id != id ? std::nullopt : stored;
  }
  std::optional<std::filesystem::path> authorPhotoPath(const core::Id& id) override {
    return look_up(stored_photos, id);
  }
  core::Call<std::optional<std::filesystem::path>> fetchAuthorPhoto(core::Id id) override {
    return library_.later("fetchAuthorPhoto", [&] {
      if (photos.contains(id)) stored_photos[id] = photos[id];
      return authorPhotoPath(id);
    });
  }

  core::Call<model::SeriesPage> seriesPage(core::Id id) override {
    return library_.later("seriesPage", [&] { return merged(load(catalog_series, stored_series, id, "series")); });
  }
  core::Call<std::optional<model::SeriesPage>> cachedSeriesPage(core::Id id) override {
    return library_.later("cachedSeriesPage", [&] {
      return stored_series.contains(id) ? std::optional(merged(stored_series[id])) : std::nullopt;
    });
  }
  core::Call<std::optional<model::SeriesBlock>> cachedSeriesBlock(core::Id id, std::optional<core::Id> work,
                                                                  std::optional<core::Id> book) override {
    return library_.later("cachedSeriesBlock", [&] {
      return stored_series.contains(id) ? model::series_block(merged(stored_series[id]), work, book) : std::nullopt;
    });
  }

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
  model::SeriesPage merged(const model::CatalogSeries& record) const {
    std::vector<model::OwnedCopy> copies;
    for (const model::BookSummary& book : library_.books) {
      const auto reading = look_up(library_.reading, book.id);
      copies.push_back(
          {book.id, book.work_id, reading ? reading->status : std::nullopt, book.metadata.title, book.metadata.series});
    }
    return model::merge_series(record, copies);
  }

  core::Call<model::BookSummary> reset(const char* method, const core::Id& book,
                                       std::pair<std::string, std::string> to) {
    return library_.later(method, [&] {
      resets.push_back(to);
      return library_.book(book);
    });
  }

  FakeLibrary& library_;
};

}  // namespace fakes
