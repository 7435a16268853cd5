#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "core/features/devices/devices.h"

namespace features {

// The right to work on one reader alone, for as long as this lives. The reader shows as busy meanwhile, and cannot be
// ejected. Never two for one reader on one thread.
//   DeviceJob job(service, id, stop);
//   auto books = job.run([&] { return job.device().list_books({}, report, job.stop()); });
class DeviceJob {
 public:
  // Waits for its turn. Throws "disconnected" for a reader that is not ready or leaves meanwhile, and Cancelled.
  DeviceJob(DeviceService& service, const std::string& id, const core::Stop& stop)
      : DeviceJob(service, service.reader(id), stop) {}
  DeviceJob(DeviceService& service, std::shared_ptr<OpenDevice> reader, const core::Stop& stop);
  DeviceJob(const DeviceJob&) = delete;

  OpenDevice& reader() const { return *ticket_.reader; }
  devices::Device& device() const { return *reader().device_; }
  core::Stop stop() const { return either_.get_token(); }  // requested when the caller cancels or the reader leaves

  // Whatever `work` throws becomes "disconnected" once the reader has left, else Cancelled once the caller has
  // cancelled.
  template <class Work>
  auto run(const Work& work) const {
    try {
      return work();
    } catch (...) { settle_error(); }
  }
  void check() const;  // between two books: throws one of these two, or nothing
  void settle();       // behind changes: the reader settles, and tells its free space anew; never fails

 private:
  struct Ticket {
    Ticket(DeviceService& service, std::shared_ptr<OpenDevice> reader);
    ~Ticket();
    DeviceService& service;
    const std::shared_ptr<OpenDevice> reader;
  };
  using Link = std::stop_callback<std::function<void()>>;

  [[noreturn]] void settle_error() const;  // inside a catch
  core::Gate::Pass enter();

  const Ticket ticket_;
  const core::Stop caller_;
  std::stop_source either_;
  const Link on_cancel_, on_leaving_;
  const core::Gate::Pass pass_;
};

}  // namespace features
