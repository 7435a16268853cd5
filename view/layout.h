#pragma once
// Measuring and placing. The rules for each kind of view stand in docs/view.md.

#include "view/tree.h"

namespace view {

// What a view answers to an offer. The same offer always gets the same answer, until something below has changed.
Size measure(Element&, Offer);
// Gives a view its final size, mostly its answer to that offer; places its children and makes those that come into
// sight.
void arrange(Element&, Offer, Size);
// The whole window: also tells the surface what to repaint and which native widgets stand where.
void arrangeTree(Tree&);
// What a Geometry shows in this size, and the rows that a lazy list or grid has. Both are also made anew with their
// description: what stands in them must not read models through the old one.
void makeContent(Element& geometry, Size);
void makeRowsAgain(Element& lazy);

// Groups, and composed views whose content is one or nothing, have no place of their own: the surrounding stack
// arranges their members. A look or a handler of its own makes a group one view, a VStack.
bool isOpen(const Element&);
void members(Element&, std::vector<Element*>&);

// On a ZStack: only the last child is laid out, seen and heard. The others keep their state and scroll place.
struct TopOnlyAttribute {
  static constexpr unsigned effect = LaysOut;
  bool operator==(const TopOnlyAttribute&) const = default;
};

// On a Scroll: moves it by most of what is seen, each time the number changes; forth when it rises.
struct ScrollPagesAttribute {
  static constexpr unsigned effect = NoEffect;
  Binding<int> pages;
};

// On the Scroll around a sheet: what it holds is laid out as without it, unless that is too high and has no scroll of
// its own to give way.
struct LastResortAttribute {
  static constexpr unsigned effect = LaysOut;
  bool operator==(const LastResortAttribute&) const = default;
};

// What Element::kept holds for a text.
struct KeptText {
  std::shared_ptr<const TextBlock> block;                                      // as arranged, for painting
  std::vector<std::pair<Offer, std::shared_ptr<const TextBlock>>> measured{};  // since the last change
  std::vector<std::pair<size_t, std::string>> uncovered{};  // masked runs that were clicked, with what they said then
};
std::vector<StyledRun> styledRuns(const Element& text);

Rect common(const Rect&, const Rect&);  // of two places; empty when they don't touch

// --- Scrolling. Asked by input, focus and Probe; each keeps within the content and calls ScrollOptions::moved.
bool scrollBy(Element& scroll, double dx, double dy);  // false: already at the edge
// Brings the view with this id to the Top, Center or Bottom; AllSides moves as little as needed. Rows of lazy lists are
// found before they exist. False: there is none.
bool scrollTo(Element& scroll, const std::string& id, Align);
void bringIntoSight(Element&);  // moves all scrolls around it, as little as needed
ScrollPlace scrollPlace(const Element& scroll);
size_t columnsOf(Element& lazy_grid);
// The id of a row that does not exist, between the last child before this number and the child itself: the lower of
// them or the upper. Empty: none is missing there.
std::string missingRow(Element& lazy, size_t child, bool lower);
// The track and thumb of a bar within the scroll, for painting and for the mouse; empty when all is in sight.
struct ScrollBar {
  Rect track, thumb;
};
ScrollBar scrollBar(const Element& scroll, Axis horizontal_or_vertical);

}  // namespace view
