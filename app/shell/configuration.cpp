/*
 * Names the folder for the program's data, and checks the service's two addresses before anything
 * uses them.
 */
#include "app/shell/configuration.h"

#include <QStandardPaths>

#include "core/base/log.h"
#include "core/net/url.h"

namespace shell {

std::filesystem::path data_folder() {
  return std::filesystem::path(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation).toStdString()) /
         "Quarrendel";
}

// Of "  ab " it takes two characters, from 2 to 3. A text of blanks alone has no first one and
// gives an empty text, where `substr` would throw.
static std::string trimmed(const std::string& text) {
  const std::size_t first = text.find_first_not_of(" \t");
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

service::Configuration checked(service::Configuration configuration) {
  for (std::string* address : {&configuration.api_base, &configuration.issuer}) {
    *address = trimmed(*address);
    const auto url = net::Url::parse(*address);
    // An address that can't be parsed counts as not https. Where https isn't required, any address
    // passes, though trimmed.
    if (!configuration.requires_https || (url && url->scheme == "https")) continue;
    core::log(core::Level::error, "app", "misconfigured: QVLAPIBase/QVLOIDCIssuer missing or not https",
              {{"category", "startup"}});
    throw core::Failure(core::ErrorCategory::invalid_input,
                        "Quarrendel is misconfigured: this build needs https QVLAPIBase and QVLOIDCIssuer.");
  }
  return configuration;
}

}  // namespace shell
