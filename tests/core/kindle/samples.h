/*
 * Builds the small files that the Kindle tests lay on a device: an AZW3 book, and sidecars put
 * together from tagged values. utf(), whole() and real() make values, object() wraps them under a
 * name, and sidecar() puts the header in front.
 */
#pragma once
#include <bit>
#include <string>
#include <vector>

#include "tests/core/formats/mobi_maker.h"

// Files as a Kindle has them.
namespace kindle_test {

using formats::mobi::ExthRecord;

inline std::string azw3(std::string title, std::vector<ExthRecord> exth = {}, const std::string& text = "<p>Words</p>",
                        const std::string& styles = "p {}") {
  exth.push_back({100, "Ann Lee"});
  const std::uint32_t end = text.size(), end_of_styles = end + styles.size();
  const MobiHeader header{.version = 8,
                          .text_length = end_of_styles,
                          .flows = 2,
                          .text_records = 1,
                          .exth = std::move(exth),
                          .name = std::move(title)};
  // Two flows follow each other in one record: the text from 0 to end, the styles from end to
  // end_of_styles. For the default text of 12 bytes and styles of 4 that is 0, 12 and 16.
  const std::string flows = "FDST" + number(12) + number(2) + number(0) + number(end) + number(end);
  return palm_file({header.record(), text + styles, flows + number(end_of_styles)});
}

inline std::string utf(std::string_view text) {
  // The length is given because the zero byte would otherwise end the string after the tag.
  std::string bytes("\3\0", 2);
  formats::append_u16be(bytes, text.size());
  return bytes.append(text);
}
inline std::string whole(std::uint64_t bits) { return "\2" + number(bits >> 32) + number(bits); }
// The same eight bytes as a whole number, with the tag exchanged.
inline std::string real(double value) { return "\4" + whole(std::bit_cast<std::uint64_t>(value)).substr(1); }
inline std::string object(std::string_view name, const std::string& values) {
  // The name is a text without its tag.
  return "\xFE" + utf(name).substr(1) + values + "\xFF";
}
inline std::string sidecar(std::uint32_t count, const std::string& objects) {
  return std::string("\0\0\0\0\0\x1A\xB1\x26", 8) + whole(1) + "\1" + number(count) + objects;
}
inline std::string read_up_to(std::string_view position) { return sidecar(1, object("lpr", utf(position))); }

}  // namespace kindle_test
