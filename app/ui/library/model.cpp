#include "app/ui/library/model.h"

#include "app/ui/design/texts.h"
#include "app/ui/reader/model.h"

namespace app {

LibraryModel::LibraryModel(const interface::Clients& clients, const Surroundings& surroundings, ShellHooks hooks)
    : clients(clients),
      surroundings(surroundings),
      hooks(std::move(hooks)),
      toasts(clients.undo, surroundings.after, [&desktop = surroundings.desktop] { return desktop.screenReader(); }),
      covers(clients.covers ? std::make_unique<CoverStore>(*clients.covers, surroundings.decoder) : nullptr),
      settings(clients.settings ? std::make_unique<SettingsModel>(*clients.settings, surroundings.preferences)
                                : nullptr),
      auth(clients.account
               ? std::make_unique<AuthModel>(*clients.account, this->hooks.web, [this] { account.signedIn(); })
               : nullptr),
      account(*this),
      navigation(*this),
      browse(*this),
      sync(*this),
      editing(*this),
      edits(*this),
      imports(*this),
      quitting_(surroundings.after) {
  navigation.selection.react([this] { browse.selected(); });
  if (account.phase.peek() != Account::Phase::ready) return;
  if (clients.live) clients.live->start();
  browse.isLoading = true;
  browse.reload();
}

LibraryModel::~LibraryModel() = default;

std::shared_ptr<ReaderModel> LibraryModel::reader(const core::Id& id) {
  if (!clients.reader) return nullptr;
  std::shared_ptr<ReaderModel>& reader = readers_[id];
  if (reader && !reader->isClosed.peek()) return reader;
  const auto book = clients.core->book(id);
  reader = std::make_shared<ReaderModel>(
      id, book ? displayTitle(*book) : "", *clients.reader, clients.reading, surroundings,
      ReaderModel::Hooks{
          .refresh = [this](Action ended) { sync.background(std::chrono::seconds(3), std::move(ended)); },
          .closed =
              [this, id] {
                if (const auto closed = readers_.find(id); closed != readers_.end() && closed->second->isClosed.peek())
                  readers_.erase(closed);  // unless it has been opened again meanwhile
                sync.start();
                if (!readers_.empty()) return;
                if (const Action saved = std::exchange(readers_saved_, {})) saved();
              },
          .highlightsChanged = {}});
  return reader;
}

void LibraryModel::closeReaders(Action saved) {
  const auto open = readers_;
  for (const auto& [id, reader] : open) reader->close();
  if (!readers_.empty())
    readers_saved_ = std::move(saved);
  else if (saved)
    saved();
}

void LibraryModel::quit(std::function<void(bool)> then) {
  editing.leave([this, then = std::move(then)](bool may_leave) {
    if (!may_leave) return then(false);
    const auto end = [this, then] {
      quitting_.cancel();
      readers_saved_ = {};
      job_.cancel();
      if (clients.live) clients.live->stop();
      then(true);
    };
    closeReaders([this, end] {
      if (!clients.undo) return end();
      quitting_.start(std::chrono::seconds(5), end);
      job_.run(clients.undo->commitAllUndo(), [end](const core::Result<std::vector<model::UndoFailure>>& done) {
        if (done || !done.error().is_cancelled) end();
      });
    });
  });
}

}  // namespace app
