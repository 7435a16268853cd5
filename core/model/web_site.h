#pragma once
#include <string>

namespace model {

// Of the service, where readers find its pages. A build may name another.
extern const char web_site[];

std::string web_page(const std::string& path);

}  // namespace model
