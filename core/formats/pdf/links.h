#pragma once
#include <vector>

#include "core/formats/bytes.h"
#include "core/model/reader.h"

namespace formats::pdf {

// The links of each page. Of a damaged file those that can be found.
std::vector<std::vector<model::PageLink>> read_links(ByteView file);

}  // namespace formats::pdf
