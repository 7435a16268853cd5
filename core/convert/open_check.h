#pragma once
#include "core/convert/error.h"
#include "core/convert/publication.h"
#include "core/formats/zip.h"

namespace convert {

// What the reader needs of an EPUB before it shows a page. Throws ConvertError for a book that cannot be opened.
Publication open_check(const formats::ZipArchive& archive);

}  // namespace convert
