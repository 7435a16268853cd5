/*
 * Words what the reader is told about a change that can be undone, and about one that failed.
 * Message and Wish are visitors over UndoAction: the first says what was done, the second names
 * the wish that could not be met. undo_failure passes the wish to optimistic_failure, which adds
 * the reason and decides whether another try is offered.
 */
#include "core/model/undo.h"

#include "core/base/words.h"
#include "core/model/reading/status.h"

namespace model {
namespace {

// A visitor needs an answer for each alternative, so a kind added to UndoAction won't compile
// until both this and Wish handle it.
struct Message {
  std::string operator()(const BooksDeleted& done) const {
    // The title is used for a single book that has one in the list; otherwise the count speaks.
    if (done.books.size() == 1 && !done.titles.empty()) return "Deleted “" + done.titles.front() + "”";
    return "Deleted " + core::counted(done.books.size(), "book");
  }
  std::string operator()(const HighlightDeleted&) const { return "Highlight deleted"; }
  std::string operator()(const ReadingStatusChanged& done) const {
    // Without a current shelf the book was taken off, and the previous one is named instead.
    const std::string shelf(reading_title(done.current ? done.current : done.previous));
    return done.current ? "Moved “" + done.title + "” to " + shelf : "Removed “" + done.title + "” from " + shelf;
  }
  std::string operator()(const RemovedFromCollection& done) const {
    const std::string books = done.books.size() < 2 ? "" : core::counted(done.books.size(), "book") + " ";
    return "Removed " + books + "from “" + done.collection + "”";
  }
  std::string operator()(const TagRemoved& done) const { return "Removed tag “" + done.tag + "”"; }
  std::string operator()(const ShelfDeleted& done) const { return "Deleted shelf “" + done.shelf.name + "”"; }
};

// The texts follow "Couldn't " in optimistic_failure, so they begin with a bare verb and have no
// full stop.
struct Wish {
  std::string operator()(const BooksDeleted& done) const {
    return done.books.size() < 2 ? "delete the book" : "delete those books";
  }
  std::string operator()(const HighlightDeleted&) const { return "delete the highlight"; }
  std::string operator()(const ReadingStatusChanged&) const { return "change the shelf"; }
  std::string operator()(const RemovedFromCollection& done) const { return "remove it from “" + done.collection + "”"; }
  std::string operator()(const TagRemoved&) const { return "remove the tag"; }
  std::string operator()(const ShelfDeleted&) const { return "delete the shelf"; }
};

// These say that the change was taken back, so they are true only once the caller has restored the
// old state.
constexpr const char *offline = "You seem to be offline. It's back as it was.",
                     *our_fault = "Something went wrong on our side. It's back as it was.",
                     *full = "This computer's disk is full. It's back as it was.";

std::string reason(const core::CoreError& error) {
  // The order matters: cancellation, a missing profile and field issues are answered before the
  // category, which alone would give a vaguer text.
  if (error.is_cancelled()) return offline;
  if (error.is_profile_required()) return readable(error);
  if (!error.issues.empty()) return core::Failure(error).what();  // without the names of the fields
  switch (error.category) {
    case core::ErrorCategory::unauthenticated: return "Sign in again to continue.";
    case core::ErrorCategory::forbidden: return "You can't do that here.";
    case core::ErrorCategory::not_found: return "It's no longer there.";
    case core::ErrorCategory::rate_limited: return "Too many changes at once. Try again in a moment.";
    case core::ErrorCategory::internal: return error.cause == core::Cause::disk_full ? full : our_fault;
    case core::ErrorCategory::unavailable: return offline;
    case core::ErrorCategory::invalid_input:
    case core::ErrorCategory::conflict:
    case core::ErrorCategory::quota_exceeded: break;
  }
  // Reached by the three categories that break out of the switch. What the service did not accept
  // is put down to us, not to the reader.
  return error.cause == core::Cause::not_accepted ? our_fault : readable(error);
}

}  // namespace

std::string undo_message(const UndoAction& action) { return std::visit(Message(), action); }

OptimisticFailure optimistic_failure(std::string_view wish, const core::CoreError& error) {
  using enum core::ErrorCategory;
  // Trying again can help against a rate limit, an internal error or a lost connection. A missing
  // sign-in would fail the same way again. Cancellation and a missing profile rule it out below
  // whatever the category is.
  const bool may_pass = error.category == rate_limited || error.category == internal || error.category == unavailable;
  return {"Couldn't " + std::string(wish) + ". " + reason(error),
          may_pass && !error.is_cancelled() && !error.is_profile_required()};
}

OptimisticFailure undo_failure(const UndoAction& action, const core::CoreError& error) {
  return optimistic_failure(std::visit(Wish(), action), error);
}

std::chrono::milliseconds undo_window(bool assistive) { return std::chrono::seconds(assistive ? 15 : 6); }

}  // namespace model
