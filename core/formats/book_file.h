#pragma once
#include <optional>
#include <variant>

#include "core/formats/bytes.h"
#include "core/formats/cbz.h"
#include "core/formats/cover.h"
#include "core/formats/epub.h"
#include "core/formats/kfx.h"
#include "core/formats/mobi.h"
#include "core/formats/pdf/metadata.h"
#include "core/model/library/book.h"

// A whole book file of any format that we read; others end in "unsupported format".
namespace formats {

struct BookInfo {
  model::BookMetadata metadata;
  std::variant<epub::Details, mobi::Details, kfx::Details, pdf::Details, cbz::Details> details;
  model::BookFormat format;
};

BookInfo read_metadata(ByteView file);
std::optional<CoverImage> extract_cover(ByteView file);

}  // namespace formats
