// What was read, on two computers of one reader.
#include <sstream>

#include "core/base/time.h"
#include "core/features/library/edit.h"
#include "core/features/reading/board.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/year.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/features/sync/pass.h"

using core::Id;
using support::Computer;

namespace {

// Two computers of one account at one service, where two books of the same work, book and copy,
// already are. A test plays a dated script with live, adds the service's own changes with comes,
// and compares what reads tells of each computer. Both computers are built with a reference to the
// service, so it is declared first.
struct ReadsApart {
  support::SyncService service;
  Computer desk{service}, train{service};
  const Id work = Id::random(), book = Id::random(), copy = Id::random();
  const json::Value link = json::Value::Object{{"work_id", work.text()}};

  // With false the link is null, and neither book belongs to the work until a test sends a
  // catalog_link.
  explicit ReadsApart(bool is_matched = true) {
    for (const Id& each : {book, copy})
      comes(core::sync::create("book", each.text(),
                               json::Value::Object{{"catalog_link", is_matched ? link : json::Value()}}));
    sync();
  }
  // The change goes straight into the service's log with the time of the desk's clock, so it
  // follows the script: once live has reached 2024-03-10, it is of that noon or later.
  void comes(model::SyncOp op) {  // from the service
    op.op_id = Id::random();
    op.hlc = model::Hlc{desk.clock.unix_ms(), 0, "api"}.text();
    service.log.push_back(std::move(op));
  }
  Id comes(const char* title, const char* author) {
    const Id id = Id::random();
    const json::Value name = json::Value::Object{{"name", author}};
    const json::Value about = json::Value::Object{{"title", title}, {"authors", json::Value::List{name}}};
    comes(core::sync::create("book", id.text(), json::Value::Object{{"metadata", about}}));
    return id;
  }
  // A round is two passes of both computers. The fifth time that something still moved fails the
  // test, so computers that keep provoking changes in each other do not hang it. ASSERT_LT returns
  // from the function, which works in a void method but not in a constructor.
  void sync() {  // until no computer has anything new
    for (int round = 0; desk.pass().pulled + train.pass().pulled + desk.pass().pending + train.pass().pending; ++round)
      ASSERT_LT(round, 4);
  }

  // "2024-03-10 desk read, 2024-03-11 sync": at noon of these days. "copy" is another one of the same work.
  void live(const std::string& steps) {
    // A step is a day, a computer and an action, and the comma sticks to its last word. A sync
    // step has two words, copy before the action means the other book, and on takes one more word,
    // the day of the read.
    std::istringstream words(steps);
    for (std::string day, where, what; words >> day >> where;) {
      const auto time = core::parse_time(day + "T12:00:00Z").value();
      // Clocks go forward and not back, so a second step on the same day leaves them where they
      // are.
      for (Computer* each : {&desk, &train})
        if (time > each->clock.unix_ms()) each->clock.advance(std::chrono::milliseconds(time - each->clock.unix_ms()));
      if (where.starts_with("sync")) {
        sync();
        continue;
      }
      Computer& computer = where == "desk" ? desk : train;
      service::Account& account = *computer.accounts.current();
      // Two steps of one computer on one day keep their order by this: the first is at 12:00:01,
      // the second at 12:00:02.
      computer.clock.advance(std::chrono::seconds(1));
      words >> what;
      const Id& id = what == "copy" ? (words >> what, copy) : book;
      if (what == "on") {
        // This overwrites the step's own day, which has set the clocks already. Ten characters of
        // "2022-05-01," leave the comma out.
        words >> day;
        features::mark_read_on(account, computer.clock, id, day.substr(0, 10));
      } else if (what == "deleted,") {
        // The word was compared with its comma, so a script needs one after deleted, also at its
        // end.
        features::delete_books(account, {{id}});
      } else {
        what.erase(what.find_last_not_of(',') + 1);
        features::set_reading_status(account, computer.clock, id, core::sync::read_status(what));
      }
    }
  }

  // Gives the status of the work and then its reads as start/finish, with ? for an unknown day:
  // "read 2024-05-01/2024-11-05 ?/2024-03-10". The sessions alone are not enough, the reading
  // state is needed as well.
  std::string reads(Computer& computer) {
    const service::Account& account = *computer.accounts.current();
    const auto now = features::standing(account, work);
    std::string all = model::status_word(now.reading.status);
    for (const model::WorkRead& read : core::sync::reads(features::sessions_of(account, now), now.reading))
      all += ' ' + read.started_on.value_or("?") + '/' + read.finished_on.value_or("?");
    return all;
  }
};

}  // namespace

// Finishes on different days are two reads, on the same day one. They are also one if both
// computers knew the read before: begun on 2024-03-01 and synced, finished on 2024-03-10 at the
// desk and on 2024-03-12 on the train, it ends on the day that was told last.
TEST(ReadsApart, AreAllKeptAndAReadThatIsToldTwiceIsOne) {
  const struct {
    const char *steps, *reads;
  } cases[] = {
      {"2024-03-10 desk read, 2024-11-05 train read,", "read ?/2024-11-05 ?/2024-03-10"},
      {"2024-03-01 desk reading, 2024-03-10 desk read, 2024-10-01 train reading, 2024-11-05 train read,",
       "read 2024-10-01/2024-11-05 2024-03-01/2024-03-10"},
      {"2024-03-10 desk read, 2024-11-05 train copy read,", "read ?/2024-11-05 ?/2024-03-10"},
      {"2024-03-10 desk read, 2024-11-05 train on 2022-05-01,", "read ?/2024-03-10 ?/2022-05-01"},
      // The same evening, and a day that was remembered better.
      {"2024-03-10 desk read, 2024-03-10 train read,", "read ?/2024-03-10"},
      {"2024-03-01 desk reading, 2024-03-02 sync, 2024-03-10 desk read, 2024-03-12 train read,",
       "read 2024-03-01/2024-03-12"},
      {"2024-03-10 desk read, 2024-03-11 sync, 2024-03-12 desk on 2024-01-03, 2024-03-13 train on 2024-01-05,",
       "read ?/2024-01-05"},
      // One of them is no longer the last word where it was said.
      {"2024-03-10 desk read, 2024-05-01 desk reading, 2024-11-05 train read,",
       "read 2024-05-01/2024-11-05 ?/2024-03-10"},
      {"2024-03-10 desk read, 2024-11-05 train read, 2024-12-01 train want_to_read,",
       "want_to_read ?/2024-11-05 ?/2024-03-10"},
      // Begun once more before the first read was heard of, and given up.
      {"2024-03-10 desk read, 2024-03-11 train reading, 2024-03-12 sync, 2024-04-13 train abandoned,",
       "abandoned ?/2024-03-10"},
      {"2024-03-10 desk read, 2024-03-10 desk none, 2024-11-05 train read,", "read ?/2024-11-05"},
      {"2024-03-10 desk read, 2024-03-11 desk deleted, 2024-03-11 desk copy deleted, 2024-11-05 train read,",
       "read ?/2024-11-05 ?/2024-03-10"},
      {"2024-03-10 desk read, 2024-11-05 train read, 2024-11-06 desk deleted, 2024-11-07 train deleted,",
       "read ?/2024-11-05 ?/2024-03-10"},
  };
  for (const auto& each : cases) {
    for (const bool desk_is_first : {true, false}) {
      SCOPED_TRACE(std::string(each.steps) + (desk_is_first ? "" : " the train's is sent first"));
      ReadsApart reader;
      reader.live(each.steps);
      // Sends what the train still holds before the desk's changes, as the result may not depend
      // on who comes first.
      if (!desk_is_first) reader.train.pass();
      reader.sync();
      EXPECT_EQ(reader.reads(reader.desk), each.reads);
      EXPECT_EQ(reader.reads(reader.train), each.reads);
    }
  }
}

TEST(ReadsApart, AreKeptOfThreeComputersInWhateverOrderTheySendThem) {
  // The list has to start sorted, or next_permutation would not go through all six orders.
  std::vector<int> order{0, 1, 2};
  do {
    ReadsApart reader;
    Computer sofa{reader.service};
    Computer* const all[] = {&reader.desk, &reader.train, &sofa};
    // The sofa needs the book before it can mark it as read. Its clock is moved by hand, because
    // live moves those of the desk and the train.
    sofa.pass();
    sofa.clock.advance(std::chrono::days(400));
    features::mark_read_on(*sofa.accounts.current(), sofa.clock, reader.book, "2024-09-10");
    reader.live("2024-03-10 desk read, 2024-06-10 train read,");
    // This pass decides whose read enters the log first. The rounds after it bring the later ones
    // to those who passed too early; sync would leave the sofa out.
    for (const int next : order) all[next]->pass();
    for (int round = 0; round < 3; ++round)
      for (Computer* each : all) each->pass();
    for (Computer* each : all) EXPECT_EQ(reader.reads(*each), "read ?/2024-09-10 ?/2024-06-10 ?/2024-03-10");
  } while (std::ranges::next_permutation(order).found);
}

TEST(ReadsApart, AreKeptWhereTheBookIsMatchedBetweenThem) {
  ReadsApart reader(false);
  // Without a sync step the desk keeps this read to itself until the end.
  reader.live("2024-03-10 desk read,");
  reader.comes(core::sync::set_field("book", reader.book.text(), "catalog_link", reader.link));
  reader.train.pass();
  reader.live("2024-11-05 train read,");
  reader.train.pass();
  // With pages of one change the desk takes in the link and the train's read one by one, and the
  // state in between must not cost it its own read.
  reader.service.page_size = 1;
  reader.sync();
  EXPECT_EQ(reader.reads(reader.desk), "read ?/2024-11-05 ?/2024-03-10");
}

// A book with the same title and author takes over what the deleted one left, whether it comes as
// a book or as a shelved work. One by another author starts with none, and the old one stays on
// the board as a card that is not in the library.
TEST(ReadsOfADeletedBook, AreThoseOfTheSameBookThatComesAgain) {
  const struct {
    const char *title, *author, *cards;
    bool is_file = true;
  } cases[] = {
      {"A Diary", "Ada Ek", "A Diary read; "},
      {"A Diary", "Ada Ek", "A Diary read not here; ", false},
      {"A Diary", "Bo Berg", "A Diary read not here; A Diary none; "},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.cards);
    ReadsApart reader;
    service::Account& account = *reader.desk.accounts.current();
    features::delete_books(account, {{reader.book, reader.copy}});
    const Id first = reader.comes("A Diary", "Ada Ek");
    reader.live("2024-03-01 sync,");
    // What the next book has to inherit: a collection, a note and two reads, one finished on
    // 2023-02-01, the other begun here and finished just before the deletion.
    account.cache->record(core::sync::set_member({"book", first, {}}, "collections", "Summer", true));
    account.cache->record({core::sync::set_field("book", first.text(), "private_note", "Lovely")});
    features::mark_read_on(account, reader.desk.clock, first, "2023-02-01");
    features::set_reading_status(account, reader.desk.clock, first, model::Shelf::reading);
    reader.live("2024-03-10 sync,");
    features::set_reading_status(account, reader.desk.clock, first, model::Shelf::read);
    features::delete_books(account, {{first}});
    reader.live("2024-04-01 sync,");

    // Stays the id of the shelved work; a new book replaces it with its own.
    Id again = Id::random();
    if (each.is_file) {
      again = reader.comes(each.title, each.author);
    } else {
      const json::Value work = json::to_value(core::sync::work_snapshot(each.title, {each.author}));
      reader.comes(core::sync::set_field("shelved_work", again.text(), "work", work));
      reader.comes(core::sync::set_field("shelved_work", again.text(), "reading_status", "read"));
    }
    reader.sync();
    for (Computer* computer : {&reader.desk, &reader.train}) {
      std::string cards;
      for (const model::BoardColumn& column : features::reading_board(*computer->accounts.current(), {}))
        for (const model::BoardCard& card : column.cards)
          cards += card.title + ' ' + model::status_word(column.status) + (card.in_library ? "; " : " not here; ");
      EXPECT_EQ(cards, each.cards);
      // The rest is about inheriting. The std::string makes this compare text, not pointers.
      if (each.author != std::string("Ada Ek")) continue;
      const auto now = features::standing(*computer->accounts.current(), again);
      EXPECT_EQ(core::sync::text_of(now.own, "private_note"), "Lovely");
      EXPECT_EQ(core::sync::members(now.own, "collections"), std::vector<std::string>{"Summer"});
      // The sessions are asked for under the new id alone, so both reads have to be found there.
      EXPECT_EQ(core::sync::reads(computer->cache().reading_sessions({&again, 1}), now.reading).size(), 2u);
    }
  }
}

// The other copy takes the read over whether it was there at the deletion or came later and was
// already begun. Neither way may leave a second read.
TEST(ReadsOfADeletedBook, AreOnceThoseOfItsOtherCopy) {
  // The edits to the standing are worked out from how it was before the session, and are recorded
  // together with it in one call.
  const auto read = [](ReadsApart& reader, const Id& book, const char* start, const char* finish) {
    service::Account& account = *reader.desk.accounts.current();
    const core::sync::Standing before = features::standing(account, book);
    const model::ReadingSession session{Id::random(), before.work, "manual", book, start, finish};
    core::sync::Edits edits = core::sync::after_adding(session, before, {});
    edits.push_back(core::sync::create_session(session));
    account.cache->record(std::move(edits));
  };
  for (const bool is_there : {true, false}) {
    SCOPED_TRACE(is_there ? "there when the first is deleted" : "comes later, and is begun at once");
    ReadsApart reader;
    const Id first = reader.comes("A Diary", "Ada Ek");
    Id other = is_there ? reader.comes("A Diary", "Ada Ek") : Id();
    reader.live("2024-03-01 sync,");
    read(reader, first, "2024-01-01", "2024-02-01");
    features::delete_books(*reader.desk.accounts.current(), {{first}});
    reader.sync();
    if (!is_there) {
      other = reader.comes("A Diary", "Ada Ek");
      reader.comes(core::sync::set_field("book", other.text(), "reading_status", "reading"));
      reader.sync();
    }
    for (Computer* computer : {&reader.desk, &reader.train}) {
      const auto now = features::standing(*computer->accounts.current(), other);
      const auto reads = core::sync::reads(computer->cache().reading_sessions({&other, 1}), now.reading);
      ASSERT_EQ(reads.size(), 1u);
      EXPECT_EQ(reads[0].started_on, "2024-01-01");
    }
  }
}

// The sofa adds a read to a book whose deletion it has not pulled, then learns of the deletion and
// of the new copy in one pass. The others hear of the read afterwards, and it must not be added to
// the copy again by them.
TEST(ReadsOfADeletedBook, AreOnceThoseOfItsOtherCopyThoughTwoComputersHearOfThemAtOnce) {
  ReadsApart reader;
  Computer sofa{reader.service};
  const Id first = reader.comes("A Diary", "Ada Ek");
  reader.live("2024-03-01 sync,");
  sofa.pass();
  features::delete_books(*reader.desk.accounts.current(), {{first}});
  reader.desk.pass();
  features::mark_read_on(*sofa.accounts.current(), sofa.clock, first, "2022-05-01");  // it has not heard of that
  const Id again = reader.comes("A Diary", "Ada Ek");
  reader.comes(core::sync::set_field("book", again.text(), "reading_status", "reading"));
  sofa.pass();
  for (int round = 0; round < 3; ++round)
    for (Computer* each : {&reader.train, &reader.desk, &sofa}) each->pass();
  const auto now = features::standing(*sofa.accounts.current(), again);
  EXPECT_EQ(core::sync::reads(sofa.cache().reading_sessions({&again, 1}), now.reading).size(), 1u);
}

// The desk deletes the book before it has heard of a read. The train's read of 2024-01-25 and,
// where the sofa reads and deletes it too, the sofa's of 2024-02-14 make two entries for 2024. A
// read that two computers both carried over would show as one more.
TEST(ReadsOfADeletedBook, CountOnceThoughOthersDeletedItBeforeTheyHeardOfThem) {
  const struct {
    const char* name;
    bool is_matched, has_other_copy, is_read_twice;
  } cases[] = {
      {"a copy of a work", true, false, true},
      {"a book without a match", false, false, true},
      {"one of two like it", false, true, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    ReadsApart reader;
    Computer sofa{reader.service};
    const Id book = each.is_matched ? reader.book : reader.comes("A Diary", "Ada Ek");
    if (each.has_other_copy) reader.comes("A Diary", "Ada Ek");
    reader.live("2024-05-01 sync,");
    sofa.pass();
    sofa.clock.advance(std::chrono::days(400));
    features::mark_read_on(*reader.train.accounts.current(), reader.train.clock, book, "2024-01-25");
    if (each.is_read_twice) {
      features::mark_read_on(*sofa.accounts.current(), sofa.clock, book, "2024-02-14");
      features::delete_books(*sofa.accounts.current(), {{book}});
    }
    features::delete_books(*reader.desk.accounts.current(), {{book}});
    for (int round = 0; round < 4; ++round)
      for (Computer* computer : {&reader.desk, &reader.train, &sofa}) computer->pass();
    for (Computer* computer : {&reader.desk, &reader.train, &sofa}) {
      const auto year = features::reading_year(*computer->accounts.current(), 2024, *core::parse_day("2024-12-31"));
      EXPECT_EQ(year.finished.size(), each.is_read_twice ? 2u : 1u);
    }
  }
}

// The book has no work when it is read and deleted, so its read is left under the id that
// work_left_by gives for the book. Once the link comes the read belongs to the work, and the old
// id must have no status, or the read would stand in two places.
TEST(ReadsOfADeletedBook, AreThoseOfTheWorkThatItIsMatchedToTooLate) {
  ReadsApart reader(false);
  reader.live("2024-03-10 desk read, 2024-03-11 desk deleted,");
  reader.comes(core::sync::set_field("book", reader.book.text(), "catalog_link", reader.link));
  reader.sync();
  for (Computer* computer : {&reader.desk, &reader.train}) {
    EXPECT_EQ(reader.reads(*computer), "read ?/2024-03-10");
    const Id left = features::work_left_by(reader.book);
    EXPECT_FALSE(features::standing(*computer->accounts.current(), left).reading.status);
  }
}
