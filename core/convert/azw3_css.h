#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace convert {

// What the style sheets of a Kindle book may ask for.
struct CssFiles {
  std::function<std::optional<std::string>(std::string_view path)> sheet;  // the text of an imported sheet
  std::function<std::optional<std::string>(std::string_view path)> image;  // the link to an image of the book
};

// The sheet of the document at `path` with its imports put inline, without fonts and links that lead nowhere.
std::string kindle_css(std::string_view css, std::string_view path, const CssFiles& files);

}  // namespace convert
