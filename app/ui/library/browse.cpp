/*
 * Holds the state of the library's list: the books, their sections, the facets, the selection and
 * how the reader wants them shown. A change of query, sort or grouping asks the library to reload
 * the list; listBooks() then makes one question of them and the place, and its answer replaces
 * books, sections and selection together. Sections refer to books by position, and find() uses an
 * index of positions, so both depend on the present contents of books. Choices of layout, sort and
 * grouping are kept in the preferences.
 */
#include "app/ui/library/browse.h"

#include <algorithm>
#include <tuple>

#include "app/ui/design/texts.h"
#include "app/ui/library/listed.h"
#include "app/ui/library/model.h"
#include "core/base/enumeration.h"

namespace app {

using model::GroupKey;

// The last text of a row is what the preferences store, so changing it loses the choice that a
// reader has saved. keep() looks up the present key here, so a new key needs a row.
constexpr Grouping groupings[] = {{GroupKey::none, "None", "none"},
                                  {GroupKey::author, "Author", "author"},
                                  {GroupKey::reading_status, "Reading Status", "readingStatus"},
                                  {GroupKey::genre, "Genre", "genre"},
                                  {GroupKey::tag, "Tag", "tag"},
                                  {GroupKey::series, "Series", "series"},
                                  {GroupKey::collection, "Shelf", "collection"},
                                  {GroupKey::format, "Format", "format"},
                                  {GroupKey::published, "Year Published", "published"},
                                  {GroupKey::added, "Month Added", "added"}};

// restore() compares by prefix, so no stored id may begin with another one.
constexpr SortOption sorts[] = {{model::SortKey::title, "Title", "title"},
                                {model::SortKey::author, "Author", "author"},
                                {model::SortKey::series, "Series", "series"},
                                {model::SortKey::added, "Date Added", "added"},
                                {model::SortKey::published, "Published", "published"},
                                {model::SortKey::modified, "Modified", "modified"}};

std::string LibrarySection::countLabel() const { return counted(books.size(), "book"); }

static constexpr model::BookSort newest{model::SortKey::added, false};

Browse::Browse(LibraryModel& library) : library_(library), typing_(library.surroundings.after) {
  using namespace std::chrono_literals;
  // This comes before the reactions are set, so that restoring doesn't save the same values again
  // or ask for a reload.
  restore();
  query.react([this] {
    // That the search has found nothing doesn't mean that the place is empty.
    if (query.peek().empty() && books.peek().empty()) isLoading = true;
    // The short wait spares a request for each letter. listBooks() cancels it, since it reads the
    // latest query anyway.
    typing_.start(100ms, [this] { library_.reload(LibraryModel::bookList); });
  });
  layout.react([this] { keep(); });
  sort.react([this] {
    // Any other order ends the glance at the newest books, and from then on keep() saves what the
    // reader chose.
    glances_ &= sort.peek() == newest;
    keep();
    library_.reload(LibraryModel::bookList);
  });
  groupBy.react([this] {
    keep();
    // The closed groups are known by keys of the former grouping, which mean nothing in the new
    // one.
    collapsedGroups = std::set<std::string>();
    library_.reload(LibraryModel::bookList);
  });
  selectedBooks.react([this] { library_.editing.follow(); });
}

static constexpr char keptGroup[] = "library.groupBy", keptLayout[] = "library-layout", keptSort[] = "library-sort";

void Browse::restore() {
  const Preferences& kept = library_.surroundings.preferences;
  const std::string group = kept.get(keptGroup), order = kept.get(keptSort);
  // An unknown or missing id matches no row, and the default stays.
  for (const Grouping& grouping : groupings)
    if (grouping.id == group) groupBy = grouping.key;
  if (const std::string shown = kept.get(keptLayout); !shown.empty())
    layout = shown == "table" ? Layout::table : Layout::grid;
  for (const SortOption& option : sorts)
    if (order.starts_with(option.id)) sort = model::BookSort{option.key, !order.ends_with(" down")};
}

void Browse::keep() const {
  Preferences& kept = library_.surroundings.preferences;
  kept.set(keptGroup, std::string(core::row_of(groupings, groupBy.peek()).id));
  kept.set(keptLayout, layout.peek() == Layout::table ? "table" : "grid");
  // During a glance the default order is stored, so that the passing order doesn't come back at
  // the next start.
  const model::BookSort order = glances_ ? model::BookSort() : sort.peek();
  kept.set(keptSort, std::string(core::row_of(sorts, order.key).id) + (order.ascending ? "" : " down"));
}

void Browse::listFacets() {
  // A chain that still runs is stopped first, or two of them would fill the same lists.
  facets_.cancel();
  readFacets(0);
}

// One after the other, while nothing fails.
void Browse::readFacets(std::size_t from) {
  using interface::CoreClient;
  // Each request stands beside the property that takes its answer, so a further list needs only a
  // row here.
  static constexpr std::pair<core::Call<Facets> (CoreClient::*)(), Prop<Facets> Browse::*> lists[] = {
      {&CoreClient::authors, &Browse::authors},
      {&CoreClient::series, &Browse::series},
      {&CoreClient::tags, &Browse::tags},
      {&CoreClient::genres, &Browse::genres},
      {&CoreClient::collections, &Browse::collections}};
  if (from == std::size(lists)) return;
  facets_.run((library_.clients.core->*lists[from].first)(), [this, from](core::Result<Facets> answer) {
    // A failure ends the chain, and the lists that were not reached keep their former contents.
    if (!answer) return library_.account.presentError(answer.error());
    this->*lists[from].second = std::move(*answer);
    readFacets(from + 1);
  });
}

void Browse::listBooks() {
  typing_.cancel();
  const auto scope = this->scope();
  // The volumes of a series have an order of their own, until the reader wants another one.
  model::BookSort order = sort.peek();
  const bool isSeries = groupBy.peek() == GroupKey::series || (scope && scope->kind == model::BrowseScope::series);
  // Only the default order gives way to the order of the series. Any other one is taken as the
  // reader's wish.
  if (isSeries && order == model::BookSort()) order.key = model::SortKey::series;
  std::optional<Question> question;
  if (scope) question.emplace(*scope, query.peek(), order, groupBy.peek());
  // The first list of a selection is shown, though something has changed since: a long one takes its time.
  if (isLoading.peek() && question && question == asked_) return void(is_old_ = true);
  listing_.cancel();
  // Remembered until the answer or a failure, so that a repeated question can be recognised while
  // it is under way.
  asked_ = question;
  is_old_ = false;
  const auto show = [this](Books found, const std::vector<model::BookGroup>& groups) {
    // An empty answer that is already out of date doesn't end the loading, because another list
    // follows at once.
    isLoading = is_old_ && found.empty();
    // The index holds positions in the old list, so it goes before find() is used on the new one.
    places_.clear();
    // After the swap, found holds the old books, which go to freeing_ instead of being destroyed
    // within the edit.
    books.edit([&](Books& now) { now.swap(found); });
    freeing_.take(std::move(found));
    std::vector<LibrarySection> grouped;
    for (const model::BookGroup& group : groups) {
      LibrarySection& section = grouped.emplace_back(group.key, group.title);
      for (const core::Id& id : group.books)
        if (const model::BookSummary* book = find(id)) section.books.push_back(std::size_t(book - books.peek().data()));
    }
    count = books.peek().size();
    findRecentlyAdded();
    sections.edit([&](auto& now) { now = std::move(grouped); });
    version = version.peek() + 1;
    if (!selectedBook()) {  // else its form is open, though this list may lack it
      Ids selected = selectedBooks.peek();
      // Books that are no longer listed leave the selection, so that nothing unseen stays
      // selected.
      std::erase_if(selected, [&](const std::string& id) { return !find(core::Id::parse(id)); });
      selectedBooks = selected;
    }
    if (!revealed_.empty() && layout.peek() == Layout::grid) library_.get<Revealed>().book = *revealed_.begin();
    // Cleared only now, because selectedBook() above still needs it to accept a revealed book that
    // the list lacks.
    revealed_.clear();
    library_.editing.refresh();
    // Forgotten before the possible repeat, which would otherwise look like the question just
    // answered. The exchange lets an outdated list be repeated once, however many changes came
    // meanwhile.
    asked_.reset();
    if (std::exchange(is_old_, false)) listBooks();
  };
  if (!scope) return show({}, {});
  interface::CoreClient& core = *library_.clients.core;
  const auto failed = [this](const core::CoreError& error) {
    // A cancelled request may already have a successor, to which isLoading and asked_ then belong.
    if (error.is_cancelled()) return;
    isLoading = false;
    asked_.reset();
    library_.account.presentError(error);
  };
  // The scope and order are captured by value, as this may run only after the quick start has been
  // answered.
  const auto list = [=, this, &core] {
    if (groupBy.peek() == GroupKey::none)
      listing_.run(core.browse(*scope, query.peek(), order), [=, this](core::Result<Books> found) {
        if (!found) return failed(found.error());
        show(std::move(*found), {});
      });
    else
      listing_.run(core.browseGrouped(*scope, query.peek(), order, groupBy.peek()),
                   [=, this](core::Result<model::GroupedBooks> found) {
                     if (!found) return failed(found.error());
                     show(std::move(found->books), found->groups);
                   });
  };
  // The quick start serves only the plain, ungrouped library while no books are shown. If it
  // brings 60 of 5000 books, begin() shows these until the full list arrives; if it brings all of
  // them, this step is skipped.
  if (!books.peek().empty() || *question != Question({}, "", sort.peek(), GroupKey::none)) return list();
  listing_.run(core.libraryStart(sort.peek()), [=, this](core::Result<model::LibraryStart> start) {
    if (!start) return failed(start.error());
    if (start->count > start->books.size()) begin(std::move(*start));
    list();
  });
}

void Browse::begin(model::LibraryStart start) {
  // The count is that of the whole library and not of the few books that are here so far.
  count = start.count;
  recentlyAdded.edit([&](Books& rail) { rail = std::move(start.newest); });
  places_.clear();
  books.edit([&](Books& now) { now = std::move(start.books); });
  version = version.peek() + 1;
}

// Without a search, the whole library is in `books`.
void Browse::findRecentlyAdded() {
  const bool isWhole = library_.navigation.selection.peek().kind == SidebarItem::library && query.peek().empty();
  if (!isWhole && library_.navigation.phone) return;  // its rail stands beneath this list, and keeps its place
  std::vector<const model::BookSummary*> newest;
  if (isWhole)
    for (const model::BookSummary& book : books.peek()) newest.push_back(&book);
  const auto end = newest.begin() + std::ptrdiff_t(std::min(newest.size(), railLimit));
  // Only the front of the rail's length is sorted, not the whole library. Equal times are ordered
  // by id, so that the rail doesn't change between two lists.
  std::partial_sort(newest.begin(), end, newest.end(), [](const auto* a, const auto* b) {
    return std::tie(a->created_hlc, a->id) > std::tie(b->created_hlc, b->id);
  });
  recentlyAdded.edit([&](Books& rail) {
    rail.clear();
    for (auto book = newest.begin(); book != end; ++book) rail.push_back(**book);
  });
}

bool Browse::isBrowsingBooks() const { return scope().has_value(); }

std::optional<model::BrowseScope> Browse::scope() const {
  return library_.navigation.place().scope(library_.navigation.selection->name);
}

std::string Browse::currentQuery() const {
  const auto scope = this->scope();
  return scope ? model::browse_query(*scope, *query) : "";
}

std::string Browse::question() const {
  // For a sort key numbered 3, descending, and the query "dune", this gives "3 down dune".
  const model::BookSort& order = sort.peek();
  return std::to_string(int(order.key)) + (order.ascending ? " up " : " down ") + query.peek();
}

// Looks a book up by hash, in a table that is built at the first call after places_ was cleared.
// Whoever changes books must clear places_ too, and the pointer returned holds only until then.
const model::BookSummary* Browse::find(const core::Id& id) const {
  constexpr std::uint32_t none = -1;
  const Books& now = *books;
  const auto place = [&](const core::Id& of) -> std::uint32_t& {
    std::size_t at = std::hash<core::Id>()(of);
    while (places_[at %= places_.size()] != none && now[places_[at]].id != of) ++at;
    return places_[at];
  };
  if (places_.empty()) {
    // Four slots for each book and one more, 4001 for 1000 books, keep a slot free at all times,
    // even for an empty list. Without one, the search for an unknown id would never end.
    places_.assign(4 * now.size() + 1, none);
    for (std::uint32_t i = 0; i < now.size(); ++i) place(now[i].id) = i;
  }
  const std::uint32_t found = place(id);
  return found == none ? nullptr : &now[found];
}

std::optional<model::BookSummary> Browse::selectedBook() const {
  if (selectedBooks->size() != 1) return {};
  const core::Id id = core::Id::parse(*selectedBooks->begin());
  if (const model::BookSummary* book = find(id)) return *book;
  // A selected book that the list lacks is fetched from the core only on the phone, with a page
  // open on top, or while it is being revealed. Otherwise it counts as not selected.
  if (!library_.navigation.phone && !library_.navigation.top() && revealed_ != *selectedBooks) return {};
  const auto book = library_.clients.core->book(id);
  return book ? std::optional(*book) : std::nullopt;
}

void Browse::showRecentlyAdded() {
  layout = Layout::grid;
  // Set before the sort, whose reaction calls keep() and would otherwise store this order as the
  // reader's own.
  glances_ = true;
  sort = newest;
}

void Browse::endGlance() {
  // This goes back to the default order, not to the one before the glance.
  if (glances_) sort = model::BookSort();
}

void Browse::toggleCollapsed(const std::string& key) {
  collapsedGroups.edit([&](std::set<std::string>& closed) {
    // Erasing tells whether the key was there: if nothing was removed the group was open, and is
    // now closed.
    if (!closed.erase(key)) closed.insert(key);
  });
}

void Browse::selected() {
  endGlance();
  library_.navigation.path.edit([](auto& pages) { pages.clear(); });
  // Another place starts with nothing selected, except when reveal() leads there with its book.
  selectedBooks = is_revealing_ ? revealed_ : Ids();
  isLoading = isBrowsingBooks();
  library_.reload(LibraryModel::bookList);
}

void Browse::reveal(const core::Id& book) {
  revealed_ = Ids{book.text()};
  // True only while the selection is being set, so that selected() can tell this change from one
  // made by the reader.
  is_revealing_ = true;
  library_.navigation.selection = SidebarItem{};
  is_revealing_ = false;
  // A search that is still typed in could hide the book.
  query = "";
  listing_.cancel();  // it may not hold the book
  asked_.reset();
  library_.reload(LibraryModel::bookList);
  // Set here as well, so that the book is selected even if the place didn't change.
  selectedBooks = revealed_;
}

}  // namespace app
