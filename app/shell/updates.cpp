#include "app/shell/updates.h"

namespace shell {

using namespace app;

View UpdateNotice::body() const {
  if (updates.version->empty()) return {};
  return HStack({.gap = 8}, {Icon("arrow.down.circle.fill").color(QvlColor::accent).silent(),
                             Text("Quarrendel " + *updates.version + " is available").font(Caption).lines(1), Spacer(4),
                             Button("Update", [&updates = updates] { updates.check(); })
                                 .controlSize(ControlSize::small)
                                 .tag("app-update")})
      .padding(Horizontal, 12)
      .padding(Vertical, 6);
}

View UpdateSettings::body() const {
  const Binding<bool> automatically{[&updates = updates] { return updates.checksAutomatically.get(); },
                                    [&updates = updates](bool on) { updates.setChecksAutomatically(on); }};
  const View check = Button("Check Now", [&updates = updates] { updates.check(); }).disabled(!updates.canCheck);
  return Section("Updates", {Toggle("Check for updates automatically", automatically).disabled(!updates.isThere()),
                             HStack({Text("Version " + version), Spacer(12), check})});
}

}  // namespace shell
