#pragma once
#include <string>

#include "app/ui/design/avatars.h"

namespace app {

// Picture, name and handle. It takes what is left of its row.
inline View ClubPerson(const std::string& name, const std::string& handle, double size, const std::string& mark = "") {
  return HStack({.gap = 12},
                {View(AvatarView{name, handle, size}).silent(),
                 VStack({.gap = 1, .align = Leading},
                        {Text(name + mark).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(1),
                         Text("@" + handle).font(Caption).color(QvlColor::inkSecondary).lines(1)})})
      .combine()
      .fillWidth(Leading);
}

}  // namespace app
