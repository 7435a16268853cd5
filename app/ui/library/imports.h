#pragma once
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;

extern const std::vector<std::string> importableEndings;  // "epub", ...

// Files on their way into the library, one after the other. More files join the running batch.
class Imports {
 public:
  explicit Imports(LibraryModel&);

  struct Count {
    std::size_t done = 0, total = 0;
    bool operator==(const Count&) const = default;
  };
  struct Failed {
    std::string file, message;
    bool operator==(const Failed&) const = default;
  };
  static constexpr std::chrono::seconds refreshPause{3};
  Prop<std::optional<Count>> importing{};
  Prop<std::vector<Failed>> failed{};           // shown at the end of a batch; emptied by who has read it
  std::size_t total() const { return total_; }  // files among which those failed

  void importFiles(const std::vector<std::string>& paths);
  void choose();  // asks for files
  void cancel();

 private:
  void next();
  void ended();
  LibraryModel& library_;
  std::vector<std::filesystem::path> waiting_;
  std::size_t total_ = 0;
  int batch_ = 0;  // answers for an earlier one are late
  Timer refresh_;  // of the list, now and then
  Job job_;
};

}  // namespace app
