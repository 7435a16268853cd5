#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/account/sign_in_model.h"
#include "app/ui/library/model.h"
#include "app/ui/library/settings_model.h"

namespace app {

// The root of all models: one for the program, shared by its windows. It knows who is signed in and the way in and out,
// and holds nothing of a reader but their LibraryModel. `clients.core` is always there; another client that is null
// leaves its feature out.
class AppModel {
 public:
  AppModel(const interface::Clients&, const Surroundings&, ShellHooks = {});

  const interface::Clients clients;
  const Surroundings surroundings;
  const ShellHooks hooks;
  const std::unique_ptr<SettingsModel> settings;  // null without its client, as the next
  const std::unique_ptr<AuthModel> auth;

  enum class Phase : std::uint8_t { signedOut, ready };
  Prop<Phase> phase{Phase::signedOut};  // only `ready` shows the library
  Prop<std::optional<core::CoreError>> lastError{};
  // Null after a sign-out. A sign-in that ends by itself leaves it, for that reader to come back to.
  Prop<std::shared_ptr<LibraryModel>> library{};
  LibraryModel* shownLibrary() const { return phase == Phase::ready ? library.get().get() : nullptr; }

  void signedIn();  // called by the sign-in model, whose failures stand in its form
  void signOut();   // after LibraryModel::leave, which the reader may call off
  void quit(std::function<void(bool may_quit)>);
  void stay();                                      // the reader wants to go on, though this quits
  void save(std::function<void(bool saved)> then);  // the session may end, and this may go on

  bool isAsking() const;  // the main window asks what becomes of something unsaved
  Action comeForward{};   // then; it may be put away. Set by the shell

  // From outside the program. While nobody is signed in, they wait for who comes.
  void open(const std::vector<std::string>& files, const std::vector<std::string>& links);

  // A quiet error is only logged. One that tells of the sign-in's end leads to the sign-in page.
  void presentError(const core::CoreError&, bool quiet = false);
  void dismissError() { lastError = std::nullopt; }

 private:
  std::shared_ptr<LibraryModel> newLibrary();
  void start(LibraryModel&);
  // Whoever signs out and quits goes one way and gets one answer: the program's end could leave them signed in.
  struct Leaving {
    bool signsOut = false;
    std::vector<std::function<void(bool)>> waiting{};
  };
  void leave(bool signsOut, std::function<void(bool)> then);
  void endLeaving(bool hasLeft);
  void forgetReader();
  void endSignIn();
  void replaceLibrary(std::shared_ptr<LibraryModel>);
  void freeEnded();

  std::vector<std::string> early_files_, early_links_;
  std::map<core::Id, std::vector<std::string>> left_files_;  // of readers who may come back
  std::vector<std::shared_ptr<LibraryModel>> ended_;         // until no view shows them
  std::shared_ptr<Leaving> leaving_;                         // null while nobody is
  bool knows_clock_ = false;                                 // the reader, that it is wrong
  core::Feed<core::CoreError>::Listening sign_in_end_;
  Timer freeing_;
  Job job_;
};

}  // namespace app
