/*
 * Plain values that hold lore as text and labels for display, and the functions that make them
 * from the records in records.h. A LoreOverview becomes a LorePageView, with its entries grouped
 * in sections, or a LoreSearchView, with one flat list. A LoreEntity becomes a LoreEntityView, and
 * a LoreBookOverview a BookOverview. The views own their strings and lists, so they can outlive
 * the records. Each view struct compares all its members, so a new field takes part in equality at
 * once, and its type needs an operator== too.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/model/lore/records.h"

// Lore as it is shown. The service has cut it at the reader's position: what lies beyond has no text here.
namespace model {

// In the order of a page's sections.
enum class LoreKind { character, place, faction, organisation, magic, creature, object, event, concept_, title, other };
// The numbers differ from those of PositionSource, because progress comes first: asked is 0 there
// and 1 here. Convert by name, not by a cast. The same goes for LoreKind and EntityKind, where
// place is 1 here and 2 there.
enum class LorePositionSource { progress, asked, manual, shelf, default_ };
// Prominence has a fourth value, unknown, which has no counterpart here, so a conversion must
// settle on one of these three.
enum class LoreProminence { main, supporting, minor };
// Four tones cover the nine values of StatusValue, so the tone alone can't tell which status it
// was; the label has to say it.
enum class LoreStatusTone { fine, trouble, gone, neutral };

std::string lore_kind_title(LoreKind kind);  // "Characters"
std::string lore_kind_label(LoreKind kind);  // "Character"
std::string lore_kind_name(LoreKind kind);   // "character", as the service calls it

struct LoreScopeRef {
  bool is_series = false;
  Id id;
  std::string title;
  bool operator==(const LoreScopeRef&) const = default;
};

struct LorePositionView {
  Id work_id;
  std::string book_title;
  std::optional<std::uint32_t> chapter;  // none: the book is read to its end
  std::uint32_t chapters = 0;
  // Written out because {} would give progress, which would claim that the position came from
  // reading.
  LorePositionSource source = LorePositionSource::default_;
  std::string label, boundary, source_note;
  bool operator==(const LorePositionView&) const = default;
};

struct LoreStatusView {
  std::string label, text;
  LoreStatusTone tone = LoreStatusTone::neutral;
  std::string when;
  bool operator==(const LoreStatusView&) const = default;
};

struct LoreEntryView {
  Id id;
  LoreKind kind{};
  std::string name;
  std::optional<std::string> summary;
  std::optional<LoreStatusView> status;
  std::string first_seen, accessibility_label;
  LoreProminence prominence{};
  std::optional<std::string> matched;  // the alias by which a search found it
  bool operator==(const LoreEntryView&) const = default;
};

struct LoreSectionView {
  LoreKind kind{};
  std::string title;
  // An entry may be in either list, so code that looks one up by id has to go through both.
  std::vector<LoreEntryView> entries, more;
  std::optional<std::string> more_label;
  std::uint32_t minor_count = 0;
  std::optional<std::string> minor_note;
  bool operator==(const LoreSectionView&) const = default;
};

struct LoreBookView {
  Id work_id;
  std::string title;
  std::uint32_t chapters = 0;
  std::string label;  // "Book 2"; empty outside a series
  bool operator==(const LoreBookView&) const = default;
};

struct LorePageView {
  bool available = false;
  LoreScopeRef scope;
  // May be absent here, while LoreEntityView holds its position outright; code shared by the two
  // has to allow for none.
  std::optional<LorePositionView> position;
  std::vector<LoreBookView> books;
  std::vector<LoreSectionView> sections;
  std::string empty_title, empty_message, search_prompt;
  bool operator==(const LorePageView&) const = default;
};

struct LoreSearchView {
  std::string query;
  std::vector<LoreEntryView> entries;
  std::string empty_message;
  bool operator==(const LoreSearchView&) const = default;
};

struct LoreDirectoryEntry {
  LoreScopeRef scope;
  std::string subtitle;
  bool yours = false;
  bool operator==(const LoreDirectoryEntry&) const = default;
};

struct LoreLinkView {
  Id id;
  std::string name;
  LoreKind kind{};
  bool operator==(const LoreLinkView&) const = default;
};

struct LoreBlockView {  // a passage
  Id id;
  std::optional<std::string> text;  // none while it is hidden
  bool on_request = false;          // shown only because the reader asked
  std::string spoiler_label, short_label;
  std::uint32_t words = 0;
  // With reveal_chapter this makes up a Reveal, which is what RevealLoreRequest takes as through.
  // To ask for this passage alone, its id goes into items instead.
  Id reveal_work_id;
  std::uint32_t reveal_chapter = 0;
  std::string reveal_through_label, accessibility_label;
  bool operator==(const LoreBlockView&) const = default;
};

using LoreInfoValue = std::variant<std::string, LoreLinkView, LoreBlockView>;

struct LoreInfoRowView {
  std::string label;
  // One row can mix plain text, links and passages, so check which alternative a value holds
  // before reading it. Two values are equal only if they hold the same alternative: a text "Rome"
  // never equals a link named "Rome".
  std::vector<LoreInfoValue> values;
  bool operator==(const LoreInfoRowView&) const = default;
};

struct LoreDigestSectionView {
  std::string title;
  std::vector<LoreBlockView> blocks;
  bool operator==(const LoreDigestSectionView&) const = default;
};

struct LoreRelationView {
  Id other_id;
  std::string other_name;
  LoreKind other_kind{};
  std::string label, text, when;
  bool operator==(const LoreRelationView&) const = default;
};

struct LoreRelationGroupView {
  std::string title;
  std::vector<LoreRelationView> relations;
  // Kept as passages rather than relations because a LoreBlockView has no field for the other
  // entry: its name, kind and id don't come along while the relation is hidden.
  std::vector<LoreBlockView> hidden;
  bool operator==(const LoreRelationGroupView&) const = default;
};

struct LoreAliasView {
  std::string name, label;
  bool operator==(const LoreAliasView&) const = default;
};

struct LoreFactView {
  std::string label, text, when;
  bool operator==(const LoreFactView&) const = default;
};

struct LoreEntityView {
  Id id;
  LoreKind kind{};
  std::string kind_label, name;
  LoreScopeRef scope;
  LorePositionView position;
  std::string first_seen;
  std::vector<LoreAliasView> aliases;
  std::optional<LoreStatusView> status;
  // Uses the same type as the present status, so one way of showing a status serves both; `when`
  // sets the steps apart.
  std::vector<LoreStatusView> timeline;
  std::vector<LoreFactView> facts;
  std::vector<LoreRelationView> relationships;
  std::vector<std::string> traits, appears_in;
  LoreProminence prominence{};
  std::vector<LoreInfoRowView> infobox;
  std::vector<LoreDigestSectionView> sections;
  bool has_digest = false;  // else the sections are made of its facts
  std::vector<LoreRelationGroupView> relationship_groups;
  std::vector<LoreLinkView> factions;
  std::string facts_title;
  std::optional<std::string> reveal_all_label;
  // A flat list of ids, of the type that RevealLoreRequest holds in items, so revealing everything
  // needs no walk through infobox, sections and relationship_groups.
  std::vector<Id> hidden_ids;
  bool operator==(const LoreEntityView&) const = default;
};

struct BookOverviewItem {
  std::string name, line;
  std::optional<Id> entity_id;
  bool operator==(const BookOverviewItem&) const = default;
};

struct BookOverview {
  std::string premise;
  std::vector<std::string> story;
  std::string frame;
  std::vector<std::string> standing;
  std::vector<BookOverviewItem> characters, places;
  std::vector<std::string> themes;
  std::string caption;
  std::optional<std::string> later_note;
  bool operator==(const BookOverview&) const = default;
};

// `source` stands in for the one that the service names.
LorePageView lore_page_view(const LoreOverview& page, std::optional<LorePositionSource> source = {});
// The query is only borrowed for the call; the view has a string of its own for it.
LoreSearchView lore_search_view(const LoreOverview& found, std::string_view query);
LoreDirectoryEntry lore_directory_entry(const LoreDirectoryItem& item);
// `books` are those of its scope in reading order, or none when they are not known.
LoreEntityView lore_entity_view(const LoreEntity& entity, const std::vector<LoreBook>& books,
                                LorePositionSource source);
// The result has no work id and no chapter numbers of its own, so a caller who needs them must
// keep the record.
BookOverview book_overview_view(const LoreBookOverview& overview, bool always_show_spoilers);

}  // namespace model
