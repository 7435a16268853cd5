#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/reading/board.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/year.h"

namespace interface {

// Reading statuses and progress of the library's books. A status may also be set for a work without a copy.
class ReadingClient {
 public:
  virtual ~ReadingClient() = default;
  virtual core::Call<std::vector<model::BoardColumn>> readingBoard(model::BoardSort) = 0;
  virtual bool isRead(const core::Id& book) = 0;
  virtual core::Result<model::BookReadingInfo> bookReading(const core::Id& book) = 0;
  virtual core::Call<void> setReadingStatus(core::Id book, std::optional<model::Shelf> status) = 0;
  virtual core::Call<void> markAsRead(core::Id book) = 0;

  virtual bool readingLogAvailable() = 0;
  virtual core::Result<std::vector<model::ReadingTimelineItem>> readingTimeline(const core::Id& book) = 0;

  // What reading has changed by itself since the program began, and what it asks. The last change can be taken back.
  virtual std::vector<model::ReadingAutoChange> readingAutoChanges() = 0;
  virtual void dismissReadingAutoChange(const core::Id& change) = 0;
  virtual core::Call<void> undoReadingAutoChange(core::Id change) = 0;
  virtual std::vector<model::MarkReadPrompt> markReadPrompts() = 0;
  virtual void dismissMarkReadPrompt(const core::Id& book) = 0;
  virtual bool autoMarkReadOnFinish() = 0;
  virtual core::Call<void> setAutoMarkReadOnFinish(bool on) = 0;
};

// Each time that a work was read, and private notes. The id of a copy in the library may stand for that of its work:
// then the read that only a status tells of is the copy's own.
class ReadingSessionsClient {
 public:
  virtual ~ReadingSessionsClient() = default;
  virtual core::Result<model::WorkReads> workReads(const core::Id& work) = 0;
  // Days are "YYYY-MM-DD". Title and authors are kept with a work that stands on no shelf yet.
  virtual core::Call<model::WorkReads> addReadingSession(core::Id work, std::optional<std::string> started_on,
                                                         std::optional<std::string> finished_on, std::string title,
                                                         std::vector<std::string> authors) = 0;
  virtual core::Call<model::WorkReads> removeReadingSession(core::Id work, core::Id session) = 0;
  virtual core::Call<model::WorkReads> setWorkPrivateNote(core::Id work, std::optional<std::string> note) = 0;

  virtual core::Result<model::BookPersonal> bookPersonal(const core::Id& book) = 0;
  virtual core::Call<model::BookPersonal> setBookPrivateNote(core::Id book, std::optional<std::string> note) = 0;
};

class ReadingYearClient {
 public:
  virtual ~ReadingYearClient() = default;
  virtual core::Call<model::ReadingYear> readingYear(int year) = 0;
  virtual core::Call<void> setReadingGoal(int year, std::optional<std::uint32_t> books) = 0;
  virtual core::Call<void> setManualProgress(core::Id book, std::uint8_t percent) = 0;
};

}  // namespace interface
