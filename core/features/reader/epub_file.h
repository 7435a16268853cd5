#pragma once
#include <filesystem>
#include <string_view>

#include "core/convert/publication.h"
#include "core/formats/zip.h"

namespace features {

// An EPUB that the reader can show. Any thread may ask it, and it stays readable though its file is removed meanwhile.
class EpubFile {
 public:
  explicit EpubFile(const std::filesystem::path& path);  // throws why the book can't be opened

  const formats::ZipArchive& archive() const { return archive_; }
  const convert::Publication& publication() const { return publication_; }

 private:
  // The file's bytes, of which the system reads what is looked at.
  struct Mapping {
    explicit Mapping(const std::filesystem::path& path);
    Mapping(const Mapping&) = delete;
    ~Mapping();
    std::string_view bytes;
  };

  const Mapping file_;
  const formats::ZipArchive archive_;
  const convert::Publication publication_;
};

}  // namespace features
