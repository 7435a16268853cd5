#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/kobo/model.h"

namespace kobo {

// One of the ready-made pictures from which the reader shows a book's cover.
struct CoverFile {
  std::string path;  // on the storage of the book
  std::uint32_t width = 0, height = 0;
  bool fit_inside = false;  // else it fills its box, uncropped
};

// Where one reader looks for covers. `known_id` is the ImageId of the book's row, where it has one.
struct Covers {
  Model model;
  Firmware firmware;
  std::uint32_t db_version = 0;

  std::vector<CoverFile> files(std::string_view content_id, const std::optional<std::string>& known_id,
                               bool on_card) const;
  // Every place in which we or some firmware may have put one.
  std::vector<std::string> all_paths(std::string_view content_id, const std::optional<std::string>& known_id,
                                     bool on_card) const;
};

std::string render(std::string_view image, const CoverFile& file);  // a JPEG; throws FormatError

// A name without the characters that the firmware stumbles over.
std::string kobo_component(std::string_view text);

}  // namespace kobo
