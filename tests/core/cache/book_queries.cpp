/*
 * Checks what the cache answers about its books: lists in their orders, facets with counts,
 * searches, single books, and the effect of hiding. Books go in as remote operations, and the
 * answers are turned into lines of text so that they can be compared with each other or with the
 * rows of a plain SQL statement. Random books test the fast statements against simple ones, and
 * small libraries made by hand fix the rules for case, accents, name order and rank. The last test
 * reads while another thread writes.
 */
#include <atomic>
#include <random>
#include <thread>

#include "core/cache/book_rows.h"
#include "core/cache/error.h"
#include "core/sync/state.h"
#include "tests/core/cache/random_books.h"
#include "tests/support/seed.h"

using core::Id;
using core::sync::add_to_set;
using core::sync::delete_entity;
using core::sync::remove_from_set;
using core::sync::set_field;
using model::Facet;
using support::Library;
using support::now;
using support::remote;
using Facets = std::vector<Facet>;

namespace {

// first also sorts before second by id, which the test of hidden books needs when it reads rows in
// the order of ids.
const Id first = Id::parse(support::id), second = Id::parse("0190a0b1-0000-7000-8000-000000000002");

model::SyncOp book(const Id& id, const json::Value::Object& metadata) {
  return remote(set_field("book", id.text(), "metadata", metadata), now);
}

// One id to a line, the form in which library.rows gives a column, so that the two compare
// directly.
std::string ids(const std::vector<model::BookSummary>& books) {
  std::string text;
  for (const model::BookSummary& book : books) text += book.id.text() + "\n";
  return text;
}

std::string lines(const Facets& facets) {
  std::string text;
  for (const Facet& facet : facets) text += facet.name + "|" + std::to_string(facet.count) + "\n";
  return text;
}

}  // namespace

// The plain statements say what is meant; those of the program are made to be fast.
TEST(BookQueries, ListsAndFacetsEqualThePlainStatements) {
  Library library;
  support::RandomBooks books(library, support::seed());
  // Each key with the columns that decide it, the most important first. For authors there are
  // three tries: a sort name that another row gives for the same name, if this row has none of its
  // own; then one worked out from the name; then author_sort as it is. An empty result becomes
  // NULL and so goes to the end.
  const std::pair<model::SortKey, std::vector<std::string>> orders[] = {
      {model::SortKey::title, {"sort_title"}},
      {model::SortKey::author,
       {"nullif(coalesce((SELECT folded(lower(min(o.sort))) FROM book_authors a JOIN book_authors o USING (name_fold) "
        "WHERE a.book_id = books.id AND a.position = 0 AND a.sort = a.name AND o.sort NOT IN (o.name, '')), "
        "(SELECT folded(lower(author_to_sort_by(name))) FROM book_authors WHERE book_id = books.id AND position = 0 "
        "AND sort = name), author_sort), '')",
        "sort_title"}},
      {model::SortKey::series, {"folded(series_fold)", "series_index", "sort_title"}},
      {model::SortKey::added, {"created_hlc"}},
      {model::SortKey::published, {"published_fold", "sort_title"}},
      {model::SortKey::modified, {"modified_hlc"}},
  };
  for (const auto& [key, columns] : orders) {
    for (const std::string way : {" ASC", " DESC"}) {
      std::string order;
      // SQLite puts NULL first when ascending. Sorting by "IS NULL" before the column puts unknown
      // values last in both directions. The id ends the order, so that equal books have a fixed
      // place too.
      for (const std::string& column : columns) order += column + " IS NULL, " + column + way + ", ";
      const std::string all = "SELECT id FROM books WHERE deleted = 0 ORDER BY " + order + "id" + way;
      const model::BookSort sort{key, way == " ASC"};
      EXPECT_EQ(ids(library.cache.list_books(sort)), library.rows(all)) << all;
      // A limited list must be the beginning of the full one, also where the limit cuts between
      // equal books.
      EXPECT_EQ(ids(library.cache.list_books(sort, 7)), library.rows(all + " LIMIT 7"));
    }
  }
  for (const std::string set : {"tags", "genres", "collections"}) {
    // Spellings that differ in case are one facet, shown by the smallest of them. A book that has
    // two of the spellings is counted once.
    EXPECT_EQ(lines(library.cache.set_facets(set)),
              library.rows("SELECT min(s.element) || '|' || count(DISTINCT s.book_id) FROM book_sets s JOIN books b ON "
                           "b.id = s.book_id AND b.deleted = 0 WHERE s.field = '" +
                           set + "' GROUP BY s.element_fold ORDER BY folded(s.element_fold), s.element_fold"));
  }
  for (const std::string& work : books.works) {
    std::string shown, copies;
    for (const auto& book : library.cache.list_books())
      if (book.work_id == Id::parse(work)) shown += book.id.text() + "\n";
    // copies also gives hidden copies, which list_books leaves out; without them both must agree,
    // down to the order.
    for (const cache::Copy& copy : library.cache.copies(Id::parse(work)))
      if (!copy.is_hidden) copies += copy.book.text() + "\n";
    EXPECT_EQ(copies, shown);
  }
}

TEST(BookQueries, NamesThatDifferInCaseAreOne) {
  Library library;
  // The first book has the same author in two spellings and the second has a third. Their sort
  // names differ as well, and one is Cyrillic.
  const json::Value::List ann{json::Value::Object{{"name", "Ann Lee"}, {"sort", "Lee, Ann"}},
                              json::Value::Object{{"name", "ANN LEE"}}};
  const json::Value::List others{json::Value::Object{{"name", "ann lee"}, {"sort", "ян"}},
                                 json::Value::Object{{"name", "Я"}},
                                 json::Value::Object{{"name", "Bo"}, {"sort", "Ян"}}};
  library.cache.apply_remote(
      {{book(first, {{"title", "A"}, {"authors", ann}, {"series", json::Value::Object{{"name", "Sea"}}}}),
        book(second, {{"title", "B"}, {"authors", others}, {"series", json::Value::Object{{"name", "SEA"}}}}),
        remote(add_to_set("book", first.text(), "tags", "Fantasy"), now),
        remote(add_to_set("book", first.text(), "tags", "fantasy"), now),
        remote(add_to_set("book", second.text(), "tags", "fantasy"), now)}},
      "c");
  // Counts are of books, so three spellings in two books give 2. Capitals come first in byte
  // order, hence "ANN LEE" and "SEA" are shown. The smallest sort name places an author: "Lee,
  // Ann" goes before the Cyrillic names and "Я" before Bo's "Ян".
  EXPECT_EQ(library.cache.authors(), (Facets{{"ANN LEE", 2}, {"Я", 1}, {"Bo", 1}}));
  EXPECT_EQ(library.cache.series(), (Facets{{"SEA", 2}}));
  EXPECT_EQ(library.cache.set_facets("Genres"), (Facets{{"Fantasy", 2}}));  // an unknown name: the tags
}

// Readers type without accents, and look for "Éluard" between "Eliot" and "Emerson".
TEST(BookQueries, AccentsNeitherHideBooksNorMoveThem) {
  Library library;
  const auto add = [&](const char* title, const char* author, const char* series) {
    const core::Id id = core::Id::random();
    library.cache.apply_remote({{book(id, {{"title", title},
                                           {"authors", json::Value::List{json::Value::Object{{"name", author}}}},
                                           {"series", json::Value::Object{{"name", series}}}}),
                                 remote(add_to_set("book", id.text(), "tags", series), now)}},
                               "c");
    // With its line end, so that the expected lists can be put together with a plus.
    return id.text() + "\n";
  };
  // Ł, ı and ß are not letters with a separable accent in Unicode, so taking accents off is not
  // enough for them. Sorted by bytes, "Élan", "Çelik" and "Ünal" would all come after "Zola".
  const std::string z = add("Zola", "Zoë", "zen"), e = add("Élan", "Łukasz", "Ünal"),
                    m = add("Mitte", "Çelik", "Straße"), i = add("Işık", "Béla", "bar");
  const auto ordered = [&](model::SortKey key) { return ids(library.cache.list_books({key})); };
  EXPECT_EQ(ordered(model::SortKey::title), e + i + m + z);
  EXPECT_EQ(ordered(model::SortKey::author), i + m + e + z);
  EXPECT_EQ(ordered(model::SortKey::series), i + m + e + z);
  const Facets authors{{"Béla", 1}, {"Çelik", 1}, {"Łukasz", 1}, {"Zoë", 1}};
  const Facets series{{"bar", 1}, {"Straße", 1}, {"Ünal", 1}, {"zen", 1}};
  EXPECT_EQ(library.cache.authors(), authors);
  EXPECT_EQ(library.cache.series(), series);
  EXPECT_EQ(library.cache.set_facets("tags"), series);
  // Plain words and "author:" ignore the accent, but "author=" asks for the exact name and finds
  // nothing for "celik".
  const std::pair<const char*, std::string> cases[] = {
      {"elan", e}, {"lukasz", e}, {"strasse", m}, {"isik", i}, {"ZOE", z}, {"author:celik", m}, {"author=celik", ""}};
  for (const auto& [typed, found] : cases) EXPECT_EQ(ids(library.cache.query_books(typed, {})), found) << typed;
  EXPECT_EQ(ids(library.cache.search("lukasz  ela", 5)), e);
  EXPECT_EQ(ids(library.cache.search("strasse")), m);
}

TEST(BookQueries, AuthorsStandByTheirFamilyNamesAndTheirBooksTogether) {
  Library library;
  const auto add = [&](const char* title, json::Value::Object author) {
    const core::Id id = core::Id::random();
    library.cache.apply_remote({{book(id, {{"title", title}, {"authors", json::Value::List{std::move(author)}}})}},
                               "c");
    return id.text() + "\n";
  };
  // Only the book "Travail" gives a sort name for Zola, and it serves "Nana" too, so both stand
  // under Z, ordered by title. Berg has none anywhere and is placed by the one worked out from his
  // name. By first names, Emil would come before Zygmunt.
  const std::string plain = add("Nana", {{"name", "Emil Zola"}}), other = add("Emma", {{"name", "Zygmunt Berg"}}),
                    sorted = add("Travail", {{"name", "Emil Zola"}, {"sort", "Zola, Emil"}});
  EXPECT_EQ(ids(library.cache.list_books({model::SortKey::author})), other + plain + sorted);
  EXPECT_EQ(library.cache.authors(), (Facets{{"Zygmunt Berg", 1}, {"Emil Zola", 2}}));
}

TEST(BookQueries, SearchFindsAWordWithinALineWithoutSpaces) {
  Library library;
  // The word stands at the end of one title and at the start of the other, with no blank to mark
  // it. Looking for beginnings of words alone would find just one.
  library.cache.apply_remote({{book(first, {{"title", "海辺のカフカ"}}), book(second, {{"title", "カフカ全集"}})}},
                             "c");
  EXPECT_EQ(library.cache.search("カフカ").size(), 2u);
  EXPECT_EQ(library.cache.search("全集　カフカ").size(), 1u);  // the blank of a Japanese keyboard

  // One name with a plain blank, a wide blank and none. Whichever is typed, all three books must
  // be found, by both ways of searching.
  const char* const names[] = {"夏目 漱石", "夏目　漱石", "夏目漱石"};
  for (const char* name : names) {
    const json::Value::List authors{json::Value::Object{{"name", name}}};
    library.cache.apply_remote({{book(core::Id::random(), {{"title", "草枕"}, {"authors", authors}})}}, "c");
  }
  for (const char* name : names) {
    EXPECT_EQ(library.cache.search(name).size(), 3u) << name;
    EXPECT_EQ(library.cache.query_books(name, {}).size(), 3u) << name;
  }
  library.cache.apply_remote({{book(core::Id::random(), {{"title", "달러구트 꿈 백화점"}})}}, "c");
  EXPECT_EQ(library.cache.search("달러구트꿈백화점").size(), 1u);
}

TEST(BookQueries, SearchFindsWhatIsSpelledAlikeFirstAndThenTheOthers) {
  Library library;
  // The titles differ only in ё and е, which are treated as alike when searching. The one spelled
  // as typed comes first, and with a limit of 1 it must be the one that is left.
  library.cache.apply_remote({{book(first, {{"title", "Фёдор"}}), book(second, {{"title", "Федор"}})}}, "c");
  const std::string one = first.text() + "\n", two = second.text() + "\n";
  EXPECT_EQ(ids(library.cache.search("фёдор")), one + two);
  EXPECT_EQ(ids(library.cache.search("федор", 5)), two + one);
  EXPECT_EQ(ids(library.cache.search("федор", 1)), two);
}

TEST(BookQueries, SearchFindsWordsByTheirBeginning) {
  Library library;
  library.cache.apply_remote({{book(first, {{"title", "The Élan of Seas"}, {"description", "wind"}}),
                               book(second, {{"title", "Sea"}, {"tags", json::Value::List{"a\"b OR"}}})}},
                             "c");
  const std::string one = first.text() + "\n", two = second.text() + "\n";
  // What is typed is words and never the language of the full-text index: OR, NEAR, a colon, a
  // star or a quote has no power. "sea OR xyz" therefore needs a word "xyz" and finds nothing.
  // Words may be in different fields, as in "WIND ela". Text without a word finds no book.
  const std::pair<std::string, std::string> cases[] = {
      {"sea", two + one},
      {"ela sea", one},
      {"WIND ela", one},
      {"sea xyz", ""},
      {" \t", ""},
      {"a\"b", two},
      {"sea\"", two + one},
      {"sea OR xyz", ""},
      {"title:sea", ""},
      {"sea*", two + one},
      {std::string("sea\0ela", 7), one},
      {"NEAR(sea ela)", ""},
      {"-", ""},
  };
  for (const auto& [words, expected] : cases) EXPECT_EQ(ids(library.cache.search(words)), expected) << words;
  EXPECT_EQ(ids(library.cache.search("sea", 1)), two);
}

TEST(BookQueries, ABookComesBeforeOthersThatHaveTheWordsOfItsTitle) {
  Library library;
  std::vector<model::SyncOp> books{
      book(first, {{"title", "The Stand"}, {"description", "A long novel of a plague, and of those who are left."}})};
  for (int i = 0; i < 9; ++i)
    books.push_back(book(Id::random(), {{"title", "Novel"}, {"description", "They stand there, and stand by them."}}));
  books.push_back(book(second, {{"title", "The Last Stand: The Stand"}}));
  library.cache.apply_remote(books, "c");
  EXPECT_EQ(library.cache.search("the stand", 1).front().id, first);
}

TEST(BookQueries, AVolumeComesBeforeOthersWhoseDescriptionsHaveItsNumber) {
  Library library;
  // "5" is also the beginning of "50", so both volumes are found. The number in the series has to
  // decide, since by title "Mort" would come before "Sourcery".
  const auto volume = [](const char* title, int number) -> json::Value::Object {
    return {{"title", title},
            {"description", "Read in 50 countries."},
            {"series", json::Value::Object{{"name", "Discworld"}, {"index", number}}}};
  };
  library.cache.apply_remote({{book(first, volume("Mort", 4)), book(second, volume("Sourcery", 5))}}, "c");
  EXPECT_EQ(ids(library.cache.search("discworld 5")), second.text() + "\n" + first.text() + "\n");
}

TEST(BookQueries, ATitleThatItsFileWrapsIsOneLine) {
  Library library;
  library.cache.apply_remote({{book(first, {{"title", "Moby Dick;\n    Or, The Whale"}})}}, "c");
  EXPECT_EQ(library.cache.book(first)->metadata.title, "Moby Dick; Or, The Whale");
}

TEST(BookQueries, OfEquallyGoodHitsTheFirstByTitleAreChosen) {
  Library library;
  const Id third = Id::random();
  library.cache.apply_remote(
      {{book(third, {{"title", "Sea C"}}), book(first, {{"title", "Sea B"}}), book(second, {{"title", "Sea A"}})}},
      "c");
  // The three are equally good and went in as C, B, A. The limit must cut after they are ordered
  // by title, not before.
  EXPECT_EQ(ids(library.cache.search("s", 2)), second.text() + "\n" + first.text() + "\n");
  library.cache.set_books_hidden({{second}}, true);
  // A hidden book takes no place within the limit: the third moves up.
  EXPECT_EQ(ids(library.cache.search("s", 2)), first.text() + "\n" + third.text() + "\n");
}

TEST(BookQueries, AHiddenBookIsNowhereUntilItIsShownAgain) {
  Library library;
  library.cache.apply_remote(
      {{book(first, {{"title", "Sea"}, {"authors", json::Value::List{json::Value::Object{{"name", "Ann"}}}}}),
        remote(delete_entity("book", second.text()), now)}},
      "c");
  // Six ways to reach the one visible book, each giving 1. A query without words lists it, other
  // than a search without words.
  const auto count = [&] {
    const cache::Cache& cache = library.cache;
    return cache.list_books().size() + cache.search("sea").size() + cache.authors().size() +
           cache.book(first).has_value() + cache.book_entity(first).has_value() + cache.query_books("", {}).size();
  };
  EXPECT_EQ(count(), 6u);
  const Id both[] = {first, second};
  library.cache.set_books_hidden(both, true);
  EXPECT_EQ(count(), 0u);
  // A change from another device must not bring a hidden book back.
  library.cache.apply_remote({{remote(set_field("book", first.text(), "title", "Seas"), now + 1)}}, "c");
  EXPECT_EQ(count(), 0u);
  library.cache.set_books_hidden(both, false);
  EXPECT_EQ(count(), 6u);
  library.cache.set_books_hidden(both, true);
  // One and not two: second was deleted by an operation, so hiding does not touch it and showing
  // all does not revive it, as the last line checks.
  EXPECT_EQ(library.cache.unhide_all(), 1u);
  EXPECT_EQ(count(), 6u);
  EXPECT_EQ(library.rows("SELECT deleted FROM books ORDER BY id"), "0\n1\n");
}

TEST(BookQueries, ADamagedDocumentCostsTheBookItsDetailsOnly) {
  Library library;
  library.cache.record({set_field("book", first.text(), "title", "Sea")});
  // A key that is not known is passed over, but one fault in a known part costs the whole
  // document: with a size of 1.5 even the good title is gone. A doubled key, a null list and a
  // missing title count as faults too.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"metadata":{"title":"T"},"status":"ready","colour":1})", "T"},
      {"{}", ""},
      {R"({"metadata":{"title":"T"},"size":1.5})", ""},
      {R"({"metadata":{"title":"T"},"size":1,"size":1})", ""},
      {R"({"metadata":{"title":"T"},"collections":null})", ""},
      {R"({"metadata":{"authors":[]},"status":"ready"})", ""},
      {"not JSON", ""},
  };
  for (const auto& [document, title] : cases) {
    library.file.run("UPDATE books SET doc = ?", document);
    const auto book = library.cache.book(first);
    ASSERT_TRUE(book);
    EXPECT_EQ(book->metadata.title, title) << document;
    EXPECT_EQ(static_cast<const model::BookDocument&>(*book) == model::BookDocument(), title.empty()) << document;
    // These do not come from the document, so they survive the damage: the change made by record
    // is still to be sent, and its stamp is kept elsewhere.
    EXPECT_TRUE(book->has_pending);
    EXPECT_EQ(book->modified_hlc, library.cache.entity_state(first.text()).fields.at("title").hlc.text());
  }
}

TEST(BookQueries, TagsFromBeforeTheyWereASetHaveTheSameAddsEverywhere) {
  Library library;
  const auto old = book(first, {{"title", "T"}, {"tags", json::Value::List{"Sea", " Sea "}}});
  library.cache.apply_remote({{old}}, "c");
  const auto adds = library.cache.legacy_tag_adds(first);
  // "Sea" and " Sea " are the same tag once trimmed.
  ASSERT_EQ(adds.size(), 1u);
  EXPECT_EQ(adds[0].tag, "Sea");
  // The id is worked out from the old operation and the tag, so that every device gets the same
  // one and a removal made on one of them fits the add on the others.
  EXPECT_EQ(adds[0].op_id, core::sync::seed_tag(old.op_id.text(), "Sea"));
  library.cache.apply_remote({{remote(remove_from_set("book", first.text(), "tags", "Sea", {adds[0].op_id}), now)}},
                             "c");
  EXPECT_TRUE(library.cache.legacy_tag_adds(first).empty());
  EXPECT_EQ(library.cache.book(first)->metadata.tags, std::vector<std::string>());

  // The same add under two ids. The removal has seen only the first, so the second keeps the tag
  // in the set.
  const auto one = remote(add_to_set("book", first.text(), "tags", "Sea"), now), other = remote(one, now);
  library.cache.apply_remote(
      {{one, other, remote(remove_from_set("book", first.text(), "tags", "Sea", {one.op_id}), now)}}, "c");
  EXPECT_EQ(core::sync::observed(library.cache.entity_state(first.text()), "tags", "Sea"), std::vector{other.op_id});
}

TEST(BookQueries, AListShowsOneStateOfALibraryThatGrows) {
  Library library;
  std::atomic<bool> is_done = false;
  // Declared after what it uses: leaving the test, also by a failed ASSERT, joins the thread
  // before the flag and the library go.
  const std::jthread writer([&] {
    for (int i = 0; i < 60; ++i)
      library.cache.apply_remote(std::vector{book(Id::random(), {{"title", std::to_string(i % 7)}})}, "c");
    is_done = true;
  });
  while (!is_done) {
    std::string last;
    // New books come in at titles "0" to "6", so in the middle of the order. A list put together
    // from two states of the library could step back in title or hold a book without an id.
    for (const model::BookSummary& book : library.cache.list_books()) {
      ASSERT_TRUE(book.id);
      ASSERT_LE(last, book.metadata.title);
      last = book.metadata.title;
    }
  }
}
