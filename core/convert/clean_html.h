#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/stop.h"

namespace convert {

// What becomes of the links of a page. Without a function they stay.
struct PageLinks {
  // Of the element's name and the link; nothing takes the attribute away. MOBI 7 books say "filepos:" with an offset in
  // their text, and "recindex:" with the number of an image.
  std::function<std::optional<std::string>(std::string_view element, std::string_view link)> link;
  std::function<std::string(std::string_view css)> css;  // of style elements and attributes
};

// Any HTML as one whole XHTML page without scripts, whatever its tags look like. No word of it is lost.
std::string clean_html(std::string_view html, const PageLinks& links = {}, const core::Stop& stop = {});
// The first picture of an SVG document in the same way; empty when there is none.
std::string clean_svg(std::string_view svg, const PageLinks& links = {}, const core::Stop& stop = {});

// What a reader sees of any HTML, on one line.
std::string plain_text(std::string_view html);

}  // namespace convert
