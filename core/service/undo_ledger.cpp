/*
 * Moves entries out of the ledger, one by its toast or all together, and makes them final, turning
 * what goes wrong into failures that name the action.
 */
#include "core/service/undo_ledger.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "core/base/error.h"
#include "core/service/account.h"

namespace service {

std::optional<Undoable> UndoLedger::take(std::uint64_t toast) {
  // A plain move would leave open engaged, holding a moved-from entry; exchange empties it.
  if (open && open->toast.id == toast) return std::exchange(open, std::nullopt);
  const auto found = std::ranges::find(closing, toast, [](const Undoable& done) { return done.toast.id; });
  if (found == closing.end()) return {};
  Undoable done = std::move(*found);
  closing.erase(found);
  return done;
}

std::vector<Undoable> UndoLedger::take_all() {
  // The open one is the newest, so it goes last.
  auto all = std::exchange(closing, {});
  if (open) all.push_back(*std::exchange(open, std::nullopt));
  return all;
}

model::UndoCommit finish(Account& account, const Undoable& done) {
  try {
    if (done.finish) done.finish(account);
    return {done.toast.action, {}};
  } catch (...) {
    return {done.toast.action, model::undo_failure(done.toast.action, core::to_error(std::current_exception()))};
  }
}

std::vector<model::UndoFailure> finish_all(Account& account) {
  std::vector<model::UndoFailure> failures;
  // The lock ends with this statement, so the entries' finish functions run without it.
  const auto all = account.undo.lock()->take_all();
  for (const Undoable& done : all) {
    const auto failure = finish(account, done).failure;
    if (failure) failures.push_back({done.toast.action, failure->message});
  }
  return failures;
}

}  // namespace service
