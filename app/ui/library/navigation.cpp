#include "app/ui/library/navigation.h"

#include <algorithm>

#include "app/ui/library/model.h"
#include "core/base/text.h"
#include "core/model/social/share.h"
#include "core/model/web_site.h"

namespace app {

std::string SidebarItem::id() const { return kind + '/' + name; }

std::optional<SidebarItem> SidebarItem::of(std::string_view id) {
  const std::size_t end = id.find('/');
  if (end == std::string_view::npos) return {};
  return SidebarItem{std::string(id.substr(0, end)), std::string(id.substr(end + 1))};
}

Place& Navigation::placeOf(const SidebarItem& item) const {
  const auto found = std::ranges::find(places, item.kind, &Place::kind);
  return found == places.end() ? *places.front() : **found;
}

Page* Navigation::top() const { return path->empty() ? nullptr : path->back().get(); }

void Navigation::refresh() {
  if (!(top() ? top()->refresh() : place().refresh(selection->name))) library_.sync.syncNow();
}

void Navigation::closePagesOf(const std::vector<core::Id>& books) {
  const auto& pages = path.peek();
  const auto first = std::ranges::find_if(pages, [&](const std::shared_ptr<Page>& page) {
    return std::ranges::any_of(books, [&](const core::Id& book) { return page->isOf(book); });
  });
  if (first != pages.end()) path = std::vector(pages.begin(), first);
}

void Navigation::push(std::shared_ptr<Page> page) {
  if (top() && top()->key() == page->key()) return;
  path.edit([&](auto& pages) { pages.push_back(std::move(page)); });
}

void Navigation::openBook(const core::Id& book) { openReader(book); }

// The library's copy, else the work's page on the web site.
void Navigation::openWork(const core::Id& work, const std::string& /*title*/) {
  if (!work) return;
  if (library_.covers)
    if (const auto book = library_.covers->bookOf(work)) return openBook(*book);
  job_.cancel();
  job_.run(library_.clients.core->listBooks({}), [this, work](const core::Result<Browse::Books>& books) {
    if (!books && books.error().is_cancelled) return;
    if (books)
      if (const auto book = std::ranges::find(*books, work, &model::BookSummary::work_id); book != books->end())
        return openBook(book->id);
    openOnWeb({model::ShareTarget::work, work.text()});
  });
}

void Navigation::openOnWeb(const model::ShareTarget& target) {
  library_.surroundings.desktop.openAddress(model::web_page(target.path()));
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
  path = std::vector<std::shared_ptr<Page>>();
  library_.browse.reveal(book);
  showInspector = true;
}

bool Navigation::openLink(const std::string& address) {
  if (const auto link = model::parse_widget_link(address)) {
    if (link->kind == model::WidgetLink::book) openBook(core::Id::parse(link->id));
    if (link->kind == model::WidgetLink::work) openWork(core::Id::parse(link->id), "");
    return true;
  }
  const auto target = model::parse_share_link(address);
  if (!target) return false;
  if (target->kind == model::ShareTarget::work)
    openWork(core::Id::parse(target->id), "");
  else
    openOnWeb(*target);
  return true;
}

}  // namespace app
