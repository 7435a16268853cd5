/*
 * Checks how a book's details are put together from what its file says, what the catalog says and
 * what the user wrote. A test fills the fixture's state through its writers and then asks
 * layered_metadata, catalog_link or catalog_suggestion about it. The steps of a test build on each
 * other, since they share that one state and a field written again replaces the one before. The
 * clocks and replica names given to the writers are part of what is tested, as they help to decide
 * whose value is shown.
 */
#include "core/sync/layered.h"

#include <gtest/gtest.h>

using namespace core::sync;
using json::Value;

namespace {

const std::string edition_id = "0190a0b1-0000-7000-8000-000000000001", work_id = "0190a0b1-0000-7000-8000-000000000002";

// GoogleTest makes a new Book for each test, so state begins empty and nothing carries over from
// one test to the next.
struct Book : testing::Test {
  model::EntityState state;

  // Replaces the field without comparing clocks, so a test may go back in time: writing at 9 after
  // 11 leaves the older stamp in place.
  void write(const std::string& field, Value value, std::uint64_t ms, const std::string& replica = "phone") {
    state.fields[field] = {std::move(value), {ms, 0, replica}, core::Id::random()};
  }
  void write_metadata(const char* text, std::uint64_t ms) { write("metadata", parsed(text), ms); }
  // The stamp of 1 is older than the file records written at 10, so where the catalog still wins,
  // age does not count between these two.
  void link(const char* canonical) {
    write("catalog_link",
          Value::Object{{"edition_id", edition_id},
                        {"work_id", work_id},
                        {"method", "user"},
                        {"confidence", 1},
                        {"canonical", parsed(canonical)}},
          1, "api");
  }
  // Uses EXPECT and not ASSERT, which would return without a value and so cannot stand in a
  // function that returns one.
  static Value parsed(const char* text) {
    Value value;
    json::Error error;
    EXPECT_TRUE(json::decode(text, value, error)) << error.message;
    return value;
  }

  // The title that is shown, and where it comes from.
  std::string title() {
    // Dereferenced without a check, so the state needs metadata or a title first; on an empty
    // state there are no layers.
    const auto layers = layered_metadata(state);
    // Indexed by the number of the origin, so this order must stay that of the enumerators.
    constexpr std::string_view names[] = {" (file)", " (catalog)", " (edited)"};
    return layers->effective.title + std::string(names[static_cast<int>(layers->field("title")->origin)]);
  }
};

}  // namespace

// Which is the midnight of where it ran: of 1 January 2010 in Berlin, and in New York.
TEST_F(Book, IsOfTheDayThatCalibreMeant) {
  // The first is midnight at +01:00 and the second at -05:00, so both shrink to a day. Year 101
  // gives no date, and 22:41:44 is no midnight at either offset and stays as written.
  const std::pair<const char*, std::optional<std::string>> cases[] = {{"2009-12-31T23:00:00+00:00", "2010-01-01"},
                                                                      {"2010-01-01T05:00:00+00:00", "2010-01-01"},
                                                                      {"0101-01-01T00:00:00+00:00", {}},
                                                                      {"2022-12-17T22:41:44Z", "2022-12-17T22:41:44Z"}};
  for (const auto& [written, meant] : cases) {
    write("metadata", Value::Object{{"title", "Emma"}, {"authors", Value::List()}, {"published", written}}, 10);
    EXPECT_EQ(layered_metadata(state)->effective.published, meant);
  }
}

TEST_F(Book, HasNoAuthorWhereCalibreKnowsNone) {
  // Desconocido is Spanish for unknown, so it is dropped as no name, while the real author beside
  // it stays.
  write_metadata(R"({"title":"Emma","authors":[{"name":"Desconocido"},{"name":"Jane Austen"}]})", 10);
  const auto authors = layered_metadata(state)->effective.authors;
  ASSERT_EQ(authors.size(), 1);
  EXPECT_EQ(authors[0].name, "Jane Austen");
}

TEST_F(Book, TheUsersWordCountsFirstThenTheCatalogsThenTheFiles) {
  write_metadata(R"({"title":"File"})", 10);
  EXPECT_EQ(title(), "File (file)");
  link(R"({"title":" Catalog "})");
  EXPECT_EQ(title(), "Catalog (catalog)");
  write("title", "Mine", 11);
  EXPECT_EQ(title(), "Mine (edited)");
  // A blank edit shows the file's title and not the catalog's, though the origin still says
  // edited.
  write("title", " ", 11);
  EXPECT_EQ(title(), "File (edited)");
  write("title", source_value(Source::catalog), 11);
  EXPECT_EQ(title(), "Catalog (catalog)");
  // A source that is not known counts as no edit, so the title falls back to the catalog's.
  write("title", Value::Object{{"$source", "elsewhere"}}, 11);
  EXPECT_EQ(title(), "Catalog (catalog)");
  write("title", source_value(Source::file), 11);
  EXPECT_EQ(title(), "File (file)");
  // Copied out, since the layers returned by the call end with this statement.
  const auto pinned = *layered_metadata(state)->field("title");
  EXPECT_TRUE(pinned.pinned_file && pinned.catalog_available);
  write("title", "Mine", 9);  // older than what the file says now
  EXPECT_EQ(title(), "Catalog (catalog)");
  EXPECT_EQ(layered_metadata(state)->field("colour"), nullptr);
}

TEST_F(Book, WithoutARecordOfItsFileTheFieldsStandForIt) {
  EXPECT_FALSE(layered_metadata(state));
  write("blake3", "x", 1);
  EXPECT_FALSE(layered_metadata(state));
  // A plain text is a name and an object gives name and sort; the number and the blank text are
  // skipped.
  write("authors", Value::List{"Ann", Value::Object{{"name", "Bo"}, {"sort", "b"}}, 3, " "}, 1);
  write("title", "Phone's", 1);
  EXPECT_EQ(title(), "Phone's (file)");
  EXPECT_EQ(layered_metadata(state)->file.authors, (std::vector<model::Author>{{"Ann", {}}, {"Bo", "b"}}));
  EXPECT_TRUE(layered_metadata(state)->fields_only);
  // The clock is the same as the phone's, so it is the replica that turns the title from the
  // file's into an edit and leaves the file layer without one.
  write("title", "Service's", 1, "api");
  EXPECT_EQ(title(), "Service's (edited)");
  EXPECT_EQ(layered_metadata(state)->file.title, "");

  write("metadata", "unreadable", 2);  // the older fields count no longer
  EXPECT_EQ(title(), " (file)");
  EXPECT_TRUE(layered_metadata(state)->fields_only);
}

TEST_F(Book, EachFieldTakesTheCatalogsValueAndLosesWhatTheUserClears) {
  write_metadata(R"({"title":"T","language":"de","publisher":"P","published":"1999","description":"D",
                     "authors":[{"name":"Ann"}],"series":{"name":"S"},
                     "identifiers":[{"scheme":"isbn","value":"12x"},{"scheme":"asin","value":"12X"}]})",
                 10);
  // Blank values do not hide the file's, so P and S stay. Ann gives way to Anna, and isbn 12x and
  // 12X end as one entry, while asin keeps its 12X under its own scheme.
  link(R"({"language":"en","publisher":"","series":{"name":" "},"authors":[{"id":"0190a0b1-0000-7000-8000-000000000003",
           "name":"Anna","sort_name":"A"}],"identifiers":[{"scheme":"isbn","value":"12X"}]})");
  const model::BookMetadata merged = layered_metadata(state)->effective;
  EXPECT_EQ(json::to_value(merged),
            parsed(R"({"title":"T","language":"en","publisher":"P","published":"1999","description":"D",
                       "authors":[{"name":"Anna","sort":"A"}],"series":{"name":"S"},"tags":[],
                       "identifiers":[{"scheme":"isbn","value":"12X"},{"scheme":"asin","value":"12X"}]})"));
  // Null at 11 is newer than the file's 10 and clears the fields, but the title falls back to T,
  // so the book keeps a name.
  for (const std::string_view field : layered_fields) write(std::string(field), {}, 11);
  EXPECT_EQ(json::to_value(layered_metadata(state)->effective),
            parsed(R"({"title":"T","authors":[],"tags":[],"identifiers":[]})"));
}

TEST_F(Book, TagsAndSubjectsComeFromWhoeverWroteThemLast) {
  write_metadata(R"({"title":"T","tags":["old"],"subjects":["old"]})", 10);
  // 9 is older than the file's 10, so "old" stays. At 11 the list wins, is split at the semicolon
  // and loses the number.
  write("subjects", Value::List{"new", 1}, 9, "worker");
  EXPECT_EQ(layered_metadata(state)->effective.tags, std::vector<std::string>{"old"});
  EXPECT_EQ(layered_metadata(state)->effective.subjects, std::vector<std::string>{"old"});
  write("subjects", Value::List{"new;newer", 1}, 11, "worker");
  // A set that holds nothing but a removal still counts as written, so the file's tag does not
  // show through.
  state.sets["tags"]["gone"].removed.insert(core::Id::random());
  EXPECT_EQ(layered_metadata(state)->effective.tags, std::vector<std::string>());
  EXPECT_EQ(layered_metadata(state)->effective.subjects, (std::vector<std::string>{"new", "newer"}));
}

TEST_F(Book, ASuggestionStandsOnlyWhileTheBookIsNotLinked) {
  // Has the same clock as the links below, so it is not age that ends the suggestion but a link
  // that can be read.
  write("catalog_suggestion",
        Value::Object{{"edition_id", edition_id}, {"work_id", work_id}, {"confidence", 0.5}, {"title", "T"}}, 1, "api");
  write("catalog_link", Value::Object{{"edition_id", edition_id}, {"work_id", work_id}, {"confidence", 1}}, 1, "api");
  EXPECT_FALSE(catalog_link(state));  // how it was made is missing
  EXPECT_EQ(catalog_suggestion(state)->title, "T");
  link("{}");
  EXPECT_TRUE(catalog_link(state));
  EXPECT_FALSE(catalog_suggestion(state));
}
