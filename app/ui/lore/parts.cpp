/*
 * Builds the pieces that the pages of lore are put together from: the loading and the column
 * around a page, rows and badges, and passages that are shown or hidden. The views keep no state;
 * they draw what the models hold and their buttons call back into them. A click on a hidden
 * passage goes to the entity's model, whose next answer brings the text, and the same block is
 * then drawn as prose. Many take `compact` for a smaller form in tight places.
 */
#include "app/ui/lore/parts.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "core/base/enumeration.h"

namespace app {

// The closures share the holder, so it lives as long as the view that loads it.
Modifier loreLoading(std::shared_ptr<LoreHolder> holder) {
  return [holder](const View& view) {
    LibraryModel& library = holder->library;
    // The count is the key of the task, so a change in the library runs the load again.
    return view.task(library.get<LibraryChanges>().count.get(), [holder] { holder->load(); })
        .onChange(std::pair(library.navigation.path->size(), library.navigation.top()), [holder] {
          // Moving between pages loads again only after a failure; a page that has come in well is
          // left alone.
          if (holder->failed.peek()) holder->load();
        });
  };
}

View LoreColumn(Views blocks) {
  // The width is limited inside and filled outside, so lines stay readable while the column still
  // takes the whole page.
  return Scroll(VStack({.gap = QvlSpace::xl, .align = Leading}, std::move(blocks))
                    .limit({.max_w = QvlTokens::readingWidth, .align = Leading})
                    .padding(Horizontal, qvlPhone ? QvlSpace::pageCompact : QvlSpace::pageWide)
                    .padding(Top, QvlSpace::m)
                    .padding(Bottom, qvlPhone ? 72 : QvlSpace::xxl)
                    .fillWidth())
      .color(QvlColor::ink)
      .background(QvlColor::paper);
}

View LoreWaiting(const std::optional<core::CoreError>& error, Action again, const std::string& failure) {
  // No error means that the answer is still on its way, so the spinner has no text and no button.
  return error ? EmptyState("exclamationmark.icloud", failure, readable(*error), Button("Try Again", std::move(again)))
               : Spinner().fillWidth().padding(Top, QvlSpace::xl);
}

// --- Rows and badges

const char* symbolOf(model::LoreKind kind) {
  // The kind picks the row, so the table has to keep the order of LoreKind, and a new kind needs a
  // symbol at the same place.
  static constexpr const char* symbols[] = {
      "person",   "mappin.and.ellipse", "flag",  "building.columns", "sparkles", "pawprint", "cube",
      "calendar", "lightbulb",          "crown", "circle.grid.2x2"};
  return core::row_of(symbols, kind);
}

View LoreKindIcon(model::LoreKind kind, double size) {
  // The symbol grows with the circle: 12.6 in a circle of 30, about 18.5 in one of 44. It is
  // silent, as the text beside it is what gets read out.
  return Icon(symbolOf(kind))
      .font(qvlFixed({.size = 0.42 * size, .weight = Weight::medium}))
      .color(QvlColor::accent)
      .frame(size, size)
      .background(QvlColor::well, circle())
      .border(QvlColor::rule, 1, circle())
      .silent();
}

View LoreStatusPill(const model::LoreStatusView& status) {
  // Picked by the tone, in the order of its enumeration. The last tone has no symbol, and its null
  // pointer must not reach Icon, so an empty view stands in for it below.
  static constexpr std::pair<const char*, Color> tones[] = {{"heart", QvlColor::inkSecondary},
                                                            {"exclamationmark.triangle", QvlColor::accent},
                                                            {"xmark", QvlColor::inkSecondary},
                                                            {nullptr, QvlColor::inkSecondary}};
  const auto [symbol, tint] = core::row_of(tones, status.tone);
  return HStack({.gap = 3}, {symbol ? Icon(symbol, IconSize::small).silent() : View(), Text(status.label)})
      .font(Caption, Weight::semibold)
      .color(tint)
      .fixed()
      .padding(Horizontal, 8)
      .padding(Vertical, 2)
      .background(QvlColor::well, QvlShape::capsule)
      .border(tint.opacity(0.35), 1, QvlShape::capsule)
      .combine()
      .label("Status: " + status.label);
}

View LoreChevron() { return Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent(); }

View LoreChips(const std::vector<std::string>& texts, double inset) {
  // size() counts bytes, so letters that take several in UTF-8 reach the limit sooner. A text of
  // 60 is still a chip, one of 61 a sentence.
  constexpr std::size_t longestChip = 60;  // nothing wraps inside a flow, so a whole sentence stands below it
  Views chips, sentences;
  for (const std::string& text : texts) {
    const View chip = Text(text).fixed(false, true).padding(Horizontal, 12).padding(Vertical, inset);
    if (text.size() > longestChip)
      sentences.push_back(chip.background(QvlColor::well, QvlShape::tile));
    else
      chips.push_back(chip.background(QvlColor::well, QvlShape::capsule));
  }
  // The order of the texts is kept within the chips and within the sentences, but a long text
  // moves below all the chips. Without chips the flow is left out.
  return VStack({.gap = 8, .align = Leading}, {If(!chips.empty(), [&] { return Flow(8, chips); }), Group(sentences)});
}

View LoreTextButton(const View& label, Action press) {
  return Button(label, std::move(press))
      .buttonLook(PlainButton)
      .font(Subheadline, Weight::semibold)
      .color(QvlColor::accent);
}

// The compact row has a smaller icon, one line of summary instead of two, and leaves out where the
// entry was first seen.
View LoreEntryRow(LorePageModel& lore, const model::LoreEntryView& entry, bool compact) {
  const View name = HStack({.align = Baseline}, {Text(entry.name).font(Headline).color(QvlColor::ink).lines(1),
                                                 If(entry.status, LoreStatusPill)});
  const View summary = If(entry.summary, [&](const std::string& text) {
    return Text(text).font(Subheadline).color(QvlColor::inkSecondary).lines(compact ? 1 : 2);
  });
  const View seen = If(!compact, [&] { return Text(entry.first_seen).font(Caption).color(QvlColor::inkSecondary); });
  const View row =
      HStack({.gap = 12, .align = Top}, {LoreKindIcon(entry.kind, compact ? 30 : 36),
                                         VStack({.gap = 3, .align = Leading}, {name, summary, seen}).fillWidth(Leading),
                                         LoreChevron().padding(Top, 4)});
  // Id and name are copied, since the entry belongs to a page that a later answer may replace. The
  // position is read at the press, so the opened page starts from the current one.
  return Button(row.textAlign(Leading).padding(Vertical, compact ? 8 : 12),
                [&lore, id = entry.id, name = entry.name] { openLoreEntity(lore.library, id, name, lore.position()); })
      .buttonLook(PlainButton)
      .label(entry.accessibility_label);
}

View LoreBoundaryCard(LorePageModel& lore, bool compact) {
  const LorePosition position = lore.position();
  if (!position) return {};
  const TextStyle style = compact ? Caption : Subheadline;
  const View text =
      VStack({.gap = 4, .align = Leading},
             {Text(position->boundary).font(style).color(QvlColor::ink).fixed(false, true),
              If(!compact, [&] { return Text(position->source_note).font(Caption).color(QvlColor::inkSecondary); })});
  // Only sets the flag. The editor is closed again by the model once a new position is saved.
  const View change =
      LoreTextButton(Text("Change").font(style, Weight::semibold), [&lore] { lore.editingPosition = true; })
          .label("Change how far you've read")
          .tag("lore-change-position");
  // The texts are combined for reading aloud, but the button is kept out of that so it can still
  // be reached by itself.
  return HStack({.gap = 12, .align = Top}, {Icon("eye.slash", compact ? IconSize::small : IconSize::medium)
                                                .color(QvlColor::accent)
                                                .padding(Top, 2)
                                                .silent(),
                                            text.combine().fillWidth(Leading), change.fixed()})
      .padding(compact ? 12 : 16)
      .background(QvlColor::well, QvlShape::tile)
      .border(QvlColor::rule, 1, QvlShape::tile);
}

// --- Passages

View LoreBlockText(LoreEntityModel& lore, const model::LoreBlockView& block) {
  // The one test for hidden is a missing text. Once an answer brings it, the same call draws the
  // passage.
  if (!block.text) return LoreRedacted(lore, block, false);
  // Marks a passage that is there just because the reader asked for it, so it still shows as a
  // spoiler.
  const View mark = If(block.on_request, [&] {
    return Label(block.spoiler_label, "eye").font(Caption, Weight::semibold).color(QvlColor::accent);
  });
  return VStack({.gap = 3, .align = Leading}, {mark, Text(*block.text).serif(Body).fixed(false, true)})
      .combine()
      .label(block.accessibility_label);
}

// A line for every twelve words, up to four.
static View bars(std::uint32_t words) {
  // Adding 11 before the division rounds up: 12 words give one line, 13 give two, 30 give three.
  // The clamp comes first, so 0 words still give a line, 48 or more give four, and the sum can't
  // overflow.
  const std::uint32_t count = (std::clamp(words, 1u, 48u) + 11) / 12;
  const View bar = Filled(QvlShape::capsule, QvlColor::inkTertiary.opacity(0.28));
  Views all;
  all.assign(count, bar.frame(Ideal, 9));
  // The last of several lines is cut to 0.55 of the width, like the end of a paragraph. The width
  // is known only at layout, hence the Geometry, which gets the same height of 9 as the others.
  if (count > 1) all.back() = Geometry([bar](Size size) { return bar.frame(0.55 * size.w, size.h); }).frame(Ideal, 9);
  return Group(std::move(all));
}

// The compact form, used among the values of the infobox, has the short label and neither bars nor
// hint. Both actions copy the block, as the entity it belongs to is replaced by the answer they
// ask for.
View LoreRedacted(LoreEntityModel& lore, const model::LoreBlockView& block, bool compact) {
  const Action reveal = [&lore, block] { lore.reveal(block); };
  const Action through = [&lore, block] { lore.revealThrough(block); };
  // The hint is also left out at large text, where the label needs the room.
  const View hint = If(!compact && !qvlLargeText(), [] {
    return Group({Spacer(8), Text("Click to reveal").color(QvlColor::inkSecondary).fixed()});
  });
  const View header = HStack({.gap = 4}, {Icon("eye.slash", IconSize::small),
                                          Text(compact ? block.short_label : block.spoiler_label).lines(3), hint})
                          .font(Caption, Weight::semibold)
                          .color(QvlColor::inkSecondary);
  const View card = VStack({.gap = 6, .align = Leading}, {header, compact ? View() : bars(block.words)})
                        .textAlign(Leading)
                        .padding(Horizontal, compact ? 8 : 12)
                        .padding(Vertical, compact ? 4 : 8)
                        .fillWidth(Leading)
                        .background(QvlColor::well, rounded(QvlRadius::m))
                        .border(QvlColor::rule, 1, rounded(QvlRadius::m), 0, {4, 3});
  // A click reveals this passage alone. Revealing everything up to its place is the larger step,
  // so it is in the menu and, for assistive tools, a named action.
  return Button(card, reveal)
      .buttonLook(PlainButton)
      .label(block.accessibility_label)
      .action(block.reveal_through_label, through)
      .contextMenu(Group({Button(Label("Reveal this", "eye"), reveal),
                          Button(Label(block.reveal_through_label, "eye.circle"), through)}));
}

}  // namespace app
