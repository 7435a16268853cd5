/*
 * Reads and changes book lists, keeping what the reader has asked for apart from what the service
 * last answered. Additions, removals and notes are recorded as wishes, which items() and lists()
 * lay over the rows that were read. Moves depend on the whole order, so ListDetailModel queues
 * them and reads all pages before it sends one. Lists::changed follows an accepted addition,
 * removal, note or edit: it raises a count that views watch and reloads the list's model if one is
 * kept.
 */
#include "app/ui/social/lists_model.h"

#include <algorithm>

#include "app/ui/library/posts.h"
#include "core/base/merge.h"
#include "core/interface/community.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::BookList;
using model::ListItem;
using model::OptimisticAction;

static const core::Id& workOf(const ListItem& item) { return item.work.id; }

// --- The account's

Lists::Lists(LibraryModel& library)
    : social(library.get<SocialModel>()), client(*library.clients.community), wishes(library.wishes) {}

void Lists::edit(std::optional<BookList> list, ListEditorModel::Saved saved) {
  if (list) detail(list->id)->load();  // it may have been changed elsewhere: the form follows
  editor = std::make_shared<ListEditorModel>(*this, std::move(list), std::move(saved));
}

void Lists::openAddToList(model::WorkRef work) {
  social.afterProfile([this, work = std::move(work)] {
    addToList = std::make_shared<AddToListModel>(*this, work, social.myHandle().value_or(""));
  });
}

void Lists::forgetClosed() {
  // A count of 1 means that the map alone holds the model. One with moves stays, since they are
  // sent from it and would be lost with it.
  std::erase_if(details_, [](const auto& one) { return one.second.use_count() == 1 && !one.second->isMoving(); });
}

std::shared_ptr<ListDetailModel> Lists::detail(const core::Id& list) {
  // Before the new entry is made: until it is returned the map is its only owner, so a sweep
  // afterwards would erase it.
  forgetClosed();
  std::shared_ptr<ListDetailModel>& shown = details_[list];
  if (!shown) shown = std::make_shared<ListDetailModel>(*this, list);
  return shown;
}

void Lists::changed(const core::Id& list) {
  changes = changes.peek() + 1;
  forgetClosed();
  if (const auto shown = details_.find(list); shown != details_.end()) shown->second->load();
}

void Lists::add(const core::Id& list, const core::Id& work) {
  wishes.want(listItemKey(list, work), true,
              {std::string(phrase(OptimisticAction::add_to_list)),
               [=, this] { return client.putListItem(list, work, {}); }, [=, this](const auto&) { changed(list); }});
}

void Lists::remove(const BookList& list) {
  wishes.hold(listKey(list.id), false, "Deleted list “" + list.title + "”",
              {"delete the list", [this, id = list.id] { return client.deleteList(id); },
               [this](const auto&) { changes = changes.peek() + 1; }});
}

// --- A reader's lists

ListsModel::ListsModel(Lists& owner, std::string of)
    : all(owner),
      handle(std::move(of)),
      pages([this](const model::Cursor& cursor) { return all.client.userLists(handle, cursor); },
            [](const BookList& list) { return list.id.text(); }) {}

bool ListsModel::isMine() const { return all.social.isMe(handle); }

std::vector<BookList> ListsModel::lists() const {
  std::vector<BookList> shown = pages.rows;
  std::erase_if(shown, [&](const BookList& list) { return !all.stands(list); });
  return shown;
}

// --- One list

ListDetailModel::ListDetailModel(Lists& owner, core::Id id)
    : all(owner),
      listID(std::move(id)),
      pages([this](Job& job, const model::Cursor& cursor,
                   Paged<ListItem>::Take take) { ask(job, cursor, std::move(take)); },
            [](const ListItem& item) { return item.work.id.text(); }, [this] { asked_ = asking_; }) {}

bool ListDetailModel::isMine() const { return *list && all.social.isMe(list->owner.handle); }

std::vector<ListItem> ListDetailModel::standing() const {
  std::vector<ListItem> shown = pages.rows;
  // A row that was read counts as there (true) unless a wish says otherwise; asked_ tells shown()
  // how old the rows are.
  std::erase_if(
      shown, [&](const ListItem& item) { return !all.wishes.shown(listItemKey(listID, item.work.id), true, asked_); });
  return shown;
}

std::vector<ListItem> ListDetailModel::items() const {
  std::vector<ListItem> shown = standing();
  for (ListItem& item : shown) item.note = all.wishes.shown(listNoteKey(listID, item.work.id), item.note, asked_);
  for (const Move& move : *moves_) {
    const auto places = move.within(shown);
    if (!places) continue;
    const ListItem item = shown[places->first];
    shown.erase(shown.begin() + static_cast<std::ptrdiff_t>(places->first));
    // The second place counts in the list without the book. Moving A below C in A, B, C gives 0
    // and 2: erasing leaves B, C, and inserting at 2 gives B, C, A.
    shown.insert(shown.begin() + static_cast<std::ptrdiff_t>(places->second), item);
  }
  return shown;
}

void ListDetailModel::load() {
  wants_load_ = true;
  goOn();
}

void ListDetailModel::ask(Job& job, const model::Cursor& cursor, Paged<ListItem>::Take take) {
  // Taken before the request leaves and not renewed for later pages, so the rows are weighed
  // against wishes by the oldest of their reads.
  if (!cursor) asking_ = all.wishes.now();
  job.run(all.client.listPage(listID, cursor), [this, take](core::Result<interface::ListPage> page) {
    if (page) {
      list = std::move(page->list);
      if (const auto form = all.editor.peek(); form && form->editing && form->editing->id == listID)
        form->follow(*list.peek());
      take(std::move(page->items));
    } else {
      if (page.error().is_refusal()) list = std::nullopt, pages.rows.set({}), pages.hasMore = false;
      // Before goOn() below, which would otherwise go on with moves planned on rows that couldn't
      // be read.
      if (isMoving()) dropMoves(page.error());
      take(std::unexpected(page.error()));
    }
    goOn();
  });
}

void ListDetailModel::remove(const ListItem& item) {
  const std::string name = *list ? "“" + list->title + "”" : "the list";
  // The callbacks hold `all`, the client and ids instead of this model, which may be forgotten
  // before the removal is sent.
  all.wishes.hold(listItemKey(listID, item.work.id), false, "Removed “" + item.work.title + "” from " + name,
                  {"remove it from the list",
                   [&client = all.client, id = listID, work = item.work.id] { return client.removeListItem(id, work); },
                   [&all = all, id = listID](const auto&) { all.changed(id); }});
}

auto ListDetailModel::Move::within(const std::vector<ListItem>& items) const
    -> std::optional<std::pair<std::size_t, std::size_t>> {
  const auto place = [&](const core::Id& of) -> std::size_t {
    return std::ranges::find(items, of, workOf) - items.begin();
  };
  const std::size_t from = place(work);
  if (from == items.size()) return {};
  // Looks for the nearest book above that is still there and goes below it. With D to go below A
  // and B in A, B, C, D, this gives 3 and 2; had B gone, A, C, D would give 2 and 1. A neighbour
  // further down than the book moves up one when the book is taken out, so its own index is
  // already the place below it.
  for (auto neighbour = above.rbegin(); neighbour != above.rend(); ++neighbour)
    if (const std::size_t at = place(*neighbour); at < items.size()) return std::pair(from, at < from ? at + 1 : at);
  return std::pair(from, 0);
}

void ListDetailModel::move(std::size_t from, std::size_t to) {
  const std::vector<ListItem> shown = items();
  if (!isMine() || from == to || from >= shown.size()) return;
  Move move{shown[from].work.id, {}};
  // Takes the first `to` other books. In A, B, C, D, moving 0 to 2 stores B and C, which puts A
  // third; a `to` past the end stores all the others.
  for (const ListItem& item : shown)
    if (item.work.id != move.work && move.above.size() < to) move.above.push_back(item.work.id);
  moves_.edit([&](std::deque<Move>& moves) { moves.push_back(std::move(move)); });
  if (pages.error.peek()) wants_load_ = true;  // the positions that are shown may be old
  goOn();
}

// A plan needs the positions of the whole list, as they are now.
void ListDetailModel::goOn() {
  if (is_sending_) return;
  if (std::exchange(wants_load_, false)) pages.refresh();
  if (!isMoving() || pages.isRefreshing.peek() || pages.isLoadingMore.peek()) return;
  // Reads one more page; its answer comes back here through ask() until the whole list is there.
  if (pages.hasMore.peek()) return pages.more();
  // standing() and not items(), which has the queued moves laid over it already and would count
  // this one twice.
  std::vector<ListItem> whole = standing();
  const auto [from, to] = moves_.peek().front().within(whole).value_or(std::pair(0, 0));
  is_sending_ = true;
  all.social.library.get<Posts>().run(weak_from_this(), all.client.moveListItem(listID, std::move(whole), from, to),
                                      [](ListDetailModel* self, const core::Result<std::vector<ListItem>>& order) {
                                        if (self) self->moved(order);
                                      });
}

void ListDetailModel::moved(const core::Result<std::vector<ListItem>>& order) {
  // Reset first, or goOn(), also by way of load(), would return at once.
  is_sending_ = false;
  if (!order) {
    dropMoves(order.error());
    return load();
  }
  pages.rows.edit([&](std::vector<ListItem>& rows) {
    for (ListItem& row : rows)
      if (const auto placed = std::ranges::find(*order, row.work.id, workOf); placed != order->end())
        row.position = placed->position;
    model::sort_by_position(rows);
  });
  // After the rows are sorted: the other way round, items() would fall back to the old order in
  // between.
  moves_.edit([](std::deque<Move>& moves) { moves.pop_front(); });
  goOn();
}

void ListDetailModel::dropMoves(const core::CoreError& error) {
  // All of them go, since later moves build on the order that the first would have made.
  moves_.edit([](std::deque<Move>& moves) { moves.clear(); });
  if (!error.is_cancelled())
    all.social.library.toasts.failure(optimistic_failure(OptimisticAction::reorder_list, error));
}

// --- The forms

ListEditorModel::ListEditorModel(Lists& all, std::optional<BookList> list, Saved saved)
    : editing(std::move(list)), all_(all), saved_(std::move(saved)) {
  // Fills the form, since nothing differs yet from the empty seen_. It comes before the reactions
  // below, so that filling it in doesn't bring up issues.
  if (editing) follow(*editing);
  const auto validate = [this] { issues = model::validate_list(input()); };
  title.react(validate);
  description.react(validate);
  keeper_.keep(all.social.library, "list/" + (editing ? editing->id.text() : ""), {title.bind(), description.bind()},
               [this] { return DraftKeeper::Texts{seen_->title, seen_->description}; });
}

void ListEditorModel::follow(const BookList& list) {
  using Input = model::ListInput;
  const Input now{list.title, list.description, list.audience},
      mine = core::merged(seen_.peek(), input(), now, &Input::title, &Input::description, &Input::audience);
  // Set after the merge, which needs the old one to tell what the reader changed. With “Sea” seen,
  // “Seas” typed and “Ocean” read, the title stays “Seas”, while an untouched description takes
  // the new text.
  seen_ = now;
  title = mine.title, description = mine.description, audience = *mine.audience;
}

void ListEditorModel::save() {
  issues = model::validate_list(input());
  if (!canSave()) return;
  isSaving = true;
  const auto handle = all_.social.myHandle();
  // An earlier attempt failed after the service may have made the list. Sending again could make a
  // second, so the first page of the reader's lists is searched for one without books and with the
  // same cleaned fields.
  if (!may_be_there_ || !handle) return send();
  all_.social.library.get<Posts>().run(
      weak_from_this(), all_.client.userLists(*handle, {}),
      [](ListEditorModel* form, const core::Result<model::Page<BookList>>& mine) {
        if (!mine) return form->sent(std::unexpected(mine.error()));
        const model::ListInput wanted = model::clean_list(form->input()).value_or(form->input());
        const auto there = std::ranges::find_if(mine->items, [&](const BookList& list) {
          return list.item_count == 0 && model::ListInput{list.title, list.description, list.audience} == wanted;
        });
        there == mine->items.end() ? form->send() : form->sent(*there);
      });
}

void ListEditorModel::send() {
  const auto id = editing.transform([](const BookList& list) { return list.id; });
  all_.social.library.get<Posts>().run(
      weak_from_this(), all_.client.saveList(id, input(), id ? std::optional(*seen_) : std::nullopt),
      [](ListEditorModel* form, const core::Result<BookList>& list) { form->sent(list); });
}

void ListEditorModel::sent(const core::Result<BookList>& list) {
  isSaving = false;
  if (!list) {
    if (list.error().is_cancelled()) return;
    may_be_there_ = !editing;
    all_.editor.giveBack(shared_from_this());
    return list.error().issues.empty() ? all_.social.handle(list.error()) : issues.set(list.error().issues);
  }
  all_.editor.close(this);
  all_.changed(list->id);
  if (saved_) saved_(*list);
}

ListNoteModel::ListNoteModel(Lists& all, core::Id list, ListItem of)
    : item(std::move(of)), text(item.note), all_(all), list_(std::move(list)) {
  keeper_.keep(all.social.library, "list-note/" + list_.text() + '/' + item.work.id.text(), {text.bind()},
               [this] { return DraftKeeper::Texts{item.note}; });
}

void ListNoteModel::save() {
  const auto clean = model::clean_list_note(*text);
  if (!clean || isSaving) return;
  isSaving = true;
  error = std::nullopt;
  const auto send = [&client = all_.client, list = list_, work = item.work.id, note = *clean] {
    return client.putListItem(list, work, note);
  };
  Posts& posts = all_.social.library.get<Posts>();
  // hold() keeps the form beyond a closed sheet until drop(), so that weak.lock() finds it and a
  // note that failed can be given back with its text.
  const auto ended = [&all = all_, &posts, list = list_, held = posts.hold(shared_from_this()),
                      weak = weak_from_this()](const core::Result<ListItem>& stored) {
    if (stored) all.changed(list);
    if (const auto form = weak.lock()) {
      form->isSaving = false;
      if (stored)
        all.note.close(form.get());
      else if (!stored.error().is_cancelled())
        form->error = stored.error(), all.note.giveBack(form);
    }
    posts.drop(held);
  };
  all_.wishes.want(listNoteKey(list_, item.work.id), *clean,
                   WishRequest(std::string(phrase(OptimisticAction::edit_list_note)), send, ended).toldByCaller());
}

AddToListModel::AddToListModel(Lists& all, model::WorkRef of, std::string handle)
    : work(std::move(of)), mine(all, std::move(handle)), opened_(all.wishes.now()) {}

bool AddToListModel::isAdded(const core::Id& list) const {
  return mine.all.wishes.shown(listItemKey(list, work.id), false, opened_);
}

void AddToListModel::add(const core::Id& list) {
  // A second press finds the first one's wish and sends nothing.
  if (!isAdded(list)) mine.all.add(list, work.id);
}

void AddToListModel::newList() {
  // Captures Lists and the work's id but not this model, since the sheet may have closed by the
  // time the new list is saved.
  mine.all.edit({}, [&all = mine.all, work = work.id](const BookList& list) { all.add(list.id, work); });
}

}  // namespace app
