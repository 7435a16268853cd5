#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "view/view.h"

namespace app {

struct TextSpan {  // of a page's text, in UTF-16 units
  std::uint32_t start = 0, end = 0;
  bool operator==(const TextSpan&) const = default;
};

struct PdfLetter {
  TextSpan place;
  view::Rect box;  // in points from the upper left corner of the page as it is shown
};

struct PdfText {
  std::string text;                // with a blank at the end of each line
  std::vector<PdfLetter> letters;  // those that take room on the page, in the order of the text
};

// An open PDF file, which another process draws and reads. Pages count from 0. What takes a callback answers in a later
// turn, and not once this has gone.
class PdfPages {
 public:
  virtual ~PdfPages() = default;
  virtual std::uint32_t count() const = 0;
  virtual view::Size size(std::uint32_t page) const = 0;  // in points
  // To be shown so many times as large. Empty until it has been drawn; then `drawn` rises.
  virtual view::Picture image(std::uint32_t page, double scale) = 0;
  virtual bool isTooCostly(std::uint32_t page) const = 0;  // it took more time or memory than a page may, and stays out
  // Before what `texts` still has to read. Asked for another page meanwhile, it answers only that.
  virtual void letters(std::uint32_t page, std::function<void(PdfText)>) = 0;
  virtual void texts(std::function<void(std::vector<std::string>)>) = 0;  // of all pages

  view::Prop<int> drawn{0};
};
// Null: it can't be opened.
using OpenPdf = std::function<void(const std::filesystem::path&, std::function<void(std::shared_ptr<PdfPages>)>)>;

}  // namespace app
