#pragma once
#include <cstdint>
#include <optional>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;

// Who is signed in, and the way in and out.
class Account {
 public:
  explicit Account(LibraryModel&);

  enum class Phase : std::uint8_t { signedOut, ready };
  Prop<Phase> phase{Phase::signedOut};  // only `ready` shows the library
  Prop<std::optional<model::Me>> user{};
  Prop<std::optional<core::CoreError>> lastError{};

  void signedIn();     // called by the sign-in model, whose failures stand in its form
  void refreshUser();  // or joins the request that runs
  // Saves or asks about the editor and closes readers first. A note that can't be stored keeps its book open, and its
  // reader signed in. Afterwards nothing of this reader is left to be seen.
  void signOut();

  // The one way in which errors of the library reach the reader. A quiet one is only logged, unless it ends the
  // sign-in.
  void presentError(const core::CoreError&, bool quiet = false);
  void dismissError() { lastError = std::nullopt; }

 private:
  void leave();
  void forget();  // everything of a reader that could be seen

  LibraryModel& library_;
  bool isRefreshing_ = false;
  Job job_, leaving_;
};

}  // namespace app
