// A cover made small, beside decoding it alone.
#include "core/formats/thumbnail.h"

#include "bench/bench.h"
#include "core/formats/image.h"

int main() {
  constexpr int width = 3000, height = 4500;
  formats::image::JpegWriter writer(width, height, 90);
  std::vector<std::uint8_t> row(width * 3);
  std::uint32_t noise = 1;
  for (int y = 0; y < height; ++y) {
    for (int i = 0; i < width * 3; ++i) {
      // Wraps around at 32 bits, as unsigned numbers may. Only the top four bits are used, 0 to
      // 15, so a sample is at most 199 + 15 = 214 and fits into a byte.
      noise = noise * 1'664'525 + 1'013'904'223;
      row[i] = static_cast<std::uint8_t>((i / 12 + y / 5) % 200 + (noise >> 28));
    }
    writer.add_row(row.data());
  }
  const std::string cover = writer.finish();

  const auto decoding = [&] {
    const auto image = formats::image::open_jpeg(cover);
    // Row by row, so the baseline never holds the whole picture either.
    for (int y = 0; y < height; ++y) bench::keep(image->next_row());
  };
  const auto ours = [&] { bench::keep(formats::thumbnail::generate(cover, {330, 470, 80})); };
  bench::report("thumbnail of 3000 x 4500", ours, decoding, 1.3);
}
