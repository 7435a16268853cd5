/*
 * Puts https and the host before a path, which must begin with a slash.
 */
#include "core/model/web_site.h"

namespace model {

#ifndef QVL_WEB_SITE
#define QVL_WEB_SITE "quarrendel.example"
#endif
const char web_site[] = QVL_WEB_SITE;

std::string web_page(const std::string& path) { return std::string("https://") + web_site + path; }

}  // namespace model
