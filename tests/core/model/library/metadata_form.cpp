/*
 * Checks the path of a book's details through an edit form: stored details are turned into input,
 * the input is tidied, and what is still wrong is reported by field. The validation tests compare
 * only which fields are named and in what order, not the wording of the messages.
 */
#include "core/model/library/metadata_form.h"
#include "tests/support/repeated.h"

#include <gtest/gtest.h>

namespace model {
namespace {

using support::repeated;

// Each field name is followed by a space, so an empty string means the input is valid and "title "
// means exactly one issue.
std::string fields_of(const MetadataInput& input) {
  std::string fields;
  for (const core::FieldIssue& issue : validate_metadata(input)) fields += issue.field + " ";
  return fields;
}

TEST(MetadataForm, StoresWhatIsMeant) {
  // Ends are trimmed and blank values become unset. Authors that differ only in case or outer
  // spaces count as one, and the first is kept.
  const auto clean = clean_metadata({.title = " Emma ",
                                     .authors = {" Ann Lee", "ann lee ", "", "Bo"},
                                     .series = " ",
                                     .description = " \n",
                                     .published = " 2024 "});
  EXPECT_EQ(clean.value(), (MetadataInput{.title = "Emma", .authors = {"Ann Lee", "Bo"}, .published = "2024"}));
}

TEST(MetadataForm, ShowsADescriptionWithoutItsMarkup) {
  const std::pair<const char*, const char*> cases[] = {
      {"<div><p>It&#39;s <i>cold</i>.</p><p>Very.</p></div>", "It's cold.\n\nVery."},
      {"One\ntwo < three", "One\ntwo < three"}};
  for (const auto& [stored, shown] : cases) {
    BookSummary book;
    book.metadata.description = stored;
    EXPECT_EQ(metadata_input(book).description, shown);
  }
}

TEST(MetadataForm, NamesEveryFieldThatIsWrong) {
  std::vector<std::string> authors;
  // The loop runs to 100 inclusive and so makes 101 different names, which is more than a book may
  // have.
  for (int number = 0; number <= 100; ++number) authors.push_back(std::to_string(number));
  // The series number is wrong here because there is no series for it to belong to. Issues come in
  // the validator's own order, which puts published before language.
  EXPECT_EQ(fields_of({.title = " ", .authors = authors, .series_index = 1, .language = "pt_BR", .published = "24"}),
            "title authors series_index published language ");

  // The title limit counts characters, not bytes: 1000 "é" take 2000 bytes and pass. Size in bytes
  // is limited separately, so 90,000 "漢" fail at 270,000 bytes although 100,000 "x" are accepted.
  // NaN needs its own case because any ordering comparison with it is false.
  const std::pair<MetadataInput, std::string> cases[] = {
      {{.title = repeated(1000, "é")}, ""},
      {{.title = repeated(1001, "é")}, "title "},
      {{.title = "x", .series = "S", .series_index = 0}, ""},
      {{.title = "x", .series = "S", .series_index = 100000.5}, "series_index "},
      {{.title = "x", .series = "S", .series_index = std::numeric_limits<double>::quiet_NaN()}, "series_index "},
      {{.title = "x", .description = repeated(100'000, "x")}, ""},
      // What a save would refuse for its size, though it has few enough characters.
      {{.title = "x", .description = repeated(90'000, "漢")}, "description "},
      {{.title = "x", .authors = {repeated(17'000, "x")}}, "authors "},
      {{.title = "x", .series = repeated(17'000, "x")}, "series "},
      {{.title = "x", .publisher = repeated(9'000, "\"")}, "publisher "}};
  for (const auto& [input, fields] : cases) EXPECT_EQ(fields_of(input), fields);

  // The day is checked against 1 to 31 without regard to the month, so 31 February is accepted.
  for (const char* published : {"2024", "2024-02", "2024-02-31"})
    EXPECT_EQ(fields_of({.title = "x", .published = published}), "") << published;
  for (const char* published :
       {"24-02", "2024-2", "2024-13", "2024-00", "2024-02-00", "2024-02-32", "2024-02-", "2024/02"})
    EXPECT_EQ(fields_of({.title = "x", .published = published}), "published ") << published;
}

}  // namespace
}  // namespace model
