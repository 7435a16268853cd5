/*
 * Presents the mounted volumes of one reader as storages and carries out what is common to such
 * readers: opening, adding and removing cards, reading and deleting books. The constructor probes
 * the volumes, orders them, and attaches each, which cleans it and loads its notes before it joins
 * `storages_`. Later calls reach a storage through `storage`, `present` or `writable`, each of
 * which adds a check to the one before. Changes to the notes are counted in `unsaved` and may stay
 * in memory until `settle` or `flush` writes them, so one of these must follow a deletion.
 */
#include "core/devices/volume/engine.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/devices/identity.h"
#include "core/devices/volume/calibre.h"

namespace devices {
namespace {

using model::StorageId;

// A sidecar has the stem of its book ("Dune.sdr") or the whole name ("Dune.pdf.sdr"). Each stays while another book
// uses it: one of that stem, or one of just that name.
void remove_sidecars(VolumeFiles& files, std::string_view path, const std::vector<std::string>& endings) {
  // The book must be gone before this runs, or it would be found in its own folder and count as
  // another user of its sidecars.
  if (endings.empty()) return;
  const std::vector<FolderEntry> others = files.list(folder_of(path));
  for (const std::string_view base : {stem_of(name_of(path)), name_of(path)}) {
    // With ".sdr" as ending and "Dune.epub" deleted, a "Dune.pdf" beside it has the stem "Dune",
    // so "Dune.sdr" stays, while "Dune.epub.sdr" goes. A file that itself has a sidecar ending is
    // no book and does not count by its stem. Endings are compared with a lowered name, so they
    // must be given in lower case.
    const bool is_shared = std::ranges::any_of(others, [&, key = path_key(base)](const FolderEntry& entry) {
      const std::string_view stem = stem_of(entry.name);
      return !entry.is_folder && (path_key(entry.name) == key ||
                                  (path_key(stem) == key &&
                                   !std::ranges::count(endings, core::lower_ascii(entry.name.substr(stem.size())))));
    });
    if (is_shared) continue;
    for (const std::string& ending : endings) files.remove(join_path(folder_of(path), std::string(base) + ending));
  }
}

// What desktops leave in every folder that they show.
bool is_litter(const FolderEntry& entry) {
  const std::string name = core::lower_ascii(entry.name);
  return !entry.is_folder &&
         (name == ".ds_store" || name == "thumbs.db" || name == "desktop.ini" || name.starts_with("._"));
}

// Removes an emptied folder and those above it, up to one that is or holds a folder for new books.
void prune(Storage& storage, std::string_view folder) {
  // The volume's root is the empty path, at which the loop ends, so the root is never removed.
  for (; !folder.empty(); folder = folder_of(folder)) {
    // The slash keeps whole names apart: for "Books/" an upload folder "Books/New" is inside and
    // stops the climb, but "Books2" is not.
    const std::string key = path_key(folder) + "/";
    const auto is_inside = [&](const std::string& upload) { return (path_key(upload) + "/").starts_with(key); };
    if (std::ranges::any_of(storage.layout.upload, is_inside)) return;
    const std::vector<FolderEntry> entries = storage.files.list(folder);
    // One entry that is not litter ends the climb, since the folders above are then not empty
    // either. The litter must go first because only an empty folder can be removed.
    if (!std::ranges::all_of(entries, is_litter)) return;
    for (const FolderEntry& entry : entries) storage.files.remove_file(join_path(folder, entry.name));
    storage.files.remove_empty_folder(folder);
  }
}

}  // namespace

// The hook tells `stall` of progress before each file step, so a slow reader that still moves is
// not taken for a stuck one. The caller's own hook comes after and can make the step fail by a
// code other than 0. A profile without a card layout uses the main one, which must therefore be
// declared before `card_layout_`.
Engine::Engine(const VolumeOpening& opening, EngineParams params, Stall& stall, const core::Stop& stop)
    : context_(opening.context),
      params_(std::move(params)),
      stall_(stall),
      main_layout_(opening.profile.main),
      card_layout_(opening.profile.card.value_or(main_layout_)),
      hook_([&stall, other = opening.on_file_step](FileStep step, std::string_view path) {
        stall.progress();
        return other ? other(step, path) : 0;
      }) {
  const DeviceProfile& profile = opening.profile;
  std::vector<usb::VolumeInfo> volumes;
  // Probing comes before the ordering, which thus sees whether a volume can really be written.
  for (const usb::VolumeInfo& volume : opening.volumes) volumes.push_back(probed(volume));
  const std::vector<OrderedStorage> ordered = order_storages(volumes, profile, [&](const usb::VolumeInfo& volume) {
    return files_of(volume).try_stat(*profile.main_marker).has_value();
  });
  if (ordered.empty()) throw DeviceError::no_such_storage(StorageId::main);

  // Set as a whole before the loop, which adds the volumes and the stable id to it; later it would
  // wipe them.
  info_ = {profile.kind, profile.vendor, model::Transport::usb_mass_storage, profile.display_name, profile.id};
  for (const auto& [id, volume] : ordered) {
    info_.volumes[id] = volume.node;
    const std::optional<std::string> storage_id = attach(id, volume, stop);
    // Only the main memory identifies the reader, so a swapped card does not make it another one.
    if (id == StorageId::main)
      info_.stable_id = stable_id(context_.id_key, profile.id, lasting_name(opening.usb, storage_id, volume));
    // Needs the storage in `storages_`, hence after `attach`.
    recall_notes(storage(id), stop);
  }
  present(StorageId::main);  // one that has gone meanwhile would pass for read-only
}

VolumeFiles Engine::files_of(const usb::VolumeInfo& volume) const {
  const bool is_fat = volume.fs == usb::FsKind::fat;
  return VolumeFiles(*volume.mount_path, is_fat ? std::optional(VolumeFiles::fat_limit) : std::nullopt, hook_);
}

usb::VolumeInfo Engine::probed(usb::VolumeInfo volume) const {
  // Without a mount path there is nowhere to write, and `files_of` would have no root. A volume
  // already known as read-only is not touched.
  if (!volume.mount_path || !volume.writable) return volume;
  VolumeFiles files = files_of(volume);
  volume.writable = probe_writable(files);
  return volume;
}

// Gives what `connect` does.
std::optional<std::string> Engine::attach(StorageId id, const usb::VolumeInfo& volume, const core::Stop& stop) {
  Storage added{id, volume.name, id == StorageId::main ? main_layout_ : card_layout_, !volume.writable,
                files_of(volume)};
  // Runs before the insertion, so a storage whose connection throws never enters the list.
  const std::optional<std::string> storage_id = connect(added, stop);
  // Keeps the list ordered by id. Being a std::list, it leaves references to the other storages
  // valid.
  storages_.insert(std::ranges::upper_bound(storages_, id, {}, &Storage::id), std::move(added));
  if (volume.writable) all_read_only_ = false;
  return storage_id;
}

// A card of the same id is dropped first, or `storage` could still find the old one. This also
// refuses the main memory, which `remove_storage` does not accept. If a later step throws, the old
// card stays removed.
void Engine::add_storage(StorageId id, const usb::VolumeInfo& volume, const core::Stop& stop) {
  remove_storage(id, stop);
  present(StorageId::main);
  attach(id, probed(volume), stop);
  recall_notes(storage(id), stop);
}

void Engine::remove_storage(StorageId id, const core::Stop&) {
  if (id == StorageId::main) throw DeviceError(DeviceError::Kind::unsupported);
  storages_.remove_if([&](const Storage& storage) { return storage.id == id; });
  // Worked out anew, since the removed card may have been the only one that could be written.
  // Removing an id that is not there changes nothing.
  all_read_only_ = std::ranges::all_of(storages_, &Storage::read_only);
}

// Gives the id that the storage has in its state file.
std::optional<std::string> Engine::connect(Storage& storage, const core::Stop& stop) {
  storage.placed = BooksCache::load(storage.files);
  // A read-only storage skips the cleaning and the new state, which both write, and only has its
  // existing state loaded below.
  if (!storage.read_only) {
    cleanup_temps(storage.files, stop);
    const auto uuid = calibre_store_uuid(storage.files.read_small(calibre_file("driveinfo")).value_or(""));
    try {
      return StorageState::connect(storage.files, storage.id, uuid, context_.clock).storage_id;
    } catch (const DeviceError& error) {
      // A full reader must open, or no book could be removed from it.
      const bool is_main = storage.id == StorageId::main;
      // On a card any DeviceError is just logged, as the reader is of use without it. In both
      // cases the code goes on to load a state that an earlier connection may have left.
      if (is_main && error.kind != DeviceError::Kind::no_space) throw;
      core::log(core::Level::warn, log_target, is_main ? "storage state not writable" : "card state not writable",
                {{"storage", storage_name(storage.id)}, {"error", error}});
    }
  }
  const auto state = StorageState::load(storage.files);
  return state ? std::optional(state->storage_id) : std::nullopt;
}

// For "driveinfo" this gives "driveinfo.calibre", or ".driveinfo.calibre" when the files are
// hidden.
std::string Engine::calibre_file(std::string_view name) const {
  return (params_.hidden_calibre_files ? "." : "") + std::string(name) + ".calibre";
}

Storage& Engine::storage(StorageId id) {
  const auto found = std::ranges::find(storages_, id, &Storage::id);
  if (found == storages_.end()) throw DeviceError::no_such_storage(id);
  return *found;
}

Storage& Engine::present(StorageId id) {
  Storage& found = storage(id);
  // After an eject the volume is not touched at all. The empty path asks for the root itself.
  if (ejected_ || !found.files.stat("")) throw DeviceError(DeviceError::Kind::disconnected);
  return found;
}

// Presence is checked first, so a volume that has gone is told as disconnected and not as
// read-only.
Storage& Engine::writable(StorageId id) {
  Storage& found = present(id);
  if (found.read_only) throw DeviceError::not_allowed({model::DeviceMode::read_only});
  return found;
}

std::vector<model::StorageInfo> Engine::storages(const core::Stop&) {
  std::vector<model::StorageInfo> all;
  for (Storage& storage : storages_) {
    all.push_back({storage.id, storage.label, {}, {}, storage.read_only, storage.files.max_file_size()});
    // Space that cannot be told leaves both numbers as they were set above and does not fail the
    // listing.
    if (const auto space = storage.files.space()) {
      all.back().free_bytes = space->available;
      all.back().total_bytes = space->total;
    }
  }
  return all;
}

std::unique_ptr<BookSource> Engine::read_book(const model::DeviceBook& book, const core::Stop&) {
  // The source has its own copy of the file access and its own open file, so it does not depend on
  // the storage staying in the list.
  return present(book.storage).files.open(book.path);
}

void Engine::delete_book(const model::DeviceBook& book, const core::Stop& stop) {
  Storage& storage = writable(book.storage);
  // The last point at which a stop is heeded here. Once the file is gone, the notes must follow.
  core::check(stop);
  // If this throws, sidecars and notes are untouched and still fit the book.
  storage.files.remove_file(book.path);

  // The book is already removed, so trouble with its sidecars or folders is logged and does not
  // turn the deletion into a failure.
  only_log(log_target, "sidecar not removed", [&] { remove_sidecars(storage.files, book.path, params_.sidecars); });
  if (storage.layout.subdirs != Subdirs::no)
    only_log(log_target, "emptied folder not removed", [&] { prune(storage, folder_of(book.path)); });
  forget_listed(storage.id, book.path);
  // Asked before this removal is counted, so the answer rests on the earlier changes. When it is
  // no, the raised `unsaved` makes `settle` write the notes.
  const bool must_save = must_save_notes(storage);
  storage.placed.remove(book.path);
  ++storage.unsaved;
  if (must_save) save_notes(storage);
}

void Engine::settle(const core::Stop&) {
  // Storages without open changes are not written to.
  for (Storage& storage : storages_)
    if (storage.unsaved > 0) save_notes(storage);
}

void Engine::flush(const core::Stop& stop) {
  // The notes are written first, so that the sync after them comes when they are in place. One
  // storage that fails to sync does not keep the next from its turn.
  settle(stop);
  for (Storage& storage : storages_) attempt([&] { storage.files.sync_folder(""); });
}

}  // namespace devices
