/*
 * Draws the card at the top of an entity's page: a header with icon, name and status, then a row
 * for each line of the infobox. The values of a row can be texts, links and passages in any mix,
 * and are sorted into groups before they are laid out. Links open another entity at the model's
 * position, and hidden passages hand a click back to the model, whose next answer redraws the
 * card. With large text, what stands side by side is stacked instead.
 */
#include "app/ui/lore/parts.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace app {

// The name may wrap, so at large text it gets the full width rather than what icon and status
// leave over.
static View header(const model::LoreEntityView& entity) {
  const View icon = LoreKindIcon(entity.kind, 44), status = If(entity.status, LoreStatusPill);
  const View name =
      VStack({.gap = 2, .align = Leading},
             {Text(entity.name).serif(Title).fixed(false, true),
              Text(core::upper(entity.kind_label)).font(Caption, Weight::semibold).color(QvlColor::accent)});
  return (qvlLargeText() ? VStack({.align = Leading}, {icon, name, status})
                         : HStack({.gap = 12}, {icon, name.fillWidth(Leading), status}))
      .padding(16)
      .combine();
}

static View chip(LoreEntityModel& lore, const model::LoreLinkView& link) {
  const View label = HStack({.gap = 3}, {Icon(symbolOf(link.kind), IconSize::small), Text(link.name).lines(1)})
                         .font(Subheadline, Weight::medium)
                         .color(QvlColor::accent)
                         .padding(Horizontal, 8)
                         .padding(Vertical, 2)
                         .background(QvlColor::well, QvlShape::capsule);
  // The link is copied, as the entity it comes from may be replaced before the press.
  return Button(label, [&lore, link] { openLoreEntity(lore.library, link.id, link.name, lore.position()); })
      .buttonLook(PlainButton)
      .label(link.name + ", opens its entry");
}

// The order of the values is kept within a group but not across them: "North", a link to Mara and
// "South" become "North, South" with the chip for Mara below.
static View values(LoreEntityModel& lore, const model::LoreInfoRowView& row) {
  std::vector<std::string> texts;
  Views revealed, links, hidden;
  // What is neither text nor link is taken for a passage. std::get throws on anything else, so a
  // new kind of value needs its own branch before it.
  for (const model::LoreInfoValue& value : row.values) {
    if (const auto* text = std::get_if<std::string>(&value))
      texts.push_back(*text);
    else if (const auto* link = std::get_if<model::LoreLinkView>(&value))
      links.push_back(chip(lore, *link));
    else if (const auto& block = std::get<model::LoreBlockView>(value); block.text)
      revealed.push_back(Label(*block.text, "eye").fixed(false, true).label(block.accessibility_label));
    else
      hidden.push_back(LoreRedacted(lore, block, true).id(block.id.text()));
  }
  // Without plain texts the line is empty and is left out, so that it takes up no row.
  const std::string line = core::joined(texts, ", ");
  return VStack({.gap = 4, .align = Leading},
                {If(!line.empty(), [&] { return Text(line).fixed(false, true); }), Group(revealed),
                 If(!links.empty(), [&] { return Flow(4, links); }), Group(hidden)})
      .font(Subheadline)
      .fillWidth(Leading);
}

View LoreInfobox(LoreEntityModel& lore, const model::LoreEntityView& entity) {
  // The divider comes before the row, which parts the first one from the header and leaves none
  // after the last. The label has a width of 104, so that the values of all rows begin at the same
  // edge.
  const auto row = [&](const model::LoreInfoRowView& info) {
    const View label = Text(info.label).font(Caption, Weight::semibold).color(QvlColor::inkSecondary);
    const View line =
        qvlLargeText() ? VStack({.gap = 4, .align = Leading}, {label, values(lore, info)})
                       : HStack({.gap = 12, .align = Baseline}, {label.frame(104, Ideal, Leading), values(lore, info)});
    return Group({Divider(), line.padding(Horizontal, 16).padding(Vertical, 8)});
  };
  return VStack({.gap = 0, .align = Leading}, {header(entity), ForEach(entity.infobox, row)})
      .fillWidth(Leading)
      .background(QvlColor::surface, QvlShape::tile)
      .border(QvlColor::rule, 1, QvlShape::tile)
      .tag("lore-infobox");
}

}  // namespace app
