// A PocketBook with a card in its slot: nothing but folders and files.
#include "core/base/files.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

void fill_generic(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder / "main/Books");
  core::write_file(folder / "main/Books/The Rakers of Orle.epub",
                   sample::epub("The Rakers of Orle", "Imre Halloran",
                                {{"Low Water",
                                  {"The pans were raked at dawn, before the wind could take its share.",
                                   "My aunt wrote every sack into her daybook, and beside it the weather."}},
                                 {"The Inspector",
                                  {"He came on the carrier's cart and asked to see forty years of sums.",
                                   "By evening he had stopped adding and was only reading the margins."}}}));
  std::filesystem::create_directories(folder / "card/Books");
  core::write_file(folder / "card/Books/Un été à Brévannes.epub",
                   sample::epub("Un été à Brévannes", "Maëlle Courtois",
                                {{"Les volets",
                                  {"On ouvrait la maison en juin, une fenêtre après l’autre.",
                                   "Personne ne savait plus à qui était le vélo sous l’escalier."}}}));
}

}  // namespace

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
