#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "app/job.h"
#include "app/ui/design/covers.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/toasts.h"
#include "app/ui/library/account.h"
#include "app/ui/library/browse.h"
#include "app/ui/library/editor.h"
#include "app/ui/library/edits.h"
#include "app/ui/library/imports.h"
#include "app/ui/library/navigation.h"
#include "app/ui/library/places.h"
#include "app/ui/library/sync.h"
#include "app/wishes.h"
#include "core/interface/clients.h"
#include "core/interface/live.h"

namespace interface {
class WebAuthenticator;
}

namespace app {

class ReaderModel;
class SettingsModel;

struct ShellHooks {                                        // of the shell
  interface::WebAuthenticator* web = nullptr;              // null: no sign-in with a browser
  std::function<void(const core::Id& book)> openReader{};  // in a window of its own, or raises it
  std::function<void(bool now)> writeWidgets{};            // something has changed that they show
  View notice{};                                           // at the foot of the sidebar
  bool isPhone = false;                                    // the layout with tabs, for the program's life
};

// A feature's model that lives as long as the account. It is made from a LibraryModel& by LibraryModel::get.
class AccountModel {
 public:
  virtual ~AccountModel() = default;
  // The library is read, first after the sign-in: `parts` are some of LibraryModel::Part.
  virtual void readAnew(unsigned /*parts*/) {}
  virtual void reload() {}  // the library may have changed, by a sync or an edit
  // Stores what was typed, and asks nobody: before sign-out and quit, or as the sign-in has ended by itself and
  // somebody else may come next. LeaveQuestion then asks about what is left.
  virtual void keep() {}
  // After that, and before the machine sleeps: sends what it holds back. Is waited for only for `sendTime`.
  virtual void send(const Action& sent) { sent(); }
  virtual void stop() {}  // the reader has left: ends what would go on in the moment until this is freed
};

// All models of one reader. It is made for that reader and ends with the sign-out, so nothing is ever cleared.
class LibraryModel : public std::enable_shared_from_this<LibraryModel> {
 public:
  static constexpr std::chrono::seconds sendTime{5};

  // `settings` is null without its client.
  LibraryModel(const interface::Clients&, const Surroundings&, const ShellHooks&, SettingsModel* settings, SignInHooks);
  ~LibraryModel();

  const interface::Clients& clients;
  const Surroundings& surroundings;
  const ShellHooks& hooks;
  SettingsModel* const settings;

  ToastCenter toasts;
  Wishes wishes;
  const std::unique_ptr<CoverStore> covers;  // null without its client
  Account account;
  Navigation navigation;
  Browse browse;
  SyncRuns sync;
  Editing editing;
  Edits edits;
  Imports imports;

  // The account's one M, made when it is first asked for. It goes before the models that it asked for while it was
  // made.
  template <class M>
  M& get() {
    static constexpr char kind = 0;
    AccountModel*& model = by_kind_[&kind];
    if (!model) {
      auto made = std::make_unique<M>(*this);
      model = models_.emplace_back(std::move(made)).get();
    }
    return static_cast<M&>(*model);
  }

  // What has changed is read once, in the next turn.
  enum Part : unsigned {
    bookList = 1,
    facets = 2,
    shelfList = 4,
    preferences = 8,
    pending = 16,
    marks = 32,
    models = 64,
    all = 127
  };
  void reload(unsigned parts = all);

  // What happens at the service for this reader. Models and pages listen here, never at the client.
  core::Feed<model::LiveEvent>::Listening onEvent(std::function<void(model::LiveEvent)> hear) {
    return events_.listen(std::move(hear));
  }

  Prop<int> marked{0};  // rises with each mark in an open book

  // The model of a reader's window, the same while it is open. Null without a reader client.
  std::shared_ptr<ReaderModel> reader(const core::Id& book);
  void closeReaders(Action saved = {});  // each saves its place
  const std::map<core::Id, std::shared_ptr<ReaderModel>>& readers() const { return readers_; }

  void save(std::function<void(bool mayLeave)>);  // what was typed, or asks about it
  // Places in open books, removals and wishes that are held back, and then all edits; for `sendTime` at most.
  void send(Action sent);
  // Before sign-out and quit: saves, sends, and closes the books once it is certain.
  void leave(std::function<void(bool mayLeave)>);

  // By the program, as the sign-in begins and ends:
  void start();
  void keep();
  void end();

 private:
  std::optional<Unsaved> unsavedNote();             // in an open book
  void sendWishes(std::function<void(bool)> then);  // or asks about what the service doesn't take

  std::map<core::Id, std::shared_ptr<ReaderModel>> readers_;  // until their places are saved
  std::vector<Action> readers_saved_;
  unsigned dirty_ = 0;  // parts
  bool has_begun_ = false;
  std::vector<std::unique_ptr<AccountModel>> models_;
  std::map<const void*, AccountModel*> by_kind_;
  core::Feed<model::LiveEvent> events_;
  core::Feed<model::LiveEvent>::Listening listening_;
  Job reload_, storing_;
};

}  // namespace app
