/*
 * Checks how a work is described in a snapshot and how the states of a book and its work are shown
 * as one. work_snapshot cuts its input down to the limits, while check_shelved_work_field refuses
 * what exceeds them. For the merge, add_said lays the work's fields over a copy of the book's, the
 * later stamp winning field by field, and read_reading then interprets the result.
 */
#include "core/sync/shelved.h"

#include <gtest/gtest.h>

#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

using namespace core::sync;
using model::EntityState;

namespace {

// One ms value gives the stamp and the operation id of all these fields, so a state made with 6 is
// later in each of them than one made with 5.
EntityState state(std::uint64_t ms, const std::map<std::string, json::Value>& fields) {
  EntityState state;
  for (const auto& [field, value] : fields) state.fields[field] = {value, {ms, 0, "r"}, model::Id::at(ms)};
  return state;
}

}  // namespace

TEST(Shelved, AWorkIsDescribedWithinTheLimits) {
  std::vector<std::string> authors;
  // Three of the twenty names are blank. They go before the limit is applied: 17 remain and 16 are
  // kept, beginning with "author 3".
  for (int i = 0; i < 20; ++i) authors.push_back(i < 3 ? " " : " author " + std::to_string(i));
  const model::WorkSnapshot work = work_snapshot(" T ", authors);
  EXPECT_EQ(work.title, "T");
  EXPECT_EQ(work.authors.size(), 16u);
  EXPECT_EQ(work.authors.front(), "author 3");

  std::string title;
  // This letter takes two bytes in UTF-8, so the title has 600 bytes and is cut to 256 letters, or
  // 512 bytes. With "x" in front, 1 + 255 * 2 = 511 is the most that fits without splitting a
  // letter.
  for (int i = 0; i < 300; ++i) title += "Ж";
  EXPECT_EQ(work_snapshot(title, {}).title.size(), 512u);
  EXPECT_EQ(work_snapshot("x" + title, {}).title.size(), 511u);

  // Sixteen such names would be more than the service takes for a field.
  const model::WorkSnapshot large = work_snapshot(title, std::vector<std::string>(16, title));
  // The title and six names are 7 * 512 = 3,584 bytes of text; a seventh name would bring that to
  // 4,096 before any quotes or keys.
  EXPECT_EQ(large.authors.size(), 6u);
  auto edit = set_field("shelved_work", model::Id::random().text(), "work", json::to_value(large));
  // The stamp has to fit the replica and the time given to the validation below, or the edit would
  // be refused before its value mattered.
  edit.hlc = model::Hlc{1, 0, "r"}.text();
  EXPECT_EQ(validate_client_op(edit, "r", 1), Refusal());
  EXPECT_EQ(read_snapshot(state(1, {{"work", edit.value}})), large);
  EXPECT_EQ(read_snapshot({}), std::nullopt);
}

TEST(Shelved, OnlyGoodDescriptionsMayBeWritten) {
  const auto work = [](std::string title, std::size_t authors, std::size_t length = 1) {
    return json::to_value(model::WorkSnapshot{std::move(title), std::vector(authors, std::string(length, 'x'))});
  };
  // Both limits are inclusive: 16 authors of 512 bytes pass, 17 authors or 513 bytes do not. A
  // title of blanks counts as empty.
  const std::pair<json::Value, std::string> cases[] = {
      {work("T", 16, 512), ""},
      {work("T", 17), "at most 16 authors of at most 512 bytes"},
      {work("T", 1, 513), "at most 16 authors of at most 512 bytes"},
      {work("  ", 0), "title must be 1..=512 bytes"},
      {work(std::string(513, 'x'), 0), "title must be 1..=512 bytes"},
      {json::Value::Object{}, "missing field `title`"},
  };
  for (const auto& [value, expected] : cases) {
    const Refusal refusal = check_shelved_work_field("work", value);
    EXPECT_EQ(refusal ? refusal->message : "", expected.empty() ? "" : "bad value for work: " + expected);
  }
  // Known fields are checked by value, here refused for the capital letter, while unknown fields
  // pass.
  EXPECT_TRUE(check_shelved_work_field("reading_status", "Reading"));
  EXPECT_FALSE(check_shelved_work_field("of_a_newer_program", 1));
}

TEST(Shelved, BookAndWorkShowWhatWasWrittenLast) {
  const json::Value progress =
      json::Value::Object{{"percent", 42}, {"source", "manual"}, {"updated_at", "2026-05-01T10:00:00Z"}};
  EntityState book = state(5, {{"reading_status", "reading"},
                               {"started_at", "2026-05-01T10:00:00Z"},
                               {"reading_progress_manual", progress},
                               {"private_note", "of the book"},
                               {"edition", "e1"}});
  EntityState work = state(6, {{"reading_status", "read"}, {"finished_at", "2026-06-01T10:00:00Z"}, {"edition", {}}});
  // Merges afresh at each call, so the changes made to book and work further down take effect.
  const auto together = [&] {
    EntityState all = book;
    add_said(all, work);
    return all;
  };
  const model::BookReading merged = read_reading(together());
  EXPECT_EQ(merged.status, model::Shelf::read);
  // The book's start has stamp 5 and the status now shown has stamp 6, so the older start is not
  // shown. The progress, just as old, still is.
  EXPECT_EQ(merged.started_at, std::nullopt);
  EXPECT_EQ(merged.finished_at, "2026-06-01T10:00:00Z");
  EXPECT_EQ(merged.progress->percent, 42);
  // The work's null was written later than "e1", and clearing a field counts as writing it.
  EXPECT_EQ(text_of(together(), "edition"), std::nullopt);
  EXPECT_EQ(text_of(together(), "private_note"), "of the book");

  // With stamp and operation id equal, the value already there, the book's, stays.
  work.fields["reading_status"].hlc = book.fields["reading_status"].hlc;
  work.fields["reading_status"].op_id = book.fields["reading_status"].op_id;
  EXPECT_EQ(read_reading(together()).status, model::Shelf::reading);
  work.fields.erase("reading_status");
  EXPECT_EQ(read_reading(together()).finished_at, "2026-06-01T10:00:00Z") << "later, so it was not heard of";
  // A null at 7 is later than the work's finish at 6 and removes it.
  book.fields["finished_at"] = {{}, {7, 0, "r"}, model::Id::at(7)};
  EXPECT_EQ(read_reading(together()).finished_at, std::nullopt);

  // Collections are joined, not overridden: "Sea" is in both and comes out once, in sorted order.
  for (const char* name : {"Sea", "Wind"}) book.sets["collections"][name].adds.insert(model::Id::random());
  for (const char* name : {"Air", "Sea"}) work.sets["collections"][name].adds.insert(model::Id::random());
  EXPECT_EQ(merged_collections(book, work), (std::vector<std::string>{"Air", "Sea", "Wind"}));
}
