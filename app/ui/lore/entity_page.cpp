// The page of a character, a place or the like.
#include "app/ui/lore/parts.h"

namespace app {
namespace {

using Entity = model::LoreEntityView;

View titled(const std::string& title, double gap, const View& content) {
  return VStack({.gap = gap, .align = Leading}, {PageSectionTitle(title), content});
}
View prose(const std::string& text) { return Text(text).font(Subheadline).fixed(false, true); }
View aside(const std::string& text) { return Text(text).font(Caption).color(QvlColor::inkSecondary); }

// A block may have come without its text. LoreBlockText then draws the bars for it, so hidden
// passages need no path of their own here.
View digest(LoreEntityModel& lore, const model::LoreDigestSectionView& section) {
  return titled(section.title, 12, ForEach(section.blocks, [&](const model::LoreBlockView& block) {
                  return LoreBlockText(lore, block).id(block.id.text());
                }));
}

// The whole row is one button, so its spoken label puts the parts together, as in "Sister: Mara.
// They grew up apart."
View relationRow(LoreEntityModel& lore, const model::LoreRelationView& relation) {
  const View text =
      VStack({.gap = 2, .align = Leading},
             {HStack({Text(relation.other_name).font(Headline).color(QvlColor::ink),
                      Text(relation.label).font(Caption, Weight::semibold).color(QvlColor::accent).fixed()}),
              prose(relation.text).color(QvlColor::inkSecondary)});
  const View row = HStack({.gap = 12, .align = Top}, {LoreKindIcon(relation.other_kind, 30),
                                                      text.textAlign(Leading).fillWidth(Leading), LoreChevron()});
  // The relation is copied into the action because it belongs to the loaded entity, which the next
  // answer replaces. The position is read at the press, not when the row is drawn.
  return Button(row.padding(Vertical, 8),
                [&lore, relation] {
                  openLoreEntity(lore.library, relation.other_id, relation.other_name, lore.position());
                })
      .buttonLook(PlainButton)
      .label(relation.label + ": " + relation.other_name + ". " + relation.text);
}

View relationships(LoreEntityModel& lore, const Entity& entity) {
  // Without groups there is no section at all, so no heading stands above nothing.
  if (entity.relationship_groups.empty()) return {};
  const auto hidden = [&](const model::LoreBlockView& block) {
    return LoreRedacted(lore, block, false).padding(Vertical, 4).id(block.id.text());
  };
  return titled(
      "Relationships", 16, ForEach(entity.relationship_groups, [&](const model::LoreRelationGroupView& group) {
        // What can be read comes first in a group. The hidden relations follow as bars, without a
        // name, and are revealed like any other passage.
        return VStack(
            {.gap = 0, .align = Leading},
            {Text(group.title).font(Subheadline, Weight::semibold).color(QvlColor::inkSecondary).padding(Bottom, 4),
             ForEach(group.relations, [&](const auto& relation) { return relationRow(lore, relation); }),
             ForEach(group.hidden, hidden)});
      }));
}

View appearance(const Entity& entity) {
  if (entity.traits.empty()) return {};
  return titled("Appearance", 12, LoreChips(entity.traits, 4).font(Subheadline));
}

View timeline(const Entity& entity) {
  if (entity.timeline.empty()) return {};
  return titled("Status over time", 0, ForEach(entity.timeline, [&](const model::LoreStatusView& status) {
                  // The last entry is told by its address, so an equal entry further up is not
                  // taken for it. This needs ForEach to hand over the elements of the vector
                  // themselves; with copies no row would be the last.
                  const bool isLast = &status == &entity.timeline.back();
                  const View dot = Filled(circle(), isLast ? QvlColor::accent : QvlColor::inkTertiary).frame(9, 9);
                  // The line runs on into the next row, up to its dot.
                  const View line = If(!isLast, [] { return Filled(rectangle(), QvlColor::rule).frame(1.5); });
                  // The padding on the left is set before the background, so the rail of 12 has
                  // its place within those 24, beside the text and not under it.
                  return VStack({.gap = 2, .align = Leading},
                                {HStack({LoreStatusPill(status), aside(status.when)}), prose(status.text)})
                      .padding(Vertical, 8)
                      .padding(Leading, 24)
                      .background(VStack({.gap = 0}, {dot, line}).frame(12).offset(0, 13), TopLeading)
                      .combine();
                }));
}

View facts(LoreEntityModel& lore, const Entity& entity) {
  // Without a digest the timeline stands open on the page. With one, timeline and facts are folded
  // away together below the sections.
  if (!entity.has_digest) return timeline(entity);  // its sections are the facts
  if (entity.facts.empty() && entity.timeline.empty()) return {};
  const View known = If(!entity.facts.empty(), [&] {
    return titled("What's known", 12, ForEach(entity.facts, [](const model::LoreFactView& fact) {
                    return VStack({.gap = 2, .align = Leading},
                                  {prose(fact.text), aside(fact.label + " · " + fact.when)})
                        .combine();
                  }));
  });
  // The fold is bound to the model, so it stays as the reader left it when the entity is loaded
  // again. Forgetting the entity does not close it either.
  return Disclosure(Text(entity.facts_title).font(Subheadline, Weight::semibold), lore.showsFacts.bind(),
                    VStack({.gap = 16, .align = Leading}, {timeline(entity), known}).padding(Top, 12))
      .tint(QvlColor::accent)
      .tag("lore-all-facts");
}

// The entity is asked for first, so a failed reload leaves the page as it was. Only without one
// does the kind of failure matter: not_found means that the reader is not there yet, and trying
// again would not help.
Views content(LoreEntityModel& lore) {
  if (const auto& entity = *lore.entity)
    return {LoreInfobox(lore, *entity),
            ForEach(entity->sections, [&](const auto& section) { return digest(lore, section); }),
            relationships(lore, *entity), appearance(*entity), facts(lore, *entity)};
  // This covers both a request under way, which shows the spinner, and a failure, which shows the
  // reason and a button.
  if (!lore.notYet()) return {LoreWaiting(lore.failed, [&lore] { lore.load(); }, "Couldn't load this entry")};
  return {EmptyState("eye.slash", "Not introduced yet",
                     "This entry comes later in the story than where you are. It'll appear once you get there.")
              .tag("lore-not-yet")};
}

// Holds the model by shared pointer, since the buttons made in content keep just a reference to
// it.
struct LoreEntityPageView {
  std::shared_ptr<LoreEntityModel> lore;
  View body() const { return LoreColumn(content(*lore)).with(loreLoading(lore)); }
};

// The page owns its model, while Lore keeps a weak pointer. Once the page and its views are gone,
// so is the model, and with it what was revealed.
class EntityPage final : public Page {
 public:
  explicit EntityPage(std::shared_ptr<LoreEntityModel> lore) : lore_(std::move(lore)) {}
  // The id makes the key, as the name can change while the page is open.
  std::string key() const override { return "lore-entity/" + lore_->entityID.text(); }
  std::string title() const override { return lore_->name(); }
  View view() override { return LoreEntityPageView{lore_}; }
  // Starts a sync rather than a load. The entry is loaded again by loreLoading when the library's
  // count of changes moves.
  void refresh() override { lore_->library.sync.syncNow(); }
  View tools() override {
    if (!*lore_->entity) return {};
    // The button is there just when the answer brought a label for it. Its action shares the
    // model, so it does not depend on the page.
    return If(lore_->entity->reveal_all_label, [this](const std::string& label) {
      return Button(Label(label, "eye"), [lore = lore_] { lore->revealAll(); }).tag("lore-reveal-all");
    });
  }

 private:
  const std::shared_ptr<LoreEntityModel> lore_;
};

}  // namespace

// The name is the title until the answer brings its own. The position is the one of the page it
// was opened from, so both are cut at the same place. Going through Lore::open makes the new model
// known to positionChanged.
void openLoreEntity(LibraryModel& library, const core::Id& entity, const std::string& name,
                    const LorePosition& position) {
  library.navigation.push(
      std::make_shared<EntityPage>(library.get<Lore>().open<LoreEntityModel>(entity, name, position)));
}

}  // namespace app
