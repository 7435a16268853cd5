#include "core/formats/error.h"
#include "core/formats/pdf/metadata.h"
#include "tests/core/formats/pdf_maker.h"

// The bytes as a whole file, and as what else they could only be behind a sound compression: an object stream with the
// catalog and the first page, and an XMP packet.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  const std::string file =
      pdf_file({packed_objects(4, "10 0 11 4 12 8 13 16 ", bytes), pdf_stream("/Filter/Fl", zlib_packed(bytes)),
                "<</Metadata 2 0 R/Pages 10 0 R/Kids[11 0 R]/Resources 12 0 R>>", bytes},
               "/Root 3 0 R/Info 13 0 R");
  for (const auto& file : {"%PDF-" + bytes, file}) {
    try {
      formats::pdf::read(file);
      formats::pdf::extract_cover(file);
    } catch (const formats::FormatError&) {}
  }
  return 0;
}
