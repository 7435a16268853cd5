#pragma once
#include "core/convert/pipeline.h"

namespace convert {

// MOBI and AZW3, told apart by their content, into an EPUB that our reader shows.
Converted to_reading_epub(ByteView book, const Progress& progress, const core::Stop& stop);

}  // namespace convert
