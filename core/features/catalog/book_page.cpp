/*
 * Puts together the page of a book and serves the client behind it, with its neighbours: works,
 * authors and series. book_page reads only the account's cache and fills the page in a fixed
 * order, as later steps look at earlier ones. The client's methods take one of three ways: `read`
 * and `edit` for work on the account alone, `now` for answers given at once, and a Call on the
 * workers for operations that take the whole context and can be stopped.
 */
#include "core/features/catalog/book_page.h"

#include <algorithm>
#include <utility>

#include "core/features/catalog/author.h"
#include "core/features/catalog/links.h"
#include "core/features/catalog/series.h"
#include "core/features/catalog/sources.h"
#include "core/features/catalog/work.h"
#include "core/features/library/covers.h"
#include "core/features/library/edit.h"
#include "core/features/library/library.h"
#include "core/features/makers.h"
#include "core/interface/book_page.h"
#include "core/sync/op.h"

namespace features {

using core::Id, core::Stop;
using model::BookSummary;
using Books = std::vector<BookSummary>;

namespace {

constexpr std::size_t most_books = 12;  // in a row

Books books_of_series(const service::Account& account, const std::string& name) {
  return browse(account, {model::BrowseScope::series, name}, "", {model::SortKey::series});
}

// Of a long series the row begins just before this book, so that the next volume lies at hand.
void keep_row(Books& series, const Id& book) {
  // Of 30 volumes with the book at index 5, the row runs from 4 to 15. At index 20 it would begin
  // at 19, but is held at 18 so that it stays full. At index 0 nothing is subtracted, as the
  // unsigned number would wrap round.
  if (series.size() <= most_books) return;
  const std::size_t here = std::ranges::find(series, book, &BookSummary::id) - series.begin();
  const auto start = series.begin() + std::min(here - (here > 0), series.size() - most_books);
  series = Books(start, start + most_books);
}

// Goes by the first author only. Leaves out the book itself and whatever page.series holds, so the
// series must be filled in before.
Books others_by_author(const service::Account& account, const model::BookPage& page) {
  const std::vector<model::Author>& authors = page.book.metadata.authors;
  if (authors.empty()) return {};
  Books books = browse(account, {model::BrowseScope::author, authors[0].name}, "", {model::SortKey::published});
  std::erase_if(books, [&](const BookSummary& book) {
    return book.id == page.book.id || std::ranges::count(page.series, book.id, &BookSummary::id);
  });
  return books;
}

void add_page_count(std::vector<model::BookFact>& facts, std::uint32_t pages) {
  // The pages go in front of whichever of these two facts comes first, or at the end if there is
  // neither.
  const auto after = std::ranges::find_if(
      facts, [](const model::BookFact& fact) { return fact.label == "Language" || fact.label == "File"; });
  facts.insert(after, {"Pages", std::to_string(pages)});
}

std::vector<model::BookPageSection> sections(const model::BookPage& page, bool social) {
  using enum model::BookPageSection;
  // The order here is the order on the page. A series needs more than one book because this one is
  // among them, whereas by_author already leaves it out.
  const std::pair<model::BookPageSection, bool> all[] = {
      {overview, true},
      {about, !page.description.empty()},
      {highlights, page.highlight_count > 0},
      {community, social && page.book.work_id},
      {details, true},
      {series, page.series.size() > 1},
      {author, !page.by_author.empty()},
  };
  std::vector<model::BookPageSection> present;
  for (const auto& [section, is_present] : all) {
    if (is_present) present.push_back(section);
  }
  return present;
}

}  // namespace

model::BookPage book_page(const service::Account& account, const Id& id, bool social) {
  model::BookPage page{.book = library_book(account, id)};
  const model::BookMetadata& about = page.book.metadata;
  if (about.description) page.description = model::paragraphs(*about.description);
  page.facts = model::facts(page.book);
  if (about.series) page.series = books_of_series(account, about.series->name);
  page.by_author = others_by_author(account, page);
  // Cut only now, after others_by_author has seen the whole series. Done earlier, the volumes cut
  // from the row would turn up again among the author's other books.
  keep_row(page.series, id);
  page.by_author.resize(std::min(page.by_author.size(), most_books));
  page.highlight_count = static_cast<std::uint32_t>(account.cache->list_highlights({.book_id = id}).size());
  // Looks at the description, highlights and rows filled in above, so it must come after them.
  page.sections = sections(page, social);

  const model::EntityState entity = account.cache->entity_state(id.text());
  const auto link = core::sync::catalog_link(entity);
  if (const auto layers = core::sync::layered_metadata(entity))
    page.sources = metadata_sources(*layers, core::sync::catalog_suggestion(entity),
                                    link ? std::optional(link->method) : std::nullopt);
  // What follows comes from the linked catalog record. Without one the page is complete as it is,
  // with no series id or author links.
  if (!link || !link->canonical) return page;
  if (link->canonical->page_count) add_page_count(page.facts, *link->canonical->page_count);
  if (link->canonical->series_ref) page.series_id = link->canonical->series_ref->id;
  for (const model::Author& author : about.authors) {
    // The link keeps the book's spelling of the name and takes the catalog's id. An author whom
    // the catalog record doesn't name gets no link.
    const auto known = std::ranges::find_if(link->canonical->authors, [&](const model::CanonicalAuthor& canonical) {
      return model::is_same_title(canonical.name, author.name);
    });
    if (known != link->canonical->authors.end()) page.author_links.push_back({author.name, known->id});
  }
  return page;
}

// Chooses whether one field shows the file's value or the catalog's, and returns the book as it
// reads afterwards.
BookSummary show_source(service::Account& account, const Id& book, const std::string& field,
                        core::sync::Source source) {
  if (!std::ranges::count(core::sync::layered_fields, field))
    throw core::Failure(core::ErrorCategory::invalid_input, field + " can't come from the catalog.");
  // The result is dropped; the call stands here so that a failure comes before anything is
  // recorded.
  library_book(account, book);
  // The edits from keep_file_metadata come first and are recorded together with the choice of
  // source, in one call.
  core::sync::Edits edits = keep_file_metadata(account, book);
  edits.push_back(core::sync::set_field("book", book.text(), field, core::sync::source_value(source)));
  account.cache->record(std::move(edits));
  return library_book(account, book);
}

// Looks for the series through the reader's own books: the first whose catalog record names a
// series with the same title gives the id. The titles are compared because a record may name
// another series than the book does.
std::optional<Id> series_id_for_name(const service::Account& account, std::string_view name) {
  for (const BookSummary& book : books_of_series(account, std::string(name))) {
    const auto record = catalog_record(account, book.id);
    if (record && record->series_ref && model::is_same_title(record->series_ref->name, name))
      return record->series_ref->id;
  }
  return {};
}

namespace {

// Work on the workers captures `this` to reach context_, so the client must outlive its Calls. Ids
// and names are captured as copies.
class BookPage final : public interface::BookPageClient {
 public:
  explicit BookPage(const Context& context) : context_(context) {}

  core::Call<model::BookPage> bookPage(Id book, bool social) override {
    return context_.read([=](service::Account& account) { return book_page(account, book, social); });
  }
  core::Call<BookSummary> useFileValue(Id book, std::string field) override {
    return context_.edit(
        [=](service::Account& account) { return show_source(account, book, field, core::sync::Source::file); });
  }
  core::Call<BookSummary> resetFieldToCatalog(Id book, std::string field) override {
    return context_.edit(
        [=](service::Account& account) { return show_source(account, book, field, core::sync::Source::catalog); });
  }

  core::Call<void> confirmLinkSuggestion(Id book) override {
    return {context_.workers, [=, this](const Stop& stop) { confirm_link_suggestion(context_, book, stop); }};
  }
  core::Call<void> rejectLinkSuggestion(Id book) override {
    return {context_.workers, [=, this](const Stop& stop) { reject_link_suggestion(context_, book, stop); }};
  }
  core::Call<void> unlinkBook(Id book) override {
    return {context_.workers, [=, this](const Stop& stop) { unlink_book(context_, book, stop); }};
  }

  core::Call<model::CatalogWork> catalogWork(Id work) override {
    return {context_.workers, [=, this](const Stop& stop) { return catalog_work(context_, work, stop); }};
  }
  std::optional<model::CatalogWork> cachedCatalogWork(const Id& work) override {
    // There are two ways to have nothing: `now` gives no value, or no such work is stored.
    // value_or folds both into one empty optional, here and in the similar methods below.
    return context_.now([&](service::Account& account) { return cached_catalog_work(account, work); })
        .value_or(std::nullopt);
  }

  core::Call<model::AuthorPage> authorPage(std::string name) override {
    return context_.read([=](service::Account& account) { return author_page(account, name); });
  }
  core::Call<std::optional<model::AuthorProfile>> authorProfile(std::string name, std::optional<Id> author) override {
    return {context_.workers, [=, this](const Stop& stop) { return author_profile(context_, name, author, stop); }};
  }
  std::optional<model::AuthorProfile> cachedAuthorProfile(const std::string& name,
                                                          const std::optional<Id>& author) override {
    return context_.now([&](service::Account& account) { return cached_author_profile(account, name, author); })
        .value_or(std::nullopt);
  }
  std::optional<std::filesystem::path> authorPhotoPath(const Id& author) override {
    return context_.now([&](service::Account& account) { return author_photo_path(account, author); })
        .value_or(std::nullopt);
  }
  core::Call<std::optional<std::filesystem::path>> fetchAuthorPhoto(Id author) override {
    return {context_.workers, [=, this](const Stop& stop) { return fetch_author_photo(context_, author, stop); }};
  }

  core::Call<model::SeriesPage> seriesPage(Id series) override {
    return {context_.workers, [=, this](const Stop& stop) { return series_page(context_, series, stop); }};
  }
  core::Call<std::optional<model::SeriesPage>> cachedSeriesPage(Id series) override {
    return context_.read([=](service::Account& account) { return cached_series_page(account, series); });
  }
  // Cut from the stored series page, so it makes no request; without a stored page there is no
  // block.
  core::Call<std::optional<model::SeriesBlock>> cachedSeriesBlock(Id series, std::optional<Id> work,
                                                                  std::optional<Id> book) override {
    return context_.read([=](service::Account& account) {
      const auto page = cached_series_page(account, series);
      return page ? model::series_block(*page, work, book) : std::nullopt;
    });
  }
  core::Call<std::optional<Id>> seriesID(std::string name) override {
    return context_.read([=](service::Account& account) { return series_id_for_name(account, name); });
  }

 private:
  // The client's own copy, to which the running Calls refer.
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::BookPageClient> make_book_page(const Context& context) {
  return std::make_unique<BookPage>(context);
}

}  // namespace features
