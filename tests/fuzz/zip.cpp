/*
 * Opens the input as a ZIP archive and reads its entries in order, up to 16 MiB in all.
 */
#include "core/formats/zip.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::uint64_t together = 16 << 20;
  try {
    const formats::ZipArchive archive(std::string_view(reinterpret_cast<const char*>(data), size));
    std::uint64_t read = 0;
    for (std::size_t i = 0; i < archive.entries().size() && read < together; ++i) {
      // Caught for each entry, so that a damaged one does not hide those after it.
      try {
        // Each entry may use only what is left of the total.
        read += archive.read(i, {"content document size", together - read}).size();
      } catch (const formats::FormatError&) {}
    }
  } catch (const formats::FormatError&) {}
  return 0;
}
