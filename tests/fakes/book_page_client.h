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

 private:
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
