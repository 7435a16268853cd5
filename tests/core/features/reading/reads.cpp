#include "core/interface/reading.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/features/desk.h"

using core::Id;
using model::WorkReads;
using Day = std::optional<std::string>;

namespace {

struct Reads : testing::Test, support::Desk {
  interface::ReadingSessionsClient& client = *clients.reading_sessions;
  const Id work = Id::random();

  core::Call<WorkReads> add(Day started, Day finished, std::string title = "Emma") {
    return client.addReadingSession(work, started, finished, title, {"Austen"});
  }
  static std::string text(const WorkReads& reads) {  // "2023-01-01/2023-02-01 ", with "?" for an unknown day
    std::string text;
    for (const model::WorkRead& read : reads.reads)
      text += read.started_on.value_or("?") + '/' + read.finished_on.value_or("?") + (read.session_id ? " " : "* ");
    return text;
  }
  model::BookReading of_work() { return core::sync::read_reading(*cache().shelved_work(work)); }
};

}  // namespace

TEST_F(Reads, OfAWorkWithoutACopyPutItOnTheShelf) {
  EXPECT_EQ(text(get(client.workReads(work))), "");
  EXPECT_EQ(text(get(add("2023-01-05", " 2023-02-01 "))), "2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().status, "read");
  EXPECT_EQ(of_work().finished_at, "2023-02-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(*cache().shelved_work(work))->title, "Emma");

  const WorkReads reads = get(add({}, "2023-06-01", "Another title"));
  EXPECT_EQ(text(reads), "?/2023-06-01 2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().finished_at, "2023-06-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(*cache().shelved_work(work))->title, "Emma");
  EXPECT_EQ(text(get(client.removeReadingSession(work, *reads.reads[0].session_id))), "2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().finished_at, "2023-02-01T12:00:00Z");
  EXPECT_EQ(failure(client.removeReadingSession(work, *reads.reads[0].session_id)), "That read isn't in your library.");
}

TEST_F(Reads, AreRefusedWithImpossibleDays) {
  const struct {
    Day started, finished;
    const char* refusal;
  } cases[] = {
      {"2023-02-30", {}, "started_on: That isn't a date."},
      {"2023-12-01", "soon", "started_on: The date can't be in the future."},
      {{}, "0999-12-31", "finished_on: The date can't be before the year 1000."},
      {"2023-05-02", "2023-05-01", "finished_on: The finish can't be before the start."},
  };
  for (const auto& each : cases) EXPECT_EQ(failure(add(each.started, each.finished)), each.refusal);
  EXPECT_EQ(failure(client.addReadingSession({}, {}, {}, "", {})), "work_id: That book isn't in the catalog.");
  EXPECT_EQ(cache().pending_summary().queued, 0);
  EXPECT_EQ(text(get(add(" ", {}))), "?/? ");
}

TEST_F(Reads, AndNotesOfAWorkStandWithItsCopy) {
  get(client.setWorkPrivateNote(work, " From Anna "));
  EXPECT_EQ(get(client.workReads(work)).personal.private_note, "From Anna");
  const Id copy = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  EXPECT_EQ(get(client.bookPersonal(copy)).private_note, "From Anna");
  get(client.setWorkPrivateNote(work, "From Ben"));
  EXPECT_EQ(core::sync::text_of(*cache().book_entity(copy), "private_note"), "From Ben");

  const std::string longest(10'000, 'x');
  EXPECT_EQ(get(client.setBookPrivateNote(copy, longest + " ")).private_note, longest);
  EXPECT_EQ(failure(client.setBookPrivateNote(copy, longest + "x")),
            "private_note: Keep the note under 10,000 characters.");
  const auto before = cache().pending_summary().queued;
  get(client.setBookPrivateNote(copy, longest));
  EXPECT_EQ(cache().pending_summary().queued, before);
  EXPECT_EQ(get(client.setBookPrivateNote(copy, "  ")).private_note, std::nullopt);

  const WorkReads reads = get(add("2023-05-01", "2023-05-09"));
  EXPECT_EQ(reads.book_id, copy);
  EXPECT_EQ(core::sync::text_of(*cache().book_entity(copy), "reading_status"), "read");
  EXPECT_EQ(failure(client.bookPersonal(Id::random())), "That book isn't in your library.");
}
