/*
 * Checks the reading of both kinds of contents list, the nav document and the older NCX, and the
 * decoding of book text to UTF-8. The contents tests flatten the entries with shown(), so depth,
 * label, path and fragment are compared in one string. Hostile or endless input must give a
 * shortened list, not an error.
 */
#include "core/convert/toc.h"

#include <gtest/gtest.h>

#include "core/convert/text.h"

using namespace std::string_literals;

namespace convert {
namespace {

// "depth label -> path#fragment", a line an entry
std::string shown(const std::vector<model::TocEntry>& toc) {
  std::string text;
  for (const auto& entry : toc)
    text += std::to_string(entry.depth) + " " + entry.label + " -> " + entry.href +
            (entry.fragment ? "#" + *entry.fragment : "") + "\n";
  return text;
}

TEST(Toc, ReadsTheListThatIsMarked) {
  const std::string list = "<nav><ol><li><a href='x'>X</a></li></ol></nav>";
  // The marked list wins over the plain one before it, and the first marked one over the later
  // "toc". Paths are resolved against t/nav.xhtml, so "../one.xhtml" becomes "one.xhtml". An item
  // gives one entry from its first link with an href, an entry without a link borrows the target
  // of its first child, as Part Two does, and one with neither is dropped. A link without text is
  // labelled with its file name.
  const std::string text = "<html>" + list + R"(
    <nav epub:type="other toc">
      <h1><a href="h">Contents</a></h1>
      <ol>
        <li><a>no link</a> <a href="../one.xhtml#a%20b"> One &amp;&nbsp;<b>more</b>
          &#8212; </a><a href="second">Second link</a></li>
        <li><span>Part <i>Two</i></span><ol><li><a href="two.xhtml"/></li></ol></li>
        <li><a href="map"><img alt="The"/> <img src="map.png" alt="map"/></a></li>
        <li><a href="star"><img alt="*"/> The<br/>Star</a></li>
        <li><span>Leads nowhere</span></li>
        <li><a href="#here">Here</a></li>
      </ol>
    </nav><nav epub:type="toc"><ol><li><a href="y">Y</a></li></ol></nav></html>)";
  EXPECT_EQ(shown(toc::from_nav(text, "t/nav.xhtml")),
            "0 One & more — -> one.xhtml#a b\n0 Part Two -> t/two.xhtml\n1 two.xhtml -> t/two.xhtml\n0 The map -> "
            "t/map\n0 The Star -> t/star\n"
            "0 Here -> t/nav.xhtml#here\n");
  // With no list marked, the first one is taken and the second is not added to it.
  EXPECT_EQ(shown(toc::from_nav(list + list, "nav")), "0 X -> x\n");
  EXPECT_EQ(shown(toc::from_nav("<html/>", "nav")), "");
}

TEST(Toc, ReadsOldContentsInOrder) {
  // The content element may stand before or after its label, and of two labels the first counts.
  // Part has an empty src and takes 3.html from its child, whose empty label becomes the file
  // name. The pageList is no part of the contents.
  const std::string text = R"(
    <ncx><docTitle><text>Book</text></docTitle><navMap>
      <navPoint><navLabel><text>One</text></navLabel><navLabel><text>Un</text></navLabel><content src="1.html"/>
        <navPoint><content src="2.html#x"/><navLabel><text> Two &eacute; </text></navLabel></navPoint>
        <navPoint><navLabel><text>Part</text></navLabel><content src=""/>
          <navPoint><navLabel><text/></navLabel><content src="3.html"></content></navPoint></navPoint>
      </navPoint></navMap>
      <pageList><pageTarget><navLabel><text>7</text></navLabel><content src="p"/></pageTarget></pageList></ncx>)";
  EXPECT_EQ(shown(toc::from_ncx(text, "t/toc.ncx")),
            "0 One -> t/1.html\n1 Two é -> t/2.html#x\n1 Part -> t/3.html\n2 3.html -> t/3.html\n");
}

TEST(Toc, GivesWhatComesBeforeALimit) {
  const auto entries = [](std::string_view front, std::string_view piece, std::string_view path = "toc") {
    std::string text(front);
    for (int i = 0; i < 10'001; ++i) text += piece;
    // The front text chooses the parser, so a nav case has to begin with exactly "<nav>".
    return front.starts_with("<nav>") ? toc::from_nav(text, path).size() : toc::from_ncx(text, path).size();
  };
  const std::string link = "<li><a href='x'>X</a></li>", point = "<navPoint><content src='x'/></navPoint>";
  EXPECT_EQ(entries("<nav>", link), 10'000u);
  EXPECT_EQ(entries("<ncx>", point), 10'000u);
  // Reading stops at the stray end tag, and the one entry before it is kept.
  EXPECT_EQ(entries("<nav>" + link + "</broken>", link), 1u);
  // These points are never closed, so each lies inside the one before, and depth ends the list
  // long before the count does.
  EXPECT_EQ(entries("<ncx>", "<navPoint><content src='x'/>"), 255u);
  // An entry holds a path of 60'002 bytes. 1118 of them take about 67.08 million bytes, just under
  // 64 MiB, and one more would pass it.
  const std::string long_path = std::string(60'000, 'x') + "/toc";  // 600 MB for all
  EXPECT_EQ(entries("<nav>", link, long_path), 1118u);
  EXPECT_EQ(entries("<ncx>", point, long_path), 1118u);
}

TEST(Text, IsDecodedWhateverItsEncoding) {
  // Without a declaration, bytes that are not valid UTF-8 as a whole are read as Windows-1252,
  // hence "Ã©é". An XML declaration of utf-8 is believed and just the bad byte replaced, while a
  // meta tag saying so is not. A utf-16 declaration that is itself readable as single bytes cannot
  // be true. The literals with a zero byte need the s suffix, or they would end there.
  const std::pair<std::string, std::string> cases[] = {
      {"\xEF\xBB\xBFé", "é"},
      {"é", "é"},
      {"\xFF\xFE\xE9\0"s, "é"},
      {"\xFE\xFF\0\xE9\xD8\0"s, "é\uFFFD"},
      {"\xE9\x80", "é€"},
      {"\xC3\xA9\xE9", "Ã©é"},
      {"<?xml encoding='utf-8'?>мир\xFF", "<?xml encoding='utf-8'?>мир\uFFFD"},
      {"<?xml encoding='windows-1251'?>\xCF", "<?xml encoding='windows-1251'?>П"},
      {"<p>\xC4\xE3<meta charset=GB2312>", "<p>你<meta charset=GB2312>"},
      {"<?xml encoding='utf-16'?>\xE9", "<?xml encoding='utf-16'?>é"},
      {"<meta charset=utf-8>\xE9", "<meta charset=utf-8>é"},
      {"", ""}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(decode_text(bytes), text);
}

}  // namespace
}  // namespace convert
