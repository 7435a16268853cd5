/*
 * Checks the list of reads of a work: which are stored as sessions, which are told only by the
 * status of a copy, and what stays when books are deleted, matched, imported again or changed on
 * another computer. Single tests cover dates, notes and shelves. The others replay short histories
 * written as words, or random ones, and compare the board, the list and the yearly overview.
 * Changes from elsewhere are imitated by applying remote operations, or by recording once more
 * what a deletion leaves behind, which must alter nothing the second time.
 */
#include <chrono>
#include <random>
#include <sstream>

#include "core/base/time.h"
#include "core/features/library/edit.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/shelved_works.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/shelves.h"
#include "core/interface/undo.h"
#include "core/json/codec.h"
#include "core/sync/edits.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"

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
    // A star marks a read without a session id. Tests remove such a read by passing the empty id,
    // as there is no session to name.
    for (const model::WorkRead& read : reads.reads)
      text += read.started_on.value_or("?") + '/' + read.finished_on.value_or("?") + (read.session_id ? " " : "* ");
    return text;
  }
  // Reads the fields of the shelf entry itself and not the combined view, so the entry must exist
  // before this is called.
  model::BookReading of_work() { return core::sync::read_reading(*cache().shelved_work(work)); }
};

}  // namespace

// One was read and the other is being read when they turn out to be the same work.
TEST_F(Reads, OfCopiesThatWereMatchedLateGoForGoodAndLeaveTheStatusToTheReader) {
  service::Account& account = *core.accounts.current();
  const Id first = add_book({{"title", "Emma"}}), second = add_book({{"title", "Emma, annotated"}});
  features::set_reading_status(account, clock, first, model::Shelf::read);
  // Kept to build, further down, the session that another computer would store for this very
  // finish.
  const Id finish = cache().entity_state(first.text()).fields.at("finished_at").op_id;
  clock.advance(std::chrono::days(30));
  features::set_reading_status(account, clock, second, model::Shelf::reading);
  // Gives the operation a fresh id and the present time under the name of another replica, then
  // applies it as a remote one.
  const auto hear = [&](model::SyncOp op, const char* replica) {
    op.op_id = Id::random();
    op.hlc = model::Hlc{clock.unix_ms(), 0, replica}.text();
    cache().apply_remote({&op, 1}, "");
  };
  for (const Id& copy : {first, second})
    hear(core::sync::set_field("book", copy.text(), "catalog_link", json::Value::Object{{"work_id", work.text()}}),
         "api");
  // The status of the first copy tells of the read, though the second copy is being read and its
  // status is newer.
  EXPECT_EQ(text(get(client.workReads(work))), "?/2023-11-14* ");
  EXPECT_EQ(text(get(client.removeReadingSession(work, Id()))), "");

  // A computer that hasn't heard of that stores the read when it gives the copy another status.
  hear(core::sync::create_session({finish, work, "manual", first, {}, "2023-11-14"}), "laptop");
  // The stored read arrives after the removal but carries the id of the operation that set the
  // finish. It must stay hidden, or a removed read would come back from a computer that was
  // behind.
  EXPECT_EQ(text(get(client.workReads(work))), "");
  clock.advance(std::chrono::minutes(1));
  // The status set last wins, though on the other copy, so the reader's wish replaces "reading"
  // for the whole work.
  features::set_reading_status(account, clock, first, model::Shelf::want_to_read);
  EXPECT_EQ(features::standing(account, work).reading.status, model::Shelf::want_to_read);
}

TEST_F(Reads, AndANoteThatReplacesAnotherDoSoOnACopyWhoseDeletionCanBeUndone) {
  const json::Value link = json::Value::Object{{"work_id", work.text()}};
  const Id copy = add_book({{"title", "Emma"}, {"catalog_link", link}}),
           hidden = add_book({{"title", "Emma"}, {"catalog_link", link}});
  get(client.setBookPrivateNote(copy, "Dull"));
  // From here the copy is hidden but not yet gone. A new note has to reach it too, or the undo
  // would bring "Dull" back beside "Lovely".
  const auto toast = get(clients.undo->deleteBooksUndoable({hidden}, false));
  EXPECT_EQ(get(client.setBookPrivateNote(copy, "Lovely")).private_note, "Lovely");
  get(clients.undo->undo(toast.id));
  EXPECT_EQ(get(client.bookPersonal(hidden)).private_note, "Lovely");
}

TEST_F(Reads, OfAWorkWithoutACopyPutItOnTheShelf) {
  EXPECT_EQ(text(get(client.workReads(work))), "");
  // Spaces around a day are dropped. With no copy in the library, the read creates the shelf
  // entry, and its finish makes the status "read".
  EXPECT_EQ(text(get(add("2023-01-05", " 2023-02-01 "))), "2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().status, model::Shelf::read);
  EXPECT_EQ(of_work().finished_at, "2023-02-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(*cache().shelved_work(work))->title, "Emma");

  // The newer read moves the finish, but the title that was stored first stays.
  const WorkReads reads = get(add({}, "2023-06-01", "Another title"));
  EXPECT_EQ(text(reads), "?/2023-06-01 2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().finished_at, "2023-06-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(*cache().shelved_work(work))->title, "Emma");
  // Without the newest read the finish falls back to that of the one before, from June to
  // February.
  EXPECT_EQ(text(get(client.removeReadingSession(work, *reads.reads[0].session_id))), "2023-01-05/2023-02-01 ");
  EXPECT_EQ(of_work().finished_at, "2023-02-01T12:00:00Z");
  // The list was fetched before the removal, so the id names a session that is gone by now.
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
  // None of the refused calls may leave an operation behind, so the check of both days has to come
  // before the first write.
  EXPECT_EQ(cache().pending_summary().queued, 0);
  // A blank day counts as an unknown one, and a read with neither day is allowed.
  EXPECT_EQ(text(get(add(" ", {}))), "?/? ");
}

TEST_F(Reads, AndNotesOfAWorkStandWithItsCopy) {
  get(client.setWorkPrivateNote(work, " From Anna "));
  EXPECT_EQ(get(client.workReads(work)).personal.private_note, "From Anna");
  // The copy comes after the note and has none of its own, yet must show that of its work.
  const Id copy = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  EXPECT_EQ(get(client.bookPersonal(copy)).private_note, "From Anna");
  get(client.setWorkPrivateNote(work, "From Ben"));
  // Once there is a copy, the note of the work is written to the copy itself.
  EXPECT_EQ(core::sync::text_of(*cache().book_entity(copy), "private_note"), "From Ben");

  const std::string longest(10'000, 'x');
  // Spaces are cut before the length is checked: 10,000 letters and a space are accepted, 10,001
  // letters are refused.
  EXPECT_EQ(get(client.setBookPrivateNote(copy, longest + " ")).private_note, longest);
  EXPECT_EQ(failure(client.setBookPrivateNote(copy, longest + "x")),
            "private_note: Keep the note under 10,000 characters.");
  const auto before = cache().pending_summary().queued;
  get(client.setBookPrivateNote(copy, longest));
  // An unchanged note queues nothing. One of spaces alone, below, clears it.
  EXPECT_EQ(cache().pending_summary().queued, before);
  EXPECT_EQ(get(client.setBookPrivateNote(copy, "  ")).private_note, std::nullopt);

  const WorkReads reads = get(add("2023-05-01", "2023-05-09"));
  EXPECT_EQ(reads.book_id, copy);
  // The status goes to the copy, as the note did, and not to the shelf entry.
  EXPECT_EQ(core::sync::text_of(*cache().book_entity(copy), "reading_status"), "read");
  EXPECT_EQ(failure(client.bookPersonal(Id::random())), "That book isn't in your library.");
}

TEST_F(Reads, CopiesOfAWorkShareItsNote) {
  const json::Value link = json::Value::Object{{"work_id", work.text()}};
  const auto note = [&] { return get(client.workReads(work)).personal.private_note; };
  const Id first = add_book({{"title", "Emma"}, {"catalog_link", link}});
  get(client.setWorkPrivateNote(work, "From Anna"));
  const Id better = add_book({{"title", "Annotated Emma"}, {"catalog_link", link}});
  EXPECT_EQ(note(), "From Anna");
  get(client.setWorkPrivateNote(work, "From Ben"));
  get(clients.core->updateMetadata(better, {.title = "The Annotated Emma, second edition", .authors = {"Austen"}}));
  // The metadata of the other copy changed after the note was set. That edit must not make an
  // older note or an empty one count.
  EXPECT_EQ(note(), "From Ben");
  const auto toast = get(clients.undo->deleteBooksUndoable({better}, false));
  EXPECT_EQ(note(), "From Ben");
  get(clients.undo->undo(toast.id));
  get(client.setWorkPrivateNote(work, {}));
  // The note was cleared while both copies were there. Deleting one must not bring an old text
  // back from the other or from the shelf.
  features::delete_books(*core.accounts.current(), {{first}});
  EXPECT_EQ(note(), std::nullopt);
}

TEST_F(Reads, OfABookWithoutATitleDoNotKeepItFromBeingDeleted) {
  const Id book = add_book({{"title", " "}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  get(clients.reading->markAsRead(book));
  EXPECT_EQ(get(clients.core->deleteBooks({book})), 1u);
  // The title is only a space, so there is nothing to call the work by, yet its read must outlive
  // the file.
  EXPECT_EQ(text(get(client.workReads(work))), "?/2023-11-14* ");
}

TEST_F(Reads, AndTheNoteOfABookWithoutAMatchStayWhenItIsDeleted) {
  const Id diary = add_book({{"title", "A Diary"}}), open = add_book({{"title", "Left open"}});
  get(clients.reading->markAsRead(diary));
  get(clients.reading->setReadingStatus(open, model::Shelf::reading));
  get(client.addReadingSession(diary, {}, "2023-02-01", "", {}));
  get(client.setBookPrivateNote(diary, "From Anna"));
  const auto finished = [&] {
    std::string all;
    for (const model::FinishedBook& read : get(clients.reading_year->readingYear(2023)).finished)
      all += read.title + ' ' + read.finished_on + (read.in_library ? "; " : "*; ");
    return all;
  };
  EXPECT_EQ(finished(), "A Diary 2023-11-14; A Diary 2023-02-01; ");
  const auto toast = get(clients.undo->deleteBooksUndoable({diary, open}, false));
  // The finished read is shown as one of a missing book while the deletion can still be undone,
  // and not only after the commit.
  EXPECT_TRUE(finished().starts_with("A Diary 2023-11-14*; ")) << finished();
  get(clients.undo->commitUndo(toast.id));
  // The last line of the body records what the deletion leaves once more. The second pass then
  // proves that this doubles no read and adds no card.
  for (int heard = 0; heard < 2; ++heard) {  // also where the deletion comes from another computer
    EXPECT_EQ(finished(), "A Diary 2023-11-14*; A Diary 2023-02-01*; ");
    // The other book was never finished, so nothing of it may remain in the column of what is
    // being read.
    EXPECT_EQ(get(clients.reading->readingBoard({})).at(1).cards.size(), 0u);
    // The diary is now listed as a work with an id of its own, which the test can learn only from
    // the board.
    const Id left = get(clients.reading->readingBoard({})).at(2).cards.at(0).id;
    EXPECT_EQ(text(get(client.workReads(left))), "?/2023-11-14* ?/2023-02-01 ");
    EXPECT_EQ(get(client.workReads(left)).personal.private_note, "From Anna");
    cache().record(features::leave_with_works(*core.accounts.current(), {{diary, open}}));
  }
}

TEST_F(Reads, AreTheSameForAllCopiesOfAWork) {
  const json::Value link = json::Value::Object{{"work_id", work.text()}};
  const Id epub = add_book({{"title", "Emma"}, {"catalog_link", link}}),
           pdf = add_book({{"title", "Emma, as a PDF"}, {"catalog_link", link}});
  get(clients.reading->setReadingStatus(pdf, model::Shelf::read));
  EXPECT_EQ(text(get(client.workReads(pdf))), "?/2023-11-14* ");
  EXPECT_EQ(text(get(client.workReads(epub))), "?/2023-11-14* ");
  EXPECT_TRUE(clients.reading->isRead(epub));
  // Reads entered by way of one copy and told by the status of the other appear in one list, the
  // newest first.
  EXPECT_EQ(text(get(client.addReadingSession(epub, {}, "2022-05-09", "", {}))), "?/2023-11-14* ?/2022-05-09 ");
  // The empty id removes the read that only the status of the PDF tells of, though the call names
  // the EPUB.
  EXPECT_EQ(text(get(client.removeReadingSession(epub, {}))), "?/2022-05-09 ");
  EXPECT_EQ(text(get(client.workReads(pdf))), "?/2022-05-09 ");
}

namespace {

// A few years of one reader with one work: "2024-02-20 read, 2024-09-01 reading".
struct History : Reads {
  service::Account& account = *core.accounts.current();
  // Empty from a deletion to the next import. Steps that can do without a book then go to the
  // work.
  std::optional<Id> copy;
  // Set only by steps that give a status, so an "undo" needs such a step before it.
  std::optional<service::StatusChange> last;

  History() { import(); }
  void import() {
    copy = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  }
  void match(json::Value link) {  // as the service does it
    model::SyncOp op = core::sync::set_field("book", copy->text(), "catalog_link", std::move(link));
    // The operation gets its own id and time, as one from outside would, and is applied as a
    // remote change, so it doesn't pass for something the reader did.
    op.op_id = Id::random();
    op.hlc = model::Hlc{clock.unix_ms(), 0, "service"}.text();
    cache().apply_remote({&op, 1}, "");
  }

  // Steps come in pairs of a day and a word, parted by spaces, with a comma after the word that is
  // cut off. Three of the words take a further day.
  void live(const std::string& steps) {
    std::istringstream words(steps);
    for (std::string day, what; words >> day >> what;) {
      const auto time = core::parse_time(day + "T12:00:00Z").value();
      // The clock goes to noon of the day but never back, then one second further. Two steps on
      // 2024-02-20 thus happen at 12:00:01 and 12:00:02, which keeps their order.
      if (time > clock.unix_ms()) clock.advance(std::chrono::milliseconds(time - clock.unix_ms()));
      clock.advance(std::chrono::seconds(1));
      what.erase(what.find_last_not_of(',') + 1);
      std::string past;
      // Keeps the ten characters of a date such as "2024-04-01" and drops the comma after it. A
      // shorter word would make erase throw.
      if (what == "add" || what == "remove" || what == "correct") words >> past, past.erase(10);
      if (what == "add") {
        get(add({}, past));
      } else if (what == "remove") {
        // Goes through a list fetched beforehand, so removing doesn't disturb the loop. A read
        // without a session is removed by the empty id.
        for (const model::WorkRead& read : get(client.workReads(work)).reads)
          if (read.finished_on == past) get(client.removeReadingSession(work, read.session_id.value_or(Id())));
      } else if (what == "correct") {
        // Addresses the work and not the copy, so a day can also be corrected after the file is
        // gone.
        features::shelve_work(account, clock, work, model::Shelf::read, past, {"Emma"});
      } else if (what == "end") {  // the reader turns the last page
        // Records the progress only. The status stays what it was until another step changes it.
        cache().record({core::sync::set_progress(*copy, {.percent = 100,
                                                         .reached_end = true,
                                                         .source = "kobo",
                                                         .updated_at = core::utc_text(clock.unix_ms() / 1000)})});
      } else if (what == "finish") {
        features::mark_as_read(account, clock, *copy);
      } else if (what == "undo") {
        features::undo_status_change(account, copy.value_or(work), *last);
      } else if (what == "delete") {
        // The copy is emptied as its id is taken out, so later steps can't act on a deleted book.
        // There must be one at this point.
        features::delete_books(account, {{*std::exchange(copy, std::nullopt)}});
      } else if (what == "import") {
        import();
      } else if (what == "unmatch") {
        // A null link takes the match away.
        match({});
      } else if (what == "match") {
        // Links the copy to a new random work. Its reads must from then on be asked for by way of
        // the copy.
        match(json::Value::Object{{"work_id", Id::random().text()}});
      } else {
        // Any word not listed above ends here and is read as a status.
        last = features::set_reading_status(account, clock, copy.value_or(work), core::sync::read_status(what));
      }
    }
  }

  // Words follow each other without a space: one card gives "read", none gives an empty text, and
  // two would give "readread", so a duplicate can't hide.
  std::string status() {
    std::string all;
    for (const model::BoardColumn& column : get(clients.reading->readingBoard({})))
      for (const model::BoardCard& card : column.cards)
        all += model::status_word(column.status) + (card.in_library ? "" : "*");
    return all;
  }
  // Looks at the years from 2026 down to 2022, so a finish outside them would be missed. New cases
  // must stay within them or widen the loop.
  std::string years() {  // the days of what was finished in them, the newest first
    std::string all;
    for (int year = 2026; year >= 2022; --year)
      for (const model::FinishedBook& read : get(clients.reading_year->readingYear(year)).finished)
        all += read.finished_on + ' ';
    return all;
  }
};

}  // namespace

// What is finished stays in the list and in its year, with "*" where only the status tells of it.
TEST(ReadingHistory, SurvivesWhateverComesAfter) {
  // A finish first lives in the status and has a star. When a later status would overwrite it, it
  // is stored as a session and loses the star: after "2024-02-20 read, 2024-09-01 reading" the
  // list is "?/2024-02-20 ". If the status changes back on the same day, the read is dropped as a
  // slip, unless the progress had reached the end.
  const struct {
    std::string steps, status, reads;
  } cases[] = {
      {"2024-02-01 reading, 2024-02-20 read, 2024-09-01 reading", "reading", "2024-02-01/2024-02-20 "},
      {"2024-02-01 reading, 2024-02-20 read, 2024-09-01 reading, 2025-01-10 read", "read",
       "2024-09-01/2025-01-10* 2024-02-01/2024-02-20 "},
      {"2024-02-20 finish, 2025-01-10 finish", "read", "?/2025-01-10* ?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 want_to_read, 2025-01-10 read", "read", "?/2025-01-10* ?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 reading, 2024-09-01 undo", "read", "?/2024-02-20* "},
      {"2024-02-20 read, 2024-09-01 reading, 2024-09-01 undo, 2024-09-02 reading", "reading", "?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 abandoned, 2024-09-02 read", "read", "?/2024-02-20* "},
      {"2024-02-20 read, 2024-09-01 add 2024-04-01", "read", "?/2024-04-01 ?/2024-02-20 "},
      // Whoever enters the read that has just ended has finished the book, and marks it as read no second time.
      {"2024-02-01 reading, 2024-02-20 add 2024-02-19, 2024-02-20 read", "read", "?/2024-02-19 "},
      {"2024-02-01 reading, 2024-02-20 add 2023-05-01", "reading", "?/2023-05-01 "},
      // A slip is no read.
      {"2024-02-01 reading, 2024-02-20 read, 2024-02-20 reading, 2024-03-05 read", "read", "2024-02-01/2024-03-05* "},
      {"2024-02-20 read, 2024-02-20 none, 2024-09-01 reading", "reading", ""},
      {"2024-02-01 reading, 2024-02-20 end, 2024-02-20 read, 2024-02-20 reading, 2024-03-05 read", "read",
       "2024-02-20/2024-03-05* 2024-02-01/2024-02-20 "},
      // It was finished when the end was reached, whenever that is confirmed.
      {"2024-02-01 reading, 2024-02-20 end, 2025-01-10 finish", "read", "2024-02-01/2024-02-20* "},
      {"2024-02-20 end, 2024-02-23 reading, 2024-02-25 finish", "read", "?/2024-02-20* "},  // an e-reader's, seen late
      {"2022-02-20 end, 2024-02-23 reading, 2024-02-25 finish", "read", "2024-02-23/2024-02-25* "},
      {"2024-02-01 reading, 2024-02-20 end, 2025-01-10 read, 2025-01-10 reading, 2025-03-05 finish", "read",
       "2025-01-10/2025-03-05* 2024-02-01/2024-02-20 "},
      {"2024-02-01 reading, 2024-02-20 end, 2024-02-20 finish, 2024-02-20 reading, 2024-03-05 finish", "read",
       "2024-02-20/2024-03-05* 2024-02-01/2024-02-20 "},
      // Another day for the same read.
      {"2024-02-20 read, 2024-09-01 correct 2024-02-10", "read", "?/2024-02-10* "},
      {"2024-02-20 add 2024-02-19, 2024-09-01 correct 2024-02-10", "read", "?/2024-02-10 "},
      {"2024-02-20 read, 2024-09-01 delete, 2024-09-02 correct 2024-02-10", "read*", "?/2024-02-10* "},
      {"2024-02-20 read, 2024-09-01 delete, 2024-10-01 import, 2024-10-01 correct 2024-02-10", "read",
       "?/2024-02-10* "},
      // Removing one.
      {"2024-02-20 add 2023-05-01, 2024-02-20 remove 2023-05-01", "none", ""},
      {"2024-02-20 read, 2024-09-01 add 2024-04-01, 2024-09-01 remove 2024-04-01", "read", "?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 remove 2024-02-20, 2024-09-02 reading", "reading", ""},
      {"2024-02-01 reading, 2024-02-20 add 2024-02-20, 2024-02-20 remove 2024-02-20", "reading", ""},
      {"2024-02-20 read, 2024-09-01 reading, 2024-10-01 add 2024-10-01, 2024-10-01 remove 2024-10-01", "reading",
       "?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 reading, 2024-10-01 read, 2024-10-02 remove 2024-10-01, "
       "2024-10-02 remove 2024-02-20",
       "none", ""},
      // The file goes, and perhaps comes back.
      {"2024-02-20 read, 2024-09-01 delete", "read*", "?/2024-02-20* "},
      {"2024-02-20 read, 2024-09-01 delete, 2024-10-01 import", "read", "?/2024-02-20* "},
      {"2024-02-20 add 2023-05-01, 2024-02-20 add 2024-02-19, 2024-09-01 delete, 2024-10-01 import, "
       "2024-10-01 remove 2024-02-19",
       "read", "?/2023-05-01 "},
      {"2024-02-20 read, 2024-09-01 reading, 2024-10-01 delete, 2025-01-10 read", "read*",
       "2024-09-01/2025-01-10* ?/2024-02-20 "},
      {"2024-02-20 read, 2024-09-01 reading, 2024-10-01 none, 2024-10-01 delete", "", "?/2024-02-20 "},
      {"2024-02-20 reading, 2024-09-01 delete", "", ""},
      // "Not This Book", and another match.
      {"2024-02-20 add 2023-05-01, 2024-03-01 unmatch", "read", "?/2023-05-01 "},
      {"2024-02-20 read, 2024-03-01 unmatch, 2024-09-01 reading", "reading", "?/2024-02-20 "},
      {"2024-02-20 unmatch, 2024-02-20 read, 2024-09-01 reading, 2024-10-01 match, 2025-01-10 read", "read",
       "2024-09-01/2025-01-10* ?/2024-02-20 "},
  };
  for (const auto& [steps, status, reads] : cases) {
    SCOPED_TRACE(steps);
    // Each case gets a desk and a library of its own. The empty body is needed because a fixture
    // is abstract without one.
    struct Life : History {
      void TestBody() override {}
    } life;
    life.live(steps);
    EXPECT_EQ(life.status(), status);
    // Asks by the copy where there is one, since a new match may have moved it to another work.
    const WorkReads listed = life.get(life.client.workReads(life.copy.value_or(life.work)));
    EXPECT_EQ(Life::text(listed), reads);
    std::string days;
    // Needs a finish in every listed read, which the cases above give. A case that ends with an
    // unknown finish can't be checked this way.
    for (const model::WorkRead& read : listed.reads) days += *read.finished_on + ' ';
    // The yearly overview must name the same days in the same order, so neither view may show a
    // read that the other lacks or counts twice.
    EXPECT_EQ(life.years(), days);
  }
}

TEST_F(History, AWorkKeepsItsNoteAndShelvesWithItsReadsAndNoOlderWish) {
  cache().record({core::sync::set_field("shelved_work", work.text(), "reading_status", "want_to_read"),
                  core::sync::set_field("shelved_work", work.text(), "private_note", "From Anna")});
  EXPECT_EQ(status(), "want_to_read");
  get(client.setBookPrivateNote(*copy, "Lovely"));
  get(clients.core->setCollection({*copy}, "Summer", true));
  // The copy now has its own status, note and collection beside the older wish and note in the
  // shelf entry. After the deletion those of the copy must win, and the wish must not return.
  live("2024-02-01 reading, 2024-02-20 read");

  const auto toast = get(clients.undo->deleteBooksUndoable({*copy}, false));
  EXPECT_EQ(status(), "read*");  // at once, though the book may still come back
  get(clients.undo->undo(toast.id));
  EXPECT_EQ(status(), "read");
  live("2024-03-01 delete");
  EXPECT_EQ(status(), "read*");
  EXPECT_EQ(years(), "2024-02-20 ");
  EXPECT_EQ(get(client.workReads(work)).personal.private_note, "Lovely");
  EXPECT_EQ(core::sync::members(*cache().shelved_work(work), "collections"), std::vector<std::string>{"Summer"});
}

// The undone deletion must leave no trace of the read with the work. Otherwise clearing the status
// a second later would clear it on the copy only, and the second copy would still list it.
TEST_F(History, AReadByMistakeIsGoneThoughItsBookWasDeletedMeanwhileAndCameBack) {
  const Id other = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  live("2024-02-20 read");
  get(clients.undo->undo(get(clients.undo->deleteBooksUndoable({*copy}, false)).id));
  live("2024-02-20 none");
  EXPECT_EQ(years(), "");
  EXPECT_EQ(text(get(client.workReads(other))), "");
}

TEST_F(History, ABookThatWasNeverFinishedLeavesNothingNew) {
  get(client.setBookPrivateNote(*copy, "Slow"));
  live("2024-02-01 reading, 2024-02-20 delete");
  // Neither "reading" nor a note alone is worth a shelf entry, so the deletion creates none.
  EXPECT_FALSE(cache().shelved_work(work));
  cache().record({core::sync::set_field("shelved_work", work.text(), "reading_status", "want_to_read")});
  live("2024-03-01 import, 2024-03-01 reading");
  const auto toast = get(clients.undo->deleteBooksUndoable({*copy}, false));
  // The wish is older than the reading that followed it, so it must not show again when the copy
  // goes, neither now nor after the final deletion.
  EXPECT_EQ(status(), "");
  get(clients.undo->undo(toast.id));
  EXPECT_EQ(status(), "reading");
  live("2024-03-20 delete");
  EXPECT_EQ(status(), "");
}

// The old file is deleted after a better one came.
TEST_F(History, AnotherCopyGoesOnWithTheReads) {
  live("2024-02-20 read");
  const Id first = *copy;
  import();
  features::delete_books(account, {{first}});
  // Without a star, as the second copy is in the library and carries the status on.
  EXPECT_EQ(status(), "read");
  live("2024-09-01 reading");
  // The new book is added before the old one is deleted, and it has no link. No copy of the work
  // is left then, and the read has to stand by itself.
  features::delete_books(account, {{std::exchange(*copy, add_book({{"title", "Emma"}}))}});
  EXPECT_EQ(text(get(client.workReads(work))), "?/2024-02-20 ");
  EXPECT_EQ(years(), "2024-02-20 ");
}

// Copies go one by one, and each deletion is heard of once more, late.
TEST_F(Reads, AndAllElseThatIsSaidOfAWorkStandWhicheverOfItsCopiesGoes) {
  std::mt19937 random(support::seed());
  service::Account& account = *core.accounts.current();
  // Each game has a work of its own with three copies, so what one game leaves can't touch the
  // next.
  for (int game = 0; game < 20 && !HasFailure(); ++game) {
    const Id id = Id::random();
    std::vector<Id> copies, gone;
    for (int copy = 0; copy < 3; ++copy)
      copies.push_back(add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", id.text()}}}}));
    std::string steps;
    // Puts the status, the day of the start, the reads and the note into one text. Whatever a
    // deletion loses or adds makes it differ.
    const auto look = [&] {
      const WorkReads reads = get(client.workReads(id));
      const model::BookReading now = features::standing(account, id).reading;
      return model::status_word(now.status) + now.started_at.value_or(" ?").substr(0, 10) + ' ' + text(reads) +
             reads.personal.private_note.value_or("");
    };
    const auto act = [&] {
      // One to almost three days pass before each change, so none falls on the moment of another
      // and the latest is well defined.
      clock.advance(std::chrono::hours(24 + random() % 48));
      // Picks one of the copies that are left, or the work itself once they are gone.
      const Id at = copies.empty() ? id : copies[random() % copies.size()];
      const std::string day = core::day_text(core::local_day(clock.unix_ms()) - std::chrono::days(random() % 400));
      const auto status = model::reading_columns()[random() % 5].status;
      const int kind = random() % 5;
      steps += (at == id ? "work " : at.text().substr(30) + " ") + std::to_string(kind) + ' ' +
               model::status_word(status) + ' ' + day + ", ";
      // Two kinds of five give a plain status, one enters a finish on a day up to 399 days back,
      // one adds a read and one sets the note.
      if (kind < 2)
        features::shelve_work(account, clock, at, status, {}, {"Emma"});
      else if (kind == 2)
        features::shelve_work(account, clock, at, model::Shelf::read, day, {"Emma"});
      else if (kind == 3)
        get(client.addReadingSession(id, {}, day, "Emma", {}));
      else
        get(client.setWorkPrivateNote(id, "On " + day));
    };
    for (int round = 0; round < 4 && !HasFailure(); ++round) {
      for (int left = random() % 5; left > 0; --left) act();
      std::string before = look();
      SCOPED_TRACE(steps);
      // Records again what the earlier deletions left, after newer changes were made. Old values
      // that came in this way must not win over those.
      for (const Id& book : gone) cache().record(features::leave_with_works(account, {{book}}));
      EXPECT_EQ(look(), before) << "heard of late";
      // There are three copies and four rounds. The last round only changes the work itself and
      // hears the three deletions again.
      if (copies.empty()) break;
      gone.push_back(copies.back());
      copies.pop_back();
      steps += "delete " + gone.back().text().substr(30) + ", ";
      features::delete_books(account, {{gone.back()}});
      // After the last copy only a finished work is sure to keep its status, so any other ends the
      // game before the comparison.
      if (copies.empty() && model::status_word(features::standing(account, id).reading.status) != "read") break;
      EXPECT_EQ(look(), before);
    }
  }
}

TEST_F(History, ADeletedCopysLastWordStaysWholeThoughAnotherCopySaysPartOfIt) {
  live("2024-02-01 reading");
  import();
  live("2024-02-20 read, 2024-02-21 delete");
  // The start was set on the first copy and the finish on the second, which is deleted by now,
  // while the first still says "reading". The list must show both days as one read.
  EXPECT_EQ(text(get(client.workReads(work))), "2024-02-01/2024-02-20* ");
  for (const char* const day : {"2024-02-09", "2024-02-10"}) {  // only that was wrong
    import();
    // Only the finish is corrected, on a copy that never had a start. The start of 2024-02-01 has
    // to survive both corrections and the deletion after them.
    features::mark_read_on(account, clock, *copy, day);
  }
  live("2024-02-22 delete");
  EXPECT_EQ(text(get(client.workReads(work))), "2024-02-01/2024-02-10* ");
}

TEST_F(History, AWorkThatWasTakenOffAShelfStaysOffItWhenItsCopysDeletionIsHeardOf) {
  const Id deleted = *copy;
  get(clients.core->setCollection({deleted}, "Summer", true));
  live("2024-02-20 add 2024-02-19, 2024-03-01 delete");
  EXPECT_EQ(get(clients.custom_shelves->workCustomShelves(work)), std::vector<std::string>{"Summer"});
  get(clients.custom_shelves->setWorkCustomShelf(work, "Summer", false, "Emma", {}));
  // What the deletion leaves includes the collection. Recorded again after the reader took the
  // work off the shelf, it must not put it back.
  cache().record(features::leave_with_works(account, {{deleted}}));
  EXPECT_EQ(get(clients.custom_shelves->workCustomShelves(work)), std::vector<std::string>());
}

TEST_F(History, AWorkIsWantedAgainWhileTheDeletionOfItsCopyCanStillBeUndone) {
  cache().record({core::sync::set_field("shelved_work", work.text(), "reading_status", "want_to_read")});
  live("2024-02-01 reading");
  const auto toast = get(clients.undo->deleteBooksUndoable({*copy}, false));
  // The old wish was followed by a reading, so the hidden copy brings no card back.
  EXPECT_EQ(status(), "");
  features::shelve_work(account, clock, work, model::Shelf::want_to_read, {}, {"Emma"});
  EXPECT_EQ(status(), "want_to_read*");
  get(clients.undo->commitUndo(toast.id));
  // The wish is new this time, made while the deletion was pending, so the commit must not clear
  // it as it does away with what came before.
  EXPECT_EQ(status(), "want_to_read*");
}

TEST_F(History, ABookThatWasDeletedTwiceKeepsWhatWasReadTheSecondTime) {
  // Deletes the copy that the fixture made, so that the member can take the books of this test.
  live("2024-02-01 delete");
  std::vector<Id> left;
  for (const char* const steps : {"2024-02-20 read, 2024-02-21 delete", "2024-03-20 read, 2024-03-21 delete"}) {
    copy = add_book({{"title", "A Diary"}, {"authors", json::to_value(std::vector<model::Author>{{"Ada Ek"}})}});
    // The id of the work that the book will leave behind is derived from the book's own, so it can
    // be asked for before the deletion.
    left.push_back(features::work_left_by(*copy));
    get(client.setBookPrivateNote(*copy, "Lovely"));
    live(steps);
    // Only the first work loses its read. The two then disagree, and the later one must prevail.
    if (left.size() == 1) get(client.removeReadingSession(left[0], {}));
  }
  features::take_up_left_works(account, left);  // as on a computer that slept meanwhile
  // One word means one card: the two works of the same title and author are shown as one, with the
  // read and the note of the second.
  EXPECT_EQ(status(), "read*");
  EXPECT_EQ(get(client.workReads(left[1])).personal.private_note, "Lovely");
}

TEST_F(History, ADeletedCopysReadsStayWhenTheOtherIsMatchedAnew) {
  live("2024-02-20 read");
  const Id first = *copy;
  import();
  live("2024-03-01 want_to_read");
  features::delete_books(account, {{first}});
  // Moves the remaining copy to another work. The read came from the deleted copy and must not go
  // along or vanish.
  live("2024-03-02 match");
  EXPECT_EQ(years(), "2024-02-20 ");
}

TEST_F(History, ACopyThatWasFinishedUnheardOfCountsBesideOneThatIsBegun) {
  const Id begun = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  live("2024-02-20 read");
  model::SyncOp op = core::sync::set_field("book", begun.text(), "reading_status", model::Shelf::reading);
  op.op_id = Id::random();
  // A minute ahead of this clock, so "reading" is surely newer than the finish on the other copy.
  // The remote computer didn't know of that finish and stored no session for it.
  op.hlc = model::Hlc{clock.unix_ms() + 60'000, 0, "laptop"}.text();
  cache().apply_remote({&op, 1}, "");
  EXPECT_EQ(status(), "reading");
  // The newer status decides the column, but the finish that only the older one tells of still
  // counts in its year.
  EXPECT_EQ(years(), "2024-02-20 ");
}

TEST_F(History, AMatchBringsNoSecondReadOfNearlyTheSameDay) {
  live("2024-02-20 unmatch, 2024-02-20 read");
  const Id apart = *copy;
  import();
  live("2024-03-01 add 2024-02-18, 2024-09-01 reading");
  // Goes back to the copy that was read on the 20th without a match and links it to the work,
  // where a read of the 18th is stored. Two days apart they count as one, and the stored day
  // stays.
  copy = apart;
  match(json::Value::Object{{"work_id", work.text()}});
  EXPECT_EQ(years(), "2024-02-18 ");
}

TEST_F(History, AReadStaysThoughItsBookWasDeletedElsewhereBeforeItWasKnownThere) {
  const Id deleted = *copy;
  live("2024-02-01 delete");
  // The session names a book that is already deleted and that left nothing on the shelf. The read
  // must count by its work alone.
  cache().record({core::sync::create_session({Id::random(), work, "manual", deleted, {}, "2023-07-18"})});
  EXPECT_EQ(years(), "2023-07-18 ");
}
