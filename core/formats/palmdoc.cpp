/*
 * Packs and unpacks text made of literal bytes, short runs, blanks joined to the next character,
 * and back-references. compress() asks Places for the longest earlier match at its position,
 * writes one code, and only then adds the positions it has covered. unpack() reads the codes back
 * for both decompress functions, which differ in what they do with damage: one passes the error
 * on, the other keeps the text read so far.
 */
#include "core/formats/palmdoc.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "core/formats/error.h"

namespace formats::palmdoc {
namespace {

// A back-reference has eleven bits for the distance and three for the length, so lengths 3 to 10
// are stored as 0 to 7.
constexpr std::uint64_t farthest = 2047, shortest = 3, longest = 10;
// Bounds the time spent on repetitive text; a longer match further down the chain may be missed.
constexpr int most_candidates = 48;

// Where each three bytes of the text stood before, the nearest place first.
class Places {
 public:
  // `before_` starts uninitialized. That holds because add() writes a position's entry before
  // `latest_` points to it.
  explicit Places(std::string_view text)
      : text_(text), before_(std::make_unique_for_overwrite<std::uint32_t[]>(text.size())) {
    latest_.fill(none);
  }

  struct Match {
    std::uint64_t distance = 0, length = 0;
  };
  Match longest_match(std::uint64_t at) const {
    Match best;
    if (at + shortest > text_.size()) return best;
    const std::uint64_t most = std::min(text_.size() - at, longest);
    std::uint32_t place = latest_[hash(at)];
    // Places get farther away along the chain, so the first one beyond `farthest` ends the search.
    for (int tried = 0; tried < most_candidates && place != none && at - place <= farthest; ++tried) {
      std::uint64_t length = 0;
      // A place can only win if it also matches at `best.length`, so that byte is compared first.
      // It is within the text, since the loop ends once `best.length` reaches `most`.
      if (text_[place + best.length] == text_[at + best.length])
        while (length < most && text_[place + length] == text_[at + length]) ++length;
      if (length > best.length) best = {at - place, length};
      if (best.length == most) break;
      place = before_[place];
    }
    return best;
  }

  void add(std::uint64_t begin, std::uint64_t end) {
    // The last two positions have no three bytes to hash: in a text of 10 bytes, positions 0 to 7
    // are added.
    for (end = std::min(end, text_.size() < shortest ? 0 : text_.size() - shortest + 1); begin < end; ++begin) {
      std::uint32_t& latest = latest_[hash(begin)];
      before_[begin] = latest;
      latest = begin;
    }
  }

 private:
  static constexpr std::uint32_t none = 0xFFFFFFFF;

  std::uint32_t hash(std::uint64_t at) const {
    const auto byte = [&](std::uint64_t i) -> std::uint32_t { return static_cast<std::uint8_t>(text_[at + i]); };
    // The shift by 20 leaves 12 bits, an index into the 4096 slots. Different bytes may share a
    // slot, which is why longest_match() compares the text itself.
    return (byte(0) << 16 | byte(1) << 8 | byte(2)) * 0x9E3779B1u >> 20;
  }

  std::string_view text_;
  std::array<std::uint32_t, 4096> latest_;
  std::unique_ptr<std::uint32_t[]> before_;
};

// unpack() would take these bytes for codes. Zero and 9 to 0x7F stand for themselves.
bool needs_run(std::uint8_t byte) { return byte >= 0x80 || (byte >= 1 && byte <= 8); }
bool pairs_with_blank(std::uint8_t byte) { return byte >= 0x40 && byte < 0x80; }

// Also when it throws, the first `size` bytes of `text` are what it has read.
void unpack(ByteView record, std::uint64_t most, std::string& text, std::uint64_t& size) {
  const Limit largest{"PalmDOC record size", most};
  const std::string_view bytes = record.text();
  // Sized once, so the pointers that add() gives out stay valid. The callers cut the text to
  // `size`.
  text.resize(std::min(5 * record.size(), most));  // two bytes stand for ten at the most
  const auto add = [&](std::uint64_t count) {      // gives their place
    largest.check(size + count);
    return text.data() + std::exchange(size, size + count);
  };
  for (std::uint64_t at = 0; at < bytes.size();) {
    const std::uint8_t byte = bytes[at++];
    if (byte >= 1 && byte <= 8) {
      const std::string_view run = bytes.substr(at, byte);
      // What there is of a cut-off run is copied before the throw, so that decompress_start()
      // keeps it.
      std::ranges::copy(run, add(run.size()));
      if (run.size() < byte) throw FormatError::truncated("PalmDOC literal run");
      at += byte;
    } else if (byte < 0x80) {
      *add(1) = static_cast<char>(byte);
    } else if (byte >= 0xC0) {
      char* const to = add(2);
      to[0] = ' ';
      to[1] = static_cast<char>(byte & 0x7F);
    } else {
      if (at == bytes.size()) throw FormatError::truncated("PalmDOC back-reference");
      // The bytes 0x80 0x19 give distance 3 and length 4: after "abc" they add "abca".
      const unsigned pair = byte << 8 | static_cast<std::uint8_t>(bytes[at++]);
      const std::uint64_t distance = pair >> 3 & farthest, length = (pair & 7) + shortest;
      if (distance == 0 || distance > size) {
        throw FormatError::malformed("PalmDOC record", "back-reference distance " + std::to_string(distance) +
                                                           " at output " + std::to_string(size));
      }
      // One byte at a time: the source may run into what is being written.
      char* const to = add(length);
      const char* const from = to - distance;
      for (std::uint64_t i = 0; i < length; ++i) to[i] = from[i];
    }
  }
}

}  // namespace

std::string decompress(ByteView record, std::uint64_t most) {
  std::string text;
  std::uint64_t size = 0;
  unpack(record, most, text, size);
  text.resize(size);
  return text;
}

std::string decompress_start(ByteView record) {
  std::string text;
  std::uint64_t size = 0;
  try {
    unpack(record, UINT64_MAX, text, size);
  } catch (const FormatError&) {
    // What stands before the fault is sound.
  }
  text.resize(size);
  return text;
}

std::string compress(ByteView source) {
  const std::string_view text = source.text();
  Places places(text);
  std::string packed;
  packed.reserve(text.size());
  for (std::uint64_t at = 0, end = 0; at < text.size(); at = end) {
    const std::uint8_t byte = text[at];
    if (const auto match = places.longest_match(at); match.length >= shortest) {
      append_u16be(packed, 0x8000 | match.distance << 3 | (match.length - shortest));
      end = at + match.length;
    } else if (byte == ' ' && at + 1 < text.size() && pairs_with_blank(text[at + 1])) {
      // A blank and "a" (0x61) become the one byte 0xE1.
      packed += static_cast<char>(text[at + 1] | 0x80);
      end = at + 2;
    } else if (!needs_run(byte)) {
      packed += text[at];
      end = at + 1;
    } else {
      // A run ends after eight bytes, the highest count that unpack() reads as one, or before a
      // byte that can stand alone.
      for (end = at + 1; end < text.size() && end - at < 8 && needs_run(text[end]);) ++end;
      packed += static_cast<char>(end - at);
      packed += text.substr(at, end - at);
    }
    places.add(at, end);
  }
  return packed;
}

}  // namespace formats::palmdoc
