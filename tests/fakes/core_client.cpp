/*
 * Answers a library client's calls from an in-memory FakeLibrary and from public fields that a
 * test can set. Each call does its work through library_.later or library_.now under a method
 * name, and a refused input throws core::Failure inside the function passed there. Those functions
 * capture parameters and locals by reference, so they have to run before the method returns. Lists
 * of books come from find, which filters by scope and text and then sorts. Changes to a single
 * book go through edit, so a failed one leaves the stored book as it was.
 */
#include "tests/fakes/core_client.h"

namespace fakes {

// Only the flag changes; the account and the library's books stay.
core::Call<void> FakeCoreClient::signOut() {
  return library_.later("signOut", [&] { is_signed_in = false; });
}

// The title is the file name without its last extension, and an equal title counts as already
// there: after "Emma.epub", "Emma.pdf" gives back the first book's id with true and adds nothing.
// Progress is reported in both cases.
core::Call<interface::ImportResult> FakeCoreClient::importFile(std::filesystem::path file, Report report) {
  return library_.later("importFile", [&] {
    for (const model::Progress& step : progress) report(step);
    Book book;
    book.metadata.title = file.stem().string();
    for (const Book& known : library_.books)
      if (known.metadata.title == book.metadata.title) return interface::ImportResult{known.id, true};
    // Drawn only once the book is known to be new, so a repeated import uses up no id.
    book.id = library_.new_id();
    library_.books.push_back(book);
    return interface::ImportResult{.book_id = book.id};
  });
}

core::Call<interface::SyncReport> FakeCoreClient::sync(Report report) {
  return library_.later("sync", [&] {
    for (const model::Progress& step : progress) report(step);
    return sync_report;
  });
}

// The time is ignored and no progress is reported; the answer is the same as that of sync.
core::Call<interface::SyncReport> FakeCoreClient::backgroundSync(std::chrono::milliseconds) {
  return give("backgroundSync", sync_report);
}

core::Result<model::PendingSummary> FakeCoreClient::pendingSummary() {
  return library_.now("pendingSummary", [&] { return pending; });
}

core::Call<std::uint32_t> FakeCoreClient::retryParked() {
  return library_.later("retryParked", [&] {
    // Parked is added to queued before the exchange sets it to 0 and returns the old number. With
    // 2 queued and 3 parked this leaves 5 and 0 and answers 3.
    pending.queued += pending.parked;
    pending.last_error.reset();
    return std::exchange(pending.parked, 0);
  });
}

auto FakeCoreClient::book(const Id& id) -> core::Result<Book> {
  return library_.now("book", [&] { return library_.book(id); });
}

auto FakeCoreClient::queryBooks(std::string query, model::BookSort sort) -> core::Call<Books> {
  // "status=pending" is the one query taken as a condition: it searches with an empty text, which
  // keeps every book, and the next line drops those with another status. Any other query is plain
  // text.
  Books found = find({}, query == "status=pending" ? "" : query, sort);
  if (query == "status=pending") std::erase_if(found, [](const Book& book) { return book.status != "pending"; });
  return give("queryBooks", std::move(found));
}

core::Call<model::LibraryStart> FakeCoreClient::libraryStart(model::BookSort sort) {
  // The second list ignores the order asked for: it is by time added, descending, so the newest
  // come first.
  model::LibraryStart start{find({}, {}, sort), find({}, {}, {model::SortKey::added, false})};
  // Counted before the lists are cut, so 250 books give a count of 250 with 100 books and 12
  // newest. The min keeps resize from padding a small library with empty books.
  start.count = start.books.size();
  start.books.resize(std::min<std::size_t>(start.count, 100));
  start.newest.resize(std::min<std::size_t>(start.count, 12));
  return give("libraryStart", std::move(start));
}

auto FakeCoreClient::browse(model::BrowseScope scope, std::string text, model::BookSort sort) -> core::Call<Books> {
  return give("browse", find(scope, text, sort));
}

core::Call<model::GroupedBooks> FakeCoreClient::browseGrouped(model::BrowseScope scope, std::string text,
                                                              model::BookSort sort, model::GroupKey key) {
  return library_.later("browseGrouped", [&] {
    // Only readings with a status get an entry, so a book that was never given one is simply
    // absent from the map.
    std::map<Id, model::Shelf> statuses;
    for (const auto& [book, reading] : library_.reading)
      if (reading.status) statuses[book] = *reading.status;
    Books books = find(scope, text, sort);
    // The groups are made while books still holds the list, since the next line moves it away.
    auto groups = model::group_books(books, key, statuses);
    return model::GroupedBooks{std::move(books), std::move(groups)};
  });
}

core::Result<std::vector<model::SmartShelf>> FakeCoreClient::shelves() {
  return library_.now("shelves", [&] { return library_.shelves; });
}

auto FakeCoreClient::shelfBooks(Id id) -> core::Call<Books> {
  return library_.later("shelfBooks", [&] {
    // The stored query is used as plain text in title, series, authors and tags, without the
    // special case of queryBooks.
    const model::SmartShelf& found = shelf(id);
    return find({}, found.query, found.sort);
  });
}

core::Call<model::SmartShelf> FakeCoreClient::createShelf(std::string name, std::string query, model::BookSort sort) {
  return library_.later("createShelf", [&] {
    // Trimming is for the check alone: a name of spaces is refused, while " Sea " is stored with
    // its spaces.
    if (core::trim(name).empty()) throw core::Failure(core::CoreError::invalid({{"name", "Give the shelf a name."}}));
    return library_.shelves.emplace_back(library_.new_id(), name, query, sort);
  });
}

core::Call<void> FakeCoreClient::updateShelf(Id id, std::string name, std::string query, model::BookSort sort) {
  // The shelf is replaced as a whole under the same id, so name, query and sort must all be
  // passed, even those that don't change.
  return library_.later("updateShelf", [&] { shelf(id) = {id, name, query, sort}; });
}

core::Call<void> FakeCoreClient::deleteShelf(Id id) {
  return library_.later("deleteShelf", [&] { std::erase(library_.shelves, shelf(id)); });
}

auto FakeCoreClient::updateMetadata(Id id, model::MetadataInput input) -> core::Call<Book> {
  return edit("updateMetadata", id, [&](Book& book) {
    auto clean = model::clean_metadata(input, model::metadata_input(book));
    // Thrown before anything is assigned, so a refused input changes nothing.
    if (!clean) throw core::Failure(clean.error());
    model::BookMetadata about = model::book_metadata(*std::move(clean));
    // Identifiers, tags and subjects stay those of the book, whatever the input made of them. They
    // have to be copied first because the assignment below replaces all the metadata at once.
    about.identifiers = book.metadata.identifiers;
    about.tags = book.metadata.tags;
    about.subjects = book.metadata.subjects;
    book.metadata = std::move(about);
  });
}

auto FakeCoreClient::replaceTags(Id id, std::vector<std::string> tags) -> core::Call<Book> {
  return edit("replaceTags", id, [&](Book& book) { book.metadata.tags = tags; });
}

auto FakeCoreClient::setGenreHidden(Id id, std::string genre, bool hidden) -> core::Call<Book> {
  // The two calls are opposites, so the genre ends up in exactly one of the lists: hiding "Horror"
  // takes it out of genres and puts it in hidden_genres, even if it was in neither before.
  return edit("setGenreHidden", id, [&](Book& book) {
    set(book.genres, genre, !hidden);
    set(book.hidden_genres, genre, hidden);
  });
}

core::Call<void> FakeCoreClient::setTag(std::vector<Id> books, std::string tag, bool present) {
  return library_.later("setTag", [&] {
    for (const Id& id : books) set(library_.book(id).metadata.tags, tag, present);
  });
}

core::Call<void> FakeCoreClient::setCollection(std::vector<Id> books, std::string collection, bool present) {
  return library_.later("setCollection", [&] {
    for (const Id& id : books) set(library_.book(id).collections, collection, present);
  });
}

core::Call<std::uint32_t> FakeCoreClient::deleteBooks(std::vector<Id> books) {
  return library_.later("deleteBooks", [&] {
    // Counts the ids that removed something, so an unknown id, or the same id a second time, adds
    // 0.
    std::uint32_t count = 0;
    for (const Id& id : books)
      count += std::erase_if(library_.books, [&](const Book& book) { return book.id == id; }) > 0;
    return count;
  });
}

// Gives the stored shelf itself and not a copy, which is how the assignment in updateShelf reaches
// the library.
model::SmartShelf& FakeCoreClient::shelf(const Id& id) {
  return FakeLibrary::find(library_.shelves, id, "That shelf is gone.");
}

// Erasing first keeps a name from being there twice. A name that was already there moves to the
// end: setting "a" in a, b gives b, a.
void FakeCoreClient::set(std::vector<std::string>& names, const std::string& name, bool present) {
  std::erase(names, name);
  if (present) names.push_back(name);
}

// Browsing, facets and text search all take a book's names from here, so a new kind needs a case
// here to work in them. Kinds without names, such as all and query, give an empty list.
std::vector<std::string> FakeCoreClient::names(const Book& book, model::BrowseScope::Kind kind) {
  switch (kind) {
    case model::BrowseScope::author: return model::author_names(book.metadata);
    case model::BrowseScope::series:
      return book.metadata.series ? std::vector{book.metadata.series->name} : std::vector<std::string>();
    case model::BrowseScope::tag: return book.metadata.tags;
    case model::BrowseScope::genre: return book.genres;
    case model::BrowseScope::collection: return book.collections;
    default: return {};
  }
}

// Ignores case and the spaces around the text. An empty text is part of any string, so it matches
// every book. Genres and collections are not searched.
bool FakeCoreClient::holds(const Book& book, std::string_view text) {
  // The line breaks between names keep a match from running over two of them: "annbob" is not
  // found in "Ann" and "Bob".
  std::string all = book.metadata.title;
  for (const auto kind : {model::BrowseScope::author, model::BrowseScope::series, model::BrowseScope::tag})
    for (const std::string& name : names(book, kind)) all += "\n" + name;
  return core::lower(all).contains(core::lower(core::trim(text)));
}

// A scope of a named kind keeps the books that have exactly that name, case included, while a
// query scope searches its text as holds does. The text then narrows what the scope let in.
auto FakeCoreClient::find(const model::BrowseScope& scope, std::string_view text, model::BookSort sort) const -> Books {
  Books found;
  for (const Book& book : library_.books) {
    const bool is_inside =
        scope.kind == model::BrowseScope::all ||
        (scope.kind == model::BrowseScope::query ? holds(book, scope.text)
                                                 : std::ranges::count(names(book, scope.kind), scope.text) > 0);
    if (is_inside && holds(book, text)) found.push_back(book);
  }
  // Equal first parts fall back on the title in lower case. A missing author, series or date
  // becomes "" and so comes first in ascending order. Only the first author counts.
  const auto key = [&](const Book& book) {
    const model::BookMetadata& about = book.metadata;
    const std::string title = core::lower(about.title);
    switch (sort.key) {
      case model::SortKey::author:
        return std::pair(about.authors.empty() ? "" : core::lower(about.authors[0].name), title);
      case model::SortKey::series: return std::pair(about.series ? model::series_label(*about.series) : "", title);
      case model::SortKey::added: return std::pair(book.created_hlc.value_or(""), title);
      case model::SortKey::published: return std::pair(about.published.value_or(""), title);
      case model::SortKey::modified: return std::pair(book.modified_hlc.value_or(""), title);
      default: return std::pair(title, title);
    }
  };
  // Books with equal keys keep the library's order; the reversal for a descending sort turns that
  // order round as well.
  std::ranges::stable_sort(found, {}, key);
  if (!sort.ascending) std::ranges::reverse(found);
  return found;
}

// The map merges equal names and keeps them sorted, so two books tagged "sea" and one tagged "art"
// answer art 1, sea 2.
auto FakeCoreClient::facets(const char* method, model::BrowseScope::Kind kind) -> core::Call<Facets> {
  std::map<std::string, std::uint32_t> counts;
  for (const Book& book : library_.books)
    for (const std::string& name : names(book, kind)) ++counts[name];
  Facets facets;
  for (const auto& [name, count] : counts) facets.push_back({name, count});
  return give(method, facets);
}

}  // namespace fakes
