/*
 * Reads the whole file, up to the input limit, before it looks for a converter, so an unreadable
 * file is reported ahead of an unsupported pair of formats.
 */
#include "core/convert/convert_file.h"

#include "core/base/files.h"
#include "core/convert/error.h"

namespace convert {

std::string convert_file(const std::filesystem::path& path, const model::BookFormat& from, const model::BookFormat& to,
                         const Progress& progress, const core::Stop& stop) {
  const std::string book = core::read_file(path, formats::input_file.most);
  const Converter convert = find(from, to);
  if (!convert) throw ConvertError::unsupported(from, to);
  return convert(book, progress, stop).bytes;
}

}  // namespace convert
