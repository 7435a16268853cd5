#include "core/kindle/records.h"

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
  if (!facts || facts->is_folder || facts->size > limit) return {};
  return storage.read(path, 0, facts->size, stop);
}

}  // namespace kindle
