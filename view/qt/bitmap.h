#pragma once
// What a Picture holds.

#include <QImage>

#include "view/style.h"

namespace view {

struct Bitmap {
  QImage image;  // ARGB32_Premultiplied or RGB32
};

inline Picture pictureOf(QImage image) {
  if (image.isNull()) return {};
  return std::make_shared<const Bitmap>(Bitmap{std::move(image)});
}

}  // namespace view
