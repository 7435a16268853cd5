#pragma once
#include "core/formats/zip.h"

namespace convert {

// Throws ConvertError when the book is protected. To be asked before anything else of the book is read.
void check_protection(const formats::ZipArchive& archive);

bool epub_drm(formats::ByteView file);  // never fails

}  // namespace convert
