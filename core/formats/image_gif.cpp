/*
 * Decodes the first frame of a GIF through giflib and lays it on a transparent canvas of RGBA
 * rows. The constructor opens the data and reads up to the frame's description, picking up the
 * transparent colour on the way. A plain frame is then decoded one line per row, so rows must be
 * taken in order. An interlaced one is decoded whole at the first row, as its lines are stored out
 * of order.
 */
#include <gif_lib.h>

#include <cstring>
#include <vector>

#include "core/formats/image.h"

namespace formats::image {
namespace {

// The first frame, on a transparent ground.
class Gif : public Image {
 public:
  explicit Gif(ByteView bytes) : rest_(bytes) {
    int error = 0;
    // giflib reads through this callback, already while opening, and finds the object by its
    // address. The bytes given are cut off `rest_`; a short count tells giflib that the data has
    // ended.
    gif_.reset(DGifOpen(
        this,
        [](GifFileType* gif, GifByteType* to, int size) {
          auto& rest = static_cast<Gif*>(gif->UserData)->rest_;
          const auto part = rest.first(size).text();
          std::memcpy(to, part.data(), part.size());
          rest = rest.from(part.size());
          return static_cast<int>(part.size());
        },
        &error));
    if (!gif_) fail(error);
    find_frame();
    // Some files name no size or one that is too small.
    const auto& frame = gif_->Image;
    // The canvas always covers the frame, which keeps next_row's writes inside the row. A screen
    // width of 0 with a frame of 5 at left 2 gives 7.
    width = std::max({1, gif_->SWidth, frame.Left + frame.Width});
    height = std::max({1, gif_->SHeight, frame.Top + frame.Height});
    channels = 4;
  }

  const std::uint8_t* next_row() override {
    if (row_.empty()) {
      row_.resize(std::size_t{width} * 4);
      if (gif_->Image.Interlace) read_interlaced();
    }
    const auto& frame = gif_->Image;
    // Transparent pixels are skipped below, so what the previous row left must go first.
    std::ranges::fill(row_, 0);
    const std::int64_t line = std::int64_t{given_++} - frame.Top;
    // Rows above or below the frame stay transparent and take no line from the decoder.
    if (line < 0 || line >= frame.Height || frame.Width == 0) return row_.data();
    if (!frame.Interlace) read_line(0);
    const std::uint8_t* from = &lines_[frame.Interlace ? line * frame.Width : 0];
    const ColorMapObject* colours = frame.ColorMap ? frame.ColorMap : gif_->SColorMap;
    std::uint8_t* to = &row_[std::size_t{4} * frame.Left];
    for (int x = 0; x < frame.Width; ++x, to += 4) {
      if (from[x] == transparent_) continue;
      // A colour number outside the table gives opaque black, since the row was cleared.
      if (colours && from[x] < colours->ColorCount) {
        const auto& colour = colours->Colors[from[x]];
        to[0] = colour.Red, to[1] = colour.Green, to[2] = colour.Blue;
      }
      to[3] = 255;
    }
    return row_.data();
  }

 private:
  struct Close {
    void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
  };

  [[noreturn]] static void fail(int error) {
    const char* message = GifErrorString(error);
    throw FormatError::image(message ? message : "damaged GIF");
  }
  void check(int result) const {
    if (result != GIF_OK) fail(gif_->Error);
  }

  // Reads records up to the first picture. Each extension must be read to its last block before
  // the next record can be; a later graphics control replaces an earlier one.
  void find_frame() {
    for (GifRecordType record; check(DGifGetRecordType(gif_.get(), &record)), record != IMAGE_DESC_RECORD_TYPE;) {
      if (record == TERMINATE_RECORD_TYPE) throw FormatError::image("the GIF holds no picture");
      int code = 0;
      GifByteType* block = nullptr;
      check(DGifGetExtension(gif_.get(), &code, &block));
      for (GraphicsControlBlock control; block; check(DGifGetExtensionNext(gif_.get(), &block)))
        if (code == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
          transparent_ = control.TransparentColor;
    }
    check(DGifGetImageDesc(gif_.get()));
  }

  void read_line(std::size_t line) {
    // Checked at each line, because an interlaced frame is decoded whole within one call.
    core::check(stop);
    const int size = gif_->Image.Width;
    if (lines_.empty()) lines_.resize(size);
    check(DGifGetLine(gif_.get(), &lines_[line * size], size));
  }

  void read_interlaced() {
    const int height = gif_->Image.Height;
    lines_.resize(std::size_t{static_cast<unsigned>(gif_->Image.Width)} * height);
    if (lines_.empty()) return;
    constexpr struct {
      int start, step;
    } passes[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    // With 10 lines the passes bring 0 and 8, then 4, then 2 and 6, then 1, 3, 5, 7 and 9. Each
    // goes straight to its final place.
    for (const auto [start, step] : passes)
      for (int line = start; line < height; line += step) read_line(line);
  }

  ByteView rest_;
  std::unique_ptr<GifFileType, Close> gif_;
  int transparent_ = NO_TRANSPARENT_COLOR;
  std::uint32_t given_ = 0;
  std::vector<std::uint8_t> row_, lines_;  // lines hold colour numbers: one, or all of an interlaced frame
};

}  // namespace

std::unique_ptr<Image> open_gif(ByteView bytes) { return std::make_unique<Gif>(bytes); }

}  // namespace formats::image
