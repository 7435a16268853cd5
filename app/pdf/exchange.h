#pragma once
// What the program that draws and reads PDF pages is asked through its standard input, a socket, and how it answers.
// Numbers are those of this computer.
#include <cstddef>
#include <cstdint>

namespace pdf {

struct Question {
  enum Kind : std::uint32_t {
    sizes,    // of all pages, as `PageSize`; none: the file can't be opened
    picture,  // into the shared memory, which is file 3: 4 bytes a pixel, blue first
    text      // its size in bytes, a `std::uint32_t`; the text, UTF-8; a `Letter` for each that takes room
  } kind;
  std::uint32_t page, width, height;
};

constexpr std::uint32_t longest_side = 32'000, most_pixels = 8192 * 8192;  // of a picture
constexpr std::size_t shared_bytes = std::size_t(4) * most_pixels;

// Its length, a `std::uint32_t`, precedes each answer. In place of one:
constexpr std::uint32_t too_costly = 0xFFFFFFFF;  // the last word of a process that a page ends

struct PageSize {
  float width, height;  // in points
};
struct Letter {
  std::uint32_t start, end;        // in the text, in UTF-16 units
  float left, top, width, height;  // in points from the upper left corner of the page as it is shown
};

}  // namespace pdf
