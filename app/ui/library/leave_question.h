#pragma once
#include <utility>

#include "app/ui/library/model.h"

namespace app {

struct LeaveWords {
  const char *title = "Unsaved changes", *stay = "Keep Editing", *leave = "Discard Changes";
};
inline constexpr LeaveWords importWords{"Books are still being added", "Keep Importing", "Leave Anyway"};

// For AccountModel::save: something would be lost, mostly typed, and the main window asks whether to give it up.
class LeaveQuestion final : public AccountModel {
 public:
  explicit LeaveQuestion(LibraryModel&) {}

  Prop<std::optional<std::string>> message{};
  LeaveWords words;

  void ask(std::string what, std::function<void(bool discards)> then, LeaveWords around = {}) {
    answer(false);  // who asked before is not waited for any more
    words = around;
    then_ = std::move(then);
    message = std::move(what);
  }
  void answer(bool discards) {
    message = std::nullopt;
    if (const auto then = std::exchange(then_, {})) then(discards);
  }

 private:
  std::function<void(bool)> then_;
};

}  // namespace app
