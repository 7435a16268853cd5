#include "app/ui/library/model.h"

#include "app/ui/design/texts.h"
#include "app/ui/library/drafts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/library/posts.h"
#include "app/ui/library/settings_model.h"
#include "app/ui/reader/model.h"
#include "core/interface/highlights.h"

namespace app {

LibraryModel::LibraryModel(const interface::Clients& clients, const Surroundings& surroundings, const ShellHooks& hooks,
                           SettingsModel* settings, SignInHooks signIn)
    : clients(clients),
      surroundings(surroundings),
      hooks(hooks),
      settings(settings),
      toasts(clients.undo, surroundings.after, [&desktop = surroundings.desktop] { return desktop.screenReader(); }),
      wishes(toasts),
      covers(clients.covers ? std::make_unique<CoverStore>(*clients.covers, surroundings.decoder) : nullptr),
      account(*this, std::move(signIn)),
      navigation(*this),
      browse(*this),
      sync(*this),
      editing(*this),
      edits(*this),
      imports(*this) {
  LeaveQuestion& question = get<LeaveQuestion>();
  get<Posts>();  // a form that comes back asks by itself
  question.addText([this] { return editing.unsaved(); });
  question.addWork([this] { return unsavedNote(); });  // its window is there though the sign-in has ended
  question.addWork([this] { return imports.unsaved(); });
  if (hooks.isPhone) navigation.phone = &get<PhoneNavigator>();
  navigation.selection.react([this] {
    browse.selected();
    navigation.place().selected(navigation.selection.peek().name);
  });
  browse.isLoading = true;
  if (!clients.live) return;
  listening_ = clients.live->onEvent([this](const model::LiveEvent& event) {
    if (!account.isReady()) return;
    if (std::holds_alternative<model::LiveReset>(event)) sync.catchUp();
    events_.send(event);
  });
}

// Pages and places use models, and later models earlier ones.
LibraryModel::~LibraryModel() {
  navigation.closePages([](const Page&) { return true; });
  navigation.places.clear();
  while (!models_.empty()) models_.pop_back();
}

void LibraryModel::start() {
  sync.follow();
  reload();
}

void LibraryModel::keep() {
  for (std::size_t i = 0; i < models_.size(); ++i) models_[i]->keep();
}

void LibraryModel::end() {
  for (std::size_t i = 0; i < models_.size(); ++i) models_[i]->stop();
  imports.cancel();
  sync.cancel();
  for (const auto& [book, reader] : std::map(readers_)) {
    reader->endEditing();   // the book stores it with its own library
    reader->leaveEditor();  // or a failure would keep it open
  }
  closeReaders();
  if (const auto edited = editing.editor.peek()) editing.drop({edited->book.peek().id});
}

void LibraryModel::reload(unsigned parts) {
  if (!account.isReady()) return;
  if (std::exchange(dirty_, dirty_ | parts)) return;
  // A call without work: its answer comes in the next turn, and not when this has gone.
  reload_.run(core::Call<void>(core::Result<void>()), [this](const core::Result<void>&) {
    const unsigned parts = std::exchange(dirty_, 0);
    if (!account.isReady()) return;
    // The first failure is shown, and leaves the rest of these as it was.
    const auto take = [this](auto& into, auto answer) {
      if (!answer) {
        account.presentError(answer.error());
        return false;
      }
      into = std::move(*answer);
      return true;
    };
    const bool goesOn = (!(parts & shelfList) || take(browse.shelves, clients.core->shelves())) &&
                        (!(parts & pending) || take(sync.pending, clients.core->pendingSummary()));
    if (parts & bookList) browse.listBooks();  // first: it is in sight
    if (goesOn && parts & facets) browse.listFacets();
    for (std::size_t i = 0; i < models_.size(); ++i) models_[i]->readAnew(parts);  // more may be made meanwhile
    if (parts & preferences && settings) settings->reload();
    if (parts & marks)
      for (const auto& [id, reader] : readers_) reader->reload();
    if (std::exchange(has_begun_, true)) {  // `start` reads what is shown at first
      if (parts & models)
        for (std::size_t i = 0; i < models_.size(); ++i) models_[i]->reload();
      if (parts & (facets | pending)) get<LibraryChanges>().rise();  // not when only the question is another
    }
    if (hooks.writeWidgets) hooks.writeWidgets(false);
  });
}

// --- Readers

std::shared_ptr<ReaderModel> LibraryModel::reader(const core::Id& id) {
  if (!clients.reader) return nullptr;
  std::shared_ptr<ReaderModel>& reader = readers_[id];
  if (reader && !reader->isClosed.peek()) {
    reader->open();  // anew, if that has failed
    return reader;
  }
  const auto book = clients.core->book(id);
  const auto alive = weak_from_this();  // its window may keep it for longer
  const auto refresh = [this, alive](Action ended) {
    alive.expired() ? ended() : sync.background(std::chrono::seconds(3), std::move(ended));
  };
  const auto closed = [this, alive, id] {
    if (alive.expired()) return;
    if (const auto found = readers_.find(id); found != readers_.end() && found->second->isClosed.peek())
      readers_.erase(found);              // unless it has been opened again meanwhile
    reload(bookList | pending | models);  // progress, and what it has changed
    // Turned pages are sent in silence. After the last one, the service may tell more of the story.
    sync.edited(model::Edited::library);
    if (!readers_.empty()) return;
    for (const Action& saved : std::exchange(readers_saved_, {})) saved();
  };
  const auto changed = [this, alive] {
    if (alive.expired()) return;
    marked = marked.peek() + 1;
    reload(pending);
  };
  const auto stored = [this, alive] {
    if (!alive.expired() && hooks.writeWidgets) hooks.writeWidgets(false);
  };
  const std::string title = book ? displayTitle(*book) : "";
  const auto lost = [this, alive, title](const std::string& why) {
    if (!alive.expired()) toasts.failure({"Your place in “" + title + "” couldn’t be saved. " + why});
  };
  const auto note = [this, alive](const core::Id& highlight) -> std::optional<std::string> {
    if (alive.expired() || !clients.highlights) return {};
    const auto now = clients.highlights->highlight(highlight);
    return now ? now->note : std::nullopt;
  };
  reader = std::make_shared<ReaderModel>(id, title, *clients.reader, clients.reading, surroundings,
                                         ReaderModel::Hooks{.refresh = refresh,
                                                            .closed = closed,
                                                            .highlightsChanged = changed,
                                                            .placeStored = stored,
                                                            .placeLost = lost,
                                                            .storedNote = note});
  return reader;
}

void LibraryModel::closeReaders(Action saved) {
  const auto open = readers_;
  for (const auto& [id, reader] : open) reader->close();
  if (saved) readers_.empty() ? saved() : readers_saved_.push_back(std::move(saved));
}

// --- Leaving

void LibraryModel::save(std::function<void(bool)> then) {
  // Before anything is asked: nobody may be there to answer, and the session not wait.
  keep();
  if (const auto& editor = editing.editor.peek(); editor && editor->isTyped()) editing.save(MetadataEditor::typed);
  for (const auto& [book, reader] : std::map(readers_)) reader->endEditing();
  const auto saved = [this, then](bool mayLeave) {
    if (mayLeave && account.isReady()) editing.leave([](bool) {}), forgetDrafts(*this);
    then(mayLeave);
  };
  const auto sent = [this, saved, stays = get<LeaveQuestion>().stays()](bool mayLeave) {
    mayLeave ? get<LeaveQuestion>().askAgain(stays, saved) : saved(false);
  };
  get<LeaveQuestion>().leave([this, sent](bool mayLeave) { mayLeave ? sendWishes(sent) : sent(false); });
}

// It would keep its book open, and the reader here.
std::optional<Unsaved> LibraryModel::unsavedNote() {
  for (const auto& [id, reader] : std::map(readers_)) {
    if (!*reader->editing || !reader->hasNewNote()) continue;
    if (!*reader->storing && reader->highlightError->empty()) reader->storeNote();  // typed since the question came
    if (*reader->storing) return Unsaved{};
    return Unsaved{"Your note in “" + *reader->title + "” can't be saved. " + *reader->highlightError,
                   [reader] { reader->leaveEditor(); },
                   {},
                   [this, id] { navigation.openReader(id); }};
  }
  return {};
}

void LibraryModel::sendWishes(std::function<void(bool)> then) {
  struct Leaving {
    std::function<void(bool)> then;
    bool isAsked = false;
  };
  const auto leaving = std::make_shared<Leaving>(std::move(then));
  const auto answered = [this, leaving] {
    std::string list;
    for (const std::string& what : wishes.unsent()) list += (list.empty() ? "" : ", ") + what;
    if (leaving->isAsked && list.empty()) return get<LeaveQuestion>().answer(true);  // all has arrived meanwhile
    const auto then = std::exchange(leaving->then, {});
    if (!then) return;
    if (list.empty()) return then(true);
    leaving->isAsked = true;
    const auto end = [leaving, then](bool leaves) { leaving->isAsked = false, then(leaves); };
    get<LeaveQuestion>().ask("Quarrendel couldn't " + list + ". If you leave now, that won't happen.", end,
                             {"Not sent yet", "Stay", "Leave Anyway"});
  };
  if (!account.isReady()) return answered();
  surroundings.after(sendTime, [answered, alive = weak_from_this()] {
    if (!alive.expired()) answered();
  });
  wishes.sendAll(answered);
}

void LibraryModel::send(Action sent) {
  struct Waiting {
    Action sent;
    int senders = 1;
    void end() {
      if (const Action once = std::exchange(sent, {})) once();
    }
  };
  const auto waiting = std::make_shared<Waiting>(std::move(sent));
  const Action oneLess = [this, waiting] {
    if (--waiting->senders == 0) sync.sendEdits([waiting] { waiting->end(); });  // theirs too
  };
  const auto sender = [&] {
    ++waiting->senders;
    return oneLess;
  };
  surroundings.after(sendTime, [waiting, alive = weak_from_this()] {
    if (!alive.expired()) waiting->end();
  });
  for (const auto& [id, reader] : readers_)
    if (reader->saveNow())  // the flush comes after that
      storing_.run(reader->book.peek()->flush(), [stored = sender()](const auto&) { stored(); });
  if (account.isReady()) {  // else it would fail, or go out in another reader's name
    for (std::size_t i = 0; i < models_.size(); ++i) models_[i]->send(sender());
    wishes.sendAll(sender());
  }
  toasts.commitAll(sender());
  oneLess();
}

void LibraryModel::leave(std::function<void(bool)> then) {
  save([this, then = std::move(then), stays = get<LeaveQuestion>().stays()](bool mayLeave) {
    if (!mayLeave) return then(false);
    send([this, then, stays] {
      get<LeaveQuestion>().askAgain(stays, [this, then](bool mayLeave) {
        if (!mayLeave) return then(false);
        closeReaders([this, then] {
          forgetDrafts(*this);  // also what has arrived only now
          then(true);
        });
      });
    });
  });
}

}  // namespace app
