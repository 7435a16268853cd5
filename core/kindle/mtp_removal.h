#pragma once
#include <optional>
#include <string>

#include "core/devices/volume/files.h"

namespace kindle {

// Removes what belonged to a book whose file has gone, unless another book uses it too: sidecar folder, thumbnail,
// entries in our indexes and calibre's. `listed_thumbnail` is for one that we did not write. Never fails.
void tidy_after(devices::ReaderFiles& storage, const std::string& book_path,
                const std::optional<std::string>& listed_thumbnail);

}  // namespace kindle
