#pragma once
// What the pages of books, works, authors and series have in common.

#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace app {

inline constexpr double widePage = 900;  // points, from which a page has its wide layout

// A column that scrolls, on a wash of colour. Its parts stand 48 points apart.
struct PageFrame {
  Color tint;
  std::function<Views(bool wide)> parts;
  View index{};                           // beside a wide page; stays while that scrolls
  Binding<std::string> scrollTo{};        // set to the id of a part
  double depth = 520, narrowDepth = 460;  // of the wash
  View body() const;
};

// Pale enough, or dark enough in a dark window, for the small texts on a page's wash.
Color readableTint(Color);

// The mean colour of a cover once it is there, else that of its placeholder. Called within a body.
Color coverTint(const std::optional<core::Id>& book, const std::optional<core::Id>& work, const std::string& title);

// A picture and lines about it: side by side when wide, with lines of `most` at most, else in the middle below each
// other.
View PageHero(bool wide, const View& picture, const Views& lines, double most = 560);
// The buttons below those lines: in one row or in two, if those fit.
View HeroActions(bool wide, const View& first, const View& second);

// The first of some paragraphs, with "More" and "Less" when there are others, and where they come from at the end of
// that line.
struct Paragraphs {
  std::vector<std::string> paragraphs;
  std::size_t preview = 2;
  std::optional<std::string> source{};
  State<bool> expanded{false};
  View body() const;
};

}  // namespace app
