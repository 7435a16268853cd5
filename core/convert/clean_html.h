#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/stop.h"
#include "core/convert/pipeline.h"

namespace convert {

// What becomes of a page. Without a function its links stay.
struct PageRules {
  // Of the element's name and the link; nothing takes the attribute away, and with it an element that is nothing
  // without it. MOBI 7 books say "filepos:" with an offset in their text, and "recindex:" with the number of an image.
  std::function<std::optional<std::string>(std::string_view element, std::string_view link)> link;
  std::function<std::string(std::string_view css)> css;  // of style elements and attributes
  std::string title;                                     // for a page that has none
  bool is_mobi7 = false;                                 // whose paragraphs have their layout in attributes
  formats::Limit size = document_size;                   // of the result, held while it grows
};

// Any HTML as one whole XHTML page without scripts, whatever its tags look like. No word of it is lost.
std::string clean_html(std::string_view html, const PageRules& rules = {}, const core::Stop& stop = {});
// The first picture of an SVG document in the same way; empty when there is none.
std::string clean_svg(std::string_view svg, const PageRules& rules = {}, const core::Stop& stop = {});

// What a reader sees of any HTML, on one line.
std::string plain_text(std::string_view html);

}  // namespace convert
