/*
 * Checks how a book that is asked for by its metadata is recognised among the books of a library.
 * The helpers before the tests build metadata, wrap it in one more property at a time and put it
 * into an index. The first two tests are tables of pairs that must or must not match, asked in
 * both directions; the third also checks which sign decided and which book was picked. The others
 * cover copies of one work, very long titles, and a kept index that has to follow the changes in
 * the cache.
 */
#include "core/features/library/match.h"

#include <gtest/gtest.h>

#include "tests/core/features/desk.h"

namespace {

using core::Id;
using model::BookMetadata;
using model::BookSummary;

// Each book gets an id of its own, so equal metadata still makes separate books. The summaries are
// gone when this returns, so the index has to hold by itself whatever it reads later.
features::MatchIndex index_of(const std::vector<BookMetadata>& books) {
  std::vector<BookSummary> library(books.size());
  for (std::size_t i = 0; i < books.size(); ++i) {
    library[i].id = Id::random();
    library[i].metadata = books[i];
  }
  return features::MatchIndex(library);
}

// The author is the same unless a test names one, so books made from titles alone differ in
// nothing but the title.
BookMetadata book(std::string title, std::string author = "Ada Ek") {
  return {.title = std::move(title), .authors = {{std::move(author)}}};
}
BookMetadata volume(std::string title, std::string series, double number) {
  BookMetadata made = book(std::move(title));
  made.series = {std::move(series), number};
  return made;
}
BookMetadata in(std::string language, BookMetadata made) {
  made.language = std::move(language);
  return made;
}
// Leaves the scheme at its default value. An equal number given this way can make two books one,
// while an equal one under "issn", from the overload below, must not.
BookMetadata numbered(BookMetadata made, const std::string& isbn) {
  made.identifiers = {{{}, isbn}};
  return made;
}

BookMetadata numbered(BookMetadata made, const std::string& scheme, const std::string& number) {
  made.identifiers = {{{model::IdentifierScheme::other, scheme}, number}};
  return made;
}

// What stands here and what is asked for; both ways, since either may be the one in the library.
TEST(Match, TwoAreOneBookInAnyFormOfItsName) {
  // Numbers are compared by their digits, not as written: "978-0-14" equals "978014", and the
  // ten-digit 0-306-40615-2 equals 978-0-306-40615-7, whose last digit differs only because the
  // longer form computes its check digit in another way. With equal numbers even title and author
  // may differ, as for Dune and Arrakis. Volume 8 of one series and volume 1 of another are no
  // contradiction, since the numbers count in different series.
  const std::pair<BookMetadata, BookMetadata> same[] = {
      {book("Emma"), book("EMMA: A Novel")},
      {book("Emma"), book("Emma (Penguin Classics)")},
      {book("Emma"), book("Emma (2nd edition)")},
      {book("Emma"), book("Emma [2019]")},
      {book("The Salt Ledger", "Marit Oyelaran"), book("Salt Ledger - A Novel", "Oyelaran, Marit")},
      {book("Emma: A Novel"), book("Emma_ A Novel")},  // as a file's name has it
      {book("The Orchard: A Novel"), book("Orchard_ A Novel, The")},
      {book("The Second Night"), book("The Second Night (The Lantern Road Book 2)")},
      {book("Moss and Iron"), book("Moss and Iron (Vol. 1)")},
      {book("Caf\u00e9"), book("Cafe\u0301")},
      {book("Война и мир", "Лев Толстой"), book("ВОЙНА И МИР (роман)", "Толстой, Лев")},
      {book("三体", "刘慈欣"), book("三体 (地球往事)", "刘慈欣")},
      {{.title = "Good Weather", .authors = {{"Ada Ek"}, {"Bo Li"}}}, book("Good Weather", "Bo Li and Ada Ek")},
      {book("草枕", "夏目 漱石"), book("草枕", "夏目漱石")},
      {book("흰", "한 강"), book("흰", "한강")},
      {volume("Guards! Guards!", "Discworld", 8), volume("Guards! Guards!", "City Watch", 1)},
      {numbered(book("Dune"), "978-0-14"), numbered(book("Arrakis", "Somebody"), "978014")},
      {numbered(book("Emma"), "0-306-40615-2"), numbered(book("Emma: A Novel"), "978-0-306-40615-7")},
  };
  for (const auto& [here, there] : same) {
    EXPECT_TRUE(index_of({here}).match(there)) << here.title << " / " << there.title;
    EXPECT_TRUE(index_of({there}).match(here)) << there.title << " / " << here.title;
  }
}

TEST(Match, AnotherVolumeIsAnotherBook) {
  // A volume number that differs outweighs equal titles, and even an equal identifier, because a
  // set can carry one number for its volumes. A missing volume number is compatible with volume 1
  // but not with volume 2. Identifiers without a usable number, such as "unknown", "?" or "000-0",
  // prove nothing when they are equal. Titles made of signs alone must not shrink to the same
  // empty name, and the signs in "C++" and "C#" have to count.
  const std::pair<BookMetadata, BookMetadata> others[] = {
      {book("The Lantern Road: The First Night"), book("The Lantern Road: The Second Night")},
      {book("Moss and Iron (Vol. 1)"), book("Moss and Iron (Vol. 2)")},
      {book("Moss and Iron"), book("Moss and Iron (Vol. 2)")},
      {book("Moss and Iron"), book("Moss and Iron: A Novel - Band II")},
      {book("Мох и железо"), book("Мох и железо (Книга 2)")},
      {book("海辺のカフカ"), book("海辺のカフカ (第2巻)")},
      {book("海辺のカフカ 上"), book("海辺のカフカ 下")},
      {book("The Lantern Road"), volume("The Lantern Road: The Second Night", "The Lantern Road", 2)},
      {volume("The Lantern Road", "The Lantern Road", 1), volume("The Lantern Road", "The Lantern Road", 2)},
      {numbered(volume("One", "Road", 1), "978014"), numbered(volume("Two", "Road", 2), "978014")},  // that of the set
      {numbered(book("Moss (1)"), "978014"), numbered(book("Moss (2)"), "978014")},
      {book("Emma", "Ada Ek"), book("Emma", "Bo Li")},
      {book("C++ Primer Plus"), book("C Primer Plus")},
      {book("C# in Depth"), book("C in Depth")},
      {book("?"), book("!")},
      {numbered(book("Lantern Road"), "0306406152"), numbered(book("Lantern Road: The Second Night"), "0198526636")},
      {numbered(book("Emma"), "—"), numbered(book("Dune"), "?")},
      {numbered(book("Emma"), "unknown"), numbered(book("Dune"), "unknown")},
      {numbered(book("Emma"), "000-0"), numbered(book("Dune"), "000-0")},
      {numbered(book("Emma"), "unknown", "bookid"), numbered(book("Dune"), "unknown", "bookid")},
      {numbered(book("Tides, May"), "issn", "2049-3630"), numbered(book("Tides, June"), "issn", "2049-3630")},
  };
  for (const auto& [here, there] : others) {
    EXPECT_FALSE(index_of({here}).match(there)) << here.title << " / " << there.title;
    EXPECT_FALSE(index_of({there}).match(here)) << there.title << " / " << here.title;
  }
}

TEST(Match, TheSurestSignDecidesAndIsOnlyAGuessWhereTheBookMayBeAnother) {
  using enum features::Match::Sign;
  // Each row holds the library, the book asked for, the sign expected and the position of the book
  // expected. A number held by one book beats the title: Dune with number "1" finds Emma, which
  // has it. Held by two books, it leaves the choice to the names. "Unknown" and "Desconocido"
  // count as no author at all, and "DE" agrees with "de-AT" but not with "en".
  const std::tuple<std::vector<BookMetadata>, BookMetadata, features::Match::Sign, int> cases[] = {
      {{book("Emma: A Novel"), book("Emma")}, book("Emma"), names, 1},
      {{book("Emma: A Novel"), book("Emma (Penguin)")}, book("Emma"), likeness, 0},
      {{book("Dune"), book("Emma")}, book("Emma: The Second Night"), likeness, 1},
      {{book("Emma"), book("Emma")}, book("Emma"), several, 0},
      {{numbered(book("Emma"), "1"), numbered(book("Emma"), "2")}, numbered(book("Emma"), "2"), identifier, 1},
      {{numbered(book("Emma"), "1"), numbered(book("Dune"), "1")}, numbered(book("Dune"), "1"), names, 1},
      {{numbered(book("Emma"), "1"), book("Dune")}, numbered(book("Dune"), "1"), identifier, 0},
      {{book("Emma", "Ada Ek"), book("Dune", "Bo Li")}, {.title = "Dune"}, likeness, 1},
      {{book("Emma", "Ada Ek"), book("Dune", "Bo Li")}, book("Dune", "Unknown"), likeness, 1},
      {{{.title = "Emma"}}, book("Emma", "Desconocido"), names, 0},
      {{in("en", book("Emma")), in("de-AT", book("Emma"))}, in("DE", book("Emma")), names, 1},
      {{in("en", book("Emma"))}, in("de", book("Emma")), likeness, 0},
      {{in("en-GB", book("Emma"))}, in("eng", book("Emma")), names, 0},
      {{volume("Saga", "Saga", 2)}, book("Saga"), likeness, 0},
      {{{.title = "The Art of War", .authors = {{"Sun Tzu"}, {"Lionel Giles"}}}},
       book("Art of War", "Sun Tzu"),
       names,
       0},
      {{book("War & Peace", "Mariana Enríquez")}, book("War and Peace", "Enriquez, Mariana"), names, 0},
  };
  for (const auto& [books, asked, sign, expected] : cases) {
    std::vector<BookSummary> library(books.size());
    for (std::size_t i = 0; i < books.size(); ++i) library[i].id = Id::random(), library[i].metadata = books[i];
    const features::MatchIndex index(library);
    EXPECT_EQ(index.match(asked).sign(), sign) << json::encode(asked);
    // any() names a book even where the sign is likeness or several, so it may be a guess; with
    // equal candidates it is the first in the library.
    EXPECT_EQ(index.match(asked).any(), library[expected].id) << json::encode(asked);
  }
}

TEST(Match, CopiesOfOneWorkCountAsOneBook) {
  std::vector<BookSummary> library(2);
  // The id is set before work_id is read, so already in the first round both refer to the final id
  // of library[0].
  for (BookSummary& copy : library) copy.id = Id::random(), copy.metadata = book("Emma"), copy.work_id = library[0].id;
  EXPECT_EQ(features::MatchIndex(library).match(book("Emma")).sure(), library[0].id);
  // Two languages make the copies different answers again, and since the question names no
  // language, neither is sure.
  library[0].metadata.language = "de", library[1].metadata.language = "en";
  EXPECT_EQ(features::MatchIndex(library).match(book("Emma")).sure(), std::nullopt);
}

// Each of these would take minutes if its time grew with the square of its length.
TEST(Match, ATitleThatIsAsLongAsABookIsFoundAtOnce) {
  // Each part is something at which a title could be cut or a number read, repeated until the
  // title has at least a million bytes. No time is measured: a slow match shows only in how long
  // the test runs.
  for (const std::string part : {":", " - ", "(", "1 "}) {
    BookMetadata made = book("Emma");
    while (made.title.size() < 1'000'000) made.title += part;
    made.authors[0].name = made.title;
    EXPECT_TRUE(index_of({made}).match(made));
  }
}

TEST(Match, IsKeptUntilTheLibraryChanges) {
  support::Desk desk;
  // One class serves both indexes; the second takes its books from deleted_books instead of the
  // default source.
  features::KeptMatchIndex kept, deleted(features::KeptMatchIndex::deleted_books);
  const auto of = [&](features::KeptMatchIndex& one) { return one.of(*desk.core.accounts.current(), {}); };
  const auto empty = of(kept);
  EXPECT_EQ(of(kept), empty);

  const Id id = desk.add_book({{"title", "Emma"}}), other = desk.add_book({{"title", "Ulysses"}});
  EXPECT_EQ(of(kept)->match(BookMetadata{"Emma"}).any(), id);
  // Renames the book without touching the index, which has to notice by itself on the next call.
  desk.cache().record({core::sync::set_field("book", id.text(), "title", "Dune")});
  EXPECT_EQ(of(kept)->match(BookMetadata{"Dune"}).any(), id);
  EXPECT_FALSE(of(deleted)->match(BookMetadata{"Dune"}));
  // Hiding a book and deleting its entity are two ways out of the library, and the index of
  // deleted books must find a book that went either way.
  desk.cache().set_books_hidden({&id, 1}, true);
  desk.cache().record({core::sync::delete_entity("book", other.text())});
  EXPECT_FALSE(of(kept)->contains(id));
  EXPECT_EQ(of(deleted)->match(BookMetadata{"Dune"}).any(), id);
  EXPECT_EQ(of(deleted)->match(BookMetadata{"Ulysses"}).any(), other);
}

}  // namespace
