/*
 * Builds small lore records by hand, turns them into views and compares the texts a reader would
 * see. Most checks flatten a view into one string with `each`, so a wrong order, an extra row or a
 * missing value shows up in a single comparison. The ids, the two book lists and the makers of
 * entities and items are shared by the tests; a book's place in its list decides which book comes
 * later.
 */
#include <gtest/gtest.h>

#include "core/base/words.h"
#include "core/model/lore/elements.h"

namespace model {
namespace {

using enum LorePositionSource;
using enum EntityKind;

const Id one = Id::random(), two = Id::random(), stranger = Id::random();
const LoreBooks single{{one, "Glass", 24}}, series{{one, "Glass", 24}, {two, "Iron", 30}};

LoreEntity wren(EntityKind kind = character) {
  return {Id::random(), kind, "Wren", {ScopeKind::series}, {one, 12}, {one, 2}};
}
LoreItem hidden(Reveal point = {two, 4}) { return {Id::random(), point, {}, 5}; }
// With `on_request` set, the item is treated as a spoiler that was revealed: its label says so,
// and in the infobox it is a block where an ordinary item is plain text.
LoreItem told(const char* text, Reveal point, bool on_request = false) {
  return {Id::random(), point, text, 1, on_request};
}

template <class Rows, class Text>
std::string each(const Rows& rows, Text text, const char* between = ", ") {
  std::vector<std::string> texts;
  for (const auto& row : rows) texts.push_back(std::invoke(text, row));
  return core::joined(texts, between);
}

// A position without a chapter means the end of its book, so {one, 30} is not past {one}, while
// {two, 0}, the start of the next book, is. Equal positions are not further. An unlisted book acts
// here as if it stood level with the first: chapter 4 of `stranger` is past chapter 3 of Glass,
// but its chapter 9 is not past the start of Iron.
TEST(LoreViews, APositionIsFurtherByItsBookAndThenByItsChapter) {
  const struct {
    LorePosition position, than;
    bool is_further;
  } cases[] = {{{one, 4}, {one, 3}, true},      {{one, 3}, {one, 3}, false}, {{one, 2}, {one, 3}, false},
               {{one}, {one, 3}, true},         {{one, 30}, {one}, false},   {{one}, {one}, false},
               {{two, 0}, {one}, true},         {{one}, {two, 0}, false},    {{stranger, 4}, {one, 3}, true},
               {{stranger, 9}, {two, 0}, false}};
  // `row` must stay a reference: its address minus the start of the array is the index printed on
  // failure.
  for (const auto& row : cases) EXPECT_EQ(further(series, row.position, row.than), row.is_further) << &row - cases;
}

TEST(LoreViews, Texts) {
  const auto boundary = [](LorePosition at, LorePositionSource source) {
    return lore_position(series, at, source).boundary;
  };
  const auto block = [](const LoreItem& item, const LoreBooks& books = series) {
    LoreEntity entity = wren();
    entity.sections = {{DigestSection::overview, {item}}};
    return lore_entity_view(entity, books, asked).sections.at(0).blocks.at(0);
  };
  const auto caption = [](std::uint32_t chapter, std::uint32_t chapters, bool always) {
    return book_overview_view({.chapter = chapter, .chapters = chapters}, always).caption;
  };
  const LoreEntitySummary found{one, creature, "Wren", "A spy.", LoreStatus{StatusValue::captured}, {}, {}, "Pell"};
  // The first half of a pair owns its text, because many of these strings are members of views
  // that are gone once the table is built. In the short labels a book number appears for Iron,
  // second in its list; Glass, an unlisted book and an empty list go without. A chapter total of 0
  // drops the "of" part of a caption.
  const std::pair<std::string, const char*> texts[] = {
      {boundary({one, 3}, shelf),
       "Showing what's known up to chapter 3 of Glass. Later details are hidden; click one to reveal it."},
      {boundary({one, 0}, default_),
       "Only what's known before you start Glass is shown. Tell Quarrendel how far you've read to see more."},
      {boundary({one, 0}, manual),
       "You're at the start of Glass, so only what its description says is shown. Later details are hidden; click one "
       "to reveal it."},
      {boundary({one}, shelf),
       "Showing everything up to the end of Glass. Details from later books are hidden; click one to reveal it."},
      {boundary({two}, shelf), "You've finished Iron: everything published so far is shown."},
      {seen_label(single, {one, 0}), "From the book's description"},
      {seen_label({}, {one, 3}), "Chapter 3"},
      {seen_label(series, {two, 0}), "Iron, from its description"},
      {block(hidden()).short_label, "Spoiler · Book 2, ch. 4"},
      {block(hidden({one, 20})).short_label, "Spoiler · ch. 20"},
      {block(hidden({stranger, 0})).short_label, "Spoiler · description"},
      {block(hidden(), {}).short_label, "Spoiler · ch. 4"},
      {block(hidden()).reveal_through_label, "Reveal everything up to Iron, ch. 4"},
      {block(hidden()).accessibility_label, "Hidden spoiler from Iron, ch. 4, about 5 words. Press to reveal."},
      {block(told("Fire.", {two, 4}, true)).accessibility_label, "Fire. Spoiler from Iron, ch. 4, revealed."},
      {block(told("Rain.", {one, 4})).accessibility_label, "Rain."},
      {lore_search_view({.entities = {found}}, "pell").entries.at(0).accessibility_label,
       "Wren, people or creature, captured. Also known as Pell. A spy."},
      {lore_search_view({}, " Ziza\n").empty_message, "Nothing called “Ziza” so far."},
      {lore_directory_entry({{}, 1, 12}).subtitle, "1 book · 12 entries"},
      {lore_directory_entry({{}, 0, 1}).subtitle, "0 books · 1 entry"},
      {lore_page_view({true}).empty_title, "Nothing to show yet"},
      {lore_page_view({false, {.title = "Emma"}}).empty_message,
       "Nobody has written up Emma yet. Lore appears here once it's published."},
      {lore_page_view({true, {ScopeKind::series}, {}, series}).books.at(1).label, "Book 2"},
      {lore_page_view({true, {ScopeKind::work}, {}, single}).books.at(0).label, ""},
      {caption(12, 30, false), "Up to chapter 12 of 30, as far as you've read"},
      {caption(12, 30, true), "Up to chapter 12 of 30"},
      {caption(30, 30, false), "The whole book"},
      {caption(5, 0, false), "Up to chapter 5, as far as you've read"}};
  for (const auto& [made, wanted] : texts) EXPECT_EQ(made, wanted);
}

TEST(LoreViews, APageShowsTheMostProminentOfEachKind) {
  using enum Prominence;
  LoreOverview page{true};
  // Characters e and h are main and shown, g is supporting and counted in "Show 1 more", f is
  // minor and left to the note about searching. Place c has unknown prominence and still goes
  // ahead of the minor b and d. Creature a is minor too, but with nothing above it in its group it
  // is shown, without a note.
  const std::tuple<const char*, EntityKind, Prominence> sent[] = {
      {"a", creature, minor}, {"b", place, minor},     {"c", place, Prominence::unknown}, {"d", place, minor},
      {"e", character, main}, {"f", character, minor}, {"g", character, supporting},      {"h", character, main}};
  for (const auto& [name, kind, prominence] : sent)
    page.entities.push_back({.kind = kind, .name = name, .prominence = prominence});
  const auto line = [](const LoreSectionView& section) {
    return section.title + ": " + each(section.entries, &LoreEntryView::name) + "|" + section.more_label.value_or("") +
           "|" + section.minor_note.value_or("");
  };
  EXPECT_EQ(each(lore_page_view(page).sections, line, "\n"),
            "Characters: e, h|Show 1 more|1 more of the characters is only mentioned in passing. Search to find it.\n"
            "Places: c||2 more places are only mentioned in passing. Search to find them.\n"
            "Peoples & Creatures: a||");
  page.available = false;
  EXPECT_TRUE(lore_page_view(page).sections.empty());
}

TEST(LoreViews, EachOtherEntityHasOneRowInItsClosestGroup) {
  using enum RelationshipKind;
  const LoreEntityRef ash{one, character, "Ash"}, crown{two, faction, "Crown"}, holt{stranger, character, "Holt"};
  LoreEntity entity = wren();
  // Ash's three rows become one: the ally group wins over the enemy row, the label names both
  // kinds once, the text is that of the latest ally row ("pact") and the time is the earliest of
  // the three, chapter 2. Crown and Holt are both `member`, yet land in different groups because
  // one is a faction and the other a character.
  entity.relationships = {{{}, holt, member, "serves", {one, 1}},
                          {{}, ash, enemy, "fight", {one, 2}},
                          {{}, crown, member, "spy", {one, 3}},
                          {{}, ash, ally, "truce", {one, 4}},
                          {{}, ash, ally, "pact", {one, 5}}};
  // A service that sends too much with a hidden one.
  entity.later.assign(5, {LaterKind::relationship, hidden(), {}, entity.relationships[0]});
  const auto groups = lore_entity_view(entity, single, asked).relationship_groups;
  const auto row = [](const LoreRelationView& to) {
    return core::joined({to.other_name, to.label, to.text, to.when}, "/");
  };
  EXPECT_EQ(each(
                groups, [&](const auto& group) { return group.title + ": " + each(group.relations, row); }, "\n"),
            "Friends & allies: Ash/Ally · Enemy/pact/Chapter 2\nAllegiances: Crown/Member/spy/Chapter 3\n"
            "Service & politics: Holt/Member/serves/Chapter 1\nRevealed later (5 hidden): ");
  // The title counts five, but three blocks are handed over. The relationship sent along with them
  // must not show, hence nothing after the colon in the expected text.
  EXPECT_EQ(groups.back().hidden.size(), 3u);
  entity.kind = organisation;
  EXPECT_EQ(lore_entity_view(entity, single, asked).relationship_groups.at(0).title, "Members");
}

TEST(LoreViews, TheInfoboxHasTextsLinksAndPassages) {
  LoreEntity entity = wren();
  entity.aliases = {{"Wren"}, {"Pell"}};
  entity.status = {StatusValue::captured};
  entity.appears_in = {one, stranger, two};
  entity.relationships.assign(2, {{}, {one, character, "Rook"}, RelationshipKind::family});
  entity.infobox = {{"role", {told("Spy", {one, 2}), told("Queen", {two, 2}, true), hidden()}}, {"shoe_size"}};
  // `alive` comes with an item that is still hidden, so it must come out as an empty block; `dead`
  // is revealed and may be named.
  entity.later = {{LaterKind::alias, hidden()},
                  {LaterKind::status, told("Falls.", {two, 2}, true), StatusValue::dead},
                  {LaterKind::status, hidden(), StatusValue::alive}};
  const LoreEntityView view = lore_entity_view(entity, series, asked);
  const auto value = [](const LoreInfoValue& one) {
    if (const auto* link = std::get_if<LoreLinkView>(&one)) return "<" + link->name + ">";
    if (const auto* block = std::get_if<LoreBlockView>(&one)) return "[" + block->text.value_or("") + "]";
    return std::get<std::string>(one);
  };
  // The alias equal to the name is dropped, the two equal Rook rows give one link, and `stranger`
  // is missing from "Appears in" because it is not among the books of the series.
  EXPECT_EQ(each(
                view.infobox, [&](const auto& row) { return row.label + ": " + each(row.values, value); }, "\n"),
            "Also known as: Pell, []\nRole: Spy, [Queen], []\nshoe_size: \nFamily: <Rook>\n"
            "Status: Captured, [Dead: Falls.], []\nFirst appears: Glass, ch. 2\nAppears in: Glass, Iron");
  // Hidden infobox items come before later ones. The revealed Queen and Dead are not in the list,
  // which leaves the 3 that the label counts.
  EXPECT_EQ(view.hidden_ids,
            (std::vector{entity.infobox[0].items[2].id, entity.later[0].item.id, entity.later[2].item.id}));
  EXPECT_EQ(view.reveal_all_label, "Reveal all 3 spoilers");
}

TEST(LoreViews, SectionsComeFromTheDigestOrElseFromTheFacts) {
  const auto titles = [](const LoreEntity& entity) {
    return each(lore_entity_view(entity, series, asked).sections, &LoreDigestSectionView::title);
  };
  LoreEntity entity = wren();
  entity.facts = {{one, FactCategory::status}};
  EXPECT_EQ(titles(entity), "");
  EXPECT_EQ(lore_entity_view(entity, series, asked).timeline.at(0).label, "Status changed");
  entity.facts = {{one, FactCategory::secret}, {two, FactCategory::identity}};
  EXPECT_EQ(titles(entity), "Overview, Story so far");
  entity.kind = place;
  EXPECT_EQ(titles(entity), "Overview, History");
  // Once there are digest sections, the facts, though still set, no longer make any. Passages are
  // grouped by book: "a" and "b" share Glass although a hidden one from Iron stands between them.
  entity.sections = {{DigestSection::history, {told("a", {one, 1}), hidden(), told("b", {one, 2})}}};
  EXPECT_EQ(titles(entity), "History · Glass, History · Iron");
}

}  // namespace
}  // namespace model
