#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/base/ids.h"
#include "core/model/library/calibre.h"

namespace interface {

// What an import would bring.
struct CalibreLibraryInfo {
  std::filesystem::path path;
  std::uint32_t books = 0;
  std::uint32_t importable = 0, imported = 0;  // have a file; of those, are here already
  std::uint64_t bytes = 0;                     // still to be sent
  std::uint32_t rated = 0;
  std::vector<model::CalibreColumn> columns;
  model::CalibreReadColumns read_columns;  // a guess
  std::uint32_t marked_read = 0;           // by that guess
  bool operator==(const CalibreLibraryInfo&) const = default;
};

enum class CalibreStage { uploading, applying, ratings, done };

struct CalibreProgress {
  CalibreStage stage{};
  std::uint32_t done = 0, total = 0;  // books, however they ended
  std::optional<std::string> title;
  bool operator==(const CalibreProgress&) const = default;
};

struct CalibreFailure {
  std::string title, message;
  bool operator==(const CalibreFailure&) const = default;
};

struct CalibreImportReport {
  std::uint32_t added = 0, matched = 0;    // new to the service; it had the file
  std::uint32_t skipped = 0, no_file = 0;  // brought by an earlier import; nothing to bring
  std::vector<CalibreFailure> failed;
  std::uint32_t marked_read = 0;
  std::optional<core::Id> ratings_import_id;
  std::uint64_t ratings_added = 0, ratings_waiting = 0;
  std::optional<std::uint64_t> ratings_retry_after_secs;
  std::optional<std::string> ratings_note;
  bool operator==(const CalibreImportReport&) const = default;
};

// The libraries that calibre keeps on this computer. Nothing of them is ever changed.
class CalibreClient {
 public:
  virtual ~CalibreClient() = default;

  virtual std::vector<model::CalibreCandidate> findCalibreLibraries() = 0;  // the likeliest first
  virtual bool canRead(const std::filesystem::path& library) = 0;           // its database
  virtual std::filesystem::path home() = 0;                                 // the user's folder

  virtual core::Call<CalibreLibraryInfo> calibreLibraryInfo(std::filesystem::path library) = 0;
  // Into the account that is open now, and no other. After a stop or a failure the books that were added stay, and the
  // next import brings the rest. `on_progress` is called on any thread; Job::report makes one.
  virtual core::Call<CalibreImportReport> importCalibreLibrary(std::filesystem::path library, model::CalibreReadColumns,
                                                               bool ratings,
                                                               std::function<void(CalibreProgress)> on_progress) = 0;
};

}  // namespace interface
