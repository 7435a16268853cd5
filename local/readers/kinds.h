#pragma once
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/usb/devices.h"
#include "core/usb/volumes.h"
#include "local/sample/books.h"

// The kinds of simulated readers. A kind is a file with one function that describes it, and a line in kinds.cpp.
namespace local {

struct ReaderVolume {
  std::string folder;  // below the reader's own: "main", "card"
  std::string label;
  usb::FsKind fs = usb::FsKind::fat;
};

struct ReaderKind {
  usb::UsbDeviceInfo usb;  // as the table of profiles knows it; key and the serial number's end come at the plugging
  std::string scsi_vendor, scsi_model;
  std::vector<ReaderVolume> volumes;          // by LUN
  std::optional<std::string> mtp_extensions;  // of one that has no volumes, and offers its folder "main" over MTP

  // Both get the reader's own folder, in which those of the volumes are.
  void (*fill)(const std::filesystem::path& folder) = nullptr;         // with what it holds at its first use
  void (*after_eject)(const std::filesystem::path& folder) = nullptr;  // what its firmware does then
};

ReaderKind reader_kind(std::string_view name);  // throws Failure, which names those that there are
std::vector<std::string> reader_kinds();

inline const usb::UsbInterfaceInfo disk_interface{.class_code = usb::mass_storage_class, .subclass = 6, .protocol = 80};
inline const usb::UsbInterfaceInfo mtp_interface{.class_code = usb::vendor_class, .subclass = 0xFF, .name = "MTP"};

ReaderKind android_reader();
ReaderKind generic_reader();
ReaderKind kindle_reader();
ReaderKind kindle_mtp_reader();
ReaderKind kobo_reader();

}  // namespace local
