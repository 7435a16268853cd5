/*
 * Reads and writes JPEG through libjpeg. Calls that can fail run inside a Guard, which turns the
 * library's error callbacks into FormatError. Reading checks the number of scans and the header at
 * once, but starts decompression only at the first row. Writing collects the output in a growing
 * buffer, and finish() takes the result from there and moves the frame's header forward.
 */
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <vector>

#include <jerror.h>
#include <jpeglib.h>

#include "core/formats/image.h"

namespace formats::image {
namespace {

// Each scan of a progressive picture costs time by the picture's size, however short it is.
constexpr Limit most_scans{too_large, 100};

// Finds the scans as the decoder will, before it takes any memory.
std::uint64_t count_scans(ByteView bytes) {
  std::uint64_t scans = 0;
  for (std::uint64_t at = 2; at + 1 < bytes.size();) {
    // Looks for the next marker; any number of 0xFF bytes may stand before its code.
    at = std::min(bytes.text().find('\xFF', at), bytes.text().size());
    while (bytes[at] == 0xFF) ++at;
    const int marker = bytes[at++];
    if (marker == 0xD9) break;                                          // the end
    if (marker < 0xC0 || (marker >= 0xD0 && marker <= 0xD7)) continue;  // inside a scan's data
    if (marker == 0xDA) ++scans;
    // The length counts its own two bytes, so this lands behind the segment. After a scan's header
    // the search goes on through its data.
    at += bytes.u16be(at).value_or(0);
  }
  return scans;
}

struct Errors : jpeg_error_mgr {
  Guard guard;

  Errors() {
    jpeg_std_error(this);
    // libjpeg's own handler would end the process, and this one must not return either, hence the
    // jump through the guard.
    error_exit = [](j_common_ptr codec) { fail(codec); };
    emit_message = [](j_common_ptr codec, int level) {
      const int code = codec->err->msg_code;
      // Only these two warnings, data cut short by a marker and a bad Huffman code, count as
      // damage. Other messages are dropped and decoding goes on.
      if (level < 0 && (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE)) fail(codec);
    };
  }

 private:
  [[noreturn]] static void fail(j_common_ptr codec) {
    char message[JMSG_LENGTH_MAX];
    codec->err->format_message(codec, message);
    const int code = codec->err->msg_code;
    // The message is copied into the guard before the jump leaves this stack frame. Running out of
    // memory counts as an exceeded limit, the rest as a damaged image.
    static_cast<Errors*>(codec->err)->guard.fail(message, code == JERR_NO_BACKING_STORE || code == JERR_OUT_OF_MEMORY);
  }
};

class Jpeg : public Image {
 public:
  explicit Jpeg(ByteView bytes) {
    most_scans.check(count_scans(bytes));
    // Must be set before the codec is created, since creation already reports its errors there.
    codec_.err = &errors_;
    try {
      errors_.guard.run([&] {
        jpeg_create_decompress(&codec_);
        codec_.mem->max_memory_to_use = most_memory.most;
        jpeg_mem_src(&codec_, reinterpret_cast<const unsigned char*>(bytes.text().data()), bytes.size());
        jpeg_read_header(&codec_, TRUE);
      });
    } catch (const FormatError&) {
      // The destructor does not run when the constructor throws, so the codec is released here.
      jpeg_destroy_decompress(&codec_);
      throw;
    }
    width = codec_.image_width, height = codec_.image_height;
    channels = codec_.jpeg_color_space == JCS_GRAYSCALE ? 1 : 3;
    is_for_print = codec_.num_components == 4;
    // Files with Adobe's marker store four-colour samples inverted, as light instead of ink.
    counts_ink = !codec_.saw_Adobe_marker;
    codec_.out_color_space = is_for_print ? JCS_CMYK : channels == 1 ? JCS_GRAYSCALE : JCS_RGB;
  }
  ~Jpeg() override { jpeg_destroy_decompress(&codec_); }

  const std::uint8_t* next_row() override {
    if (row_.empty()) {
      // Comes before the resize, because output_components is known only once decompression has
      // started. It is 4 for print pictures, though the finished row uses 3.
      start();
      row_.resize(std::size_t{width} * codec_.output_components);
    }
    JSAMPROW row = row_.data();
    errors_.guard.run([&] { jpeg_read_scanlines(&codec_, &row, 1); });
    if (is_for_print) make_rgb();
    return row_.data();
  }

 private:
  // Reads all scans of a progressive picture.
  void start() try {
    codec_.client_data = this;
    codec_.progress = &progress_;
    progress_.progress_monitor = [](j_common_ptr codec) {
      auto& self = *static_cast<Jpeg*>(codec->client_data);
      // A stop has to leave libjpeg the same way as an error does.
      if (self.stop.stop_requested()) self.errors_.guard.fail("stopped");
    };
    errors_.guard.run([&] { jpeg_start_decompress(&codec_); });
    codec_.progress = nullptr;
  } catch (const FormatError&) {
    // The stop comes first, so that it is not reported as a damaged image.
    core::check(stop);
    throw;
  }

  // Works in place: three bytes are written for four read, so writing never overtakes reading.
  // With ink counted, cyan 55 and black 127 turn into light 200 and 128, and red becomes 200 * 128
  // / 255 = 100.
  void make_rgb() {
    const int inverted = counts_ink ? 255 : 0;
    const std::uint8_t* from = row_.data();
    std::uint8_t* to = row_.data();
    for (std::uint32_t x = 0; x < width; ++x, from += 4) {
      const int light = from[3] ^ inverted;
      for (int channel = 0; channel < 3; ++channel)
        *to++ = static_cast<std::uint8_t>((from[channel] ^ inverted) * light / 255);
    }
  }

  Errors errors_;
  jpeg_progress_mgr progress_{};
  jpeg_decompress_struct codec_{};
  std::vector<std::uint8_t> row_;
};

}  // namespace

std::unique_ptr<Image> open_jpeg(ByteView bytes) { return std::make_unique<Jpeg>(bytes); }

struct JpegWriter::State : jpeg_destination_mgr {
  Errors errors;
  jpeg_compress_struct codec{};
  JOCTET* bytes = nullptr;
  std::size_t size = 0;

  State() : jpeg_destination_mgr{} {
    init_destination = [](j_compress_ptr codec) { static_cast<State*>(codec->dest)->grow(); };
    empty_output_buffer = [](j_compress_ptr codec) -> boolean {
      static_cast<State*>(codec->dest)->grow();
      return TRUE;
    };
    term_destination = [](j_compress_ptr) {};
  }
  ~State() {
    jpeg_destroy_compress(&codec);
    std::free(bytes);
  }

 private:
  // Doubles the buffer from 65,536 bytes on: 131,072, then 262,144. libjpeg calls for more only
  // when all of it is full, so writing resumes at the old size. If realloc fails, the old block
  // remains for the destructor to free.
  void grow() {
    const std::size_t more = std::max<std::size_t>(size, 65'536);
    auto* grown = static_cast<JOCTET*>(std::realloc(bytes, size + more));
    if (grown == nullptr) errors.guard.fail("no memory", true);
    bytes = grown;
    next_output_byte = bytes + size, free_in_buffer = more;
    size += more;
  }
};

JpegWriter::JpegWriter(std::uint32_t width, std::uint32_t height, int quality) : state_(std::make_unique<State>()) {
  auto& codec = state_->codec;
  codec.err = &state_->errors;
  state_->errors.guard.run([&] {
    jpeg_create_compress(&codec);
    // Creating the codec clears its fields, so the destination can only be set afterwards.
    codec.dest = state_.get();
    codec.image_width = width, codec.image_height = height;
    codec.input_components = 3;
    codec.in_color_space = JCS_RGB;
    // The defaults depend on the colour space above and would overwrite the settings below.
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, quality, TRUE);
    codec.JFIF_minor_version = 2;
    // Colour is stored at full resolution, as is brightness.
    for (int i = 0; i < 3; ++i) codec.comp_info[i].h_samp_factor = codec.comp_info[i].v_samp_factor = 1;
    jpeg_start_compress(&codec, TRUE);
  });
}

JpegWriter::~JpegWriter() = default;

void JpegWriter::add_row(const std::uint8_t* rgb) {
  auto* row = const_cast<std::uint8_t*>(rgb);
  state_->errors.guard.run([&] { jpeg_write_scanlines(&state_->codec, &row, 1); });
}

std::string JpegWriter::finish() {
  // All `height` rows must have been added, or libjpeg reports an error here.
  state_->errors.guard.run([&] { jpeg_finish_compress(&state_->codec); });
  std::string jpeg(reinterpret_cast<const char*>(state_->bytes), state_->size - state_->free_in_buffer);
  // The frame's header comes before the two quantisation tables.
  constexpr int tables = 2 + 18, frame = tables + 2 * 69, scan = frame + 19;
  // Swaps bytes 20 to 157, two tables of 69 bytes, with the 19 bytes of the frame's header behind
  // them. The offsets hold only for the constructor's settings: a JFIF header, three components
  // and tables with one byte an entry, which the TRUE for jpeg_set_quality ensures.
  std::rotate(jpeg.begin() + tables, jpeg.begin() + frame, jpeg.begin() + scan);
  return jpeg;
}

}  // namespace formats::image
