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
  bool marks_read_on_finish = false;

  core::Call<std::vector<model::BoardColumn>> readingBoard(model::BoardSort) override {
    return library_.later("readingBoard", [&] {
      auto columns = model::reading_columns();
      for (const model::BookSummary& book : library_.books) {
        model::BoardCard card{.id = book.id, .work_id = book.work_id, .title = book.metadata.title};
        for (const model::Author& author : book.metadata.authors) card.authors.push_back(author.name);
        card.status = library_.reading[book.id].status;
        const auto column = std::ranges::find(columns, card.status, &model::BoardColumn::status);
        (column == columns.end() ? columns.back() : *column).cards.push_back(std::move(card));
      }
      return columns;
    });
  }
  bool isRead(const core::Id& book) override { return library_.reading[book].status == "read"; }
  core::Result<model::BookReadingInfo> bookReading(const core::Id& book) override {
    return library_.now("bookReading", [&] { return library_.reading[library_.book(book).id]; });
  }
  core::Call<void> setReadingStatus(core::Id book, std::optional<std::string> status) override {
    return library_.later("setReadingStatus", [&] { library_.reading[library_.book(book).id].status = status; });
  }
  core::Call<void> markAsRead(core::Id book) override {
    return library_.later("markAsRead", [&] {
      library_.reading[library_.book(book).id].status = "read";
      dismissMarkReadPrompt(book);
    });
  }

  bool readingLogAvailable() override { return true; }
  core::Result<std::vector<model::ReadingTimelineItem>> readingTimeline(const core::Id&) override {
    return library_.now("readingTimeline", [&] { return timeline; });
  }

  std::vector<model::ReadingAutoChange> readingAutoChanges() override { return auto_changes; }
  void dismissReadingAutoChange(const core::Id& change) override {
    std::erase_if(auto_changes, [&](const auto& each) { return each.id == change; });
  }
  core::Call<void> undoReadingAutoChange(core::Id id) override {
    return library_.later("undoReadingAutoChange", [&] {
      const auto change = FakeLibrary::find(auto_changes, id, "That change is gone.");
      library_.reading[change.book_id].status = change.from_status;
      dismissReadingAutoChange(id);
    });
  }
  std::vector<model::MarkReadPrompt> markReadPrompts() override { return prompts; }
  void dismissMarkReadPrompt(const core::Id& book) override {
    std::erase_if(prompts, [&](const auto& each) { return each.book_id == book; });
  }
  bool autoMarkReadOnFinish() override { return marks_read_on_finish; }
  core::Call<void> setAutoMarkReadOnFinish(bool on) override {
    return library_.later("setAutoMarkReadOnFinish", [&] { marks_read_on_finish = on; });
  }

 private:
  FakeLibrary& library_;
};

class FakeReadingSessionsClient final : public interface::ReadingSessionsClient {
 public:
  explicit FakeReadingSessionsClient(FakeLibrary& library) : library_(library) {}

  std::map<core::Id, model::WorkReads> works;
  std::map<core::Id, model::BookPersonal> books;

  core::Result<model::WorkReads> workReads(const core::Id& work) override {
    return library_.now("workReads", [&] { return reads(work); });
  }
  core::Call<model::WorkReads> addReadingSession(core::Id work, std::optional<std::string> started_on,
                                                 std::optional<std::string> finished_on, std::string,
                                                 std::vector<std::string>) override {
    return library_.later("addReadingSession", [&] {
      reads(work).reads.push_back({library_.new_id(), started_on, finished_on});
      return reads(work);
    });
  }
  core::Call<model::WorkReads> removeReadingSession(core::Id work, core::Id session) override {
    return library_.later("removeReadingSession", [&] {
      std::erase_if(reads(work).reads, [&](const auto& read) { return read.session_id == session; });
      return reads(work);
    });
  }
  core::Call<model::WorkReads> setWorkPrivateNote(core::Id work, std::optional<std::string> note) override {
    return library_.later("setWorkPrivateNote", [&] {
      reads(work).personal.private_note = note;
      return reads(work);
    });
  }
  core::Result<model::BookPersonal> bookPersonal(const core::Id& book) override {
    return library_.now("bookPersonal", [&] { return books[library_.book(book).id]; });
  }
  core::Call<model::BookPersonal> setBookPrivateNote(core::Id book, std::optional<std::string> note) override {
    return library_.later("setBookPrivateNote", [&] {
      books[library_.book(book).id].private_note = note;
      return books[book];
    });
  }

 private:
  model::WorkReads& reads(const core::Id& work) {
    model::WorkReads& found = works[work];
    found.work_id = work;
    return found;
  }

  FakeLibrary& library_;
};

class FakeReadingYearClient final : public interface::ReadingYearClient {
 public:
  explicit FakeReadingYearClient(FakeLibrary& library) : library_(library) {}

  std::map<int, model::ReadingYear> years;
  std::map<core::Id, int> percents;  // set by hand

  core::Call<model::ReadingYear> readingYear(int year) override {
    return library_.later("readingYear", [&] {
      years[year].year = year;
      return years[year];
    });
  }
  core::Call<void> setReadingGoal(int year, std::optional<std::uint32_t> books) override {
    return library_.later("setReadingGoal", [&] { years[year].goal = books; });
  }
  core::Call<void> setManualProgress(core::Id book, std::uint8_t percent) override {
    return library_.later("setManualProgress", [&] { percents[library_.book(book).id] = percent; });
  }

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
