#pragma once
#include <optional>
#include <string_view>

#include "core/formats/bytes.h"
#include "core/model/library/format.h"

namespace formats {

// What a book file is, by its first bytes: epub, mobi, kfx, pdf, cbz, topaz, fb2, cbr or djvu. Cheap enough for every
// file of a device's listing. A ZIP archive that is no EPUB counts as a comic, and some EPUBs are known only by the
// directory at their end: give the whole file where it is at hand. MOBI and AZW3 are told apart by `mobi::read`.
std::optional<model::BookFormat> sniff_format(ByteView file);

// Whether an archive entry may serve as a path below a folder: not empty, not absolute, no drive, no ".." and no NUL.
bool is_safe_entry_name(std::string_view name);

}  // namespace formats
