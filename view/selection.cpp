/*
 * Turns places on the canvas into byte offsets of a painted text, and uses these to find and press
 * its live runs and to keep one selection. Offsets count bytes in the words of the runs put end to
 * end; the text block, runBytes() and words_ share that measure. begin() takes a copy of the words
 * and sets both ends, to() moves the head alone, and changes of either end go through set(), which
 * asks for repainting. When the element gets other words, described() must hear of it, or the
 * offsets would point at other letters.
 */
#include "view/selection.h"

#include <unicode/brkiter.h>

#include <algorithm>

#include "view/desktop.h"
#include "view/layout.h"
#include "view/painting.h"

namespace view {

static const std::vector<Run>& runsOf(const Element& text) { return text.find<TextAttribute>()->runs; }

// Null when the element is no text or holds no block; callers have to check.
static const TextBlock* blockOf(const Element& text) {
  return text.kind() == Kind::text ? const_cast<Element&>(text).kept<KeptText>().block.get() : nullptr;
}

// Where the letters begin within the element.
static Point origin(const Element& text) {
  const Rect at = textPlace(text, {0, 0, text.place.w, text.place.h});
  return {at.x, at.y};
}

static Point inBlock(const Element& text, Point on_canvas) {
  const Point p = fromCanvas(text, on_canvas), from = origin(text);
  return {p.x - from.x, p.y - from.y};
}

// With the runs "Hi " and "you", run 1 gives {3, 6}. The index isn't checked here.
std::pair<size_t, size_t> TextSelection::runBytes(const Element& text, size_t run) const {
  size_t from = 0;
  for (size_t i = 0; i < run; ++i) from += runsOf(text)[i].text.size();
  return {from, from + runsOf(text)[run].text.size()};
}

// --- Runs

bool TextSelection::uncovered(const Element& text, size_t run) const {
  // Number and words are compared together, so a run whose words change is masked again.
  const auto& clicked = const_cast<Element&>(text).kept<KeptText>().uncovered;
  return std::ranges::count(clicked, std::pair(run, runsOf(text)[run].text)) > 0;
}

bool TextSelection::isLive(const Element& text, size_t i) const {
  const Run& run = runsOf(text)[i];
  return run.action || !run.link.empty() || (run.masked && !uncovered(text, i));
}

int TextSelection::runAt(const Element& text, Point on_canvas) const {
  const TextBlock* block = blockOf(text);
  if (!block) return -1;
  const Point p = inBlock(text, on_canvas);
  for (size_t i = 0; i < runsOf(text).size(); ++i) {
    if (!isLive(text, i)) continue;
    const auto [from, to] = runBytes(text, i);
    for (const Rect& area : block->areas(from, to))
      if (area.contains(p)) return int(i);
  }
  return -1;
}

Rect TextSelection::runPlace(const Element& text, size_t run) const {
  const TextBlock* block = blockOf(text);
  const auto [from, to] = runBytes(text, run);
  const auto areas = block ? block->areas(from, to) : std::vector<Rect>();
  if (areas.empty()) return {};
  const Point at = origin(text), corner = toCanvas(text, {at.x + areas[0].x, at.y + areas[0].y});
  return {corner.x, corner.y, areas[0].w, areas[0].h};  // the part on its first line
}

bool TextSelection::press(Element& text, size_t i) {
  if (i >= runsOf(text).size() || !isLive(text, i)) return false;
  const auto node = text.node;  // lasts as long as its action runs
  const Run& run = runsOf(text)[i];
  // The first press on a masked run only uncovers it; its action or link waits for the next press.
  if (run.masked && !uncovered(text, i)) {
    text.kept<KeptText>().uncovered.emplace_back(i, run.text);
    tree_.layoutChanged(text);
    tree_.paintChanged(text);
    tree_.semanticsChanged(text);
    return true;
  }
  if (run.action) {
    Tree::run(text, run.action);
  } else {
    Tree::Scope scope(text);
    if (Desktop* outside = desktop) outside->openAddress(run.link);
  }
  return true;
}

// --- Selecting

size_t TextSelection::byteAt(const Element& text, Point on_canvas) const {
  const TextBlock* block = blockOf(text);
  return block ? block->at(inBlock(text, on_canvas)) : 0;
}

static std::string whole(const Element& text) {
  std::string out;
  for (const Run& run : runsOf(text)) out += run.text;
  return out;
}

// The word at a place between two letters, or the one that ends there.
static std::pair<size_t, size_t> wordAt(const std::string& text, size_t at) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::BreakIterator> words(icu::BreakIterator::createWordInstance("", error));
  UText bytes = UTEXT_INITIALIZER;
  // Opened as UTF-8, the text has its word boundaries counted in bytes, like the selection.
  utext_openUTF8(&bytes, text.data(), int64_t(text.size()), &error);
  if (U_FAILURE(error)) return {at, at};
  words->setText(&bytes, error);
  utext_close(&bytes);
  // The status of a boundary tells whether a word ends there. In "one, two" at 3, the next
  // boundary ends the comma, so the second try starts from 2, finds the end 3, and previous()
  // gives the start 0.
  for (const size_t near : {at, at - std::min<size_t>(at, 1)}) {
    const int end = words->following(int(near));
    if (end != icu::BreakIterator::DONE && words->getRuleStatus() >= UBRK_WORD_NONE_LIMIT)
      return {size_t(words->previous()), size_t(end)};
  }
  return {at, at};
}

void TextSelection::begin(Element& text, Point p, int clicks, bool extend) {
  const size_t at = byteAt(text, p);
  // Only within the same text: the anchor and the copied words stay as the first click left them.
  if (extend && text_ == &text) return set(&text, anchor_, at);
  words_ = whole(text);
  size_t from = std::min(at, words_.size()), to = from;
  if (clicks == 2) std::tie(from, to) = wordAt(words_, from);
  if (clicks > 2) from = 0, to = words_.size();
  set(&text, from, to);
}

void TextSelection::to(Point p) {
  if (text_) set(text_, anchor_, byteAt(*text_, p));
}

void TextSelection::all() {
  if (text_) set(text_, 0, words_.size());
}

bool TextSelection::copy() {
  const auto [from, to] = range();
  if (!text_ || from == to) return false;
  Tree::Scope scope(*text_);
  if (Desktop* outside = desktop) outside->copy(words_.substr(from, to - from));
  return true;
}

void TextSelection::set(Element* text, size_t anchor, size_t head) {
  if (text == text_ && anchor == anchor_ && head == head_) return;
  Element* const before = std::exchange(text_, text);
  anchor_ = anchor, head_ = head;
  // The text that loses the selection has to be painted anew as well.
  if (before) tree_.paintChanged(*before);
  if (text && text != before) tree_.paintChanged(*text);
}

// Joined words are compared, so a text that is merely split into other runs stays selected.
void TextSelection::described(const Element& e) {
  if (text_ == &e && whole(e) != words_) clear();
}

}  // namespace view
