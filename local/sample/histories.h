#pragma once
#include <filesystem>

namespace local::sample {

// A reading history in each layout: "History (Goodreads).csv", "History (StoryGraph).csv" and "History (generic).csv".
// In each, one row has only its title in common with a work of the catalog, and one has no title. Gives the first.
std::filesystem::path write_histories(const std::filesystem::path& folder);

}  // namespace local::sample
