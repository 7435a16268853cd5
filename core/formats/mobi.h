#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/cover.h"
#include "core/model/library/book.h"

// MOBI 7, AZW3 (KF8) and files that hold both.
namespace formats::mobi {

constexpr std::uint32_t none = 0xFFFFFFFF;  // of record numbers and offsets
constexpr std::uint32_t utf8 = 65001;       // text encoding; every other value reads as Windows-1252
constexpr std::uint16_t huff_cdic = 17480;  // a compression that we do not read

// The types of the records that hold a book's metadata.
namespace exth {
enum Type : std::uint32_t {
  author = 100,
  publisher = 101,
  description = 103,
  isbn = 104,
  subject = 105,
  published = 106,
  contributor = 108,
  rights = 109,
  asin = 113,
  kf8_boundary = 121,
  resource_count = 125,
  cover_link = 129,
  cover = 201,
  thumbnail = 202,
  fake_cover = 203,
  content_type = 501,
  title = 503,
  second_asin = 504,
  language = 524,
  writing_mode = 525,
  page_direction = 527
};
}

struct ExthRecord {
  std::uint32_t type = 0;
  std::string data;

  bool operator==(const ExthRecord&) const = default;
};

struct Exth {
  std::vector<ExthRecord> records;
  std::uint64_t end = 0;  // behind the last record
};
Exth parse_exth(ByteView record, std::uint64_t start);
std::optional<std::uint32_t> exth_number(const std::vector<ExthRecord>& records, std::uint32_t type);  // the first one

struct Header {
  std::vector<ExthRecord> exth;
  std::optional<std::string> full_name;
  std::uint32_t text_length = 0, text_encoding = 0, version = 0, first_image = none;
  std::uint32_t flows = none;  // of a KF8 book: the record that divides its text, counted from the header's own
  std::uint16_t compression = 0, encryption = 0;
};
Header parse_header(ByteView record);

std::string decode_text(ByteView bytes, std::uint32_t encoding);                 // without one NUL at the end
std::optional<std::string> exth_text(const Header& header, std::uint32_t type);  // the first of the type, cleaned

struct Details {
  std::optional<std::string> cde_type, asin, rights;
  std::optional<std::uint32_t> cover_record, thumbnail_record;
  std::uint32_t version = 0, text_encoding = 0;
  std::uint16_t encryption = 0, compression = 0;
  bool has_kf8 = false;
  bool joint = false;  // a MOBI 7 book with a KF8 book behind it
  bool encrypted = false, fake_cover = false;
  bool right_to_left = false;  // the pages run that way
};

struct Info : Details {
  model::BookMetadata metadata;
  std::string palm_name;
  model::BookFormat format;  // mobi or azw3
};

// How far places in the book can go. In a KF8 book its style sheets and drawings stand behind the pages.
struct TextLengths {
  std::optional<std::string> asin;
  std::optional<std::uint32_t> mobi7, kf8;
};
using ReadPiece = std::function<std::string(std::uint32_t offset, std::uint32_t at_most)>;

// Enough of the file to hold record 0 is enough for these two. A protected book is read too; its `encrypted` says so.
Info read(ByteView file);
TextLengths text_lengths(ByteView head, const ReadPiece& rest);
TextLengths text_lengths(ByteView file);

std::optional<CoverImage> extract_cover(ByteView file);

}  // namespace formats::mobi
