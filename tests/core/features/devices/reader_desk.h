#pragma once
#include "core/features/devices/devices.h"
#include "local/readers/hub.h"
#include "tests/core/features/desk.h"

namespace support {

// Moves the clock past the time in which its volumes settle.
void await_device(auto& desk, const std::string& id, model::DeviceState state) {
  bool has_settled = false;
  desk.loop.until([&] {
    const auto device = desk.devices.device(id);
    if (device && device->state == model::DeviceState::detecting && !std::exchange(has_settled, true))
      desk.clock.advance(std::chrono::milliseconds(1500));
    return device && device->state == state;
  });
}

// A desk with the device service, and simulated readers to plug in:
//   support::ReaderDesk desk;
//   const std::string id = desk.plug("kobo");
struct ReaderDesk : Desk {
  ReaderDesk() { devices.start(); }
  ~ReaderDesk() { core.finish(); }

  // Returns once it is ready.
  std::string plug(const std::string& kind) {
    const std::string id = hub.plug(kind);
    await(id, model::DeviceState::ready);
    return id;
  }
  void unplug(const std::string& kind, const std::string& id) {
    hub.unplug(kind);
    loop.until([&] { return !devices.device(id); });
  }

  void await(const std::string& id, model::DeviceState state) { await_device(*this, id, state); }

  local::Hub hub{folder / "readers"};
  features::DeviceService devices{
      {core, [this](const service::Account& account,
                    const core::Stop& stop) { return core.session.fresh_credential(account, stop); }},
      hub.backend()};

 private:
  const core::Feed<interface::DevicesChanged>::Listening wakes_loop_ = devices.changes.listen([](auto) {});
};

}  // namespace support
