#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/device.h"
#include "core/devices/profiles.h"
#include "core/devices/volume/files.h"
#include "core/mtp/client.h"

namespace devices {

// A plugged reader that speaks MTP.
struct MtpOpening {
  usb::UsbDeviceInfo usb;
  std::uint8_t interface = 0;
  DeviceProfile profile;
  OpenContext context;
  core::Clock::Time storage_wait = std::chrono::seconds(60);  // for a locked reader
};

DeviceError to_device_error(const usb::UsbError& error);
DeviceError to_device_error(const mtp::MtpError& error);

// Around every use of the client, so that only DeviceError comes out.
template <class Step>
auto over_mtp(const Step& step) {
  try {
    return step();
  } catch (const usb::UsbError& error) { throw to_device_error(error); } catch (const mtp::MtpError& error) {
    throw to_device_error(error);
  }
}

// Where a book lies. Its text is the book's key: "mtp:65537:documents/Dune.azw3".
struct MtpKey {
  mtp::StorageId storage = 0;
  std::string path;

  static MtpKey parse(std::string_view key);  // throws "not an MTP book"
  std::string text() const;
};

// One storage. Names are found whatever their case; `put` also writes to folders that hold no books.
class MtpFiles final : public ReaderFiles {
 public:
  MtpFiles(mtp::Client& client, mtp::StorageId storage) : client_(client), storage_(storage) {}

  std::vector<FolderEntry> list(std::string_view folder, const core::Stop&) override;
  std::optional<FileStat> stat(std::string_view path, const core::Stop&) override;
  std::string read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop&) override;
  void put(std::string_view path, std::string_view bytes, const core::Stop&) override;
  void remove(std::string_view path, const core::Stop&) override;

 private:
  mtp::Client& client_;
  const mtp::StorageId storage_;
};

// What all readers that speak MTP have in common. A driver derives from it, and adds `capabilities`, `list_books`,
// `read_book` and `send_book`. Each transfer has its own time limit. All but the client itself throws DeviceError.
class MtpReader : public Device {
 public:
  const DeviceInfo& info() const override { return info_; }
  // Those of the opening when the reader does not answer.
  std::vector<model::StorageInfo> storages(const core::Stop&) override;
  void delete_book(const model::DeviceBook&, const core::Stop&) override;  // its file, and emptied folders that we made
  void flush(const core::Stop&) override;                                  // closes the session
  void mark_ejected() override { ejected_ = true; }

 protected:
  struct Slot {
    model::StorageId id{};
    mtp::StorageId mtp_id = 0;
  };

  // Waits until the reader is unlocked. `family` goes into its stable id.
  MtpReader(std::unique_ptr<mtp::Client> client, const MtpOpening& opening, std::string_view family,
            const core::Stop& stop);

  mtp::Client& client();  // throws "disconnected" after an eject
  MtpFiles files(mtp::StorageId storage) { return {client(), storage}; }
  std::vector<Slot> slots(std::optional<model::StorageId> only = {}) const;  // as at the opening
  mtp::StorageId storage(model::StorageId id) const;                         // throws "no such storage"

  // Reports the objects seen, without a total.
  std::vector<mtp::Found> book_files(mtp::StorageId storage, const Report& report, const core::Stop& stop);
  static model::DeviceBook listed(const Slot& slot, const mtp::Found& file);  // without metadata
  // Replaces a file of that name.
  model::SentBook place(const MtpKey& where, BookSource& source, const Report& report, const core::Stop& stop);

  const OpenContext context_;
  DeviceInfo info_;  // from the profile; a driver's constructor may correct it

 private:
  const std::unique_ptr<mtp::Client> client_;
  const std::vector<mtp::SelectedStorage> storages_;
  std::atomic<bool> ejected_ = false;
};

// A reader that keeps its books as plain files. They cannot be read back.
std::unique_ptr<Device> open_generic_mtp(std::unique_ptr<mtp::Client> client, const MtpOpening& opening,
                                         const core::Stop& stop);

}  // namespace devices
