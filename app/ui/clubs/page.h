#pragma once
// The parts of a club's page.

#include <memory>

#include "app/ui/clubs/page_model.h"

namespace app {

// page.cpp
struct ClubPageView {
  std::shared_ptr<ClubPageModel> club;
  View body() const;
  bool operator==(const ClubPageView&) const = default;
};
struct ClubPageMenu {
  std::shared_ptr<ClubPageModel> club;
  State<bool> sharing{false};
  View body() const;
};

// page_reading.cpp: the book, its schedule and the discussion
View ClubReading(ClubPageModel&, const model::ClubPageData&);

// page_cards.cpp: who reads along, the meeting, the poll and the next books
View ClubCards(ClubPageModel&, const model::ClubPageData&);

}  // namespace app
