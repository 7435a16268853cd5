#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/zip.h"
#include "core/model/library/book.h"

namespace formats::epub {

struct ManifestItem {
  std::string id, href;  // as written
  std::string path;      // where the href leads, inside the archive
  std::string media_type;
  std::string properties;               // words between white space
  std::optional<std::string> fallback;  // the id of what stands in for it where its type is not known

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
  bool right_to_left = false;                           // the pages run that way
  bool has_fixed_pages = false;                         // all of them, or some
  bool names_direction = false;                         // of the pages; else it is that of the language
  bool is_pre_paginated = false;                        // its pages are fixed, unless they say otherwise:
  std::unordered_map<std::string, bool> fixed_by_id;
  std::vector<std::string> identifiers;  // as written, the unique one first
  // Paths of files that are no pages, though the book lists them as such, and of the pages that the spine has instead.
  std::unordered_map<std::string, std::string> replaced;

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
// The package document as XML, also where somebody forgot the end of a tag or wrote "<" for a character.
std::string package_text(const ZipArchive& archive, std::string_view path);

// The paths inside a book that its links name take so much together at most: each repeats its document's folder, whose
// name may be long.
constexpr Limit linked_paths{"XML entry", 67'108'864};

// Where the links of one document lead.
class Links {
 public:
  explicit Links(std::string_view document);  // its path inside the archive

  // Without its fragment, decoded, never above the archive's root. Throws when all paths together grow too long.
  std::string resolve(std::string_view href);

 private:
  std::string document_, folder_;
  std::vector<std::size_t> ends_;  // of the folder's segments
  std::uint64_t resolved_ = 0;
};

inline std::string resolve(std::string_view href, std::string_view document) { return Links(document).resolve(href); }
std::string percent_decoded(std::string_view text);
// What follows the first "#", decoded; absent when that is nothing.
std::optional<std::string> fragment(std::string_view href);

}  // namespace formats::epub
