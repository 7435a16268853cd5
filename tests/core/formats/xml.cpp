/*
 * Checks the XML reader on small texts whose results are spelled out in full. The tokens helper
 * runs a Reader to its end and joins what it yields, and the error that stops it, into one string,
 * so a table of inputs can be compared in a single loop. The other tests cover text collected
 * across tokens, attributes found inside one tag, and decode, which turns raw bytes into UTF-8 and
 * mends stray ampersands.
 */
#include "core/formats/xml.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"

namespace formats::xml {
namespace {

// The tokens in one line each, with what the reader says about them.
std::string tokens(std::string_view text) {
  // Indexed by the value of the token, so the order has to follow the Token enumeration.
  // Token::finished needs no name because the loop ends on it.
  constexpr std::string_view names[] = {"start", "empty", "end", "text", "cdata", "reference", "other"};
  std::string all;
  try {
    for (Reader reader(text, "a.xml"); reader.next() != Token::finished;) {
      const Token token = reader.token();
      all += names[static_cast<int>(token)];
      // Relies on start, empty and end being the lowest values of Token: these carry a name, the
      // later ones content.
      if (token <= Token::end)
        all += std::string(" ").append(reader.name());
      else if (token != Token::other)
        all += std::string(" ").append(reader.content());
      all += "|";
    }
  } catch (const FormatError& error) { all += error.what(); }
  return all;
}

TEST(Xml, SplitsADocumentIntoTokens) {
  // Offsets count from zero and point at the start of the faulty construct. In the case with the
  // unclosed quote, the greater-than sign belongs to the attribute value, so the tag that began at
  // byte 1 never ends.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"<a b='>'>x&nbsp;y<c/></a >", "start a|text x|reference nbsp|text y|empty c|end a|"},
      {"<?xml version='1.0'?><!--<b>--><![CDATA[<&]]>", "other|other|cdata <&|"},
      {"<!DOCTYPE a [<!ENTITY e \"]>\"> <!-- don't > -->]><a>", "other|start a|"},
      {"<a></b>", "start a|malformed XML in a.xml: end tag without its start tag at byte 3"},
      {"</a>", "malformed XML in a.xml: end tag without its start tag at byte 0"},
      {"x<a b='>", "text x|malformed XML in a.xml: unclosed tag at byte 1"},
      {"Tom & Jerry", "text Tom |malformed XML in a.xml: unclosed reference at byte 4"},
      {"<!-- >", "malformed XML in a.xml: unclosed comment at byte 0"},
      {"<>", "malformed XML in a.xml: tag without a name at byte 0"}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(tokens(text), expected) << text;
}

TEST(Xml, CollectsTextWithItsReferences) {
  std::string text;
  // Both kinds of line end become \n, and &#x41; gives A. A surrogate, zero, bad digits and a name
  // that XML doesn't predefine add nothing. CDATA is taken literally, so its &amp; keeps all five
  // characters.
  Reader reader("a\r\nb\rc&#x41;&amp;&#xD800;&#0;&#xZZ;&nbsp;&apos;<![CDATA[&amp;]]><!--no-->", "");
  while (reader.next() != Token::finished) reader.append_text(text);
  EXPECT_EQ(text, "a\nb\ncA&'&amp;");
}

TEST(Xml, FindsAnAttributeByItsLocalName) {
  const auto value = [](std::string_view inside) { return Tag(inside).attribute("path").value_or("absent"); };
  // A prefix is ignored, letter case is not. Unquoted values are passed over, but a quoted one
  // that can't be resolved still ends the search: the later b:path isn't tried.
  const std::pair<std::string_view, std::string_view> cases[] = {{"a path='x'", "x"},
                                                                 {"a b:path = \"x\ty\r\nz&lt;\"", "x y z<"},
                                                                 {"a c d=e path=x path='y'", "y"},
                                                                 {"a path='&nbsp;' b:path='x'", "absent"},
                                                                 {"a Path='x' xpath='y'", "absent"}};
  for (const auto& [inside, expected] : cases) EXPECT_EQ(value(inside), expected) << inside;

  // Of two attributes with the same name the first one stays, so b keeps 1 and c moves up to index
  // 1.
  const auto all = Tag("a b='1' b='2' c='3'").attributes();
  ASSERT_EQ(all.size(), 2);
  EXPECT_EQ(all[0].raw, "1");
  EXPECT_EQ(all[1].name, "c");
}

TEST(Xml, DecodesUtf8AndMarkedUtf16) {
  // The UTF-16 literals contain zero bytes and need their length given. In the first, 7 bytes are
  // the mark, two whole units and half of a third, which is dropped.
  const std::pair<std::string, std::string> cases[] = {{"", ""},
                                                       {"\xEF\xBB\xBF", ""},
                                                       {"\xEF\xBB\xBFé", "é"},
                                                       {std::string("\xFF\xFE"
                                                                    "a\0b\0c",
                                                                    7),
                                                        "ab"},
                                                       {std::string("\xFE\xFF\xD8\x3D\xDE\x00", 6), "😀"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(decode(bytes, "a.xml"), text);
  EXPECT_EQ(error_of([] { decode(std::string("\xFE\xFF\xD8\0", 4), "a.xml"); }),
            "malformed XML in a.xml: invalid UTF-16: unpaired surrogate");
  EXPECT_EQ(error_of([] { decode("caf\xE9", "a.xml"); }), "malformed XML in a.xml: invalid UTF-8 at byte 3");
}

TEST(Xml, MendsWhatWasWrittenAsInAWebPage) {
  // Whatever has the form of a reference stays, even the undefined &Co;, while a bare ampersand is
  // escaped. CDATA isn't touched, closed or not.
  const std::pair<std::string, std::string> cases[] = {
      {"&amp;&#38;&#x26;&own.name;&lt;", "&amp;&#38;&#x26;&own.name;&lt;"},
      {"Tom & Jerry&Co; R&D &", "Tom &amp; Jerry&Co; R&amp;D &amp;"},
      {"<a b='c&d;e&'>&nbsp;&eacute</a>", "<a b='c&d;e&amp;'>\u00A0&amp;eacute</a>"},
      {"&<![CDATA[&]]>&<![CDATA[]]><![CDATA[& &nbsp;]]>&",
       "&amp;<![CDATA[&]]>&amp;<![CDATA[]]><![CDATA[& &nbsp;]]>&amp;"},
      {"<![CDATA[&", "<![CDATA[&"}};
  for (const auto& [text, mended] : cases) EXPECT_EQ(decode(text, "a.xml"), mended);
}

}  // namespace
}  // namespace formats::xml
