#pragma once
#include <string>

namespace model {

// Of the service, where readers find its pages. A build may name another.
#ifndef QVL_WEB_SITE
#define QVL_WEB_SITE "quarrendel.example"
#endif
inline constexpr char web_site[] = QVL_WEB_SITE;

inline std::string web_page(const std::string& path) { return std::string("https://") + web_site + path; }

}  // namespace model
