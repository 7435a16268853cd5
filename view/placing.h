#pragma once
// Between the files of the layout: layout.cpp and leaves, arrangements, scroll and lazy.

#include "view/layout.h"

namespace view {

struct Placed {
  Element* element;
  Offer offer;
  Rect place;
};

inline Size sizeOf(const Rect& r) { return {r.w, r.h}; }
// What is offered, with a choice of one's own for ideal sides.
inline Size offered(Offer o, Size own) { return {o.w == Ideal ? own.w : o.w, o.h == Ideal ? own.h : o.h}; }

std::vector<Element*> members(Element&);
std::vector<Element*> layer(Element&, size_t index);  // of an overlay or background: the host is 0, the other one 1

// --- Leaves
Size leafSize(Element&, Offer);
std::shared_ptr<const TextBlock> textBlock(Element&, Offer);
bool arrangeText(Element&, Offer, Size);  // whether it looks different now

// --- Arrangements
Size arrangedSize(Element&, Offer);
std::vector<Placed> places(Element&, Offer, Size);
// What stands in a view that holds one thing; several are a VStack.
std::vector<Placed> inside(Element&, Offer, Size&);

void place(const Placed&);

// Asks for another pass over this element, in this turn or the next.
void arrangeAgain(Element&);
void measureAgain(Element&);  // and over the sizes of all around it

// --- Scrolls
Size measureScroll(Element&, Offer);
void arrangeScroll(Element&, Offer, Size);
void watchLazy(Element& lazy);             // tells all scrolls around it
void holdPlace(Element& lazy, double by);  // its first row in sight has moved: the scroll around it follows
Point contentPlace(const Element&, const Element& scroll);  // where it stands in what is scrolled

// --- Lazy lists and grids
Size measureLazy(Element&, Offer);
void arrangeLazy(Element&, Size);
bool lacksRows(Element& lazy);                                        // others are in sight than those that exist
std::optional<Rect> lazyPlace(Element& lazy, const std::string& id);  // by estimate

// All native widgets of a tree, also those out of sight, as found by the last layout.
struct KeptNatives {
  std::vector<Element*> all;
};
void placeNatives(Tree&);

}  // namespace view
