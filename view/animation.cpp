#include "view/animation.h"

namespace view {

void Animator::changed(Element&, const Node&) {}
void Animator::frame() {}
bool Animator::keep(std::unique_ptr<Element>&) { return false; }
std::vector<Element*> Animator::leaving(const Element&) const { return {}; }
double Animator::opacity(const Element&, const OpacityAttribute& a, size_t) const { return a.opacity; }
OffsetAttribute Animator::offset(const Element&, const OffsetAttribute& a, size_t) const { return a; }
double Animator::scale(const Element&, const ScaleAttribute& a, size_t) const { return a.factor; }
double Animator::degrees(const Element&, const RotationAttribute& a, size_t) const { return a.degrees; }

}  // namespace view
