#include "app/ui/design/links.h"

#include <cstdint>
#include <utility>

#include "core/base/domain.h"
#include "core/base/text.h"

namespace app {

static constexpr std::string_view hex = "0123456789ABCDEF";

static bool isCode(std::string_view percent) {  // %XX, and not "50% off"
  return percent.size() > 2 && percent.substr(1, 2).find_first_not_of("0123456789ABCDEFabcdef") == percent.npos;
}

// What may not stand in an address becomes %XX, and `also`.
static std::string encoded(std::string_view text, std::string_view also = {}) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    const auto byte = static_cast<std::uint8_t>(c);
    if (byte <= ' ' || byte == 0x7F || std::string_view("\"<>\\^`{|}").contains(c) || also.contains(c) ||
        (c == '%' && !isCode(text.substr(i))))
      out += {'%', hex[byte >> 4], hex[byte & 15]};
    else
      out += c;
  }
  return out;
}

// As it is when that gives no text.
static std::string decoded(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      out += text[i];
      continue;
    }
    if (!isCode(text.substr(i))) return std::string(text);
    const std::string digits = core::upper(text.substr(i + 1, 2));
    out += static_cast<char>(hex.find(digits[0]) << 4 | hex.find(digits[1]));
    i += 2;
  }
  return core::is_utf8(out) ? out : std::string(text);
}

static std::string schemeOf(std::string_view address) {  // "https:"; empty: none
  return core::lower(address.substr(0, address.find(':') + 1));
}

std::optional<std::string> webLink(std::string_view address) {
  address = core::trim(address);
  const std::string scheme = schemeOf(address);
  if ((scheme != "http:" && scheme != "https:") || linkDestination(address).empty()) return {};
  return encoded(address);
}

std::optional<std::string> bookLink(std::string_view address) {
  address = core::trim(address);
  if (schemeOf(address) != "mailto:") return webLink(address);
  if (linkDestination(address).empty()) return {};
  const std::size_t question = address.find('?');
  std::string mail(address.substr(0, question));
  char sign = '?';
  for (std::size_t at = question; at < address.size();) {
    const std::size_t end = address.find('&', at + 1);
    const std::string_view part = address.substr(at + 1, end == address.npos ? end : end - at - 1);
    const std::string name = core::lower(decoded(part.substr(0, part.find('='))));
    if (name == "subject" || name == "body") mail += std::exchange(sign, '&') + std::string(part);
    at = end;
  }
  return encoded(mail);
}

std::string linkDestination(std::string_view address) {
  const std::string scheme = schemeOf(address);
  if (scheme == "mailto:") return decoded(address.substr(7, address.find('?') - 7));
  address.remove_prefix(scheme.size());
  if (!address.starts_with("//")) return {};
  std::string_view host = address.substr(2);
  host = host.substr(0, host.find_first_of("/?#\\"));
  if (const std::size_t user = host.rfind('@'); user != host.npos) host.remove_prefix(user + 1);
  if (host.starts_with('[')) return std::string(host.substr(0, host.find(']') + 1));
  return core::ascii_domain(host.substr(0, host.find(':'))).value_or("");
}

LinkQuestion askBeforeOpening(std::string_view address, const std::string& from) {
  const std::string where = linkDestination(address);
  if (schemeOf(address) == "mailto:") return {from + " links to an email to " + where + ".", "Write Email"};
  return {from + " links to " + where + ".", "Open in Browser"};
}

std::string mailDraft(std::string_view subject, std::string_view text) {
  return "mailto:?subject=" + encoded(subject, "%&#+=?") + "&body=" + encoded(text, "%&#+=?");
}

}  // namespace app
