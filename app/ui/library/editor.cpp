/*
 * Edits the metadata of a book while the library may change it elsewhere. MetadataEditor holds the
 * draft beside the record it started from and merges newer records in, so that untouched fields
 * follow the library and edits stay. A save merges first, then sends the fields and after them the
 * tags. Editing keeps the editor in step with the selection: what was typed is saved before the
 * next book takes its place, and stored() decides how to go on. A caller of leave() is answered
 * through goOn(), at once or when the save has ended.
 */
#include "app/ui/library/editor.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/leave_question.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/json/codec.h"

namespace app {

MetadataEditor::MetadataEditor(LibraryModel& library, model::BookSummary about, const std::string& place)
    : book(about),
      draft(model::metadata_input(about)),
      tags(about.metadata.tags),
      core_(*library.clients.core),
      original_(draft.peek()) {
  const auto check = [this] { issues = model::validate_metadata(draft.peek(), original_); };
  draft.react(check);
  tags.react(check);  // or what the library has refused would bar the way to saving the mended ones
  // Comes last, because it may call restore() right away, which needs original_ and the checks
  // above. The place is part of the name, so two forms of one book keep separate drafts.
  keeper_.keep(
      library, place + '/' + about.id.text(), [this] { return written(); },
      [this](const auto& left) { restore(left); });
}

// Compares with the library, so what was restored from an earlier form counts too. Blanks alone in
// the two entry fields do not.
bool MetadataEditor::isDirty() const {
  return *draft != original_ || *tags != book->metadata.tags || !core::trim(*newTag).empty() ||
         !core::trim(*newAuthor).empty();
}

bool MetadataEditor::isTyped() const {
  const Form now = of(typed);
  // Tags in another order are no change here, though isDirty() takes them as one.
  return now.input != original_ || !std::ranges::is_permutation(now.tags, book->metadata.tags) ||
         !core::trim(*newTag).empty() || !core::trim(*newAuthor).empty();
}

std::optional<std::string> MetadataEditor::issue(std::string_view field) const {
  // "authors" also finds an issue of "authors[2]". The bracket keeps it from matching a longer
  // field name that merely begins the same.
  for (const core::FieldIssue& issue : *issues)
    if (issue.field == field || issue.field.starts_with(std::string(field) + '[')) return issue.message;
  return {};
}

std::string MetadataEditor::question() const {
  return "Your edits to “" + displayTitle(book) + "” can't be saved yet. Fix them, or discard them." +
         (*error ? "\n\n" + readable(**error) : "");
}

void MetadataEditor::reset(const model::BookSummary& now) {
  book = now;
  // Set before the draft, whose check compares with it.
  original_ = model::metadata_input(now);
  draft = original_;
  tags = now.metadata.tags;
  newTag = "", newAuthor = "";
  left_ = std::nullopt;
  // Cleared after the draft and the tags, since a change to either sets the issues anew.
  issues = std::vector<core::FieldIssue>();
  error = std::nullopt;
}

static std::string textOf(const model::MetadataInput& input, std::string_view field) {
  if (field == "title") return input.title;
  if (field == "authors") return core::joined(input.authors);
  if (field == "series") return input.series.value_or("");
  for (const model::FormText& text : model::form_texts)
    if (text.field == field) return (input.*text.input).value_or("");
  return "";
}

std::optional<std::string> MetadataEditor::storedBelow(std::string_view field) const {
  if (!*left_) return {};
  const std::string shown = textOf(draft, field), stored = textOf(original_, field);
  // If "Emma 2" was left and the library has "Emma", this gives "Emma" while the form still shows
  // "Emma 2". Once the reader types something else there, it gives nothing.
  return shown == textOf((*left_)->input, field) && shown != stored ? std::optional(stored) : std::nullopt;
}

// Tags that came or went elsewhere, among those of the reader.
static std::vector<std::string> merged(std::vector<std::string> mine, const std::vector<std::string>& before,
                                       const std::vector<std::string>& now) {
  // An untouched list takes the new one as it is, order included.
  if (mine == before) return now;
  const auto in = [](const auto& list, const std::string& tag) { return std::ranges::count(list, tag) > 0; };
  // With mine {a, b, x}, before {a, b} and now {a, c}, b goes and c is added: {a, x, c}. A tag
  // that the reader removed is in `before`, so the loop below does not bring it back.
  std::erase_if(mine, [&](const std::string& tag) { return in(before, tag) && !in(now, tag); });
  for (const std::string& tag : now)
    if (!in(before, tag) && !in(mine, tag)) mine.push_back(tag);
  return mine;
}

MetadataEditor::Form MetadataEditor::of(Part part) const {
  if (part == all || !*left_) return {draft, tags};
  // Takes the restored part out again by merging from left_ to original_. If "B" was left over
  // "A", a draft of "B" becomes "A", while a newly typed "C" stays.
  return {model::merged(draft, (*left_)->input, original_), merged(tags, (*left_)->tags, book->metadata.tags)};
}

// What was being added counts as added.
std::vector<model::BookMetadata> MetadataEditor::written() const {
  // An empty list makes the keeper store an empty text, so no draft remains once the form equals
  // the library.
  if (!isDirty()) return {};
  std::vector both{model::book_metadata(original_), model::book_metadata(draft)};
  both[0].tags = book->metadata.tags, both[1].tags = tags;
  if (!core::trim(*newTag).empty()) both[1].tags.push_back(newTag);
  if (!core::trim(*newAuthor).empty()) both[1].authors.push_back({newAuthor, {}});
  return both;
}

void MetadataEditor::restore(const std::vector<model::BookMetadata>& both) {
  if (both.size() != 2) return;
  auto input = [about = book.peek()](const model::BookMetadata& written) mutable {
    about.metadata = written;
    return model::metadata_input(about);
  };
  // Applies the difference between the two kept records to the tags of today, instead of putting
  // the old list back whole.
  tags = merged(both[1].tags, both[0].tags, tags.peek());
  draft = model::merged(input(both[1]), input(both[0]), original_);
  // Nothing counts as left if the library has the same values by now.
  if (isDirty()) left_ = Form{draft, tags};
}

void MetadataEditor::merge(const model::BookSummary& now) {
  if (!isDirty()) return reset(now);
  const model::MetadataInput fresh = model::metadata_input(now);
  // Worked out while original_ is still the old base; with the new one, edits and outside changes
  // could not be told apart. The tags need the old book in the same way, so book is replaced after
  // them.
  model::MetadataInput mine = model::merged(draft.peek(), original_, fresh);
  tags = merged(tags.peek(), book.peek().metadata.tags, now.metadata.tags);
  book = now;
  original_ = fresh;
  draft = std::move(mine);
}

void MetadataEditor::save(std::function<void(bool)> ended, Part part) {
  const auto add = [](Prop<std::string>& typed, std::vector<std::string> list) {
    const std::string text(core::trim(typed.peek()));
    // The text is taken without outer blanks and not added twice: " sf " leaves a list with "sf"
    // as it is. The entry field is emptied in either case.
    if (!text.empty() && !std::ranges::count(list, text)) list.push_back(text);
    typed = "";
    return list;
  };
  // The whole form goes out, so it must know what other devices have done.
  if (const auto now = core_.book(book.peek().id)) merge(*now);
  tags = add(newTag, tags.peek());
  model::MetadataInput whole = draft.peek();
  whole.authors = add(newAuthor, whole.authors);
  draft = whole;
  // The issues shown are those of the whole form, but below only the part that goes out is
  // checked. So a faulty text that was merely restored does not hold back a save of what was
  // typed.
  issues = model::validate_metadata(whole, original_);
  if (part == all) left_ = std::nullopt;
  const auto& [input, edited] = of(part);
  if (!model::validate_metadata(input, original_).empty()) return ended(false);

  const auto failed = [this, ended](const core::CoreError& why) {
    isSaving = false;
    // A cancelled request leaves the messages as they were. Otherwise issues go to their fields,
    // and `error` is set only when there are none.
    if (!why.is_cancelled()) {
      issues = why.issues;
      error = why.issues.empty() ? std::optional(why) : std::nullopt;
    }
    ended(false);
  };
  const auto done = [this, ended, sent = Form{draft, tags}] {
    // After a save of the typed part, the form still differs from the library by what was left.
    // With the form as sent in left_, isTyped() counts only what changes after this.
    if (left_.peek()) left_ = sent;  // the rest of it
    // Cleared before ended(), because Editing asks isStored() there and would otherwise take the
    // save as still running.
    isSaving = false;
    error = std::nullopt;
    ended(true);
  };
  const auto saveTags = [=, this] {
    if (edited == book.peek().metadata.tags) return done();
    job_.run(core_.replaceTags(book.peek().id, edited), [=, this](const core::Result<model::BookSummary>& saved) {
      if (!saved) return failed(saved.error());
      // The sent tags become the base of the merge, so tags changed during the request count as
      // new edits and survive.
      book.edit([&](model::BookSummary& now) { now.metadata.tags = edited; });
      merge(*saved);
      done();
    });
  };
  isSaving = true;
  if (input == original_) return saveTags();
  // The tags follow only when the fields are stored. If they then fail, the fields stay saved and
  // the save as a whole is reported as failed.
  job_.run(core_.updateMetadata(book.peek().id, input), [=, this](const core::Result<model::BookSummary>& saved) {
    if (!saved) return failed(saved.error());
    original_ = input;  // what was typed since then is still to be saved
    merge(*saved);
    saveTags();
  });
}

// Not while a save is on its way either: it may hold what the reader has taken back since.
static bool isStored(const MetadataEditor& editor) { return !editor.isTyped() && !editor.isSaving; }

void Editing::follow() {
  const auto now = library_.browse.selectedBook();
  MetadataEditor* const before = editor.peek().get();
  if (is_staying_ || (before && now && before->book.peek().id == now->id)) return;
  // The old editor stays for now. When the save has ended, stored() calls follow() again, which
  // then moves on to the selected book.
  if (before && !isStored(*before)) return save(MetadataEditor::typed);
  // What was only restored is not saved unasked, so it is kept for the next form of this book.
  if (before) before->leave();
  unsavedEdits = std::nullopt;
  editor = now ? std::make_shared<MetadataEditor>(library_, *now, "book") : nullptr;
}

void Editing::refresh() {
  MetadataEditor* const now = editor.peek().get();
  if (!now || now->isSaving.peek()) return;  // the answer has a newer record
  if (const auto book = library_.clients.core->book(now->book.peek().id)) now->merge(*book);  // listed or not
}

void Editing::show(const core::Id& book) {
  library_.browse.selectedBooks = Ids{book.text()};
  library_.navigation.showInspector = true;
}

void Editing::editDetails(const core::Id& book) {
  show(book);
  if (!library_.navigation.phone) begun = book;  // whose keyboard would cover what there is to edit
}

void Editing::save(MetadataEditor::Part part) {
  MetadataEditor* const now = editor.peek().get();
  if (!now || now->isSaving.peek()) return;
  now->save(
      [this, now](bool saved) {
        if (editor.peek().get() == now) stored(saved);  // else it was dropped, and only its form still stands
      },
      part);
}

// What comes next depends on where the reader is by now.
void Editing::stored(bool all) {
  const MetadataEditor& now = *editor.peek();
  const auto selected = library_.browse.selectedBook();
  const bool isLeft = leaving_ || !selected || selected->id != now.book.peek().id;
  if (all) {
    library_.surroundings.desktop.announce("Saved");
    library_.reload(LibraryModel::bookList | LibraryModel::facets | LibraryModel::pending);
    // leaving_ is emptied before leave() runs, or its first step would answer the waiting caller
    // with false. Going through leave() again also saves what was typed during this save.
    if (leaving_)
      leave(std::exchange(leaving_, {}));
    else if (isLeft)
      follow();
  } else if (isLeft) {
    // Asks the reader about the book that was left. A waiting caller gets its answer once the
    // edits are discarded or taken up again.
    unsavedEdits = now.book.peek();
  } else if (now.error.peek() && !library_.get<LeaveQuestion>().isLeaving()) {
    library_.account.presentError(*now.error.peek());
  }
}

void Editing::discardUnsavedEdits() {
  unsavedEdits = std::nullopt;
  if (editor.peek()) editor.peek()->revert();
  // With no editor, follow() makes a fresh one even if the same book is still selected.
  editor = nullptr;
  follow();
  goOn(true);
}

void Editing::returnToUnsavedEdits() {
  const auto book = unsavedEdits.peek();
  if (!book) return;
  unsavedEdits = std::nullopt;
  begun = std::nullopt;
  if (library_.clients.core->book(book->id)) {
    const bool isListed = !library_.navigation.top() && library_.browse.find(book->id);
    library_.navigation.phone || isListed ? show(book->id) : library_.navigation.revealBook(book->id);
  } else {  // deleted elsewhere: the form stays, with what was typed, until the reader goes on
    // Holds follow() back while the selection is emptied; it would take that as leaving the book
    // and try to save it again.
    is_staying_ = true;
    library_.browse.selectedBooks = Ids();
    is_staying_ = false;
    library_.navigation.showInspector = true;
  }
  goOn(false);
}

void Editing::drop(const std::vector<core::Id>& books) {
  const auto dropped = [&](const core::Id& book) { return std::ranges::count(books, book) > 0; };
  if (!editor.peek() || !dropped(editor.peek()->book.peek().id)) return;
  editor = nullptr;
  unsavedEdits = std::nullopt;
  // The edits went with the book, so a waiting caller may leave.
  goOn(true);
}

void Editing::leave(std::function<void(bool)> then) {
  goOn(false);  // who asked before is not waited for any more
  leaving_ = std::move(then);
  // The answer comes later, through stored(). With a save already running this starts no second
  // one, and the end of that one goes on from here.
  if (editor.peek() && !isStored(*editor.peek())) return save(MetadataEditor::typed);
  if (editor.peek()) editor.peek()->leave();
  editor = nullptr;
  goOn(true);
}

std::optional<Unsaved> Editing::unsaved() {
  if (!*editor || isStored(**editor)) return {};
  // Starts nothing if a save is running or a caller waits already, so asking repeatedly is
  // harmless. Unsaved is returned even if the save has yet to end.
  if (!editor->isSaving && !leaving_)
    leave([this](bool mayLeave) {
      if (!mayLeave) library_.get<LeaveQuestion>().stay();
    });
  return Unsaved{};
}

void Editing::goOn(bool mayLeave) {
  // Emptied before the call, so a caller is answered once and may itself call leave() again.
  if (const auto then = std::exchange(leaving_, {})) then(mayLeave);
}

}  // namespace app
