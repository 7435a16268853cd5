/*
 * Makes up a small story world and answers questions about lore with it. The first half builds
 * plain model records and passes them through the model's own view functions, so tests get views
 * shaped by that code and not written by hand. The second half is the client, which notes each
 * call as a readable line in `calls` and then answers through the FakeLibrary with whatever answer
 * is set. The two halves meet in the ids: they are made from short names, and the names are
 * remembered so that the lines can show them.
 */
#include "tests/fakes/lore_client.h"

#include "core/base/words.h"
#include "core/model/lore/elements.h"

namespace fakes {
namespace lore_demo {
namespace {

using namespace model;
using enum EntityKind;

// One map for the whole process, made on first use, so `id` also works while other static objects
// are being initialised. It is guarded because ids may be made on several threads.
core::Guarded<std::map<Id, std::string>>& names() {
  static core::Guarded<std::map<Id, std::string>> known;
  return known;
}

// An id that wasn't made by `id` from a name has no entry here and is shown as its own text.
std::string name_of(const Id& id) {
  const auto known = names().lock();
  return known->contains(id) ? known->at(id) : id.text();
}

Reveal glass(std::uint32_t chapter) { return {id("w-glass"), chapter}; }
Reveal iron(std::uint32_t chapter) { return {id("w-iron"), chapter}; }
// The 24 chapters of the first book are repeated in `overview`; change both together.
LoreBooks books() { return {{id("w-glass"), "The Glass Orchard", 24}, {id("w-iron"), "The Iron Orchard", 30}}; }
LoreScope scope() { return {ScopeKind::series, id("s-orchard"), "The Orchard Cycle"}; }

// The reader is placed in the first book whatever is passed: 12 gives "The Glass Orchard, chapter
// 12", and no chapter means the book is finished.
LorePosition at(std::optional<std::uint32_t> chapter) {
  return {id("w-glass"), chapter, PositionSource::asked,
          chapter ? "The Glass Orchard, chapter " + std::to_string(*chapter) : "Finished The Glass Orchard"};
}

LoreStatus captured() { return {StatusValue::captured, "Taken at the river gate.", glass(11)}; }
// Shared by the page and the search, so that both describe her alike.
LoreEntitySummary wren_in_short() {
  return {id("e-wren"), character, "Wren",          "A spy for the crown who arrived as the courier Pell.",
          {},           glass(2),  Prominence::main};
}

// An item whose text is left empty: a view learns where it is revealed and how many words it has,
// but not what it says.
LoreItem hidden(const char* name, Reveal point, std::uint32_t words = 5) { return {id(name), point, {}, words}; }
// The field's name also serves as the name of its item's id.
LoreInfoField known(const char* field, const char* text) { return {field, {{id(field), glass(2), text}}}; }
// The id is made from the text, so rewording a fact gives it another id, and two facts with the
// same text would share one.
LoreFact fact(FactCategory category, const char* text, std::uint32_t chapter, std::optional<StatusValue> status = {}) {
  return {id(text), category, status, text, glass(chapter)};
}
// The other side is entered as a character, so a tie to a faction has to be written out in full,
// as `wren` does for the Crown.
LoreRelationship with(const char* other, const char* name, RelationshipKind kind, const char* text,
                      std::uint32_t chapter) {
  return {{}, {id(other), character, name}, kind, text, glass(chapter)};
}

}  // namespace

// The same name gives the same id in each run, as it comes from a hash of the name. Repeated calls
// leave the remembered entry alone.
Id id(std::string_view name) {
  const Id made = Id::from_digest(core::sha256(name));
  names().lock()->emplace(made, name);
  return made;
}

LoreScopeRef series() { return lore_scope(scope()); }

LorePositionView position(std::optional<std::uint32_t> chapter, LorePositionSource source) {
  return lore_position(books(), at(chapter), source);
}

LorePageView page() {
  const auto entry = [](const char* key, EntityKind kind, const char* name, const char* summary, std::uint32_t chapter,
                        Prominence prominence = Prominence::main) {
    return LoreEntitySummary{id(key), kind, name, summary, {}, glass(chapter), prominence};
  };
  // All of these are revealed by chapter 9 at the latest, so none lies ahead of the reader, who is
  // in chapter 12.
  std::vector<LoreEntitySummary> entities{
      wren_in_short(),
      entry("e-ash", character, "Ash", "Keeper of the orchard gate.", 1),
      entry("e-magister", character, "Magister Holt", "Runs the glass houses and answers to no one.", 4),
      entry("e-tamsin", character, "Tamsin", "A glassblower's apprentice who carries messages.", 3,
            Prominence::supporting),
      entry("e-rook", character, "Rook", "Wren's older brother, a river pilot.", 5, Prominence::supporting),
      entry("e-larch", place, "Larch", "The walled town around the glass orchard.", 0),
      entry("e-gate", place, "The River Gate", "Where the canal leaves Larch.", 9),
      entry("e-crown", faction, "The Crown", "The distant power that sends its spies to Larch.", 6)};
  // Goes by position: the first entry is Wren and the second is Ash. Whoever reorders the list
  // must move these indexes too.
  entities[0].status = captured();
  entities[1].status = {StatusValue::alive, "Alive.", glass(1)};
  // Adds 14 copies of one minor character, which makes 22 entities with the 8 above. The copies
  // share an id, so a test can't tell them apart by it.
  entities.insert(entities.end(), 14, entry("e-minor", character, "Somebody", "", 1, Prominence::minor));
  return lore_page_view({true, scope(), at(12), books(), entities}, LorePositionSource::progress);
}

// Gives no position, books or entities, only a scope of a single work.
LorePageView empty_page() { return lore_page_view({false, {ScopeKind::work, id("w-quiet"), "A Quiet Book"}}); }

LoreSearchView search() {
  LoreEntitySummary wren = wren_in_short();
  // The two results match "pell" in different ways: Wren by her false name, which is noted here,
  // and Old Pellam by his own name, with nothing noted.
  wren.matched = "Pell";
  const LoreEntitySummary ferryman{id("e-pellam"), character,        "Old Pellam", "A ferryman at the river gate.", {},
                                   glass(9),       Prominence::minor};
  return lore_search_view({true, scope(), at(12), books(), {wren, ferryman}}, "pell");
}

std::vector<LoreDirectoryEntry> directory() {
  // Covers both kinds of scope: two series, the first being the one that `page` shows, and a
  // single work.
  return {lore_directory_entry({scope(), 2, 6, true}),
          lore_directory_entry({{ScopeKind::work, id("w-tide"), "The Tidewright"}, 1, 41}),
          lore_directory_entry({{ScopeKind::series, id("s-salt"), "The Salt Roads"}, 3, 210})};
}

BookOverview overview() {
  // The chapter agrees with the position that `page` uses. Two of the characters carry an id and
  // the third has none, so both cases can be tested.
  return book_overview_view(
      {.chapter = 12,
       .chapters = 24,
       .later = true,
       .premise = "A fantasy of glass and secrets: Wren comes to the orchard town of Larch calling herself Pell, a "
                  "courier for the glass guild, and is taken in at the orchard gate.",
       .story = {"Wren arrives at dusk and Ash, the gatekeeper, gives her work in the orchard, where glass grows on "
                 "the trees. Magister Holt of the guild distrusts her from the start.",
                 "She learns to read the guild's cipher and finds that the orchard's glass is being smuggled south. "
                 "When Holt unmasks her as a spy for the Crown, she runs for the canal and is taken at the river "
                 "gate."},
       .standing = {"Wren is held in the guild's cells.", "Ash knows more about the smuggling than he has said."},
       .characters = {{"Wren", "A Crown spy posing as a courier, now captured.", id("e-wren")},
                      {"Ash", "The orchard's gatekeeper and Wren's teacher.", id("e-ash")},
                      {"Magister Holt", "Guild master who suspects her from the start."}},
       .places = {{"Larch", "The orchard town where glass grows on trees."}},
       .themes = {"loyalty and disguise", "the price of secrets", "craft and power"}},
      false);
}

LoreEntityView wren(bool revealed) {
  // This item lies in the second book, beyond a reader in chapter 12 of the first. `revealed`
  // fills in its text and marks it as asked for; the rest of the view is built the same either
  // way.
  LoreItem fire = hidden("d-fire", iron(3), 15);
  if (revealed) fire.text = "Wren escapes the cells and burns the guild's archive at the abbey.";
  fire.on_request = revealed;
  LoreEntity wren{id("e-wren"), character, "Wren", scope(), at(12), glass(2)};
  wren.aliases = {{"Pell", AliasKind::false_identity}, {"the courier", AliasKind::epithet}};
  wren.status = captured();
  // The three status facts run by chapter, 2, 7 and 11, and the last agrees with the status set
  // above.
  wren.facts = {fact(FactCategory::status, "Arrives in Larch.", 2, StatusValue::alive),
                fact(FactCategory::status, "Pell is unmasked as Wren.", 7, StatusValue::identity_revealed),
                fact(FactCategory::status, "Taken at the river gate.", 11, StatusValue::captured),
                fact(FactCategory::identity, "Arrives at dusk as Pell, a courier for the glass guild.", 2),
                fact(FactCategory::secret, "Spies for the Crown.", 7),
                fact(FactCategory::ability, "Can read the guild's cipher at a glance.", 9)};
  wren.relationships = {
      with("e-ash", "Ash", RelationshipKind::mentor, "Ash teaches her the ways of the orchard.", 3),
      with("e-magister", "Magister Holt", RelationshipKind::enemy, "Holt suspects her from the start.", 5),
      with("e-rook", "Rook", RelationshipKind::family, "Her older brother, who taught her the river.", 5),
      {{}, {id("e-crown"), faction, "The Crown"}, RelationshipKind::member, "Serves the Crown as a spy.", glass(7)}};
  wren.traits = {{"grey eyes"}, {"cropped black hair"}, {"a courier's green coat"}};
  wren.appears_in = {id("w-glass")};
  wren.prominence = Prominence::main;
  wren.infobox = {known("role", "Crown spy posing as a courier"), known("origin", "The river towns south of Larch")};
  // Gives the first field, "role", a hidden item next to its known one, so the field is only
  // partly revealed.
  wren.infobox[0].items.push_back(hidden("d-role2", iron(8)));
  // The history section ends with `fire`, the one item that `revealed` changes, after two that are
  // open to the reader.
  wren.sections = {
      {DigestSection::overview,
       {{id("d-o1"), glass(7),
         "Wren comes to Larch calling herself Pell, a courier for the glass guild. She is in fact a spy sent by the "
         "Crown to learn how the orchard's glass is made.",
         30}}},
      {DigestSection::personality,
       {{id("d-p1"), glass(9),
         "Watchful and patient, she prefers listening to talking, but she takes reckless chances for the people she "
         "trusts.",
         20}}},
      {DigestSection::history,
       {{id("d-h1"), glass(5),
         "Ash takes her in at the orchard gate and teaches her its ways, while Magister Holt watches her from the "
         "start.",
         20},
        {id("d-h2"), glass(11),
         "After she is unmasked she tries to flee by the canal, and the guards take her at the river gate.", 20},
        fire}}};
  // Both point into the second book, so they are still to come for a reader in the first.
  wren.later = {{LaterKind::status, hidden("l-status", iron(3))}, {LaterKind::relationship, hidden("l-rel", iron(1))}};
  return lore_entity_view(wren, books(), LorePositionSource::asked);
}

LoreEntityView crown() {
  LoreEntity crown{id("e-crown"), faction, "The Crown", scope(), at(12), glass(6)};
  crown.facts = {fact(FactCategory::identity, "The distant power that rules the river towns.", 6)};
  // The tie to Wren repeats the text and chapter that `wren` gives for it, so the two pages agree;
  // keep them in step.
  crown.relationships = {
      with("e-wren", "Wren", RelationshipKind::member, "Serves the Crown as a spy.", 7),
      with("e-holt", "Captain Ferrin", RelationshipKind::member, "Commands the Crown's river patrol.", 10)};
  crown.appears_in = {id("w-glass")};
  crown.prominence = Prominence::main;
  // "leader" has nothing but a hidden item, revealed in chapter 20 of the same book, where Wren's
  // "role" is partly known. The history section below is hidden in the same way until chapter 18.
  crown.infobox = {known("type", "Kingdom"),
                   {"leader", {hidden("d-leader", glass(20))}},
                   known("base", "The capital, far to the south")};
  crown.sections = {{DigestSection::overview,
                     {{id("d-c1"), glass(8),
                       "The Crown rules the river towns from far away and keeps watch on Larch through spies, wary of "
                       "the orchard's wealth.",
                       20}}},
                    {DigestSection::history, {hidden("d-c2", glass(18), 25)}}};
  return lore_entity_view(crown, books(), LorePositionSource::asked);
}

}  // namespace lore_demo

using lore_demo::name_of;

core::Call<std::vector<model::LoreDirectoryEntry>> FakeLoreClient::loreDirectory() {
  // Noted before the library is asked, as in the methods below, so a call that is set to fail or
  // held back still shows up in `calls`.
  calls.push_back("directory");
  return library_.later("loreDirectory", [&] { return directory_answer; });
}

core::Call<model::LorePageView> FakeLoreClient::lore(model::LoreScopeRef scope, std::optional<model::LoreKind> kind) {
  // A scope with the id of "s-orchard" and no kind is noted as "lore s-orchard all".
  calls.push_back("lore " + name_of(scope.id) + " " + (kind ? model::lore_kind_name(*kind) : "all"));
  return library_.later("lore", [&] {
    // Works on a copy, so that narrowing it to one kind leaves `page_answer` whole for the next
    // call. Without a kind no section is removed.
    model::LorePageView page = page_answer;
    std::erase_if(page.sections, [&](const auto& section) { return kind && section.kind != kind; });
    return page;
  });
}

core::Call<model::LoreEntityView> FakeLoreClient::loreEntity(core::Id id, Position position,
                                                             interface::LoreReveal reveal) {
  // The line is added first and extended in place; the reference holds as long as nothing else is
  // added to `calls` meanwhile.
  std::string& line = calls.emplace_back("entity " + name_of(id));
  // Without a reveal the line ends in the chapter, as in "entity e-wren at 12", or in "-" if there
  // is none. With one, the position isn't noted: "entity e-wren reveal d-fire through w-iron:3".
  if (reveal.empty()) {
    line += " at " + (position && position->chapter ? std::to_string(*position->chapter) : "-");
  } else {
    std::vector<std::string> items;
    for (const core::Id& item : reveal.items) items.push_back(name_of(item));
    line += " reveal " + core::joined(items, ",");
    if (reveal.through_work)
      line += " through " + name_of(*reveal.through_work) + ":" + std::to_string(reveal.through_chapter.value_or(0));
  }
  return library_.later("loreEntity", [&] {
    // Any reveal for Wren opens the same view, whichever items it names. Other requests get
    // `entity_answer`, whatever their id.
    return !reveal.empty() && id == lore_demo::id("e-wren") ? lore_demo::wren(true) : entity_answer;
  });
}

core::Call<model::LoreSearchView> FakeLoreClient::loreSearch(model::LoreScopeRef scope, std::string query, Position) {
  calls.push_back("search " + name_of(scope.id) + " " + query);
  // The query only goes into the noted line; the answer is the same for each one.
  return library_.later("loreSearch", [&] { return search_answer; });
}

core::Call<void> FakeLoreClient::setLorePosition(core::Id work, std::uint32_t chapter) {
  calls.push_back("set " + name_of(work) + " " + std::to_string(chapter));
  return library_.later("setLorePosition", [&] {
    // Moves the position on the page that `lore` answers with next, unless an error is set for
    // this method. With a hold it moves at once, and only the answer waits. The work is noted but
    // doesn't choose the book, which stays The Glass Orchard.
    page_answer.position = lore_demo::position(chapter, model::LorePositionSource::manual);
  });
}

core::Call<void> FakeLoreClient::clearLorePosition(core::Id work) {
  calls.push_back("clear " + name_of(work));
  // Goes back to chapter 12, where `page` starts out.
  return library_.later("clearLorePosition", [&] { page_answer.position = lore_demo::position(12); });
}

core::Call<std::optional<model::BookOverview>> FakeLoreClient::bookOverview(core::Id work) {
  calls.push_back("overview " + name_of(work));
  return library_.later("bookOverview", [&] { return overview_answer; });
}

}  // namespace fakes
