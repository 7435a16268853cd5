#pragma once
#include <filesystem>
#include <functional>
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
  Prop<std::optional<Count>> importing{};
  Prop<std::vector<Failed>> failed{};  // of the last batch, shown once at its end; emptied by who has read it

  void importFiles(const std::vector<std::string>& paths);
  void choose();  // asks for files
  void cancel();

  // Whatever else adds books while it runs. Sign-out cancels all of it.
  std::vector<Action> cancelOthers;
  void clear();

 private:
  void next();
  LibraryModel& library_;
  std::vector<std::filesystem::path> waiting_;
  int batch_ = 0;  // answers for an earlier one are late
  Timer refresh_;  // of the list: at most once a second
  Job job_;
};

}  // namespace app
