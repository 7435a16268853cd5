/*
 * Builds the page of one book list: its description, the rows of books with their menus, and the
 * tools for sharing, reporting, editing and deleting it. The page and its view share one
 * ListDetailModel, and drawing reads the outcome of a change back through items(). Rows are keyed
 * by the text of their work's id; selection, opening and menus look a book up by that key in the
 * snapshot of the same drawing. Changing the list is offered where isMine() holds, so not before
 * the list has been read.
 */
#include "app/ui/design/in_sight.h"
#include "app/ui/design/share.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/paging.h"
#include "core/base/text.h"
#include "view/touch.h"

namespace app {
namespace {

using Detail = std::shared_ptr<ListDetailModel>;
using model::ListItem;

// The action copies the work and holds neither the page nor the item, so it still works once the
// row that made it is gone.
Action opening(const Detail& page, const ListItem& item) {
  return [&navigation = page->all.social.library.navigation, work = item.work] {
    navigation.openWork(work.id, work.title);
  };
}

// `place` counts from zero while the number and the label count from one: place 0 of “Emma” is
// labelled “1, Emma”. The cover is silent since that label already has the title.
View itemRow(const Detail& page, const ListItem& item, std::size_t place) {
  const View words = VStack(
      {.gap = 2, .align = Leading},
      {Button(Text(item.work.title).serif(Heading).lines(2), opening(page, item)).buttonLook(PlainButton),
       If(!item.note.empty(), [&] { return Text(item.note).font(Caption).color(QvlColor::inkSecondary).lines(0); })});
  const View number = Text(std::to_string(place + 1)).font(Headline).equalDigits().color(QvlColor::inkSecondary);
  const View cover = BookCover{.work = item.work.id, .title = item.work.title, .width = 32, .showsTitle = false};
  const View shown = HStack({.gap = 10, .align = Top}, {number.limit({.min_w = 24, .align = Trailing}).fixed(),
                                                        cover.frame(32).silent(), words.fillWidth(Leading)})
                         .padding(Vertical, 4)
                         .label(std::to_string(place + 1) + ", " + item.work.title);
  const View row = qvlPhone ? shown.onTap(opening(page, item)) : shown;  // there nothing is done with a selected row
  const Action remove = [page, item] { page->remove(item); };
  if (!page->isMine()) return row;
  return swipeable(row, {.trailing = {{"Remove", "minus.circle", remove, ButtonRole::destructive}}});
}

View itemMenu(const Detail& page, const ListItem& item) {
  const View open = Button(Label("Open Book", "book"), opening(page, item));
  if (!page->isMine()) return open;
  return Group(
      {Button(Label("Edit Note…", "note.text"),
              [page, item] { page->all.note = std::make_shared<ListNoteModel>(page->all, page->listID, item); }),
       Button(
           Label("Remove from List", "minus.circle"), [page, item] { page->remove(item); }, ButtonRole::destructive),
       open});
}

// Within the list, so that it takes the mouse's wheel in all of the page.
View column(const View& content) { return content.limit({.max_w = QvlTokens::readingWidth - 40}).fillWidth(); }
// What stands between rows begins where their text does.
View between(const View& content) { return column(content.padding(Horizontal, 10)); }

// The selection and the unfolded description are state of this view, not of the model, because the
// model is shared by all views of the same list.
struct ListDetailView {
  Detail page;
  State<std::string> selected{};
  State<bool> expanded{false};

  // Compares the cut with the whole instead of testing the length against 300, so that text
  // core::cut leaves whole gets neither an ellipsis nor a button.
  View description(const std::string& whole) const {
    constexpr std::size_t preview = 300;
    const std::string_view start = core::cut(whole, preview);
    const bool isLong = start.size() < whole.size();
    const View more = If(isLong, [this] {
      const std::string title = expanded ? "Less" : "More";
      return Button(title, [this] { expanded = !expanded; })
          .label(title + " of the description")  // there is a menu "More"
          .buttonLook(PlainButton)
          .font(Subheadline, Weight::medium)
          .color(QvlColor::accent);
    });
    return Group(
        {Text(isLong && !expanded ? std::string(core::trim(start)) + "…" : whole).serif(Body).fixed(false, true),
         more});
  }

  View about() const {
    return If(*page->list, [this](const model::BookList& list) {
      return VStack({.gap = 6, .align = Leading},
                    {If(!list.description.empty(), [&] { return description(list.description); }),
                     Text("By @" + list.owner.handle + " · " + std::string(model::audience_label(list.audience)))
                         .font(Caption)
                         .color(QvlColor::inkSecondary)})
          .padding(Bottom, 12);
    });
  }

  View books() const {
    // A refusal clears the list in ListDetailModel::ask. Other errors fall through, so that books
    // already read stay on screen.
    if (const auto& error = page->pages.error.get(); error && error->is_refusal() && !*page->list)
      return EmptyState("list.number", "This list isn't available", "It was deleted, or is no longer shared with you.");
    // One snapshot for the whole drawing: the callbacks below hold it by shared pointer, so the
    // row count, the indices and the pointers from find() fit together even if the model changes
    // before they are called.
    const auto items = std::make_shared<const std::vector<ListItem>>(page->items());
    // No rows alone doesn't mean an empty list: the first page may be on its way, or its books all
    // removed while further pages wait.
    if (items->empty() && page->pages.isLoaded && !page->pages.hasMore && *page->list)
      return Scroll(
          between(VStack({.align = Leading}, {about(), Text(page->isMine() ? "Add books from the menu on a book's page."
                                                                           : "This list is empty.")
                                                           .color(QvlColor::inkSecondary)})
                      .fillWidth(Leading)
                      .padding(Top, 10))  // as above the first book
              .padding(10));
    const auto find = [items](const Ids& ids) -> const ListItem* {  // a selection outlasts its book
      const auto found =
          std::ranges::find_if(*items, [&](const auto& one) { return ids.contains(one.work.id.text()); });
      return found == items->end() ? nullptr : &*found;
    };
    const auto open = [page = page, find](const std::string& id) {
      if (const ListItem* item = find({id})) opening(page, *item)();
    };
    const auto menu = [page = page, find](const Ids& ids) {
      const ListItem* const item = find(ids);
      return item ? itemMenu(page, *item) : View();
    };
    ListOptions options{.open = open, .menu = menu};
    if (page->isMine()) options.reorder = [page = page](std::size_t from, std::size_t to) { page->move(from, to); };
    // The key is the work's id, not its place, so a selection stays with its book after a move.
    const Items rows{items->size(), [items](std::size_t i) { return (*items)[i].work.id.text(); },
                     [items, page = page](std::size_t i) { return itemRow(page, (*items)[i], i); }};
    return List(selected.bind(),
                {between(about().fillWidth(Leading).padding(Top, 10)), column(Rows(rows)),
                 between(PagingFooter(page->pages))},
                options)
        .label("Books of the list")
        .fill();
  }

  View body() const {
    const View shown = books().fill(Top).background(QvlColor::paper);
    return whileInSight(shown, *page->all.social.library.sync.returns, [page = page] { page->load(); });
  }
};

class ListPage final : public Page {
 public:
  explicit ListPage(Detail model) : model_(std::move(model)) {}
  std::string key() const override { return "list/" + model_->listID.text(); }
  std::string title() const override { return *model_->list ? model_->list->title : "List"; }
  View view() override { return ListDetailView{model_}; }
  void refresh() override { model_->load(); }

  View tools() override {
    // Sharing, reporting, editing and deleting all need fields of the list, so there are no tools
    // until it has been read.
    if (!*model_->list) return {};
    const model::BookList& list = **model_->list;
    LibraryModel& library = model_->all.social.library;
    const View share = If(list.audience != model::Audience::private_, [&] {
      // Capped before the cast, which would wrap: 4294967296 books would come out as 0, and now
      // give 4294967295.
      const auto books = static_cast<std::uint32_t>(std::min<std::uint64_t>(list.item_count, UINT32_MAX));
      const std::vector<ListItem> items = model_->items();
      return ShareTool(model::SharedList{list.id, list.title, list.owner.display_name, books},
                       {.work = items.empty() ? std::nullopt : std::optional(items[0].work.id), .title = list.title});
    });
    if (!model_->isMine())
      return Group({share, Button(Label("Report…", "flag"), [&library, list] { reportList(library, list); })});
    // The list and the key are copied in, since closing the pages may release this page and its
    // model. The page closes without waiting for the service's answer to the deletion.
    const Action remove = [&library, list, key = key()] {
      library.get<Lists>().remove(list);
      library.navigation.closePages([&](const Page& page) { return page.key() == key; });
    };
    return Group({share, Menu(Icon("ellipsis.circle"),
                              {Button(Label("Edit List…", "pencil"), [&all = model_->all, list] { all.edit(list); }),
                               Button(Label("Delete List", "trash"), remove, ButtonRole::destructive)})
                             .label("More")});
  }

 private:
  const Detail model_;
};

}  // namespace

// Lists::detail gives out the same model for a list while one of its views is open, so a second
// page of it shows the same books and pending moves.
std::shared_ptr<Page> listPage(LibraryModel& library, const core::Id& list) {
  return std::make_shared<ListPage>(library.get<Lists>().detail(list));
}

}  // namespace app
