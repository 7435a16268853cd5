/*
 * Lists the ways for books to reach a kind of reader: the cable route first, then at most one that
 * needs no cable.
 */
#include "core/model/devices/delivery.h"

namespace model {

std::vector<DeliveryRoute> delivery_routes(DeviceKind kind) {
  using enum DeviceKind;
  constexpr std::string_view cable = "Connect the reader to this computer with a USB cable.";
  std::vector<DeliveryRoute> routes;
  if (kind == kindle_mtp || kind == android_mtp)
    routes.push_back({Transport::usb_mtp, cable, "M6"});
  else
    routes.push_back({Transport::usb_mass_storage, cable, "M5"});
  // A Kindle gets email, others OPDS, a Kobo neither, so its list has the USB entry alone.
  if (kind == kindle_msc || kind == kindle_mtp)
    routes.push_back({Transport::email, "Add our sending address to your Amazon approved senders.", "M6"});
  else if (kind != kobo)
    routes.push_back({Transport::opds, "Add your Quarrendel OPDS feed to the reader app.", "M6"});
  return routes;
}

}  // namespace model
