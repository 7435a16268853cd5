// Sizes of what holds nothing else: texts, fields, icons, lines.
#include <algorithm>
#include <cmath>

#include "view/input.h"
#include "view/placing.h"
#include "view/theme.h"

namespace view {

// --- Texts

static Font grown(Font font) {
  // The size is replaced and the old one kept for the ratio below. Letters grown from 10 to 15
  // turn a line spacing of 4 into 6; a size of 0 leaves the spacing alone and avoids dividing by
  // it.
  const double before = std::exchange(font.size, grownLetters(font.size));
  if (before > 0) font.lineSpacing *= font.size / before;
  return font;
}

std::vector<StyledRun> styledRuns(const Element& e) {
  Tree::Scope scope(e);
  std::vector<StyledRun> out;
  for (const Run& run : e.find<TextAttribute>()->runs) {
    Font font = run.font.value_or(e.style->font);
    if (run.weight != Weight::automatic) font.weight = run.weight;
    // A run can add italics but not take away those of the style.
    font.italic |= run.italic;
    // One styled run is pushed for each run, in order, so out.size() is the number of the current
    // one. Leaving a run out would shift this for those after it.
    const bool masked = run.masked && !e.tree.input().runs().uncovered(e, out.size());
    out.push_back({run.text, grown(font), run.color.value_or(e.style->color), run.background, run.underline, masked});
  }
  return out;
}

static std::shared_ptr<const TextBlock> setText(Element& e, double w, double h) {
  return e.tree.surface.typesetter().set(
      styledRuns(e),
      {.width = w, .height = h, .lines = e.style->lines, .align = e.style->align, .least_scale = e.style->least_scale});
}

std::shared_ptr<const TextBlock> textBlock(Element& e, Offer offer) {
  auto& known = e.kept<KeptText>().measured;
  // The answers are emptied when anything below changes, so blocks measured before that are
  // dropped with them.
  if (e.answers.empty()) known.clear();
  const double w = offer.w == Ideal ? Unbounded : offer.w, h = offer.h == Ideal ? Unbounded : offer.h;
  // A block set at width 300 whose longest line is 180 also serves an offer of 200, if its height
  // fits; 170 or 320 is set anew. Cut or scalable text is reused for an equal offer only.
  for (const auto& [given, block] : known) {
    if (given == Offer{w, h}) return block;
    // A width between that of the longest line and the one it was set in breaks alike.
    if (!block->cut && e.style->least_scale == 1 && block->size.w <= w && w <= given.w && block->size.h <= h)
      return block;
  }
  if (known.size() >= 4) known.erase(known.begin());
  known.emplace_back(Offer{w, h}, setText(e, w, h));
  return known.back().second;
}

static Size textSize(Element& e, Offer offer) {
  if (offer.w == Ideal) return textBlock(e, offer)->size;
  // Without room the text is set unbounded, so an offer of 0 gives width 0 and the height of the
  // unwrapped text.
  const Size s = textBlock(e, {offer.w > 0 ? offer.w : Unbounded, offer.h})->size;
  return {std::min(s.w, offer.w), s.h};  // a single letter may be wider than the room
}

bool arrangeText(Element& e, Offer offer, Size size) {
  std::shared_ptr<const TextBlock> next;
  // Leading text takes the block already measured for this offer. Other alignments depend on the
  // final width, so they are set again in it.
  if (size.w > 0)
    next = e.style->align == Leading ? textBlock(e, offer) : setText(e, size.w, offer.h == Ideal ? Unbounded : offer.h);
  auto& block = e.kept<KeptText>().block;
  // Compares pointers: a newly set block counts as a change even if it looks the same.
  return std::exchange(block, next) != next;
}

// The editor of a field is as high as its text, between the lines given. Half a line more shows that it goes on below.
static Size fieldSize(Element& e, Offer offer) {
  const auto& field = *e.find<FieldAttribute>();
  const double w = offer.w == Ideal ? 200 : offer.w;
  const auto set = [&](const std::string& text, double width) {
    Tree::Scope scope(e);
    return e.tree.surface.typesetter().set({{.text = text, .font = grown(e.style->font)}},
                                           {.width = width, .lines = field.options.to + 1});
  };
  const double line = set("x", Unbounded)->size.h;
  size_t lines = 1;
  // The added x makes the empty line after a final newline count.
  if (field.options.to > 1 && w > 0) lines = set(field.text + (field.text.ends_with('\n') ? "x" : ""), w)->lines.size();
  // With from 1 and to 4, two lines stay 2, while seven are set as five at most and shown as 4.5.
  // The max keeps the upper bound above the lower, as clamp needs.
  const double least = field.options.from, most = std::max(field.options.from, field.options.to) + 0.5;
  return {w, line * std::clamp(double(lines), least, most)};
}

// --- The others

// Spacers and dividers follow the nearest arrangement, also through padding, frames and overlays.
static bool inRow(const Element& e) {
  const Element* p = e.parent;
  // Relies on the order of Kind: what comes before hstack, and padding to background, is passed
  // through. Any other kind ends the search and counts as no row.
  while (p && (p->kind() < Kind::hstack || (p->kind() >= Kind::padding && p->kind() <= Kind::background)))
    p = p->parent;
  return p && p->kind() == Kind::hstack;
}

Size leafSize(Element& e, Offer offer) {
  switch (e.kind()) {
    case Kind::text: return textSize(e, offer);
    case Kind::icon: {
      Tree::Scope scope(e);
      const double factor[] = {1, 1.2, 1.5};
      // Grown letters of 13 with the factor 1.2 give 15.6, so a side of 16.
      const double side = std::round(grownLetters(e.style->font.size) * factor[int(e.find<IconAttribute>()->size)]);
      return {side, side};
    }
    case Kind::image: {
      const Size own = e.find<ImageAttribute>()->size;
      return {own.w == Ideal ? offered(offer, {}).w : own.w, own.h == Ideal ? offered(offer, {}).h : own.h};
    }
    case Kind::field: return fieldSize(e, offer);
    case Kind::spacer: {
      const double least = e.find<StackAttribute>()->stack.gap;
      const Size s = offered(offer, {});
      // Takes no room across the stack. With a least length of 8, an offer of 30 gives 30 and one
      // of 5 gives 8.
      return inRow(e) ? Size{std::max(least, s.w), 0} : Size{0, std::max(least, s.h)};
    }
    case Kind::divider: return inRow(e) ? Size{1, offered(offer, {}).h} : Size{offered(offer, {}).w, 1};
    default: return offered(offer, {10, 10});
  }
}

}  // namespace view
