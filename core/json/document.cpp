/*
 * Loads and saves whole files as JSON: a file that does not parse or is oversized is moved aside
 * and logged, and reading then gives false just as for a missing file.
 */
#include "core/json/document.h"

#include <cerrno>

#include "core/base/files.h"
#include "core/base/log.h"

namespace json {
namespace {

constexpr std::uint64_t largest = 256 << 20;  // none of our documents comes near

}  // namespace

bool read_document(const std::filesystem::path& path, const Type& type, void* to) {
  Error error;
  try {
    const std::optional<std::string> text = core::read_file_if_there(path, largest);
    if (!text) return false;
    if (read_whole(*text, type, to, error)) return true;
  } catch (const core::FileError& too_large) {
    // Only EFBIG, a file above the limit, counts as damage. Other read errors go on to the caller,
    // as the content may be intact and must stay in place.
    if (too_large.code != EFBIG) throw;
    error.message = too_large.what();
  }
  const std::filesystem::path aside = core::set_aside(path);
  core::log(core::Level::warn, "qvl_core::document", "damaged file set aside",
            {{"file", path.filename().string()}, {"as", aside.filename().string()}, {"err", error.message}});
  return false;
}

void write_document(const std::filesystem::path& path, const Type& type, const void* from) {
  core::write_file(path, write_whole(type, from, false));
}

}  // namespace json
