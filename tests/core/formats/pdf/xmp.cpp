/*
 * Feeds small XMP packets to read_xmp and checks the title, creators, keywords, date and
 * identifiers it finds. summary_of wraps a fragment in a root element that declares the prefixes,
 * so a test writes just the properties it is about. Malformed or too deeply nested XML has to end
 * in an error.
 */
#include "core/formats/pdf/xmp.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"

using namespace formats;
using namespace formats::pdf;

namespace {

// The root element is left open here and closed by summary_of. Fragments rely on these prefixes: r
// for RDF, d for Dublin Core, p for PDF and i for PRISM.
const std::string head =
    "<?xpacket?><x:xmpmeta xmlns:x='adobe:ns:meta/' xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'"
    " xmlns:d='http://purl.org/dc/elements/1.1/' xmlns:p='http://ns.adobe.com/pdf/1.3/'"
    " xmlns:i='http://prismstandard.org/namespaces/basic/3.0/'>";

XmpSummary summary_of(const std::string& inside) { return read_xmp(head + inside + "</x:xmpmeta><?xpacket?>"); }

// A missing title reads as none, which sets it apart from an empty one.
std::string title(const std::string& alternatives) {
  return summary_of("<d:title><r:Alt>" + alternatives + "</r:Alt></d:title>").title.value_or("none");
}

}  // namespace

TEST(Xmp, ReadsListsAndLanguages) {
  const std::string german = "<r:li xml:lang='de'>Meer</r:li>", standard = "<r:li xml:lang='x-default'>Sea</r:li>";
  // The x-default entry wins although it comes second. Its spelling must match exactly: with
  // capitals, the next line falls back to the first entry.
  EXPECT_EQ(title(german + standard), "Sea");
  EXPECT_EQ(title(german + "<r:li xml:lang='X-Default'>Sea</r:li>"), "Meer");
  // Blank and empty entries are passed over in favour of the first with text.
  EXPECT_EQ(title("<r:li> </r:li><r:li/>" + german), "Meer");
  EXPECT_EQ(title("<r:li>A &amp; <![CDATA[<B>]]>&#33;</r:li>"), "A & <B>!");
  EXPECT_EQ(title("<r:li><!-- Sea --></r:li>"), "none");

  const auto found = summary_of("<d:creator><r:Seq><r:li>A</r:li><r:li>B</r:li><r:li>A</r:li></r:Seq></d:creator>");
  // A repeated creator is dropped and the order kept.
  EXPECT_EQ(found.creators, (std::vector<std::string>{"A", "B"}));
}

TEST(Xmp, ReadsAttributesOfDescriptions) {
  // Attributes count as properties on r:Description, not on another element such as d:x. The plain
  // title has no prefix and hence no namespace, so it is not the Dublin Core title.
  const auto found =
      summary_of("<r:Description r:about='x' p:Keywords='a, b' title='x' d:date='2020'/><d:x p:Producer='x'/>");
  EXPECT_EQ(found.keywords, "a, b");
  EXPECT_EQ(found.date, "2020");
  EXPECT_FALSE(found.title || found.producer);
}

TEST(Xmp, KnowsNamesByTheirNamespace) {
  EXPECT_EQ(summary_of("<title xmlns='http://purl.org/dc/elements/1.1/'>Sea</title>").title, "Sea");
  // The inner declaration gives d another meaning for this element. The prefix o below is declared
  // nowhere, which yields no title but no error either.
  EXPECT_FALSE(summary_of("<d:title xmlns:d='other'>Sea</d:title>").title);
  EXPECT_FALSE(summary_of("<o:title>Sea</o:title>").title);
}

TEST(Xmp, GathersIdentifiers) {
  const auto found = summary_of(
      "<d:identifier>urn:isbn:978-3-16-148410-0</d:identifier><d:identifier>isbn:9783161484100</d:identifier>"
      "<i:isbn>978-3-16-148410-0</i:isbn><i:doi>10.1/x</i:doi><i:eIsbn>978-0-306-40615-7</i:eIsbn>"
      "<i:publicationDate>2021</i:publicationDate>");
  std::string values;
  for (const auto& identifier : found.identifiers) values += identifier.value + " ";
  // One ISBN is given three times and listed twice. Hyphens and prefixes are gone from the values.
  EXPECT_EQ(values, "9783161484100 9783161484100 10.1/x 9780306406157 ");
  EXPECT_EQ(found.date, "2021");
}

TEST(Xmp, EndsAtWhatIsNoSoundXml) {
  // The two empty elements lie side by side within all levels, so closing the first must give its
  // depth back before the second opens.
  const auto nested = [](int levels) {
    std::string open, close;
    for (int i = 0; i < levels; ++i) open += "<a>", close += "</a>";
    return error_of([&] { summary_of(open + "<a/><a/>" + close); });
  };
  EXPECT_EQ(nested(255), "no error");
  EXPECT_EQ(nested(256), "input exceeds safety limit: XML nesting depth");
  // Any error will do here; its wording is not checked.
  EXPECT_NE(error_of([] { summary_of("<a></b>"); }), "no error");
  EXPECT_NE(error_of([] { summary_of("\xFF"); }), "no error");
}

// Each of them used to take a copy of its namespace and its language: terabytes.
TEST(Xmp, SharesWhatItsPropertiesHaveInCommon) {
  std::string properties;
  for (int i = 0; i < 100'000; ++i) properties += "<a:b>x</a:b>";
  const std::string long_name(2'000'000, 'n');
  // The title comes after all the properties, so finding it shows that the reader got through
  // them.
  EXPECT_EQ(summary_of("<x xmlns:a='" + long_name + "' xml:lang='" + long_name + "'>" + properties +
                       "<d:title>Sea</d:title></x>")
                .title,
            "Sea");
}
