/*
 * Makes the thumbnails that a Kindle shows for its books, writes each together with a copy, and
 * puts lost ones back from the copies. A thumbnail's name is derived from the keys inside the
 * book, so write_thumbnail needs the book's bytes as well as its cover. The two restoring
 * functions differ in how they find a loss: restore_covers walks the copies and compares sizes,
 * restore_recorded_covers walks the ThumbIndex and compares digests.
 */
#include "core/kindle/thumbnails.h"

#include <algorithm>
#include <set>

#include "core/formats/error.h"
#include "core/formats/kfx.h"
#include "core/formats/thumbnail.h"
#include "core/kindle/apnx.h"
#include "core/kindle/model.h"

namespace kindle {

using devices::attempt, devices::join_path;

// The MOBI head is tried first, then KFX. If the KFX read fails, its details stay empty and
// thumbnail_name is asked without keys. A content id is preferred to the ASIN.
std::optional<std::string> thumbnail_of(formats::ByteView book) {
  if (const auto facts = apnx::mobi_facts(book)) return thumbnail_name(facts->asin, facts->cde_type);
  formats::kfx::Details kfx;
  attempt([&] { kfx = formats::kfx::read(book).second; });
  return thumbnail_name(kfx.content_id ? kfx.content_id : kfx.asin, kfx.cde_content_type);
}

bool is_thumbnail_name(std::string_view name) {
  // A name can come from an index or note on the reader; without a slash it cannot lead out of the
  // thumbnail folders.
  return name.starts_with("thumbnail_") && name.ends_with("_portrait.jpg") && !name.contains('/');
}

std::string make_thumbnail(formats::ByteView cover) {
  constexpr std::uint64_t side = 500;
  formats::thumbnail::Spec box{side, side, 75};
  if (const auto size = formats::thumbnail::dimensions(cover)) {  // the shorter side is rounded down
    // Including the side itself keeps small covers from being enlarged. A cover of 1000 x 1600
    // gives 312 x 500, one of 300 x 400 stays as it is, and a very narrow one is at least 1 wide.
    // If the dimensions cannot be told, the box stays 500 x 500.
    const std::uint64_t longer = std::max<std::uint64_t>({size->width, size->height, side});
    box.max_width = std::max<std::uint64_t>(size->width * side / longer, 1);
    box.max_height = std::max<std::uint64_t>(size->height * side / longer, 1);
  }
  try {
    return formats::thumbnail::generate(cover, box).jpeg;
  } catch (const formats::FormatError& error) { throw devices::DeviceError::io(error.what()); }
}

bool shows_thumbnails(devices::ReaderFiles& storage, const core::Stop& stop) {
  const auto folder = storage.stat(shown_thumbnails, stop);
  return folder && folder->is_folder;
}

std::optional<ThumbRecord> write_thumbnail(devices::ReaderFiles& storage, formats::ByteView book,
                                           formats::ByteView cover) {
  const auto name = thumbnail_of(book);
  if (!name) return {};
  const std::string jpeg = make_thumbnail(cover);
  for (const std::string_view folder : {shown_thumbnails, kept_thumbnails})
    storage.put(join_path(folder, *name), jpeg, {});
  // The digest is of the very bytes written to both folders, so it can be compared with the shown
  // file later.
  return ThumbRecord{*name, core::hex(core::blake3(jpeg))};
}

void remove_thumbnail(devices::ReaderFiles& storage, std::string_view name) {
  // Each folder has its own attempt, so a failure in the first still lets the copy go.
  for (const std::string_view folder : {shown_thumbnails, kept_thumbnails})
    attempt([&] { storage.remove(join_path(folder, name), {}); });
}

std::uint64_t restore_covers(devices::ReaderFiles& storage, const core::Stop& stop,
                             const std::function<bool()>& is_late) {
  bool is_shown = false;
  attempt([&] { is_shown = shows_thumbnails(storage, stop); });
  if (!is_shown) return 0;

  std::uint64_t restored = 0;
  // Names already dealt with. Our own copies come first, so calibre's copy of the same name is
  // passed over.
  std::set<std::string> seen;
  for (const std::string_view folder : {kept_thumbnails, calibre_thumbnails}) {
    std::vector<devices::FolderEntry> copies;
    attempt([&] { copies = storage.list(folder, stop); });
    for (const devices::FolderEntry& entry : copies) {
      core::check(stop);
      if (is_late && is_late()) return restored;
      if (entry.is_folder || !seen.insert(entry.name).second) continue;
      const std::string from = join_path(folder, entry.name), to = join_path(shown_thumbnails, entry.name);
      attempt([&] {
        const auto copy = storage.stat(from, stop), shown = storage.stat(to, stop);
        // Equal size is taken as the same picture, which spares reading both files.
        if (!copy || (shown && !shown->is_folder && shown->size == copy->size)) return;
        if (const auto bytes = storage.read_small(from, stop)) storage.put(to, *bytes, stop), ++restored;
      });
    }
  }
  return restored;
}

std::uint64_t restore_recorded_covers(devices::ReaderFiles& storage, const devices::Report& report,
                                      const core::Stop& stop) {
  constexpr std::uint64_t largest = 16 << 20;
  if (!shows_thumbnails(storage, stop)) return 0;
  const ThumbIndex index = ThumbIndex::load(storage);
  std::uint64_t restored = 0, done = 0;
  for (const auto& [book, record] : index.files) {
    // Counts before the work, and skipped records too: with three records it reports 0, 1 and 2 of
    // 3.
    if (report) report(done++, index.files.size());
    core::check(stop);
    if (record.name.contains('/')) continue;  // the index is a file of the reader, and could lead anywhere
    const std::string to = join_path(shown_thumbnails, record.name);
    const auto shown = read_whole(storage, to, largest, stop);
    // A missing thumbnail, or one above 16 MiB, comes back as nothing and so goes on to be
    // replaced. If there is no copy either, it is left as it is.
    if (shown && core::hex(core::blake3(*shown)) == record.blake3) continue;
    if (const auto copy = read_whole(storage, join_path(kept_thumbnails, record.name), largest, stop))
      storage.put(to, *copy, stop), ++restored;
  }
  return restored;
}

std::vector<model::MaintenanceReport> report_of_restored(std::uint64_t count) {
  // The text has the full count, while the number stops at the largest 32-bit value.
  return {{"kindle.restore_covers", "restored " + std::to_string(count) + " covers",
           static_cast<std::uint32_t>(std::min<std::uint64_t>(count, UINT32_MAX))}};
}

}  // namespace kindle
