/*
 * Checks what the cache answers about reading: the log of events, the reading fields of books,
 * works, shelves and their counts, and sessions. Most tests apply operations as from another
 * device, then compare the answers with a plain calculation over single entities, or with rows
 * seen through a second connection. The fixture gives one book, one work and rising stamps. The
 * last test goes the other way: it makes local edits from random input and wants each of them to
 * be recorded.
 */
#include <algorithm>
#include <random>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/reading/board.h"
#include "core/sync/edits.h"
#include "core/sync/locator.h"
#include "core/sync/reading.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/cache/library.h"
#include "tests/support/seed.h"

using core::Id;
using core::sync::create;
using core::sync::delete_entity;
using core::sync::set_field;
using support::Library;
using support::remote;

namespace {

struct Reading : testing::Test {
  Library library;
  cache::Cache& cache = library.cache;
  const Id book = Id::random(), work = Id::random();

  // Each operation gets a stamp one millisecond after the one before, also across calls, so what
  // stands later in the list is the newer edit. The first has 1'001.
  void apply(std::vector<model::SyncOp> ops) {
    for (model::SyncOp& op : ops) op = remote(std::move(op), ++ms);
    cache.apply_remote(ops, "c");
  }
  static model::ReadingProgress progress(double percent, std::string at) {
    model::ReadingProgress progress;
    progress.percent = percent;
    progress.source = "kobo";
    progress.updated_at = std::move(at);
    return progress;
  }
  std::uint64_t ms = 1'000;
};

}  // namespace

TEST_F(Reading, TheLogHoldsWholeEventsTheNewestFirst) {
  const Id first = Id::random(), second = Id::random(), broken = Id::random(), other = Id::random();
  const auto event = [&](const Id& book, const char* at) { return core::sync::progress_event(book, progress(42, at)); };
  // A field that arrives before its event was created makes a row, but one that is not live.
  apply({set_field("reading_event", first.text(), "kind", "progress")});
  EXPECT_EQ(library.rows("SELECT live FROM reading_events"), "0\n");
  apply({create("reading_event", first.text(), event(book, "2026-05-01T10:00:00Z")),
         create("reading_event", second.text(), event(book, "2026-05-02T10:00:00Z")),
         create("reading_event", broken.text(), event(book, "some day")),
         create("reading_event", other.text(), event(work, "2026-05-02T10:00:00Z"))});
  const model::ReadingEvent newest{second.text(), book.text(), "2026-05-02T10:00:00Z", "progress", "kobo", 42};
  // Two of four: "some day" is no time, and the last event belongs to another id.
  EXPECT_EQ(cache.reading_events(book).size(), 2u);
  EXPECT_EQ(cache.reading_events(book).front(), newest);
  EXPECT_EQ(library.rows("SELECT doc FROM reading_events WHERE id = '" + second.text() + "'"),
            json::encode(newest) + "\n");

  apply({delete_entity("reading_event", second.text())});
  EXPECT_EQ(cache.reading_events(book).size(), 1u);
  // The row stays with its time and is only no longer live: the 0 in front of the year is `live`.
  EXPECT_EQ(library.rows("SELECT live || at FROM reading_events WHERE deleted"), "02026-05-02T10:00:00Z\n");
  // A document that cannot be read is left out; it must not make the whole log fail.
  library.file.run("UPDATE reading_events SET doc = '{' WHERE id = ?", first.text());
  EXPECT_EQ(cache.reading_events(book).size(), 0u);
}

TEST_F(Reading, TheFieldsAboutReadingAreThoseOfEachBook) {
  std::vector<model::SyncOp> ops;
  // Title, reading and metadata do not belong to the answer. "reading" is here because its name
  // begins like those that do.
  const char* const fields[] = {"edition",    "finished_at", "private_note", "read_edition", "reading_progress_manual",
                                "shelved_on", "started_at",  "title",        "reading",      "reading_status",
                                "metadata"};
  std::mt19937 random(support::seed());
  std::vector<Id> books;
  for (int i = 0; i < 40; ++i) {
    books.push_back(Id::random());
    for (const char* field : fields)
      if (random() % 3 == 0)
        ops.push_back(set_field("book", books.back().text(), field, static_cast<int>(random() % 9)));
  }
  // Stands last and so has the newest stamp of this book.
  ops.push_back(delete_entity("book", books[0].text()));
  apply(ops);
  cache.set_books_hidden({{books[1]}}, true);

  // The answer comes in the order of the ids.
  std::ranges::sort(books);
  cache::Cache::Entities expected;
  for (const Id& id : books) {
    // Asks for one book at a time; reading_fields has to find the same in a single call. A book
    // without a state is left out.
    auto state = cache.book_entity(id);
    if (!state) continue;
    std::erase_if(state->fields, [](const auto& field) {
      return field.first == "title" || field.first == "reading" || field.first == "metadata";
    });
    // A book that has only the three other fields does not appear at all.
    if (!state->fields.empty()) expected.emplace_back(id, *state);
  }
  // Guards against a comparison of nearly empty lists. Eight fields count, each set in one of
  // three cases, so only about 4 books in 100 have none.
  EXPECT_GT(expected.size(), 30u);
  EXPECT_EQ(cache.reading_fields(), expected);
}

TEST_F(Reading, WorksAndShelvesAreThereUntilTheyAreDeleted) {
  const Id gone = Id::random();
  // The work and the collection share one id on purpose: the kind has to keep them apart.
  apply({set_field("shelved_work", work.text(), "reading_status", "read"),
         core::sync::add_to_set("shelved_work", work.text(), "collections", "Sea"),
         set_field("collection", work.text(), "name", "Sea"), set_field("collection", gone.text(), "name", "Wind"),
         delete_entity("collection", gone.text()), delete_entity("shelved_work", gone.text()),
         set_field("settings", std::string(core::sync::settings_id), "theme", "dark")});
  EXPECT_EQ(core::sync::members(*cache.shelved_work(work), "collections"), std::vector<std::string>{"Sea"});
  EXPECT_EQ(cache.shelved_work(gone), std::nullopt);
  // The id of a book, under which no work was ever shelved.
  EXPECT_EQ(cache.shelved_work(book), std::nullopt);
  EXPECT_EQ(cache.shelved_works(), (cache::Cache::Entities{{work, *cache.shelved_work(work)}}));
  ASSERT_EQ(cache.collection_entities().size(), 1u);
  EXPECT_EQ(core::sync::text_of(cache.collection_entities()[0].second, "name"), "Sea");
  EXPECT_EQ(core::sync::text_of(cache.settings_state(), "theme"), "dark");
}

TEST_F(Reading, AShelfCountsEachOfItsWorksOnce) {
  std::mt19937 random(support::seed());
  // "sea" and "Sea" are two shelves, as names count with their case.
  const std::vector<std::string> names{"sea", "Sea", "sky"};
  std::vector<Id> works, books;
  const auto match = [](const Id& book, const Id& work) {
    return set_field("book", book.text(), "catalog_link", json::Value::Object{{"work_id", work.text()}});
  };
  for (int i = 0; i < 8; ++i) works.push_back(Id::random());
  std::vector<model::SyncOp> ops;
  for (int i = 0; i < 120; ++i) {
    const std::string id = books.emplace_back(Id::random()).text();
    ops.push_back(create("book", id, json::Value::Object{{"title", "Emma"}}));
    // A quarter of the books have no work. The others share the first six, so works 6 and 7 have
    // no copies yet.
    if (random() % 4) ops.push_back(match(books.back(), works[random() % 6]));
    for (const std::string& name : names)
      if (random() % 3 == 0) ops.push_back(core::sync::add_to_set("book", id, "collections", name));
    if (i % 9 == 0) ops.push_back(delete_entity("book", id));
  }
  // Works 3 to 6 stay on sea, Sea, sky and sea in turn; work 7 was on Sea and is deleted.
  for (int i = 3; i < 8; ++i) {  // some with copies, some without
    ops.push_back(core::sync::add_to_set("shelved_work", works[i].text(), "collections", names[i % 3]));
    if (i == 7) ops.push_back(delete_entity("shelved_work", works[i].text()));
  }
  apply(ops);
  // Two books change their work after the shelves were filled: one to a work on a shelf, one to
  // the deleted work.
  apply({match(books[3], works[4]), match(books[4], works[7])});
  // Takes one work off its shelves by local edits, after which its copies must no longer show what
  // they had from it.
  const auto removed = cache.shelved_works().front();
  for (const std::string& name : core::sync::members(removed.second, "collections"))
    cache.record(core::sync::set_member({"shelved_work", removed.first, removed.second}, "collections", name, false));

  // What a work holds, all its copies show.
  std::map<std::string, std::vector<Id>> on_shelf;
  for (const model::BookSummary& book : cache.list_books()) {
    const auto work = book.work_id ? cache.shelved_work(*book.work_id) : std::nullopt;
    EXPECT_EQ(book.collections,
              core::sync::merged_collections(cache.entity_state(book.id.text()), work.value_or(model::EntityState())));
    for (const std::string& name : book.collections) on_shelf[name].push_back(book.id);
  }
  // on_shelf was gathered before these two were hidden and is compared afterwards, so
  // books_on_shelf has to give hidden books too. The counts are compared with the list as it is
  // now.
  cache.set_books_hidden({{books[1], books[2]}}, true);
  std::map<std::string, std::set<Id>> members;
  for (const model::BookSummary& book : cache.list_books())
    for (const std::string& name : book.collections) members[name].insert(book.work_id.value_or(book.id));
  // Works without any copy count as well. The set takes in those already found through a copy only
  // once.
  for (const auto& [id, state] : cache.shelved_works())
    for (const std::string& name : core::sync::members(state, "collections")) members[name].insert(id);
  std::map<std::string, std::uint32_t> counts;
  for (const auto& [name, ids] : members) counts[name] = static_cast<std::uint32_t>(ids.size());
  EXPECT_EQ(counts.size(), 3u);
  // Without copies on the shelf, a count of books would pass as a count of works.
  EXPECT_LT(counts["sea"], on_shelf["sea"].size());  // copies of one work
  EXPECT_EQ(cache.shelf_counts(), counts);
  for (const std::string& name : names) {
    std::ranges::sort(on_shelf[name]);
    EXPECT_EQ(cache.books_on_shelf(name), on_shelf[name]);
  }
}

TEST_F(Reading, SessionsAreFoundByTheirWorks) {
  const auto session = [](const Id& work, std::optional<std::string> finished) {
    return model::ReadingSession{Id::random(), work, "manual", {}, {}, std::move(finished)};
  };
  const Id other = Id::random();
  const model::ReadingSession march = session(work, "2026-03-01"), may = session(other, "2026-05-01"),
                              going_on = session(work, {}), deleted = session(work, "2026-04-01"),
                              foreign = session(book, "2026-06-01");
  // Recorded in another order than that of their last days, so the order of the answers must come
  // from sorting.
  for (const auto& one : {going_on, march, may, deleted, foreign}) cache.record({core::sync::create_session(one)});
  // The deletion is stamped 1'001 ms, long before the clock time at which the session was
  // recorded, and holds all the same.
  apply({delete_entity("reading_session", deleted.id.text()),
         set_field("reading_session", Id::random().text(), "work_id", work.text())});  // never created
  using List = std::vector<model::ReadingSession>;
  // The latest finish comes first, and a session that is still going on comes last.
  EXPECT_EQ(cache.all_reading_sessions(), (List{foreign, may, march, going_on}));
  // The work is asked for twice, but its sessions come once.
  EXPECT_EQ(cache.reading_sessions({{work, other, work}}), (List{may, march, going_on}));
  EXPECT_EQ(cache.reading_sessions({}), List());
}

// Whatever the user types and wherever the clock jumps to: an edit that was made can be recorded.
TEST_F(Reading, EveryEditThatIsMadeIsRecorded) {
  std::mt19937 random(support::seed());
  const auto pick = [&](unsigned below) { return static_cast<std::uint32_t>(random() % below); };
  // Has fewer than `longest` characters and may be empty. The second kind also draws the numbers
  // of surrogates, which are no characters; the third is mostly control characters.
  const auto word = [&](unsigned longest) {
    std::string text;
    const unsigned kind = pick(3);  // mostly ASCII, from all of Unicode, or much that JSON escapes
    for (auto left = pick(longest); left-- > 0;)
      core::append(text, kind == 0 ? ' ' + pick(95) : kind == 1 ? pick(0x11'0000) : pick(40));
    return text;
  };
  const auto time = [&] { return core::utc_text(library.clock.unix_ms() / 1000); };
  std::vector<std::string> names{"Sea"};
  unsigned recorded = 0;
  for (int round = 0; round < 200; ++round) {
    // Jumps by -1'000 to 999 hours. The cast has to come before the subtraction, which would wrap
    // around in unsigned numbers.
    library.clock.advance(std::chrono::hours(static_cast<int>(pick(2'000)) - 1'000));
    using namespace core::sync;
    const model::EntityState book_state = cache.book_entity(book).value_or(model::EntityState());
    const auto work_state = cache.shelved_work(work);
    const model::EntityState any_work = work_state.value_or(model::EntityState());
    // The reading of a book takes in what was said about its work, so the edits below start from
    // both.
    model::EntityState together = book_state;
    add_said(together, any_work);
    const Entity in_library{"book", book, book_state}, shelved{"shelved_work", work, any_work};
    const auto status = model::reading_columns()[pick(5)].status;
    const model::BookReading reading = read_reading(together);
    // Drawn before a new name may join the list, so a rename can meet a different name or the same
    // one. "Sea" keeps the list from being empty.
    const std::string name = names[pick(names.size())];
    if (const auto cleaned = clean_element(word(230))) names.push_back(*cleaned);

    Edits edits;
    switch (pick(10)) {
      case 0: edits = set_status(book, reading, status, time()); break;
      case 1:
        edits = mark_read_on(book, reading, core::day_text(core::local_day(library.clock.unix_ms())), time());
        break;
      case 2: edits = {set_progress(book, manual_progress(pick(101), time()))}; break;
      case 3: edits = set_work_status(work, work_state, status, {}, {}, time()); break;
      case 4: {
        // Up to 19 authors with the same long name. A title of which nothing is left makes no
        // edit.
        const auto snapshot = work_snapshot(word(600), std::vector(pick(20), word(600)));
        if (!snapshot.title.empty()) edits = set_work_status(work, work_state, status, {}, snapshot, time());
        break;
      }
      case 5: edits = set_member(pick(2) ? in_library : shelved, "collections", name, pick(2)); break;
      case 6: edits = rename_member(in_library, "collections", name, names.back()); break;
      // The id of the book serves as that of a collection, which starts out empty here.
      case 7: edits = change_collection(book, {}, {.name = name, .position = 1.5}); break;
      case 8: {
        model::Locator locator;
        locator.href = word(600);
        locator.text = {word(99), word(99), word(99)};
        // From 0 to 1, with both ends possible: 99 / 99.0 is exactly 1.
        locator.total = pick(100) / 99.0;
        edits = {set_progress(book, reader_progress(locator, reader_source(cache.replica_id()), time()))};
        edits.push_back(
            create("reading_event", Id::random().text(), progress_event(book, progress(pick(101), time()))));
        break;
      }
      case 9: {
        // Up to 10'099 characters. A note that is refused leaves the edits empty.
        const auto note = clean_note(word(10'100));
        if (note) edits = {set_field("book", book.text(), "private_note", *note)};
      }
    }
    recorded += edits.size();
    // Empty edits are recorded too and must not throw either.
    ASSERT_NO_THROW(cache.record(edits)) << round << ' ' << json::encode(edits.at(0));
  }
  EXPECT_EQ(cache.pending_summary().queued, recorded);
}
