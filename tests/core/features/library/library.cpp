/*
 * Tests reading the library and keeping it in step with the service: lists, searches, shelves,
 * cached files and background syncs. Books are put into the desk's cache, then asked for through
 * the client, and most answers are compared as one string of titles so that order and content are
 * checked together. The sync tests script the service and move a test clock by hand, so they have
 * to wait until the other side is ready before they let time pass.
 */
#include "core/features/library/library.h"

#include <latch>

#include "core/cache/salvage.h"
#include "core/interface/library.h"
#include "tests/core/features/desk.h"
#include "tests/support/scripted_server.h"

using namespace std::chrono_literals;
using core::Id;
using model::BrowseScope;
using model::GroupKey;

namespace {

// Each title is followed by a blank, the last one too, so "Emma " is one book and an empty string
// is none.
std::string titles(const std::vector<model::BookSummary>& books) {
  std::string titles;
  for (const model::BookSummary& book : books) titles += book.metadata.title + " ";
  return titles;
}

struct Library : testing::Test, support::Desk {
  interface::CoreClient& library = *clients.core;
};

}  // namespace

// A listener belongs to the library that was open when it was added. After another is opened it
// stays silent, and a new one has to be added.
TEST_F(Library, TellsOfEditsWhileItIsTheOneThatIsOpen) {
  const Id emma = add_book({{"title", "Emma"}});
  int heard = 0;
  const auto listening = library.onEdit([&](model::Edited) { ++heard; });
  get(library.setTag({emma}, "Bath", true));
  EXPECT_EQ(heard, 1);
  core.accounts.open(folder / "another", Id::random());
  get(clients.settings->setSettingChoice("theme", "ink"));
  EXPECT_EQ(heard, 1);
  const auto next = library.onEdit([&](model::Edited) { ++heard; });
  get(clients.settings->setSettingChoice("theme", "dark"));
  // 2 and not 3: the new listener heard the change, the old one did not.
  EXPECT_EQ(heard, 2);
}

TEST_F(Library, ShowsAPartOfItsBooks) {
  const json::Value::List austen{json::Value::Object{{"name", "Jane Austen"}}};
  const Id emma = add_book({{"title", "Emma"}, {"authors", austen}}), work = Id::random();
  const Id persuasion = add_book(
      {{"title", "Persuasion"}, {"authors", austen}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  add_book({{"title", "Middlemarch"}});
  // Emma has a status of its own. Persuasion has none but is linked to a work that has been read.
  cache().record({core::sync::set_field("book", emma.text(), "reading_status", "reading"),
                  core::sync::set_field("shelved_work", work.text(), "reading_status", "read")});

  const BrowseScope all, by_austen{BrowseScope::author, "Jane Austen"};
  EXPECT_EQ(titles(get(library.listBooks({.ascending = false}))), "Persuasion Middlemarch Emma ");
  // A query of blanks counts as no query, so all three books come back by title.
  EXPECT_EQ(titles(get(library.browse(all, " ", {}))), "Emma Middlemarch Persuasion ");
  // Finds a part inside a word, not just its beginning.
  EXPECT_EQ(titles(get(library.browse(all, "march", {}))), "Middlemarch ");
  EXPECT_EQ(titles(get(library.browse(by_austen, "", {}))), "Emma Persuasion ");
  // Scope and query must both hold: two books are by the author, and one of them has a title word
  // that begins with "per".
  EXPECT_EQ(titles(get(library.browse(by_austen, "title:per", {}))), "Persuasion ");
  EXPECT_EQ(get(library.authors()), (std::vector<model::Facet>{{"Jane Austen", 2}}));
  get(library.setCollection({emma}, "Bath", true));
  EXPECT_EQ(get(library.collections()), (std::vector<model::Facet>{{"Bath", 1}}));

  const auto grouped = get(library.browseGrouped(all, "", {}, GroupKey::reading_status));
  // Three books in three states: being read, read by way of the work, and without a status.
  ASSERT_EQ(grouped.groups.size(), 3);
  EXPECT_EQ(grouped.groups[0].books, std::vector{emma});
  EXPECT_EQ(grouped.groups[0].title, "Currently Reading");
  EXPECT_EQ(grouped.groups[1].books, std::vector{persuasion});  // the status of its work

  EXPECT_EQ(get(library.book(emma)).metadata.title, "Emma");
  const Id nowhere = Id::random();
  EXPECT_EQ(failure(library.book(nowhere)), "That book isn't in your library.");
}

TEST_F(Library, FindsNamesThatAreLongerThanAQueryMayBe) {
  // A reader can open an author or a series with such a name from a list, so the length limit for
  // queries must not get in the way.
  const std::string name(5'000, 'N');
  add_book({{"title", "Emma"},
            {"authors", json::Value::List{json::Value::Object{{"name", name}}}},
            {"series", json::Value::Object{{"name", name}}}});
  add_book({{"title", "Persuasion"}});
  for (const BrowseScope::Kind kind : {BrowseScope::author, BrowseScope::series}) {
    EXPECT_EQ(titles(get(library.browse({kind, name}, "", {}))), "Emma ");
    // The scope still combines with a typed query: "-emma" excludes the one book by that name, so
    // nothing is left.
    EXPECT_EQ(titles(get(library.browse({kind, name}, "-emma", {}))), "");
  }
  EXPECT_EQ(titles(get(library.browse({}, name, {}))), "Emma ");
  // In a query scope the text is read as a query, and an open bracket is an error.
  EXPECT_NE(failure(library.browse({BrowseScope::query, "(emma"}, "", {})), "");
}

// Words such as "not", "and" and "or" may be part of a title. Typed text that fits a title as
// plain words finds it, in any order.
TEST_F(Library, FindsTitlesThatReadAsQueries) {
  for (const char* title : {"Do Not Disturb", "Do It", "And Then There Were None"}) add_book({{"title", title}});
  // No title holds do, not and it together, so "do not it" works as a query: with "do" but without
  // "it", which leaves Do Not Disturb. "it or none" likewise finds both books that fit either
  // side.
  const std::pair<const char*, const char*> cases[] = {{"do not disturb", "Do Not Disturb "},
                                                       {"do not", "Do Not Disturb "},
                                                       {"none and then", "And Then There Were None "},
                                                       {"and then none", "And Then There Were None "},
                                                       {"do not it", "Do Not Disturb "},
                                                       {"it or none", "And Then There Were None Do It "}};
  for (const auto& [typed, found] : cases) EXPECT_EQ(titles(get(library.browse({}, typed, {}))), found) << typed;
}

TEST_F(Library, KeepsASearchAsAShelf) {
  add_book({{"title", "Emma"}});
  add_book({{"title", "Middlemarch"}});
  EXPECT_EQ(failure(library.createShelf("   ", "title:emma", {})), "name: Give the shelf a name.");
  // The open quote makes the query unreadable, so the shelf is refused when it is saved, not when
  // it is opened.
  EXPECT_NE(failure(library.createShelf("Broken", "\"emma", {})), "");
  const Id shelf = get(library.createShelf(" Emmas ", "title:emma", {})).id;
  EXPECT_EQ(titles(get(library.shelfBooks(shelf))), "Emma ");
  EXPECT_EQ(failure(library.updateShelf(shelf, "", "title:middle", {})), "name: Give the shelf a name.");
  get(library.updateShelf(shelf, "Others", "title:middle", {}));
  // A shelf keeps the query and not its results, so changing the query changes the books on it.
  EXPECT_EQ(titles(get(library.shelfBooks(shelf))), "Middlemarch ");
  EXPECT_EQ(get(library.shelves()).at(0).name, "Others");
  get(library.deleteShelf(shelf));
  EXPECT_EQ(get(library.shelves()).size(), 0);
}

// Both blobs are stored without an owner, so the link is the hash in the book's blake3 field. When
// that file is gone the answer must be none, and never the older one.
TEST_F(Library, FindsTheFileThatTheBookHasNow) {
  const auto old_file = cache().put_blob("old", cache::BlobKind::original, {});
  const auto file = cache().put_blob("new", cache::BlobKind::original, {});
  const Id book = add_book({{"title", "Emma"}, {"blake3", file.hash.text()}});
  const Id without = add_book({{"title", "Emma"}});
  service::Account& account = *core.accounts.current();
  EXPECT_EQ(features::cached_file(account, book), cache().blob_path(file.hash));
  EXPECT_EQ(features::cached_file(account, without), std::nullopt);
  cache().remove_blob(file.hash);
  EXPECT_EQ(features::cached_file(account, book), std::nullopt);
}

TEST_F(Library, ABackgroundSyncEndsWhenItsTimeIsUp) {
  cache().record({core::sync::set_field("book", Id::random().text(), "title", "Emma")});
  // Opens once the request has reached the service, which then holds it until the client hangs up.
  // So the sync can end only by running out of time.
  std::latch asked(1);
  service.answer_next("POST", "/v1/sync/ops", [&](support::Visit& visit) {
    asked.count_down();
    visit.wait_until_closed();
  });
  std::optional<core::Result<interface::SyncReport>> done;
  // Started and not awaited with get, because this thread still has to move the clock.
  library.backgroundSync(1500ms).start(std::make_shared<::core::Caller>(loop), [&](auto result) { done = result; });
  asked.wait();
  // The request being under way doesn't mean that the time limit is being waited for yet. Moving
  // the clock before that would leave the sync hanging.
  clock.await_waiter(1500ms);
  clock.advance(1500ms);
  loop.until([&] { return done.has_value(); });
  // Running out of time is no failure: the report says that one edit is still pending. The next
  // sync pushes it.
  EXPECT_EQ(get(*done), (interface::SyncReport{.pending = 1}));

  EXPECT_EQ(get(library.backgroundSync(1500ms)).pushed, 1);
  EXPECT_EQ(get(library.pendingSummary()).queued, 0);
}

TEST_F(Library, KeepsItsFilesWhileTheyCanNotBeFetchedAgain) {
  const core::BlobHash file = cache().put_blob("Emma", cache::BlobKind::original, {}).hash;
  // More than there is room for, and used just now.
  core::Database(cache::database_in(core.accounts.current()->folder))
      .run("INSERT INTO blobs(hash, kind, size, last_access) VALUES (?, 'original', 3000000000, 1 << 40)",
           std::string(64, 'a'));
  // Enough time passes that the file no longer counts as just used, unlike the large entry above.
  clock.advance(48h);
  // With the service away the sync fails, and nothing may be removed to make room, since it
  // couldn't be fetched again. Once the service is back, the same call clears the file.
  service.go_away();
  EXPECT_NE(failure(library.backgroundSync(1min)), "");
  EXPECT_TRUE(cache().blob(file));
  service.come_back();
  get(library.backgroundSync(1min));
  EXPECT_FALSE(cache().blob(file));
}

TEST_F(Library, SendsRefusedEditsAgainWhenAsked) {
  model::SyncOp edit = core::sync::set_field("book", Id::random().text(), "title", "Emma");
  // The id is set by hand because park needs it to name the edit.
  edit.op_id = Id::random();
  cache().record({edit});
  cache().park(edit.op_id, "refused");
  // Nothing queued, one edit parked, and the reason for the refusal. A parked edit stays out of
  // later syncs until retryParked puts it back in the queue.
  EXPECT_EQ(get(library.pendingSummary()), (model::PendingSummary{0, 1, "refused"}));
  EXPECT_EQ(get(library.retryParked()), 1);
  EXPECT_EQ(get(library.sync([](model::Progress) {})).pushed, 1);
}
