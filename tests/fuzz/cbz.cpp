/*
 * Builds a comic archive from the input and checks that whatever the reader accepts has a cover
 * page, at least one page and a cover that can be extracted.
 */
#include "core/formats/cbz.h"

#include <cstdlib>

#include "core/formats/error.h"
#include "tests/core/formats/zip_maker.h"

// Between NULs: the book's description, then the names of pages.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::vector<CraftedEntry> entries = {{"ComicInfo.xml"}};
  std::string* text = &entries[0].bytes;
  // A NUL starts a new page and moves text to its name in the same step, as growing the vector may
  // leave the old pointer dangling.
  for (std::size_t i = 0; i < size; ++i)
    data[i] != 0 ? void(*text += static_cast<char>(data[i]))
                 : void(text = &entries.emplace_back("", "\xFF\xD8\xFF").name);
  const std::string file = crafted_zip(entries);
  try {
    const auto details = formats::cbz::read(file).second;
    if (!details.cover_page || details.page_count == 0 || !formats::cbz::extract_cover(file)) std::abort();
  } catch (const formats::FormatError&) {}
  return 0;
}
