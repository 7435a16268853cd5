#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/model/reader/publication.h"

// The table of contents, from the document at `path` inside the book. A damaged one gives what comes before the damage.
// The entries name no page of the spine yet.
namespace convert::toc {

std::vector<model::TocEntry> from_nav(std::string text, std::string_view path);
std::vector<model::TocEntry> from_ncx(std::string text, std::string_view path);

}  // namespace convert::toc
