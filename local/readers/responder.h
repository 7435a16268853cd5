#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "core/base/guarded.h"
#include "core/usb/link.h"
#include "local/readers/mtp_objects.h"

namespace local {

// The USB side of a simulated reader that speaks MTP: containers in packets, pipes that stall, and all that a test may
// do to it. For any thread. A bulk transfer that would never end times out at once.
class Responder {
 public:
  static constexpr std::size_t packet_size = 512;
  static constexpr std::uint8_t bulk_in = 0x81, bulk_out = 0x01, interrupt = 0x82;  // addresses

  // The last four change what the reader says, and leave a write as it is.
  enum class Harm { stall, unplug, damage, cut, lengthen, repeat };

  Responder(const ReaderKind& kind, const std::filesystem::path& folder);

  // One link at a time, which may outlive this. `before_transfer` may wait, or throw UsbError.
  std::unique_ptr<usb::Link> claim(std::function<void()> before_transfer = [] {});
  void unplug();

  void deny(bool is_denied);  // claims
  void set_storage(const ptp::StorageState& state);
  void refuse(std::uint16_t operation, std::optional<std::uint16_t> response);  // until it is given none
  void harm(std::size_t n, Harm harm);  // the n-th bulk transfer from now, once; 1 is the next

  // So far.
  std::size_t transfers();
  std::size_t operations(std::optional<std::uint16_t> only = {});

 private:
  struct State;
  class Claim;
  const std::shared_ptr<core::Guarded<State>> state_;
};

}  // namespace local
