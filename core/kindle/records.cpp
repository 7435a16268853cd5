/*
 * Keeps our notes about a Kindle as small JSON files in the state folder of its storage, and saves
 * writes of the two indexes while many books change. Loading and saving go through whichever
 * ReaderFiles is passed. When that is an IndexedFiles, index writes land in the HeldIndexes behind
 * it, and later reads are answered from there. They reach the storage when enough changes have
 * gathered, or when HeldIndexes::save is called.
 */
#include "core/kindle/records.h"

#include <algorithm>

#include "core/devices/volume/state.h"
#include "core/json/codec.h"

namespace kindle {

JSON_DOCUMENT(ApnxIndex, F(files))
JSON_DOCUMENT(ThumbRecord, F(name), F(blake3))
JSON_DOCUMENT(ThumbIndex, F(files))
JSON_DOCUMENT(Removal, F(book), F(thumbnail))
JSON_ENUM(MetaSource, "file", "kfx_assets", "file_name")
JSON_DOCUMENT(ListedMeta, F(size), F(modified), F(metadata), F(source), F(drm), F(thumb_key), F(cdetype))

namespace {

constexpr std::string_view apnx_index = "apnx.json", thumb_index = "kindle-thumbs.json", removal_note = "removal.json";

}  // namespace

ApnxIndex ApnxIndex::load(devices::ReaderFiles& storage) {
  return devices::read_state<ApnxIndex>(storage, apnx_index).value_or(ApnxIndex());
}
void ApnxIndex::save(devices::ReaderFiles& storage) const { devices::write_state(storage, apnx_index, *this); }

ThumbIndex ThumbIndex::load(devices::ReaderFiles& storage) {
  return devices::read_state<ThumbIndex>(storage, thumb_index).value_or(ThumbIndex());
}
void ThumbIndex::save(devices::ReaderFiles& storage) const { devices::write_state(storage, thumb_index, *this); }

void HeldIndexes::save(devices::ReaderFiles& storage) {
  // The count is cleared only after a write that worked, so a failed index is tried again at the
  // next save.
  for (auto& [path, file] : files_)
    if (file.changes > 0 && devices::attempt([&] { storage.put(path, file.bytes, {}); })) file.changes = 0;
}

std::optional<devices::FileStat> IndexedFiles::stat(std::string_view path, const core::Stop& stop) {
  const auto held = held_.find(path);
  // A held index has a size but no time here, since its bytes may be newer than the file.
  return held == held_.end() ? storage_.stat(path, stop) : devices::FileStat{.size = held->second.bytes.size()};
}

std::string IndexedFiles::read(std::string_view path, std::uint64_t offset, std::size_t at_most,
                               const core::Stop& stop) {
  const auto held = held_.find(path);
  if (held == held_.end()) return storage_.read(path, offset, at_most, stop);
  const std::string& bytes = held->second.bytes;
  // The offset is capped because substr throws beyond the end; a read there gives an empty string.
  return bytes.substr(std::min<std::uint64_t>(offset, bytes.size()), at_most);
}

void IndexedFiles::put(std::string_view path, std::string_view bytes, const core::Stop& stop) {
  constexpr std::size_t entry_size = 200, part = 16;
  const bool is_index = path == devices::join_path(devices::state_folder, apnx_index) ||
                        path == devices::join_path(devices::state_folder, thumb_index);
  if (!is_index) return storage_.put(path, bytes, stop);
  HeldIndexes::File& file = held_[std::string(path)];
  file.bytes = bytes;
  // Written once the changes, at 200 bytes each, exceed a sixteenth of the index. With 64,000
  // bytes, 20 changes are held (20 * 3200 = 64,000) and the 21st writes. An index below 3200 bytes
  // is written at each change.
  if (++file.changes * entry_size * part <= bytes.size()) return;
  // If this throws, the count stays, and the held bytes are still due at the next put or save.
  storage_.put(path, bytes, stop);
  file.changes = 0;
}

std::optional<Removal> Removal::load(devices::ReaderFiles& storage) {
  return devices::read_state<Removal>(storage, removal_note);
}
void Removal::save(devices::ReaderFiles& storage) const { devices::write_state(storage, removal_note, *this); }
void Removal::forget(devices::ReaderFiles& storage) {
  storage.remove(devices::join_path(devices::state_folder, removal_note), {});
}

std::optional<std::string> read_whole(devices::ReaderFiles& storage, std::string_view path, std::uint64_t limit,
                                      const core::Stop& stop) {
  const auto facts = storage.stat(path, stop);
  // A file above the limit is treated like a missing one; nothing of it is read.
  if (!facts || facts->is_folder || facts->size > limit) return {};
  return storage.read(path, 0, facts->size, stop);
}

}  // namespace kindle
