/*
 * Holds the decisions about a device that need no transaction: which storages to use, whether a
 * file fits, how to recognise the device, which folders and names count. Client::send asks
 * FreeSpace for room before an upload and tells it the size afterwards, and the device's next
 * report is judged against that. The folder rules compare in lower case, and paths have slashes
 * between names and none in front. The temporary and backup names made here must be recognised
 * again later, so their making and restored_name have to change together.
 */
#include "core/mtp/storages.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/mtp/initiator.h"

namespace mtp {
namespace {

constexpr std::uint64_t mebibyte = 1 << 20;

bool is_among(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::ranges::count(names, name);
}

// Only the stem is cut, never the ending by which the name is recognised. The limit counts UTF-16
// units, so it is measured anew after each cut.
std::string shortened(std::string_view stem, std::string_view ending) {
  while (!stem.empty() && utf16_length(stem) + utf16_length(ending) > string_limit)
    stem = core::cut_bytes(stem, stem.size() - 1);
  return std::string(stem).append(ending);
}

}  // namespace

std::string SelectedStorage::label() const {
  return info.description.empty() ? "Storage-" + std::to_string(id) : info.description;
}

// Drops what cannot be written to: ROM, storages whose id has no logical part, and those with
// restricted access. The first that is not a card moves to the front, where send takes it for the
// main one; with ids 1 (card), 2 (internal), 3 (card) the order becomes 2, 1, 3. If all are cards,
// the lowest id leads.
std::vector<SelectedStorage> select_storages(std::vector<SelectedStorage> all) {
  constexpr std::uint16_t fixed_rom = 1, removable_rom = 2, card = 4, camera_file_system = 3;
  std::erase_if(all, [](const SelectedStorage& storage) {
    const StorageInfo& info = storage.info;
    return info.storage_type == fixed_rom || info.storage_type == removable_rom || (storage.id & 0xFFFF) == 0 ||
           info.access_capability != 0 || info.filesystem_type == camera_file_system;
  });
  std::ranges::stable_sort(all, {}, &SelectedStorage::id);
  const auto main = std::ranges::find_if(all, [](const auto& storage) { return storage.info.storage_type != card; });
  if (main != all.end()) std::rotate(all.begin(), main, main + 1);
  if (all.size() > 3) all.resize(3);
  return all;
}

// Some devices keep reporting the same free space while files arrive. Two uploads of 600 KiB with
// no change in the figure exceed 1 MiB and mark it stale; a single upload of any size does not.
void FreeSpace::reported(const StorageInfo& info) {
  if (info.free_space_bytes != last_.free_space_bytes) written_since_change_ = uploads_since_change_ = 0;
  stale_ = uploads_since_change_ >= 2 && written_since_change_ > mebibyte;
  last_ = info;
}

void FreeSpace::sent(std::uint64_t size) {
  wrote_ = true;
  ++uploads_since_change_;
  written_since_change_ += size;
}

bool FreeSpace::has_room(std::uint64_t size, bool is_main) const {
  const std::uint64_t free = last_.free_space_bytes, capacity = last_.max_capacity;
  if (last_.free_space_objects == 0) return false;
  // These figures make no sense or are contradicted by an upload that succeeded, so the device is
  // left to refuse the file itself.
  if (free == UINT64_MAX || capacity == 0 || free > capacity || (free == 0 && wrote_)) return true;
  const std::uint64_t available = free - (stale_ ? std::min(free, written_since_change_) : 0);
  // One percent of the main storage, within bounds: 1 GiB keeps about 10 MiB free, 100 MiB keeps 2
  // MiB, 32 GiB keeps 64 MiB.
  const std::uint64_t margin = is_main ? std::clamp(capacity / 100, 2 * mebibyte, 64 * mebibyte) : mebibyte;
  // The margin is compared first, as the unsigned subtraction would wrap round if it were larger.
  return margin <= available && size <= available - margin;
}

DeviceIdentity identity(const DeviceInfo& info, std::string_view usb_serial, std::string_view friendly_name,
                        std::uint16_t vendor_id, std::uint16_t product_id, std::string_view volume) {
  DeviceIdentity found{std::string(core::trim(info.serial_number)), std::string(friendly_name), info.device_version};
  if (found.key.empty()) found.key = core::trim(usb_serial);
  // Without any serial number the key is built from ids, model and volume, so two devices alike in
  // all of these share it.
  found.weak = found.key.empty();
  const auto digits = [](std::uint16_t id) { return core::lower_ascii(hex(id).substr(2)); };
  if (found.weak)
    found.key = "weak:" + digits(vendor_id) + ":" + digits(product_id) + ":" + info.model + ":" + std::string(volume);
  if (core::trim(found.name).empty()) found.name = info.model.empty() ? "Unknown MTP device" : info.model;
  return found;
}

VendorRules VendorRules::for_device(std::uint16_t vendor_id, std::uint16_t product_id) {
  constexpr std::uint16_t nook_vendor = 0x2080, supernote_vendor = 0x2207, supernotes[] = {0x31, 0x11, 0x07, 0x17};
  if (vendor_id == amazon_vendor) return {{"documents"}, "documents", true};
  if (vendor_id == nook_vendor) {
    return {{"NOOK/My Books", "NOOK/My Files", "NOOK", "Calibre_Companion", "Books", "eBooks/import", "eBooks",
             "sdcard/ebooks"},
            "Books"};
  }
  // The vendor id alone is not enough here: its other products get the general list below.
  if (vendor_id == supernote_vendor && std::ranges::count(supernotes, product_id))
    return {{"Document", "Documents"}, "Document"};
  return {{"Calibre_Companion", "Books", "eBooks/import", "eBooks", "wordplayer/calibretransfer", "sdcard/ebooks",
           "Android/data/com.amazon.kindle/files", "kindle", "NOOK", "Documents"},
          "Books"};
}

// Candidates match as whole paths: "Books" is protected, "Books/Austen" is not.
bool VendorRules::is_protected_folder(std::string_view folder) const {
  const std::string folded = core::lower(folder);
  return folded.empty() || names_of(folded)[0] == "system" ||
         std::ranges::count(upload_candidates, folded, core::lower);
}

bool VendorRules::is_ignored_folder(std::string_view folder) const {
  const std::string folded = core::lower(folder);
  const auto names = names_of(folded);
  if (names.empty()) return false;
  if (is_amazon && folded.ends_with(".sdr")) return true;
  // True only if the path reaches that level and has another name there. So "android" and
  // "android/data" pass as the way to the allowed folder, while "android/media" is ignored.
  const auto leaves = [&](std::size_t level, std::string_view way) {
    return names.size() > level && names[level] != way;
  };
  if (names[0].starts_with('.')) return !is_among(names[0], {".tolino", ".notebooks"});
  if (names[0] == "system") return !is_amazon || leaves(1, "thumbnails");
  if (names[0] == "android") return leaves(1, "data") || leaves(2, "com.amazon.kindle");
  return is_among(names[0], {"htc", "dcim", "sony", "music", "fonts", "games", "video", "image", "alarms", "movies",
                             "samsung", "pictures", "lost.dir", "whatsapp", "ringtones", "bluetooth", "screenshots",
                             "notifications", "com.zinio.mobile.android.reader"});
}

// Gives views into the path, which must outlive them. "a//b" gives "a", "", "b", and "a/" ends
// with an empty name; an empty path gives none.
std::vector<std::string_view> names_of(std::string_view path) {
  std::vector<std::string_view> names;
  for (std::size_t at = 0; !path.empty() && at <= path.size(); at += names.back().size() + 1)
    names.push_back(path.substr(at, path.find('/', at) - at));
  return names;
}

// The added slash lets the folder itself match, but not a longer name that begins the same.
bool is_own_folder(std::string_view folder) { return core::lower(folder).append("/").starts_with(".morvenhale/"); }

bool is_book(std::string_view path) {
  const std::string folded = core::lower(path);
  const std::string_view name = std::string_view(folded).substr(folded.rfind('/') + 1);
  if (name.starts_with("._") || !name.contains('.') || is_own_folder(folded)) return false;
  const std::string_view extension = name.substr(name.rfind('.') + 1);
  // A text file in the root is not taken for a book: "notes.txt" is refused, "Books/notes.txt"
  // accepted.
  if (extension == "txt") return folded.contains('/');
  return is_among(extension, {"epub", "kepub", "mobi", "azw", "azw1", "azw3", "azw4", "kfx",  "prc",
                              "pobi", "tpz",   "pdf",  "cbz", "cbr",  "cb7",  "fb2",  "fbz",  "djvu",
                              "txtz", "rtf",   "html", "htm", "lit",  "lrf",  "pdb",  "docx", "odt"});
}

std::string temp_name(std::string_view name) { return shortened(name.substr(0, name.rfind('.')), temp_ending); }

std::string backup_name(std::string_view name) {
  std::string whole = std::string(name).append(backup_ending);
  if (utf16_length(whole) <= string_limit) return whole;
  const std::size_t dot = std::min(name.rfind('.'), name.size());
  // Long names that differ only in the part cut off still get different backups, as the tag comes
  // from the whole name. The same name gives the same backup each time, which undo_replacement
  // relies on.
  const std::string tag = "~" + core::hex(core::blake3(name)).substr(0, 8);
  return shortened(name.substr(0, dot), tag + std::string(name.substr(dot)).append(backup_ending));
}

// Gives a view into the argument, or nothing if the name lacks the backup ending or consists of it
// alone.
std::optional<std::string_view> restored_name(std::string_view name) {
  const std::size_t dot = name.rfind('.');
  if (dot == 0 || dot == name.npos || !core::is_same_ascii(name.substr(dot), backup_ending)) return {};
  return name.substr(0, dot);
}

}  // namespace mtp
