#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/zip.h"
#include "core/model/book.h"

namespace formats::epub {

struct ManifestItem {
  std::string id, href;  // as written
  std::string path;      // where the href leads, inside the archive
  std::string media_type;
  std::vector<std::string> properties;

  bool has(std::string_view property) const;
};

// The package document: what an EPUB consists of and in which order it is read.
class Package {
 public:
  std::string path;     // of the document itself
  std::string version;  // empty when it says none
  std::vector<ManifestItem> manifest;
  std::vector<std::string> spine;                       // ids, also of items that are missing or listed twice
  std::optional<std::string> unique_identifier, cover;  // ids

  const ManifestItem* item(std::string_view id) const;  // the first one with this id
  const ManifestItem* cover_item() const;
  void index();  // to be called once, when the manifest is complete

 private:
  std::unordered_map<std::string, std::size_t> by_id_;
};

struct Details {
  std::string version;
  std::optional<std::string> cover_path;
};

struct Opf {
  model::BookMetadata metadata;
  Details details;
  Package package;
};

std::pair<model::BookMetadata, Details> read(ByteView file);
std::optional<std::string> cover_bytes(ByteView file);  // of any type

std::string rootfile_path(std::string_view container);  // the package's path, from META-INF/container.xml
Opf parse_opf(std::string_view text, std::string path);
Opf read_package(const ZipArchive& archive);  // both, in an opened archive

// Where an href of the document at `from` leads: without its fragment, decoded, never above the archive's root.
std::string resolve(std::string_view href, std::string_view from);
// What follows the first "#", decoded; absent when that is nothing.
std::optional<std::string> fragment(std::string_view href);

}  // namespace formats::epub
