/*
 * Checks that decompression keeps to its size limit on any bytes, and that compressing and
 * decompressing gives back the input.
 */
#include "core/formats/palmdoc.h"

#include <cstdlib>

#include "core/formats/error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  try {
    if (formats::palmdoc::decompress(bytes, 65'536).size() > 65'536) std::abort();
  } catch (const formats::FormatError&) {}
  // The limit is the exact size, so a result of just that length must be allowed.
  if (formats::palmdoc::decompress(formats::palmdoc::compress(bytes), size) != bytes) std::abort();
  return 0;
}
