/*
 * Checks which digest section a fact is filed under, given the kind of its entity, and which info
 * fields a kind has. Both lookups are plain calls on values; where nothing matches they yield an
 * empty optional or a null pointer.
 */
#include "core/model/lore/digest.h"

#include <gtest/gtest.h>

namespace model {
namespace {

TEST(LoreDigest, FilesEachFactWhereItsEntityShowsIt) {
  const struct {
    EntityKind entity;
    FactCategory fact;
    std::optional<DigestSection> section;
  } cases[] = {{EntityKind::unknown, FactCategory::history, {}},
               {EntityKind::place, FactCategory::ability, DigestSection::overview},
               {EntityKind::creature, FactCategory::ability, DigestSection::abilities},
               {EntityKind::character, FactCategory::belief, DigestSection::personality},
               {EntityKind::object, FactCategory::belief, DigestSection::overview},
               {EntityKind::title, FactCategory::unknown, DigestSection::history}};
  for (const auto& [entity, fact, section] : cases) {
    EXPECT_EQ(section_of(entity, fact), section) << static_cast<int>(entity) << " " << static_cast<int>(fact);
  }
}

TEST(LoreDigest, KnowsTheFieldsOfEachKind) {
  EXPECT_EQ(info_field(EntityKind::character, "type"), nullptr);
  EXPECT_EQ(info_field(EntityKind::character, "Role"), nullptr);
  ASSERT_NE(info_field(EntityKind::place, "type"), nullptr);
  EXPECT_EQ(info_field(EntityKind::place, "type")->hint, "city, region, building, …");
  // Compares pointers, not contents: both kinds must be handed the very same field object, so an
  // equal copy for organisations would fail here.
  EXPECT_EQ(info_field(EntityKind::faction, "leader"), info_field(EntityKind::organisation, "leader"));
}

}  // namespace
}  // namespace model
