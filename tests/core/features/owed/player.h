#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/features/devices/backend.h"
#include "core/features/features.h"
#include "core/interface/library.h"
#include "local/file_store.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/loop.h"

// One reader's computers, of which "here" can be broken off at any step: a request, an answer, a change of its library
// on the disk, a step on an e-reader's files.
namespace player {

namespace fs = std::filesystem;

enum class Break {
  none,
  once,       // the step fails, and the next one succeeds: a busy service, a full disk, a bad spot on a reader
  for_long,   // from there on the line, the disk or the cable is gone, for ten minutes or until the deed is given up
  cancelled,  // the reader presses "Cancel"
  sign_out,
  program_ends  // before the step: all that is not on a disk by then is lost
};

class Steps {
 public:
  // Counts from now on, and breaks off at step `at`, from 1. When the program ends, `keep_disks` copies them.
  void begin(Break kind, std::size_t at, std::function<void()> keep_disks);
  void end() { begin(Break::none, 0, {}); }

  bool take(const std::string& what);  // false: it must fail. Called on any thread, before the step
  void mend();                         // from now on no step fails
  Break broken() const;                // how, so far
  std::vector<std::string> taken() const;

 private:
  mutable std::mutex mutex_;  // held while the disks are copied, too: whoever comes to a step meanwhile waits
  Break kind_{}, broken_{};
  bool is_mended_ = false;
  std::size_t at_ = 0;
  std::function<void()> keep_disks_;
  std::vector<std::string> taken_;
};

// Each change of a database and each new file below the folder is a step.
struct DiskWatch {
  DiskWatch(const fs::path& folder, Steps& steps);
  ~DiskWatch();
};

// A service with the sample world, and e-readers to plug in. What lies in the folder goes on.
struct World {
  World(const fs::path& folder, int day);              // it begins in the morning of this day
  void until(const std::function<bool()>& condition);  // time passes while nothing else does

  const fs::path folder;
  Steps steps;  // of the computer "here"
  const DiskWatch disk{folder / "here", steps};
  support::TestLoop loop;
  support::ManualClock clock;
  local::LocalService service;

 private:
  std::atomic<int> served_ = 0, serving_ = 0;
};

[[noreturn]] void fail(const std::string& told);

struct BrokenOff {};  // thrown where nobody hears an answer any more

class Computer {
 public:
  Computer(World& world, const std::string& name);
  ~Computer();

  const interface::Clients* operator->() const { return &features_.clients(); }
  cache::Cache& cache() { return *core.accounts.current()->cache; }

  // The answer. Throws what the reader would be told, and BrokenOff.
  template <class T>
  T get(core::Result<T> result) {
    if (!result) throw core::Failure(result.error());
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }
  template <class T>
  T get(core::Call<T> call) {
    std::optional<core::Result<T>> result;
    const auto caller = std::make_shared<core::Caller>(world_.loop);
    std::move(call).start(caller, [&](core::Result<T> answer) { result = std::move(answer); });
    world_.until([&] { return result || is_broken_off(*caller); });
    if (result) return get(*std::move(result));
    caller->gone = true;
    caller->stop.request_stop();
    throw BrokenOff();
  }

  void sign_in();  // unless somebody is
  void sync();
  void sync_later();  // a few times

  void plug(const std::string& kind);
  void do_chores();  // as the window when a reader was plugged in
  void eject();
  void pull_cable();
  std::string reader;  // the id of the one that is plugged in

 private:
  bool is_broken_off(core::Caller& caller);

  World& world_;
  const bool is_watched_;
  bool has_cancelled_ = false;
  local::FileStore store_;
  local::Hub hub_;
  std::string kind_;

 public:
  service::Core core;

 private:
  features::Features features_;
};

void copy_disk(const fs::path& from, const fs::path& to);  // files may come and go meanwhile

// Does it "here" until it breaks off at this step, and starts the program anew.
struct Ended {
  std::string told;  // to the reader
  std::vector<std::string> steps;
};
Ended break_off(World& world, std::unique_ptr<Computer>& here, Break kind, std::size_t at,
                const std::function<void()>& deed);

}  // namespace player
