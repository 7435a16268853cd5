/*
 * Undoes the filters of a PDF stream in the order listed, each working on the output of the one
 * before. `stream_data` drives the chain with `from_hex`, `inflate` and, where the parameters ask
 * for it, `unfilter`; a filter of another kind is an error. Output is charged through `take` to an
 * allowance passed by reference, so a caller can bound many streams together.
 */
#include "core/formats/pdf/stream.h"

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <new>

#include "core/formats/error.h"
#include "core/formats/text.h"

namespace formats::pdf {
namespace {

// Holds for the output of a single deflate step, 64 MiB, in addition to the caller's allowance.
constexpr Limit decompressed{"decompressed PDF stream", 67'108'864};
constexpr std::size_t most_filters = 16;

FormatError malformed_stream(std::string_view detail) { return FormatError::malformed("PDF stream", detail); }

void take(std::uint64_t size, std::uint64_t& allowance) {
  const bool is_enough = size <= allowance;
  // Charged before the throw, so that a failure uses up the rest: with 100 left, a size of 150
  // leaves 0.
  allowance -= std::min(size, allowance);
  if (!is_enough) throw FormatError::limit_exceeded(decompressed.label);
}

// Keeps what came before an error.
std::string inflate(ByteView packed, std::uint64_t& allowance) {
  const std::uint64_t most = std::min(decompressed.most, allowance) + 1;  // one more shows that there is too much
  z_stream zlib{};
  if (inflateInit(&zlib) != Z_OK) throw std::bad_alloc();
  // Made only after `inflateInit` succeeded; it then frees zlib's state on every way out,
  // exceptions included.
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&zlib, inflateEnd);
  zlib.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.text().data()));
  zlib.avail_in = static_cast<uInt>(packed.size());  // a file has at most 2 GiB

  std::string text;
  int state = Z_OK;
  while (state == Z_OK && zlib.total_out < most) {
    // Large steps, since memory that stays untouched costs nothing.
    text.resize_and_overwrite(std::min(std::max<std::uint64_t>(8 * text.size(), 16'384), most),
                              [](char*, std::size_t size) { return size; });
    // Set anew in each round, because growing the string may have moved its memory.
    zlib.next_out = reinterpret_cast<Bytef*>(text.data() + zlib.total_out);
    zlib.avail_out = static_cast<uInt>(text.size() - zlib.total_out);
    state = ::inflate(&zlib, Z_NO_FLUSH);
  }
  text.resize(zlib.total_out);
  // Comes before the check against the fixed limit, so the bytes are charged even if that check
  // throws.
  take(text.size(), allowance);
  decompressed.check(text.size());
  // An error is reported only when nothing was unpacked. An empty stream that ends properly is
  // valid and gives an empty string.
  if (text.empty() && state != Z_STREAM_END)
    throw malformed_stream(state == Z_BUF_ERROR || state == Z_OK ? "incomplete deflate stream"
                                                                 : "corrupt deflate stream");
  return text;
}

std::string from_hex(ByteView digits, std::uint64_t& allowance) {
  // Data ends at the first '>', or at the end of the input if there is none. The digits are then
  // wrapped as a PDF hex string, so that the lexer can decode them.
  const std::string_view inside = digits.text().substr(0, digits.text().find('>'));
  take(inside.size() / 2, allowance);
  const std::string written = "<" + std::string(inside) + ">";
  const Object object = Lexer(written).object();
  if (!object.string()) throw malformed_stream("ASCIIHex");
  return *object.string();
}

// Picks the neighbour nearest to left + above - corner, with ties going to left, then above. For
// 10, 20 and 15 the estimate is 15, so the corner is taken.
int paeth(int left, int above, int corner) {
  const int to_left = std::abs(above - corner), to_above = std::abs(left - corner);
  const int to_corner = std::abs(left + above - 2 * corner);
  if (to_left <= to_above && to_left <= to_corner) return left;
  return to_above <= to_corner ? above : corner;
}

// Takes back the row filters of PNG. Each row has its filter's number in front, so it moves forward in the same memory.
void unfilter(std::string& text, const Dict& parameters) {
  const auto number = [&](std::string_view key, std::int64_t otherwise, std::int64_t most) {
    const Object* value = get(parameters, key);
    return std::clamp<std::int64_t>(value ? value->number().value_or(otherwise) : otherwise, 1, most);
  };
  // The clamp turns 10 and everything above into 10, as the filter is read from each row anyway.
  if (number("Predictor", 1, 10) < 10) return;
  const std::uint64_t bits = number("Colors", 1, 32) * number("BitsPerComponent", 8, 16);
  const std::uint64_t pixel = (bits + 7) / 8;
  // Limited to the size of the text, so that a huge column count cannot demand a huge buffer.
  // Three colours of 8 bits in 100 columns make a row of 300 bytes, stored as 301.
  const std::uint64_t row = std::clamp<std::uint64_t>((number("Columns", 1, 1'048'576) * bits + 7) / 8, 1,
                                                      std::max<std::uint64_t>(text.size(), 1));
  // Rounds up, and the resize fills a short last row with zeros: at 301 bytes a row, 602 bytes are
  // 2 rows and 603 are 3.
  const std::uint64_t rows = (text.size() + row) / (row + 1);
  text.resize(rows * (row + 1));
  auto* bytes = reinterpret_cast<unsigned char*>(text.data());
  for (std::uint64_t i = 0; i < rows; ++i) {
    const auto* from = bytes + i * (row + 1) + 1;
    auto* to = bytes + i * row;
    // Read before the row is written, since the output of a later row can cover this byte.
    const int filter = from[-1];
    if (filter > 4) throw malformed_stream("invalid PNG predictor");
    for (std::uint64_t x = 0; x < row; ++x) {
      const int left = x < pixel ? 0 : to[x - pixel], above = i == 0 ? 0 : (to - row)[x];
      int expected = 0;
      if (filter == 1) expected = left;
      if (filter == 2) expected = above;
      if (filter == 3) expected = (left + above) / 2;
      if (filter == 4) expected = paeth(left, above, x < pixel || i == 0 ? 0 : (to - row)[x - pixel]);
      // The sum wraps at 256, as PNG requires: 200 + 100 gives 44.
      to[x] = static_cast<unsigned char>(from[x] + expected);
    }
  }
  text.resize(rows * row);
}

}  // namespace

std::string stream_data(const Stream& stream, std::uint64_t& allowance) {
  const Object* filter = get(*stream.dict, "Filter");
  std::vector<std::string_view> filters;
  if (filter && filter->as<Name>()) {
    filters.push_back(*filter->as<Name>()->bytes);
  } else if (filter && filter->array()) {
    for (const Object& item : *filter->array())
      if (item.as<Name>()) filters.push_back(*item.as<Name>()->bytes);
  } else if (filter && !filter->is_null()) {
    throw malformed_stream("invalid /Filter");
  }
  if (filters.size() > most_filters) throw malformed_stream("too many filters");
  if (filters.empty()) {
    take(stream.data.size(), allowance);
    return std::string(stream.data.text());
  }

  const Object* all_parameters = get(*stream.dict, "DecodeParms");
  std::string decoded;
  for (std::size_t i = 0; i < filters.size(); ++i) {
    // From the second filter on this views `decoded` itself, which stays unchanged until the
    // filter has returned its new string.
    const ByteView input = i == 0 ? stream.data : ByteView(decoded);
    if (filters[i] == "ASCIIHexDecode" || filters[i] == "AHx") {
      decoded = from_hex(input, allowance);
    } else if (filters[i] == "FlateDecode" || filters[i] == "Fl") {
      decoded = inflate(input, allowance);
      const Object* parameters = all_parameters;
      // An array pairs parameters with filters by position, while a single dictionary serves each
      // deflate filter in the chain.
      if (parameters && parameters->array())
        parameters = i < parameters->array()->size() ? &(*parameters->array())[i] : nullptr;
      if (parameters && parameters->dict()) unfilter(decoded, *parameters->dict());
    } else {
      throw malformed_stream("unsupported filter /" + decode_utf8(filters[i]));
    }
  }
  return decoded;
}

}  // namespace formats::pdf
