/*
 * Tests which values check_book_field accepts for a book's fields, and how book_genres sorts
 * subjects into genres, hidden genres and other subjects. The first test runs a table through one
 * loop and compares the refusal's message. The second passes the book's own subjects and the
 * catalog's, first with an empty state, then with hidden genres in it.
 */
#include "core/sync/book_fields.h"

#include <gtest/gtest.h>

#include "core/sync/validate.h"

using namespace core::sync;
using json::Value;
using Texts = std::vector<std::string>;

TEST(BookFields, OnlyKnownFieldsWithGoodValuesMayBeWritten) {
  const Value::Object nowhere{{"$source", "Catalog"}};
  // A protection token may have 64 characters: "a" with 63 underscores passes, with 64 it is
  // refused. Null passes, but an empty string does not.
  const struct {
    std::string field;
    Value value;
    std::string expected;  // empty: accepted
  } cases[] = {
      {"title", 5, ""},  // shown as if it were not there
      {"authors", source_value(Source::file), ""},
      {"series", nowhere, "bad value for series: $source must be \"catalog\" or \"file\""},
      {"cover", "x", "unknown book field cover"},
      {"metadata", Value::Object{{"title", "T"}}, ""},
      {"metadata", Value::Object{}, "bad value for metadata: missing field `title`"},
      {"protection", {}, ""},
      {"protection", "a" + std::string(63, '_'), ""},
      {"protection", "a" + std::string(64, '_'), "bad value for protection: must be a protection token or null"},
      {"protection", " adept", "bad value for protection: must be a protection token or null"},
      {"protection", "", "bad value for protection: must be a protection token or null"},
      {"protection", 1, "bad value for protection: must be a protection token or null"},
      {"private_note", "N", ""},  // one of the fields about reading
  };
  for (const auto& [field, value, expected] : cases) {
    const Refusal refusal = check_book_field(field, value);
    EXPECT_EQ(refusal ? refusal->message : "", expected) << field << ' ' << json::encode(value);
  }
}

TEST(BookFields, SubjectsBecomeGenresWithTheirParents) {
  model::EntityState book;
  // Repeats are dropped whatever their case: Sailors stays as first spelled, while sailors,
  // SAILORS and the empty subject go.
  const Texts subjects{"Sailors", " Fiction / Fantasy / Epic ", "sailors", ""}, catalog{"History", "SAILORS", "Norway"};
  auto genres = book_genres(book, subjects, catalog);
  EXPECT_EQ(genres.genres, (Texts{"Fantasy", "Epic Fantasy", "History"}));
  EXPECT_EQ(genres.hidden, Texts());
  EXPECT_EQ(genres.other_subjects, (Texts{"Sailors", "Norway"}));

  // Each entry holds its adds, then its removals. Horror is hidden too, but the book doesn't have
  // it, so it isn't reported below.
  book.sets["hidden_genres"] = {{"Fantasy", {{core::Id::random()}, {}}},
                                {"History", {{}, {core::Id::random()}}},  // shown again
                                {"Horror", {{core::Id::random()}, {}}}};
  genres = book_genres(book, subjects, catalog);
  EXPECT_EQ(genres.genres, (Texts{"Epic Fantasy", "History"}));
  EXPECT_EQ(genres.hidden, Texts{"Fantasy"});

  // Music brings its parent Arts, which neither subject names.
  EXPECT_EQ(book_genres(book, {"Fiction / Romance / Paranormal", "Biography > Music"}, {}).genres,
            (Texts{"Paranormal", "Romance", "Biography", "Arts", "Music"}));

  Texts many;
  for (int i = 0; i < 40; ++i) many.push_back("Subject " + std::to_string(i));
  // Forty subjects of the book's own leave no room, so the catalog adds neither Subject 41 nor,
  // below, the genre Poetry.
  EXPECT_EQ(book_genres(book, many, {"Poetry", "Subject 41"}).other_subjects, many);
  EXPECT_EQ(book_genres(book, many, {"Poetry"}).genres, Texts());
}
