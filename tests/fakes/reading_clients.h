/*
 * Declares three clients that share one library but keep their own public state, which tests set
 * up before a call and look at after it. The first covers statuses and the prompts around them,
 * the second sessions and private notes, the third yearly figures and progress set by hand. Each
 * holds the library by reference, so the library must outlive it.
 */
#pragma once
#include "core/interface/reading.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeReadingClient final : public interface::ReadingClient {
 public:
  explicit FakeReadingClient(FakeLibrary& library) : library_(library) {}

  std::vector<model::ReadingTimelineItem> timeline;  // of every book
  std::vector<model::ReadingAutoChange> auto_changes;
  std::vector<model::MarkReadPrompt> prompts;
  // Only stored and given back: marking a book as read does not look at it.
  bool marks_read_on_finish = false;

  core::Call<std::vector<model::BoardColumn>> readingBoard(model::BoardSort) override;
  bool isRead(const core::Id& book) override;
  core::Result<model::BookReadingInfo> bookReading(const core::Id& book) override;
  core::Call<void> setReadingStatus(core::Id book, std::optional<model::Shelf> status) override;
  core::Call<void> markAsRead(core::Id book) override;

  bool readingLogAvailable() override { return true; }
  core::Result<std::vector<model::ReadingTimelineItem>> readingTimeline(const core::Id&) override;

  // The list is returned by value, so a caller can dismiss changes while looping over its own
  // copy.
  std::vector<model::ReadingAutoChange> readingAutoChanges() override { return auto_changes; }
  void dismissReadingAutoChange(const core::Id& change) override;
  core::Call<void> undoReadingAutoChange(core::Id id) override;
  std::vector<model::MarkReadPrompt> markReadPrompts() override { return prompts; }
  void dismissMarkReadPrompt(const core::Id& book) override;
  bool autoMarkReadOnFinish() override { return marks_read_on_finish; }
  core::Call<void> setAutoMarkReadOnFinish(bool on) override;

 private:
  FakeLibrary& library_;
};

class FakeReadingSessionsClient final : public interface::ReadingSessionsClient {
 public:
  explicit FakeReadingSessionsClient(FakeLibrary& library) : library_(library) {}

  // Keyed by work, or by a copy's own id when that copy should have reads apart from its work.
  std::map<core::Id, model::WorkReads> works;
  // An entry here overrides the personal part of the work record whenever workReads is asked for
  // the same id.
  std::map<core::Id, model::BookPersonal> books;

  core::Result<model::WorkReads> workReads(const core::Id& work) override;
  core::Call<model::WorkReads> addReadingSession(core::Id work, std::optional<std::string> started_on,
                                                 std::optional<std::string> finished_on, std::string,
                                                 std::vector<std::string>) override;
  core::Call<model::WorkReads> removeReadingSession(core::Id work, core::Id session) override;
  core::Call<model::WorkReads> setWorkPrivateNote(core::Id work, std::optional<std::string> note) override;
  core::Result<model::BookPersonal> bookPersonal(const core::Id& book) override;
  core::Call<model::BookPersonal> setBookPrivateNote(core::Id book, std::optional<std::string> note) override;

 private:
  // Finds or creates the record for a work or for one of its copies. It returns a reference to the
  // stored value, so changes made through it last.
  model::WorkReads& reads(const core::Id& work);

  FakeLibrary& library_;
};

class FakeReadingYearClient final : public interface::ReadingYearClient {
 public:
  explicit FakeReadingYearClient(FakeLibrary& library) : library_(library) {}

  // Keyed by calendar year. A year that was not set up comes back with the default figures.
  std::map<int, model::ReadingYear> years;
  std::map<core::Id, int> percents;  // set by hand

  core::Call<model::ReadingYear> readingYear(int year) override;
  core::Call<void> setReadingGoal(int year, std::optional<std::uint32_t> books) override;
  core::Call<void> setManualProgress(core::Id book, std::uint8_t percent) override;

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
