/*
 * Finds and reads what the widgets show, and changes nothing on disk. A caller can compare two
 * stamps to learn whether the snapshot has to be loaded again.
 */
#include "app/ui/widgets/store.h"

#include <sys/stat.h>

#include "core/base/files.h"

namespace widgets {

static constexpr std::uint64_t largestSnapshot = 1 << 20;  // bytes
static constexpr const char* snapshotName = "snapshot.json";

std::optional<model::WidgetSnapshot> WidgetStore::load() const {
  try {
    // Only a FileError counts as having no snapshot; another kind of exception goes on to the
    // caller.
    return model::decode_widget_snapshot(core::read_file(directory / snapshotName, largestSnapshot));
  } catch (const core::FileError&) { return {}; }
}

std::optional<std::filesystem::path> WidgetStore::cover(const std::optional<std::string>& name) const {
  constexpr std::string_view folder = "covers/";
  if (!name || !name->starts_with(folder)) return {};
  const std::string file = name->substr(folder.size());
  // What follows the prefix must be one plain file name: "covers/a.jpg" passes, while
  // "covers/../a" and "covers/a/b" give nothing.
  if (file.empty() || file.contains("..") || file.contains('/') || file.contains('\0')) return {};
  return directory / *name;
}

WidgetStore::Stamp WidgetStore::stamp() const {
  struct stat file;
  if (::stat((directory / snapshotName).c_str(), &file) != 0) return {};
  // A replaced file has another inode, and one rewritten in place another change time, even at the
  // same size.
  return {std::int64_t(file.st_ino), file.st_size, file.st_ctim.tv_sec, file.st_ctim.tv_nsec};
}

}  // namespace widgets
