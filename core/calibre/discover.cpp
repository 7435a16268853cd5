#include "core/calibre/discover.h"

#include <algorithm>
#include <functional>

#include "core/base/files.h"
#include "core/json/value.h"

namespace calibre {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t most_settings = 4 << 20;  // bytes

// Null when the file is not there, too large, or no JSON.
json::Value settings(const fs::path& file) try {
  json::Value value;
  json::Error unread;
  if (!json::decode(core::read_file(file, most_settings), value, unread)) return {};
  return value;
} catch (const core::FileError&) { return {}; }

}  // namespace

std::vector<Candidate> discover(const fs::path& config, const fs::path& home) {
  std::vector<Candidate> found;
  const auto add = [&](fs::path path, CandidateSource source, std::uint64_t uses) {
    path = path.lexically_normal();
    if (!path.has_filename()) path = path.parent_path();  // "/books/" is "/books"
    std::error_code unreadable;
    const bool confirmed = fs::is_regular_file(path / "metadata.db", unreadable);
    // The present library stays though it can't be read: the user can then be asked for the right to.
    if (!path.is_absolute() || (!confirmed && source != CandidateSource::current)) return;
    if (std::ranges::find(found, path, &Candidate::path) == found.end())
      found.push_back({std::move(path), source, uses, confirmed});
  };

  const json::Value usage = settings(config / "gui.json")["library_usage_stats"];
  const json::Value present = settings(config / "global.py.json")["library_path"];
  if (const std::string* path = present.text())
    add(*path, CandidateSource::current, usage[*path].natural().value_or(0));

  std::vector<std::pair<std::string, std::uint64_t>> recent;  // by path
  if (const json::Value::Object* folders = usage.object())
    for (const auto& [path, uses] : *folders) recent.emplace_back(path, uses.natural().value_or(0));
  std::ranges::stable_sort(recent, std::greater(), &std::pair<std::string, std::uint64_t>::second);
  for (const auto& [path, uses] : recent) add(path, CandidateSource::recent, uses);
  add(home / "Calibre Library", CandidateSource::by_default, 0);
  return found;
}

}  // namespace calibre
