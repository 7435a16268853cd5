#pragma once
// Ratings are counted in half stars, from 2 to 10.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/model/social/reviews.h"

namespace app {

using HalfStars = std::optional<std::uint8_t>;  // none: not rated

std::string meanText(std::optional<double> halfStars);  // in stars: "3.7", "4.0"; a dash for none

// Five stars, spoken as "3.5 stars". An average is never rounded up.
struct StarsView {
  std::optional<double> halfStars{};
  double size = 12;                 // of a star
  bool solid = false;               // stars that are not given are faded, not hollow
  Color hollow = QvlColor::accent;  // the colour of hollow ones; without a rating all are grey
  View body() const;
  bool operator==(const StarsView&) const = default;
};

// Stars that are given by a click: `pick` gets how many, and `hover` those under the pointer.
View StarInput(HalfStars shown, double size, const Binding<HalfStars>& hover, std::function<void(std::uint8_t)> pick);

// A row of a form. A step down from one star takes the rating away.
View HalfStarPicker(Binding<HalfStars>);

View RatingSummaryView(const model::RatingSummary&);  // a bar for each half star
View RatingHistogram(const model::RatingSummary&);    // larger, and a bar for each whole star

}  // namespace app
