#pragma once
#include <filesystem>
#include <vector>

#include "core/model/library/calibre.h"

namespace calibre {

using Candidate = model::CalibreCandidate;
using CandidateSource = model::CalibreSource;

// The libraries that calibre's own settings name, the likeliest first. Never fails.
std::vector<Candidate> discover(const std::filesystem::path& config, const std::filesystem::path& home);

}  // namespace calibre
