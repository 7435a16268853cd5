/*
 * Tests the functions that turn a user's change into a list of sync operations. Each gets the
 * present state and the wanted one and returns just the operations that lead from one to the
 * other, so an empty list means that nothing has to change. The helper text() writes such a list
 * as one line, which makes the order of the operations part of what is tested. Times are passed
 * in, so no result depends on the clock.
 */
#include "core/sync/edits.h"

#include <gtest/gtest.h>

#include "core/sync/reading.h"

using namespace core::sync;
using model::EntityState;
using model::Id;
using model::Shelf;

namespace {

const Id book_id = Id::random();
const std::string today = "2026-05-01T10:00:00Z";

// "field=value", "+element" and "-element" with its number of tags.
std::string text(const Edits& edits) {
  std::string text;
  for (const model::SyncOp& edit : edits) {
    if (!text.empty()) text += ' ';
    // Operations on a shelved work get a prefix, as their fields have the same names as those of a
    // book's reading, such as reading_status.
    if (edit.entity == "shelved_work") text += "work:";
    // An addition or removal has its element inside the value, and a removal also lists the tags
    // it has observed. The number of tags is printed because they are random here.
    if (edit.kind == model::OpKind::set_field)
      text += *edit.field + '=' + json::encode(edit.value);
    else if (edit.kind == model::OpKind::add_to_set)
      text += '+' + *edit.value["element"].text();
    else
      text += '-' + *edit.value["element"].text() + std::to_string(edit.value["observed"].list()->size());
  }
  return text;
}

// Each name gets one add tag, which makes it a member. A second tag, as Sea gets in a test below,
// shows whether a removal covers them all.
EntityState with_members(const char* set, const std::vector<std::string>& names) {
  EntityState state;
  for (const std::string& name : names) state.sets[set][name].adds.insert(Id::random());
  return state;
}

}  // namespace

TEST(Edits, AStatusIsSetWithItsTime) {
  model::BookReading reading;
  EXPECT_EQ(text(set_status(book_id, reading, Shelf::reading, today)),
            R"(reading_status="reading" started_at=")" + today + '"');
  reading.status = Shelf::read;
  reading.started_at = reading.finished_at = "2024-03-05T20:10:00Z";
  EXPECT_EQ(text(set_status(book_id, reading, Shelf::read, today)), "");
  // Starting a finished book again clears the old finish and replaces the start with the present
  // time.
  EXPECT_EQ(text(set_status(book_id, reading, Shelf::reading, today)),
            R"(reading_status="reading" finished_at=null started_at=")" + today + '"');
  EXPECT_EQ(text(set_status(book_id, reading, Shelf::want_to_read, today)),
            R"(reading_status="want_to_read" finished_at=null started_at=null)");
  // Taking the status away keeps a finish of long ago. In the next line the time is 23:00 on the
  // day of the finish at 20:10, and the finish goes too.
  EXPECT_EQ(text(set_status(book_id, reading, {}, today)), "reading_status=null");
  EXPECT_EQ(text(set_status(book_id, reading, {}, "2024-03-05T23:00:00Z")), "reading_status=null finished_at=null");

  // The day is what counts: the stored finish at 20:10 is already on 2024-03-05, so it isn't
  // replaced by noon.
  EXPECT_EQ(text(mark_read_on(book_id, reading, "2024-03-05", today)), "");
  // Begins with a space because it follows other operations in the line that text() writes.
  const std::string progress = R"( reading_progress_manual={"approximate":false,"percent":100.0,"reached_end":true,)"
                               R"("source":"manual","source_kind":"manual","updated_at":")" +
                               today + "\"}";
  // A day without a time is stored as noon UTC.
  EXPECT_EQ(text(mark_read_on(book_id, reading, "2024-03-06", today)), R"(finished_at="2024-03-06T12:00:00Z")");
  EXPECT_EQ(text(mark_read(book_id, today)), R"(reading_status="read" finished_at=")" + today + '"' + progress);
  EXPECT_EQ(text(mark_read_on(book_id, reading, {}, today)), "finished_at=null");
  reading.finished_at.reset();
  EXPECT_EQ(text(mark_read_on(book_id, reading, {}, today)), "");
  reading.status = Shelf::reading;
  // The book wasn't read yet, so the status and full progress are written too. The finish is set
  // to null even though there was none.
  EXPECT_EQ(text(mark_read_on(book_id, reading, {}, today)), R"(reading_status="read" finished_at=null)" + progress);
}

TEST(Edits, AWorkOnAShelfKeepsWhatItIs) {
  using Finished = std::optional<std::optional<std::string>>;
  // The outer optional says whether the finish is to change at all, the inner one what it becomes.
  // Plain {} leaves the stored date alone, while unknown writes null.
  const Finished unknown{std::optional<std::string>()}, may{"2026-05-05T12:00:00Z"};
  const model::WorkSnapshot sea{"Sea", {"A"}};
  // With no status stored or wanted, the finish and the snapshot given are not written.
  EXPECT_EQ(text(set_work_status(book_id, {}, {}, may, sea, today)), "");
  EXPECT_EQ(text(set_work_status(book_id, {}, Shelf::read, unknown, sea, today)),
            R"(work:reading_status="read" work:finished_at=null work:work={"authors":["A"],"title":"Sea"})");
  EntityState state;
  state.fields["reading_status"].value = "read";
  state.fields["finished_at"].value = today;
  state.fields["work"].value = json::to_value(sea);
  // Everything is equal to what is stored, so the time "later" isn't used.
  EXPECT_EQ(text(set_work_status(book_id, state, Shelf::read, {}, sea, "later")), "");
  EXPECT_EQ(text(set_work_status(book_id, state, Shelf::read, may, {}, today)),
            R"(work:finished_at="2026-05-05T12:00:00Z")");
  EXPECT_EQ(text(set_work_status(book_id, state, Shelf::read, unknown, model::WorkSnapshot{"Sea"}, today)),
            R"(work:finished_at=null work:work={"title":"Sea"})");
  // A work that is being read has no finish, so the date given is dropped and null is written.
  EXPECT_EQ(text(set_work_status(book_id, state, Shelf::reading, may, {}, today)),
            R"(work:reading_status="reading" work:finished_at=null work:started_at=")" + today + '"');
}

TEST(Edits, MembersOfSetsChangeOnce) {
  EntityState state = with_members("tags", {"Sea", "Wind"});
  state.sets["tags"]["Sea"].adds.insert(Id::random());
  // Has a removal but no add, so it isn't a member and can be added again below.
  state.sets["tags"]["Gone"].removed.insert(Id::random());
  const Entity book{"book", book_id, state};
  EXPECT_EQ(text(set_member(book, "tags", "Sea", true)), "");
  EXPECT_EQ(text(set_member(book, "tags", "Sea", false)), "-Sea2");
  EXPECT_EQ(text(set_member(book, "tags", "Gone", true)), "+Gone");
  EXPECT_EQ(text(set_member(book, "collections", "Sea", false)), "");
  // A rename is a removal of all observed tags followed by an addition. If the new name is already
  // a member, as Wind is in the next line, the removal is enough.
  EXPECT_EQ(text(rename_member(book, "tags", "Sea", "Ocean")), "-Sea2 +Ocean");
  EXPECT_EQ(text(rename_member(book, "tags", "Sea", "Wind")), "-Sea2");
  EXPECT_EQ(text(rename_member(book, "tags", "Sea", "Sea")), "");
  EXPECT_EQ(text(rename_member(book, "tags", "Gone", "Back")), "");  // it was taken off before
}

TEST(Edits, AShelfGetsOnlyTheSettingsThatChange) {
  const auto change = [](const std::optional<Collection>& before, const model::ShelfSettings& settings) {
    return text(change_collection(book_id, before, settings));
  };
  model::ShelfSettings settings{"Sea", model::Audience::private_, ""};
  // Private and an empty description are what a new shelf has anyway, so just the name is written.
  EXPECT_EQ(change({}, settings), R"(name="Sea")");
  const Collection before{book_id, "Sea", model::Audience::public_, "D", 3};
  EXPECT_EQ(change(before, settings), R"(audience="private" description="")");
  EXPECT_EQ(change(before, {.position = 3}), "");
  EXPECT_EQ(change(before, {.position = 4}), "position=4.0");
  // Clearing needs its own flag, since an absent position means that it stays as it is. On a new
  // shelf there is nothing to clear.
  EXPECT_EQ(change(before, {.clear_position = true}), "position=null");
  EXPECT_EQ(change({}, {.clear_position = true}), "");
}
