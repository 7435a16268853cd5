/*
 * Feeds documents to strict_xml, which gives back text that a strict XML reader accepts, or
 * nothing where it finds damage. Sound documents must return unchanged, down to their spaces. What
 * stands before the root element is mended or dropped where XML does not allow it, and entities
 * known only to HTML become the characters themselves.
 */
#include "core/convert/markup.h"

#include <gtest/gtest.h>

namespace convert {
namespace {

TEST(StrictXml, KnowsWhatOtherReadersRefuse) {
  // The second document gathers what looks wrong but is allowed: a > within a quoted value, line
  // ends within a tag, a bare ]] in text, an & in CDATA and an instruction after the root.
  const std::string_view sound[] = {
      "<a/>", "<?xml version='1.0'?><!DOCTYPE a><!-- x --> <a b='1'\nc = \"2>\"><b:c/>x]]<![CDATA[&]]></a>\n<?x?>"};
  const std::string_view damaged[] = {"",
                                      "x",
                                      "<a>",
                                      "<a></b>",
                                      "<a/><b/>",
                                      "<a></a>x",
                                      "<a></a>&amp;",
                                      "<a b/>",
                                      "<a b=c/>",
                                      "<a b='1'c='2'/>",
                                      "<a b='1' b='2'/>",
                                      "<a b='<'/>",
                                      "<a b='&'/>",
                                      "<a b='&x;'/>",
                                      "<a>&x;</a>",
                                      "<a>&#0;</a>",
                                      "<a>& </a>",
                                      "<a>]]></a>",
                                      "<a>\x01</a>",
                                      "<1/>",
                                      "<a:b:c/>",
                                      "<a b:='1'/>",
                                      "<a xmlns:b=''/>",
                                      "<a \"/>",
                                      "<!-- a -- b --><a/>",
                                      " <?xml version='1.0'?><a/>",
                                      "<a><!DOCTYPE a></a>"};
  for (const auto document : sound) EXPECT_EQ(strict_xml(document), document);
  for (const auto document : damaged) EXPECT_FALSE(strict_xml(document)) << document;
}

TEST(StrictXml, MendsWhatStandsBeforeAPage) {
  // The text handed over is UTF-8 already, so a declaration of another encoding, or one that lacks
  // its version, is replaced by this one.
  const std::string declared = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
  // XML wants DOCTYPE in capitals, a system identifier after a public one, one doctype at most and
  // no colon in the name of an instruction.
  const std::pair<std::string, std::string> cases[] = {
      {"<!doctype html>", ""},
      {"<!DOCTYPE html PUBLIC '-//W3C//DTD XHTML 1.1//EN'>", ""},
      {"<!DOCTYPE html><!DOCTYPE html>", "<!DOCTYPE html>"},
      {"<?xml version='1.0' encoding='iso-8859-1'?>", declared},  // which its characters no longer have
      {"<?xml encoding='utf-8'?>", declared},
      {"<?oeb:page ?>", ""}};
  for (const auto& [before, mended] : cases) EXPECT_EQ(strict_xml(before + "<a>é</a>"), mended + "<a>é</a>") << before;
  for (const std::string kept :
       {"<?xml version='1.0'  encoding='UTF-8' standalone=\"no\" ?>", "<!DOCTYPE a [<!ATTLIST a b CDATA #IMPLIED>]>",
        "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.1//EN\"\n  'http://www.w3.org/TR/xhtml11/DTD/xhtml11.dtd'>"})
    EXPECT_EQ(strict_xml(kept + "<a/>"), kept + "<a/>");
}

TEST(StrictXml, WritesCharactersThatOnlyHtmlNames) {
  // &quot; stays in a value but becomes a plain quote in text. &#9; stays a reference, since an
  // XML reader turns a bare tab in a value into a space.
  EXPECT_EQ(strict_xml("<a b='&nbsp;&quot;&#233;&#9;'>&eacute;&lt;&gt;&amp;&quot;&#39;&#10;&#146;</a>"),
            "<a b='\u00A0&quot;é&#9;'>é&lt;&gt;&amp;\"'&#10;&#146;</a>");
  EXPECT_EQ(strict_xml("<a>&lang;&rang;</a>"), "<a>\u27E8\u27E9</a>");  // as browsers have them
}

}  // namespace
}  // namespace convert
