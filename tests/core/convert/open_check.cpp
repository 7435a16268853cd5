/*
 * Opens crafted EPUB archives and checks the Publication that open_check returns: pages in reading
 * order, table of contents and manifest, or else the error that tells why the book does not open.
 * Protection is looked for before anything else, then come the container, the package and the
 * pages. The later tests build a Publication directly from its three lists and ask it for
 * chapters, pages and media types. The container used here points to a/p.opf, so links in the
 * package resolve within the folder a.
 */
#include "core/convert/open_check.h"

#include <gtest/gtest.h>

#include "core/convert/drm.h"
#include "tests/core/formats/zip_maker.h"

namespace convert {
namespace {

using Entries = std::vector<CraftedEntry>;

const CraftedEntry rootfile{"META-INF/container.xml", "<rootfile full-path='a/p.opf'/>"};

CraftedEntry package(std::string_view inside) { return {"a/p.opf", "<package>" + std::string(inside) + "</package>"}; }

const std::string one_page = "<item id='p' href='p.xhtml' media-type='application/xhtml+xml'/><itemref idref='p'/>";

// Returns the message of a ConvertError, or "no error". An exception of another type passes
// through and fails the test.
std::string error(const Entries& entries) {
  try {
    const std::string file = crafted_zip(entries);
    open_check(formats::ZipArchive(file));
  } catch (const ConvertError& error) { return error.what(); }
  return "no error";
}

Publication open(Entries entries) {
  entries.push_back(rootfile);
  const std::string file = crafted_zip(entries);
  return open_check(formats::ZipArchive(file));
}

TEST(OpenCheck, ListsPagesContentsAndFiles) {
  // The nav property is found among several. An itemref without an item, a repeated page, a link
  // into a page already listed and a page without a file all stay out of the reading order, while
  // the manifest still lists the last two.
  const auto book = open({package("<item id='n' href='nav.xhtml' properties='scripted nav' media-type='t'/>"
                                  "<item id='1' href='1.xhtml' media-type='t1'/><item id='2' href='2.xhtml'/>"
                                  "<itemref idref='1'/><itemref idref='gone'/><itemref idref='2'/><itemref idref='1'/>"
                                  "<item id='lost' href='lost.xhtml'/><itemref idref='lost'/>"
                                  "<item id='s' href='1.xhtml#section'/><itemref idref='s'/>"),
                          {"a/1.xhtml", "12345", 8},
                          {"a/2.xhtml", ""},
                          {"a/nav.xhtml",
                           "<nav><ol><li><a href='2.xhtml#x'>Two</a></li>"
                           "<li><a href='nav.xhtml'>Here</a></li></ol></nav>"}});
  EXPECT_EQ(book.spine(), (std::vector<model::SpineEntry>{{"a/1.xhtml", "t1", 5}, {"a/2.xhtml", "", 0}}));
  // Two is the second page, so its index is 1. Here points to the contents page, which is not in
  // the reading order and has no index.
  EXPECT_EQ(book.toc(),
            (std::vector<model::TocEntry>{{"Two", "a/2.xhtml", "x", 1, 0}, {"Here", "a/nav.xhtml", {}, {}, 0}}));
  EXPECT_EQ(
      book.manifest(),
      (std::vector<model::ResourceEntry>{
          {"a/nav.xhtml", "t"}, {"a/1.xhtml", "t1"}, {"a/2.xhtml", ""}, {"a/lost.xhtml", ""}, {"a/1.xhtml", ""}}));
}

TEST(OpenCheck, FallsBackToTheOldContents) {
  const std::string items = one_page +
                            "<item id='n' href='nav' properties='nav'/>"
                            "<item id='x' href='ncx' media-type='application/X-dtbncx+xml'/>";
  const CraftedEntry ncx{"a/ncx", "<navPoint><navLabel><text>Old</text></navLabel><content src='p.xhtml'/></navPoint>"};
  // The old contents serve when the new ones are missing or have no entries. If those are damaged
  // too, the book opens without contents.
  const std::pair<Entries, std::string> cases[] = {
      {{ncx}, "Old"},
      {{ncx, {"a/nav", "<nav/>"}}, "Old"},
      {{ncx, {"a/nav", "<nav><li><a href='p.xhtml'>New</a></li></nav>"}}, "New"},
      {{{"a/ncx", "x", 8, 0, -1, 1}}, "none"}};  // a wrong checksum
  // The pair is copied, not bound by reference, so that the package can be added to its entries.
  for (auto [entries, label] : cases) {
    entries.push_back(package(items));
    const auto toc = open(entries).toc();
    EXPECT_EQ(toc.empty() ? "none" : toc[0].label, label);
  }
}

TEST(OpenCheck, ShowsWhatStandsInForForeignPages) {
  // The fallbacks are followed from data over pdf to page, and the link to data.xml in the
  // contents moves along to that page. The ring names itself as its fallback and must not loop; it
  // stays as it is. The strip is an image, which is shown itself in spite of its fallback. None of
  // these pages has a file, and they are listed with size 0.
  const auto book =
      open({package("<item id='data' href='data.xml' media-type='application/x-puzzle' fallback='pdf'/>"
                    "<item id='pdf' href='p.pdf' media-type='application/pdf' fallback='page'/>"
                    "<item id='page' href='p.xhtml' media-type='application/xhtml+xml'/>"
                    "<item id='ring' href='r' media-type='x' fallback='ring'/>"
                    "<item id='strip' href='1.jpg' media-type='image/jpg' fallback='page'/>"
                    "<item id='n' href='nav' properties='nav'/><itemref idref='data'/><itemref idref='ring'/>"
                    "<itemref idref='strip'/>"),
            {"a/nav", "<nav><li><a href='data.xml'>Puzzle</a></li></nav>"}});
  EXPECT_EQ(book.spine(),
            (std::vector<model::SpineEntry>{
                {"a/p.xhtml", "application/xhtml+xml", 0}, {"a/r", "x", 0}, {"a/1.jpg", "image/jpg", 0}}));
  EXPECT_EQ(book.toc(), (std::vector<model::TocEntry>{{"Puzzle", "a/p.xhtml", {}, 0, 0}}));
}

TEST(OpenCheck, NamesWhyABookDoesNotOpen) {
  const std::pair<Entries, std::string> cases[] = {
      {{package(one_page)}, "input is malformed: required entry missing: META-INF/container.xml"},
      {{rootfile}, "input is malformed: required entry missing: OPF package document"},
      {{rootfile, package("<itemref idref='gone'/>")}, "input is malformed: the book has no readable pages"},
      {{rootfile, package(one_page)}, "no error"}};
  for (const auto& [entries, text] : cases) EXPECT_EQ(error(entries), text);
}

TEST(OpenCheck, NamesProtectionBeforeAnythingElse) {
  // The first two methods do not count as encryption of the content, even with spaces around the
  // name or a prefix on the attribute. The outcome therefore hangs on the third, which the caller
  // gives; without an algorithm it counts as encryption.
  const auto methods = [](std::string_view attributes) {
    return CraftedEntry{"META-INF/encryption.xml",
                        "<e:encryption><e:EncryptionMethod Algorithm=' http://www.idpf.org/2008/embedding\n'/>"
                        "<EncryptionMethod x:Algorithm='http://ns.adobe.com/pdf/enc#RC'/><EncryptionMethod " +
                            std::string(attributes) + "/></e:encryption>"};
  };
  // No archive here has a container, so the complaint about its absence means that the search for
  // protection found nothing and reading went on.
  const std::string front = "input is DRM-protected: META-INF/", encrypts = front + "encryption.xml encrypts content",
                    broken_book = "input is malformed: required entry missing: META-INF/container.xml";
  std::string utf16 = "\xFF\xFE";
  // A zero byte after each character makes little-endian UTF-16, which works because the text is
  // plain ASCII.
  for (const char c : methods("").bytes) utf16 += {c, '\0'};
  const std::pair<CraftedEntry, std::string> cases[] = {
      {{"META-INF/rights.xml", "x"}, front + "rights.xml present"},
      {{"META-INF/rights.xml", ""}, broken_book},
      {{"META-INF/encryption.xml", ""}, broken_book},
      {methods("Algorithm='http://www.idpf.org/2008/embedding'"), broken_book},
      {methods("Algorithm='http://www.w3.org/2001/04/xmlenc#aes128-cbc'"), encrypts},
      {methods(""), encrypts},
      {{"META-INF/encryption.xml", utf16}, encrypts},
      {{"META-INF/encryption.xml", "<a></b>"}, front + "encryption.xml unreadable"},
      {{"META-INF/encryption.xml", std::string(8'388'608, ' '), 8}, broken_book},
      {{"META-INF/encryption.xml", std::string(8'388'609, ' '), 8},
       "input exceeds safety limit: content document size"}};
  for (const auto& [entry, text] : cases) {
    EXPECT_EQ(error({entry}), text);
    // Whatever stops the search, even a file one byte over 8,388,608, counts as protected here,
    // while a file that is no archive at all does not.
    EXPECT_EQ(epub_drm(crafted_zip({entry})), text != broken_book);
  }
  EXPECT_FALSE(epub_drm("no archive"));
}

// Each mention of a page would repeat its long path.
TEST(OpenCheck, RepeatedPagesCostNothing) {
  // Some 47,000 mentions of 20 characters fit behind this item. A path of 60,000 characters kept
  // for each would take 2.8 GB.
  std::string inside = "<item id='p' href='" + std::string(60'000, 'x') + "'/>";
  while (inside.size() < 1'000'000) inside += "<itemref idref='p'/>";
  EXPECT_EQ(open({package(inside)}).spine().size(), 1u);
}

TEST(Publication, NamesTheChapterOfAPage) {
  const Publication book({{"1"}, {"2"}, {"3"}, {"4"}},
                         {{"Deep", "2", {}, {}, 1},
                          {"Flat", "2", {}, {}, 0},
                          {"Deep too", "2", {}, {}, 1},
                          {"Outside", "9", {}, {}, 5},
                          {"Four", "4", {}, {}, 0}},
                         {});
  // No entry points to the first page or one before it, so it has no chapter. The second takes the
  // first of its own entries. The third has none and takes the last entry of the page before.
  // Outside points to no page and is never chosen.
  EXPECT_FALSE(book.chapter_label(0));
  EXPECT_EQ(book.chapter_label(1), "Deep");
  EXPECT_EQ(book.chapter_label(2), "Deep too");
  EXPECT_EQ(book.chapter_label(3), "Four");
}

TEST(Publication, NamesTheChapterOfAPlaceInAPage) {
  const Publication book(
      {{"1"}, {"2"}, {"3"}},
      {{"Title", "1"}, {"Part One", "2", "i"}, {"I", "2", "i", {}, 1}, {"II", "2", "ii", {}, 1}, {"Notes", "2", "n"}},
      {});
  EXPECT_EQ(book.chapter_label(1), "I");
  EXPECT_EQ(book.chapter_label(1, ""), "Title");
  EXPECT_EQ(book.chapter_label(1, "ii"), "II");
  EXPECT_EQ(book.chapter_label(2, ""), "Notes");
}

TEST(Publication, FindsPagesByLinksInOtherLetterCase) {
  const Publication book({{"a"}, {"Notes"}}, {}, {{"notes", ""}, {"a", ""}, {"Notes", ""}});
  EXPECT_EQ(book.spine_index("A"), 0u);
  EXPECT_EQ(book.spine_index("Notes"), 1u);
  // Two files differ from NOTES only in letter case, and the one that is a page is found. An exact
  // name in the manifest goes first, though, so notes is that other file and no page.
  EXPECT_EQ(book.spine_index("NOTES"), 1u);
  EXPECT_FALSE(book.spine_index("notes"));  // another file
}

TEST(Publication, FindsThePagesOfContentsThatLeaveOutTheirFolder) {
  // A bare file name is matched to a page in a folder only if exactly one page fits. notes.xhtml
  // fits two, and map.xhtml is a file of its own in the manifest, so both stay without a page.
  const Publication book({{"guide/start.xhtml"}, {"a/notes.xhtml"}, {"b/notes.xhtml"}},
                         {{"Start", "start.xhtml", "first"}, {"Notes", "notes.xhtml"}, {"Map", "map.xhtml"}},
                         {{"map.xhtml", ""}});
  EXPECT_EQ(book.toc()[0].href, "guide/start.xhtml");
  EXPECT_EQ(book.toc()[0].spine, 0);
  EXPECT_EQ(book.toc()[1].spine, std::nullopt);
  EXPECT_EQ(book.toc()[2].spine, std::nullopt);
}

TEST(Publication, KnowsMediaTypes) {
  Publication first({}, {}, {{"x.css", "own"}, {"x.css", "second"}});
  // The types are asked for after a move, so the lookup must not depend on the place of the object
  // it was built in.
  const Publication book = std::move(first);
  // The manifest decides for the exact path, with the first of two equal paths. Other paths go by
  // their ending in any letter case, where a dot in a folder's name does not count.
  const std::pair<std::string, std::string> cases[] = {{"x.css", "own"},
                                                       {"X.CSS", "text/css"},
                                                       {"a.b/c.Xhtml", "application/xhtml+xml"},
                                                       {"noending", "application/octet-stream"},
                                                       {"a.css/file", "application/octet-stream"}};
  for (const auto& [path, type] : cases) EXPECT_EQ(book.media_type(path), type);
}

}  // namespace
}  // namespace convert
