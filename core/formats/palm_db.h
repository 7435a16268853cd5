#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/formats/bytes.h"

namespace formats::mobi {

// The database of numbered records that a MOBI or AZW3 file is. Borrows the file's bytes.
class PalmDb {
 public:
  explicit PalmDb(ByteView file);

  const std::string& name() const { return name_; }
  std::uint64_t count() const { return offsets_.size(); }
  const std::vector<std::uint64_t>& offsets() const { return offsets_; }
  std::optional<ByteView> record(std::uint64_t index) const;  // absent also when its range is no sound one

 private:
  ByteView file_;
  std::string name_;
  std::vector<std::uint64_t> offsets_;
};

// A text record without the entries that follow its text; `flags` are the header's extra data flags.
ByteView strip_trailing_entries(ByteView record, std::uint16_t flags);
// Whether a record ends the run of images: FLIS, FCIS, FDST, BOUNDARY or the end of the file.
bool is_marker_record(ByteView record);

}  // namespace formats::mobi
