/*
 * Sorts what is known of an entity into the parts of its digest and finds the labels of its
 * infobox rows. Both functions are plain lookups without shared state: section_of decides by kind
 * and category in a switch, info_field searches a constant table by kind and key. The entity page
 * calls section_of for single facts when no ready-made sections were sent, and info_field for each
 * infobox key, where a null answer makes it show the key itself.
 */
#include "core/model/lore/digest.h"

namespace model {
namespace {

// A key is unique only within its kind: "type" stands under creature, place, faction and others
// with another hint each, so a lookup has to compare both members.
struct Row {
  EntityKind entity;
  InfoField field;
};
// clang-format off
constexpr Row rows[] = {
    {EntityKind::character, {"role", "Role", "their part in the story or occupation, a few words"}},
    {EntityKind::character, {"titles", "Titles", "ranks, offices or honorifics held"}},
    {EntityKind::character, {"people", "People", "species, people or nation"}},
    {EntityKind::character, {"origin", "Origin", "where they come from"}},
    {EntityKind::character, {"allegiance", "Allegiance", "the groups, houses or causes they serve"}},
    {EntityKind::creature, {"type", "Type", "what sort of being"}},
    {EntityKind::creature, {"habitat", "Found in", "where they live"}},
    {EntityKind::creature, {"notable_for", "Notable for", "what they are known for"}},
    {EntityKind::place, {"type", "Type", "city, region, building, …"}},
    {EntityKind::place, {"region", "Region", "where it is"}},
    {EntityKind::place, {"ruler", "Ruled by", "who governs or owns it"}},
    {EntityKind::place, {"notable_for", "Notable for", "what it is known for"}},
    {EntityKind::faction, {"type", "Type", "house, order, guild, nation, …"}},
    {EntityKind::faction, {"leader", "Led by", "its head or leaders"}},
    {EntityKind::faction, {"base", "Based in", "its seat or home"}},
    {EntityKind::faction, {"purpose", "Purpose", "what it exists to do"}},
    {EntityKind::magic, {"type", "Type", "what kind of power"}},
    {EntityKind::magic, {"source", "Source", "where the power comes from"}},
    {EntityKind::magic, {"users", "Used by", "who can use it"}},
    {EntityKind::magic, {"limits", "Limits", "its costs or limits"}},
    {EntityKind::object, {"type", "Type", "what it is"}},
    {EntityKind::object, {"owner", "Held by", "who has it"}},
    {EntityKind::object, {"powers", "Powers", "what it can do"}},
    {EntityKind::event, {"type", "Type", "battle, ceremony, disaster, …"}},
    {EntityKind::event, {"location", "Where", "where it happens"}},
    {EntityKind::event, {"participants", "Involving", "who takes part"}},
    {EntityKind::event, {"outcome", "Outcome", "how it ends"}},
    {EntityKind::concept_, {"type", "Type", "what sort of idea or custom"}},
    {EntityKind::concept_, {"notable_for", "Notable for", "why it matters"}},
    {EntityKind::title, {"type", "Type", "what sort of rank or office"}},
    {EntityKind::title, {"holders", "Held by", "who holds it"}},
};
// clang-format on

bool has_abilities(EntityKind entity) {
  // For the other kinds an ability fact goes to the overview, so a place with an ability gets no
  // section of its own for it.
  return entity == EntityKind::character || entity == EntityKind::creature || entity == EntityKind::magic ||
         entity == EntityKind::object;
}

}  // namespace

std::optional<DigestSection> section_of(EntityKind entity, FactCategory fact) {
  // Leaves the facts of an entity of unknown kind out of the digest; the page still lists them
  // among its facts.
  if (entity == EntityKind::unknown) return {};
  switch (fact) {
    case FactCategory::history:
    case FactCategory::status:
    case FactCategory::relationship:
    case FactCategory::secret:
    case FactCategory::unknown: return DigestSection::history;
    case FactCategory::ability: return has_abilities(entity) ? DigestSection::abilities : DigestSection::overview;
    case FactCategory::personality:
    case FactCategory::belief:
      // Only a character has a personality section; the belief of a faction, say, reads as part of
      // its overview.
      return entity == EntityKind::character ? DigestSection::personality : DigestSection::overview;
    case FactCategory::identity:
    case FactCategory::affiliation:
    case FactCategory::goal:
    case FactCategory::description: break;
  }
  return DigestSection::overview;
}

const InfoField* info_field(EntityKind entity, std::string_view key) {
  // The table has no rows for organisation, so without this swap each of its lookups would end in
  // null.
  if (entity == EntityKind::organisation) entity = EntityKind::faction;  // they share one list
  for (const Row& row : rows) {
    // The pointer leads into the constant table, so it stays valid for the whole run and the
    // caller must not free it.
    if (row.entity == entity && row.field.key == key) return &row.field;
  }
  return nullptr;
}

}  // namespace model
