#include "app/ui/library/browse.h"

#include "app/ui/design/texts.h"
#include "app/ui/library/model.h"
#include "app/ui/reader/model.h"

namespace app {

using model::GroupKey;

const std::vector<Grouping> groupings = {{GroupKey::none, "None", "none"},
                                         {GroupKey::author, "Author", "author"},
                                         {GroupKey::reading_status, "Reading Status", "readingStatus"},
                                         {GroupKey::genre, "Genre", "genre"},
                                         {GroupKey::tag, "Tag", "tag"},
                                         {GroupKey::series, "Series", "series"},
                                         {GroupKey::collection, "Shelf", "collection"},
                                         {GroupKey::format, "Format", "format"},
                                         {GroupKey::published, "Year Published", "published"},
                                         {GroupKey::added, "Month Added", "added"}};

std::string LibrarySection::countLabel() const { return counted(books.size(), "book"); }

Browse::Browse(LibraryModel& library) : library_(library), typing_(library.surroundings.after) {
  using namespace std::chrono_literals;
  query.react([this] { typing_.start(100ms, [this] { reload(bookList); }); });
  sort.react([this] { reload(bookList); });
  groupBy.react([this] {
    collapsedGroups = std::set<std::string>();
    reload(bookList);
  });
  selectedBooks.react([this] { library_.editing.follow(); });
}

void Browse::reload(unsigned parts) {
  if (library_.account.phase.peek() != Account::Phase::ready) return;
  if (std::exchange(dirty_, dirty_ | parts)) return;
  // A call without work: its answer comes in the next turn, and not when this has gone.
  reads_.run(core::Call<void>(core::Result<void>()), [this](const core::Result<void>& turn) {
    if (!turn) return;  // the account has gone
    const unsigned parts = std::exchange(dirty_, 0);
    interface::CoreClient& core = *library_.clients.core;
    // The first failure is shown, and leaves the rest of these as it was.
    const auto take = [this](auto& into, auto answer) {
      if (!answer) return library_.account.presentError(answer.error()), false;
      into.edit([&](auto& value) { value = std::move(*answer); });
      return true;
    };
    if ((!(parts & shelfList) || take(shelves, core.shelves())) &&
        (!(parts & pending) || take(library_.sync.pending, core.pendingSummary())) && parts & facets) {
      facets_.cancel();
      readFacets(0);
    }
    if (parts & settings && library_.settings) library_.settings->reload();
    if (parts & marks)
      for (const auto& [id, reader] : library_.readers()) reader->marksVersion = reader->marksVersion.peek() + 1;
    if (parts & bookList) listBooks();
    if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(false);
  });
}

// One after the other, while nothing fails.
void Browse::readFacets(std::size_t from) {
  using interface::CoreClient;
  static constexpr std::pair<core::Call<Facets> (CoreClient::*)(), Prop<Facets> Browse::*> lists[] = {
      {&CoreClient::authors, &Browse::authors},
      {&CoreClient::series, &Browse::series},
      {&CoreClient::tags, &Browse::tags},
      {&CoreClient::genres, &Browse::genres},
      {&CoreClient::collections, &Browse::collections}};
  if (from == std::size(lists)) return;
  facets_.run((library_.clients.core->*lists[from].first)(), [this, from](core::Result<Facets> answer) {
    if (!answer) return library_.account.presentError(answer.error());
    (this->*lists[from].second).edit([&](Facets& list) { list = std::move(*answer); });
    readFacets(from + 1);
  });
}

void Browse::listBooks() {
  typing_.cancel();
  listing_.cancel();
  const auto scope = this->scope();
  const auto show = [this](Books found, const std::vector<model::BookGroup>& groups) {
    places_.clear();
    places_.reserve(found.size());
    for (std::size_t i = 0; i < found.size(); ++i) places_.emplace(found[i].id, i);
    std::vector<LibrarySection> grouped;
    for (const model::BookGroup& group : groups) {
      LibrarySection& section = grouped.emplace_back(group.key, group.title);
      for (const core::Id& id : group.books)
        if (const auto place = places_.find(id); place != places_.end()) section.books.push_back(place->second);
    }
    books.edit([&](Books& now) { now = std::move(found); });
    sections.edit([&](auto& now) { now = std::move(grouped); });
    version = version.peek() + 1;
    Ids selected = selectedBooks.peek();
    std::erase_if(selected, [&](const std::string& id) { return !places_.contains(core::Id::parse(id)); });
    selectedBooks = selected;
    revealed_.clear();
    library_.editing.refresh();
  };
  if (!scope) {
    isLoading = false;
    return show({}, {});
  }
  interface::CoreClient& core = *library_.clients.core;
  const auto failed = [this](const core::CoreError& error) {
    if (!error.is_cancelled) isLoading = false;
    library_.account.presentError(error);
  };
  if (groupBy.peek() == GroupKey::none)
    listing_.run(core.browse(*scope, query.peek(), sort.peek()), [=, this](core::Result<Books> found) {
      if (!found) return failed(found.error());
      isLoading = false;
      show(std::move(*found), {});
    });
  else
    listing_.run(core.browseGrouped(*scope, query.peek(), sort.peek(), groupBy.peek()),
                 [=, this](core::Result<model::GroupedBooks> found) {
                   if (!found) return failed(found.error());
                   isLoading = false;
                   show(std::move(found->books), found->groups);
                 });
  if (library_.navigation.selection.peek().kind != SidebarItem::library || !query.peek().empty()) {
    recentlyAdded.edit([](Books& rail) { rail.clear(); });
    return;
  }
  listing_.run(core.listBooks({model::SortKey::added, false}), [this](core::Result<Books> found) {
    if (!found) return library_.account.presentError(found.error());
    found->resize(std::min(found->size(), railLimit));
    recentlyAdded.edit([&](Books& rail) { rail = std::move(*found); });
  });
}

bool Browse::isBrowsingBooks() const { return scope().has_value(); }

std::optional<model::BrowseScope> Browse::scope() const {
  using model::BrowseScope;
  const SidebarItem& item = *library_.navigation.selection;
  switch (item.kind) {
    case SidebarItem::library: return BrowseScope{};
    case SidebarItem::shelf:
      for (const model::SmartShelf& shelf : *shelves)
        if (shelf.id.text() == item.name) return BrowseScope{BrowseScope::query, shelf.query};
      return {};
    case SidebarItem::author: return BrowseScope{BrowseScope::author, item.name};
    case SidebarItem::series: return BrowseScope{BrowseScope::series, item.name};
    case SidebarItem::tag: return BrowseScope{BrowseScope::tag, item.name};
    case SidebarItem::genre: return BrowseScope{BrowseScope::genre, item.name};
    case SidebarItem::collection: return BrowseScope{BrowseScope::collection, item.name};
    case SidebarItem::suggestions: return {};
  }
  return {};
}

std::string Browse::currentQuery() const {
  const auto scope = this->scope();
  return scope ? model::browse_query(*scope, *query) : "";
}

const model::BookSummary* Browse::find(const core::Id& id) const {
  const Books& now = *books;
  const auto place = places_.find(id);
  return place == places_.end() ? nullptr : &now[place->second];
}

std::optional<model::BookSummary> Browse::selectedBook() const {
  if (selectedBooks->size() != 1) return {};
  const core::Id id = core::Id::parse(*selectedBooks->begin());
  if (const model::BookSummary* book = find(id)) return *book;
  if (!library_.navigation.top() && revealed_ != *selectedBooks) return {};
  const auto book = library_.clients.core->book(id);
  return book ? std::optional(*book) : std::nullopt;
}

void Browse::showRecentlyAdded() {
  layout = Layout::grid;
  sort = model::BookSort{model::SortKey::added, false};
}

void Browse::toggleCollapsed(const std::string& key) {
  collapsedGroups.edit([&](std::set<std::string>& closed) {
    if (!closed.erase(key)) closed.insert(key);
  });
}

void Browse::selected() {
  library_.navigation.path.edit([](auto& pages) { pages.clear(); });
  selectedBooks = is_revealing_ ? revealed_ : Ids();
  isLoading = isBrowsingBooks();
  reload(bookList);
}

void Browse::reveal(const core::Id& book) {
  revealed_ = Ids{book.text()};
  is_revealing_ = true;
  library_.navigation.selection = SidebarItem{};
  is_revealing_ = false;
  query = "";
  listing_.cancel();  // it may not hold the book
  reload(bookList);
  selectedBooks = revealed_;
}

void Browse::clear() {
  typing_.cancel();
  listing_.cancel();
  facets_.cancel();
  reads_.cancel();
  dirty_ = 0;
  places_.clear();
  books.edit([](Books& now) { now.clear(); });
  recentlyAdded.edit([](Books& now) { now.clear(); });
  for (auto* list : {&authors, &series, &tags, &genres, &collections}) *list = Facets();
  sections = std::vector<LibrarySection>();
  shelves = std::vector<model::SmartShelf>();
  selectedBooks = Ids();
  collapsedGroups = std::set<std::string>();
  query = "";
  typing_.cancel();
  isLoading = false;
}

}  // namespace app
