/*
 * Holds the Calibre answers a test can change before a call, and the traces it can check
 * afterwards. Finding libraries, checking access and the home folder answer directly, while info
 * and imports go through the shared library's later. An import adds to imports, replaces
 * on_progress, plays the progress steps and then gives report.
 */
#pragma once
#include "core/interface/calibre.h"
#include "tests/fakes/library.h"

namespace fakes {

// Gives its stored answers. They fail or wait as the library is told.
class FakeCalibreClient final : public interface::CalibreClient {
 public:
  explicit FakeCalibreClient(FakeLibrary& library) : library_(library) {}

  // What one import was asked to do. Comparable, so a test can match whole entries.
  struct Import {
    std::filesystem::path library;
    model::CalibreReadColumns read_columns;
    bool ratings = false;
    bool operator==(const Import&) const = default;
  };

  std::vector<model::CalibreCandidate> libraries;
  // A path not listed here can be read.
  std::set<std::filesystem::path> unreadable;
  interface::CalibreLibraryInfo info = {.books = 120,
                                        .importable = 118,
                                        .imported = 30,
                                        .bytes = 2'300'000,
                                        .rated = 5,
                                        .columns = {{"read", "Read"}, {"date_read", "Date read", true}},
                                        .read_columns = {"read", "date_read"},
                                        .marked_read = 12};  // of any path
  std::vector<interface::CalibreProgress> progress;          // reported as an import begins
  // Agrees with info above: of 118 importable books 30 are already imported, which leaves 88 to
  // add, and 88 + 30 + 2 makes the 120 books.
  interface::CalibreImportReport report = {.added = 88, .skipped = 30, .no_file = 2};
  std::vector<Import> imports;
  // Kept after the import ends, so a test can send further steps itself.
  std::function<void(interface::CalibreProgress)> on_progress;  // of the last import

  std::vector<model::CalibreCandidate> findCalibreLibraries() override { return libraries; }
  bool canRead(const std::filesystem::path& library) override { return !unreadable.contains(library); }
  std::filesystem::path home() override { return "/home/reader"; }
  core::Call<interface::CalibreLibraryInfo> calibreLibraryInfo(std::filesystem::path library) override;
  core::Call<interface::CalibreImportReport> importCalibreLibrary(
      std::filesystem::path library, model::CalibreReadColumns, bool ratings,
      std::function<void(interface::CalibreProgress)>) override;

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
