// A PocketBook with a card in its slot: nothing but folders and files.
#include "core/base/files.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

void fill_generic(const std::filesystem::path& folder) {
  // The folders "main" and "card" must match those that generic_reader lists as volumes, since
  // each volume shows the folder of its name.
  std::filesystem::create_directories(folder / "main/Books");
  core::write_file(folder / "main/Books/The Rakers of Orle.epub", sample::book("The Rakers of Orle", "Imre Halloran"));
  std::filesystem::create_directories(folder / "card/Books");
  core::write_file(folder / "card/Books/Un été à Brévannes.epub",
                   sample::book("Un été à Brévannes", "Maëlle Courtois"));
}

}  // namespace

// Its order of volumes is that of the LUNs: the built-in disk is 0 and the card 1. The first takes
// the default file system, FAT, and the card names exFAT for itself.
ReaderKind generic_reader() {
  return {.usb = {.vendor_id = 0x1D6B,
                  .product_id = 0x0104,
                  .release = 0x0100,
                  .manufacturer = "Obreey",
                  .product = "PocketBook",
                  .interfaces = {disk_interface}},
          .scsi_vendor = "Linux",
          .scsi_model = "File-Stor Gadget",
          .volumes = {{"main", "PocketBook"}, {"card", "CARD", usb::FsKind::exfat}},
          .fill = fill_generic};
}

}  // namespace local
