#pragma once
#include <cstdint>
#include <filesystem>
#include <vector>

namespace calibre {

enum class CandidateSource { current, recent, by_default };

struct Candidate {
  std::filesystem::path path;
  CandidateSource source{};
  std::uint64_t uses = 0;
  bool confirmed = false;  // its database is there

  bool operator==(const Candidate&) const = default;
};

// The libraries that calibre's own settings name, the likeliest first. Never fails.
std::vector<Candidate> discover(const std::filesystem::path& config, const std::filesystem::path& home);

}  // namespace calibre
