#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace model {

enum class CalibreSource { current, recent, by_default };

// A folder that calibre's settings name as a library.
struct CalibreCandidate {
  std::filesystem::path path;
  CalibreSource source{};
  std::uint64_t uses = 0;
  bool confirmed = false;  // its database is there
  bool operator==(const CalibreCandidate&) const = default;
};

struct CalibreColumn {  // made by the reader of the library
  std::string label, name;
  bool is_date = false;
  bool operator==(const CalibreColumn&) const = default;
};

// The reader's own columns that tell which books were read, and when.
struct CalibreReadColumns {
  std::optional<std::string> read, date;  // labels
  bool operator==(const CalibreReadColumns&) const = default;
};

}  // namespace model
