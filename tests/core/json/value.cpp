/*
 * Pins down how JSON text becomes a Value and how a Value becomes text again. Parsing cases go
 * through again(), which decodes and re-encodes or else returns the error message, so one table
 * can hold both normalised texts and refusals. The other tests build values in C++ and check
 * lookups, the split between integers and reals, and the spelling of numbers.
 */
#include "core/json/value.h"

#include <gtest/gtest.h>

#include <limits>

#include "core/json/writer.h"

namespace {

using json::Value;

std::string again(std::string_view text) {
  json::Error error;
  Value value;
  return json::decode(text, value, error) ? json::encode(value) : error.message;
}

TEST(Values, KeepWhatTheTextSays) {
  const std::pair<const char*, const char*> cases[] = {
      {R"( {"b":1,"a":[true,false,null],"b":2,"":{}} )", R"({"":{},"a":[true,false,null],"b":2})"},
      {"[12,12.0,-0,-1,18446744073709551615,18446744073709551616]",
       "[12,12.0,0,-1,18446744073709551615,1.8446744073709552e19]"},
      {R"("\"\\\/\b\f\n\r\t\u00e9\ud83d\ude00\u0001\u007f")", "\"\\\"\\\\/\\b\\f\\n\\r\\té😀\\u0001\x7f\""},
      {R"("\ud83d")", "lone surrogate in an escape at line 1 column 7"},
      {R"("\ude00\ud83d")", "lone surrogate in an escape at line 1 column 7"},
      {R"("\ud83d\u0041")", "lone surrogate in an escape at line 1 column 13"},
      {R"("\u00g0")", "invalid escape at line 1 column 3"},
      {R"("\x41")", "invalid escape at line 1 column 3"},
      {"\"a\nb\"", "control character in a string at line 1 column 2"},
      {"[1,2", "EOF while parsing a list at line 1 column 4"},
      {"[1 2]", "expected `,` or `]` at line 1 column 3"},
      {"[,1]", "expected value at line 1 column 1"},
      {"nul", "EOF while parsing a value at line 1 column 3"},
      {"nulL", "expected value at line 1 column 0"},
      {"truex", "trailing characters at line 1 column 4"},
      {"-", "EOF while parsing a value at line 1 column 1"},
      {"1e400", "number out of range at line 1 column 5"},
      {"[1e-400,0.0e999999999999999999999,-1E-2]", "[0.0,0.0,-0.01]"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(again(text), expected) << text;
}

TEST(Values, RefuseWhatIsNoUtf8) {
  // In turn: a continuation byte alone, two overlong forms, a surrogate, another overlong form,
  // two beyond U+10FFFF, a cut sequence and a byte that UTF-8 never uses.
  for (const char* bad : {"\x80", "\xC0\xAF", "\xE0\x80\x80", "\xED\xA0\x80", "\xF0\x80\x80\x80", "\xF4\x90\x80\x80",
                          "\xF5\x80\x80\x80", "\xE2\x82", "\xFF"}) {
    EXPECT_EQ(again("\"" + std::string(bad) + "\"").find("invalid UTF-8"), 0u);
    // Written, it is a text that can be read again.
    EXPECT_EQ(again(json::encode(Value(bad + std::string("é")))).find("\"\uFFFD"), 0u);
  }
}

TEST(Values, AreMadeAndAskedInPlainTerms) {
  const Value value = Value::Object{{"title", "T"},
                                    {"year", -5},
                                    {"size", std::uint64_t{1} << 63},
                                    {"progress", 0.5},
                                    {"endless", std::numeric_limits<double>::infinity()},
                                    {"series", std::optional<std::string>()},
                                    {"tags", Value::List{"a", true}}};
  EXPECT_EQ(
      json::encode(value),
      R"({"endless":null,"progress":0.5,"series":null,"size":9223372036854775808,"tags":["a",true],"title":"T","year":-5})");
  EXPECT_EQ(*value["title"].text(), "T");
  EXPECT_EQ(value["year"].integer(), -5);
  EXPECT_EQ(value["year"].number(), -5.0);
  // 2^63 is written in full but is one more than a signed 64-bit integer holds, so integer() has
  // no answer.
  EXPECT_EQ(value["size"].integer(), std::nullopt);
  EXPECT_EQ(value["progress"].integer(), std::nullopt);
  // A missing key gives null, and null can be asked for a key again, so lookups chain without
  // checks.
  EXPECT_TRUE(value["nowhere"]["at all"].is_null());
  // An integer and a real differ even when equal in value, while the C++ width of an integer does
  // not matter.
  EXPECT_NE(Value(12), Value(12.0));
  EXPECT_EQ(Value(12), Value(std::uint8_t{12}));
}

// The .0 keeps a whole real from being read back as an integer, and -0.0 keeps its sign where the
// integer -0 loses it.
TEST(Numbers, AreWrittenShortest) {
  const std::pair<double, const char*> cases[] = {{12, "12.0"},
                                                  {-0.0, "-0.0"},
                                                  {1e15, "1000000000000000.0"},
                                                  {1e16, "1e16"},
                                                  {1.25e20, "1.25e20"},
                                                  {0.00001, "0.00001"},
                                                  {1.5e-7, "1.5e-7"},
                                                  {0.1, "0.1"},
                                                  {-123.456, "-123.456"},
                                                  {5e-324, "5e-324"},
                                                  {1.7976931348623157e308, "1.7976931348623157e308"}};
  for (const auto& [number, text] : cases) EXPECT_EQ(json::encode(Value(number)), text);
  json::Writer writer;
  // Widened to a double first, 0.1f would come out as 0.10000000149011612.
  writer.real(0.1f);
  EXPECT_EQ(writer.take(), "0.1");
}

}  // namespace
