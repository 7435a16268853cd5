#pragma once
#include <atomic>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/devices/device.h"
#include "core/devices/profiles.h"
#include "core/devices/stall.h"
#include "core/devices/volume/files.h"
#include "core/devices/volume/naming.h"
#include "core/devices/volume/scan.h"
#include "core/devices/volume/state.h"

namespace devices {

// A plugged reader that shows as one or more disks.
struct VolumeOpening {
  usb::UsbDeviceInfo usb;
  std::vector<usb::VolumeInfo> volumes;
  DeviceProfile profile;
  OpenContext context;
  StepHook on_file_step;  // for tests and simulated readers; the steps of all its volumes
};

struct EngineParams {
  std::vector<model::BookFormat> formats;  // that are listed
  NamingOptions naming;
  std::vector<std::string> sidecars;       // endings of what goes with a book: ".sdr"
  std::vector<std::string> skip_suffixes;  // of folders that hold no books
  bool read_metadata = true;               // a listing may open book files
  bool hidden_calibre_files = false;
};

// A whole file on the reader that only lacks its name.
struct ComingBook {
  CachedBook note;
  std::unique_ptr<StreamWriter> file;
};

struct Storage {
  model::StorageId id{};
  std::string label;
  StorageLayout layout;
  bool read_only = false;
  VolumeFiles files;
  BooksCache placed;
  std::vector<ComingBook> coming{};
  std::size_t unsaved = 0;           // changes of `placed` that the reader's own notes lack
  std::vector<CachedBook> latest{};  // of these, the books that came, which this computer has noted
};

// What all readers that mount as a disk have in common. A driver derives from it, adds `capabilities` and `send_book`,
// and puts its own steps around the others. All is plain blocking code; `open_volumes` brings the time limit.
class Engine : public Device {
 public:
  const DeviceInfo& info() const override { return info_; }
  std::vector<model::StorageInfo> storages(const core::Stop&) override;
  void add_storage(model::StorageId, const usb::VolumeInfo&, const core::Stop&) override;
  void remove_storage(model::StorageId, const core::Stop&) override;
  // A storage that the reader lacks is an error.
  std::vector<model::DeviceBook> list_books(std::optional<model::StorageId>, const Report&, const core::Stop&) override;
  std::unique_ptr<BookSource> read_book(const model::DeviceBook&, const core::Stop&) override;
  void delete_book(const model::DeviceBook&, const core::Stop&) override;  // with its sidecars and emptied folders
  void settle(const core::Stop&) override;                                 // never fails, as the next
  void flush(const core::Stop&) override;
  void mark_ejected() override { ejected_ = true; }

 protected:
  // Tries which volumes can be written, orders them into storages, clears and notes the connection on each.
  Engine(const VolumeOpening& opening, EngineParams params, Stall& stall, const core::Stop& stop);

  Storage& storage(model::StorageId id);   // throws "no such storage"
  Storage& present(model::StorageId id);   // also "disconnected", after an eject or when the volume is gone
  Storage& writable(model::StorageId id);  // also "not allowed in mode ReadOnly"
  bool all_read_only() const { return all_read_only_; }

  // Of a book in the main memory its path; on a card, which can hold the same path, also the card.
  static std::string key_of(model::StorageId id, std::string_view path);

  std::vector<model::DeviceBook> list_storage(model::StorageId id, const Report& report, const core::Stop& stop);

  // The first of the layout's folders for new books that is there, as the reader spells it; else one that it makes.
  std::string upload_folder(Storage& storage);
  // The path of the copy in this format that the book would replace. That is one that was sent, or from which the
  // library has the book, unless it has changed since.
  std::optional<std::string> older_copy(const SendRequest& request, const model::BookFormat& format,
                                        const core::Stop& stop);
  // Writes the book to the request's storage at `path`, or beside it when another book has that name, unless it is
  // there already. `at_last` gets its path when the whole file is to appear there. It keeps it away by throwing, and
  // lets it wait for `show_coming` by false.
  model::SentBook place(const SendRequest& request, std::string_view path, const Report& report, const core::Stop& stop,
                        const std::function<bool(const std::string&)>& at_last = {});
  void name_coming();  // in a moment, and only that; a failure is told by the next
  void show_coming();

  const OpenContext context_;
  const EngineParams params_;
  Stall& stall_;
  DeviceInfo info_;              // from the profile; a driver's constructor may correct it
  std::list<Storage> storages_;  // by id; each stays in its place while cards come and go

 private:
  static constexpr std::string_view log_target = "qvl_devices::msc::device", not_saved = "device cache write failed";

  VolumeFiles files_of(const usb::VolumeInfo& volume) const;
  usb::VolumeInfo probed(usb::VolumeInfo volume) const;
  std::optional<std::string> attach(model::StorageId id, const usb::VolumeInfo& volume, const core::Stop& stop);
  std::optional<std::string> connect(Storage& storage, const core::Stop& stop);
  std::exception_ptr show(Storage& storage, std::vector<ComingBook> books);  // gives the last failure

  // The notes of all placed books are one file on the reader. Written with each of them, it would cost more the more
  // there are. So it is written once enough has changed, and at the end of a send; this computer knows the rest.
  static bool must_save_notes(const Storage& storage);
  static std::string notes_key(const Storage& storage);
  void note_coming(Storage& storage, const CachedBook& book);
  static void note_placed(Storage& storage, CachedBook book);
  void save_notes(Storage& storage, std::string_view warning = not_saved);
  void recall_notes(Storage& storage, const core::Stop& stop);
  std::string calibre_file(std::string_view name) const;
  std::optional<model::BookMetadata> embedded_metadata(Storage& storage, const ScannedFile& file);
  void forget_listed(model::StorageId id, std::string_view path) const;

  const StorageLayout main_layout_, card_layout_;
  const StepHook hook_;
  std::atomic<bool> ejected_ = false, all_read_only_ = true;
};

// `Driver` is made of (const VolumeOpening&, Stall&, const Stop&).
template <class Driver>
std::unique_ptr<Device> open_volumes(const VolumeOpening& opening, const core::Stop& stop) {
  const auto open = [opening](Stall& stall, const core::Stop& stop) {
    return std::make_unique<Driver>(opening, stall, stop);
  };
  return open_with_time_limit(opening.context.workers, opening.context.clock, open, stop);
}

}  // namespace devices
