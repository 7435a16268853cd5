/*
 * Clears away what a book leaves on a Kindle's storage once its file has gone: the sidecar folder,
 * the thumbnail with its copy, and calibre's cover. tidy_after first deals with the sidecar
 * folder, then loads the thumbnail index once and takes the book's entry out of it. That reduced
 * index decides both for our thumbnail and for calibre's whether another book still needs the
 * picture.
 */
#include "core/kindle/mtp_removal.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/kindle/collections.h"
#include "core/kindle/model.h"
#include "core/kindle/thumbnails.h"

namespace kindle {
namespace {

using devices::attempt, devices::folder_of, devices::join_path, devices::ReaderFiles, devices::stem_of;

void remove_sidecar_folder(ReaderFiles& storage, const std::string& book) {
  const std::string stem = core::lower(stem_of(devices::name_of(book))), folder = sidecar_folder(book);
  // The book's own file must be gone by now, or it would count as a user itself. With "A.azw3"
  // removed, an "a.pdf" beside it still keeps the folder.
  const auto uses_it = [&](const devices::FolderEntry& other) {
    return !other.is_folder && core::lower(stem_of(other.name)) == stem;
  };
  if (std::ranges::any_of(storage.list(folder_of(book), {}), uses_it)) return;
  devices::only_log("qvl_kindle::mtp", "sidecar folder not removed", [&] { storage.remove(folder, {}); });

  ApnxIndex index = ApnxIndex::load(storage);
  // The slash keeps the entries of a folder whose name merely begins the same way.
  if (std::erase_if(index.files, [&](const auto& entry) { return entry.first.starts_with(folder + "/"); }) > 0)
    index.save(storage);
}

bool is_in_use(const ThumbIndex& index, std::string_view thumbnail) {
  return std::ranges::any_of(index.files, [&](const auto& entry) { return entry.second.name == thumbnail; });
}

// calibre notes the name of a book's thumbnail in a file that is named after the book's path.
void remove_calibre_cover(ReaderFiles& storage, const std::string& book, const ThumbIndex& others) {
  const std::string record = join_path(calibre_thumbnails, collections::sha1_hex(core::lower(book)));
  const auto text = read_whole(storage, record, 4096);
  if (!text || !core::is_utf8(*text)) return;
  const std::string_view name = core::trim(*text);
  if (name.starts_with("thumbnail_") && name.ends_with(".jpg") && !name.contains('/')) {
    if (!is_in_use(others, name)) attempt([&] { storage.remove(join_path(shown_thumbnails, name), {}); });
    attempt([&] { storage.remove(join_path(calibre_thumbnails, name), {}); });
  }
  storage.remove(record, {});
}

}  // namespace

void tidy_after(ReaderFiles& storage, const std::string& book, const std::optional<std::string>& listed_thumbnail) {
  attempt([&] { remove_sidecar_folder(storage, book); });

  ThumbIndex index = ThumbIndex::load(storage);
  // Taken out before the question of use is asked, because the book's own entry would otherwise
  // always answer yes.
  const auto entry = index.files.extract(book);
  const std::string thumbnail = entry ? entry.mapped().name : listed_thumbnail.value_or("");
  if (is_thumbnail_name(thumbnail) && !is_in_use(index, thumbnail)) remove_thumbnail(storage, thumbnail);
  if (entry) attempt([&] { index.save(storage); });
  attempt([&] { remove_calibre_cover(storage, book, index); });
}

}  // namespace kindle
