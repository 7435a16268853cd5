#include "app/ui/library/imports.h"

#include "app/ui/design/texts.h"
#include "app/ui/library/model.h"

namespace app {

const std::vector<std::string> importableEndings = {"epub", "pdf", "mobi", "azw3", "azw"};

Imports::Imports(LibraryModel& library) : library_(library), refresh_(library.surroundings.after) {}

void Imports::importFiles(const std::vector<std::string>& paths) {
  if (paths.empty() || !library_.account.isReady()) return;
  waiting_.insert(waiting_.end(), paths.begin(), paths.end());
  const auto running = importing.peek();
  if (!running && failed.peek().empty()) total_ = 0;
  total_ += paths.size();
  importing = Count{running ? running->done : 0, (running ? running->total : 0) + paths.size()};
  if (!running) next();
}

void Imports::choose() {
  library_.surroundings.desktop.openFiles(
      {.title = "Add Books", .endings = importableEndings, .many = true},
      [this, alive = library_.weak_from_this()](const std::vector<std::string>& files) {
        if (!alive.expired()) importFiles(files);
      });
}

void Imports::next() {
  if (waiting_.empty()) return ended();
  const std::filesystem::path file = waiting_.front();
  waiting_.erase(waiting_.begin());
  job_.run(library_.clients.core->importFile(file, [](const model::Progress&) {}),
           [this, file, batch = batch_](const core::Result<interface::ImportResult>& done) {
             if (batch != batch_) return;
             if (!done && done.error().is_cancelled) return cancel();
             if (!done)
               failed.edit([&](auto& files) { files.push_back({file.filename().string(), readable(done.error())}); });
             importing.edit([](auto& count) { ++count->done; });
             // A book that was added comes into the library with a sync.
             if (!refresh_.isRunning())
               refresh_.start(refreshPause, [this] { library_.sync.background(refreshPause, [] {}); });
             next();
           });
}

void Imports::ended() {
  refresh_.cancel();
  importing = std::nullopt;
  library_.sync.settleInBackground();
}

void Imports::cancel() {
  if (!importing.peek()) return;
  ++batch_;
  waiting_.clear();
  job_.cancel();
  ended();  // what was added until now stays
}

}  // namespace app
