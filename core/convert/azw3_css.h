#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace convert {

std::string_view scheme_of(std::string_view link);  // "https"; empty for a path
bool is_data_link(std::string_view link);

// The style sheets of one book, as Kindle readers take them: imports put inline, no fonts, and no links but those to
// images and into the page itself. `image_link` is given a path, or a "data:" link as it stands.
class KindleStyles {
 public:
  using Find = std::function<std::optional<std::string>(std::string_view path)>;

  KindleStyles(Find sheet_text, Find image_link) : sheet_(std::move(sheet_text)), image_(std::move(image_link)) {}

  std::string convert(std::string_view css, std::string_view path) { return convert(css, path, 0); }  // of its document
  bool has_vertical_lines() const { return has_vertical_lines_; }  // anywhere, from right to left
  bool has_vertical_pages() const { return has_vertical_pages_; }  // set for whole pages

 private:
  std::string convert(std::string_view css, std::string_view path, int depth);
  std::string imported(std::string_view rule, std::string_view path, int depth);

  Find sheet_, image_;
  std::uint64_t left_ = 16 << 20;  // bytes that may still be imported; sheets may import each other
  bool has_vertical_lines_ = false, has_vertical_pages_ = false;
};

}  // namespace convert
