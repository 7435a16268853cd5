#pragma once
#include <array>
#include <filesystem>

#include "core/model/widgets/snapshot.h"

namespace widgets {

// The folder that Quarrendel writes and the widgets only read. It need not be there.
struct WidgetStore {
  std::filesystem::path directory;

  std::optional<model::WidgetSnapshot> load() const;
  // The file of a book's cover; nothing for a name that could lead elsewhere.
  std::optional<std::filesystem::path> cover(const std::optional<std::string>& name) const;

  // Differs whenever the snapshot does, and is had without reading it. All zero: there is none.
  using Stamp = std::array<std::int64_t, 4>;
  Stamp stamp() const;
};

}  // namespace widgets
