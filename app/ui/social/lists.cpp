/*
 * Shows the book lists of one reader as rows, on a page of the navigation and in the library's
 * place for the reader's own lists. MyLists builds a ListsPage from the account's handle and
 * passes content, tools and refresh on to it, so both ways draw through ListsView and the page's
 * ListsModel. A row opens its list on a press; its deletion goes to Lists::remove, and the row
 * disappears because ListsModel::lists() leaves out what no longer stands.
 */
#include "app/ui/social/lists.h"

#include "app/ui/design/empty.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/paging.h"
#include "app/ui/social/profile_views.h"
#include "view/touch.h"

namespace app {

View BookListRow(const model::BookList& list) {
  return BooksRow(list.title, list.description, list.item_count, list.audience, list.moderation_state);
}

void reportList(LibraryModel& library, const model::BookList& list) {
  library.get<SocialModel>().report(model::ReportTargetType::list, list.id.text(), "“" + list.title + "”");
}

View BookListLink(LibraryModel& library, const model::BookList& list) {
  Lists& lists = library.get<Lists>();
  const bool isMine = lists.social.isMe(list.owner.handle);
  // Used by both the menu and the swipe, and holds a copy of the list, so it can run after the row
  // is gone.
  const Action remove = [&lists, list] { lists.remove(list); };
  const View item = isMine ? Button(Label("Delete List", "trash"), remove, ButtonRole::destructive)
                           : Button(Label("Report List…", "flag"), [&library, list] { reportList(library, list); });
  const View label = HStack({BookListRow(list).fillWidth(Leading),
                             Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent()});
  // listPage() is called on the press, so drawing many rows makes no model for their lists.
  const View row =
      Button(label.padding(Vertical, 10), [&library, id = list.id] { library.navigation.push(listPage(library, id)); })
          .buttonLook(PlainButton)
          .contextMenu(item);
  if (!isMine) return row.with(qvlRule());
  return swipeable(row, {.trailing = {{"Delete", "trash", remove, ButtonRole::destructive}}}).with(qvlRule());
}

namespace {

struct ListsView {
  std::shared_ptr<ListsModel> model;

  View content() const {
    const auto shown = std::make_shared<const std::vector<model::BookList>>(model->lists());
    // Lists whose deletion is pending are already left out, so deleting the last one leads here at
    // once. With an error or more pages to come, the footer has to show instead.
    if (shown->empty() && model->pages.isLoaded && !model->pages.hasMore && !*model->pages.error)
      return model->isMine()
                 ? EmptyLists([this] { model->all.edit({}); })
                 : EmptyState("list.number", "No lists yet", "@" + model->handle + " hasn't shared any lists.");
    const Items rows{
        shown->size(), [shown](std::size_t i) { return (*shown)[i].id.text(); },
        [shown, &library = model->all.social.library](std::size_t i) { return BookListLink(library, (*shown)[i]); }};
    return Scroll(VStack({.gap = 16}, {LazyList(0, rows), PagingFooter(model->pages)})
                      .padding(20)
                      .limit({.max_w = QvlTokens::readingWidth})
                      .fillWidth());
  }
  View body() const {
    return ZStack({content()})
        .fill()
        .background(QvlColor::paper)
        .task(std::pair(*model->all.changes, *model->all.social.library.sync.returns),
              [this] { model->pages.refresh(); });
  }
};

class ListsPage final : public Page {
 public:
  ListsPage(LibraryModel& library, const std::string& handle)
      : model_(std::make_shared<ListsModel>(library.get<Lists>(), handle)) {}
  std::string key() const override { return "lists/" + model_->handle; }
  std::string title() const override { return model_->isMine() ? "My Lists" : "@" + model_->handle + "'s Lists"; }
  View tools() override {
    return If(model_->isMine(),
              [this] { return Button(Label("New List", "plus"), [&all = model_->all] { all.edit({}); }); });
  }
  // The key as identity keeps two readers' views apart where one replaces the other, as in MyLists
  // after the account changes.
  View view() override { return View(ListsView{model_}).id(key()); }
  void refresh() override { model_->pages.refresh(); }

 private:
  const std::shared_ptr<ListsModel> model_;
};

class MyLists final : public Place {
 public:
  explicit MyLists(LibraryModel& library) : Place(library, "lists", "Library") {}

  View rows() override { return Row(rowId(), Label("Lists", "list.number")); }
  std::string title(const std::string&) override { return "My Lists"; }
  View content(const std::string&) override {
    // The handle decides first: with one, the page does the rest. Without one, the profile is
    // missing, couldn't be read or is still being read.
    if (page()) return page()->view();
    SocialModel& social = library.get<SocialModel>();
    if (social.profileState == SocialModel::ProfileState::missing)
      return EmptyState("person.crop.circle.badge.plus", "Create your reader profile first", "",
                        Button("Create Profile", [&social] { social.requireProfile([] {}); }));
    const auto failure = [&social](const core::CoreError& error) {
      return EmptyState("exclamationmark.icloud", "Couldn't load your lists", readable(error),
                        Button("Try Again", [&social] { social.loadMe(); }));
    };
    return If(*social.meError, failure, [] { return Spinner().label("Loading your lists").fill(); });
  }
  View tools(const std::string&) override { return page() ? page()->tools() : View(); }
  void refresh(const std::string& name) override { page() ? page()->refresh() : Place::refresh(name); }

 private:
  // Makes the page anew when the handle differs from the last one, and otherwise gives back the
  // same, so its model and rows last across calls from content(), tools() and refresh(). Going
  // from “ann” to “bob” gives a new page; losing the handle drops the page. The pointer stays
  // owned by page_ and holds until the handle next changes.
  Page* page() {  // null without a profile
    const auto handle = library.get<SocialModel>().myHandle();
    if (handle != handle_) page_ = handle ? listsPage(library, *handle) : nullptr;
    handle_ = handle;
    return page_.get();
  }

  std::optional<std::string> handle_;
  std::shared_ptr<Page> page_;
};

}  // namespace

std::shared_ptr<Page> listsPage(LibraryModel& library, const std::string& handle) {
  return std::make_shared<ListsPage>(library, handle);
}

std::unique_ptr<Place> listsPlace(LibraryModel& library) {
  // The page of MyLists calls library.get<Lists>(), which can't be built without the community
  // client.
  return library.clients.social && library.clients.community ? std::make_unique<MyLists>(library) : nullptr;
}

}  // namespace app
