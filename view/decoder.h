#pragma once
// Files and bytes into pictures, off the main thread.

#include <functional>
#include <string>

#include "view/style.h"

namespace view {

struct Decoded {
  Picture picture;    // null: not a picture, cut, or larger than 64 million pixels
  Size size;          // of `picture`, in pixels
  uint32_t mean = 0;  // colour, 0xRRGGBB
};

class Decoder {
 public:
  virtual ~Decoder() = default;
  // Decodes straight to a size that fits `most`, keeping proportions. Answers on the main thread, unless the function
  // returned has been called before.
  using Answer = std::function<void(Decoded)>;
  // `aspect`: width by height of the place that the picture will fill; 0: any. One that would lose much of itself there
  // stands whole in such a place, before its mean colour.
  virtual std::function<void()> file(const std::string& path, Size most, double aspect, Answer) = 0;
  virtual std::function<void()> bytes(std::string data, Size most, Answer) = 0;
};

// Answers at once with a picture without pixels; notes what was asked. A path or data in `broken` gives none.
class FakeDecoder : public Decoder {
 public:
  std::vector<std::string> asked;
  std::vector<std::string> broken;
  std::function<void()> file(const std::string& path, Size most, double aspect, Answer) override;
  std::function<void()> bytes(std::string data, Size most, Answer) override;
};

}  // namespace view
