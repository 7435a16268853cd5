#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/stop.h"
#include "core/formats/zip_writer.h"
#include "core/model/library/book.h"
#include "core/model/reader/publication.h"

namespace convert {

std::string title_of(const model::BookMetadata& metadata);  // never empty

// The META-INF/container.xml of a book whose package document lies at `package`.
std::string container_of(std::string_view package);

// Writes an EPUB 3 that also old readers open. The same book always gives the same bytes.
class EpubWriter {
 public:
  explicit EpubWriter(std::string_view input);  // names the book when its metadata has no identifier

  // `path` is inside the archive and below "OEBPS/" ("OEBPS/text/part0001.xhtml"). Throws when the book grows too
  // large.
  void add(std::string_view path, std::string_view bytes, std::string_view media_type, std::string_view properties = {},
           const core::Stop& stop = {});
  // `spine` and `cover` name added paths.
  std::string finish(const model::BookMetadata& metadata, const std::vector<std::string>& spine,
                     const std::vector<model::TocEntry>& toc, const std::optional<std::string>& cover);

  bool right_to_left = false;  // the pages run that way

 private:
  struct Item {
    std::string path, media_type, properties;
    formats::PackedEntry packed;
  };
  std::string identifier(const model::BookMetadata& metadata) const;
  std::string package(const model::BookMetadata& metadata, const std::vector<std::string>& spine,
                      const std::optional<std::string>& cover) const;

  std::string fallback_identifier_;
  std::vector<Item> items_;
  std::uint64_t size_ = 0;
};

}  // namespace convert
