/*
 * Works out where a reader expects the covers of a book, and scales a picture for such a place.
 * The ImageId of the row, or else one derived from the content id, goes through stem() into a
 * path, which gets a suffix for the kind of picture except on a tolino. Model, firmware and
 * database version choose the spelling on the way.
 */
#include "core/kobo/covers.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/formats/thumbnail.h"

namespace kobo {
namespace {

constexpr std::uint8_t jpeg_quality = 90;

constexpr std::string_view full = " - N3_FULL.parsed", library_full = " - N3_LIBRARY_FULL.parsed",
                           library_grid = " - N3_LIBRARY_GRID.parsed", library_list = " - N3_LIBRARY_LIST.parsed",
                           tablet = " - AndroidBookLoadTablet_Aspect.parsed";
// The empty suffix at the end stands for the bare stem. A suffix that files() uses must be listed
// here too, or all_paths() would miss that picture.
constexpr std::string_view all_pictures[] = {full,
                                             library_full,
                                             library_grid,
                                             library_list,
                                             tablet,
                                             " - iPhoneThumbnail.parsed",
                                             " - bbMediumGridList.parsed",
                                             " - NickelBookCover.parsed",
                                             " - N3_SOCIAL_CURRENTREAD.parsed",
                                             " - N3_LIBRARY_SHELF.parsed",
                                             ""};

std::string with_underscores(std::string_view text, std::string_view replaced) {
  std::string result(text);
  std::ranges::replace_if(result, [&](char c) { return replaced.contains(c); }, '_');
  return result;
}

std::string image_id(std::string_view content_id, bool is_tolino, std::uint32_t db_version) {
  if (is_tolino && db_version >= 208) return with_underscores(content_id, " /:");
  std::string id = with_underscores(content_id, " ./:");
  const std::size_t dot = content_id.rfind('.');
  if (is_tolino && db_version >= 191 && dot != content_id.npos) id[dot] = '.';
  return id;
}

// The top four bits are folded back in after each byte, so the result stays below 2^28. For "ab"
// it is 97 * 16 + 98 = 1650, and stem() takes the low byte first: folder "114/6/". The bytes must
// be unsigned, or an id that isn't ASCII would land in another folder.
std::uint32_t image_hash(std::string_view id) {
  std::uint32_t hash = 0;
  for (const unsigned char byte : id) {
    hash = (hash << 4) + byte;
    hash = (hash & 0x0FFF'FFFF) ^ ((hash & 0xF000'0000) >> 23);
  }
  return hash;
}

// The path of a book's covers up to their suffix.
std::string stem(const Covers& covers, const std::string& id, bool on_card) {
  if (covers.model.is_tolino()) return ".kobo-images/" + id;
  if (covers.firmware.is_known() && covers.firmware < Firmware{2, 9, 0})
    return (on_card ? "koboExtStorage/images/" : ".kobo/images/") + id;
  const std::uint32_t hash = image_hash(id);
  return (on_card ? "koboExtStorage/images-cache/" : ".kobo-images/") + std::to_string(hash & 0xFF) + "/" +
         std::to_string(hash >> 8 & 0xFF) + "/" + id;
}

// A row's id is foreign text: with a slash in it, it could name any file of the reader.
std::string id_of(const Covers& covers, std::string_view content_id, const std::optional<std::string>& known_id) {
  if (known_id && !known_id->empty() && !known_id->contains('/')) return *known_id;
  return image_id(content_id, covers.model.is_tolino(), covers.db_version);
}

}  // namespace

std::vector<CoverFile> Covers::files(std::string_view content_id, const std::optional<std::string>& known_id,
                                     bool on_card) const {
  if (on_card && (db_version < 77 || firmware <= Firmware{2, 4, 0})) return {};
  const std::string path = stem(*this, id_of(*this, content_id, known_id), on_card);
  if (model.is_tolino()) return {{path, model.width, model.height, true}};

  const auto named = [&](std::string_view suffix) { return path + std::string(suffix); };
  std::vector<CoverFile> files{
      {named(full), model.width, model.height, true}, {named(library_full), 355, 530}, {named(library_grid), 149, 223}};
  if (db_version <= 53) files.push_back({named(library_list), 60, 90});
  if (db_version >= 82 && db_version <= 100) files.push_back({named(tablet), 355, 530});
  return files;
}

std::vector<std::string> Covers::all_paths(std::string_view content_id, const std::optional<std::string>& known_id,
                                           bool on_card) const {
  const std::string path = stem(*this, id_of(*this, content_id, known_id), on_card);
  std::vector<std::string> paths;
  if (model.is_tolino()) {
    paths.push_back(path);
    // These fall into the three branches of image_id: below 191, from 191, and from 208. Without a
    // usable known id the path above is one of them again, so the list can hold duplicates.
    for (const std::uint32_t version : {150, 200, 210})  // one for each way of naming
      paths.push_back(stem(*this, image_id(content_id, true, version), on_card));
  } else {
    for (const std::string_view suffix : all_pictures) paths.push_back(path + std::string(suffix));
  }
  return paths;
}

std::string render(std::string_view image, const CoverFile& file) {
  formats::thumbnail::Spec box{file.width, file.height, jpeg_quality};
  if (const auto size = formats::thumbnail::dimensions(image); size && size->width && size->height) {
    const auto pixels = [](double exact) {
      // Keeps a very narrow picture at least one pixel wide, and the cast within the range where
      // it is defined.
      return static_cast<std::uint32_t>(
          std::clamp<double>(std::round(exact), 1, std::numeric_limits<std::uint32_t>::max()));
    };
    const double aspect = static_cast<double>(size->width) / size->height, full_height_width = file.height * aspect;
    // Only one limit of the box moves. A picture of 600 x 800 for 355 x 530 would be 397.5 wide at
    // full height: to fill, the width grows to 398; to fit inside, the height shrinks to 473.
    if (file.fit_inside ? full_height_width <= file.width : full_height_width >= file.width)
      box.max_width = pixels(full_height_width);
    else
      box.max_height = pixels(file.width / aspect);
  }
  return formats::thumbnail::generate(image, box).jpeg;
}

// Different names can come out the same: "a?" and "a*" both give "a_".
std::string kobo_component(std::string_view text) { return with_underscores(text, "/\\?%*:;|\"'<>$!"); }

}  // namespace kobo
