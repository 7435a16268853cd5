#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/base/feed.h"
#include "core/base/ids.h"
#include "core/model/devices/connected.h"
#include "core/model/devices/listing.h"
#include "core/model/devices/reports.h"
#include "core/model/progress.h"

namespace interface {

struct DevicesChanged {};  // ask `devices()` what is there now

// The e-readers that are plugged in. `device` is the id of a ConnectedDevice, `key` the device_key of a book on it.
// What fails on a reader fails with model::to_error of its problem.
class DeviceClient {
 public:
  using Report = std::function<void(model::Progress)>;  // called on any thread; Job::report makes one
  using Ids = std::vector<core::Id>;
  virtual ~DeviceClient() = default;

  virtual core::Call<void> start() = 0;  // begins to watch, once. Its error says why there are no e-readers
  virtual std::vector<model::ConnectedDevice> devices() const = 0;
  // Also after each listing, and after each book that a pull has added.
  virtual core::Feed<DevicesChanged>::Listening onChange(std::function<void(DevicesChanged)>) = 0;

  virtual core::Call<void> eject(std::string device) = 0;
  virtual core::Call<void> retry(std::string device) = 0;
  virtual core::Call<void> chooseProfile(std::string device, std::string profile) = 0;
  virtual core::Call<void> ignore(std::string device) = 0;

  // These answer from the last listing and the library. They never ask the reader, nor wait for its jobs.
  virtual core::Call<std::vector<model::DeviceBookDetail>> booksOnDevice(std::string device) = 0;
  virtual core::Call<std::uint32_t> notInLibrary(std::string device) = 0;
  virtual core::Call<std::vector<model::BookDevicePresence>> presence(Ids books) = 0;  // by reader, then as asked
  virtual core::Call<model::DeviceSendPlan> sendPlan(std::string device, Ids books) = 0;

  // Jobs: one at a time on a reader, in the order asked.
  virtual core::Call<void> listBooks(std::string device, Report) = 0;
  virtual core::Call<std::vector<model::DeviceSendOutcome>> sendBooks(std::string device, Ids books, model::StorageId,
                                                                      Report) = 0;
  virtual core::Call<model::DeviceSendOutcome> updateOnDevice(std::string device, std::string key, core::Id book,
                                                              Report) = 0;
  virtual core::Call<std::vector<model::DeviceDeleteFailure>> deleteBooks(std::string device,
                                                                          std::vector<std::string> keys) = 0;
  virtual core::Call<model::DeviceMarkReadOutcome> markReadOnDevice(std::string device, std::string key) = 0;
  virtual core::Call<core::Id> importFromDevice(std::string device, std::string key, Report) = 0;
  virtual core::Call<model::HighlightCaptureReport> importHighlights(std::string device, Report) = 0;
  // Adds new books if that is switched on, and takes in how far each was read.
  virtual core::Call<model::DevicePullReport> syncWithLibrary(std::string device, Report) = 0;
  virtual core::Call<model::DevicePullReport> addAllToLibrary(std::string device, Report) = 0;

  virtual bool autoAddBooks(const std::string& device) = 0;
  virtual core::Result<void> setAutoAddBooks(const std::string& device, bool on) = 0;
};

}  // namespace interface
