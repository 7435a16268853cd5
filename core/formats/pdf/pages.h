#pragma once
#include <vector>

#include "core/formats/bytes.h"
#include "core/model/reader/open_book.h"

namespace formats::pdf {

// Each page with its links. Of a damaged file those that can be found.
std::vector<model::PdfPage> read_pages(ByteView file);

}  // namespace formats::pdf
