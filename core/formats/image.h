#pragma once
#include <algorithm>
#include <csetjmp>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/stop.h"
#include "core/formats/bytes.h"
#include "core/formats/error.h"

// The decoders and the encoder behind thumbnails.
namespace formats::image {

constexpr std::string_view too_large = "image dimensions or allocation";
constexpr Limit most_memory{too_large, 536'870'912};

// A picture whose header was read. Its pixels are decoded as the rows are asked for, so most pictures are never in
// memory as a whole.
class Image {
 public:
  virtual ~Image() = default;

  std::uint32_t width = 0, height = 0;
  int channels = 3;                               // 1 grey, 2 grey and alpha, 3 RGB, 4 RGBA
  int sample_bytes = 1;                           // in the file; rows always have one byte a sample
  bool is_for_print = false, counts_ink = false;  // its numbers say how much ink there is, else how little
  core::Stop stop;                                // for those that decode the whole picture before its first row

  virtual const std::uint8_t* next_row() = 0;  // from the top; good until the next call
};

// They read the header and throw FormatError when it is damaged. The bytes must outlive the picture.
std::unique_ptr<Image> open_jpeg(ByteView bytes);
std::unique_ptr<Image> open_png(ByteView bytes);
std::unique_ptr<Image> open_gif(ByteView bytes);
std::unique_ptr<Image> open_webp(ByteView bytes);
std::unique_ptr<Image> open_bmp(ByteView bytes);

class JpegWriter {
 public:
  JpegWriter(std::uint32_t width, std::uint32_t height, int quality);
  ~JpegWriter();

  void add_row(const std::uint8_t* rgb);
  std::string finish();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Calls of C libraries whose error handlers may not return. What runs inside must not own anything.
class Guard {
 public:
  template <class F>
  void run(F call) {
    if (setjmp(place_) != 0)
      throw is_too_large_ ? FormatError::limit_exceeded(too_large) : FormatError::image(message_);
    call();
  }

  [[noreturn]] void fail(std::string_view message, bool is_too_large = false) {
    message_[message.copy(message_, sizeof message_ - 1)] = '\0';
    is_too_large_ = is_too_large;
    std::longjmp(place_, 1);
  }

 private:
  std::jmp_buf place_;
  char message_[200] = "";
  bool is_too_large_ = false;
};

}  // namespace formats::image
