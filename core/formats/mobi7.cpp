/*
 * Turns a MOBI 7 file into its text, contents and images. An encrypted book is refused before its
 * text is read; then the text is unpacked and trimmed, and the header fields at 244 and 108 lead
 * to the contents and the first image.
 */
#include "core/formats/mobi7.h"

#include "core/formats/error.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_text.h"
#include "core/formats/text.h"

namespace formats::mobi7 {

std::string decode(ByteView text, bool utf8) { return utf8 ? decode_utf8(text) : decode_cp1252(text); }

Content read_content(ByteView file, const core::Stop& stop) {
  if (mobi::read(file).encrypted) throw FormatError::drm("MOBI record 0 is encrypted");
  const mobi::PalmDb database(file);
  const mobi::TextRecords records(database, 0, "MOBI");
  Content content;
  content.utf8 = records.field(28) == mobi::utf8;
  content.text = records.read_text(stop);
  const std::uint32_t length = *database.record(0)->u32be(4);
  // Only shortens: a stated length of 0, or one beyond the text, leaves all that was unpacked.
  if (length != 0 && length < content.text.size()) content.text.resize(length);

  if (const auto toc = records.named_record(244); toc && *toc != 0) {
    try {
      content.toc = kf8::read_toc(database, *toc, content.utf8);
    } catch (const FormatError&) { content.toc.clear(); }  // the text is worth more than its contents
    for (auto& item : content.toc) item.position.reset();
  }
  if (const auto first = records.named_record(108); first && *first != 0)
    content.images = records.read_images(*first, stop);
  return content;
}

}  // namespace formats::mobi7
