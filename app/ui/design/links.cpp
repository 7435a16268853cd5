#include "app/ui/design/links.h"

#include "core/base/text.h"

namespace app {

std::optional<std::string> webLink(std::string_view address) {
  const std::string trimmed(core::trim(address));
  const std::string scheme = core::lower(trimmed.substr(0, trimmed.find(':')));
  if ((scheme != "http" && scheme != "https") || linkDestination(trimmed).empty()) return {};
  return trimmed;
}

std::optional<std::string> bookLink(std::string_view address) { return webLink(address); }

std::string linkDestination(std::string_view address) {
  const std::size_t start = address.find("://");
  if (start == std::string_view::npos) return {};
  std::string_view host = address.substr(start + 3);
  host = host.substr(0, host.find_first_of("/?#\\"));
  if (const std::size_t user = host.rfind('@'); user != std::string_view::npos) host.remove_prefix(user + 1);
  return std::string(host.starts_with('[') ? host.substr(0, host.find(']') + 1) : host.substr(0, host.find(':')));
}

LinkQuestion askBeforeOpening(std::string_view address) {
  return {"This book links to " + linkDestination(address) + ".", "Open in Browser"};
}

}  // namespace app
