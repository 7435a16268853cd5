#pragma once
#include <filesystem>

namespace local::sample {

// "Highlights.csv", to be imported: 30 passages of the sample books, one of a book that is not among them, and a bad
// row.
std::filesystem::path write_highlights(const std::filesystem::path& folder);

}  // namespace local::sample
