// After a transaction has failed, the device may still send what nobody reads, or wait for what will not come.
#include "core/base/log.h"
#include "core/mtp/initiator.h"

namespace mtp {
namespace {

using namespace std::chrono_literals;
using usb::EndpointKind, usb::UsbError;

constexpr core::Clock::Time settle_window = 5s, drain_read_timeout = 300ms, status_interval = 50ms;

}  // namespace

// Throws "disconnected" when the link cannot be had back.
void Initiator::recover(const std::exception& error, std::uint32_t id) {
  core::log(core::Level::warn, "qvl_mtp::initiator", "MTP transaction failed; recovering",
            {{"txid", id}, {"error", error}});
  const auto* of_link = dynamic_cast<const UsbError*>(&error);
  const auto* of_device = dynamic_cast<const MtpError*>(&error);
  if (recovering_ || is_disconnected(error)) {
    lose_session();
  } else if (of_link && of_link->kind == UsbError::Kind::stall) {
    core::attempt([&] { link_->clear_halt(of_link->endpoint); });
    wait_until_ready();
    drain();
  } else if (of_device && of_device->kind == MtpError::Kind::protocol) {
    core::attempt([&] { reset_and_reopen(); });
  } else {
    core::attempt([&] { usb::cancel(*link_, id, control_timeout); });
    drain();
    if (!wait_until_ready() && !core::attempt([&] { reset_and_reopen(); })) throw UsbError::disconnected();
  }
}

void Initiator::drain() {
  const auto end = clock_.now() + settle_window;
  try {
    // A zero-length packet may have the response behind it: only a quiet pipe is an empty one.
    for (int empty = 0; empty < 2 && clock_.now() < end;) empty += receive(transfer_size, drain_read_timeout).empty();
  } catch (const UsbError& error) {
    if (is_disconnected(error)) throw;
  }
}

bool Initiator::wait_until_ready() {
  for (const auto end = clock_.now() + settle_window;; clock_.sleep(status_interval, {})) {
    try {
      const usb::DeviceStatus status = usb::device_status(*link_, control_timeout);
      if (ResponseCode{status.code} == ResponseCode::ok && status.endpoints.empty()) return true;
      for (const std::uint8_t address : status.endpoints)
        core::attempt([&] { link_->clear_halt(address & 0x80 ? EndpointKind::bulk_in : EndpointKind::bulk_out); });
    } catch (const UsbError& error) {
      if (is_disconnected(error)) throw;
    }
    if (clock_.now() >= end) return false;
  }
}

void Initiator::reset_and_reopen() {
  usb::device_reset(*link_, control_timeout);
  lose_session();
  recovering_ = true;
  const std::shared_ptr<void> at_end(nullptr, [this](void*) { recovering_ = false; });
  open_session();
}

}  // namespace mtp
