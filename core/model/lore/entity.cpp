// The page of one character, place or thing.
#include <algorithm>
#include <map>
#include <utility>

#include "core/base/enumeration.h"
#include "core/base/words.h"
#include "core/model/lore/digest.h"
#include "core/model/lore/elements.h"

namespace model {
namespace {

// Limits the hidden blocks shown under "Revealed later"; their full number goes into the title
// instead.
constexpr std::size_t most_hidden_relations = 3;

// Each in the order of its enumeration.
constexpr const char* alias_labels[] = {"Name", "Nickname", "Title", "False identity", "Also called", "Also called"};
// The empty label belongs to status: such facts go to the timeline, so it is never shown. "Note"
// stands for an unknown category.
constexpr const char* fact_labels[] = {"Identity",    "History", "",       "Relationship", "Allegiance",
                                       "Ability",     "Goal",    "Secret", "Personality",  "Belief",
                                       "Description", "Note"};
constexpr const char* relation_labels[] = {"Family",   "Friend",    "Ally",    "Enemy",
                                           "Rival",    "Mentor",    "Romance", "Master and servant",
                                           "Employer", "Political", "Member",  "Connection"};

// The order does three jobs: it is the order of the groups on the page, the index into
// group_titles, and the rank by which an entity with several relationships gets its one group,
// where the smaller value wins.
enum Group { members, family, allies, romance, mentors, enemies, allegiances, politics, others };
constexpr const char* group_titles[] = {
    "Members",          "Family",      "Friends & allies",   "Romance",          "Mentors & students",
    "Rivals & enemies", "Allegiances", "Service & politics", "Other connections"};

bool has_members(EntityKind kind) { return kind == EntityKind::faction || kind == EntityKind::organisation; }

Group group_of(EntityKind entity, const LoreRelationship& relationship) {
  switch (relationship.kind) {
    case RelationshipKind::member:
      // Membership reads differently from each side. On the page of a faction the other one is
      // among its members; on the page of a character who belongs to a faction, that faction is an
      // allegiance. Between two entities that are neither faction nor organisation it counts as
      // politics.
      return has_members(entity) ? members : has_members(relationship.other.kind) ? allegiances : politics;
    case RelationshipKind::family: return family;
    case RelationshipKind::friend_:
    case RelationshipKind::ally: return allies;
    case RelationshipKind::romantic: return romance;
    case RelationshipKind::mentor: return mentors;
    case RelationshipKind::enemy:
    case RelationshipKind::rival: return enemies;
    case RelationshipKind::master_servant:
    case RelationshipKind::employer:
    case RelationshipKind::political: return politics;
    case RelationshipKind::unknown: break;
  }
  return others;
}

// Some titles depend on the kind: the abilities section is "How it works" for magic and "Powers"
// for an object. A section that isn't known still gets a title, "More", so its text isn't lost.
std::string section_title(DigestSection section, EntityKind entity) {
  switch (section) {
    case DigestSection::overview: return "Overview";
    case DigestSection::personality: return "Personality";
    case DigestSection::abilities:
      return entity == EntityKind::magic ? "How it works" : entity == EntityKind::object ? "Powers" : "Abilities";
    case DigestSection::history: return entity == EntityKind::character ? "Story so far" : "History";
    case DigestSection::portrait: return "Appearance";
    case DigestSection::unknown: break;
  }
  return "More";
}

// Those with the same key together, in the order in which the keys first occur.
template <class T, class Key>
std::vector<std::vector<T>> gathered(const std::vector<T>& all, Key key) {
  std::vector<std::vector<T>> heaps;
  // Holds the index of each key's heap and not a pointer, because growing the outer vector may
  // move the heaps. The map only serves the lookup; its sorted order doesn't reach the result.
  // Keys A, B, A give the heaps {A, A} and {B}.
  std::map<Id, std::size_t> places;
  for (const T& one : all) {
    // For a known key emplace changes nothing and returns the old place, so the size offered here
    // is used only for a new key, whose heap the next line then adds at just that index.
    const auto [place, is_new] = places.emplace(key(one), heaps.size());
    if (is_new) heaps.emplace_back();
    heaps[place->second].push_back(one);
  }
  return heaps;
}

const Id& other_id(const LoreRelationship& relationship) { return relationship.other.id; }

// Holds references only, so entity and books must outlive it; lore_entity_view makes one and drops
// it before returning. The methods are const and build their results from these two alone, apart
// from infobox, which also reads the view.
struct EntityPage {
  const LoreEntity& entity;
  const LoreBooks& books;

  bool is_series() const { return entity.scope.kind == ScopeKind::series; }

  std::string title_of(const Id& work) const {
    const LoreBook* book = lore_book(books, work);
    return book ? book->title : "";
  }

  // An item without text is a hidden spoiler. The block still gets the number of words and the
  // place it comes from, so that the reader can decide whether to open it.
  LoreBlockView block(const LoreItem& item) const {
    const auto& [work, chapter] = item.revealed;
    const std::string when = seen_label(books, item.revealed);
    std::string briefly = chapter ? "ch. " + std::to_string(chapter) : "description";
    // The short label names the book only when it is needed: in a series of several books, for an
    // item from another book than the one the reader is in. For a reader in the second book,
    // chapter 5 of the third becomes "Book 3, ch. 5", while chapter 5 of the second stays "ch. 5".
    if (const LoreBook* book = lore_book(books, work);
        book && books.size() > 1 && is_series() && work != entity.position.work_id)
      briefly = "Book " + std::to_string(book - books.data() + 1) + ", " + briefly;
    std::string spoken = item.text.value_or("Hidden spoiler from " + when + ", about " + std::to_string(item.words) +
                                            " words. Press to reveal.");
    // Text that is present and marked on_request is a spoiler already opened, and a listener has
    // to be told so, as the text alone doesn't show it.
    if (item.text && item.on_request) spoken += " Spoiler from " + when + ", revealed.";
    return {item.id,
            item.text,
            item.on_request,
            "Spoiler · " + when,
            "Spoiler · " + briefly,
            item.words,
            work,
            chapter,
            "Reveal everything up to " + when,
            spoken};
  }

  LoreDigestSectionView section(std::string title, const std::vector<LoreItem>& items) const {
    LoreDigestSectionView view{std::move(title)};
    for (const LoreItem& item : items) view.blocks.push_back(block(item));
    return view;
  }

  std::vector<LoreDigestSectionView> digest() const {
    std::vector<LoreDigestSectionView> sections;
    for (const auto& [which, items] : entity.sections) {
      const std::string title = section_title(which, entity.kind);
      const auto by_book = gathered(items, [](const LoreItem& item) { return item.revealed.work_id; });
      // Only the history of a series is split, and only when its items come from more than one
      // book. "Story so far" then becomes one section for each book, with its title added, in the
      // order in which the books first occur among the items. A heap is never empty, so reading
      // its first item is sound.
      if (which == DigestSection::history && is_series() && by_book.size() > 1) {
        for (const auto& of_book : by_book)
          sections.push_back(section(title + " · " + title_of(of_book[0].revealed.work_id), of_book));
      } else {
        sections.push_back(section(title, items));
      }
    }
    return sections;
  }

  // Stands in for digest when the service sent no sections. The map puts the sections in the order
  // of DigestSection, while the facts keep their own order within each.
  std::vector<LoreDigestSectionView> digest_of_facts() const {
    std::map<DigestSection, std::vector<LoreItem>> items;
    // Status facts are left out because the timeline shows them, and an entity of unknown kind
    // gets no section at all. Since each item carries its text, its block comes out open.
    for (const LoreFact& fact : entity.facts)
      if (const auto which = section_of(entity.kind, fact.category); which && fact.category != FactCategory::status)
        items[*which].push_back({fact.id, fact.revealed, fact.text});
    std::vector<LoreDigestSectionView> sections;
    for (const auto& [which, own] : items) sections.push_back(section(section_title(which, entity.kind), own));
    return sections;
  }

  LoreRelationView relation(const LoreRelationship& relationship) const {
    const LoreEntityRef& other = relationship.other;
    return {other.id,
            other.name,
            lore_kind(other.kind),
            core::row_of(relation_labels, relationship.kind),
            relationship.text,
            seen_label(books, relationship.revealed)};
  }

  std::vector<LoreLinkView> links(Group group) const {  // each other entity once
    std::vector<LoreLinkView> all;
    // Looks at one group at a time, so an entity that is both family and an ally turns up in the
    // links of both groups, unlike in groups().
    for (const LoreRelationship& one : entity.relationships)
      if (group_of(entity.kind, one) == group && !std::ranges::count(all, one.other.id, &LoreLinkView::id))
        all.push_back({one.other.id, one.other.name, lore_kind(one.other.kind)});
    return all;
  }

  // One row for each other entity, in the first of the groups that it belongs to.
  std::vector<LoreRelationGroupView> groups() const {
    std::map<Group, std::vector<LoreRelationView>> rows;
    const auto rank = [&](const LoreRelationship& one) { return group_of(entity.kind, one); };
    for (const auto& with_one : gathered(entity.relationships, other_id)) {
      // Of all relationships with one entity, the one whose group comes first decides where the
      // row goes.
      const LoreRelationship& chosen = *std::ranges::min_element(with_one, {}, rank);
      // The search runs backwards, so the row takes the text of the last relationship of the
      // chosen kind. Say the list for one entity is ally in chapter 1, family in chapter 3, family
      // in chapter 7: the row stands under "Family" with the text of chapter 7, the label "Family
      // · Ally" and the time of chapter 1.
      LoreRelationView row =
          relation(*std::ranges::find(with_one.rbegin(), with_one.rend(), chosen.kind, &LoreRelationship::kind));
      std::vector<std::string> labels{row.label};
      // The chosen kind's label already stands first; the others follow in the order sent, each
      // just once.
      for (const LoreRelationship& one : with_one)
        if (const char* label = core::row_of(relation_labels, one.kind); !std::ranges::count(labels, label))
          labels.push_back(label);
      row.label = core::joined(labels, " · ");
      // Replaces the time that relation() set, so that the row tells when the two were first
      // linked in the list and not when the chosen text was revealed.
      row.when = seen_label(books, with_one.front().revealed);
      rows[rank(chosen)].push_back(std::move(row));
    }
    std::vector<LoreRelationGroupView> all;
    for (auto& [group, relations] : rows) all.push_back({group_titles[group], std::move(relations)});
    // Added after the loop so that it stands last, whatever the map holds. It appears as soon as
    // one later relationship was sent, hidden or not.
    if (std::ranges::count(entity.later, LaterKind::relationship, &LoreLater::kind)) all.push_back(later_group());
    return all;
  }

  LoreRelationGroupView later_group() const {
    LoreRelationGroupView group{"Revealed later"};
    for (const LoreLater& later : entity.later) {
      if (later.kind != LaterKind::relationship) continue;
      if (!later.item.text)
        group.hidden.push_back(block(later.item));
      else if (later.relationship)  // a hidden one names nobody, whatever the service sent with it
        group.relations.push_back(relation(*later.relationship));
    }
    // The title must be made before the cut, or the number would be lost: five hidden ones give
    // "Revealed later (5 hidden)" with three blocks, while exactly three are all shown and get no
    // number.
    if (group.hidden.size() > most_hidden_relations) {
      group.title += " (" + std::to_string(group.hidden.size()) + " hidden)";
      group.hidden.resize(most_hidden_relations);
    }
    return group;
  }

  void add_later(std::vector<LoreInfoValue>& values, LaterKind kind) const {
    for (const LoreLater& later : entity.later) {
      if (later.kind != kind) continue;
      LoreBlockView passage = block(later.item);
      // Puts the label in front, as in "Dead: …", but only when the text is open. For a hidden
      // passage the label would give away the very thing it hides.
      if (kind == LaterKind::status && later.status && passage.text)
        passage.text = lore_status(books, {*later.status}).label + ": " + *passage.text;
      values.push_back(std::move(passage));
    }
  }

  std::vector<LoreInfoRowView> infobox(const LoreEntityView& view) const {
    std::vector<LoreInfoRowView> rows;
    // Leaves out a row without values, so callers needn't check. The values may be of another type
    // than LoreInfoValue, such as links, and are converted while copied.
    const auto add = [&](const char* label, const auto& values) {
      if (!values.empty()) rows.push_back({label, {values.begin(), values.end()}});
    };
    std::vector<LoreInfoValue> names, status;
    for (const LoreAliasView& alias : view.aliases) names.push_back(alias.name);
    add_later(names, LaterKind::alias);
    add("Also known as", names);

    for (const auto& [key, items] : entity.infobox) {
      const InfoField* field = info_field(entity.kind, key);
      // A key that info_field doesn't know is shown as it was sent, so its values still reach the
      // page.
      rows.push_back({field ? std::string(field->label) : key});
      // Plain text is used only for what was open from the start. Hidden items, and those opened
      // on request, become blocks, which keep the id and the spoiler labels.
      for (const LoreItem& item : items)
        rows.back().values.push_back(item.text && !item.on_request ? LoreInfoValue(*item.text) : block(item));
    }

    // A faction or organisation shows just the number of its known members, and no row when there
    // are none; the names stand in the relationship groups. The other kinds get their family and
    // the groups they belong to.
    if (!has_members(entity.kind)) {
      add("Family", links(family));
      add("Member of", view.factions);
    } else if (const auto known = links(members).size()) {
      rows.push_back({"Members", {std::to_string(known) + " known so far"}});
    }

    // The current status goes in first, so that later ones follow it in the same row.
    if (view.status) status.push_back(view.status->label);
    add_later(status, LaterKind::status);
    add("Status", status);
    rows.push_back({"First appears", {seen_label(books, entity.first_seen)}});
    if (is_series() && !view.appears_in.empty()) rows.push_back({"Appears in", {core::joined(view.appears_in)}});
    return rows;
  }

  // Gathers what "reveal all" has to ask for: the ids of items without text in the infobox, the
  // sections and the later passages. It goes by the entity and not by the finished view, so hidden
  // relationships beyond the three shown are included.
  std::vector<Id> hidden_ids() const {
    std::vector<Id> ids;
    const auto note = [&](const LoreItem& item) {
      if (!item.text) ids.push_back(item.id);
    };
    for (const LoreInfoField& field : entity.infobox) std::ranges::for_each(field.items, note);
    for (const LoreDigestSection& sent : entity.sections) std::ranges::for_each(sent.items, note);
    for (const LoreLater& later : entity.later) note(later.item);
    return ids;
  }
};

}  // namespace

LoreEntityView lore_entity_view(const LoreEntity& entity, const LoreBooks& books, LorePositionSource source) {
  const EntityPage page{entity, books};
  LoreEntityView view{.id = entity.id,
                      .kind = lore_kind(entity.kind),
                      .kind_label = lore_kind_label(lore_kind(entity.kind)),
                      .name = entity.name,
                      .scope = lore_scope(entity.scope),
                      .position = lore_position(books, entity.position, source),
                      .first_seen = "First seen: " + seen_label(books, entity.first_seen),
                      .prominence = lore_prominence(entity.prominence),
                      .sections = entity.sections.empty() ? page.digest_of_facts() : page.digest(),
                      .has_digest = !entity.sections.empty(),
                      .relationship_groups = page.groups(),
                      .factions = page.links(allegiances),
                      .facts_title = "All facts and sources (" + std::to_string(entity.facts.size()) + ")",
                      .hidden_ids = page.hidden_ids()};
  // An alias that equals the entity's name is skipped, as "Also known as" would only repeat the
  // heading.
  for (const LoreAlias& alias : entity.aliases)
    if (alias.name != entity.name) view.aliases.push_back({alias.name, core::row_of(alias_labels, alias.kind)});
  if (entity.status) view.status = lore_status(books, *entity.status);
  // Splits the facts in two: those on status go to the timeline, the others to the list of facts.
  // A status fact without a value counts as unknown and reads "Status changed".
  for (const LoreFact& fact : entity.facts) {
    if (fact.category == FactCategory::status)
      view.timeline.push_back(
          lore_status(books, {fact.status.value_or(StatusValue::unknown), fact.text, fact.revealed}));
    else
      view.facts.push_back({core::row_of(fact_labels, fact.category), fact.text, seen_label(books, fact.revealed)});
  }
  for (const LoreRelationship& one : entity.relationships) view.relationships.push_back(page.relation(one));
  for (const LoreTrait& trait : entity.traits) view.traits.push_back(trait.text);
  // A work that isn't among the books has no title and is left out.
  for (const Id& work : entity.appears_in)
    if (std::string title = page.title_of(work); !title.empty()) view.appears_in.push_back(std::move(title));
  // Must come after the aliases, status, factions and appears_in are filled, because the infobox
  // reads them from the view; called earlier it would lack those rows.
  view.infobox = page.infobox(view);
  // With nothing hidden the label stays empty; one spoiler gets its own wording without a number.
  if (const std::size_t hidden = view.hidden_ids.size())
    view.reveal_all_label = hidden == 1 ? "Reveal the spoiler" : "Reveal all " + std::to_string(hidden) + " spoilers";
  return view;
}

}  // namespace model
