/*
 * Builds the form that is shown while no reader can be used: a sentence with the reason, then a
 * section for each of five kinds of reader with its delivery routes.
 */
#include "app/ui/devices/texts.h"
#include "app/ui/devices/views.h"
#include "core/base/enumeration.h"
#include "core/model/devices/delivery.h"

namespace app {

static View routeRow(const model::DeliveryRoute& route) {
  // The transport picks its name by position, so the order here must match that of its
  // enumeration.
  constexpr const char* names[] = {
      "USB", "USB (MTP)", "Files folder", "Send by email", "OPDS feed", "Send via my computer", "USB network"};
  const std::string requirement(route.requirement);
  return Label(core::row_of(names, route.transport), "clock").tooltip(requirement).hint(requirement);
}

View DevicesPlaceholder(const std::string& reason) {
  using enum model::DeviceKind;
  // The reason “offline” gives “right now (offline); this is”, and an empty one leaves no
  // brackets.
  const std::string why = reason.empty() ? "" : " (" + reason + ")";
  Views sections{Text("Plug in an e-reader to send books to it. E-readers can't be used right now" + why +
                      "; this is what each delivery route will need.")
                     .color(QvlColor::inkSecondary)
                     .fixed(false, true)};
  for (const model::DeviceKind kind : {kindle_mtp, kindle_msc, kobo, android_mtp, generic_msc})
    sections.push_back(Section(kindName(kind), {ForEach(model::delivery_routes(kind), routeRow)}));
  return Form(sections);
}

}  // namespace app
