/*
 * Drives the reader's own shelves through the client interfaces on one desk, then through the
 * feature functions on two computers that sync. A shelf exists because it is stored or because a
 * book or work names it, and many checks turn on that difference. The fixture condenses the list
 * of shelves to one line of text and counts queued edits, which shows whether a call wrote
 * anything. The last test keeps its own model of the shelves beside the real ones and compares
 * them after each synced change.
 */
#include "core/features/reading/shelves.h"

#include <map>
#include <random>
#include <set>

#include "core/interface/library.h"
#include "core/interface/shelves.h"
#include "core/interface/undo.h"
#include "tests/core/features/desk.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/seed.h"

using core::Id;
using model::Audience;
using model::MyShelf;
using Names = std::vector<std::string>;

namespace {

struct CustomShelves : testing::Test, support::Desk {
  std::uint32_t edits() const { return core.accounts.current()->cache->pending_summary().queued; }

  // As they are listed: "Sea 2, Sky 0"
  std::string listed() {
    std::string text;
    for (const MyShelf& shelf : get(shelves.customShelves()))
      text += (text.empty() ? "" : ", ") + shelf.name + " " + std::to_string(shelf.count);
    return text;
  }

  // Each copy gets an edition of its own, so two copies of one work share nothing but the work id.
  Id add_copy(const Id& work, const char* title) {
    return add_book(
        {{"title", title},
         {"catalog_link",
          json::Value::Object{
              {"edition_id", Id::random().text()}, {"work_id", work.text()}, {"method", "user"}, {"confidence", 1}}}});
  }

  // The bases are constructed before these members, so the clients of the desk exist when the
  // references are bound.
  interface::CoreClient& library = *clients.core;
  interface::CustomShelvesClient& shelves = *clients.custom_shelves;
};

}  // namespace

TEST_F(CustomShelves, AreThoseThatAreStoredAndThoseThatSomethingNames) {
  const Id work = Id::random(), alone = Id::random();
  const Id copy = add_copy(work, "Emma"), second = add_copy(work, "Emma"), other = add_book({{"title", "Persuasion"}});
  get(library.setCollection({copy, second, other}, "b", true));
  get(library.setCollection({other}, "a", true));
  // The work itself is put on the shelf although it has two copies there; this must not count a
  // third time.
  cache().record({core::sync::add_to_set("shelved_work", work.text(), "collections", "b")});
  get(shelves.setWorkCustomShelf(alone, "A", true, " Middlemarch ", {"George Eliot"}));
  get(shelves.createCustomShelf(" later ", {}, {}));
  get(shelves.createCustomShelf("first", Audience::public_, "Read these"));
  get(shelves.updateCustomShelf("later", {.position = 2.0}));
  get(shelves.updateCustomShelf("first", {.position = 1.0}));
  // Shelves with a position come first, in its order, and the rest follow by name. The count is of
  // works: on b the two copies of Emma make one and Persuasion the other, which gives 2.
  EXPECT_EQ(listed(), "first 0, later 0, A 1, a 1, b 2");

  const auto all = get(shelves.customShelves());
  EXPECT_EQ(all[0].description, "Read these");
  // Nobody stored b, so apart from its name and count its fields have their default values.
  EXPECT_EQ(all[4], (MyShelf{.name = "b", .count = 2}));
  EXPECT_EQ(get(shelves.customShelfWorks("A")),
            (std::vector<model::MyShelfWork>{{alone, "Middlemarch", {"George Eliot"}, {}, {"A"}}}));
  // A work with copies shows up through its books, so it is not listed again among the works
  // without one.
  EXPECT_TRUE(get(shelves.customShelfWorks("b")).empty());
}

TEST_F(CustomShelves, SayWhatIsWrongWithTheForm) {
  get(shelves.createCustomShelf("Sea", {}, {}));
  // Taken after the one call that should write; everything below has to leave the number as it is.
  const std::uint32_t before = edits();
  EXPECT_EQ(failure(shelves.createCustomShelf(" Sea ", {}, {})), "name: You already have a shelf with that name.");
  EXPECT_EQ(failure(shelves.createCustomShelf(" ", {}, {})), "name: Name can't be empty.");
  EXPECT_EQ(failure(shelves.createCustomShelf("Sky", {}, "a\tb")),
            "description: Keep the description under 2000 characters, on plain lines.");
  // Creating a shelf trims the new name, but finding one to change takes the name exactly as
  // given, spaces and case included.
  EXPECT_EQ(failure(shelves.updateCustomShelf(" Sea ", {})), "That shelf doesn't exist.");
  EXPECT_EQ(failure(shelves.deleteCustomShelf("sea")), "That shelf doesn't exist.");
  EXPECT_EQ(failure(shelves.setWorkCustomShelf(Id::random(), std::string(201, 'x'), true, "Emma", {})),
            "name: Name is too long.");
  get(shelves.updateCustomShelf("Sea", {.name = "Sea", .audience = Audience::private_, .clear_position = true}));
  // Neither the refused forms nor an update to the values that a shelf already has may queue an
  // edit.
  EXPECT_EQ(edits(), before);
}

// Two names stand for four stored entities here, since each was made on two devices. Renaming Sea
// to Sky has to leave one entity and move the books over, also a book that is hidden at that
// moment.
TEST_F(CustomShelves, BecomeOneWhenTheyGetOneName) {
  const Id both = add_book({{"title", "Emma"}}), one = add_book({{"title", "Persuasion"}});
  const MyShelf sky = get(shelves.createCustomShelf("Sky", {}, "Blue"));
  get(shelves.createCustomShelf("Sea", Audience::public_, {}));
  // Another device made the same shelf while offline.
  cache().record({core::sync::set_field("collection", Id::random().text(), "name", "Sea"),
                  core::sync::set_field("collection", Id::at(0).text(), "name", "Sky")});
  get(library.setCollection({both, one}, "Sea", true));
  get(library.setCollection({both}, "Sky", true));

  // Its deletion may be taken back after that.
  cache().set_books_hidden({{one}}, true);
  // While it is hidden, Persuasion is on Sea only. If the rename passed over hidden books, it
  // would come back on the old name and the list below would show two shelves.
  const MyShelf merged = get(shelves.updateCustomShelf("Sea", {.name = "Sky", .audience = Audience::followers}));
  cache().set_books_hidden({{one}}, false);
  EXPECT_EQ(merged.audience, Audience::followers);
  // The entity that remains is not the one this device made for Sky, so an id from before a merge
  // can't be relied on.
  EXPECT_NE(merged.id, sky.id);
  EXPECT_EQ(listed(), "Sky 2");
  EXPECT_EQ(cache().collection_entities().size(), 1);
  // The answer is the number of books taken off the shelf, here Emma and Persuasion.
  EXPECT_EQ(get(shelves.deleteCustomShelf("Sky")), 2);
  EXPECT_EQ(listed(), "");
}

TEST_F(CustomShelves, AreSeenByAllWhoSeeOneOfTheirEntitiesAndByNobodyElse) {
  using enum Audience;
  // Entities of one name show the widest of their audiences: private_ with public_ gives public_.
  // When a rename joins two shelves, the narrower one wins: Diary shown as public_ and renamed to
  // Private ends as private_. An audience given in the change itself goes before both.
  const struct {
    const char* name;
    Audience mine, theirs;  // of the entities that two devices have made
    Audience shown;
    model::ShelfSettings change;
    Audience after;
  } cases[] = {
      {"a description", private_, public_, public_, {.description = "Read these"}, public_},
      {"an audience", private_, public_, public_, {.audience = private_}, private_},
      {"becomes one with a public shelf", private_, private_, private_, {.name = "Public"}, private_},
      {"becomes one with it by the reader's choice",
       private_,
       private_,
       private_,
       {.name = "Public", .audience = followers},
       followers},
      {"becomes one with a private shelf", public_, followers, public_, {.name = "Private"}, private_},
  };
  for (const auto& [name, mine, theirs, shown, change, after] : cases) {
    SCOPED_TRACE(name);
    // Each case starts without shelves, because a rename in the case before may have left merged
    // ones.
    for (const MyShelf& shelf : get(shelves.customShelves())) get(shelves.deleteCustomShelf(shelf.name));
    get(shelves.createCustomShelf("Public", public_, {}));
    get(shelves.createCustomShelf("Private", private_, {}));
    get(shelves.createCustomShelf("Diary", mine, {}));
    const std::string other = Id::random().text();
    // A second entity with the same name and another id, as a device would make that had not heard
    // of the first.
    cache().record({core::sync::set_field("collection", other, "name", "Diary"),
                    core::sync::set_field("collection", other, "audience", json::to_value(theirs))});
    // None has a position, so they are sorted by name and Diary stands before Private and Public.
    EXPECT_EQ(get(shelves.customShelves())[0].audience, shown);
    EXPECT_EQ(get(shelves.updateCustomShelf("Diary", change)).audience, after);
  }
}

TEST_F(CustomShelves, AreOthersInAnotherCase) {
  const Id emma = add_book({{"title", "Emma"}}), persuasion = add_book({{"title", "Persuasion"}});
  get(library.setCollection({emma}, "Summer", true));
  get(library.setCollection({persuasion}, "summer", true));
  EXPECT_EQ(listed(), "Summer 1, summer 1");
  // The scope is matched with its case, so Emma on Summer stays out.
  const auto grouped =
      get(library.browseGrouped({model::BrowseScope::collection, "summer"}, "", {}, model::GroupKey::collection));
  EXPECT_EQ(grouped.books, std::vector{get(library.book(persuasion))});
  EXPECT_EQ(get(library.browseGrouped({}, "", {}, model::GroupKey::collection)).groups.size(), 2);
}

TEST_F(CustomShelves, HoldAWorkOnItsCopyOrOnItself) {
  const Id work = Id::random();
  EXPECT_EQ(get(shelves.setWorkCustomShelf(work, "Sea", true, "Emma", {})), Names{"Sea"});
  const std::uint32_t before = edits();
  EXPECT_EQ(before, 2);
  const Id copy = add_copy(work, "Emma");
  get(shelves.setWorkCustomShelf(work, "Sea", true, "Emma", {}));
  // The work was on the shelf before it had a copy, and the new copy counts as being there, so
  // saying it again queues nothing.
  EXPECT_EQ(edits(), before);
  EXPECT_EQ(get(shelves.setWorkCustomShelf(work, "Sky", true, "Emma", {})), (Names{"Sea", "Sky"}));
  EXPECT_EQ(get(library.book(copy)).collections, (Names{"Sea", "Sky"}));
  // A typed query ignores case, unlike the name of a shelf.
  EXPECT_EQ(get(library.queryBooks("collection=sea", {})).size(), 1);

  // Taking the copy off must also take off what the work itself had recorded earlier, or Sea would
  // still be listed with 1.
  const std::uint64_t toast = get(clients.undo->removeFromCollectionUndoable({copy}, "Sea", false)).id;
  EXPECT_EQ(listed(), "Sky 1");
  get(clients.undo->undo(toast));
  EXPECT_EQ(listed(), "Sea 1, Sky 1");
  EXPECT_EQ(get(shelves.setWorkCustomShelf(work, "Sea", false, "", {})), Names{"Sky"});
  EXPECT_EQ(get(shelves.workCustomShelves(work)), Names{"Sky"});
  // Sea was never stored, so it is gone from the list with the last work on it.
  EXPECT_EQ(listed(), "Sky 1");
}

TEST_F(CustomShelves, HoldEachCopyOfAWork) {
  const Id work = Id::random();
  get(shelves.setWorkCustomShelf(work, "Sea", true, "Emma", {}));
  // Both copies come after the work was shelved, and both take over its shelf.
  const Id paper = add_copy(work, "Emma"), scan = add_copy(work, "Emma, a scan");
  const auto on_sea = [&] {
    std::set<Id> ids;
    for (const auto& book : get(library.browse({model::BrowseScope::collection, "Sea"}, "", {}))) ids.insert(book.id);
    return ids;
  };
  const std::uint64_t toast = get(clients.undo->removeFromCollectionUndoable({paper}, "Sea", false)).id;
  EXPECT_EQ(on_sea(), std::set{scan});
  // The work stays on the shelf as long as one of its copies does.
  EXPECT_EQ(get(shelves.workCustomShelves(work)), Names{"Sea"});
  get(clients.undo->undo(toast));
  EXPECT_EQ(on_sea(), (std::set{paper, scan}));
  // Taking the work off, in contrast to one copy, takes off all its copies.
  EXPECT_TRUE(get(shelves.setWorkCustomShelf(work, "Sea", false, "", {})).empty());
  EXPECT_TRUE(on_sea().empty());
}

// Two devices change the same shelves, in turn or without knowing of each other.
TEST(CustomShelvesOfTwoDevices, Agree) {
  std::mt19937 random(support::seed());
  support::SyncService service;
  support::Computer computers[2]{support::Computer(service), support::Computer(service)};
  const Id works[] = {Id::random(), Id::random(), Id::random()};
  // Only four names, a to d, so that creating and renaming often meet a shelf that exists.
  const auto name = [&] { return std::string(1, static_cast<char>('a' + random() % 4)); };
  const auto state = [&](support::Computer& computer) {
    std::map<std::string, std::set<Id>> shelves;
    const service::Account& account = *computer.accounts.current();
    // The lookup in the map below makes an entry also for a shelf without works, so empty shelves
    // are part of the state. The count shown with a shelf is checked against its works on the way.
    for (const MyShelf& shelf : features::custom_shelves(account)) {
      for (const auto& work : features::custom_shelf_works(account, shelf.name))
        shelves[shelf.name].insert(work.work_id);
      EXPECT_EQ(shelves[shelf.name].size(), shelf.count);
    }
    return shelves;
  };

  // What the shelves should be, kept by plain rules beside the real ones.
  std::map<std::string, std::set<Id>> expected;
  const auto change = [&](support::Computer& computer) {
    computer.clock.advance(std::chrono::milliseconds(1));
    service::Account& account = *computer.accounts.current();
    const std::string shelf = name(), other = name();
    try {
      switch (random() % 6) {
        case 0:
          // The real call comes first in each case: when it throws, the model is left untouched,
          // as the shelves should be.
          features::create_custom_shelf(account, computer.clock, shelf, {}, {});
          expected[shelf];
          break;
        case 1: {
          features::update_custom_shelf(account, computer.clock, shelf, {.name = other});
          // The works are moved out and the old name erased before the new one is looked up, so
          // this also holds when both names are the same: the shelf is erased and made again with
          // its works.
          std::set<Id> moved = std::move(expected[shelf]);
          expected.erase(shelf);
          expected[other].merge(moved);
          break;
        }
        case 2:
          features::delete_custom_shelf(account, shelf);
          expected.erase(shelf);
          break;
        default: {
          const Id& work = works[random() % std::size(works)];
          // Two times in three the work is put on, so that shelves fill up faster than they empty.
          const bool present = random() % 3 > 0;
          features::set_work_custom_shelf(account, work, shelf, present, "Emma", {});
          // Taking a work off a shelf that does not exist must not create one in the model, hence
          // the check before the lookup.
          if (present)
            expected[shelf].insert(work);
          else if (expected.contains(shelf))
            expected[shelf].erase(work);
        }
      }
    } catch (const core::Failure&) {}  // no such shelf, or there is one
  };

  // In this part a computer syncs before and after its change, so it always acts on the latest
  // state and the model can say exactly what must come out.
  for (int i = 0; i < 60; ++i) {
    support::Computer& computer = computers[random() % 2];
    computer.pass();
    change(computer);
    computer.pass();
    // A shelf that nobody stored goes with the last work on it.
    const auto now = state(computer);
    std::erase_if(expected, [&](const auto& shelf) { return shelf.second.empty() && !now.contains(shelf.first); });
    ASSERT_EQ(now, expected);
  }
  // Now up to eight changes pile up without a sync. The model can't tell which of them should win,
  // so only the agreement of the two computers is checked.
  for (int i = 0; i < 10; ++i) {
    for (int left = 8; left > 0; --left) change(computers[random() % 2]);
    // The first pass sends the changes of computer 0, the second brings them to computer 1 and
    // sends its own, and the third brings those back to computer 0.
    for (const int turn : {0, 1, 0}) computers[turn].pass();
    ASSERT_EQ(state(computers[0]), state(computers[1]));
  }
}
