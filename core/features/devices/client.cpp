/*
 * Passes what is asked about e-readers on to one DeviceService, which is made together with the
 * client and lives as long as it. Work that may take long goes through `call` to a worker; what is
 * over in a moment goes through `at_once`, on the caller's own thread. Both reword a DeviceError
 * on its way out. If the service could not be made, they answer with the error kept from that
 * attempt, while the plain getters fall back to a default.
 */
#include "core/features/devices/presence.h"
#include "core/features/devices/progress.h"
#include "core/features/devices/pull.h"
#include "core/features/devices/send.h"
#include "core/features/makers.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using core::Stop;
using namespace model;

class Devices final : public interface::DeviceClient {
  // What the reader is told of a DeviceError begins with its headline.
  template <class Body>
  static auto worded(const Body& body) {
    try {
      return body();
    } catch (const devices::DeviceError& error) {
      // Other exceptions pass through unchanged.
      throw core::Failure(to_error(device_problem(error.kind, error.what(), error.error().cause)));
    }
  }

  // `operation` gets the service, copies of the arguments and the stop.
  template <class Operation, class... Arguments>
  auto call(Operation operation, Arguments... arguments)
      -> Call<std::invoke_result_t<Operation, DeviceService&, const Arguments&..., const Stop&>> {
    // Without a service the call has its result from the start, and no worker is used.
    if (!service_) return {std::unexpected(failure_)};
    // The task holds copies of the arguments, as the caller's own may be gone when a worker gets
    // to it. `this` is a bare pointer, so the client must outlive its calls.
    return {service_->context.workers, [=, this](const Stop& stop) {
              return worded([&] { return std::invoke(operation, *service_, arguments..., stop); });
            }};
  }

  // For what takes a moment, and is to be done though its caller goes.
  template <class Act>
  core::Result<void> at_once(const Act& act) {
    if (!service_) return std::unexpected(failure_);
    try {
      // `act` has run to its end before this returns, so the callers' lambdas may capture by
      // reference.
      worded(act);
      return {};
    } catch (...) { return std::unexpected(core::to_error(std::current_exception())); }
  }

 public:
  Devices(const Context& context, DeviceBackend backend) {
    // A Failure must not escape: the client is still made, and later calls report it.
    try {
      service_ = worded([&] { return std::make_unique<DeviceService>(context, std::move(backend)); });
    } catch (const core::Failure& failure) {
      core::log(core::Level::error, "qvl_core::devices", "the device service can't start", {{"error", failure}});
      failure_ = failure.error();
    }
  }

  Call<void> start() override {
    return at_once([this] { service_->start(); });
  }
  std::vector<ConnectedDevice> devices() const override {
    return service_ ? service_->devices() : std::vector<ConnectedDevice>();
  }
  core::Feed<interface::DevicesChanged>::Listening onChange(
      std::function<void(interface::DevicesChanged)> hear) override {
    // With no service there is nothing to hear of, so `hear` is dropped.
    if (!service_) return {};
    return service_->changes.listen(std::move(hear));
  }

  // Becomes std::invoke(&DeviceService::eject, *service_, device, stop) on a worker, since it
  // waits until the ejecting is over.
  Call<void> eject(std::string device) override { return call(&DeviceService::eject, device); }
  Call<void> retry(std::string device) override {
    return at_once([&] { service_->retry(device); });
  }
  Call<void> chooseProfile(std::string device, std::string profile) override {
    return at_once([&] { service_->choose_profile(device, profile); });
  }
  Call<void> ignore(std::string device) override {
    // Saving the list can wait for another save, hence the worker. The stop is not passed on, so
    // it can't interrupt an ignore that has begun.
    return call([device](DeviceService& service, const Stop&) { service.ignore(device); });
  }

  Call<std::vector<DeviceBookDetail>> booksOnDevice(std::string device) override {
    return call(books_on_device, device);
  }
  Call<std::uint32_t> notInLibrary(std::string device) override { return call(not_in_library, device); }
  // Qualified because the plain name would find this member instead of the free function.
  Call<std::vector<BookDevicePresence>> presence(Ids books) override { return call(features::presence, books); }
  Call<DeviceSendPlan> sendPlan(std::string device, Ids books) override { return call(send_plan, device, books); }

  Call<void> listBooks(std::string device, Report report) override {
    return call([=](DeviceService& service, const Stop& stop) { list_books(service, device, report, stop); });
  }
  Call<std::vector<DeviceSendOutcome>> sendBooks(std::string device, Ids books, StorageId storage,
                                                 Report report) override {
    return call(send_books, device, books, storage, report);
  }
  Call<DeviceSendOutcome> updateOnDevice(std::string device, std::string key, Id book, Report report) override {
    return call(update_on_device, device, key, book, report);
  }
  Call<std::vector<DeviceDeleteFailure>> deleteBooks(std::string device, std::vector<std::string> keys) override {
    return call(delete_books, device, keys);
  }
  Call<DeviceMarkReadOutcome> markReadOnDevice(std::string device, std::string key) override {
    return call(mark_read_on_device, device, key);
  }
  Call<Id> importFromDevice(std::string device, std::string key, Report report) override {
    return call(import_from_device, device, key, report);
  }
  Call<HighlightCaptureReport> importHighlights(std::string device, Report report) override {
    return call(import_highlights, device, report);
  }
  Call<DevicePullReport> syncWithLibrary(std::string device, Report report) override {
    return call(sync_with_library, device, report);
  }
  Call<DevicePullReport> addAllToLibrary(std::string device, Report report) override {
    return call(add_all_to_library, device, report);
  }

  // True without a service, although setting it then gives an error.
  bool autoAddBooks(const std::string& device) override { return !service_ || service_->auto_add_books(device); }
  core::Result<void> setAutoAddBooks(const std::string& device, bool on) override {
    return at_once([&] { service_->set_auto_add_books(device, on); });
  }

 private:
  // Set in the constructor alone; null exactly when `failure_` holds the reason.
  std::unique_ptr<DeviceService> service_;
  core::CoreError failure_;  // why there is none
};

}  // namespace

std::unique_ptr<interface::DeviceClient> make_devices(const Context& context, DeviceBackend backend) {
  return std::make_unique<Devices>(context, std::move(backend));
}

}  // namespace features
