/*
 * Picks the conversion for a pair of formats without running it; a pair not listed, such as EPUB
 * to EPUB, gives null.
 */
#include "core/convert/pipeline.h"

#include "core/convert/azw3.h"
#include "core/convert/kepub.h"
#include "core/convert/reading_epub.h"

namespace convert {

Converter find(const model::BookFormat& from, const model::BookFormat& to) {
  using enum model::BookFormat::Kind;
  if (from == epub && to == kepub) return to_kepub;
  if (from == epub && to == azw3) return to_azw3;
  if ((from == mobi || from == azw3) && to == epub) return to_reading_epub;
  return nullptr;
}

}  // namespace convert
