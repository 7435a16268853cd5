/*
 * Answers from the stored info and report, and keeps what each import was asked for.
 */
#include "tests/fakes/calibre_client.h"

namespace fakes {

core::Call<interface::CalibreLibraryInfo> FakeCalibreClient::calibreLibraryInfo(std::filesystem::path library) {
  // Writes the path into the stored info too, so it stays there after the call.
  return library_.later("calibreLibraryInfo", [&] { return info.path = library, info; });
}

core::Call<interface::CalibreImportReport> FakeCalibreClient::importCalibreLibrary(
    std::filesystem::path library, model::CalibreReadColumns read_columns, bool ratings,
    std::function<void(interface::CalibreProgress)> listener) {
  imports.push_back({library, read_columns, ratings});
  on_progress = std::move(listener);
  return library_.later("importCalibreLibrary", [&] {
    // Goes through on_progress, as listener was moved from.
    for (const interface::CalibreProgress& step : progress) on_progress(step);
    return report;
  });
}

}  // namespace fakes
