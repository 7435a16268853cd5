#pragma once
#include <functional>
#include <optional>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;

// What the program knows of the sign-in, for the library of one reader.
struct SignInHooks {
  std::function<bool(const LibraryModel&)> isOf;  // also after it has ended by itself, until another reader comes
  std::function<bool()> isHere;                   // somebody's
  std::function<void()> end;
  std::function<void(const core::CoreError&, bool quiet)> presentError;
};

// The reader whose models these are.
class Account {
 public:
  Account(LibraryModel&, SignInHooks);

  Prop<std::optional<core::Id>> id{};  // none until the service has said whose library this is
  Prop<std::optional<model::Me>> user{};

  bool isReady() const;  // this reader is signed in right now
  void refreshUser();    // or joins the request that runs
  void signOut();

  // The one way in which errors of the library reach the reader, and never the next one. A quiet one is only logged,
  // unless it ends the sign-in.
  void presentError(const core::CoreError&, bool quiet = false);

 private:
  bool hasEnded() const;

  LibraryModel& library_;
  const SignInHooks sign_in_;
  bool isRefreshing_ = false;
  Job job_;
};

}  // namespace app
