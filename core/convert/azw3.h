#pragma once
#include "core/convert/pipeline.h"

namespace convert {

// EPUB for Kindle readers.
Converted to_azw3(ByteView book, const Progress& progress, const core::Stop& stop);

}  // namespace convert
