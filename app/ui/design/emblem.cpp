#include "app/ui/design/emblem.h"

#include "app/ui/design/placeholder.h"
#include "core/base/text.h"
#include "core/model/social/share_card.h"

namespace app {

Color clubCloth(const core::Id& club) { return cloth(model::cloth_index(club.text())); }

View ClubEmblem::body() const {
  const Shape shape = rounded(size >= 72 ? QvlRadius::xxl : size >= 44 ? QvlRadius::l : QvlRadius::s);
  const Gradient sheen{.stops = {{White.opacity(0.1), 0}, {Clear, 0.5}, {Black.opacity(0.1), 1}}, .to = {1, 1}};
  const View mark =
      emoji && !emoji->empty()
          ? Text(std::string(core::first_letter(*emoji))).font(qvlFixed({.size = 0.52 * size}))
          : Text(core::upper(core::first_letter(name)))
                .font(qvlFixed({.size = 0.46 * size, .weight = Weight::semibold, .family = Family::serif}));
  return mark.color(Color::hex(0xEDD69E))
      .fixed()
      .frame(size, size)
      .background(sheen, shape)
      .background(clubCloth(club), shape)
      .border(Black.opacity(0.15), 0.5, shape)
      .silent();
}

View sharedEmblem(const model::Club& club) {
  return emblemOf(club, 190).shadow({.color = Black.opacity(0.18), .radius = 10, .y = 4});
}

View ClubChip(std::string text, std::string symbol) {
  return HStack({.gap = 3},
                {If(!symbol.empty(), [&] { return Icon(symbol, IconSize::small).silent(); }), Text(std::move(text))})
      .font(Caption, Weight::medium)
      .color(QvlColor::inkSecondary)
      .fixed()
      .padding(Horizontal, 8)
      .padding(Vertical, 2)
      .background(QvlColor::ink.opacity(0.07), QvlShape::capsule);
}

View ClubVisibilityLabel(model::ClubVisibility visibility) {
  return visibility == model::ClubVisibility::public_ ? ClubChip("Public", "globe") : ClubChip("Private", "lock.fill");
}

}  // namespace app
