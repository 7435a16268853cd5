#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/model/reader/open_book.h"
#include "view/view.h"

namespace app {

struct TextSpan {  // of a page's text, in UTF-16 units
  std::uint32_t start = 0, end = 0;
  bool operator==(const TextSpan&) const = default;
};

// An open PDF file. Pages count from 0; places are in points from the upper left corner of the page as it is shown.
class PdfPages {
 public:
  virtual ~PdfPages() = default;
  virtual std::uint32_t count() const = 0;
  virtual view::Size size(std::uint32_t page) const = 0;
  virtual void setMatrix(std::uint32_t page, const model::PageMatrix&) = 0;  // its texts are found by it
  virtual view::Picture image(std::uint32_t page, double scale) = 0;         // to be shown so many times as large
  virtual std::string text(std::uint32_t page) = 0;                          // with a blank at the end of each line
  virtual std::vector<view::Rect> boxes(std::uint32_t page, TextSpan) = 0;   // one a line
  virtual TextSpan between(std::uint32_t page, view::Point from, view::Point to) = 0;  // empty: no text there
  virtual void texts(std::function<void(std::vector<std::string>)>) = 0;  // of all pages; later, unless this goes
};
using OpenPdf = std::function<std::shared_ptr<PdfPages>(const std::filesystem::path&)>;  // null: it can't be opened

}  // namespace app
