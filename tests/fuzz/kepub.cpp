/*
 * Converts the input to a kepub, once as the whole page and once inside a body, and checks the
 * marked page that comes out.
 */
#include "core/convert/kepub.h"

#include <cstdlib>

#include "core/convert/error.h"
#include "core/convert/text.h"
#include "core/formats/xml.h"
#include "core/formats/zip.h"
#include "tests/core/convert/page_text.h"
#include "tests/core/convert/small_epub.h"

// A page whose sentences were marked is well-formed. If it was before, it says the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string page(reinterpret_cast<const char*>(data), size);
  for (const std::string& written : {page, "<html><body>" + page + "</body></html>"}) {
    const auto kepub = convert::to_kepub(small_epub({written}), {}, {});
    // A conversion that reports something left out is not compared.
    if (!kepub.left_out.empty()) continue;
    const formats::ZipArchive archive(kepub.bytes);
    const std::string marked = archive.read(archive.find("0.xhtml").value(), {"page", 1 << 30});
    // The source is decoded and its references mended before the texts are compared, and it counts
    // only if that makes it strict XML.
    const std::string text = formats::xml::mend_references(convert::decode_text(written));
    if (!convert::strict_xml(marked)) std::abort();
    if (convert::strict_xml(text) && page_text(marked) != page_text(text)) std::abort();
  }
  return 0;
}
