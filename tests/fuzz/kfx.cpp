/*
 * Feeds the input to the KFX reader, both bare and inside a made file with its first 100 bytes as
 * the title, and then to the Ion parser directly.
 */
#include "core/formats/kfx.h"

#include "core/formats/error.h"
#include "core/formats/ion.h"
#include "tests/core/formats/kfx_maker.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  for (const auto& file : {bytes, kfx_file({bytes, fact("title", bytes.substr(0, 100))})}) {
    try {
      formats::kfx::read(file);
    } catch (const formats::FormatError&) {}
  }
  try {
    formats::ion::parse(bytes);
  } catch (const formats::FormatError&) {}
  return 0;
}
