/*
 * Checks how stream_data undoes the filters of a PDF stream, which errors it raises and how it
 * counts decoded bytes against an allowance. Most tests go through decode, which parses the
 * dictionary from text and passes it on with the raw data. zlib_packed makes the compressed input,
 * so the expected output is known exactly.
 */
#include "core/formats/pdf/stream.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/pdf_maker.h"

using namespace formats::pdf;
using namespace std::string_literals;

namespace {

// The allowance is a copy here, so a caller does not see what was taken from it; the last test
// calls stream_data itself for that reason.
std::string decode(const std::string& entries, const std::string& data, std::uint64_t allowance = decoded_bytes) {
  const Object dict = Lexer(entries).object();
  return stream_data({*dict.as<std::shared_ptr<const Dict>>(), data}, allowance);
}

}  // namespace

TEST(PdfStream, RunsItsFiltersInOrder) {
  const std::string packed = zlib_packed("a long text, a long text"), whole = "a long text, a long text";
  std::string hex;
  // Two digits for each byte, the high half first: 0x78 becomes 78.
  for (const unsigned char c : packed) (hex += "0123456789abcdef"[c >> 4]) += "0123456789abcdef"[c & 15];
  EXPECT_EQ(decode("<<>>", "raw"), "raw");
  EXPECT_EQ(decode("<</Filter null>>", "raw"), "raw");
  EXPECT_EQ(decode("<</Filter/Fl>>", packed), whole);
  EXPECT_EQ(decode("<</Filter/AHx>>", "48 65 6C 6C 6F"), "Hello");
  // The hex digits are undone first, then the deflate stream. The number between the names is
  // passed over, and > ends the digits, so the < behind it is no error.
  EXPECT_EQ(decode("<</Filter[/ASCIIHexDecode 1/FlateDecode]>>", hex + "> <"), whole);
  // The cut takes the checksum of four bytes and the last four bytes of compressed data. What
  // could be unpacked until then is returned.
  const auto cut = decode("<</Filter/FlateDecode>>", packed.substr(0, packed.size() - 8));
  EXPECT_TRUE(!cut.empty() && whole.starts_with(cut)) << cut;
}

TEST(PdfStream, TakesBackPngFilters) {
  // Each row begins with its filter type, 0 to 4, followed by four bytes. In the fourth row, type
  // 3 adds the mean of left and above, rounded down: 1 + (2 + 3) / 2 = 3 for the second byte. The
  // last row has a type but no data; its missing bytes count as 0, so it repeats the row above.
  const std::string rows =
      "\0\1\2\3\4"
      "\1\1\1\1\1"
      "\2\1\1\1\1"
      "\3\1\1\1\1"
      "\4\1\1\1\1"
      "\2"s;
  const std::string plain =
      "\1\2\3\4"
      "\1\2\3\4"
      "\2\3\4\5"
      "\2\3\4\5"
      "\3\4\5\6"
      "\3\4\5\6"s;
  const std::string packed = zlib_packed(rows), predictor = "<</Predictor 12/Columns 4>>";
  EXPECT_EQ(decode("<</Filter/FlateDecode/DecodeParms" + predictor + ">>", packed), plain);
  EXPECT_EQ(decode("<</Filter[/FlateDecode]/DecodeParms[" + predictor + "]>>", packed), plain);
  // With no parameters, and with predictor 2 below, the rows keep their type bytes.
  EXPECT_EQ(decode("<</Filter/FlateDecode/DecodeParms[]>>", packed), rows);
  EXPECT_EQ(decode("<</Filter/FlateDecode/DecodeParms<</Predictor 2/Columns 4>>>>", packed), rows);
  // Two bytes a pixel: what is left of a byte stands two places before it.
  EXPECT_EQ(decode("<</Filter/Fl/DecodeParms<</Predictor 15/Columns 2/Colors 2>>>>", zlib_packed("\1\1\2\3\4")),
            "\1\2\4\6");
  // These parameters claim a row of 9999 * 32 * 2 = 639,936 bytes. The result is as long as the
  // three inflated bytes, not as the row.
  EXPECT_EQ(decode("<</Filter/Fl/DecodeParms<</Predictor 15/Columns 9999/Colors 32/BitsPerComponent 16>>>>",
                   zlib_packed("\1\1\2")),
            "\1\2\0"s);
}

TEST(PdfStream, NamesWhatItCannotDecode) {
  struct Case {
    std::string entries, data, error;
  };
  std::string filters;
  // Seventeen filters are refused before the first one runs; on the empty data that one would
  // report an incomplete stream instead.
  for (int i = 0; i < 17; ++i) filters += "/Fl";
  // The first case names its type so that the type of the list can be deduced. Row type 5 is
  // invalid because PNG defines 0 to 4.
  for (const auto& [entries, data, error] : {
           Case{"/Filter 5", "", "malformed PDF stream: invalid /Filter"},
           {"/Filter/LZWDecode", "", "malformed PDF stream: unsupported filter /LZWDecode"},
           {"/Filter/Fl", "garbage", "malformed PDF stream: corrupt deflate stream"},
           {"/Filter/Fl", "x", "malformed PDF stream: incomplete deflate stream"},
           {"/Filter/AHx", "48656G>", "malformed PDF object: invalid hex digit"},
           {"/Filter/Fl/DecodeParms<</Predictor 10>>", zlib_packed("\5a"),
            "malformed PDF stream: invalid PNG predictor"},
           {"/Filter[" + filters + "]", "", "malformed PDF stream: too many filters"},
       })
    EXPECT_EQ(error_of([&] { decode("<<" + entries + ">>", data); }), error) << entries;
}

TEST(PdfStream, DecodesNoMoreThanItMay) {
  const std::string too_much = "input exceeds safety limit: decompressed PDF stream";
  // This is 64 MiB. Exactly that many bytes pass and one more fails; data without a filter counts
  // as well.
  constexpr std::size_t most = 67'108'864;
  const std::string exact = zlib_packed(std::string(most, '\0')), more = zlib_packed(std::string(most + 1, '\0'));
  EXPECT_EQ(decode("<</Filter/Fl>>", exact).size(), most);
  EXPECT_EQ(error_of([&] { decode("<</Filter/Fl>>", more); }), too_much);
  EXPECT_EQ(error_of([&] { decode("<</Filter/Fl>>", exact, most - 1); }), too_much);
  EXPECT_EQ(error_of([&] { decode("<<>>", "four", 3); }), too_much);

  // Also what is thrown away counts.
  const Object dict = Lexer("<</Filter[/Fl/Other]>>").object();
  std::uint64_t allowance = decoded_bytes;
  EXPECT_EQ(error_of([&] { stream_data({*dict.as<std::shared_ptr<const Dict>>(), exact}, allowance); }),
            "malformed PDF stream: unsupported filter /Other");
  // The first filter unpacked everything before the second was refused, and the allowance stays
  // reduced although an exception left the function.
  EXPECT_EQ(allowance, decoded_bytes - most);
}
