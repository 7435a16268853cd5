/*
 * Fetches pictures over HTTP and keeps them on disk, one file per address, with the time until
 * which they may be used unasked and the service's tag for them. A call reads the file first, asks
 * the service only once that time is over, and falls back on the old bytes when the service is
 * unavailable. Writing a picture also trims the folder.
 */
#include "core/features/social/avatars.h"

#include <algorithm>
#include <filesystem>
#include <sstream>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/features/library/covers.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::size_t largest_picture = 8 << 20, folder_budget = 32 << 20;

// On disk: a line with the first two, then the picture.
struct Kept {
  std::uint64_t fresh_until = 0;  // seconds since 1970
  std::string etag, bytes;
};

std::optional<Kept> read_kept(const fs::path& file) {
  try {
    const std::string text = core::read_file(file, 2 * largest_picture);
    const std::size_t end = text.find('\n');
    if (end == text.npos) return {};
    Kept kept{.bytes = text.substr(end + 1)};
    // A line that doesn't start with a number leaves 0 and no etag, so the picture counts as stale
    // and is fetched whole.
    std::istringstream(text.substr(0, end)) >> kept.fresh_until >> kept.etag;
    return kept;
  } catch (const core::FileError&) { return {}; }
}

void keep(const fs::path& file, const Kept& kept) {
  try {
    core::make_private_folder(file.parent_path());
    core::write_file(file, std::to_string(kept.fresh_until) + " " + kept.etag + "\n" + kept.bytes);

    std::vector<std::tuple<fs::file_time_type, std::uintmax_t, fs::path>> files;
    for (const auto& each : fs::directory_iterator(file.parent_path()))
      files.emplace_back(each.last_write_time(), each.file_size(), each.path());
    std::ranges::sort(files, std::greater());
    // Newest first, so the oldest go: with files of 7 MiB each, the fifth brings the sum to 35 and
    // is removed, as is each older one.
    for (std::uintmax_t sum = 0; const auto& [written, size, path] : files)
      if ((sum += size) > folder_budget) fs::remove(path);
  } catch (const std::exception& error) {
    core::log(core::Level::debug, "qvl_core::avatars", "couldn't keep a picture", {{"error", error}});
  }
}

// Expects lower case: "public, max-age=600, immutable" gives 600. With 0 the next call asks the
// service again.
std::uint64_t seconds_allowed(const std::string& rules) {
  constexpr std::string_view name = "max-age=";
  const std::size_t at = rules.find(name);
  if (at == rules.npos || rules.contains("no-cache")) return 0;
  const std::string_view rest = std::string_view(rules).substr(at + name.size());
  return core::read_number<std::uint32_t>(rest.substr(0, rest.find_first_of(", "))).value_or(0);
}

}  // namespace

std::string avatar_url(const Context& context, std::string_view handle, std::uint32_t pixels) {
  while (handle.starts_with('@')) handle.remove_prefix(1);
  const std::string size = std::to_string(std::clamp<std::uint32_t>(pixels, 32, 512));
  return context.core.api.url("/v1/social/users/" + net::form_encode(handle) + "/avatar?size=" + size).text();
}

std::string avatar(const Context& context, const std::string& url, const core::Stop& stop) {
  // Hashing the address gives a name of fixed length without slashes. Another size is another
  // address, and so another file.
  const fs::path file = context.core.data_folder.path / "avatars" / core::hex(core::blake3(url));
  const std::uint64_t now = context.clock.unix_ms() / 1000;
  std::optional<Kept> kept = read_kept(file);
  if (kept && now < kept->fresh_until) return kept->bytes;

  net::Request request{.url = url};
  if (kept && !kept->etag.empty()) request.headers.push_back({"If-None-Match", kept->etag});
  const api_client::ApiClient& api = context.core.api;
  try {
    net::Response response = api.http().following(5, api.base().scheme == "https").waiting(15s).send(request, stop);
    if (response.ok()) {
      const std::string* const etag = response.headers.find("ETag");
      // The old picture is replaced only once the whole body is in, so a transfer that breaks off
      // leaves it for the fallback below.
      kept = {0, etag ? *etag : "", response.all(stop, largest_picture)};
      check_picture(kept->bytes);
    } else if (response.status != 304 || !kept) {
      throw api_client::ApiError::refusal(response.status);
    }

    const std::string* const control = response.headers.find("Cache-Control");
    const std::string rules = control ? core::lower_ascii(*control) : "";
    // A 304 comes here too: it renews the time, and writing the file again makes it the newest in
    // the folder.
    kept->fresh_until = now + seconds_allowed(rules);
    if (!rules.contains("no-store")) keep(file, *kept);
  } catch (const core::Failure& failure) {
    std::error_code none;
    // After a refusal the file goes, so that no later call serves it. A removal that fails must
    // not hide the failure itself, hence the error code.
    if (failure.error().is_refusal()) fs::remove(file, none);
    if (!kept || failure.error().category != core::ErrorCategory::unavailable) throw;
  }
  return kept->bytes;
}

}  // namespace features
