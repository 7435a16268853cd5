/*
 * Checks that deletions, status moves and removals can be taken back, and that they become final
 * when they aren't. An undoable call returns a toast, whose id goes to undo() or commitUndo(); a
 * newer toast supersedes the one before, and commitAllUndo() settles whatever is still open.
 * Deleted books and highlights are at first only hidden, and the deletion joins the queue of edits
 * when it is committed. The tests watch both sides: library() for what the reader sees, edits()
 * for what is queued. Another device is played by ops applied straight to the cache.
 */
#include "core/interface/undo.h"

#include <chrono>
#include <functional>

#include "core/base/sqlite.h"
#include "core/interface/highlights.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/shelves.h"
#include "core/sync/edits.h"
#include "tests/core/features/desk.h"

using core::Id;
using model::UndoToast;
using namespace std::chrono_literals;

namespace {

struct Undo : testing::Test, support::Desk {
  // All that the reader sees, as text.
  std::string library() {
    // The text serves only for comparing before and after, so whatever is added here must come out
    // the same for the same data.
    std::string all;
    for (const model::BookSummary& book : get(clients.core->listBooks({}))) {
      all += book.metadata.title + '\n';
      // Each list ends its own line, even an empty one, so a name that moved from the tags to the
      // collections would change the text.
      for (const auto* names : {&book.metadata.tags, &book.collections}) {
        for (const std::string& name : *names) all += " #" + name;
        all += '\n';
      }
      const auto reading = get(clients.reading->bookReading(book.id));
      all += status_word(reading.status) + ' ';
      // A missing date leaves a "-", so a lost date can't pass unnoticed.
      for (const auto& time : {reading.started_at, reading.finished_at}) all += time.value_or("-") + ' ';
      for (const auto& item : get(clients.reading->readingTimeline(book.id))) all += item.at + item.label;
    }
    for (const model::BoardColumn& column : get(clients.reading->readingBoard(model::BoardSort::title)))
      for (const model::BoardCard& card : column.cards) all += card.title + status_word(column.status);
    if (work)
      for (const model::WorkRead& read : get(clients.reading_sessions->workReads(work)).reads)
        all += read.started_on.value_or("-") + read.finished_on.value_or("-");
    // Encoding the whole highlight lets every encoded field take part in the comparison.
    for (const model::Highlight& highlight : get(clients.highlights->highlights({}))) all += json::encode(highlight);
    for (const model::SmartShelf& shelf : get(clients.core->shelves())) all += '\n' + shelf.name + shelf.query;
    return all;
  }
  // Counts changes waiting to be sent. A deletion that can still be undone isn't among them.
  std::uint32_t edits() { return cache().pending_summary().queued; }
  // Also false for a book that is merely hidden by a deletion not yet committed.
  bool has(const Id& book) { return clients.core->book(book).has_value(); }

  interface::UndoClient& client = *clients.undo;
  Id work;  // on a reading shelf, without a copy
};

}  // namespace

// All rows work on the same library, so each relies on the undo of the one before having restored
// it fully.
TEST_F(Undo, BringsBackEveryFieldMembershipAndDate) {
  const Id emma = add_book({{"title", "Emma"}}), persuasion = add_book({{"title", "Persuasion"}}),
           sanditon = add_book({{"title", "Sanditon"}});
  get(clients.core->replaceTags(emma, {"Novel", "Regency"}));
  get(clients.core->setCollection({emma, persuasion}, "Austen", true));
  get(clients.reading->setReadingStatus(emma, model::Shelf::reading));
  // Ten days lie between start and finish, so mixing up the two dates would show.
  clock.advance(240h);
  get(clients.reading->markAsRead(emma));
  get(clients.reading->setReadingStatus(persuasion, model::Shelf::reading));
  const Id quote = get(clients.highlights->createHighlight({emma, "Handsome, clever, and rich", "Her"})).id;
  const Id shelf = get(clients.core->createShelf("Novels", "tag:novel", {})).id;
  // No book is added for this id. Its title comes with the reading session, and the toasts below
  // name it by that.
  work = Id::random();
  get(clients.reading_sessions->addReadingSession(work, "2023-01-02", "2023-02-03", "Ulysses", {}));
  // Today is now later than every date stored so far, so an undo that wrote the current date
  // instead of the old one would be noticed.
  clock.advance(240h);

  // The actions are functions because each must run inside the loop, after the text before it was
  // taken. The counts in the messages are of books really affected: of the four ids in the second
  // row one is unknown and Emma stands there twice, which makes 2; Sanditon isn't in “Austen”, so
  // three ids give 2 again. The tag is matched without regard to case.
  const struct {
    std::string message;
    std::function<UndoToast()> act;
  } cases[] = {
      {"Deleted “Emma”", [&] { return get(client.deleteBooksUndoable({emma}, false)); }},
      {"Deleted 2 books", [&] { return get(client.deleteBooksUndoable({emma, Id::random(), emma, sanditon}, false)); }},
      {"Highlight deleted", [&] { return get(client.deleteHighlightUndoable(quote, false)); }},
      {"Moved “Emma” to Currently Reading",
       [&] { return *get(client.setReadingStatusUndoable(emma, model::Shelf::reading, false)); }},
      {"Moved “Persuasion” to Read",
       [&] { return *get(client.setReadingStatusUndoable(persuasion, model::Shelf::read, false)); }},
      {"Removed “Emma” from Read", [&] { return *get(client.setReadingStatusUndoable(emma, {}, false)); }},
      {"Moved “Ulysses” to Currently Reading",
       [&] { return *get(client.setReadingStatusUndoable(work, model::Shelf::reading, false)); }},
      {"Removed “Ulysses” from Read", [&] { return *get(client.setReadingStatusUndoable(work, {}, false)); }},
      {"Removed 2 books from “Austen”",
       [&] { return get(client.removeFromCollectionUndoable({emma, persuasion, sanditon}, "Austen", false)); }},
      {"Removed tag “novel”", [&] { return get(client.removeTagUndoable(emma, "novel", false)); }},
      {"Deleted shelf “Novels”", [&] { return get(client.deleteShelfUndoable(shelf, false)); }},
  };
  for (const auto& [message, act] : cases) {
    SCOPED_TRACE(message);
    const std::string before = library();
    const UndoToast toast = act();
    EXPECT_EQ(toast.message, message);
    // Without a visible change the comparison after the undo would prove nothing.
    EXPECT_NE(library(), before);
    clock.advance(2s);
    // Two seconds have passed and the window is still 4 s: it is the full length, not the time
    // left.
    EXPECT_EQ(client.currentUndo()->window, 4s);
    EXPECT_EQ(get(client.undo(toast.id)), toast.action);
    EXPECT_EQ(library(), before);
    // A toast can be used once; a second undo does nothing and isn't an error.
    EXPECT_EQ(get(client.undo(toast.id)), std::nullopt);
    EXPECT_EQ(client.currentUndo(), std::nullopt);
  }
  // Emma is back on Read by now, so there is nothing to move and no toast.
  EXPECT_EQ(get(client.setReadingStatusUndoable(emma, model::Shelf::read, false)), std::nullopt);
  // An unknown id among others was passed over above, but when no book is left the call fails.
  EXPECT_EQ(failure(client.deleteBooksUndoable({Id::random()}, false)), "That book is no longer in your library.");
  EXPECT_EQ(failure(client.deleteShelfUndoable(Id::random(), false)), "That shelf is gone.");
  EXPECT_EQ(client.currentUndo(), std::nullopt);
}

// The toast is made under the old name and undone under the new one, so the undo has to follow the
// shelf and not its name.
TEST_F(Undo, PutsABookBackOnItsShelfThoughThatHasAnotherNameByNow) {
  const Id emma = add_book({{"title", "Emma"}});
  get(clients.custom_shelves->createCustomShelf("Austen", {}, {}));
  get(clients.core->setCollection({emma}, "Austen", true));
  const UndoToast toast = get(client.removeFromCollectionUndoable({emma}, "Austen", false));
  get(clients.custom_shelves->updateCustomShelf("Austen", {.name = "Regency"}));
  get(client.undo(toast.id));
  EXPECT_EQ(get(clients.core->book(emma)).collections, std::vector<std::string>{"Regency"});
}

TEST_F(Undo, LeavesTheReadBeforeThoughAnotherDeviceHasChangedTheStatusMeanwhile) {
  const Id emma = add_book({{"title", "Emma"}});
  get(clients.reading->markAsRead(emma));
  clock.advance(240h);
  const UndoToast toast = *get(client.setReadingStatusUndoable(emma, model::Shelf::reading, false));
  model::SyncOp elsewhere = core::sync::set_field("book", emma.text(), "reading_status", model::Shelf::abandoned);
  elsewhere.op_id = Id::random();
  // One millisecond ahead of the local clock, so this change counts as newer than the move above
  // and its status must survive the undo.
  elsewhere.hlc = model::Hlc{clock.unix_ms() + 1, 0, "other"}.text();
  cache().apply_remote({&elsewhere, 1}, "");
  get(client.undo(toast.id));
  EXPECT_EQ(get(clients.reading->bookReading(emma)).status, model::Shelf::abandoned);
  // Exactly one read is left: the finished one isn't dropped, nor does a second stay beside it.
  EXPECT_EQ(get(clients.reading_sessions->workReads(emma)).reads.size(), 1u);
}

TEST_F(Undo, OnlyTheNewestCanBeTakenBackAndTheOthersAreMadeFinal) {
  const Id emma = add_book({{"title", "Emma"}}), persuasion = add_book({{"title", "Persuasion"}});
  // The highlight belongs to no book, so deleting Emma can't touch it.
  const Id quote = get(clients.highlights->createHighlight({{}, "Handsome, clever, and rich", {}})).id;
  const std::uint32_t before = edits();

  const UndoToast first = get(client.deleteBooksUndoable({emma}, false));
  const UndoToast second = get(client.deleteHighlightUndoable(quote, true));
  EXPECT_EQ(second.superseded, std::vector{first.id});
  // The last argument, true here, gives 15 s instead of 4 s.
  EXPECT_EQ(second.window, 15s);
  // Being superseded ends the chance to undo but doesn't commit: Emma stays hidden and no edit is
  // queued until someone commits.
  EXPECT_EQ(get(client.undo(first.id)), std::nullopt);
  EXPECT_FALSE(has(emma));
  EXPECT_EQ(edits(), before);  // nothing is deleted yet

  EXPECT_EQ(get(client.commitUndo(first.id)), (model::UndoCommit{first.action, {}}));
  // Committing again finds nothing to do and gives an empty result, so no second edit is queued.
  EXPECT_EQ(get(client.commitUndo(first.id)), model::UndoCommit());
  EXPECT_EQ(edits(), before + 1);
  const UndoToast third = get(client.deleteBooksUndoable({persuasion}, false));
  EXPECT_TRUE(get(client.commitAllUndo()).empty());
  // One edit came from commitUndo(), two from commitAllUndo() for the highlight and Persuasion.
  EXPECT_EQ(edits(), before + 3);
  EXPECT_EQ(get(client.undo(third.id)), std::nullopt);
  // Nothing is left hidden that a later unhide could bring back.
  EXPECT_EQ(cache().unhide_all(), 0);
}

TEST_F(Undo, WhatAnotherDeviceHasDeletedMeanwhileIsNoFailure) {
  const Id emma = add_book({{"title", "Emma"}});
  const Id quote = get(clients.highlights->createHighlight({{}, "Handsome, clever, and rich", {}})).id;
  get(client.deleteBooksUndoable({emma}, false));
  get(client.deleteHighlightUndoable(quote, false));
  std::vector<model::SyncOp> ops{core::sync::delete_entity("book", emma.text()),
                                 core::sync::delete_entity("highlight", quote.text())};
  // The stamps are later than the local deletions, as if the other device had acted while the
  // toasts were open.
  for (model::SyncOp& op : ops) {
    op.op_id = Id::random();
    op.hlc = model::Hlc{clock.unix_ms() + 1, 0, "other"}.text();
  }
  cache().apply_remote(ops, "");
  EXPECT_TRUE(get(client.commitAllUndo()).empty());
  EXPECT_FALSE(has(emma));
}

TEST_F(Undo, ADeletionThatFailsIsToldAndTheBookIsBack) {
  const Id emma = add_book({{"title", "Emma"}}), persuasion = add_book({{"title", "Persuasion"}});
  get(client.deleteBooksUndoable({emma}, false));
  get(client.deleteBooksUndoable({persuasion}, false));
  // The trigger makes every insert into the queue of edits fail, for the cache's own connection
  // too, since it is part of the database. It has to come after the books are added, which itself
  // queues edits.
  core::Database(core.accounts.current()->folder / "library.sqlite3")
      .script("CREATE TRIGGER full BEFORE INSERT ON pending_ops BEGIN SELECT RAISE(ABORT, 'full'); END");
  const auto failures = get(client.commitAllUndo());
  // The first failure doesn't keep the second deletion from being tried and reported.
  ASSERT_EQ(failures.size(), 2);
  EXPECT_EQ(failures[0].message, "Couldn't delete the book. Something went wrong on our side. It's back as it was.");
  EXPECT_TRUE(has(emma) && has(persuasion));
}

// However the account is left, what was deleted there stays deleted, and nowhere else.
TEST_F(Undo, LeavingAnAccountMakesItsDeletionsFinal) {
  // The second way of leaving signs in with this token, so the service must know it beforehand.
  service.accept_token("other", "other@example.org");
  const struct {
    const char* name;
    std::function<void()> leave;
  } ways[] = {
      {"sign-out", [&] { get(clients.core->signOut()); }},
      {"another reader",
       [&] { core.session.adopt({"other", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {}); }},
      {"quitting", [&] { core.finish(); }},
  };
  for (const auto& [name, leave] : ways) {
    SCOPED_TRACE(name);
    // The way before may have left this account, so each round signs in anew.
    core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    // Held on to, because cache() and edits() follow the current account and this one must be
    // asked after it was left.
    const auto account = core.accounts.current();
    const Id book = add_book({{"title", "Emma"}}), other = add_book({{"title", "Persuasion"}});
    const std::uint32_t before = edits();
    get(client.deleteBooksUndoable({book}, false));
    // Supersedes the first deletion, so leaving has to commit one that is superseded and one that
    // is current.
    const UndoToast toast = get(client.deleteBooksUndoable({other}, false));
    leave();
    EXPECT_EQ(account->cache->pending_summary().queued, before + 2);
    EXPECT_EQ(account->cache->unhide_all(), 0);
    // Quitting keeps the account current, so there is no other one to look at.
    if (core.accounts.current() == account) continue;
    // The deletions went to the account they were made in, not to the one that is current now.
    EXPECT_EQ(edits(), 0);
    EXPECT_EQ(get(client.undo(toast.id)), std::nullopt);
  }
}
