#pragma once
#include "core/convert/pipeline.h"

namespace convert {

// EPUB for Kobo readers, with every sentence marked. The result is still an EPUB.
Converted to_kepub(ByteView book, const Progress& progress, const core::Stop& stop);

}  // namespace convert
