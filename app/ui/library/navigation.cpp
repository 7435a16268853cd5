/*
 * Turns a request to show something into a page, a sidebar selection, the reader or a web address.
 * On the desktop, pages pile up in `path` above the place that `selection` names; on a phone, most
 * calls are handed to PhoneNavigator, whose stacks do the same work. The makers in `pages` build a
 * page and `push` puts it on top. Which way a request takes depends on the clients that exist. The
 * function pointers in `pages` are called unchecked, so they have to be filled in first.
 */
#include "app/ui/library/navigation.h"

#include <algorithm>

#include "app/ui/library/model.h"
#include "app/ui/library/phone_navigator.h"
#include "core/base/text.h"
#include "core/model/social/handle.h"
#include "core/model/social/share.h"
#include "core/model/web_site.h"

namespace app {

std::string SidebarItem::id() const { return kind + '/' + name; }

// Undoes `id`. The split is at the first slash, so a name may hold more of them but a kind may
// hold none: "author/A/B" gives the kind "author" and the name "A/B". "library/" gives an empty
// name; text without a slash gives nothing.
std::optional<SidebarItem> SidebarItem::of(std::string_view id) {
  const std::size_t end = id.find('/');
  if (end == std::string_view::npos) return {};
  return SidebarItem{std::string(id.substr(0, end)), std::string(id.substr(end + 1))};
}

// The fallback looks up a default SidebarItem, whose kind is "library", by calling this again.
// `places` must therefore contain a place of that kind, or the call would never end.
Place& Navigation::placeOf(const SidebarItem& item) const {
  const auto found = std::ranges::find(places, item.kind, &Place::kind);
  return found == places.end() ? placeOf({}) : **found;
}

Page* Navigation::top() const {
  if (phone) return phone->topPage();
  return path->empty() ? nullptr : path->back().get();
}

void Navigation::refresh() { top() ? top()->refresh() : place().refresh(selection->name); }

// With A, B and C open and B gone, A alone is left. On a phone this goes through the stacks of all
// tabs, and routes that hold no page are never asked about.
void Navigation::closePages(const std::function<bool(const Page&)>& isGone) {
  if (phone)
    return phone->removeRoutes([&](const PhoneRoute& route) {
      const auto* const shown = std::get_if<route::Page>(&route);
      return shown && isGone(*shown->page);
    });
  const auto& pages = path.peek();
  const auto first = std::ranges::find_if(pages, [&](const std::shared_ptr<Page>& page) { return isGone(*page); });
  // Without a match `path` isn't assigned at all.
  if (first != pages.end()) path = std::vector(pages.begin(), first);
}

void Navigation::closePagesOf(const std::vector<core::Id>& books) {
  closePages([&](const Page& page) {
    return std::ranges::any_of(books, [&](const core::Id& book) { return page.isOf(book); });
  });
}

// Null is dropped here, so callers can pass on what a maker returns without looking at it.
void Navigation::push(std::shared_ptr<Page> page) {
  if (!page) return;
  if (phone) return phone->push(route::Page{std::move(page)});
  // Compares keys with the top page alone; the same page may stand again further down. The phone's
  // own push makes this comparison between routes.
  if (top() && top()->key() == page->key()) return;
  path.edit([&](auto& pages) { pages.push_back(std::move(page)); });
}

// The board is asked first, as a book that it opens as a card needs neither page nor reader.
void Navigation::openBook(const core::Id& book) {
  if (pages.openCard(library_, book)) return;
  if (!library_.clients.book_page) return openReader(book);
  push(pages.book(library_, book));
}

// The library's copy, else the work's page.
void Navigation::openWork(const core::Id& work, const std::string& title) {
  if (!work) return;
  // `covers` is null without its client, and then the work is treated as one that the library has
  // no copy of.
  if (library_.covers)
    if (const auto book = library_.covers->bookOf(work)) return openBook(*book);
  if (!library_.clients.book_page) return openOnWeb({model::ShareTarget::work, work.text()});
  push(pages.work(library_, work, title));
}

void Navigation::openOnWeb(const model::ShareTarget& target) {
  library_.surroundings.desktop.openAddress(model::web_page(target.path()));
}

void Navigation::openAuthor(const std::string& name, const std::optional<core::Id>& id) {
  const SidebarItem item{SidebarItem::author, std::string(core::trim(name))};
  if (item.name.empty()) return;
  // Without book pages the author's list in the library has to do. With them, the desktop pushes
  // nothing if the sidebar already shows this author and no page covers it: " Ann Lee " is trimmed
  // to "Ann Lee" and equals that selection. A phone always goes on to `push`.
  if (!library_.clients.book_page)
    phone ? goTo(item) : selection.set(item);
  else if (phone || top() || selection.peek() != item)
    push(pages.author(library_, item.name, id));
}

// The catalog's page, else the library's books of that series.
void Navigation::openSeries(const std::string& name, const std::optional<core::Id>& id) {
  // The id can be absent or present but empty, and both lead to the list by name. If the name is
  // empty too, nothing happens.
  if (id && *id && library_.clients.book_page) return push(pages.series(library_, *id, name));
  if (!name.empty()) goTo({SidebarItem::series, name});
}

void Navigation::openProfile(const std::string& handle) {
  // A handle that can't be looked up becomes empty and ends the call. From here on the looked-up
  // form is used, for the web address as well as for the page.
  const std::string known = model::lookup_handle(handle).value_or("");
  if (known.empty()) return;
  if (!library_.clients.social) return openOnWeb({model::ShareTarget::profile, known});
  push(pages.profile(library_, known));
}

void Navigation::openClub(const core::Id& club, const std::string& name) { push(pages.club(library_, club, name)); }

void Navigation::openClubThread(const core::Id& club, const core::Id& thread, const std::string& title) {
  push(pages.clubThread(library_, club, thread, title));
}

void Navigation::openClubMembers(const core::Id& club) { push(pages.clubMembers(library_, club)); }

void Navigation::goTo(SidebarItem item) {
  if (phone) return phone->goTo(item);
  // Both are read before anything below changes `selection` or `path`.
  const bool isHere = item == selection.peek(), isCovered = !path.peek().empty();
  if (isHere && !isCovered) library_.browse.endGlance();
  // A search that led to this page is out of sight by now, and would hide books that its links and the sidebar offer.
  if (!isHere && isCovered && placeOf(item).scope(item.name)) library_.browse.query = "";
  selection = std::move(item);
  path.set({});
}

void Navigation::search() {
  path.set({});
  // A counter and not a flag, so that a second request is a change as well: from 3 to 4, say.
  searchFocusRequest = searchFocusRequest.peek() + 1;
}

void Navigation::searchIn(SidebarItem item) {
  goTo(std::move(item));
  search();
}

void Navigation::openReader(const core::Id& book) {
  // Calling an empty std::function would throw.
  if (library_.hooks.openReader) library_.hooks.openReader(book);
}

void Navigation::revealBook(const core::Id& book) {
  if (phone) {
    // The tab comes first, since `push` and the place's own screen go on the stack of the selected
    // tab.
    phone->tab = PhoneTab::library;
    return library_.clients.book_page ? push(pages.book(library_, book)) : goTo({});
  }
  path = std::vector<std::shared_ptr<Page>>();
  library_.browse.reveal(book);
  showInspector = true;
}

}  // namespace app
