#pragma once
// The small marks by which a club is known wherever it is named.

#include <cstdint>
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/model/clubs/club.h"

namespace app {

Color clubCloth(const core::Id& club);  // without an id the first

// Its emoji, or the first letter of its name, on its cloth. Not spoken: the name stands beside it.
struct ClubEmblem {
  core::Id club;
  std::string name;
  std::optional<std::string> emoji{};
  double size = 48;
  View body() const;
  bool operator==(const ClubEmblem&) const = default;
};
template <class Club>  // model::Club or model::ClubRef
View emblemOf(const Club& club, double size) {
  return ClubEmblem{club.id, club.name, club.emoji, size};
}

View sharedEmblem(const model::Club&);  // for the picture that is shared with its link

View ClubChip(std::string text, std::string symbol = {});
View ClubVisibilityLabel(model::ClubVisibility);

}  // namespace app
