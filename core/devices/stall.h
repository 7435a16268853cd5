#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "core/base/clock.h"
#include "core/devices/device.h"

// A disk that has stalled blocks in the kernel, where no Stop reaches. So every operation of such a reader runs on a
// worker while its caller waits. After 30 seconds without progress the caller gets "timeout", the operation is asked to
// stop, and the reader refuses all work, and is `degraded`, until that thread has returned.
namespace devices {

// How a driver tells that it is alive.
class Stall {
 public:
  static constexpr std::chrono::seconds usual_limit{30}, long_limit{120};

  virtual void progress() = 0;  // every step of VolumeFiles calls it

  // The long limit holds while this lives: for a write-back, a conversion. `reason` is what a reader that stalls
  // meanwhile says when it refuses work.
  class Patience {
   public:
    explicit Patience(Stall& stall, std::string_view reason = {}) : stall_(stall) { stall.allow(long_limit, reason); }
    Patience(const Patience&) = delete;
    ~Patience() { stall_.allow(usual_limit, {}); }

   private:
    Stall& stall_;
  };

 protected:
  ~Stall() = default;
  virtual void allow(core::Clock::Time limit, std::string_view reason) = 0;
};

// Runs `open` under the limit, and puts the reader that it makes behind one that does the same with every operation.
// The driver itself is plain blocking code. `open` may outlive this call, so it captures copies; the Stall outlives the
// driver.
using OpenDriver = std::function<std::unique_ptr<Device>(Stall&, const core::Stop&)>;
std::unique_ptr<Device> open_with_time_limit(core::Workers& workers, const core::Clock& clock, OpenDriver open,
                                             const core::Stop& stop);

}  // namespace devices
