/*
 * Turns a page's bytes into UTF-8, taking the surest sign first: a byte order mark, then faultless
 * UTF-8, then the encoding named near the start, then a count of sound against damaged characters.
 * `decode_text` falls back to Windows-1252 where `decode_known` gives nothing.
 */
#include "core/convert/text.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <array>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/text.h"

namespace convert {
namespace {

// A few damaged bytes don't make UTF-8 another encoding.
bool is_mostly_utf8(std::string_view text) {
  std::int64_t sound = 0, damaged = 0;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = core::next_character(text, at);
    // ASCII counts for neither side, as it reads the same in both encodings. Five sound characters
    // and two damaged ones make UTF-8; a tie doesn't.
    if (c >= 0x80) ++(c == 0xFFFD ? damaged : sound);
  }
  return sound > damaged;
}

}  // namespace

std::optional<std::string> decode_known(formats::ByteView bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) return formats::decode_utf8(bytes.from(3));
  if (bytes.starts_with("\xFE\xFF")) return formats::decode_utf16(bytes.from(2), true);
  if (bytes.starts_with("\xFF\xFE")) return formats::decode_utf16(bytes.from(2), false);
  // Comes before the search for a name, so faultless UTF-8 is kept even if the page claims another
  // encoding.
  if (!formats::first_utf8_fault(bytes)) return std::string(bytes.text());

  const std::string head = core::lower_ascii(bytes.text().substr(0, 1024));
  for (const std::string_view key : {"encoding=", "charset="}) {
    const std::size_t found = head.find(key);
    if (found == head.npos) continue;
    const std::size_t begin = std::min(head.find_first_not_of("\"' ", found + key.size()), head.size());
    const std::string name = head.substr(begin, head.find_first_of("\"' ;>", begin) - begin);
    constexpr std::array western{"utf-8", "us-ascii", "iso-8859-1", "windows-1252", "cp1252"};
    // These names are often wrong, so they leave the choice to the count below.
    if (std::ranges::count(western, name)) break;
    const char* const encoding = name == "gb2312" ? "gb18030" : name.c_str();  // pages that say so use all of it
    std::string text;
    icu::UnicodeString(bytes.text().data(), static_cast<std::int32_t>(bytes.size()), encoding).toUTF8String(text);
    // One in which the page would not begin as it does is no encoding of this page.
    return text.starts_with(bytes.text().front()) ? std::optional(std::move(text)) : std::nullopt;
  }
  return is_mostly_utf8(bytes.text()) ? formats::decode_utf8(bytes) : formats::decode_cp1252(bytes);
}

std::string decode_text(formats::ByteView bytes) {
  auto text = decode_known(bytes);
  return text ? *std::move(text) : formats::decode_cp1252(bytes);
}

}  // namespace convert
