/*
 * Tells whether an EPUB is protected and undoes the scrambling of its fonts. Both jobs walk
 * META-INF/encryption.xml: check_protection() throws when it names a method other than the two for
 * fonts, and ScrambledFonts, which counts on that check having passed, turns the same file into a
 * map from archive entry to key. unscramble() then applies a key to the bytes of one entry.
 */
#include "core/convert/drm.h"

#include <openssl/sha.h>

#include <algorithm>
#include <charconv>

#include "core/base/text.h"
#include "core/convert/error.h"
#include "core/convert/text.h"
#include "core/formats/epub.h"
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
    // A method without an Algorithm leaves the string empty, which is not in the list, so it
    // counts as encryption too.
    if (std::ranges::find(font_scrambling, algorithm) == std::end(font_scrambling)) return true;
  }
  return false;
}

std::string standard_key(std::string identifier) {
  std::erase_if(identifier, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
  std::string key(SHA_DIGEST_LENGTH, '\0');
  SHA1(reinterpret_cast<const unsigned char*>(identifier.data()), identifier.size(),
       reinterpret_cast<unsigned char*>(key.data()));
  return key;
}

// The bytes of the first identifier that is a UUID. Empty: none is.
std::string uuid_key(const std::vector<std::string>& identifiers) {
  for (const std::string& identifier : identifiers) {
    // Without a colon rfind() gives npos, and npos + 1 is 0, so the whole identifier is taken.
    std::string digits = identifier.substr(identifier.rfind(':') + 1);
    std::erase(digits, '-');
    if (digits.size() != 32) continue;
    std::vector<unsigned char> key;
    for (const char* at = digits.data(); key.size() < 16; at += 2) {
      unsigned char byte = 0;
      // Both characters must be hex digits: "4g" stops after one, the key stays short of 16 bytes
      // and the next identifier is tried.
      if (std::from_chars(at, at + 2, byte, 16).ptr != at + 2) break;
      key.push_back(byte);
    }
    if (key.size() == 16) return {key.begin(), key.end()};
  }
  return {};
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
    // A parse error here counts as protection, whereas a failure to read the entry above goes
    // through from() and keeps its own kind.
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

ScrambledFonts::ScrambledFonts(const formats::ZipArchive& archive, const std::vector<std::string>& identifiers) {
  const auto encryption = archive.find("META-INF/encryption.xml");
  if (!encryption || identifiers.empty()) return;
  const Key standard{standard_key(identifiers.front()), 1040}, older{uuid_key(identifiers), 1024};
  const std::string text = decode_text(archive.read(*encryption, encryption_file));
  formats::xml::Reader reader(text, "META-INF/encryption.xml");
  formats::epub::Links links("");
  const Key* key = nullptr;
  while (reader.next() != Token::finished) {
    if (reader.token() != Token::start && reader.token() != Token::empty) continue;
    if (reader.local_name() == "EncryptionMethod") {
      // After check_protection() only the two font methods can occur, so what is not the first
      // must be the second.
      key = core::trim(reader.tag().attribute("Algorithm").value_or("")) == font_scrambling[0] ? &standard : &older;
    } else if (reader.local_name() == "CipherReference") {
      const auto entry = archive.find(links.resolve(reader.tag().attribute("URI").value_or("")));
      // An empty key, from a book without a UUID, is not stored, so unscramble() never takes a
      // remainder by zero.
      if (entry && key && !key->bytes.empty()) keys_[*entry] = *key;
      // A reference without a method of its own must not inherit the last key.
      key = nullptr;
    }
  }
}

void ScrambledFonts::unscramble(std::size_t entry, std::string& bytes) const {
  const auto found = keys_.find(entry);
  if (found == keys_.end()) return;
  const Key& key = found->second;
  // XOR with the same key restores the bytes. The key repeats: with 20 bytes of SHA-1, byte 20 of
  // the font meets key byte 0 again.
  for (std::size_t at = 0; at < std::min(key.reach, bytes.size()); ++at) bytes[at] ^= key.bytes[at % key.bytes.size()];
}

}  // namespace convert
