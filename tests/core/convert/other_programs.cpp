// Books as other programs leave them. Each differs from a sound one in one respect, and has all the same to show.
#include <gtest/gtest.h>

#include <map>

#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "tests/core/convert/small_epub.h"

namespace convert {
namespace {

using formats::ZipArchive;
using model::BookFormat;
using Files = std::map<std::string, std::string>;  // by name

// The package sits in a folder, so its links count from Text/ and the picture's climbs out with
// "..". Entities stand in the container, the package and both tables of contents, because the
// cases below turn them into bare ampersands. The nav document lists nothing, so the label that
// the test expects has to come from n.ncx.
const Files sound = {
    {"META-INF/container.xml", "<container><rootfile full-path='Text/p.opf' title='A &amp; B'/></container>"},
    {"META-INF/encryption.xml", "<encryption/>"},
    {"Text/p.opf",
     "<package><metadata><title>Tom &amp; Jerry</title><meta name='cover' content='c'/></metadata><manifest>"
     "<item id='c' href='../Images/é.gif' media-type='image/gif'/>"
     "<item id='v' href='nav.xhtml' media-type='application/xhtml+xml' properties='nav'/>"
     "<item id='n' href='n.ncx' media-type='application/x-dtbncx+xml'/>"
     "<item id='1' href='one.xhtml' media-type='application/xhtml+xml'/></manifest>"
     "<spine><itemref idref='1'/></spine></package>"},
    {"Text/n.ncx",
     "<ncx><navPoint><navLabel><text>Cat &amp; mouse</text></navLabel><content src='one.xhtml'/></navPoint></ncx>"},
    {"Text/nav.xhtml", "<html><body title='A &amp; B'/></html>"},
    {"Text/one.xhtml", "<html><body><p>Words</p></body></html>"},
    {"Images/é.gif", pixel}};

// The search goes on behind the new text. Turning Text into /Text finds a match at 0 and continues
// at 5; continuing at 1 would find the same Text again without end. For the same reason from must
// not be empty.
void replace(std::string& text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

void rename(Files& files, std::string_view from, std::string_view to) {
  // The keys of a map cannot be changed in place, so the old map is moved out and a new one filled
  // from it. Should two names become equal, the later one's bytes win.
  for (auto& [name, bytes] : std::exchange(files, {})) {
    std::string changed = name;
    replace(changed, from, to);
    files[changed] = bytes;
  }
}

// The archive gets its entries in the order of their names.
std::string packed(const Files& files) {
  std::vector<CraftedEntry> entries;
  for (const auto& [name, bytes] : files) entries.push_back({name, bytes});
  return crafted_zip(entries);
}

TEST(BooksOfOtherPrograms, OpenAndConvert) {
  // The lambdas capture nothing and so convert to plain function pointers. In the encoded path %54
  // is the letter T, which makes it still mean Text/p.opf.
  const std::pair<const char*, void (*)(Files&)> cases[] = {
      {"sound", [](Files&) {}},
      {"bare & in the package", [](Files& book) { replace(book["Text/p.opf"], "&amp;", "&"); }},
      {"bare & in the contents", [](Files& book) { replace(book["Text/n.ncx"], "&amp;", "&"); }},
      {"bare & in the new contents", [](Files& book) { replace(book["Text/nav.xhtml"], "&amp;", "&"); }},
      {"bare & in a page", [](Files& book) { replace(book["Text/one.xhtml"], "Words", "Q & A"); }},
      {"bare & in the container", [](Files& book) { replace(book["META-INF/container.xml"], "&amp;", "&"); }},
      {"path with a slash", [](Files& book) { replace(book["META-INF/container.xml"], "Text", "/Text"); }},
      {"encoded path", [](Files& book) { replace(book["META-INF/container.xml"], "Text", "%54ext"); }},
      {"package in other case", [](Files& book) { rename(book, "p.opf", "P.opf"); }},
      {"container in other case", [](Files& book) { rename(book, "META-INF", "Meta-Inf"); }},
      {"page in other case", [](Files& book) { rename(book, "one", "One"); }},
      {"picture in other case", [](Files& book) { rename(book, "é", "É"); }},
      {"accent as its own character", [](Files& book) { rename(book, "é", "e\u0301"); }},
      {"link in other case", [](Files& book) { replace(book["Text/n.ncx"], "one", "ONE"); }},
      {"backslashes in names", [](Files& book) { rename(book, "/", "\\"); }},
      {"backslashes in names and in the path",
       [](Files& book) {
         // This comes before the renaming: afterwards the container has another key, and this
         // lookup would add an empty entry instead.
         replace(book["META-INF/container.xml"], "Text/", "Text\\");
         rename(book, "/", "\\");
       }},
      {"backslashes in links", [](Files& book) { replace(book["Text/p.opf"], "../Images/", "..\\Images\\"); }},
      {"packed with its folder", [](Files& book) {
         // The container still says Text/p.opf while the package is now My book/Text/p.opf, so the
         // path holds only inside that folder.
         for (auto& [name, bytes] : std::exchange(book, {})) book["My book/" + name] = bytes;
       }}};
  for (const auto& [what, change] : cases) {
    SCOPED_TRACE(what);
    // A fresh copy for each case keeps the changes from adding up.
    Files files = sound;
    change(files);
    const std::string book = packed(files);
    const std::string kepub = find(BookFormat::epub, BookFormat::kepub)(book, {}, {}).bytes;
    // The changed book itself and both conversions have to show the same title and a cover.
    for (const std::string& file : {book, kepub, find(BookFormat::epub, BookFormat::azw3)(book, {}, {}).bytes}) {
      EXPECT_EQ(formats::read_metadata(file).metadata.title, "Tom & Jerry");
      EXPECT_TRUE(formats::extract_cover(file));
    }
    const auto opened = open_check(ZipArchive(book));
    ASSERT_EQ(opened.spine().size(), 1u);
    EXPECT_GT(opened.spine()[0].weight, 0u);
    ASSERT_EQ(opened.toc().size(), 1u);
    EXPECT_EQ(opened.toc()[0].label, "Cat & mouse");
    // The entry leads to page 0 even where the link is written ONE.xhtml.
    EXPECT_EQ(opened.toc()[0].spine, 0u);

    // An e-reader may know no mercy.
    const ZipArchive archive(kepub);
    // Whatever find is willing to match, the entry must bear exactly the name asked for. On
    // failure the comma operator records the message and then yields an empty string, so the later
    // checks still run.
    const auto read = [&](std::string_view name) {
      const auto index = archive.find(name);
      if (!index || archive.entries()[*index].name != name) return ADD_FAILURE() << name, std::string();
      return archive.read(*index, document_size);
    };
    const std::string container = read("META-INF/container.xml");
    EXPECT_TRUE(strict_xml(container)) << container;
    EXPECT_TRUE(strict_xml(read(formats::epub::rootfile_path(container))));
    // The bytes do not matter here; a missing entry is recorded inside read.
    read("META-INF/encryption.xml");
    const auto package = formats::epub::read_package(archive).package;
    for (const auto& item : package.manifest) {
      const std::string bytes = read(item.path);
      EXPECT_TRUE(!item.media_type.contains("xml") || strict_xml(bytes)) << bytes;
    }
    // The page bears the manifest's name again, also when the source called it One.xhtml or kept
    // it below My book/.
    EXPECT_NE(read("Text/one.xhtml").find("koboSpan"), std::string::npos);
  }
}

}  // namespace
}  // namespace convert
