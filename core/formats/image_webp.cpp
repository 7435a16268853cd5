/*
 * Unpacks a WebP held in memory through libwebp, or the first frame when it is animated. The
 * constructor takes the size of the picture from the whole file and then narrows the view to that
 * frame. The first next_row() decodes everything into one buffer, and the calls step through its
 * rows.
 */
#include <webp/decode.h>

#include <vector>

#include "core/formats/image.h"

namespace formats::image {
namespace {

std::uint32_t u24le(ByteView bytes, std::uint64_t at) { return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16; }

class WebP : public Image {
 public:
  explicit WebP(ByteView bytes) : frame_(bytes) {
    auto features = read_features();
    width = features.width, height = features.height;
    channels = features.has_alpha ? 4 : 3;
    if (features.has_animation) {
      find_first_frame(bytes);
      channels = 4;  // it may leave a part of the picture bare
    }
  }

  const std::uint8_t* next_row() override {
    const std::size_t row_size = std::size_t{width} * channels;
    if (pixels_.empty()) decode(row_size);
    return &pixels_[row_size * given_++];
  }

 private:
  // Describes what frame_ holds at the time: the whole file in the constructor, but just the frame
  // in decode() of an animation.
  WebPBitstreamFeatures read_features() const {
    WebPBitstreamFeatures features;
    check(WebPGetFeatures(data(), frame_.size(), &features));
    return features;
  }
  const std::uint8_t* data() const { return reinterpret_cast<const std::uint8_t*>(frame_.text().data()); }

  static void check(VP8StatusCode status) {
    // The order must follow the numbers of VP8StatusCode: status 3, a bitstream error, gives
    // "damaged WebP data".
    constexpr std::string_view messages[] = {"",
                                             "no memory",
                                             "invalid WebP parameter",
                                             "damaged WebP data",
                                             "unsupported WebP feature",
                                             "WebP decoding was suspended",
                                             "WebP decoding was stopped",
                                             "the WebP data ends early"};
    if (status != VP8_STATUS_OK) throw FormatError::image(messages[status]);
  }

  void find_first_frame(ByteView bytes) {
    constexpr int frame_header = 16;
    // The chunks start behind "RIFF", the file size and "WEBP".
    std::uint64_t at = 12;
    while (const auto size = bytes.u32le(at + 4)) {
      if (bytes.has(at, "ANMF")) {
        frame_ = bytes.from(at + 8).first(*size).from(frame_header);
        // Offsets are stored halved: a stored 5 means 10 pixels.
        left_ = 2 * u24le(bytes, at + 8), top_ = 2 * u24le(bytes, at + 11);
        return;
      }
      // Chunks are padded to an even size: one of 5 bytes takes 8 + 5 + 1 = 14.
      at += 8 + std::uint64_t{*size} + *size % 2;
    }
    throw FormatError::image("the WebP holds no picture");
  }

  void decode(std::size_t row_size) {
    const auto features = read_features();
    // Without this check a frame would run over the right edge into the next row, or past the
    // buffer. The sums have 64 bits so that they cannot wrap.
    if (std::uint64_t{left_} + features.width > width || std::uint64_t{top_} + features.height > height)
      throw FormatError::image("the WebP frame is larger than the picture");
    constexpr int lossless = 2;  // such a picture is unpacked as a whole beside ours
    most_memory.check(row_size * height + (features.format == lossless ? std::uint64_t{4} * width * height : 0));
    // The zeros written here are transparent in RGBA and stay where the frame does not reach.
    pixels_.resize(row_size * height);

    WebPDecoderConfig config;
    if (!WebPInitDecoderConfig(&config)) throw FormatError::image("unknown WebP library");
    // The frame is written straight into its place, with the row size of the whole picture as
    // stride. At width 100 with 4 channels, left 10 and top 2 start at 400 * 2 + 40 = 840.
    const std::size_t start = row_size * top_ + std::size_t{left_} * channels;
    config.output.colorspace = channels == 4 ? MODE_RGBA : MODE_RGB;
    config.output.is_external_memory = 1;
    config.output.u.RGBA = {&pixels_[start], static_cast<int>(row_size), pixels_.size() - start};
    check(WebPDecode(data(), frame_.size(), &config));
  }

  ByteView frame_;
  std::uint32_t left_ = 0, top_ = 0;
  std::size_t given_ = 0;
  std::vector<std::uint8_t> pixels_;
};

}  // namespace

std::unique_ptr<Image> open_webp(ByteView bytes) { return std::make_unique<WebP>(bytes); }

}  // namespace formats::image
