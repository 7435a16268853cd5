/*
 * Brings identifiers into one form, so that different spellings compare equal. The scheme is
 * sought first in a known prefix of the value, then in the scheme the caller gives, then in any
 * plausible word before a colon. Whatever is found passes through the same normalisation, and a
 * value without a scheme is kept as "unknown".
 */
#include "core/formats/identifier.h"

#include <string>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/text.h"

namespace formats {
namespace {

using model::IdentifierScheme;

// `name` in lower case. Every name is a scheme; those that we do not know keep their name.
IdentifierScheme scheme_of(const std::string& name) {
  if (name == "isbn") return {IdentifierScheme::isbn};
  if (name == "asin" || name == "amazon" || name == "mobi-asin") return {IdentifierScheme::asin};
  if (name == "uuid") return {IdentifierScheme::uuid};
  if (name == "doi") return {IdentifierScheme::doi};
  return {IdentifierScheme::other, name};
}

// Whether "word:" in front of a value names its scheme.
bool is_scheme_word(std::string_view word) {
  // The word must begin with a letter and have at most 32 characters, so that a longer text with a
  // colon in it is not split.
  if (word.empty() || word.size() > 32 || !core::is_letter(word[0])) return false;
  for (const char c : word)
    if (!core::is_letter(c) && !core::is_digit(c) && c != '_' && c != '-') return false;
  const std::string name = core::lower_ascii(word);
  // These words begin an address or a URN, where the part before the colon says nothing about the
  // scheme, so the value stays whole.
  for (const auto* address : {"urn", "ftp", "http", "https", "file", "data", "mailto"})
    if (name == address) return false;
  return true;
}

// ISBNs lose spaces and hyphens and get a capital check digit: "0-306-40615-x" becomes
// "030640615X". UUIDs become lower case; other values keep their spelling.
model::Identifier normalized(IdentifierScheme scheme, std::string_view text) {
  std::string value(text);
  if (scheme.kind == IdentifierScheme::isbn) {
    std::erase_if(value, [](char c) { return c == ' ' || c == '-'; });
    value = core::upper_ascii(value);
  }
  if (scheme.kind == IdentifierScheme::uuid) value = core::lower_ascii(value);
  return {std::move(scheme), std::move(value)};
}

}  // namespace

model::Identifier parse_identifier(std::optional<std::string_view> scheme, std::string_view value) {
  value = core::trim(value);
  const std::string lower = core::lower_ascii(value);
  // A prefix in the value wins over the scheme that was passed in. "urn:isbn:978-0-306-40615-7"
  // leaves the name "isbn" and the value "9780306406157".
  for (const std::string_view prefix :
       {"urn:isbn:", "isbn:", "urn:uuid:", "uuid:", "urn:doi:", "doi:", "urn:asin:", "asin:", "mobi-asin:"}) {
    if (!lower.starts_with(prefix)) continue;
    std::string_view name = prefix.substr(0, prefix.size() - 1);
    if (name.starts_with("urn:")) name.remove_prefix(4);
    return normalized(scheme_of(std::string(name)), core::trim(value.substr(prefix.size())));
  }
  if (scheme) return normalized(scheme_of(core::lower_ascii(*scheme)), value);
  const std::size_t colon = value.find(':');
  // Something must follow the colon, so "abc:" remains an unknown value as a whole.
  if (colon != value.npos && colon + 1 < value.size() && is_scheme_word(value.substr(0, colon)))
    return normalized(scheme_of(lower.substr(0, colon)), value.substr(colon + 1));
  return {{IdentifierScheme::other, "unknown"}, std::string(value)};
}

}  // namespace formats
