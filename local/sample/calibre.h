#pragma once
#include <filesystem>

namespace local::sample {

// Writes "Calibre Library" into `folder`, and beside it "calibre-settings", which name it. Gives the library; one that
// is there stays as it is. Each book has tags, every second a rating, every third was read; the first are the
// catalog's.
std::filesystem::path write_calibre(const std::filesystem::path& folder, int books = 40);

}  // namespace local::sample
