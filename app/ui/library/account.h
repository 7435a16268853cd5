#pragma once
#include <optional>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

class AppModel;

// The reader whose models these are.
class Account {
 public:
  explicit Account(AppModel&);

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

  AppModel& root_;
  bool isRefreshing_ = false;
  Job job_;
};

}  // namespace app
