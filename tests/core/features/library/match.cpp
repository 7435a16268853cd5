#include "core/features/library/match.h"

#include <gtest/gtest.h>

#include <random>

#include "core/base/words.h"
#include "core/model/library/texts.h"
#include "core/sync/highlight.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"

namespace {

using core::Id;
using model::BookMetadata;
using model::BookSummary;

std::optional<Id> scan(const std::vector<BookSummary>& library, const BookMetadata& wanted) {
  const auto only = [&](const auto& fits) {
    const auto is_it = [&](const BookSummary& book) { return fits(book.metadata); };
    return std::ranges::count_if(library, is_it) == 1 ? std::optional(std::ranges::find_if(library, is_it)->id)
                                                      : std::nullopt;
  };
  const auto shares_identifier = [&](const BookMetadata& book) {
    for (const auto& [scheme, value] : book.identifiers)
      for (const model::Identifier& other : wanted.identifiers)
        if (scheme == other.scheme && features::identifier_key(value) == features::identifier_key(other.value))
          return true;
    return false;
  };
  if (const auto id = only(shares_identifier)) return id;
  const auto title = [](const BookMetadata& book) { return core::sync::normalise_title(book.title); };
  const auto authors = [](const BookMetadata& book) {
    return core::sync::normalise_author(core::joined(model::author_names(book), " "));
  };
  if (title(wanted).empty()) return {};
  return only([&](const BookMetadata& book) {
    return title(book) == title(wanted) && (authors(wanted).empty() || authors(book) == authors(wanted));
  });
}

TEST(MatchIndex, AnswersAsReadingTheWholeLibraryDoes) {
  std::mt19937 random(support::seed());
  const auto any = [&]<class T>(std::initializer_list<T> all) { return all.begin()[random() % all.size()]; };
  const auto book = [&] {
    using Scheme = model::IdentifierScheme;
    BookMetadata made{any({"Emma", "The Emma: a novel", "Dune", "DUNE (2)", "Война и мир", "(Untitled)", "", "Ulm"})};
    for (int left = random() % 3; left > 0; --left)
      made.authors.push_back({any({"Jane Austen", "Austen, Jane", "Austen", "Jane", "Толстой", "?"})});
    for (int left = random() % 3; left > 0; --left)
      made.identifiers.push_back(
          {any({Scheme{Scheme::isbn}, Scheme{Scheme::asin}, Scheme{Scheme::other, "a"}, Scheme{Scheme::other, "b"}}),
           any({"978-1", "9781", "B0x", "b0X", "7"})});
    return made;
  };

  int matches = 0;
  for (int round = 0; round < 200; ++round) {
    std::vector<BookSummary> library(random() % 12);
    for (BookSummary& one : library) one.id = Id::random(), one.metadata = book();
    const features::MatchIndex index(library);
    for (int asked = 0; asked < 20; ++asked) {
      const BookMetadata wanted = book();
      ASSERT_EQ(index.match_library_book(wanted), scan(library, wanted)) << json::encode(wanted);
      matches += scan(library, wanted).has_value();
    }
  }
  EXPECT_GT(matches, 400);
}

TEST(MatchIndex, AnIdentifierWithoutLettersOrDigitsIsNone) {
  BookSummary book{{.metadata = {.title = "Emma", .identifiers = {{{}, "—"}}}}, Id::random()};
  EXPECT_FALSE(features::MatchIndex({&book, 1}).match_library_book({.title = "Dune", .identifiers = {{{}, "?"}}}));
}

TEST(MatchIndex, IsKeptUntilTheLibraryChanges) {
  support::Desk desk;
  features::KeptMatchIndex kept;
  const auto index = [&] { return kept.of(*desk.core.accounts.current(), {}); };
  const auto empty = index();
  EXPECT_EQ(index(), empty);

  const Id id = desk.add_book({{"title", "Emma"}});
  EXPECT_EQ(index()->match_library_book({"Emma"}), id);
  desk.cache().record({core::sync::set_field("book", id.text(), "title", "Dune")});
  EXPECT_EQ(index()->match_library_book({"Dune"}), id);
  desk.cache().set_books_hidden({&id, 1}, true);
  EXPECT_FALSE(index()->contains(id));
}

}  // namespace
