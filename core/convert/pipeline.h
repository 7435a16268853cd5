#pragma once
#include <functional>
#include <string>
#include <vector>

#include "core/base/stop.h"
#include "core/formats/bytes.h"
#include "core/formats/error.h"
#include "core/model/library/format.h"

namespace convert {

using formats::ByteView;

using Progress = std::function<void(float)>;  // 0 to 1; called on the converter's thread, before each page and picture

constexpr formats::Limit document_size{"content document size", 268'435'456};  // of a page or picture, read or made

struct LeftOut {
  std::string path, reason;
};

struct Converted {
  std::string bytes;
  std::vector<LeftOut> left_out;
};

// All converters throw ConvertError, or Cancelled soon after they are stopped. The same book always gives the same
// bytes.
using Converter = Converted (*)(ByteView book, const Progress& progress, const core::Stop& stop);

// The converter for exactly this pair, or null.
Converter find(const model::BookFormat& from, const model::BookFormat& to);

}  // namespace convert
