/*
 * Claims a reader's MTP interface, starts a client on it, and gives the client to the Kindle
 * driver or the generic one. The choice waits until the client is there, since the device's own
 * info has a say in it.
 */
#include "core/features/devices/open_mtp.h"

#include "core/kindle/mtp_device.h"
#include "core/model/devices/problem.h"

namespace features {
namespace {

using devices::DeviceError;

std::unique_ptr<usb::Link> claim(usb::Backend& backend, const devices::MtpOpening& opening) {
  try {
    return backend.open_mtp(opening.usb.key, opening.interface);
  } catch (const usb::UsbError& error) {
    // Only an interface held by someone else becomes a busy error with advice; other USB errors go
    // on as they are.
    if (error.kind != usb::UsbError::Kind::in_use) throw;
    core::log(core::Level::info, "qvl_core::devices", "MTP interface is claimed by another process");
    throw DeviceError::busy(model::held_advice(opening.profile.display_name));
  }
}

}  // namespace

std::unique_ptr<devices::Device> open_mtp(usb::Backend& backend, const devices::MtpOpening& opening,
                                          const core::Stop& stop) {
  auto client = devices::over_mtp([&] {
    return std::make_unique<mtp::Client>(claim(backend, opening), opening.usb.vendor_id, opening.usb.product_id,
                                         opening.context.clock, stop);
  });
  // Amazon's tablets have the ids of a Kindle, and nothing else of it.
  if (opening.profile.kind == model::DeviceKind::kindle_mtp && !client->device_info().is_android())
    return kindle::open_mtp(std::move(client), opening, stop);
  // Gets android_mtp, and a kindle_mtp whose info says Android.
  return devices::open_generic_mtp(std::move(client), opening, stop);
}

}  // namespace features
