/*
 * Holds lore in the shape in which it travels as JSON: each enum and struct is followed by its
 * JSON_DECLARE. Small records nest by value in larger ones, so a type has to stand above those
 * that hold it. A Reveal, a work with a chapter, places a piece of lore in the story, and LoreItem
 * joins one to a passage. These build up to LoreEntity, which gathers all that is held about one
 * entry, while LoreOverview carries only summaries of entries beside the books of a scope.
 * PutLorePosition and RevealLoreRequest carry a new position and a choice of items to reveal.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

// A member declared as `EntityKind kind{}` starts at the first enumerator, so a record that was
// never filled says character, not unknown. The other enums here behave alike: a StatusValue left
// at {} says alive.
enum class EntityKind {
  character,
  creature,
  place,
  faction,
  organisation,
  magic,
  object,
  event,
  concept_,
  title,
  unknown
};
JSON_DECLARE(EntityKind);

enum class Prominence { main, supporting, minor, unknown };
JSON_DECLARE(Prominence);

enum class ScopeKind { series, work, unknown };
JSON_DECLARE(ScopeKind);

enum class MomentKind { event, status, unknown };
JSON_DECLARE(MomentKind);

enum class LaterKind { alias, status, relationship, unknown };
JSON_DECLARE(LaterKind);

enum class Layer { main, frame, tale, unknown };
JSON_DECLARE(Layer);

enum class FactCategory {
  identity,
  history,
  status,
  relationship,
  affiliation,
  ability,
  goal,
  secret,
  personality,
  belief,
  description,
  unknown
};
JSON_DECLARE(FactCategory);

enum class DigestSection { overview, personality, abilities, history, portrait, unknown };
JSON_DECLARE(DigestSection);

enum class RelationshipKind {
  family,
  friend_,
  ally,
  enemy,
  rival,
  mentor,
  romantic,
  master_servant,
  employer,
  political,
  member,
  unknown
};
JSON_DECLARE(RelationshipKind);

enum class AliasKind { name, nickname, title, false_identity, epithet, unknown };
JSON_DECLARE(AliasKind);

enum class PositionSource { asked, manual, shelf, default_, unknown };
JSON_DECLARE(PositionSource);

enum class StatusValue { alive, dead, missing, captured, imprisoned, injured, identity_revealed, destroyed, unknown };
JSON_DECLARE(StatusValue);

struct Reveal {
  Id work_id;
  std::uint32_t chapter = 0;
};
JSON_DECLARE(Reveal);

struct LorePosition {
  Id work_id;
  // Optional so that a position without a chapter stays distinct from chapter 0. PutLorePosition
  // has no such state: its chapter is a number in every case.
  std::optional<std::uint32_t> chapter;
  PositionSource source{};
  std::string text;
};
JSON_DECLARE(LorePosition);

struct LoreScope {
  ScopeKind kind{};
  Id id;
  std::string title;
};
JSON_DECLARE(LoreScope);

struct LoreEntityRef {
  Id id;
  EntityKind kind{};
  std::string name;
};
JSON_DECLARE(LoreEntityRef);

struct LoreItem {
  Id id;
  Reveal revealed;
  // No text is not the same as an empty text. The id, the reveal and the word count have their own
  // fields, so a passage without its text can still be described and asked for.
  std::optional<std::string> text;
  std::uint32_t words = 0;
  bool on_request = false;
};
JSON_DECLARE(LoreItem);

struct LoreStatus {
  StatusValue value{};
  std::string text;
  Reveal revealed;
};
JSON_DECLARE(LoreStatus);

struct LoreRelationship {
  std::optional<Id> id;
  LoreEntityRef other;
  RelationshipKind kind{};
  std::string text;
  Reveal revealed;
};
JSON_DECLARE(LoreRelationship);

struct LoreAlias {
  std::string name;
  AliasKind kind{};
  Reveal revealed;
  bool minor = false;
};
JSON_DECLARE(LoreAlias);

struct LoreFact {
  Id id;
  FactCategory category{};
  std::optional<StatusValue> status;
  std::string text;
  Reveal revealed;
};
JSON_DECLARE(LoreFact);

struct LoreTrait {
  std::string text;
  Reveal revealed;
};
JSON_DECLARE(LoreTrait);

// The type does not tie the two optionals to kind: test each before use, even when kind is status
// or relationship.
struct LoreLater {
  LaterKind kind{};
  LoreItem item;
  std::optional<StatusValue> status;
  std::optional<LoreRelationship> relationship;
};
JSON_DECLARE(LoreLater);

struct LoreInfoField {
  std::string field;
  std::vector<LoreItem> items;
};
JSON_DECLARE(LoreInfoField);

struct LoreDigestSection {
  DigestSection section{};
  std::vector<LoreItem> items;
};
JSON_DECLARE(LoreDigestSection);

struct LoreMoment {
  MomentKind kind{};
  LoreItem item;
  std::optional<StatusValue> status;
  Layer layer = Layer::main;
  bool twist = false, key = false;
};
JSON_DECLARE(LoreMoment);

struct LoreConnection {
  LoreEntityRef other;
  RelationshipKind kind{};
  // Earlier kinds stand apart from the present one in kind, so a friend who became an enemy can be
  // told from one who was an enemy throughout.
  std::vector<RelationshipKind> formerly;
  std::string text;
  Reveal first, latest;
  std::uint32_t chapters = 0;
  bool key = false, minor = false;
};
JSON_DECLARE(LoreConnection);

struct LoreStatusChange {
  StatusValue value{};
  std::string text;
  Reveal revealed;
  std::uint32_t count = 0;
  // None when no end is given. A Reveal with chapter 0 would still be a place in a book, not an
  // absence.
  std::optional<Reveal> until;
  bool minor = false, recovered = false;
};
JSON_DECLARE(LoreStatusChange);

struct LoreEntity {
  Id id;
  EntityKind kind{};
  std::string name;
  LoreScope scope;
  LorePosition position;
  Reveal first_seen;
  std::vector<LoreAlias> aliases;
  std::optional<LoreStatus> status;
  std::vector<LoreFact> facts;
  std::vector<LoreRelationship> relationships;
  std::vector<LoreTrait> traits;
  std::vector<Id> appears_in;
  // Written out because {} would give main: an entry whose prominence is never set counts as
  // supporting.
  Prominence prominence = Prominence::supporting;
  std::vector<LoreInfoField> infobox;
  std::vector<LoreDigestSection> sections;
  std::vector<LoreItem> portrait;
  std::vector<LoreLater> later;
  std::vector<LoreConnection> connections;
  std::vector<LoreStatusChange> status_changes;
  std::vector<LoreMoment> moments;
};
JSON_DECLARE(LoreEntity);

struct LoreEntitySummary {
  Id id;
  EntityKind kind{};
  std::string name;
  std::optional<std::string> summary;
  std::optional<LoreStatus> status;
  Reveal first_seen;
  Prominence prominence = Prominence::supporting;
  std::optional<std::string> matched;
};
JSON_DECLARE(LoreEntitySummary);

struct LoreBook {
  Id work_id;
  std::string title;
  std::uint32_t chapters = 0;
  // A double leaves room between neighbours, as 1.5 between books 1 and 2; none differs from
  // position 0.
  std::optional<double> position;
};
JSON_DECLARE(LoreBook);

struct LoreOverview {
  // Starts false, so an overview that was only default-made does not pass for one with lore.
  bool available = false;
  LoreScope scope;
  std::optional<LorePosition> position;
  std::vector<LoreBook> books;
  std::vector<LoreEntitySummary> entities;
};
JSON_DECLARE(LoreOverview);

struct LoreDirectoryItem {
  LoreScope scope;
  std::uint32_t books = 0, entries = 0;
  bool yours = false;
};
JSON_DECLARE(LoreDirectoryItem);
// Page is a template, so declaring the item does not cover a page of them; this instance needs its
// own line.
JSON_DECLARE(Page<LoreDirectoryItem>);

struct LoreBookOverviewItem {
  std::string name, line;
  std::optional<Id> entity_id;
};
JSON_DECLARE(LoreBookOverviewItem);

struct LoreBookOverview {
  Id work_id;
  std::uint32_t chapter = 0, chapters = 0;
  std::optional<LorePosition> position;
  bool later = false;
  std::string premise;
  std::vector<std::string> story;
  std::string frame;
  std::vector<std::string> standing;
  std::vector<LoreBookOverviewItem> characters, places;
  std::vector<std::string> themes;
};
JSON_DECLARE(LoreBookOverview);

struct PutLorePosition {
  Id work_id;
  std::uint32_t chapter = 0;
};
JSON_DECLARE(PutLorePosition);

// The two members are independent: either, both or neither may be set. A default-made request has
// no items and no limit, so it names nothing to reveal.
struct RevealLoreRequest {
  std::vector<Id> items;
  std::optional<Reveal> through;
};
JSON_DECLARE(RevealLoreRequest);

}  // namespace model
