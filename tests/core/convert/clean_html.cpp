/*
 * Feeds broken HTML to clean_html and checks that strict XHTML comes out with the words still in
 * it. Fixed cases pin down single repairs, such as closing tags, escaping stray signs and removing
 * scripts, and PageRules lets the caller supply a title and change links and styles. Random and
 * endlessly repeated input then tests that no word is lost and that the output stays bounded.
 * clean_svg, which takes a drawing out of its surroundings, is covered too.
 */
#include "core/convert/clean_html.h"

#include <gtest/gtest.h>

#include <random>

#include "core/convert/markup.h"
#include "tests/support/seed.h"

using convert::clean_html, convert::strict_xml;

namespace {

// Checks the whole page as strict XML, then returns the part from <body up to </html>, so the
// cases needn't repeat the head.
std::string body(std::string_view html, const convert::PageRules& links = {}) {
  const std::string page = clean_html(html, links);
  EXPECT_TRUE(strict_xml(page)) << page;
  const std::size_t begin = page.find("<body");
  return page.substr(begin, page.find("</html>") - begin);
}

}  // namespace

TEST(CleanHtml, MakesXhtmlOfWhateverStandsThere) {
  struct Case {
    std::string_view html, body;
  };
  // &#151; is read as Windows-1252 and becomes a dash, &#0; becomes U+FFFD, and an unknown entity
  // stays as text with its & escaped. Of two equal attributes the first wins. A tag that never
  // ends is kept as text, so its words aren't lost. An img without a usable source leaves its alt
  // text, or a span if it has an id that links may lead to.
  for (const auto& [html, expected] : {
           Case{"<P ALIGN=center>a<P>b<BR>c</p>", R"(<p align="center">a</p><p>b<br/>c</p>)"},
           Case{"<p>a<b>b</p>c</b>", "<p>a<b>b</b></p>c"},
           Case{"<ul><li>a<li>b<ul><li>c</ul></ul>", "<ul><li>a</li><li>b<ul><li>c</li></ul></li></ul>"},
           Case{"<table><tr><td><p>a</table>b</p>", "<table><tr><td><p>a</p></td></tr></table>b"},
           Case{"<table><td>a</p></b>b<td>c", "<table><td>ab</td><td>c</td></table>"},
           Case{"a < b & c &amp; d &nbsp;&#151;&#x20AC;&#0;&unknown;",
                "a &lt; b &amp; c &amp; d \u00A0—€\uFFFD&amp;unknown;"},
           Case{"<pre>a;&#13;\r\nb&#xD;\n</pre>", "<pre>a; \r\nb \n</pre>"},
           Case{"<a name=x id='y' id=z/>t", R"(<a name="x" id="y"></a>t)"},
           Case{"<img src=\"a\"b\" =c alt='\"'>", R"(<img src="a" alt="&quot;"/>)"},
           Case{"a<!-- b --><![CDATA[<c>]]><?d?><!e>f<!-- g", "a&lt;c&gt;f&lt;!-- g"},
           Case{"<mbp:pagebreak/>a<o:p>b</o:p></mbp:pagebreak>", "ab"},
           Case{"<a href=x", "&lt;a href=x"},
           Case{"<a href=\"x>y</a>z", "&lt;a href=\"x&gt;yz"},
           Case{"<a href=\"x><b>y</b>", "&lt;a href=\"x&gt;<b>y</b>"},
           Case{"<!DOCTYPE html [<!ENTITY a 'b[0]'>\n<!ENTITY c 'd'> ] >e]>", "e]&gt;"},
           Case{"<p>a<img alt='b'><img src='' id=c><link rel=stylesheet>", R"(<p>ab<span id="c"></span></p>)"},
           Case{"<m:math xmlns:m='http://www.w3.org/1998/Math/MathML'><m:msup><m:mi>x</m:mi><m:mn>2</m:mn></m:math>",
                R"(<math xmlns="http://www.w3.org/1998/Math/MathML"><msup><mi>x</mi><mn>2</mn></msup></math>)"},
       })
    EXPECT_EQ(body(html), "<body>" + std::string(expected) + "</body>");
}

TEST(CleanHtml, KeepsTheHeadApart) {
  // The meta and guide elements are dropped, and the style is escaped like any text, as XML
  // demands. The expected part begins at lang, so what precedes it in the html tag isn't compared.
  const std::string page = clean_html(
      "<?xml version='1.0'?><!DOCTYPE html><HTML lang=en xmlns='x'><head><meta charset=latin1><title>T&eacute;</title>"
      "<link href=a.css rel=stylesheet><style>p > b {}</style><guide><reference title=x></guide></head>"
      "<body class=c><p>text</body></html>\n");
  EXPECT_TRUE(strict_xml(page));
  EXPECT_NE(
      page.find(
          R"( lang="en"><head><title>Té</title><link href="a.css" rel="stylesheet"/><style>p &gt; b {}</style></head><body class="c"><p>text)"),
      page.npos)
      << page;
}

TEST(CleanHtml, GivesAPageWithoutATitleTheBooks) {
  // A missing, a blank and an empty title all count as none. The given title is plain text and is
  // escaped on the way out.
  for (const auto* html : {"text", "<title> </title>text", "<head><title/></head>text"})
    EXPECT_TRUE(clean_html(html, {.title = "A & B"}).contains("<head><title>A &amp; B</title></head>")) << html;
  EXPECT_TRUE(clean_html("<title>Own</title>", {.title = "A"}).contains("<head><title>Own</title></head>"));
}

TEST(CleanHtml, LeavesNoScript) {
  // The script contains both a < and a quoted </p>; neither may end it early or close the
  // paragraph around it.
  EXPECT_EQ(body("<p onclick='x()' ONLOAD=y>a<script>if (a<b) '</p>'</script>b<script src=x/>c"),
            "<body><p>abc</p></body>");
  // The scheme must be recognised after entities are decoded (&#106; is j), whitespace is dropped
  // and case is ignored. Only the attribute goes; the link's text stays.
  EXPECT_EQ(
      body(
          "<a href=' java\tscript:x()'>a</a><a href='&#106;avascript:x'>b</a><svg><a xlink:href='JavaScript:'/></svg>"),
      "<body><a>a</a><a>b</a><svg xmlns:xlink=\"http://www.w3.org/1999/xlink\" "
      "xmlns=\"http://www.w3.org/2000/svg\"><a></a></svg></body>");
}

TEST(CleanHtml, ChangesLinksAndStyles) {
  convert::PageRules links;
  // Returns the element's name before the link, to show what the callback was given. No value
  // means that the link has no target: an img then gives way to its alt text.
  links.link = [](std::string_view element, std::string_view link) -> std::optional<std::string> {
    if (link == "gone") return {};
    return std::string(element).append(" ").append(link);
  };
  links.css = [](std::string_view css) { return "/* " + std::string(css) + " */"; };
  // The callback sees the decoded b&c and its result is escaped again; a link passed on as written
  // would come out with &amp;amp;.
  EXPECT_EQ(body("<a href='b&amp;c'>x</a><img src=gone alt=src><p style='d'>", links),
            R"(<body><a href="a b&amp;c">x</a>src<p style="/* d */"></p></body>)");
}

TEST(CleanHtml, KeepsDrawings) {
  // Names such as viewBox and linearGradient must keep their capitals, since XML tells them apart.
  // The svg is left unclosed on purpose.
  const std::string svg =
      R"(<svg viewBox="0 0 1 1"><linearGradient id="a"/><image xlink:href="b" preserveAspectRatio="none"/>)";
  const std::string expected =
      R"(<svg xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 1 1" xmlns="http://www.w3.org/2000/svg">)"
      R"(<linearGradient id="a"></linearGradient><image xlink:href="b" preserveAspectRatio="none"></image></svg>)";
  // The paragraph ends the open drawing, and the namespaces that the source leaves out are added.
  EXPECT_EQ(body(svg + "<p>text"), "<body>" + expected + "<p>text</p></body>");
  // Of several drawings only the first is kept, without the text around it; without any, the
  // result is empty.
  EXPECT_EQ(convert::clean_svg("junk" + svg + "</svg>junk<svg/>"),
            "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n" + expected);
  EXPECT_EQ(convert::clean_svg("no picture"), "");
}

TEST(CleanHtml, LosesNoWordOfAnySoup) {
  // Besides tags there are halves of comments, CDATA sections and attributes, and characters that
  // XML forbids, such as \x01 and U+FFFF.
  constexpr std::string_view pieces[] = {
      "<p>",   "</p>",   "<b>",     "</b>",   "<div>",       "</div>", "<table>", "</table>", "<tr>",      "<td>",
      "</td>", "<li>",   "<ul>",    "</ul>",  "<svg>",       "</svg>", "<path/>", "<br>",     "</br>",     "<",
      "&",     "&lt;",   "<!--",    "-->",    "<a x=1 x=2>", "</a>",   "<h1 y",   "='>'>",    "<![CDATA[", "]]>",
      "<x:y>", "<body>", "</body>", "<head>", "</head>",     "<html>", "\x01",    "\uFFFF",   "<1>"};
  std::mt19937 random(support::seed());
  for (int round = 0; round < 1000; ++round) {
    std::string html;
    std::vector<std::string> words;
    for (std::size_t i = random() % 400; i > 0; --i) {
      html += pieces[random() % std::size(pieces)];
      // About one piece in three is followed by a word. As i counts down, no word occurs twice in
      // a round.
      if (random() % 3 != 0) continue;
      // Outside of any comment or tag that the pieces may have opened.
      words.push_back("word" + std::to_string(i));
      html += "--> ]]> '> " + words.back() + " ";
    }
    const std::string page = clean_html(html);
    ASSERT_TRUE(strict_xml(page)) << "round " << round << "\n" << html << "\n" << page;
    // Searching onwards from the last hit also checks that the words keep their order.
    std::size_t at = 0;
    for (const auto& word : words) {
      at = page.find(" " + word + " ", at);
      ASSERT_NE(at, page.npos) << "round " << round << ", " << word << "\n" << html << "\n" << page;
    }
  }
}

TEST(CleanHtml, EndsSoonWhateverIsRepeated) {
  // Each piece is an opener without its end, a stray end or a lone sign. Repeated over 200,000
  // bytes, it would take very long if each one made the parser search the rest again or nest
  // without limit.
  for (const std::string_view piece : {"<b>", "<div>", "<p>", "<a b=\"", "<a<", "<!--", "<script>", "<![CDATA[", "</b>",
                                       "<svg>", "<td>", "&", "<style>x</styl", "<a x", "<li><table>"}) {
    std::string html;
    while (html.size() < 200'000) html += piece;
    const std::string page = clean_html(html + "<p>end");
    // The last word must be there even after an unclosed comment or script.
    EXPECT_NE(page.find("end"), page.npos) << piece;
    // The output may grow with the input but no faster, which rules out repeating all open
    // elements again and again.
    EXPECT_LT(page.size(), 20 * html.size()) << piece;
  }
}
