#include "app/ui/library/navigation.h"

#include <algorithm>

#include "app/ui/library/model.h"
#include "core/base/text.h"

namespace app {

static constexpr std::string_view kinds[] = {"library", "shelf", "author",     "series",
                                             "tag",     "genre", "collection", "suggestions"};

std::string SidebarItem::id() const { return std::string(kinds[kind]) + '/' + name; }

std::optional<SidebarItem> SidebarItem::of(std::string_view id) {
  const std::size_t end = id.find('/');
  const auto kind = std::ranges::find(kinds, id.substr(0, end));
  if (end == std::string_view::npos || kind == std::end(kinds)) return {};
  return SidebarItem{Kind(kind - kinds), std::string(id.substr(end + 1))};
}

std::string Navigation::title() const {
  const SidebarItem& item = *selection;
  switch (item.kind) {
    case SidebarItem::library: return "Library";
    case SidebarItem::suggestions: return "Suggestions";
    case SidebarItem::shelf:
      for (const model::SmartShelf& shelf : *library_.browse.shelves)
        if (shelf.id.text() == item.name) return shelf.name;
      return "Smart Shelf";
    default: return item.name;
  }
}

Page* Navigation::top() const { return path->empty() ? nullptr : path->back().get(); }

void Navigation::refresh() {
  if (!top() || !top()->refresh()) library_.sync.start();
}

void Navigation::closePagesOf(const std::vector<core::Id>& books) {
  const auto& pages = path.peek();
  const auto first = std::ranges::find_if(pages, [&](const std::shared_ptr<Page>& page) {
    return std::ranges::any_of(books, [&](const core::Id& book) { return page->isOf(book); });
  });
  if (first != pages.end()) path = std::vector(pages.begin(), first);
}

void Navigation::clear() {
  path.edit([](auto& pages) { pages.clear(); });
  selection = SidebarItem{};
}

void Navigation::push(std::shared_ptr<Page> page) {
  if (top() && top()->key() == page->key()) return;
  path.edit([&](auto& pages) { pages.push_back(std::move(page)); });
}

void Navigation::openBook(const core::Id& book) { openReader(book); }

void Navigation::openWork(const core::Id& work, const std::string& /*title*/) {
  if (library_.covers)
    if (const auto book = library_.covers->bookOf(work)) openBook(*book);
}

void Navigation::openAuthor(const std::string& name, const std::optional<core::Id>&) {
  if (const auto trimmed = core::trim(name); !trimmed.empty())
    selection = SidebarItem{SidebarItem::author, std::string(trimmed)};
}

void Navigation::openSeries(const std::string& name, const std::optional<core::Id>&) {
  if (!name.empty()) selection = SidebarItem{SidebarItem::series, name};
}

void Navigation::openReader(const core::Id& book) {
  if (library_.hooks.openReader) library_.hooks.openReader(book);
}

void Navigation::revealBook(const core::Id& book) {
  selection = SidebarItem{};
  library_.browse.query = "";
  library_.browse.selectedBooks = Ids{book.text()};
  showInspector = true;
}

bool Navigation::openLink(const std::string& /*address*/) { return false; }

}  // namespace app
