#pragma once
#include <unicode/unistr.h>

#include "app/ui/reader/pdf_pages.h"

namespace app {

// The text of the page that is shown, and where its letters stand. Places are in points of the page.
class PageText {
 public:
  struct Line {
    view::Rect box;
    bool isVertical = false;
    bool operator==(const Line&) const = default;
  };

  PageText() = default;
  explicit PageText(PdfText);

  const std::string& text() const { return text_; }
  std::string part(TextSpan) const;
  std::vector<Line> lines(TextSpan) const;                   // what it covers of each
  view::Rect around(TextSpan) const;                         // those of its first column
  TextSpan between(view::Point from, view::Point to) const;  // empty: no text there
  bool isAt(view::Point at) const { return letterAt(at); }
  TextSpan wordAt(view::Point) const;  // empty: there is none
  std::vector<TextSpan> sentences() const;
  std::uint32_t firstBelow(double y) const;  // letter

 private:
  struct Letter {
    TextSpan place;
    view::Rect box;
    std::size_t line;
    bool runsBack = false;  // the next one stands to the left, or above
  };
  std::optional<bool> continues(const PdfLetter&) const;
  template <class F>
  void eachDivision(const icu::UnicodeString& text, const F& use) const;
  icu::UnicodeString joined() const;
  bool endsEarly(const Letter& last) const;
  void findParagraphs();
  void findRooms();
  const Letter* nearest(view::Point) const;
  const Letter* letterAt(view::Point) const;
  std::uint32_t boundary(view::Point) const;

  std::string text_;
  std::vector<Line> lines_;
  std::vector<view::Rect> paragraphs_;
  std::vector<std::size_t> paragraphOf_;  // each line
  std::vector<view::Rect> rooms_;         // of each line
  std::vector<Letter> letters_;
};

}  // namespace app
