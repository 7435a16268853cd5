// Computers that only listen. Whatever their reader does elsewhere, and however they hear of it, they show the same and
// say nothing: what they learn changes nothing that was decided.
//
// QVL_PLAYS=100 plays as many games, QVL_SEED the same again.
#include <algorithm>
#include <random>

#include "core/api_client/catalog.h"
#include "core/base/files.h"
#include "core/cache/meta.h"
#include "core/features/sync/sync.h"
#include "core/interface/book_page.h"
#include "core/interface/community.h"
#include "core/interface/highlights.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "core/interface/undo.h"
#include "core/model/social/import_texts.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "tests/core/features/owed/facts.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"

namespace player {
namespace {

using core::Id;
using Day = std::optional<std::string>;

constexpr const char *titles[] = {"The Salt Road", "Winter Ferries"}, *works[] = {"Emma", "Persuasion"};

// One reader with two lasting computers, desk_ and train_, at one service. The edits come from
// dice_, so a seed gives the same game again. play holds computers that only listen against
// shown_; begin and go_on belong together, the second in a later Game in the same folder.
class Game {
 public:
  Game(const fs::path& folder, int day, unsigned seed) : dice_(seed), folder_(folder), world_(folder, day) {
    const auto serve_all = std::move(world_.service.door);
    world_.service.door = [this, serve_all](local::Visit& visit, const std::function<void()>& serve) {
      // With pages_left_ at 2, two pages pass and the third gets a 502. The count is then -1 and
      // goes on down, so later pages pass again.
      if (visit.path == "/v1/sync/ops" && pages_left_-- == 0) return visit.answer(502);
      // Nine MiB of blanks under a 200: an answer that holds no snapshot, so a new computer has to
      // read the log instead.
      if (visit.path == "/v1/sync/snapshot" && !has_snapshot_) return visit.answer(200, std::string(9 << 20, ' '));
      serve_all(visit, serve);
    };
    if (day > 0) return;  // it goes on
    desk_.get(desk_->social->saveProfile({"ann", "Ann"}));
    for (const char* title : titles) add(desk_, title);
    for (Computer* one : {&desk_, &train_, &desk_}) one->sync_later();
  }

  void play(int steps) {
    // asleep knows the library, edits a little and then hears nothing until the end; drowsy
    // listens now and then and makes no edit of its own.
    Computer asleep(world_, "asleep"), drowsy(world_, "drowsy");
    asleep.sync();
    for (int edits = pick(3) * 5; edits > 0; --edits) try_to_edit(asleep);
    for (Computer* one : {&asleep, &desk_, &train_, &asleep}) one->sync_later();
    listen(drowsy);
    for (; steps > 0; --steps) {
      world_.clock.advance(std::chrono::minutes(1 + pick(9)));
      Computer& here = pick(2) ? desk_ : train_;
      // Two steps in three edit and one syncs, so edits pile up on both computers and meet later.
      pick(3) ? try_to_edit(here) : here.sync();
      // About one step in six, and half of those break off after 0 to 4 pages; -1 lets all pages
      // through.
      if (pick(6) == 0) listen(drowsy, pick(2) ? pick(5) : -1);
    }
    for (int round = 0; round < 3; ++round)
      for (Computer* one : {&desk_, &train_}) one->sync_later();
    // What the desk shows now is what was decided. All that follow are held against it, so no edit
    // may come after this line.
    shown_ = facts_of(desk_);
    EXPECT_EQ(difference(shown_, facts_of(train_)), "") << "on the train";

    hear("asleep", asleep), hear("drowsy", drowsy);
    // Comes after the two old listeners, so that those who read from the start below meet a log
    // with gaps.
    compact_log();
    for (Computer* one : {&desk_, &train_}) {
      one->cache().set_meta(cache::meta::cursor, "a place that the service has forgotten");
      hear("the cursor is refused", *one);
    }
    for (const bool has_snapshot : {true, false})
      for (const bool breaks_off : {false, true}) {
        has_snapshot_ = has_snapshot;
        const std::string name = std::string("new, by the ") + (has_snapshot ? "snapshot" : "log") +
                                 (breaks_off ? ", which breaks off" : "");
        Computer next(world_, name);
        // Refuses a page after 1 to 9 of them, if there are so many; hear then has to complete
        // what was begun.
        if (breaks_off) listen(next, 1 + pick(9));
        hear(name, next);
        next.cache().set_meta(cache::meta::cursor, "gone");
        hear(name + ", then its cursor is refused", next);
      }
  }

  void begin() {
    const std::vector<model::BookSummary> books = desk_.cache().list_books();
    for (const model::BookSummary& book : books) {
      desk_.get(desk_->highlights->createHighlight({book.id, "Words of " + book.metadata.title}));
      desk_.get(desk_->reading->setReadingStatus(book.id, model::Shelf::read));
    }
    desk_.get(desk_->core->deleteBooks({books[0].id}));
    for (int edits = 8; edits > 0; --edits) desk_.sync_later(), try_to_edit(desk_);
    for (Computer* one : {&desk_, &train_, &desk_}) one->sync_later();
  }

  // The reader does something at the desk or on a new computer. Gives what all show in the end.
  Facts go_on(bool is_on_new_one) {
    Computer laptop(world_, "laptop");
    // Made and synced in both runs, even if the desk is used, so that the runs differ only in
    // where the edits are made.
    laptop.sync_later();
    Computer& here = is_on_new_one ? laptop : desk_;
    try_to_edit(here, true);
    for (int edits = pick(3); edits > 0; --edits) {
      world_.clock.advance(std::chrono::minutes(1));
      Computer& next = pick(2) ? here : train_;
      if (pick(2)) next.sync();
      try_to_edit(next);
    }
    // Each computer syncs in turn, for three rounds, so that an answer to what another said also
    // gets around.
    for (int round = 0; round < 3; ++round)
      for (Computer* one : {&here, &train_, &desk_, &laptop}) one->sync_later();
    Facts shown = facts_of(here);
    for (Computer* one : {&train_, &desk_, &laptop}) EXPECT_EQ(difference(shown, facts_of(*one)), "");
    add_service(here, shown);
    return shown;
  }

 private:
  unsigned pick(unsigned below) { return dice_() % below; }
  std::string day() { return "2025-0" + std::to_string(1 + pick(9)) + "-1" + std::to_string(pick(9)); }

  void add(Computer& here, const std::string& title) {
    const fs::path file = folder_ / (title + ".epub");
    core::write_file(file, local::sample::epub(title, "Ada Ek", {{"One", {"Words of " + title}}}));
    here.get(here->core->importFile(file, [](auto) {}));
  }

  // As by a suggestion that is confirmed.
  void match(Computer& here, const Id& book, const char* work) {
    const auto account = here.core.accounts.current();
    features::take_part(*account);
    here.core.api.send(api_client::link_book(book, local::sample::id_of("edition", work)),
                       here.core.session.fresh_credential(*account, {}), {});
  }

  void try_to_edit(Computer& here, bool by_service = false) {
    try {
      edit(here, by_service);
    } catch (const core::Failure&) {}  // as of a book that is unknown to the service yet
  }
  void edit(Computer& here, bool by_service) {  // it is asked, and writes into the library itself
    const std::vector<model::BookSummary> books = here.cache().list_books();
    // By the service, half the edits add a book and the rest are cases 7 to 9; otherwise one in
    // twelve adds and the rest draw from 0 to 11. An empty library can only be added to.
    if (books.empty() || pick(by_service ? 2 : 12) == 0) return add(here, titles[pick(2)]);
    const model::BookSummary& book = books[pick(books.size())];
    const Id id = book.id, work = book.work_id.value_or(id);
    switch (by_service ? 7 + pick(3) : pick(12)) {
      case 0: return here.get(here->reading->setReadingStatus(id, model::Shelf(pick(4))));
      case 1: return here.get(here->reading->setReadingStatus(id, {}));
      case 2: here.get(here->reading_sessions->addReadingSession(work, {}, day(), "", {})); return;
      case 3:
      case 4: {
        const auto reads = here.get(here->reading_sessions->workReads(work)).reads;
        if (!reads.empty())
          here.get(
              here->reading_sessions->removeReadingSession(work, reads[pick(reads.size())].session_id.value_or(Id())));
        return;
      }
      case 5:
        here.get(here->reading_sessions->setBookPrivateNote(
            id, pick(3) ? Day("note " + std::to_string(pick(1000)) + ".") : std::nullopt));
        return;
      case 6:
        here.get(here->reading_sessions->setWorkPrivateNote(local::sample::id_of("work", works[pick(2)]), day()));
        return;
      case 7:
      case 8: return match(here, id, works[pick(2)]);
      case 9: return pick(3) ? import(here, book.metadata.title) : here.get(here->book_page->unlinkBook(id));
      case 10:
        here.get(here->rate_read->setWorkShelf(local::sample::id_of("work", works[pick(2)]), model::Shelf(pick(4)), {},
                                               "2026-06-01"));
        return;
      default: here.get(here->core->deleteBooks({id}));
    }
  }

  // The service keeps only what stands.
  void compact_log() {
    // Of the set_field edits to one field of one entity, only that with the greatest stamp stays;
    // other kinds are untouched. With stamps a1, a2 and b1 for one name, b1 is left. The
    // parentheses around the second ->> are needed, as it binds as tightly as || and from the
    // left. The temporary table goes with the connection, which closes at the end of the
    // statement.
    core::Database(world_.folder / "service").script(R"(
CREATE TEMP TABLE fields AS SELECT seq, body ->> '$.entity_id' || (body ->> '$.field') AS name,
  (body ->> '$.hlc') || (body ->> '$.op_id') AS stamp FROM sync_ops WHERE body ->> '$.kind' = 'set_field';
DELETE FROM sync_ops WHERE seq IN (
  SELECT seq FROM fields WHERE stamp < (SELECT max(stamp) FROM fields newer WHERE newer.name = fields.name)))");
  }

  void import(Computer& here, const std::string& title) {
    const std::string csv = "title,author,shelf,date_read,note\n" + title + ",Ada Ek,read," + day() + ",lent to me\n" +
                            works[pick(2)] + ",Jane Austen,read," + day() + ",\n";
    const auto import =
        here.get(here->community->startImport(std::make_shared<const std::string>(csv), {}, model::Audience::private_));
    here.get(here->community->followImport(import.id, {}, [](auto) {}));
  }

  // Syncs, and says nothing.
  void listen(Computer& computer, int pages = -1) {
    const std::size_t before = world_.service.requests().size();
    pages_left_ = pages;
    // The sync may fail only where a break was asked for, with pages at 0 or more.
    try {
      computer.sync();
    } catch (const core::Failure&) { EXPECT_GE(pages, 0); }
    // The sync may have ended before the break came; what is left of the count would refuse a page
    // to a later sync.
    pages_left_ = -1;
    std::string sent;
    const auto requests = world_.service.requests();
    for (std::size_t i = before; i < requests.size(); ++i)
      if (requests[i].method != "GET" && !requests[i].path.ends_with("/artefacts"))  // asks for a cover
        sent += requests[i].method + " " + requests[i].path + "\n";
    EXPECT_EQ(sent, "");
  }

  // Checks both sides: that the computer comes to show what was decided, and, once the others have
  // synced too, that nothing it did has changed the desk. listen sees in each pass that it sends
  // nothing.
  void hear(const std::string& how, Computer& computer) {
    SCOPED_TRACE(how);
    for (int pass = 0; pass < 3; ++pass) world_.clock.advance(std::chrono::minutes(2)), listen(computer);
    EXPECT_EQ(difference(shown_, facts_of(computer)), "") << "it shows something else";
    {
      SCOPED_TRACE("the others hear of that");
      for (Computer* one : {&desk_, &train_}) listen(*one);
    }
    EXPECT_EQ(difference(shown_, facts_of(desk_)), "") << "it has changed something";
  }

  std::mt19937 dice_;
  // Read by the door while a sync runs. They stand before world_, whose door uses them, so they
  // outlive it.
  std::atomic<int> pages_left_ = -1;
  std::atomic<bool> has_snapshot_ = true;
  const fs::path folder_;
  World world_;
  // They stand after world_, in which they live, so they are made after it and gone before it. As
  // they are made they still meet the World's own door.
  Computer desk_{world_, "desk"}, train_{world_, "train"};
  Facts shown_;
};

}  // namespace

TEST(Listeners, ShowWhatWasDecidedElsewhereAndSayNothing) {
  const char* const plays = std::getenv("QVL_PLAYS");
  // Stops at the first game that fails, and the trace names its seed; with that as QVL_SEED it is
  // the first to be played.
  for (int game = 0; game < (plays ? std::atoi(plays) : 3) && !testing::Test::HasFailure(); ++game) {
    SCOPED_TRACE("QVL_SEED=" + std::to_string(support::seed() + game));
    const support::Folder folder;
    Game(folder.path, 0, support::seed() + game).play(30);
  }
}

TEST(Listeners, TakePartFromTheFirstThingThatTheirReaderDoes) {
  const char* const plays = std::getenv("QVL_PLAYS");
  for (int game = 0; game < (plays ? std::atoi(plays) : 3) && !testing::Test::HasFailure(); ++game) {
    const unsigned seed = support::seed() + game;
    SCOPED_TRACE("QVL_SEED=" + std::to_string(seed));
    const support::Folder folder;
    const fs::path world = folder / "world", kept = folder / "kept";
    fs::create_directory(world);
    // The Game ends with this line, which closes its computers before their files are copied.
    Game(world, 0, seed).begin();
    copy_disk(world, kept);
    const Facts at_the_desk = Game(world, 1, seed).go_on(false);
    fs::remove_all(world);
    // Back into the same path, and with the same seed, so both runs start alike and draw from the
    // same dice.
    copy_disk(kept, world);
    EXPECT_EQ(difference(at_the_desk, Game(world, 1, seed).go_on(true)), "") << "when done on the new computer";
  }
}

// As who opens a book from its folder, and signs in only then.
TEST(Listeners, KnowABookAgainThatIsAddedBeforeTheirFirstSync) {
  const support::Folder folder;
  World world(folder.path, 0);
  const fs::path file = folder / "A Diary.epub";
  core::write_file(file, local::sample::epub("A Diary", "Ada Ek", {{"One", {"Words"}}}));
  const auto add_to = [&](Computer& here) { return here.get(here->core->importFile(file, [](auto) {})).book_id; };
  Computer desk(world, "desk"), laptop(world, "laptop");
  const Id book = add_to(desk);
  desk.sync_later();
  desk.get(desk->reading->setReadingStatus(book, model::Shelf::read));
  desk.get(desk->core->deleteBooks({book}));
  desk.sync_later();
  // The laptop has not synced, so it cannot know that the same file was read and deleted at the
  // desk; the sync has to bring that to the new copy.
  const Id again = add_to(laptop);
  laptop.sync_later();
  EXPECT_TRUE(laptop->reading->isRead(again));
}

}  // namespace player
