/*
 * Carries out the removal of a book's belongings so that a pulled cable cannot leave them half
 * done. begin_removal writes a note before the file goes, finish_removal clears up after it and
 * drops the note last. finish_interrupted_removal picks up a note found at an opening and goes by
 * whether the book's file is still there. The caller removes the file itself, between the first
 * two.
 */
#include "core/kindle/removal.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/kindle/collections.h"
#include "core/kindle/companions.h"
#include "core/kindle/model.h"
#include "core/kindle/thumbnails.h"

namespace kindle {
namespace {

using devices::attempt, devices::folder_of, devices::join_path, devices::ReaderFiles, devices::stem_of;

void remove_sidecars(ReaderFiles& storage, const std::string& book) {
  const std::string stem = core::lower(stem_of(devices::name_of(book))), folder = sidecar_folder(book),
                    pages = apnx_path(book, false);
  // A page file shares the stem of its book but is no book, so it does not keep the sidecar folder
  // alive.
  const auto uses_it = [&](const devices::FolderEntry& other) {
    return !other.is_folder && core::lower(stem_of(other.name)) == stem && !core::lower(other.name).ends_with(".apnx");
  };
  if (std::ranges::any_of(storage.list(folder_of(book), {}), uses_it)) return;
  devices::only_log("qvl_kindle", "sidecar folder not removed", [&] { storage.remove(folder, {}); });

  ApnxIndex index = ApnxIndex::load(storage);
  // A page file beside the book is removed only if the index names it; one that we did not write
  // stays.
  if (index.files.contains(pages)) attempt([&] { storage.remove(pages, {}); });
  const auto is_gone = [&](const auto& entry) { return entry.first == pages || entry.first.starts_with(folder + "/"); };
  if (std::erase_if(index.files, is_gone) > 0) index.save(storage);
}

bool is_in_use(const ThumbIndex& index, std::string_view thumbnail) {
  return std::ranges::any_of(index.files, [&](const auto& entry) { return entry.second.name == thumbnail; });
}

}  // namespace

void begin_removal(ReaderFiles& storage, const Removal& removal) {
  attempt([&] { removal.save(storage); });
}

void finish_removal(ReaderFiles& storage, const Removal& removal) {
  const std::string& book = removal.book;
  attempt([&] { remove_sidecars(storage, book); });

  ThumbIndex index = ThumbIndex::load(storage);
  // The entry has to leave the index before is_in_use is asked, or the book would keep its own
  // thumbnail. A name from the index goes before the one in the note.
  const auto entry = index.files.extract(book);
  const std::string thumbnail = entry ? entry.mapped().name : removal.thumbnail.value_or("");
  if (is_thumbnail_name(thumbnail) && !is_in_use(index, thumbnail)) remove_thumbnail(storage, thumbnail);
  if (entry) attempt([&] { index.save(storage); });
  // Last, so that a break in any step above leaves the note and the next opening repeats the work.
  // Repeating does no harm: what has already gone is simply not found in the index.
  attempt([&] { Removal::forget(storage); });
}

void finish_interrupted_removal(ReaderFiles& storage) {
  const auto removal = Removal::load(storage);
  bool is_there = true;
  // When the stat fails, nobody knows whether the book is there, so the note stays for another
  // opening.
  if (!removal || !attempt([&] { is_there = storage.stat(removal->book, {}).has_value(); })) return;
  // A book that is still there was not removed, so its belongings are kept and just the note goes.
  is_there ? void(attempt([&] { Removal::forget(storage); })) : finish_removal(storage, *removal);
}

// calibre notes the name of a book's thumbnail in a file that is named after the book's path.
void remove_calibre_cover(ReaderFiles& storage, const std::string& book) {
  attempt([&] {
    const std::string record = join_path(calibre_thumbnails, collections::sha1_hex(core::lower(book)));
    const auto text = read_whole(storage, record, 4096);
    if (!text || !core::is_utf8(*text)) return;
    const std::string_view name = core::trim(*text);
    if (name.starts_with("thumbnail_") && name.ends_with(".jpg") && !name.contains('/')) {
      // The index is read afresh here, and an entry of this very book would count as a use.
      if (!is_in_use(ThumbIndex::load(storage), name))
        attempt([&] { storage.remove(join_path(shown_thumbnails, name), {}); });
      attempt([&] { storage.remove(join_path(calibre_thumbnails, name), {}); });
    }
    storage.remove(record, {});
  });
}

}  // namespace kindle
