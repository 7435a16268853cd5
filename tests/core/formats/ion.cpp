/*
 * Feeds hand-written binary Ion to the parser and compares the outcome as text. One helper prints
 * a value and its nested values, and another runs the parser and returns either that text or the
 * error message, so a table of bytes and strings can hold both kinds of case. A second test checks
 * the limits on nesting and on the number of values.
 */
#include "core/formats/ion.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"

using namespace formats;
using namespace std::string_literals;

namespace {

// A value as text, so that cases stay readable.
std::string shown(const ion::Value& value) {
  // One overload for each kind of content, chosen by std::visit. Lists, structs and annotations
  // call shown() again for what they contain, so the output nests as the value does.
  struct Show {
    std::string operator()(ion::Null) const { return "null"; }
    std::string operator()(ion::Unread) const { return "unread"; }
    std::string operator()(bool value) const { return value ? "true" : "false"; }
    std::string operator()(std::int64_t value) const { return std::to_string(value); }
    std::string operator()(double value) const { return std::to_string(value); }
    // A symbol is printed by its number; its text is not looked up.
    std::string operator()(ion::Symbol symbol) const { return "$" + std::to_string(symbol.id); }
    std::string operator()(std::string_view text) const { return "'" + std::string(text) + "'"; }
    std::string operator()(const ion::Sequence& sequence) const {
      std::string text = "[";
      for (const auto& value : sequence.values) text += shown(value) + " ";
      return text + "]";
    }
    std::string operator()(const ion::Struct& structure) const {
      std::string text = "{";
      for (const auto& [name, value] : structure.fields) text += std::to_string(name) + ":" + shown(value) + " ";
      return text + "}";
    }
    std::string operator()(const ion::Annotated& annotated) const {
      std::string text;
      for (const auto id : annotated.annotations) text += std::to_string(id) + "::";
      return text + shown(annotated.value[0]);
    }
  };
  return std::visit(Show(), value.content);
}

std::string parsed(std::string_view bytes) {
  std::string text;
  const std::string error = error_of([&] {
    for (const auto& value : ion::parse(bytes)) text += shown(value) + " ";
  });
  // On an error only the message is returned, without any values.
  return error == "no error" ? text : error;
}

}  // namespace

TEST(Ion, ReadsValuesAndNamesDamage) {
  const std::string truncated = "truncated input: Ion value", damaged = "malformed Ion binary: ";
  // The s suffix keeps zero bytes, which would otherwise end the text. Integers beyond 64 signed
  // bits become "unread" instead of wrapping: eight bytes 7F FF... still fit, 80 00... do not.
  // Sizes are read 7 bits at a time, with the high bit marking the last byte, so 8E 82 announces
  // two bytes. Padding inside lists and structs vanishes, together with its field name.
  for (const auto& [bytes, expected] : {
           // The version marker yields no value and may come again between values.
           std::pair{"\xE0\1\0\xEA\x11\xE0\1\0\xEA\x10"s, "true false "s},
           {"\x12"s, damaged + "invalid bool"},
           {"\x0F\x8F\xDF"s, "null null null "},
           {"\x20\x21\5\x31\5\x28\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s, "0 5 -5 9223372036854775807 "},
           {"\x28\x80\0\0\0\0\0\0\0\x29\0\0\0\0\0\0\0\0\1"s, "unread unread "},
           {"\x40\x44\x3F\x80\0\0\x48\xC0\0\0\0\0\0\0\0"s, "0.000000 1.000000 -2.000000 "},
           {"\x45"s, damaged + "invalid float length"},
           {"\x72\1\2\x70"s, "$258 $0 "},
           {"\x79\0\0\0\0\0\0\0\0\1"s, damaged + "symbol id too large"},
           {"\x79\0"s, truncated},
           {"\x82hi\x8E\x82hi"s, "'hi' 'hi' "},
           {"\x83hi"s, truncated},
           {"\x52\1\1\x61\1\x91x\xA1x"s, "unread unread unread unread "},
           {"\xB4\x11\1x\x10\xC1\x20"s, "[true false ] [0 ] "},  // with padding inside
           {"\xD5\x84\x11\x85\1x\xD1\x82\x86\x10"s, "{4:true } {6:false } "},
           {"\xB2\x82h"s, truncated},  // the text leaves its list
           {"\xE4\x82\x87\x88\x11"s, "7::8::true "},
           {"\xE3\x81\x87\0"s, damaged + "annotation wraps padding"},
           {"\xE2\x81\x87"s, damaged + "invalid annotation wrapper"},
           {"\xE3\x85\x87\x11"s, truncated},
           {"\xF0"s, damaged + "reserved type code"},
           {"\xFF"s, damaged + "reserved type code"},
           {"\x8E\1\0\0\0\0\0\0\0\0\x80"s, truncated},  // a size of 2 to the 63
           {"\x8E\2\0\0\0\0\0\0\0\0\x80"s, damaged + "VarUInt overflow"},
           {"\x8E\1\0\0\0\0\0\0\0\0\0"s, damaged + "VarUInt too long"},
           {"\x8E\1"s, truncated},
       })
    EXPECT_EQ(parsed(bytes), expected) << testing::PrintToString(bytes);
}

TEST(Ion, BoundsDepthAndNumberOfValues) {
  const auto nested = [](int depth) {
    std::string bytes = "\x11";
    for (int i = 0; i < depth; ++i) {
      // The size is written in 7-bit groups, high group first, and the last byte has its top bit
      // set. A content of 200 bytes gives 01 C8. Two bytes reach 16,383, far more than 257 levels
      // need.
      std::string size{static_cast<char>((bytes.size() & 127) | 128)};
      if (bytes.size() > 127) size.insert(0, 1, static_cast<char>(bytes.size() >> 7));
      bytes = "\xBE" + size + bytes;
    }
    return error_of([&] { ion::parse(bytes); });
  };
  EXPECT_EQ(nested(256), "no error");
  EXPECT_EQ(nested(257), "input exceeds safety limit: Ion nesting depth");
  EXPECT_EQ(ion::parse(std::string(1'000'000, '\x11')).size(), 1'000'000);
  // These zero bytes are padding and yield no values, yet they count towards the limit. Otherwise
  // a long run of them would escape it.
  EXPECT_EQ(parsed(std::string(1'000'001, '\0')), "input exceeds safety limit: Ion value count");
}
