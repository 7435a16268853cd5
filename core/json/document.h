#pragma once

#include <filesystem>
#include <optional>

#include "core/json/record.h"

namespace json {

// A damaged file is moved aside under a free name, so that the next save does not overwrite what the user had.
bool read_document(const std::filesystem::path& path, const Type& type, void* to);
void write_document(const std::filesystem::path& path, const Type& type, const void* from);

// Nothing when the file is missing or damaged. Throws core::FileError when it cannot be read.
template <class T>
std::optional<T> load_document(const std::filesystem::path& path) {
  std::optional<T> value(std::in_place);
  if (!read_document(path, TypeOf<T>::get(), &*value)) value.reset();
  return value;
}

// On the disk when this returns; the old file stays whole until then.
template <class T>
void save_document(const std::filesystem::path& path, const T& value) {
  write_document(path, TypeOf<T>::get(), &value);
}

}  // namespace json
