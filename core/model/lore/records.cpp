/*
 * Ties the enumerations and records of lore to their names in JSON, so that the codec can convert
 * between the two. It holds no logic of its own: each type gets one declaration that lists its
 * strings or its members. The enumerations come first, then the small records such as Reveal and
 * LoreItem, then those built from them, such as LoreEntity and LoreOverview. A member missing from
 * its list has no part in the JSON, so a new one has to be added both to the struct and here.
 */
#include "core/model/lore/records.h"

#include "core/json/codec.h"

namespace model {

// These strings are the spelling on the wire and can't follow a renaming in C++. Some differ from
// their enumerators already, because "friend", "default" and "concept" are keywords and the code
// has friend_, default_ and concept_. Each list ends with "unknown", for which the pages have a
// fallback. The label tables for facts, relations, aliases and statuses run in the same order as
// the lists here: "romantic" is the seventh relationship and "Romance" the seventh label. A new
// value therefore needs a row at the same place there too.
JSON_OPEN_ENUM(EntityKind, "character", "creature", "place", "faction", "organisation", "magic", "object", "event",
               "concept", "title", "unknown")
JSON_OPEN_ENUM(Prominence, "main", "supporting", "minor", "unknown")
JSON_OPEN_ENUM(ScopeKind, "series", "work", "unknown")
JSON_OPEN_ENUM(MomentKind, "event", "status", "unknown")
JSON_OPEN_ENUM(LaterKind, "alias", "status", "relationship", "unknown")
JSON_OPEN_ENUM(Layer, "main", "frame", "tale", "unknown")
JSON_OPEN_ENUM(FactCategory, "identity", "history", "status", "relationship", "affiliation", "ability", "goal",
               "secret", "personality", "belief", "description", "unknown")
JSON_OPEN_ENUM(DigestSection, "overview", "personality", "abilities", "history", "portrait", "unknown")
JSON_OPEN_ENUM(RelationshipKind, "family", "friend", "ally", "enemy", "rival", "mentor", "romantic", "master_servant",
               "employer", "political", "member", "unknown")
JSON_OPEN_ENUM(AliasKind, "name", "nickname", "title", "false_identity", "epithet", "unknown")
JSON_OPEN_ENUM(PositionSource, "asked", "manual", "shelf", "default", "unknown")
JSON_OPEN_ENUM(StatusValue, "alive", "dead", "missing", "captured", "imprisoned", "injured", "identity_revealed",
               "destroyed", "unknown")
JSON_RECORD(Reveal, F(work_id), F(chapter))
JSON_RECORD(LorePosition, F(work_id), F(chapter), F(source), F(text))
JSON_RECORD(LoreScope, F(kind), F(id), F(title))
JSON_RECORD(LoreEntityRef, F(id), F(kind), F(name))
JSON_RECORD(LoreItem, F(id), F(revealed), F(text), F(words), F(on_request, dflt))
JSON_RECORD(LoreStatus, F(value), F(text), F(revealed))
JSON_RECORD(LoreRelationship, F(id), F(other), F(kind), F(text), F(revealed))
JSON_RECORD(LoreAlias, F(name), F(kind), F(revealed), F(minor, dflt))
JSON_RECORD(LoreFact, F(id), F(category), F(status), F(text), F(revealed))
JSON_RECORD(LoreTrait, F(text), F(revealed))
JSON_RECORD(LoreLater, F(kind), F(item), F(status), F(relationship))
JSON_RECORD(LoreInfoField, F(field), F(items))
JSON_RECORD(LoreDigestSection, F(section), F(items))
JSON_RECORD(LoreMoment, F(kind), F(item), F(status), F(layer, dflt), F(twist, dflt), F(key, dflt))
JSON_RECORD(LoreConnection, F(other), F(kind), F(formerly, dflt), F(text), F(first), F(latest), F(chapters),
            F(key, dflt), F(minor, dflt))
JSON_RECORD(LoreStatusChange, F(value), F(text), F(revealed), F(count), F(until), F(minor, dflt), F(recovered, dflt))
JSON_RECORD(LoreEntity, F(id), F(kind), F(name), F(scope), F(position), F(first_seen), F(aliases), F(status), F(facts),
            F(relationships), F(traits), F(appears_in), F(prominence, dflt), F(infobox, dflt), F(sections, dflt),
            F(portrait, dflt), F(later, dflt), F(connections, dflt), F(status_changes, dflt), F(moments, dflt))
JSON_RECORD(LoreEntitySummary, F(id), F(kind), F(name), F(summary), F(status), F(first_seen), F(prominence, dflt),
            F(matched))
JSON_RECORD(LoreBook, F(work_id), F(title), F(chapters), F(position))
JSON_RECORD(LoreOverview, F(available), F(scope), F(position), F(books), F(entities))
JSON_RECORD(LoreDirectoryItem, F(scope), F(books), F(entries), F(yours))
JSON_RECORD(Page<LoreDirectoryItem>, F(items, tolerant), F(next_cursor))
JSON_RECORD(LoreBookOverviewItem, F(name), F(line), F(entity_id))
JSON_RECORD(LoreBookOverview, F(work_id), F(chapter), F(chapters), F(position), F(later), F(premise), F(story),
            F(frame, dflt), F(standing, dflt), F(characters, dflt), F(places, dflt), F(themes, dflt))
JSON_RECORD(PutLorePosition, F(work_id), F(chapter))
JSON_RECORD(RevealLoreRequest, F(items), F(through))

}  // namespace model
