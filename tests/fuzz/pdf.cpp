#include "core/formats/error.h"
#include "core/formats/pdf/metadata.h"
#include "tests/core/formats/pdf_maker.h"

using namespace std::string_literals;

// The bytes as a whole file, and in each place that a fuzzer would hardly put together: an object stream with the pages
// and the texts, an XMP packet, an object of its own, and sound cross-references.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string bytes(reinterpret_cast<const char*>(data), size), places = "10 0 11 4 12 8 13 16 ";
  const std::string packed = pdf_stream("/Type/ObjStm/N 4/First " + std::to_string(places.size()), places + bytes);
  const std::string catalog = "<</Metadata 2 0 R/Pages<</Kids[4 0 R]/Resources 10 0 R>>/Lang 11 0 R>>";
  const std::string listed = pdf_stream(  // its rows say that object 1, which it is itself, stands at 7
      "/W[1 1 0]/Size 99/Root 1 0 R/Pages<</Kids[2 0 R]/Resources 3 0 R>>/Info 4 0 R", "\0\0\1\7"s + bytes);
  for (const auto& file : {"%PDF-" + bytes, pdf_file({catalog, pdf_stream("", bytes), packed, bytes}, "/Info 12 0 R"),
                           "%PDF-1 1 0 obj" + listed + bytes + " startxref 7", "%PDF-1 xref " + bytes + " startxref 7"})
    try {
      formats::pdf::read(file);
      formats::pdf::extract_cover(file);
    } catch (const formats::FormatError&) {}
  return 0;
}
