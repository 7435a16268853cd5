#include "core/convert/azw3.h"

#include <cstdlib>

#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "core/convert/reading_epub.h"
#include "tests/core/convert/small_epub.h"

// A book that was once converted for Kindle readers opens on the way back, with well-formed pages.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::vector<std::string> parts(1);  // between NULs: a style sheet, the contents, then the pages
  for (std::size_t i = 0; i < size; ++i) data[i] != 0 ? parts.back() += data[i] : (parts.emplace_back(), "");
  parts.resize(std::max<std::size_t>(parts.size(), 3));
  const std::string epub = small_epub(
      {parts.begin() + 2, parts.end()},
      {{"a.css", parts[0]}, {"nav.xhtml", "<nav><ol><li><a href='0.xhtml'>x</a>" + parts[1]}, {"a.gif", pixel}},
      "<item id='nav' href='nav.xhtml' properties='nav'/>");
  std::string azw3;
  try {
    azw3 = convert::to_azw3(epub, {}, {}).bytes;
  } catch (const convert::ConvertError&) { return 0; }
  const std::string back = convert::to_reading_epub(azw3, {}, {}).bytes;
  const formats::ZipArchive archive(back);
  const auto book = convert::open_check(archive);
  for (const auto& page : book.spine())
    if (!convert::strict_xml(archive.read(archive.find(page.href).value(), {"page", 1 << 30}))) std::abort();
  return 0;
}
