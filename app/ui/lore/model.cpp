/*
 * Loads the lore that the service cuts at the reader's position, and drops it when that cut moves.
 * Lore knows the open models by weak pointers; a change goes through loadAll, which has each one
 * forget and then load again. The model of a book or series also searches as the reader types and
 * saves a new position, which comes back to Lore as such a change. The model of an entity keeps
 * what the reader wants revealed, sends it with each request and compares it with what the answers
 * have covered.
 */
#include "app/ui/lore/model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "app/ui/library/settings_model.h"
#include "core/base/text.h"

namespace app {

Lore::Lore(LibraryModel& library) : library_(library) {
  if (!library.settings) return;
  // The reaction holds a bare `this`, so the weak pointer to the library has to be checked before
  // anything else is touched.
  library.settings->alwaysShowSpoilers.react([this, alive = library.weak_from_this()] {
    if (alive.expired()) return;  // the settings outlive the account
    // Showing spoilers only adds to what is there, so it is enough to load. Hiding them has to
    // drop what was loaded first.
    loadAll(showsSpoilers() ? std::nullopt : std::optional(LoreHolder::Change::spoilersHidden));
  });
}

bool Lore::showsSpoilers() const { return library_.settings && library_.settings->alwaysShowSpoilers.peek(); }

void Lore::loadAll(std::optional<LoreHolder::Change> change) {
  // Locking keeps a holder alive through both calls. Expired ones are passed over here and swept
  // out by the next open.
  for (const auto& known : holders_)
    if (const auto holder = known.lock()) {
      // Forgetting cancels the request under way, so it has to come before the load, or it would
      // cancel the new one.
      if (change) holder->forget(*change);
      holder->load();
    }
}

// --- A book or series

LorePageModel::LorePageModel(LibraryModel& library, model::LoreScopeRef of, std::optional<model::LoreKind> only)
    : LoreHolder(library),
      scope(std::move(of)),
      typing_(library.surroundings.after),
      refresh_([this, only] { return this->library.clients.lore->lore(scope, only); },
               [this](core::Result<model::LorePageView> answer) { take(std::move(answer)); }) {
  // Clearing the field comes through here too, and that is what ends a search.
  query.react([this] { queryChanged(); });
}

std::string LorePageModel::title() const { return (*page && !page->scope.title.empty() ? page->scope : scope).title; }

// Compares the place of the book in the page's list first, then the chapter: chapter 9 of the
// first book stands before chapter 1 of the second. No chapter counts as behind every chapter of
// its book, and a book that is not in the list as behind all of them. If either position is
// missing, the answer is false.
static bool standsBefore(const model::LorePageView& page, const LorePosition& other) {
  const auto place = [&](const model::LorePositionView& at) {
    return std::pair(std::ranges::find(page.books, at.work_id, &model::LoreBookView::work_id),
                     at.chapter.value_or(UINT32_MAX));
  };
  return page.position && other && place(*page.position) < place(*other);
}

void LorePageModel::take(core::Result<model::LorePageView> answer) {
  if (!answer) return failed.set(answer.error());
  // Set back by the shelf, the progress or another computer. The pages opened from here still ask with the later one.
  if (standsBefore(*answer, position())) return library.get<Lore>().positionChanged();
  failed = std::nullopt;
  // Has to be worked out before the page is replaced, as position() reads from it. The first page
  // counts as a move, so a query typed while it was loading is searched now.
  const bool hasMoved = !page.peek() || answer->position != position();
  page = std::make_shared<const model::LorePageView>(*std::move(answer));
  if (!hasMoved) return;
  // The results were cut at the old position.
  search = nullptr;
  queryChanged();
}

// Both kinds of change are treated alike. With the page gone, queryChanged stops a running search
// and clears its results, though the query itself stays.
void LorePageModel::forget(Change) {
  refresh_.cancel();
  page = nullptr;
  failed = std::nullopt;
  queryChanged();
}

void LorePageModel::toggle(model::LoreKind kind) {
  expanded.edit([kind](auto& kinds) {
    // erase returns 0 if the kind was not in the set, and then it is put in.
    if (!kinds.erase(kind)) kinds.insert(kind);
  });
}

// Both the pause and a running search are cancelled first, so an answer to an older query can't
// replace a newer one. Typing "a" and then "ab" within 250 ms sends one search, for "ab".
void LorePageModel::queryChanged() {
  typing_.cancel();
  searching_.cancel();
  const std::string text(core::trim(query.peek()));
  // A search needs the page, as it is sent with the page's position.
  isSearching = !text.empty() && page.peek();
  if (!isSearching.peek()) return search.set(nullptr);
  typing_.start(typingPause, [this, text] {
    searching_.run(library.clients.lore->loreSearch(scope, text, position()),
                   [this, text](core::Result<model::LoreSearchView> found) {
                     // Whoever cancelled it has already decided what isSearching should be.
                     if (!found && found.error().is_cancelled()) return;
                     // A failure is kept as a result as well, with the query and a readable error
                     // in it.
                     search = std::make_shared<const model::LoreSearchView>(
                         found ? *std::move(found) : model::LoreSearchView{text, {}, readable(found.error())});
                     isSearching = false;
                   });
  });
}

void LorePageModel::setPosition(const core::Id& work, std::uint32_t chapter) {
  save(library.clients.lore->setLorePosition(work, chapter));
}

void LorePageModel::useProgressAndShelves() {
  // Just the position set for the current book is cleared. Without a position there is nothing to
  // do.
  if (const LorePosition now = position()) save(library.clients.lore->clearLorePosition(now->work_id));
}

void LorePageModel::save(core::Call<void> change) {
  isSaving = true;
  // The page may be closed before the answer comes. `self` is null then, so the library is
  // captured apart from it, and the other models still hear of the new position. With the editor
  // open, a failure is left to saveError and the editor stays; otherwise a toast tells of it.
  const auto ended = [&library = library](LorePageModel* self, const core::Result<void>& saved) {
    if (saved)
      library.get<Lore>().positionChanged();
    else if (!self || !self->editingPosition.peek())
      library.toasts.info("Couldn't save how far you've read. " + readable(saved.error()), "lore-position");
    if (!self) return;
    self->isSaving = false;
    self->saveError = saved ? std::nullopt : std::optional(readable(saved.error()));
    if (saved) self->editingPosition = false;
  };
  library.get<Posts>().run(weak_from_this(), std::move(change), ended);
}

// --- An entity

LoreEntityModel::LoreEntityModel(LibraryModel& library, core::Id id, std::string name, LorePosition position)
    : LoreHolder(library),
      entityID(id),
      fallback_name_(std::move(name)),
      position_(std::move(position)),
      refresh_([this] { return this->library.clients.lore->loreEntity(entityID, position_, asked_ = wanted_); },
               [this](core::Result<model::LoreEntityView> answer) { take(std::move(answer)); }) {}

// The position given by the opener wins. Without one it is that of the loaded entity, and empty
// until there is one.
LorePosition LoreEntityModel::position() const { return position_ || !*entity ? position_ : entity->position; }

void LoreEntityModel::load() {
  // Only a load from outside starts the count anew. The requests sent by want() do not, or the
  // limit on rounds would never be reached.
  rounds_ = 0;
  refresh_.run();
}

void LoreEntityModel::forget(Change change) {
  refresh_.cancel();
  entity = nullptr;
  failed = std::nullopt;
  fallback_name_ = "Lore";  // even its name may lie ahead now
  wanted_ = shown_ = {};
  // Hiding spoilers does not move the reader, so the position is kept then. After a move the next
  // request goes out without one, and position() follows the answer.
  if (change == Change::position) position_.reset();
}

void LoreEntityModel::take(core::Result<model::LoreEntityView> answer) {
  if (!answer) {
    // If an entity that was on the page is suddenly not found, what is shown has to go too. The
    // error is set after that, because forget() clears it.
    const bool hasLeft = entity.peek() && answer.error().category == core::ErrorCategory::not_found;
    hasLeft ? forget(Change::position) : takeBack(answer.error());  // the position was set back somewhere else
    return failed.set(answer.error());
  }
  failed = std::nullopt;
  // Takes what was asked, not what is wanted: more may have been clicked since the request went
  // out.
  shown_ = asked_;
  entity = std::make_shared<const model::LoreEntityView>(*std::move(answer));
  // The limit is checked first, as want() sends a request. One load leads to four more at most,
  // and ends sooner when an answer names nothing new.
  if (library.get<Lore>().showsSpoilers() && rounds_ < mostRounds && want(entity->hidden_ids)) ++rounds_;
}

// What the failed request was to reveal can be asked for again. What was clicked since is still to come.
void LoreEntityModel::takeBack(const core::CoreError& error) {
  // Equal means that the request was to reveal nothing new, so a plain reload failed and no toast
  // is due.
  if (asked_ == shown_) return;
  // With a shown, a and b asked and a, b and c wanted, b is taken out and a and c stay. If b
  // stayed, want() would find it there and a second click would send nothing.
  std::erase_if(wanted_.items, [this](const core::Id& id) {
    return std::ranges::count(asked_.items, id) && !std::ranges::count(shown_.items, id);
  });
  // Goes back to the last limit that was answered, unless a later click has set another.
  if (wanted_.through_work == asked_.through_work && wanted_.through_chapter == asked_.through_chapter)
    wanted_.through_work = shown_.through_work, wanted_.through_chapter = shown_.through_chapter;
  library.toasts.info("Couldn't reveal this. " + readable(error), "lore-reveal");
}

// Ids already wanted are passed over, and if none is left no request is sent.
bool LoreEntityModel::want(const std::vector<core::Id>& ids) {
  const std::size_t before = wanted_.items.size();
  for (const core::Id& id : ids)
    if (!std::ranges::count(wanted_.items, id)) wanted_.items.push_back(id);
  if (wanted_.items.size() == before) return false;
  refresh_.run();
  return true;
}

void LoreEntityModel::reveal(const model::LoreBlockView& block) {
  if (!block.text) want({block.id});
}

void LoreEntityModel::revealThrough(const model::LoreBlockView& block) {
  // There is one such limit at a time, and a later click replaces it. Single passages asked for
  // stay in the list beside it.
  wanted_.through_work = block.reveal_work_id;
  wanted_.through_chapter = block.reveal_chapter;
  refresh_.run();
}

void LoreEntityModel::revealAll() {
  if (entity.peek()) want(entity.peek()->hidden_ids);
}

}  // namespace app
