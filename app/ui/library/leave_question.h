#pragma once
#include <utility>

#include "app/ui/library/model.h"

namespace app {

// For AccountModel::save: something typed can't be stored, and the main window asks whether to give it up.
class LeaveQuestion final : public AccountModel {
 public:
  explicit LeaveQuestion(LibraryModel&) {}

  Prop<std::optional<std::string>> message{};

  void ask(std::string what, std::function<void(bool discards)> then) {
    answer(false);  // who asked before is not waited for any more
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
