/*
 * Computes JPEG pictures pixel by pixel. The text given is hashed with BLAKE3, and single bytes of
 * the digest choose colours, places and sizes, so nothing is random or stored. Each picture hands
 * a function from a point to a colour to one shared loop, which encodes row by row. Shapes are
 * given as a distance to their edge, which the blending turns into cover.
 */
#include "local/sample/pictures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "core/base/digest.h"
#include "core/formats/image.h"

namespace local::sample {
namespace {

using Colour = std::array<double, 3>;

constexpr Colour cloths[] = {{32, 66, 92},  {122, 44, 40}, {44, 84, 68},  {84, 52, 92},
                             {156, 96, 36}, {40, 44, 56},  {28, 96, 104}, {132, 60, 80}};
constexpr Colour paper{242, 232, 210}, gold{222, 178, 96};

Colour mixed(Colour below, const Colour& above, double share) {
  for (std::size_t i = 0; i < 3; ++i) below[i] += (above[i] - below[i]) * share;
  return below;
}

// `inside` is how far the pixel lies within the shape, so that edges are soft.
Colour over(const Colour& below, const Colour& above, double inside) {
  // A pixel on the edge itself, at 0, is blended half and half; from 0.5 inside it is covered, and
  // from 0.5 outside untouched.
  return mixed(below, above, std::clamp(inside + 0.5, 0.0, 1.0));
}

template <class Paint>
std::string draw(std::uint32_t width, std::uint32_t height, const Paint& paint) {
  formats::image::JpegWriter picture(width, height, 85);
  std::vector<std::uint8_t> row(std::size_t{width} * 3);
  for (std::uint32_t y = 0; y < height; ++y) {
    // The copy turns doubles into bytes and cuts off fractions, so colours must stay within 0 to
    // 255.
    for (std::uint32_t x = 0; x < width; ++x) std::ranges::copy(paint(x, y), &row[std::size_t{x} * 3]);
    picture.add_row(row.data());
  }
  return picture.finish();
}

}  // namespace

// A sun over three ranges of hills.
std::string cover(std::string_view title) {
  constexpr std::uint32_t width = 400, ranges = 3;
  const core::Digest seed = core::blake3(title);
  const Colour cloth = cloths[seed[0] % std::size(cloths)];
  std::vector<std::array<double, ranges>> ridges(width);
  for (std::uint32_t x = 0; x < width; ++x)
    for (std::uint32_t i = 0; i < ranges; ++i)
      ridges[x][i] = 340 + 75 * i + (14 + seed[4 + i] % 24) * std::sin(x / (45.0 + seed[7 + i] % 60) + seed[10 + i]);
  const double sun_x = 110 + seed[1] % 180, sun_y = 130 + seed[2] % 130, radius = 44 + seed[3] % 40;
  // `y` comes as a double, since y / 700 would be 0 in whole numbers, while `x` stays whole to
  // index the ridges.
  return draw(width, 600, [&](std::uint32_t x, double y) {
    Colour colour = over(mixed(cloth, paper, 0.2 + y / 700), seed[13] % 2 ? gold : paper,
                         radius - std::hypot(x - sun_x, y - sun_y));
    // From the farthest range to the nearest, each painted over the last. The paper's share falls
    // from 0.36 to 0.18 to 0, so the nearest is plain cloth.
    for (std::uint32_t i = 0; i < ranges; ++i)
      if (y > ridges[x][i] - 1) colour = over(colour, mixed(cloth, paper, 0.36 - 0.18 * i), y - ridges[x][i]);
    return colour;
  });
}

std::string portrait(std::string_view name) {
  const core::Digest seed = core::blake3(name);
  const Colour cloth = cloths[seed[4] % std::size(cloths)],
               ground = mixed(paper, cloths[seed[1] % std::size(cloths)], 0.4);
  return draw(320, 320, [&](double x, double y) {
    // An ellipse 58 wide and about 70 high from its centre, and a flatter one centred on the lower
    // edge. The larger distance joins the two.
    const double head = 58 - std::hypot(x - 160, (y - 130) / 1.2),
                 shoulders = 125 - std::hypot(x - 160, (y - 320) * 1.15);
    return over(ground, cloth, std::max(head, shoulders));
  });
}

}  // namespace local::sample
