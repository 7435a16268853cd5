/*
 * Runs the MOBI readers over the raw input and over a book that fuzzed_mobi builds from it.
 */
#include "core/formats/mobi.h"

#include "core/formats/error.h"
#include "core/formats/mobi7.h"
#include "tests/fuzz/mobi_input.h"

namespace {

void read_all(std::string_view file) {
  // Each reader gets a try of its own, so that one refusing the file does not keep the next from
  // seeing it.
  const auto attempt = [&](auto read) {
    try {
      read();
    } catch (const formats::FormatError&) {}
  };
  attempt([&] { formats::mobi::read(file); });
  attempt([&] { formats::mobi::text_lengths(file); });
  attempt([&] { formats::mobi::extract_cover(file); });
  attempt([&] { formats::mobi7::read_content(file, {}); });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  read_all({reinterpret_cast<const char*>(data), size});
  read_all(fuzzed_mobi({data, size}));
  return 0;
}
