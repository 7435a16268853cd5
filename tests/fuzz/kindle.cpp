#include "core/devices/error.h"
#include "core/kindle/apnx.h"
#include "core/kindle/clippings.h"
#include "core/kindle/collections.h"
#include "core/kindle/krds.h"

// The files of a Kindle. Each input is also put behind what a sound file begins with, which chance would seldom find.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace kindle;
  const std::string bytes(reinterpret_cast<const char*>(data), size);
  for (const std::string& file : {bytes, std::string("\0\0\0\0\0\x1A\xB1\x26\7\1\7\0", 12) + bytes}) {
    devices::attempt([&] {
      const krds::Position last = krds::parse_reader(file).lpr.value_or(krds::Position{bytes});
      last.offset(), last.pdf_page();
      krds::parse_metrics(file);
    });
  }
  clippings::to_annotations(bytes);
  clippings::to_annotations("T (A)\n- Highlight Loc. " + bytes + "\n==========\n");
  collections::read(bytes, {{"documents/a.azw3", "B000000001"}});
  collections::read(R"({"a": {"items": [")" + bytes + R"("]}})", {{bytes, bytes}});
  for (const auto method : {apnx::PageMethod::lines, apnx::PageMethod::pagebreak})
    devices::attempt([&] { apnx::for_book(std::string(60, 'n') + "BOOKMOBI" + bytes, {method}); });
  return 0;
}
