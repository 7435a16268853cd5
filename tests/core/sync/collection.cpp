/*
 * Tests a collection from its stored fields to its place in a list. check_collection_field decides
 * what may be written, read_collection turns an entity's state into a Collection or nothing, and
 * shelf_order gives the key by which collections are sorted. Reading is more lenient than writing:
 * a value that the check refuses may still be in the state and must be read somehow.
 */
#include "core/sync/collection.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/sync/validate.h"
#include "tests/support/repeated.h"

using namespace core::sync;
using support::repeated;

TEST(Collection, OnlyGoodValuesMayBeWritten) {
  // Name has two limits. 201 times x is too long by characters, while 129 times Ж is too long by
  // bytes, since each takes two: 258 against 256. The description's limit counts characters, so
  // 2000 times Ж passes with its 4000 bytes.
  const struct {
    std::string field;
    json::Value value;
    std::string expected;  // empty: accepted
  } cases[] = {
      {"name", "Sea & wind", ""},
      {"name", " Reading ", "must be trimmed"},
      {"name", "\xC2\xA0", "Name can't be empty."},
      {"name", 5, "must be a string"},
      {"name", std::string(200, 'x'), ""},
      {"name", std::string(201, 'x'), "Name is too long."},
      {"name", repeated(128, "Ж"), ""},
      {"name", repeated(129, "Ж"), "Name is too long."},  // a book keeps it as an element, of at most 256 bytes
      {"name", "a\tb", "Name can't contain control characters."},
      {"name", "a\xC2\x85z", "Name can't contain control characters."},
      {"description", {}, "must be a string"},
      {"description", repeated(2000, "Ж"), ""},
      {"description", repeated(2001, "Ж"), "at most 2000 characters"},
      {"description", "a\nb", ""},
      {"description", "a\tb", "no control characters"},
      {"audience", "followers", ""},
      {"audience", "Public", "must be private, followers or public"},
      {"position", {}, ""},
      {"position", -2.5, ""},
      {"position", "3", "must be a number or null"},
      {"of_a_newer_program", 1, ""},
  };
  for (const auto& [field, value, expected] : cases) {
    const Refusal refusal = check_collection_field(field, value);
    // The table leaves out the common start of the message: "must be trimmed" stands for "bad
    // value for name: must be trimmed".
    EXPECT_EQ(refusal ? refusal->message : "", expected.empty() ? "" : "bad value for " + field + ": " + expected);
  }
}

TEST(Collection, IsListedByWhatItsFieldsSay) {
  const core::Id id = core::Id::random();
  model::EntityState state;
  state.created = true;
  // Being created isn't enough: without a name there is no collection to list.
  EXPECT_EQ(read_collection(id, state), std::nullopt);
  state.fields["name"].value = "Sea";
  EXPECT_EQ(read_collection(id, state), (Collection{id, "Sea"}));
  // An unknown audience is read as private, so a shelf isn't shown to more people than this
  // program can tell.
  state.fields["audience"].value = "friends";  // another program's
  state.fields["position"].value = 3;
  state.fields["description"].value = "D";
  EXPECT_EQ(read_collection(id, state), (Collection{id, "Sea", model::Audience::private_, "D", 3}));
  state.fields["audience"].value = "public";
  EXPECT_EQ(read_collection(id, state)->audience, model::Audience::public_);
  // The fields are all still there, but the deletion outweighs them.
  state.deleted.emplace();
  EXPECT_EQ(read_collection(id, state), std::nullopt);
}

TEST(Collection, ShelvesWithAPositionComeFirst) {
  std::vector<Collection> shelves{{{}, "apple"}, {{}, "b", {}, {}, 2}, {{}, "Apple"},       {{}, "Ärger"},
                                  {{}, "Zebra"}, {{}, "a", {}, {}, 1}, {{}, "C", {}, {}, 2}};
  // This sort isn't stable, so the key itself must settle ties such as Apple and apple. Plain byte
  // order would put C before b, and Ärger after Zebra.
  std::ranges::sort(shelves, {}, [](const Collection& one) { return shelf_order(one.position, one.name); });
  std::string names;
  for (const Collection& shelf : shelves) names += shelf.name + " ";
  EXPECT_EQ(names, "a b C Apple apple Ärger Zebra ");
}
