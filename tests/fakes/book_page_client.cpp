/*
 * Answers book page calls from maps and lists that a test fills in, together with the books of a
 * shared FakeLibrary. Loading a work, series, author or photo copies what it finds into a stored_
 * map, and the cached lookups read just that map, so a load comes first unless the test fills it.
 * Calls that return a core::Call hand a lambda to library_.later under their own name. Those
 * lambdas capture parameters by reference, so they have to run before the method returns.
 */
#include "tests/fakes/book_page_client.h"

namespace fakes {

// Sections are pushed in the order they appear on the page. With no description, two highlights,
// social on and a linked work, and nothing else in the series, that gives overview, highlights,
// community, details.
core::Call<model::BookPage> FakeBookPageClient::bookPage(core::Id id, bool social) {
  return library_.later("bookPage", [&] {
    using Section = model::BookPageSection;
    model::BookPage page{.book = library_.book(id), .sources = sources};
    const model::BookMetadata& about = page.book.metadata;
    page.description = model::paragraphs(about.description.value_or(""));
    page.facts = model::facts(page.book);
    // The page's own book is not skipped here, which is why the series section below asks for more
    // than one entry.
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

core::Call<model::BookSummary> FakeBookPageClient::useFileValue(core::Id book, std::string field) {
  return reset("useFileValue", book, {field, "file"});
}

core::Call<model::BookSummary> FakeBookPageClient::resetFieldToCatalog(core::Id book, std::string field) {
  return reset("resetFieldToCatalog", book, {field, "catalog"});
}

// Searches with find, as indexing would add an empty entry for an unknown name.
core::Call<std::optional<core::Id>> FakeBookPageClient::seriesID(std::string name) {
  return library_.later("seriesID", [&] {
    const auto found = series.find(name);
    return found == series.end() ? std::nullopt : std::optional(found->second);
  });
}

core::Call<void> FakeBookPageClient::confirmLinkSuggestion(core::Id book) {
  return library_.later("confirmLinkSuggestion", [&] {
    if (!sources || !sources->suggestion)
      throw core::Failure(core::ErrorCategory::not_found, "There's no suggested match for this book.");
    // The right side runs first and takes the suggestion out of sources, so confirming a second
    // time is not_found.
    library_.book(book).work_id = std::exchange(sources->suggestion, {})->work_id;
    sources->linked = true;
  });
}

// Leaves the book's work and the linked flag alone, and does nothing without sources.
core::Call<void> FakeBookPageClient::rejectLinkSuggestion(core::Id) {
  return library_.later("rejectLinkSuggestion", [&] {
    if (sources) sources->suggestion.reset();
  });
}

core::Call<void> FakeBookPageClient::unlinkBook(core::Id book) {
  return library_.later("unlinkBook", [&] {
    library_.book(book).work_id.reset();
    if (sources) sources->linked = false;
  });
}

// load drops the stored copy before it looks in the catalog, so a work the catalog lacks is no
// longer cached afterwards either.
core::Call<model::CatalogWork> FakeBookPageClient::catalogWork(core::Id work) {
  return library_.later("catalogWork", [&] { return load(works, stored_works, work, "book"); });
}

std::optional<model::CatalogWork> FakeBookPageClient::cachedCatalogWork(const core::Id& work) {
  return look_up(stored_works, work);
}

// An unknown name gives a page with no books and no id, not a failure.
core::Call<model::AuthorPage> FakeBookPageClient::authorPage(std::string name) {
  return library_.later("authorPage", [&] {
    model::AuthorPage page{name, {}, look_up(author_ids, name)};
    for (const model::BookSummary& book : library_.books)
      if (std::ranges::count(book.metadata.authors, name, &model::Author::name)) page.library.push_back(book);
    return page;
  });
}

// Looks by the given id, or else by the one author_ids has for the name. The name itself is
// compared only when neither exists.
core::Call<std::optional<model::AuthorProfile>> FakeBookPageClient::authorProfile(std::string name,
                                                                                  std::optional<core::Id> id) {
  return library_.later("authorProfile", [&] {
    if (!id) id = look_up(author_ids, name);
    const auto found = std::ranges::find_if(
        authors, [&](const model::AuthorProfile& author) { return id ? author.id == id : author.name == name; });
    // Erased first, so that a miss leaves no older profile behind. A hit is stored under the name
    // asked for, even if the profile is spelled differently.
    stored_authors.erase(name);
    return found == authors.end() ? std::nullopt : std::optional(stored_authors[name] = *found);
  });
}

std::optional<model::AuthorProfile> FakeBookPageClient::cachedAuthorProfile(const std::string& name,
                                                                            const std::optional<core::Id>& id) {
  const auto stored = look_up(stored_authors, name);
  // A profile stored under the right name but with another id counts as a miss; without an id the
  // name is enough.
  return stored && id && stored->id != id ? std::nullopt : stored;
}

std::optional<std::filesystem::path> FakeBookPageClient::authorPhotoPath(const core::Id& id) {
  return look_up(stored_photos, id);
}

core::Call<std::optional<std::filesystem::path>> FakeBookPageClient::fetchAuthorPhoto(core::Id id) {
  return library_.later("fetchAuthorPhoto", [&] {
    // Unlike load, this keeps an earlier stored path when the catalog has no photo.
    if (photos.contains(id)) stored_photos[id] = photos[id];
    return authorPhotoPath(id);
  });
}

core::Call<model::SeriesPage> FakeBookPageClient::seriesPage(core::Id id) {
  return library_.later("seriesPage", [&] { return merged(load(catalog_series, stored_series, id, "series")); });
}

core::Call<std::optional<model::SeriesPage>> FakeBookPageClient::cachedSeriesPage(core::Id id) {
  return library_.later("cachedSeriesPage", [&] {
    // Checked before indexing, or asking would store an empty series.
    return stored_series.contains(id) ? std::optional(merged(stored_series[id])) : std::nullopt;
  });
}

core::Call<std::optional<model::SeriesBlock>> FakeBookPageClient::cachedSeriesBlock(core::Id id,
                                                                                    std::optional<core::Id> work,
                                                                                    std::optional<core::Id> book) {
  return library_.later("cachedSeriesBlock", [&] {
    return stored_series.contains(id) ? model::series_block(merged(stored_series[id]), work, book) : std::nullopt;
  });
}

// Pairs the record with the library's books as they are now. Since the stored record stays
// unmarked, a reading status changed after loading still shows in the cached page.
model::SeriesPage FakeBookPageClient::merged(const model::CatalogSeries& record) const {
  std::vector<model::OwnedCopy> copies;
  for (const model::BookSummary& book : library_.books) {
    const auto reading = look_up(library_.reading, book.id);
    copies.push_back({book.id, book.work_id, reading ? reading->status : std::nullopt, book.metadata.series});
  }
  return model::merge_series(record, copies);
}

// Notes what was asked and returns the book without changing it.
core::Call<model::BookSummary> FakeBookPageClient::reset(const char* method, const core::Id& book,
                                                         std::pair<std::string, std::string> to) {
  return library_.later(method, [&] {
    resets.push_back(to);
    return library_.book(book);
  });
}

}  // namespace fakes
