/*
 * Holds the list of highlights, the figures beside it and the reader's changes to them. Scope,
 * search, filters and order become one query, which is read only while somebody watches; counts,
 * tags and summary are read on each reload. Changes to a stored highlight go through `apply`,
 * which counts unanswered edits, puts the answer into the list and then reads everything again;
 * deletions have their own path in `remove`. Typed notes and the draft of a new highlight live
 * apart from the list until they are stored or given up, and leaving asks about them.
 */
#include "app/ui/highlights/model.h"

#include <algorithm>
#include <random>

#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/model/reading/notes.h"

namespace app {

using core::Id;
using core::Result;
using model::Highlight;

static constexpr std::uint32_t mostBooks = 200, mostTags = 50;  // of the summary
static constexpr std::chrono::milliseconds day = std::chrono::days(1);

// For a Refresh whose answer is one property.
template <class T>
static auto into(Prop<T>& value, HighlightsModel& model) {
  // Holds references, so both must outlive the Refresh; here they are the model and its own
  // members. A failure leaves the old value standing.
  return [&value, &model](auto answer) { answer ? value.set(std::move(*answer)) : model.failed(answer.error()); };
}

HighlightsModel::HighlightsModel(LibraryModel& library)
    : library(library),
      client(*library.clients.highlights),
      list_(
          [this]() -> core::Call<Highlights> {
            // Without a watcher the client isn't asked. The cancelled error that stands in for an
            // answer is one `failed` passes over.
            if (watchers_ > 0) return client.highlights(query());
            return Result<Highlights>(std::unexpect, core::CoreError::cancelled());
          },
          [this](Result<Highlights> found) {
            isListed = true, isSifting = false;
            found ? setItems(std::move(*found)) : failed(found.error());
            // A selection that the new list doesn't contain is dropped.
            if (!selected()) selectedID = "";
          }),
      counts_([this] { return client.highlightCounts(); }, into(counts, *this)),
      tags_([this] { return client.highlightTags(); }, into(tags, *this)),
      summary_([this] { return client.highlightSummary(mostBooks, mostTags); }, into(summary, *this)),
      midnight_(library.surroundings.after),
      unlisten_(library.surroundings.desktop.onEvent([this](Desktop::Event event) {
        const bool isBack = event == Desktop::Event::active || event == Desktop::Event::wake;
        // A timer can't be relied on through sleep, so the days are compared when the program
        // comes back. The UTC day matters to the review, the local one to the summary.
        if (isBack && (day_ != today() || calendar_ != calendar())) this->library.reload(LibraryModel::models);
      })) {
  library.marked.react([this] { reload(); });
  // Emptied at once, so that rows of the old scope never stand under the new title. A search or
  // filter keeps its rows until the answer comes.
  scope.react([this] {
    selectedID = "";
    isListed = false;
    setItems({});
    list();
  });
  const auto sift = [this] { isSifting = true, list(); };
  search.react(sift), notesOnly.react(sift), colour.react(sift);
  // Runs on opening and on closing, and both start a fresh draft with the scope's book.
  // `keepPassage` must come last: it may put back a passage left from before, which a later
  // assignment would wipe out.
  adding.react([this] {
    passage_keeper_.reset();
    draft = Draft{.book = scope.peek().bookId()};
    addError = "";
    if (adding.peek()) keepPassage();
  });
  library.get<LeaveQuestion>().addText([this] { return unsaved(); });
  typed_keeper_.keep(
      library, "highlight-notes", [this] { return typedNotes(); },
      [this](const auto& left) { storeWhatWasLeft(left); });
}

// The listener holds `this`, so it goes before the members do.
HighlightsModel::~HighlightsModel() { unlisten_(); }

// --- The list

model::HighlightQuery HighlightsModel::query() const {
  // Read with `peek` at the moment of asking. `has_note` is either true or absent, so switching
  // `notesOnly` off lists highlights with and without notes.
  const HighlightScope& of = scope.peek();
  return {.order = order.peek(),
          .shuffle_seed = seed_,
          .book_id = of.bookId(),
          .tag = of.kind == HighlightScope::tag ? std::optional(of.name) : std::nullopt,
          .search = search.peek(),
          .colour = colour.peek(),
          .favourites_only = of.kind == HighlightScope::favourites,
          .unmatched_only = of.kind == HighlightScope::unmatched,
          .has_note = notesOnly.peek() ? std::optional(true) : std::nullopt};
}

// An answer that is on its way is not used. It is waited for: two such lists at once would both take longer.
void HighlightsModel::list() {
  // `changing` returns what ends the change. `apply` and `remove` hold it until their answer; here
  // there is nothing to wait for, so it is called at once.
  if (!is_batching_ && watchers_ > 0) list_.changing()();
}

void HighlightsModel::setItems(Highlights found) {
  // Done before the swap, while `found` still holds the new highlights. After it `found` holds the
  // old ones, which go to `freeing_`.
  if (!typed_.peek().empty())
    for (const Highlight& now : found) joinNote(now);
  items.edit([&](Highlights& now) { now.swap(found); });
  freeing_.take(std::move(found));
}

Action HighlightsModel::watch() {
  // The first watcher has the list read and later ones share it. The returned action must be
  // called once for each watch, as every call lowers the count.
  if (++watchers_ == 1) list();
  return [this] { --watchers_; };
}

void HighlightsModel::show(HighlightScope wanted) {
  // Changes of scope and filters each ask for the list. While this is set those requests are
  // dropped, and the one at the end sees all the new values.
  is_batching_ = true;
  scope = std::move(wanted);
  notesOnly = false;
  colour = std::nullopt;
  order = Order::automatic;
  is_batching_ = false;
  list();
}

void HighlightsModel::show(Lens lens) {
  is_batching_ = true;
  scope = HighlightScope{};
  colour = std::nullopt;
  notesOnly = lens == Lens::withNotes;
  // Its own request is held back by the batch. `setOrder` also returns early if the order stays
  // the same, so the `list` below is needed.
  setOrder(lens == Lens::shuffle ? Order::shuffled : Order::automatic);
  is_batching_ = false;
  list();
}

// Shuffling draws a new seed even if the list is shuffled already, and the seed is at least 1.
// Nothing reacts to `order` itself, so the list is asked for here.
void HighlightsModel::setOrder(Order wanted) {
  if (wanted == Order::shuffled)
    seed_ = std::max(std::random_device()(), 1u);
  else if (wanted == order.peek())
    return;
  order = wanted;
  list();
}

// Tries the place of the last hit before it searches, and compares the id there, so an outdated
// place costs only a search. A miss leaves the place at the list's size, which gives null. The
// pointer is good only until `items` changes.
const Highlight* HighlightsModel::find(const Id& id) const {
  if (!id) return nullptr;
  const Highlights& all = items;
  if (found_last_ >= all.size() || all[found_last_].id != id)
    found_last_ = std::size_t(std::ranges::find(all, id, &Highlight::id) - all.begin());
  return found_last_ < all.size() ? &all[found_last_] : nullptr;
}

// A search with more than blanks in it rules out book order, even if the order is by location.
bool HighlightsModel::isBookOrder() const {
  if (!core::trim(*search).empty()) return false;
  return order == Order::location || (order == Order::automatic && scope->kind == HighlightScope::book);
}

std::string HighlightsModel::orderLabel() const {
  if (order == Order::shuffled) return "shuffled";
  if (order == Order::automatic && !core::trim(*search).empty()) return "best match";
  return order == Order::location || isBookOrder() ? "by location" : "newest first";
}

std::string HighlightsModel::title() const {
  switch (scope->kind) {
    case HighlightScope::tag: return "#" + scope->name;
    case HighlightScope::favourites: return "Favourites";
    case HighlightScope::unmatched: return "Not Linked to a Book";
    case HighlightScope::all: return notesOnly ? "With Notes" : order == Order::shuffled ? "Shuffle" : "All Highlights";
    case HighlightScope::book: break;
  }
  // Only a book's scope gets this far, so `bookId` has a value. The library's title comes first,
  // then the one in the summary, which lists no more than `mostBooks`, and then a general word.
  if (const auto title = bookTitle(*scope->bookId())) return *title;
  const auto known = std::ranges::find(summary->books, scope->bookId(), &model::HighlightBookStats::book_id);
  return known == summary->books.end() ? "Highlights" : known->title;
}

// Groups neighbours, not equal chapters: A, A, B, A gives A from 0 with 2, B from 2 with 1 and A
// from 3 with 1. Outside book order the whole list is one group without a chapter; in it an empty
// list has no groups.
std::vector<HighlightsModel::ChapterGroup> HighlightsModel::chapterGroups() const {
  const Highlights& all = items;
  if (!all.empty() && !isBookOrder()) return {{std::nullopt, 0, all.size()}};
  // A lasting object, so that `chapter` below can be a reference either way and no text is copied
  // for each highlight.
  static const std::optional<std::string> none;
  std::vector<ChapterGroup> groups;
  for (std::size_t i = 0; i < all.size(); ++i) {
    const auto& chapter = all[i].location ? all[i].location->chapter : none;
    if (groups.empty() || groups.back().chapter != chapter) groups.push_back({chapter, i});
    ++groups.back().count;
  }
  return groups;
}

// --- Beside the list

void HighlightsModel::reload() {
  if (!library.account.isReady()) return;
  day_ = today(), calendar_ = calendar();
  // Runs out at the next UTC midnight: at 23:00 UTC that is 3,600,000 ms away. A timer already
  // running is left alone, as reloads are frequent.
  if (!midnight_.isRunning())
    midnight_.start(day - std::chrono::milliseconds(library.surroundings.clock.unix_ms()) % day,
                    [this] { library.reload(LibraryModel::models); });
  version = version.peek() + 1;
  if (watchers_ > 0) list_.run();
  counts_.run(), tags_.run(), summary_.run();
}

// With 10 in all, 3 done gives “3 of 10 done” and none done gives “10 today”. Without any there is
// no label.
std::optional<std::string> HighlightsModel::reviewLabel() const {
  const model::HighlightReviewStats& review = summary->review;
  if (review.total == 0) return {};
  const std::string total = std::to_string(review.total);
  return review.done ? std::to_string(review.done) + " of " + total + " done" : total + " today";
}

// Whole days since 1970 began: 90,000,000 ms divided by 86,400,000 gives day 1.
std::uint64_t HighlightsModel::today() const { return library.surroundings.clock.unix_ms() / day.count(); }
core::Day HighlightsModel::calendar() const { return core::local_day(library.surroundings.clock.unix_ms()); }

void HighlightsModel::changed() {
  reload();
  library.reload(LibraryModel::marks | LibraryModel::pending);
}

// A lost sign-in is for the account to present, and a cancelled call is no news to the reader. The
// rest replaces `lastError`.
void HighlightsModel::failed(const core::CoreError& error) {
  if (error.category == core::ErrorCategory::unauthenticated) return library.account.presentError(error);
  if (!error.is_cancelled()) lastError = error;
}

// --- What a highlight is of

static Result<model::BookSummary> lookUp(LibraryModel& library, const Id& book) {
  static_cast<void>(*library.get<LibraryChanges>().count);  // who shows it asks again then
  return library.clients.core->book(book);
}

std::optional<std::string> HighlightsModel::bookTitle(const Id& id) const {
  const auto book = lookUp(library, id);
  return book ? std::optional(displayTitle(*book)) : std::nullopt;
}

// Starts with what came with the highlight and prefers the book in the library. Its authors
// replace the others only if it names some.
HighlightsModel::Source HighlightsModel::sourceOf(const Highlight& highlight) const {
  Source source{highlight.source_title.value_or("Unknown book"), highlight.source_authors};
  if (!highlight.book_id) return source;
  const auto book = lookUp(library, *highlight.book_id);
  if (!book) return source;
  source.title = displayTitle(*book);
  if (!book->metadata.authors.empty()) source.authors.clear();
  for (const model::Author& author : book->metadata.authors) source.authors.push_back(author.name);
  return source;
}

std::string HighlightsModel::copyText(const Highlight& highlight) const {
  const std::string authors = core::joined(highlight.source_authors);
  // A highlight without text gives its note instead, unquoted.
  return (highlight.text.empty() ? highlight.note.value_or("") : inQuotes(highlight.text)) + "\n— " +
         sourceOf(highlight).title + (authors.empty() ? "" : " · " + authors);
}

// --- Changes

std::optional<Highlight> HighlightsModel::current(const Id& id) const {
  // The listed one goes first, as it already shows stars and tags that the client hasn't answered
  // yet.
  if (const Highlight* listed = find(id)) return *listed;
  const auto stored = client.highlight(id);
  return stored ? std::optional(*stored) : std::nullopt;
}

// Does nothing if the highlight isn't listed. The place is worked out from the pointer `find`
// gave, so `how` gets the entry to write to.
void HighlightsModel::change(const Id& id, const std::function<void(Highlight&)>& how) {
  if (const Highlight* listed = find(id))
    items.edit([&](Highlights& all) { how(all[std::size_t(listed - all.data())]); });
}

// `ended` takes over the reporting of a failure; without it that goes to `failed`. The list may be
// read again only after the answer, so `listAgain` is called last on both ways out.
void HighlightsModel::apply(core::Call<Highlight> call, std::function<void(const Result<Highlight>&)> ended) {
  edits_ = edits_.peek() + 1;
  job_.run(std::move(call), [this, ended, listAgain = list_.changing()](const Result<Highlight>& answer) {
    edits_ = edits_.peek() - 1;
    if (answer)
      change(answer->id, [&](Highlight& listed) {
        const Highlight wished = std::exchange(listed, *answer);
        // Another edit is still out, so this answer may be older than what the reader sees. Star
        // and unstar quickly: the first answer says starred, but one edit is left, so the listed
        // one stays unstarred.
        if (edits_ > 0) listed.favourite = wished.favourite, listed.tags = wished.tags;
      });
    if (ended)
      ended(answer);
    else if (!answer)
      failed(answer.error());
    if (answer) changed();
    listAgain();
  });
}

// Stars and tags show at once, so that a quick second change builds on the first.
void HighlightsModel::toggleFavourite(const Id& id) {
  const Highlight* listed = find(id);
  if (!listed) return;
  const bool favourite = !listed->favourite;
  change(id, [&](Highlight& highlight) { highlight.favourite = favourite; });
  apply(client.setHighlightFavourite(id, favourite));
}

// Sends the whole set, not a difference, so callers must start from `current`.
void HighlightsModel::setTags(const Id& id, const std::vector<std::string>& wanted) {
  change(id, [&](Highlight& highlight) { highlight.tags = wanted; });
  apply(client.setHighlightTags(id, wanted));
}

void HighlightsModel::addTag(const Id& id, std::string_view typed) {
  // “ ##later# ” becomes “later”; a # within the tag stays. An empty tag, or one the highlight has
  // already, sends nothing.
  std::string_view tag = core::trim(typed);
  while (tag.starts_with('#')) tag.remove_prefix(1);
  while (tag.ends_with('#')) tag.remove_suffix(1);
  auto highlight = current(id);
  if (tag.empty() || !highlight || std::ranges::count(highlight->tags, tag)) return;
  highlight->tags.emplace_back(tag);
  setTags(id, highlight->tags);
}

void HighlightsModel::removeTag(const Id& id, const std::string& tag) {
  auto highlight = current(id);
  if (!highlight) return;
  std::erase(highlight->tags, tag);
  setTags(id, highlight->tags);
}

void HighlightsModel::setInReview(const Id& id, bool include) { apply(client.setHighlightInReview(id, include)); }

void HighlightsModel::link(const Id& id, const std::optional<Id>& book) {
  apply(client.linkHighlight(id, book));
  // The sheet closes without waiting; a failure arrives in `lastError`.
  linking = std::nullopt;
}

void HighlightsModel::remove(const Id& id) {
  // A second request for the same highlight is dropped until the first is answered.
  if (!removing_.insert(id).second) return;
  saveNote(id);  // "Undo" brings it back with that
  const auto ended = [this, id, listAgain = list_.changing()](const core::CoreError* error) {
    removing_.erase(id);
    if (error) {
      failed(*error);
    } else {
      // Only now, so that a failed deletion keeps what was typed.
      discardNote(id);
      removed.edit([&](std::set<Id>& all) { all.insert(id); });
      if (selectedID.peek() == id.text()) selectedID = "";
      items.edit([&](Highlights& all) { std::erase_if(all, [&](const Highlight& each) { return each.id == id; }); });
      changed();
    }
    listAgain();
  };
  // Without a client for undo it is a plain deletion and no toast is shown.
  if (!canUndo())
    return job_.run(client.deleteHighlight(id),
                    [ended](const Result<void>& done) { ended(done ? nullptr : &done.error()); });
  // Runs when the toast's deletion is undone: the id leaves `removed`, and the reload brings the
  // highlight back into view.
  const auto isBack = [this, id](const auto&) {
    removed.edit([&](std::set<Id>& all) { all.erase(id); });
    changed();
  };
  job_.run(library.clients.undo->deleteHighlightUndoable(id, library.toasts.isAssistive()),
           [this, ended, isBack](const Result<model::UndoToast>& toast) {
             if (toast) library.toasts.show(*toast, {.restore = isBack});
             ended(toast ? nullptr : &toast.error());
           });
}

// --- Notes

std::string HighlightsModel::noteOf(const Highlight& highlight) const {
  const auto typed = typed_->find(highlight.id);
  return typed != typed_->end() ? typed->second.text : highlight.note.value_or("");
}

// Reads through `noteOf`, so a field that is built anew shows the unsaved text. `seen`, the stored
// note at that time, is the first text known of a new entry; an entry that exists keeps what it
// knows.
Binding<std::string> HighlightsModel::note(const Highlight& highlight) {
  return {[this, highlight] { return noteOf(highlight); },
          [this, id = highlight.id, seen = highlight.note.value_or("")](std::string text) {
            typed_.edit([&](auto& notes) {
              Typed& note = notes.try_emplace(id, Typed{{}, {seen}}).first->second;
              note.text = std::move(text), note.isNew = true;
            });
          }};
}

// What another computer has written since joins what is being typed.
void HighlightsModel::joinNote(const Highlight& now) {
  const auto typed = typed_.peek().find(now.id);
  const std::string written = now.note.value_or("");
  // Each stored text joins only once. Over “a” somebody types “ab”: “a” is known and changes
  // nothing, but “c” from elsewhere is joined and then known too. What was sent from here is known
  // as well, so its return isn't joined.
  if (typed == typed_.peek().end() || typed->second.known.contains(written)) return;
  typed_.edit([&](auto& notes) {
    Typed& own = notes[now.id];
    own.text = model::joined_notes(own.text, written);
    own.known.insert(written);
  });
}

// Each with its id, its text and what is known of it, until it is stored or given up.
std::vector<std::vector<std::string>> HighlightsModel::typedNotes() const {
  std::vector<std::vector<std::string>> all;
  for (const auto& [id, note] : *typed_) {
    // `storeWhatWasLeft` counts on this order: id, text, then what is known, from the third place
    // on.
    all.push_back({id.text(), note.text});
    all.back().insert(all.back().end(), note.known.begin(), note.known.end());
  }
  return all;
}

// The program has ended while somebody typed.
void HighlightsModel::storeWhatWasLeft(const std::vector<std::vector<std::string>>& left) {
  typed_.edit([&](auto& notes) {
    for (const std::vector<std::string>& note : left)
      if (note.size() > 1 && client.highlight(Id::parse(note[0])))  // else it was deleted since
        notes[Id::parse(note[0])] = {note[1], {note.begin() + 2, note.end()}};
  });
  // Sends what was just restored by the same way as on leaving.
  keep();
}

void HighlightsModel::discardNote(const Id& id) {
  typed_.edit([&](auto& notes) { notes.erase(id); });
}

// Sends the typed text and gives up the local copy only once exactly that text is stored. With
// nothing typed, `saved` gets the stored highlight and nothing is sent.
void HighlightsModel::saveNote(const Id& id, NoteSaved saved) {
  const auto stored = client.highlight(id);
  const auto typed = typed_.peek().find(id);
  if (typed == typed_.peek().end()) return saved ? saved(stored) : void();
  // Before the text is taken, so that what is sent contains what others wrote.
  if (stored) joinNote(*stored);
  const std::string text = typed->second.text;
  // The same text isn't sent twice while it is on its way, unless the caller waits for an answer
  // of its own.
  if (const auto sent = sent_.find(id); !saved && sent != sent_.end() && sent->second == text) return;
  sent_[id] = text;
  const std::string trimmed(core::trim(text));
  // The trimmed text is what comes back as the stored note, so that form has to be known.
  typed_.edit([&](auto& notes) { notes[id].known.insert(trimmed), notes[id].isNew = false; });
  const auto ended = [this, id, text, saved](const Result<Highlight>& answer) {
    // If “a” and then “ab” were sent, the answer to “a” finds “ab” here and leaves everything as
    // it is.
    if (const auto sent = sent_.find(id); sent != sent_.end() && sent->second == text) {  // else a newer one follows
      sent_.erase(sent);
      const auto typed = typed_.peek().find(id);
      // Typing may have gone on since; then the newer text stays to be saved.
      if (answer && typed != typed_.peek().end() && typed->second.text == text) discardNote(id);
    }
    if (saved)
      saved(answer);
    else if (!answer && !library.get<LeaveQuestion>().isLeaving())
      failed(answer.error());
  };
  // A blank note is sent as no note.
  apply(client.setHighlightNote(id, trimmed.empty() ? std::nullopt : std::optional(trimmed)), ended);
}

// --- Adding

bool HighlightsModel::Draft::isBlank() const { return core::trim(text).empty() && core::trim(note).empty(); }

void HighlightsModel::keepPassage() {
  const auto written = [this] {
    const auto& [text, note, book] = *draft;
    return draft->isBlank() ? std::vector<std::string>() : std::vector{text, note, book.value_or(Id()).text()};
  };
  // Made anew for each opening of the sheet. Text, note and book id are kept in that order, with
  // an empty id for no book; a blank draft keeps nothing, and anything but three parts is ignored
  // on return.
  passage_keeper_.emplace().keep(library, "new-highlight", written, [this](const std::vector<std::string>& left) {
    if (left.size() == 3)
      draft = Draft{left[0], left[1], left[2].empty() ? std::nullopt : std::optional(Id::parse(left[2]))};
  });
}

// Also called by `keep` and `unsaved`, so a blank draft or one already on its way must do nothing.
void HighlightsModel::add() {
  const Draft sent = draft.peek();
  if (isAdding.peek() || sent.isBlank()) return;
  isAdding = true;
  addError = "";
  apply(client.createHighlight({sent.book, sent.text, sent.note.empty() ? std::nullopt : std::optional(sent.note)}),
        [this, sent](const Result<Highlight>& made) {
          isAdding = false;
          if (!made) return addError.set(firstIssue(made.error()));
          // Closing also empties the draft, so a draft that was changed in the meantime keeps its
          // sheet open.
          if (draft.peek() == sent) adding = false;
          selectedID = made->id.text();
          // Asks with the present scope and filters whether the new highlight is among the
          // results, and tells the reader if it isn't.
          job_.run(client.highlights(query()), [this, id = made->id](const Result<Highlights>& listed) {
            if (listed && !std::ranges::count(*listed, id, &Highlight::id))
              library.toasts.info("Your highlight was added. It isn't among those listed here.", "highlight-added");
          });
        });
}

// --- Leaving

void HighlightsModel::keep() {
  for (const auto& [id, text] : typed_.peek()) saveNote(id);
  if (library.account.isReady()) add();  // else its sheet waits for the reader
}

// One text at a time: the reader gives up only what was shown.
std::optional<Unsaved> HighlightsModel::unsaved() {
  for (const auto& [id, note] : *typed_)
    if (note.isNew) saveNote(id);  // typed since the others were
  // After an error it isn't tried again by itself; the draft is then shown below as unsaved.
  if (addError->empty()) add();
  // Nothing to show yet: the answers still to come decide whether any text is left over.
  if (edits_ > 0) return Unsaved{};
  const auto lost = [](const std::string& text, Action discard) {
    return Unsaved{"What you wrote to a highlight can't be saved yet:\n\n“" + std::string(core::cut(text, 200)) + "”",
                   std::move(discard)};
  };
  // Notes come before the draft. Giving one up removes it, so the next question shows the next
  // text.
  if (!typed_->empty())
    return lost(typed_->begin()->second.text, [this, id = typed_->begin()->first] { discardNote(id); });
  if (draft->isBlank()) return {};
  // Closing the sheet is what empties the draft.
  return lost(draft->text.empty() ? draft->note : draft->text, [this] { adding = false; });
}

}  // namespace app
