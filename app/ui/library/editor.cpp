#include "app/ui/library/editor.h"

#include <algorithm>

#include "app/ui/library/model.h"
#include "core/base/text.h"

namespace app {

MetadataEditor::MetadataEditor(interface::CoreClient& core, model::BookSummary about)
    : book(about),
      draft(model::metadata_input(about)),
      tags(about.metadata.tags),
      core_(core),
      original_(draft.peek()) {
  draft.react([this] { issues = model::validate_metadata(draft.peek()); });
}

bool MetadataEditor::isDirty() const {
  return *draft != original_ || *tags != book->metadata.tags || !core::trim(*newTag).empty() ||
         !core::trim(*newAuthor).empty();
}

std::optional<std::string> MetadataEditor::issue(std::string_view field) const {
  for (const core::FieldIssue& issue : *issues)
    if (issue.field == field || issue.field.starts_with(std::string(field) + '[')) return issue.message;
  return {};
}

void MetadataEditor::reset(const model::BookSummary& now) {
  book = now;
  original_ = model::metadata_input(now);
  draft = original_;
  tags = now.metadata.tags;
  newTag = "", newAuthor = "";
  issues = std::vector<core::FieldIssue>();
  error = std::nullopt;
}

void MetadataEditor::merge(const model::BookSummary& now) {
  if (!isDirty()) return reset(now);
  const model::MetadataInput before = original_, fresh = model::metadata_input(now);
  model::MetadataInput mine = draft.peek();
  const auto take = [&](auto field) {
    if (mine.*field == before.*field) mine.*field = fresh.*field;
  };
  using Input = model::MetadataInput;
  take(&Input::title), take(&Input::authors), take(&Input::series), take(&Input::series_index);
  take(&Input::description), take(&Input::language), take(&Input::publisher), take(&Input::published);
  if (tags.peek() == book.peek().metadata.tags) tags = now.metadata.tags;
  book = now;
  original_ = fresh;
  draft = mine;
}

void MetadataEditor::save(std::function<void(bool)> ended) {
  const auto add = [](Prop<std::string>& typed, std::vector<std::string> list) {
    const std::string text(core::trim(typed.peek()));
    if (!text.empty() && !std::ranges::count(list, text)) list.push_back(text);
    typed = "";
    return list;
  };
  tags = add(newTag, tags.peek());
  model::MetadataInput input = draft.peek();
  input.authors = add(newAuthor, input.authors);
  draft = input;
  issues = model::validate_metadata(input);
  if (!issues.peek().empty()) return ended(false);

  const auto failed = [this, ended](const core::CoreError& why) {
    isSaving = false;
    if (!why.is_cancelled) {
      issues = why.issues;
      error = why.issues.empty() ? std::optional(why) : std::nullopt;
    }
    ended(false);
  };
  const auto done = [this, ended] {
    isSaving = false;
    error = std::nullopt;
    ended(true);
  };
  const auto save_tags = [=, this, edited = tags.peek()] {
    if (edited == book.peek().metadata.tags) return done();
    job_.run(core_.replaceTags(book.peek().id, edited), [=, this](const core::Result<model::BookSummary>& saved) {
      if (!saved) return failed(saved.error());
      book.edit([&](model::BookSummary& now) { now.metadata.tags = edited; });
      merge(*saved);
      done();
    });
  };
  isSaving = true;
  if (input == original_) return save_tags();
  job_.run(core_.updateMetadata(book.peek().id, input), [=, this](const core::Result<model::BookSummary>& saved) {
    if (!saved) return failed(saved.error());
    original_ = input;  // what was typed since then is still to be saved
    merge(*saved);
    save_tags();
  });
}

void Editing::follow() {
  const auto now = library_.browse.selectedBook();
  MetadataEditor* const before = editor.peek().get();  // its answers end with it
  if (before && now && before->book.peek().id == now->id) return;
  if (before && before->isDirty())
    return before->save([this, before](bool saved) {
      if (!saved) {
        const auto now = library_.browse.selectedBook();  // the reader may have come back
        if (!now || now->id != before->book.peek().id) unsavedEdits = before->book.peek();
        return;
      }
      library_.browse.reload(Browse::bookList | Browse::facets);
      if (editor.peek().get() == before) follow();
    });
  unsavedEdits = std::nullopt;
  editor = now ? std::make_shared<MetadataEditor>(*library_.clients.core, *now) : nullptr;
}

void Editing::refresh() {
  MetadataEditor* const now = editor.peek().get();
  if (!now) return;
  if (const model::BookSummary* book = library_.browse.find(now->book.peek().id)) now->merge(*book);
}

void Editing::editDetails(const core::Id& book) {
  library_.browse.selectedBooks = Ids{book.text()};
  library_.navigation.showInspector = true;
}

void Editing::save(std::function<void(bool)> ended) {
  MetadataEditor* const now = editor.peek().get();
  if (!now) return ended ? ended(false) : void();
  now->save([this, now, ended = std::move(ended)](bool saved) {
    if (saved) {
      library_.browse.reload(Browse::bookList | Browse::facets | Browse::pending);
      library_.sync.start();
    } else if (const auto& error = now->error.peek()) {
      library_.account.presentError(*error);
    }
    if (ended) ended(saved);
  });
}

void Editing::discardUnsavedEdits() {
  unsavedEdits = std::nullopt;
  editor = nullptr;
  follow();
  if (const auto then = std::exchange(leaving_, {})) then(true);
}

void Editing::returnToUnsavedEdits() {
  const auto book = unsavedEdits.peek();
  if (!book) return;
  unsavedEdits = std::nullopt;
  library_.navigation.revealBook(book->id);
  if (const auto then = std::exchange(leaving_, {})) then(false);
}

void Editing::drop(const std::vector<core::Id>& books) {
  if (editor.peek() && std::ranges::count(books, editor.peek()->book.peek().id)) editor = nullptr;
}

void Editing::leave(std::function<void(bool)> then) {
  MetadataEditor* const now = editor.peek().get();
  if (!now || !now->isDirty()) {
    editor = nullptr;
    return then(true);
  }
  now->save([this, now, then = std::move(then)](bool saved) mutable {
    if (saved) return leave(std::move(then));
    leaving_ = std::move(then);
    unsavedEdits = now->book.peek();
  });
}

}  // namespace app
