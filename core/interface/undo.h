#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/undo.h"

namespace interface {

// Changes that can be taken back while their toast stands; `assistive` gives it more time. Each takes effect at once.
// When the toast goes, and for those that it supersedes, `commitUndo` makes the change final.
class UndoClient {
 public:
  virtual ~UndoClient() = default;
  virtual core::Call<model::UndoToast> deleteBooksUndoable(std::vector<core::Id> books, bool assistive) = 0;
  virtual core::Call<model::UndoToast> deleteHighlightUndoable(core::Id highlight, bool assistive) = 0;
  virtual core::Call<std::optional<model::UndoToast>> setReadingStatusUndoable(  // nothing: it was so already
      core::Id book, std::optional<model::Shelf> status, bool assistive) = 0;
  virtual core::Call<model::UndoToast> removeFromCollectionUndoable(std::vector<core::Id> books, std::string collection,
                                                                    bool assistive) = 0;
  virtual core::Call<model::UndoToast> removeTagUndoable(core::Id book, std::string tag, bool assistive) = 0;
  virtual core::Call<model::UndoToast> deleteShelfUndoable(core::Id shelf, bool assistive) = 0;

  virtual std::optional<model::UndoToast> currentUndo() = 0;
  virtual core::Call<std::optional<model::UndoAction>> undo(std::uint64_t toast) = 0;  // nothing: it is too late
  // These two go on to their end though the caller goes. Their failures stand in the result.
  virtual core::Call<model::UndoCommit> commitUndo(std::uint64_t toast) = 0;
  virtual core::Call<std::vector<model::UndoFailure>> commitAllUndo() = 0;
};

}  // namespace interface
