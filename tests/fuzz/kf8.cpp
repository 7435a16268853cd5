/*
 * Reads KF8 content from the raw input and from a book that fuzzed_mobi makes of the same bytes,
 * where a FormatError is an accepted answer.
 */
#include "core/formats/error.h"
#include "core/formats/kf8/read.h"
#include "tests/fuzz/mobi_input.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  for (const auto& file : {std::string(reinterpret_cast<const char*>(data), size), fuzzed_mobi({data, size})}) {
    try {
      formats::kf8::read_content(file, 10'000, {});
    } catch (const formats::FormatError&) {}
  }
  return 0;
}
