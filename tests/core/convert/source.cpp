/*
 * Checks how a Source is built from the bytes of an EPUB: which pages it lists, what it leaves out
 * and where its limits lie. Small archives are put together in memory by book(), so every case
 * goes through the real parsing. Limits met while building show up through error_of_source(),
 * those met while reading through the Source itself.
 */
#include "core/convert/source.h"

#include <gtest/gtest.h>

#include "core/convert/error.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/zip_maker.h"

namespace convert {
namespace {

const std::string one_page_item = "<item id='p' href='p' media-type='text/html'/><itemref idref='p'/>";

// Takes the entries by value because it adds the container and the package to the caller's own
// before zipping.
std::string book(const std::string& inside, std::vector<CraftedEntry> more) {
  more.push_back({"META-INF/container.xml", "<rootfile full-path='o.opf'/>"});
  more.push_back({"o.opf", "<package>" + inside + "</package>", 8});
  return crafted_zip(more);
}

std::string error_of_source(const std::string& epub) {
  return error_of<ConvertError>([&] { Source source(epub); });
}

TEST(Source, ListsEachPageOnce) {
  // Page p is named three times: by its own item, by q, whose './p#x' comes down to p, and by the
  // repeated itemref. One page remains. The item g has no entry in the archive and lands in
  // left_out, while 'none' matches no item and is dropped without a note.
  const std::string epub = book(one_page_item +
                                    "<item id='q' href='./p#x'/><item id='g' href='gone'/><itemref idref='g'/>"
                                    "<itemref idref='q'/><itemref idref='none'/><itemref idref='p'/>",
                                {{"p", "text"}});
  Source source(epub);
  ASSERT_EQ(source.pages().size(), 1u);
  EXPECT_EQ(source.read(source.pages()[0]->path), "text");
  ASSERT_EQ(source.left_out.size(), 1u);
  EXPECT_EQ(source.left_out[0].path, "gone");
}

TEST(Source, BoundsTheNumberOfPages) {
  const auto pages = [](int count) {
    std::string items;
    std::vector<CraftedEntry> entries;
    for (int i = 0; i < count; ++i) {
      // The names differ, so no page can fall away as a duplicate before the count is checked.
      const std::string name = "p" + std::to_string(i);
      items += "<item id='" + name + "' href='" + name + "'/><itemref idref='" + name + "'/>";
      entries.push_back({name, ""});
    }
    return error_of_source(book(items, entries));
  };
  EXPECT_EQ(pages(10'000), "no error");
  EXPECT_EQ(pages(10'001), "input exceeds safety limit: spine item count");
}

// Many entries may be the same stretch of the archive. Whoever reads them all pays for each, also for damaged ones.
// A small book has little to spend.
TEST(Source, BoundsWhatAllReadingCosts) {
  // The limit for one document is passed by 268'435'457, one byte more than 256 MiB. The entry p
  // has 8 MiB: four readings come to 32 MiB and the fifth would make 40.
  const std::string epub = book(one_page_item, {{"p", "", 8, 0, 8 << 20}, {"large", "", 8, 0, 268'435'457}});
  Source source(epub);
  const auto reading = [&](std::string_view path) -> std::string {
    try {
      return source.read_or_leave(path) ? "read" : "left out";
    } catch (const ConvertError& error) { return error.what(); }
  };
  EXPECT_EQ(reading("large"), "input exceeds safety limit: content document size");
  for (int i = 0; i < 4; ++i) EXPECT_EQ(reading("p"), "left out");
  EXPECT_EQ(reading("p"), "input exceeds safety limit: book size");
  // Counts the four damaged readings; the two that threw add nothing here.
  EXPECT_EQ(source.left_out.size(), 4u);
}

}  // namespace
}  // namespace convert
