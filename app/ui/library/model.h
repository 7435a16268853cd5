#pragma once
#include <functional>
#include <map>
#include <memory>

#include "app/ui/account/settings_model.h"
#include "app/ui/account/sign_in_model.h"
#include "app/ui/design/covers.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/toasts.h"
#include "app/ui/library/account.h"
#include "app/ui/library/browse.h"
#include "app/ui/library/editor.h"
#include "app/ui/library/edits.h"
#include "app/ui/library/imports.h"
#include "app/ui/library/navigation.h"
#include "app/ui/library/sync.h"
#include "core/interface/clients.h"
#include "core/interface/live.h"

namespace app {

class ReaderModel;

struct ShellHooks {                                        // of the shell
  interface::WebAuthenticator* web = nullptr;              // null: no sign-in with a browser
  std::function<void(const core::Id& book)> openReader{};  // in a window of its own, or raises it
  std::function<void(bool now)> writeWidgets{};            // something has changed that they show
  View notice{};                                           // at the foot of the sidebar
};

// The root of all models: one for the program, shared by its windows. `clients.core` is always there; another client
// that is null leaves its feature out.
class LibraryModel {
 public:
  LibraryModel(const interface::Clients&, const Surroundings&, ShellHooks = {});
  ~LibraryModel();

  const interface::Clients clients;
  const Surroundings surroundings;
  const ShellHooks hooks;

  ToastCenter toasts;
  const std::unique_ptr<CoverStore> covers;  // null without its client, as the next two
  const std::unique_ptr<SettingsModel> settings;
  const std::unique_ptr<AuthModel> auth;

  Account account;
  Navigation navigation;
  Browse browse;
  SyncRuns sync;
  Editing editing;
  Edits edits;
  Imports imports;

  // The model of a reader's window, the same while it is open. Null without a reader client.
  std::shared_ptr<ReaderModel> reader(const core::Id& book);
  void closeReaders(Action saved = {});  // each saves its place
  const std::map<core::Id, std::shared_ptr<ReaderModel>>& readers() const { return readers_; }

  // Before the program ends: asks about unsaved edits, closes readers, makes removals final (for 5 s at most), stops
  // the live events.
  void quit(std::function<void(bool may_quit)>);

 private:
  std::map<core::Id, std::shared_ptr<ReaderModel>> readers_;  // until their places are saved
  Action readers_saved_;
  Timer quitting_;
  Job job_;
};

}  // namespace app
