/*
 * Turns a host name into its ASCII form. Names already in ASCII skip ICU and keep their case;
 * others are converted by UTS #46. Both results then face the same check for refused characters.
 */
#include "core/base/domain.h"

#include <unicode/uidna.h>

#include <algorithm>

namespace core {

static bool is_ascii(unsigned char c) { return c < 0x80; }
static bool is_refused(unsigned char c) {
  return c < 0x20 || c == 0x7F || std::string_view(" #%/:<>?@[\\]^|").contains(char(c));
}

std::optional<std::string> ascii_domain(std::string_view name) {
  std::string domain(name);
  if (!std::ranges::all_of(name, is_ascii)) {
    UErrorCode failed = U_ZERO_ERROR;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    UIDNA* idna = uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &failed);
    char ascii[256];
    const int size =
        uidna_nameToASCII_UTF8(idna, name.data(), static_cast<int>(name.size()), ascii, sizeof ascii, &info, &failed);
    uidna_close(idna);
    // ICU reports bad labels in `info` while the status still says success, so both are asked. A
    // result too long for the buffer fails by the status.
    if (U_FAILURE(failed) || info.errors) return {};
    domain.assign(ascii, size);
  }
  return std::ranges::any_of(domain, is_refused) ? std::nullopt : std::optional(domain);
}

}  // namespace core
