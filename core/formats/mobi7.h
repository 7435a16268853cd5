#pragma once
#include <string>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/kf8/read.h"

// The text of a MOBI 7 book: one long HTML document.
namespace formats::mobi7 {

struct Content {
  std::string text;  // in the book's encoding: link targets are offsets into these bytes
  bool utf8 = false;
  std::vector<kf8::TocItem> toc;
  std::vector<std::string> images;
};

Content read_content(ByteView file, const core::Stop& stop);
std::string decode(ByteView text, bool utf8);

}  // namespace formats::mobi7
