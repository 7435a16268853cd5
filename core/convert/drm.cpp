#include "core/convert/drm.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/convert/error.h"
#include "core/convert/text.h"
#include "core/formats/xml.h"

namespace convert {
namespace {

using formats::xml::Token;

constexpr formats::Limit encryption_file{"content document size", 8'388'608};

// Fonts may be scrambled in these two ways, which anybody can undo.
constexpr std::string_view font_scrambling[] = {"http://www.idpf.org/2008/embedding", "http://ns.adobe.com/pdf/enc#RC"};

bool encrypts_content(std::string_view text) {
  formats::xml::Reader reader(text, "META-INF/encryption.xml");
  while (reader.next() != Token::finished) {
    if (reader.token() != Token::start && reader.token() != Token::empty) continue;
    if (reader.local_name() != "EncryptionMethod") continue;
    std::string_view algorithm;
    for (const auto& attribute : reader.tag().attributes()) {
      if (formats::xml::local_name(attribute.name) != "Algorithm") continue;
      algorithm = core::trim(attribute.raw);
      break;
    }
    if (std::ranges::find(font_scrambling, algorithm) == std::end(font_scrambling)) return true;
  }
  return false;
}

}  // namespace

void check_protection(const formats::ZipArchive& archive) {
  if (const auto rights = archive.find("META-INF/rights.xml"); rights && archive.entries()[*rights].size > 0)
    throw ConvertError::is_protected("META-INF/rights.xml present");
  const auto encryption = archive.find("META-INF/encryption.xml");
  if (!encryption) return;
  std::string text;
  try {
    text = decode_text(archive.read(*encryption, encryption_file));
  } catch (const formats::FormatError& error) { throw ConvertError::from(error); }
  bool encrypted = false;
  try {
    encrypted = encrypts_content(text);
  } catch (const formats::FormatError&) { throw ConvertError::is_protected("META-INF/encryption.xml unreadable"); }
  if (encrypted) throw ConvertError::is_protected("META-INF/encryption.xml encrypts content");
}

bool epub_drm(formats::ByteView file) try {
  check_protection(formats::ZipArchive(file));
  return false;
} catch (const formats::FormatError&) {
  return false;  // no archive
} catch (const ConvertError&) { return true; }

}  // namespace convert
