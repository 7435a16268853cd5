#include "app/ui/reading/reads_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/leave_question.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/interface/reading.h"
#include "core/json/codec.h"
#include "core/model/library/texts.h"
#include "core/model/reading/notes.h"
#include "view/dates.h"

namespace app {

using model::WorkReads;

ReadsModel::ReadsModel(LibraryModel& library, PageSubject about)
    : subject(std::move(about)),
      library_(library),
      client_(*library.clients.reading_sessions),
      typing_(library.surroundings.after) {
  note.react([this] {
    if (noteChanged()) typing_.start(typingPause, [this] { saveNote(); });
  });
}

// A book may be matched to another work at any time, also while its page is closed.
void ReadsModel::followMatch() {
  if (!subject.peek().book) return;
  if (const auto book = library_.clients.core->book(*subject.peek().book)) subject = subjectOf(*book);
}

void ReadsModel::load() {
  followMatch();
  const PageSubject& about = subject.peek();
  // Copies of a work share its note, but each has a status of its own, of which its reads tell.
  const auto found = client_.workReads(about.work ? *about.work : *about.book), own = client_.workReads(about.own());
  if (!found || !own) {
    const core::CoreError& error = found ? own.error() : found.error();
    loadError = readable(error);
    return library_.account.presentError(error, true);
  }
  reads = own->reads;
  joinNote(found->personal);
  if (!isLoaded.peek()) keepNote();
  isLoaded = true;
}

// An unchanged note is left alone, with the blank that was just typed behind it. What another computer has written
// since joins what is being typed.
void ReadsModel::joinNote(const model::BookPersonal& now) {
  const std::string stored = now.private_note.value_or("");
  if (is_saving_ || stored == saved_note_.peek()) return;
  note = noteChanged() ? model::joined_notes(note, stored) : stored;
  saved_note_ = stored;
}

// What was left of it when the program ended joins what was written since.
void ReadsModel::keepNote() {
  using Left = std::vector<std::string>;  // the text, and what it was written over
  keeper_.keep(
      library_, "private-note/" + subject.peek().own().text(),
      [this] { return noteChanged() ? Left{note, saved_note_} : Left(); },
      [this](const Left& left) {
        if (left.size() != 2) return;
        note = left[1] == saved_note_.peek() ? left[0] : model::joined_notes(left[0], saved_note_);
      });
}

void ReadsModel::changed() { library_.reload(LibraryModel::bookList | LibraryModel::pending); }

// --- Reads

void ReadsModel::startAdding() {
  addIssue = std::nullopt;
  knowsStart = false, knowsFinish = true;
  startedOn = now(), finishedOn = now();
  adding = true;
}

void ReadsModel::add() {
  followMatch();
  const PageSubject& about = subject.peek();
  if (!about.work || isAdding.peek() || !adding.peek()) return;
  const auto day = [](bool known, std::int64_t moment) {
    return known ? std::optional(core::day_text(view::dayAt(moment, ""))) : std::nullopt;
  };
  isAdding = true;
  job_.run(client_.addReadingSession(about.own(), day(knowsStart, startedOn), day(knowsFinish, finishedOn), about.title,
                                     about.authors),
           [this](const core::Result<WorkReads>& added) {
             isAdding = false;
             if (!added) return void(addIssue = firstIssue(added.error()));
             reads = added->reads;
             adding = false;
             changed();
           });
}

void ReadsModel::remove(const model::WorkRead& read) {
  const PageSubject& about = subject.peek();
  const core::Id session = read.session_id.value_or(core::Id());
  if (!removing_.insert(session).second) return;
  job_.run(client_.removeReadingSession(about.own(), session), [this, session](const core::Result<WorkReads>& left) {
    removing_.erase(session);
    if (!left) return library_.account.presentError(left.error());
    reads = left->reads;
    changed();
  });
}

std::string readLine(const model::WorkRead& read) {
  const auto date = [](const std::optional<std::string>& day) {
    return day && core::parse_day(*day) ? model::friendly_date(*day) : "";
  };
  const std::string start = date(read.started_on), finish = date(read.finished_on);
  if (start.empty()) return finish.empty() ? "Date unknown" : "Finished " + finish;
  return finish.empty() ? "Started " + start + ", finish date unknown" : start + " – " + finish;
}

// --- The note

bool ReadsModel::noteChanged() const { return core::trim(*note) != core::trim(*saved_note_); }

void ReadsModel::saveNote() {
  if (is_saving_) return void(saves_again_ = true);
  if (!noteChanged()) return void(noteIssue = std::nullopt);
  followMatch();
  const PageSubject& about = subject.peek();
  // A sync tells of what has come in only at its end.
  if (const auto now = client_.workReads(about.work ? *about.work : *about.book)) joinNote(now->personal);
  is_saving_ = true;
  const std::string sent = note.peek(), trimmed(core::trim(sent));
  const auto text = trimmed.empty() ? std::nullopt : std::optional(trimmed);
  // It stands with the copy on whose page it is written: another may turn out to be another book.
  const bool hasCopy = about.book && library_.clients.core->book(*about.book);
  if (about.work)
    job_.run(client_.setWorkPrivateNote(hasCopy ? *about.book : *about.work, text),
             [this, sent](const core::Result<WorkReads>& stored) {
               stored ? noteAnswered(sent, stored->personal) : noteAnswered(sent, std::unexpected(stored.error()));
             });
  else
    job_.run(client_.setBookPrivateNote(*about.book, text),
             [this, sent](const core::Result<model::BookPersonal>& stored) { noteAnswered(sent, stored); });
}

void ReadsModel::noteAnswered(const std::string& sent, const core::Result<model::BookPersonal>& stored) {
  is_saving_ = false;
  noteIssue = stored ? std::nullopt : std::optional(firstIssue(stored.error()));
  if (stored) {
    saved_note_ = stored->private_note.value_or("");
    // Behind its last blank the reader goes on after a look into the book.
    if (note.peek() == sent && noteChanged()) note = saved_note_.peek();
    changed();
  }
  if (std::exchange(saves_again_, false) && (stored || note.peek() != sent)) saveNote();
}

std::optional<Unsaved> ReadsModel::unsavedNote() {
  if (!is_saving_ && !noteChanged()) return {};
  if (!is_saving_ && !*noteIssue) saveNote();  // typed since the others were
  if (is_saving_) return Unsaved{};
  return Unsaved{"Your private note on “" + subject->title + "” can't be saved. " + **noteIssue,
                 [this] { discardNote(); }};
}

void ReadsModel::discardNote() {
  note = saved_note_.peek();
  noteIssue = std::nullopt;
}

// --- Of all pages

AllReads::AllReads(LibraryModel& library) : library_(library) {
  library.get<LeaveQuestion>().addText([this] {
    std::optional<Unsaved> found;
    for (auto each = models_.begin(); !found && each != models_.end(); ++each) found = each->second->unsavedNote();
    return found;
  });
}

std::shared_ptr<ReadsModel> AllReads::of(const PageSubject& subject) {
  std::erase_if(models_, [](const auto& each) { return each.second.use_count() == 1 && each.second->isAtRest(); });
  std::shared_ptr<ReadsModel>& model = models_[subject.own()];
  if (!model) model = std::make_shared<ReadsModel>(library_, subject);
  return model;
}

void AllReads::saveNoteOf(const core::Id& book) {
  if (const auto found = models_.find(book); found != models_.end()) found->second->saveNote();
}

}  // namespace app
