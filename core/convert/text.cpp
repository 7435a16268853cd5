#include "core/convert/text.h"

#include "core/formats/text.h"

namespace convert {

std::string decode_text(formats::ByteView bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) return formats::decode_utf8(bytes.from(3));
  if (bytes.starts_with("\xFE\xFF")) return formats::decode_utf16(bytes.from(2), true);
  if (bytes.starts_with("\xFF\xFE")) return formats::decode_utf16(bytes.from(2), false);
  return formats::first_utf8_fault(bytes) ? formats::decode_cp1252(bytes) : std::string(bytes.text());
}

}  // namespace convert
