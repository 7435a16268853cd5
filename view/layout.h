#pragma once
// Measuring and placing. The rules for each kind of view stand in docs/view.md.

#include "view/tree.h"

namespace view {

// What a view answers to an offer. The same offer always gets the same answer, until something below has changed.
Size measure(Element&, Offer);
// Gives a view its final size; places its children and makes those that come into sight.
void arrange(Element&, Size);
// The whole window: also tells the surface what to repaint and which native widgets stand where.
void arrangeTree(Tree&);

// Groups, and composed views whose content is one or nothing, have no place of their own: the surrounding stack
// arranges their members. A look or a handler of its own makes a group one view, a VStack.
bool isOpen(const Element&);
void members(Element&, std::vector<Element*>&);

// What Element::kept holds for a text: the block as arranged, for painting.
struct KeptText {
  std::shared_ptr<const TextBlock> block;
};
std::vector<StyledRun> styledRuns(const Element& text);

double firstBaseline(Element&);  // from its top; its lower edge when there is no text

// Scrolling. Asked by input, focus and Probe; each keeps within the content and calls ScrollOptions::moved.
bool scrollBy(Element& scroll, double dx, double dy);  // false: already at the edge
bool scrollTo(Element& scroll, const std::string& id, Align);
void bringIntoSight(Element&);  // moves all scrolls around it, as little as needed
ScrollPlace scrollPlace(const Element& scroll);

}  // namespace view
