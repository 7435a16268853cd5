/*
 * Builds the whole archive in memory, the text first and then the logs in order of their names,
 * and writes it in one go at the end. A log that can't be read is skipped and not counted.
 */
#include "core/service/diagnostics.h"

#include <algorithm>
#include <vector>

#include "core/base/files.h"
#include "core/base/text.h"
#include "core/formats/zip_writer.h"

namespace service {
namespace fs = std::filesystem;
namespace {

constexpr std::uint64_t largest_log = 64 << 20;  // many times what a log file grows to

// A folder that can't be listed gives an empty list, and an error on the way keeps what was found
// before it.
std::vector<fs::path> log_files(const fs::path& folder) {
  std::vector<fs::path> files;
  std::error_code unreadable;
  for (fs::directory_iterator at(folder, unreadable), end; !unreadable && at != end; at.increment(unreadable)) {
    if (at->path().extension() == ".log" && core::is_utf8(at->path().filename().native())) files.push_back(at->path());
  }
  std::ranges::sort(files, {}, &fs::path::native);
  return files;
}

}  // namespace

// Whatever category a failure had, it leaves here as internal, with its text behind a prefix.
int write_diagnostics(const fs::path& logs, const fs::path& archive, std::string_view about) try {
  formats::ZipWriter zip;
  zip.deflate("about.txt", about);
  int count = 0;
  for (const fs::path& file : log_files(logs)) {
    std::string bytes;
    try {
      bytes = core::read_file(file, largest_log);
    } catch (const core::FileError&) {
      continue;  // a folder, or removed by a rotation meanwhile
    }
    zip.deflate("logs/" + file.filename().string(), bytes);
    ++count;
  }
  core::write_file(archive, zip.finish());
  return count;
} catch (const core::Failure& failure) {
  throw core::Failure(core::ErrorCategory::internal, "diagnostics: " + readable(failure.error()));
}

}  // namespace service
