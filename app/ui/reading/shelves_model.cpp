/*
 * Keeps the account's custom shelves, the works on the one that is open and the form that edits
 * one. readAnew starts the reads; edits go to the client, and after a success changed() has the
 * library reload. Navigation knows a shelf by its name alone, so each rename or deletion has to
 * pass through shelfNameChanged. Without a client the shelves are the library's own collections,
 * and no editor opens.
 */
#include "app/ui/reading/shelves_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/library/posts.h"
#include "core/base/text.h"
#include "core/interface/shelves.h"
#include "core/model/library/query.h"
#include "core/model/library/texts.h"

namespace app {

using model::MyShelf;

PageSubject subjectOf(const model::BookSummary& book) {
  return {book.work_id, book.id, displayTitle(book), model::author_names(book.metadata)};
}

// --- The editor

CustomShelfEditor::CustomShelfEditor(LibraryModel& library, const std::optional<MyShelf>& shelf, ShelfMade made)
    : original(shelf),
      name(shelf ? shelf->name : "", [this] { issue = std::nullopt; }),
      description(shelf ? shelf->description : ""),
      audience(shelf ? shelf->audience : model::Audience::private_),
      onCreate(std::move(made)) {
  // Only the two texts are kept as a draft, not the audience, under the name at opening:
  // “shelf/Poetry”, or “shelf/” for a new one. The original is read at each call, so after a save
  // the draft is measured against what was stored.
  keeper_.keep(library, "shelf/" + name.peek(), {name.bind(), description.bind()}, [this] {
    const MyShelf before = original.get().value_or(MyShelf());
    return DraftKeeper::Texts{before.name, before.description};
  });
}

// A field left unset means unchanged. The name is compared trimmed, so “Poetry ” over “Poetry” is
// no change, but a blank added to the description is one.
model::ShelfSettings CustomShelfEditor::changes() const {
  const MyShelf before = original.get().value_or(MyShelf());
  model::ShelfSettings settings;
  if (core::trim(*name) != before.name) settings.name = core::trim(*name);
  if (*audience != before.audience) settings.audience = audience;
  if (*description != before.description) settings.description = description;
  return settings;
}

// For a new shelf a chosen audience alone doesn't count as input. False during a save, which also
// keeps canSave() false.
bool CustomShelfEditor::hasChanges() const {
  const model::ShelfSettings settings = changes();
  return !isSaving && (settings.name || settings.description || (settings.audience && *original));
}

// A new shelf starts from an empty name, so whatever passes here has settings.name set; saveEditor
// dereferences it on that ground.
bool CustomShelfEditor::canSave() const { return !core::trim(*name).empty() && hasChanges(); }

// --- The lists

CustomShelvesModel::CustomShelvesModel(LibraryModel& owner)
    : library(owner),
      client_(library.clients.custom_shelves),
      list_([this] { return client_->customShelves(); },
            [this](core::Result<Shelves> all) {
              // After a failure the last known list stays.
              if (!all) return library.account.presentError(all.error());
              const Shelves before = shelves_;
              shelves_ = std::move(*all);
              for (const MyShelf& known : before) {  // another device may have renamed or deleted it
                if (customShelf(known.name)) continue;
                // If “Poetry” is missing but its id now bears “Poems”, it was renamed; if the id
                // is missing too, or was never known, it counts as deleted.
                const auto now = std::ranges::find(shelves_.peek(), known.id, &MyShelf::id);
                const bool isRenamed = known.id && now != shelves_.peek().end();
                shelfNameChanged(known.name, isRenamed ? std::optional(now->name) : std::nullopt);
              }
            }),
      works_([this] { return client_->customShelfWorks(*shown_); },
             [this](const core::Result<Works>& works) {
               if (!works) library.account.presentError(works.error());
               // Unlike the list above, a failed read leaves no works, and the wait ends all the
               // same.
               Works found = works.value_or(Works());
               // The client is asked for the whole shelf, so the search text is applied here, at
               // each read.
               std::erase_if(found, [&typed = library.browse.query.peek()](const model::MyShelfWork& work) {
                 return !model::query::finds(typed, work.title, work.authors);
               });
               shelfWorks = std::move(found);
               awaitsWorks = false;
             }) {
  // Speaks for a name typed in a sheet that is still there; discarding it empties that sheet's
  // field.
  library.get<LeaveQuestion>().addText([this]() -> std::optional<Unsaved> {
    const auto name = typedName.lock();
    if (!name || core::trim(name->get()).empty()) return {};
    return Unsaved{unsaved, [name] { name->set(""); }};
  });
}

void CustomShelvesModel::readAnew(unsigned parts) {
  if (!client_) return;
  if (parts & LibraryModel::facets) list_.run();
  if (!(parts & LibraryModel::bookList)) return;
  const SidebarItem& place = library.navigation.selection.peek();
  const bool isShelf = place.kind == SidebarItem::collection;
  // On another shelf the running read is cancelled and the works are emptied, so none of the old
  // shelf's show under the new name. On the same shelf they stay until the new ones arrive.
  if (const auto shelf = isShelf ? std::optional(place.name) : std::nullopt; shelf != shown_) {
    works_.cancel();
    shown_ = shelf;
    shelfWorks = Works();
    awaitsWorks = isShelf;
  }
  // The request dereferences shown_, so it may run only while a shelf is open.
  if (shown_) works_.run();
}

// Shelves made from facets have only a name and a count: no id, description or audience.
CustomShelvesModel::Shelves CustomShelvesModel::customShelves() const {
  if (client_) return shelves_;
  Shelves named;
  for (const model::Facet& facet : *library.browse.collections)
    named.push_back({.name = facet.name, .count = facet.count});
  return named;
}

std::optional<MyShelf> CustomShelvesModel::customShelf(const std::string& name) const {
  const auto found = std::ranges::find(*shelves_, name, &MyShelf::name);
  return found == shelves_->end() ? std::nullopt : std::optional(*found);
}

void CustomShelvesModel::changed() {
  library.reload(LibraryModel::bookList | LibraryModel::facets | LibraryModel::pending);
}

// --- Making, changing and deleting shelves

void CustomShelvesModel::newCustomShelf(ShelfMade then) {
  if (client_) shelfEditor = std::make_shared<CustomShelfEditor>(library, std::nullopt, std::move(then));
}

// The books follow only once the shelf exists, under the name that came back with it.
void CustomShelvesModel::newCustomShelfWith(const Edits::Books& books) {
  newCustomShelf([this, books](const std::string& name) { library.edits.setCollection(name, books, true); });
}

void CustomShelvesModel::editCustomShelf(const std::string& name) {
  if (const auto shelf = customShelf(name)) shelfEditor = std::make_shared<CustomShelfEditor>(library, shelf, nullptr);
}

void CustomShelvesModel::saveEditor() {
  const std::shared_ptr<CustomShelfEditor>& form = shelfEditor.peek();
  if (!form || !form->canSave()) return;
  // From here on canSave() is false, so a second press sends nothing.
  form->isSaving = true;
  const auto before = form->original.peek().transform([](const MyShelf& shelf) { return shelf.name; });
  model::ShelfSettings settings = form->changes();
  // With another of that name it becomes one, which must not lose this one's description.
  if (settings.name && !form->description->empty() &&
      std::ranges::count(shelves_.peek(), *settings.name, &MyShelf::name))
    settings.description = form->description;
  // What was sent is compared with the form when the answer comes. If the user typed on, the form
  // stays open with the rest as its changes.
  const auto typed = [](const CustomShelfEditor& now) {
    return std::tuple(*now.name, *now.description, *now.audience);
  };
  library.get<Posts>().run(
      std::weak_ptr(form),
      before ? client_->updateCustomShelf(*before, settings)
             : client_->createCustomShelf(*settings.name, form->audience.peek(), settings.description),
      [=, this, sent = typed(*form), open = std::weak_ptr(form)](CustomShelfEditor* editor,
                                                                 const core::Result<MyShelf>& shelf) {
        editor->isSaving = false;
        if (!shelf) return editor->issue = firstIssue(shelf.error()), shelfEditor.giveBack(open.lock());
        saved(before, *shelf);
        if (!before && editor->onCreate) editor->onCreate(shelf->name);
        // Later changes are measured against what was stored, and the next save of a shelf just
        // made becomes an update instead of a second creation.
        editor->original = *shelf;
        if (typed(*editor) == sent) shelfEditor.close(editor);
      });
}

void CustomShelvesModel::saved(const std::optional<std::string>& before, const MyShelf& shelf) {
  if (before && before != shelf.name) shelfNameChanged(*before, shelf.name);
  changed();
}

// ended gets the problem, or nothing once the shelf is made. It doesn't wait for the book to be
// put there: if that fails, the error is presented on its own.
void CustomShelvesModel::createAndAdd(const std::string& name, const PageSubject& subject,
                                      std::function<void(std::optional<std::string>)> ended) {
  job_.run(client_->createCustomShelf(std::string(core::trim(name)), {}, {}),
           [this, subject, ended = std::move(ended)](const core::Result<MyShelf>& shelf) {
             if (!shelf) return ended(firstIssue(shelf.error()));
             changed();
             set(shelf->name, subject, true);
             ended({});
           });
}

// The editor closes at once, as it may show this very shelf; navigation moves only after the
// deletion has succeeded.
void CustomShelvesModel::confirmDeleteCustomShelf(const std::string& name) {
  shelfEditor = nullptr;
  job_.run(client_->deleteCustomShelf(name), [this, name](const core::Result<std::uint32_t>& done) {
    if (!done) return library.account.presentError(done.error());
    shelfNameChanged(name, {});
    changed();
  });
}

// Without a new name the shelf is gone and the selection falls back to the default place. Open
// pages and selected books are copied first and put back after the selection has changed.
void CustomShelvesModel::shelfNameChanged(const std::string& from, const std::optional<std::string>& to) {
  Navigation& navigation = library.navigation;
  const SidebarItem before{SidebarItem::collection, from};
  const SidebarItem now = to ? SidebarItem{SidebarItem::collection, *to} : SidebarItem{};
  if (navigation.selection.peek() == before) {
    const auto open = navigation.path.peek();  // stays above it, as what is selected
    const Ids selected = library.browse.selectedBooks.peek();
    navigation.selection = now;
    navigation.path = open;
    library.browse.selectedBooks = selected;
  }
  if (navigation.phone) to ? navigation.phone->renameBooks(before, now) : navigation.phone->removeBooks(before);
}

// --- What stands on them

bool CustomShelvesModel::allOnShelf(const std::string& name, const Edits::Books& books) const {
  const auto holds = [&](const model::BookSummary& book) { return std::ranges::count(book.collections, name) > 0; };
  // No books at all are not “all on the shelf”, though all_of alone would say so.
  return !books.empty() && std::ranges::all_of(books, [&](const core::Id& id) {
    if (const model::BookSummary* listed = library.browse.find(id)) return holds(*listed);
    const auto book = library.clients.core->book(id);  // a page shows books that the list behind it lacks
    return book && holds(*book);
  });
}

std::vector<std::string> CustomShelvesModel::shelvesOf(const PageSubject& subject) const {
  using Names = std::vector<std::string>;
  // The count itself isn't needed: reading it makes a view that calls this depend on library
  // changes.
  static_cast<void>(*library.get<LibraryChanges>().count);
  if (subject.work && client_) return client_->workCustomShelves(*subject.work).value_or(Names());
  if (!subject.book) return {};
  const auto book = library.clients.core->book(*subject.book);
  return book ? book->collections : Names();
}

// Adding a work of which the library has the given copy goes to that copy. Adding without a copy,
// and any removal, goes by the work if there is a client for it. A subject without a work is
// changed through its book.
void CustomShelvesModel::set(const std::string& name, const PageSubject& subject, bool present) {
  const bool isCopy = subject.book && library.clients.core->book(*subject.book);
  if (subject.work && client_ && !(present && isCopy))  // the copy on whose page this is, not another, goes there
    job_.run(client_->setWorkCustomShelf(*subject.work, name, present, subject.title, subject.authors),
             [this](const auto& done) { done ? changed() : library.account.presentError(done.error()); });
  else if (subject.book)
    library.edits.setCollection(name, {*subject.book}, present);
}

}  // namespace app
