#pragma once
// What lies outside of a window, with this computer's desktop and picture formats.

#include <memory>

#include "view/decoder.h"
#include "view/desktop.h"

namespace view {

std::unique_ptr<Desktop> makeDesktop();
std::unique_ptr<Decoder> makeDecoder();
bool decoding();  // some picture has been asked for and not answered

// Whether this computer's desktop is dark now, how large it wants letters (1 as delivered), whether nothing may travel,
// and a call when one of them may have changed.
bool darkDesktop();
double desktopTextScale();
bool stillDesktop();
void onDesktopLook(std::function<void()>);

}  // namespace view
