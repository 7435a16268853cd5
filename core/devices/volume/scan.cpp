/*
 * Finds the book files of a storage, and folders by the reader's own spelling. `scan` resolves its
 * roots with `find_folder`, and one `Walk` goes through them depth first, collecting in `found`
 * what passes the tests by name and then by `stat`. The result is sorted and freed of doubles at
 * the end. A stop is checked at each entry.
 */
#include "core/devices/volume/scan.h"

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "core/devices/volume/naming.h"
#include "core/model/devices/book.h"

namespace devices {
namespace {

using model::BookFormat;

constexpr std::string_view scan_log = "qvl_devices::msc::scan";
// Bounds the recursion of `walk`: a root has depth 0, and folders below depth 128 are not entered.
constexpr int deepest = 128;

struct Walk {
  ReaderFiles& files;
  const ScanParams& params;
  const core::Stop& stop;
  std::vector<ScannedFile> found;

  // Asked only for folders met on the way, so a root is walked whatever its name.
  bool may_enter(std::string_view name) const {
    const std::string lower = core::lower(name);
    if (name.starts_with('.') || lower == "lost.dir" || lower == "$recycle.bin" || lower == "system volume information")
      return false;
    // With the suffix ".sdr", a folder "Dune.SDR" is passed over, as both sides are lowered.
    return std::ranges::none_of(params.skip_suffixes, [&](auto& end) { return lower.ends_with(core::lower(end)); });
  }

  // A reader of EPUB also takes "Tale.kepub.epub".
  std::optional<BookFormat> accepted_format(std::string_view name) const {
    // Names with "._" in front are companion files that macOS leaves on such volumes, with the
    // ending of the book but not its content. When only the last ending fits, the format of the
    // whole name is still the one returned.
    const auto format = BookFormat::from_filename(name);
    if (!format || name.starts_with("._")) return {};
    const BookFormat by_last_ending = model::format_of_extension(name.substr(name.rfind('.')));
    const auto fits = [&](const BookFormat& taken) { return taken == *format || taken == by_last_ending; };
    return std::ranges::any_of(params.formats, fits) ? format : std::nullopt;
  }

  void take_file(const std::string& folder, const std::string& name) {
    // U+FFFD stands for bytes that were lost in decoding, so a path built from such a name would
    // not lead back to the file.
    if (!core::is_utf8(name) || name.contains("\uFFFD"))
      return core::log(core::Level::warn, scan_log, "skipping undecodable file name", {{"dir", folder}});
    const auto format = accepted_format(name);
    if (!format) return;
    const std::string path = join_path(folder, name);
    std::optional<FileStat> facts;
    attempt([&] { facts = files.stat(path, stop); });
    if (facts && !facts->is_folder) found.push_back({path, *format, *facts});
  }

  void walk(const std::string& folder, int depth) {
    std::vector<FolderEntry> entries;
    try {
      entries = files.list(folder, stop);
    } catch (const DeviceError& error) {
      // Without `descend` only the roots are listed, so a failure there is passed on. Otherwise
      // `entries` stays empty and the walk goes on with the next folder, even if a root failed.
      if (!params.descend) throw;
      core::log(core::Level::warn, scan_log, "skipping unlistable folder", {{"dir", folder}, {"error", error}});
    }
    for (const FolderEntry& entry : entries) {
      core::check(stop);
      if (!entry.is_folder)
        take_file(folder, entry.name);
      else if (params.descend && depth < deepest && core::is_utf8(entry.name) && may_enter(entry.name))
        walk(join_path(folder, entry.name), depth + 1);
    }
  }
};

}  // namespace

// Goes down level by level and makes nothing. A file with the wanted name does not count as the
// folder.
std::optional<std::string> find_folder(ReaderFiles& files, std::string_view folder, const core::Stop& stop) {
  std::string path;
  for (const std::string_view name : split_path(folder)) {
    const std::vector<FolderEntry> entries = files.list(path, stop);
    const std::string key = path_key(name);
    const auto entry = std::ranges::find_if(entries, [&](auto& e) { return e.is_folder && path_key(e.name) == key; });
    if (entry == entries.end()) return {};
    path = join_path(path, entry->name);
  }
  return path;
}

std::vector<ScannedFile> scan(ReaderFiles& files, const ScanParams& params, const core::Stop& stop) {
  // As the reader spells them: a book's key must be the same when it is placed and when it is listed.
  std::set<std::string> roots;
  for (std::string root : params.roots) {
    // A root that is not found keeps its given spelling. The set joins roots that prove to be one
    // folder, such as "books" and "Books".
    attempt([&] { root = find_folder(files, root, stop).value_or(root); });
    roots.insert(root);
  }
  // The empty path stands for the whole storage.
  if (roots.empty()) roots.emplace();

  Walk walk{files, params, stop};
  for (const std::string& root : roots) walk.walk(root, 0);
  std::vector<ScannedFile> found = std::move(walk.found);
  // Equal paths end up side by side, which `unique` needs.
  std::ranges::sort(found, {}, [](const ScannedFile& f) { return std::pair(folder_of(f.path), name_of(f.path)); });
  found.erase(std::ranges::unique(found, {}, &ScannedFile::path).begin(), found.end());  // one root inside another
  return found;
}

}  // namespace devices
