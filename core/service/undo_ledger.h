#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "core/base/clock.h"
#include "core/model/undo.h"

namespace service {

struct Account;

// What the reader has just done and may take back.
struct Undoable {
  model::UndoToast toast;
  core::Clock::Time until{};  // when the toast goes
  std::function<void(Account&)> undo;
  std::function<void(Account&)> finish;  // makes it final; nothing where it is so already
};

// Only the newest can be undone. Those that it has pushed aside wait to be made final.
struct UndoLedger {
  std::optional<Undoable> open;
  std::vector<Undoable> closing;  // the oldest first

  std::optional<Undoable> take(std::uint64_t toast);
  std::vector<Undoable> take_all();
};

// Both run on Core::edits.
model::UndoCommit finish(Account& account, const Undoable& done);
std::vector<model::UndoFailure> finish_all(Account& account);

}  // namespace service
