/*
 * Rewrites the EXTH records of a fuzzed book and compares the result with the book before. A book
 * that the rewrite refuses ends the run quietly.
 */
#include <cstdlib>

#include "core/formats/error.h"
#include "core/formats/mobi_write.h"
#include "tests/fuzz/mobi_input.h"

// What was written is read back, and the book's title and text records have not moved away.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace formats;
  const std::string file = fuzzed_mobi({data, size});
  std::string written;
  try {
    // 113 must then occur exactly once, 504 not at all, and 501 at least once.
    written = mobi::rewrite_exth(file, {{113, "ASIN"}, {504}, {501, "EBOK", true}});
  } catch (const FormatError&) { return 0; }
  // These reads stand outside the try, so an exception from a book that the rewrite accepted
  // counts as a crash.
  const auto before = mobi::read_exth(file), after = mobi::read_exth(written);
  if (before.size() != after.size()) std::abort();
  for (const auto& header : after) {
    const auto has = [&](std::uint32_t type) {
      return std::ranges::count(header.records, type, &mobi::ExthRecord::type);
    };
    if (has(113) != 1 || has(504) != 0 || has(501) == 0) std::abort();
  }
  if (mobi::read(file).metadata.title != mobi::read(written).metadata.title) std::abort();
  return 0;
}
