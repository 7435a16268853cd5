#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/stop.h"
#include "core/formats/palm_db.h"

namespace formats::mobi {

// A book's text and what belongs to it, found by the record that describes them: record 0, or the header of a KF8 part.
// Both kinds of book store them in the same way.
class TextRecords {
 public:
  // `kind` is the word for the book in errors: "MOBI" or "KF8". All must outlive this.
  TextRecords(const PalmDb& database, std::uint64_t header, std::string_view kind);

  std::uint32_t field(std::uint64_t at) const;  // `none` when the header is too short for it
  // The record that a field names, counted from the header's own.
  std::optional<std::uint64_t> named_record(std::uint64_t at) const;

  std::string read_text(const core::Stop& stop) const;
  std::vector<std::string> read_images(std::uint64_t first, const core::Stop& stop) const;  // up to the first marker

 private:
  const PalmDb& database_;
  std::uint64_t index_;
  std::string_view kind_;
  ByteView header_;
};

}  // namespace formats::mobi
