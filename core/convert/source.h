#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/convert/pipeline.h"
#include "core/formats/epub.h"
#include "core/formats/zip.h"

namespace convert {

// Of what a converter makes, checked while it writes.
constexpr formats::Limit converted_size{"converted book size", 1'073'741'824};

// An EPUB that is being converted: checked for protection, with one budget for all that is read of it. Throws
// ConvertError.
class Source {
 public:
  explicit Source(ByteView epub);
  Source(const Source&) = delete;

  const formats::ZipArchive& archive() const { return archive_; }
  const formats::epub::Opf& opf() const { return opf_; }
  const formats::epub::Package& package() const { return opf_.package; }

  // The pages in reading order, each once, with a file in the archive. Never empty.
  const std::vector<const formats::epub::ManifestItem*>& pages() const { return pages_; }

  // The limit, or less for a small book: what is unpacked and made of a book stays in proportion to its size.
  formats::Limit in_proportion(const formats::Limit& limit) const;

  std::string read(std::string_view path);                          // the file's bytes
  std::optional<std::string> read_or_leave(std::string_view path);  // or nothing, and a line in the report

  static bool is_clutter(std::string_view path);  // what some systems leave in archives; never carried over

  std::vector<LeftOut> left_out;

 private:
  formats::ZipArchive archive_;
  formats::epub::Opf opf_;
  std::vector<const formats::epub::ManifestItem*> pages_;
  std::uint64_t size_, read_ = 0;
};

}  // namespace convert
