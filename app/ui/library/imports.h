#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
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
struct Unsaved;

// Files on their way into the library, one after the other. More files join the running batch. While the service is out
// of reach they wait, and go on by themselves.
class Imports {
 public:
  explicit Imports(LibraryModel&);

  struct Count {
    std::size_t done = 0, total = 0;
    bool waits = false;        // for the service
    std::uint8_t percent = 0;  // of the file that is being sent
    std::uint32_t known = 0;   // whose books were here before
    std::uint32_t added = 0;
    bool operator==(const Count&) const = default;
  };
  struct Failed {
    std::string file, message;
    bool operator==(const Failed&) const = default;
  };
  static constexpr std::chrono::seconds refreshPause{3}, retryPause{5}, limitPause{30};
  static constexpr int mostTries = 20;  // of a file that breaks off although the service answers
  Prop<std::optional<Count>> importing{};
  Prop<bool> isOffered{false};                  // by the first steps, so books may soon come
  Prop<std::vector<Failed>> failed{};           // shown at the end of a batch; emptied by who has read it
  std::size_t total() const { return total_; }  // files among which those failed

  void importFiles(const std::vector<std::string>& paths);
  // The same for what was dropped or typed, which may be anything. False when no book is among it.
  bool importBooks(std::vector<std::string> paths);
  void choose();  // asks for files
  void cancel();
  std::vector<std::string> left() const;  // files on their way
  std::optional<Unsaved> unsaved() const;

 private:
  struct File {
    std::filesystem::path path;
    int tries = 0;
  };
  void next();
  void fail(const File&, const core::CoreError&);
  void wait(const core::CoreError& why);
  void ended();
  LibraryModel& library_;
  std::deque<File> waiting_;
  std::size_t total_ = 0;
  int batch_ = 0;  // answers for an earlier one are late
  Timer refresh_;  // of the list, now and then
  Timer retry_;
  Job job_;
};

}  // namespace app
