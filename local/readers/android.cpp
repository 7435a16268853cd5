// A BOOX, which runs Android and shows its files over MTP only.
#include "core/base/files.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

// Runs before anything reads the folder, which starts out empty.
void fill_android(const std::filesystem::path& folder) {
  // create_directories makes "main" along the way, and the books below need their folders to be
  // there first. "Android/data" stays empty.
  for (const char* name : {"Android/data", "Books", "Download"})
    std::filesystem::create_directories(folder / "main" / name);
  core::write_file(folder / "main/Books/Letters from the Tram Depot.epub",
                   sample::book("Letters from the Tram Depot", "Oskar Vlinder"));
  // Neither name is ASCII, so MTP's UTF-16 strings have more to carry than Latin letters.
  core::write_file(folder / "main/Download/雨の図書室.epub", sample::book("雨の図書室", "水瀬 灯子"));
}

}  // namespace

ReaderKind android_reader() {
  return {.usb = {.vendor_id = 0x2207,
                  .product_id = 0x000B,
                  .release = 0x0404,
                  .manufacturer = "ONYX",
                  .product = "BOOX",
                  .interfaces = {mtp_interface}},
          .mtp_extensions = "microsoft.com: 1.0; android.com: 1.0;",
          .fill = fill_android};
}

}  // namespace local
