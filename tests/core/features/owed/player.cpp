/*
 * Runs computers against a local service, e-readers in folders and a clock that moves only when
 * told, and breaks off what they do at a chosen step. Database commits, flushes of new files,
 * requests and file steps on the reader all ask Steps::take whether they may go on. World::until
 * drives the loop and the clock while something is awaited. break_off sets the break, runs the
 * deed and starts the computer anew, from the disks as they were at the break if the program ended
 * there.
 */
#include "tests/core/features/owed/player.h"

#include <sqlite3.h>

#include <algorithm>
#include <regex>

#include "core/interface/devices.h"

namespace player {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t first_morning = 1'780'300'800'000, day_ms = 86'400'000;

// SQLite's hook for new connections and fsync get no object of ours, so the one watch that can
// stand at a time is kept here. watched_folder counts only while watched is set.
std::mutex watched_mutex;
fs::path watched_folder;
Steps* watched = nullptr;

// Whoever watches changes of this file. They may be asked only once the lock is free.
Steps* watcher_of(const fs::path& file) {
  const std::lock_guard lock(watched_mutex);
  return file.native().starts_with(watched_folder.native() + "/") ? watched : nullptr;
}

int may_not_commit(void* database) {
  const fs::path file = sqlite3_db_filename(static_cast<sqlite3*>(database), "main");
  Steps* const steps = watcher_of(file);
  // Anything but 0 makes SQLite roll the commit back.
  return steps && !steps->take("a change of " + file.filename().string());
}

// SQLite calls this for each connection that is opened. One opened while nothing is watched gets
// no hook; with a hook, the file is looked at only at each commit.
int watch_database(sqlite3* database, char**, const void*) {
  const std::lock_guard lock(watched_mutex);
  if (!watched) return SQLITE_OK;
  sqlite3_commit_hook(database, may_not_commit, database);
  return SQLITE_OK;
}

// "PUT /v1/social/works/…/my-status": one name, whatever it is about.
std::string name_of(const local::Visit& visit) {
  std::string name = visit.method + " ";
  for (std::size_t at = 0, end; at < visit.path.size(); at = end) {
    // A part runs from its slash to the next. With an id of 36 characters it has 37, more than 30,
    // and becomes "/…"; "/my-status" has 10 and stays.
    end = std::min(visit.path.find('/', at + 1), visit.path.size());
    name += end - at > 30 ? "/…" : visit.path.substr(at, end - at);
  }
  return name;
}

const char* name_of(devices::FileStep step) {
  constexpr const char* names[] = {"list",  "stat", "space",  "open",   "read",        "create",
                                   "write", "sync", "rename", "remove", "make folder", "sync folder"};
  return names[static_cast<int>(step)];
}

}  // namespace

// In place of the system's: a new file gets its name once it has been flushed.
extern "C" int fsync(int file) {
  std::error_code unknown;
  const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(file), unknown);
  Steps* const steps = watcher_of(path);
  if (!steps || fs::is_directory(path, unknown)) return 0;
  if (steps->take("a new file")) return 0;
  errno = ENOSPC;
  return -1;
}

void fail(const std::string& told) { throw core::Failure(core::ErrorCategory::internal, told); }

void Steps::begin(Break kind, std::size_t at, std::function<void()> keep_disks) {
  const std::lock_guard lock(mutex_);
  // Steps count from 1, so with at as 0 none breaks.
  kind_ = kind, at_ = at, keep_disks_ = std::move(keep_disks);
  broken_ = Break::none;
  is_mended_ = false;
  taken_.clear();
}

void Steps::mend() {
  const std::lock_guard lock(mutex_);
  is_mended_ = true;
}

bool Steps::take(const std::string& what) {
  const std::lock_guard lock(mutex_);
  // Once things fail for long or the program has ended, steps are refused and no longer listed
  // until mended.
  if (broken_ == Break::for_long || broken_ == Break::program_ends) return is_mended_;
  taken_.push_back(what);
  if (taken_.size() != at_) return true;
  broken_ = kind_;
  // This step has not been done yet, so the copy shows the disks just before it. It is made under
  // the lock, where other steps wait; keep_disks_ must not take a step itself.
  if (kind_ == Break::program_ends) keep_disks_();
  // A cancel or sign-out lets the step through; is_broken_off brings it to the caller.
  return kind_ == Break::none || kind_ == Break::cancelled || kind_ == Break::sign_out;
}

Break Steps::broken() const {
  const std::lock_guard lock(mutex_);
  return broken_;
}

std::vector<std::string> Steps::taken() const {
  const std::lock_guard lock(mutex_);
  return taken_;
}

DiskWatch::DiskWatch(const fs::path& folder, Steps& steps) {
  // Registered once in the process, and only for connections opened later, so a watch has to stand
  // before the library opens.
  static const int once = sqlite3_auto_extension(reinterpret_cast<void (*)()>(watch_database));
  EXPECT_EQ(once, SQLITE_OK);
  const std::lock_guard lock(watched_mutex);
  watched_folder = folder;
  watched = &steps;
}

DiskWatch::~DiskWatch() {
  const std::lock_guard lock(watched_mutex);
  watched = nullptr;
}

World::World(const fs::path& folder, int day)
    : folder(folder), clock(first_morning + day * day_ms), service(folder / "service", clock) {
  service.add_sample_world();
  service.accept_token("ann", "ann@example.org");
  service.door = [this](local::Visit& visit, const std::function<void()>& serve) {
    const std::string name = name_of(visit);
    if (!steps.take(name)) {
      // Only Break::once is answered with a status, which the count of steps picks: at step 4, 4 %
      // 3 is 1, so 503.
      if (steps.broken() != Break::once) return visit.write("");
      constexpr int refusals[] = {500, 503, 429};
      if (visit.path == "/v1/uploads")
        return visit.answer(403, R"({"type":"","title":"Full","status":403,"category":"quota_exceeded"})");
      return visit.answer(refusals[steps.taken().size() % 3], "", {{"Retry-After", "60"}});
    }
    // Not counted as being served, or until would take the service for busy and hold the clock.
    if (visit.path == "/v1/live") return serve();  // a line that stays open
    if (visit.path == "/v1/sync/ops")              // many pages of a few edits
      visit.query = std::regex_replace(visit.query, std::regex("limit=\\d+"), "limit=3");
    ++served_, ++serving_;
    const std::shared_ptr<void> until_served(nullptr, [this](void*) { --serving_; });
    // A second step for requests that may change something: the service does it, yet the computer
    // does not hear so.
    if (visit.method != "GET") visit.loses_answers = !steps.take("the answer to " + name);
    serve();
  };
}

void World::until(const std::function<bool()>& condition) {
  int idle = 0, seen = 0;
  const auto end = clock.now() + 10min;
  loop.until([&] {
    if (condition()) return true;
    idle = std::exchange(seen, served_) == seen && serving_ == 0 ? idle + 1 : 0;
    // The clock stands while a request is served. While idle grows it moves by 10, 20, then 30 ms,
    // so long waits pass in few rounds.
    clock.advance(10ms * idle);
    // What fails for long is mended after ten minutes of this clock, so that work that tries again
    // and again can end.
    if (clock.now() > end && steps.broken() == Break::for_long) steps.mend();
    return false;
  });
}

Computer::Computer(World& world, const std::string& name)
    : world_(world),
      is_watched_(name == "here"),
      store_(world.folder / name),
      hub_(world.folder / "readers"),
      core({world.service.url(), world.service.issuer(), world.folder / name, false}, world.clock, store_),
      features_(core, hub_.backend()) {
  // Only "here" takes steps on the reader. A single failure is an I/O error, the other breaks look
  // like a reader that is gone.
  if (is_watched_)
    hub_.readers.before_step = [&steps = world.steps](devices::FileStep step, std::string_view path) {
      const std::string what = path.empty() ? "a step" : name_of(step) + (" \"" + std::string(path) + '"');
      if (steps.take(what + " on the reader")) return 0;
      return steps.broken() == Break::once ? EIO : ENODEV;
    };
  sign_in();
  get(features_.clients().devices->start());
}

Computer::~Computer() { core.finish(); }

bool Computer::is_broken_off(core::Caller& caller) {
  if (!is_watched_) return false;
  const Break broken = world_.steps.broken();
  if (broken == Break::cancelled && !std::exchange(has_cancelled_, true)) caller.stop.request_stop();
  return broken == Break::sign_out || broken == Break::program_ends;
}

void Computer::sign_in() {
  if (!core.session.is_signed_in())
    core.session.adopt({"ann", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
}

void Computer::sync() {
  get(features_.clients().core->sync([](auto) {}));
}

void Computer::sync_later() {
  // Two minutes are more than the 60 seconds that World's refusals ask for, so each pass may try
  // again.
  for (int pass = 0; pass < 3; ++pass) {
    world_.clock.advance(2min);
    sync();
  }
}

void Computer::plug(const std::string& kind) {
  const fs::path folder = hub_.folder / kind;
  if (const auto firmware = local::reader_kind(kind).after_eject; firmware && fs::exists(folder))
    firmware(folder);  // however it was unplugged
  reader = hub_.plug(kind_ = kind);
  world_.until([&] {
    const auto all = features_.clients().devices->devices();
    return std::ranges::any_of(
        all, [&](const auto& one) { return one.id == reader && one.state == model::DeviceState::ready; });
  });
}

void Computer::do_chores() {
  interface::DeviceClient& devices = *features_.clients().devices;
  get(devices.listBooks(reader, {}));
  const model::DevicePullReport report = get(devices.syncWithLibrary(reader, {}));
  // The call can succeed although single books failed, so the report is turned into a failure that
  // break_off can tell.
  if (!report.failed.empty()) fail(report.failed[0].message);
  if (report.end != model::DevicePullReport::End::complete) fail(report.stop_reason);
  get(devices.importHighlights(reader, {}));
}

void Computer::eject() {
  const auto is_at_rest = [&](const auto& device) { return !device.busy; };  // what was cancelled may still end
  world_.until([&] { return std::ranges::all_of(features_.clients().devices->devices(), is_at_rest); });
  get(features_.clients().devices->eject(reader));
  pull_cable();
}

void Computer::pull_cable() {
  hub_.unplug(kind_);
  world_.until([&] { return features_.clients().devices->devices().empty(); });
  reader.clear();
}

void copy_disk(const fs::path& from, const fs::path& to) {
  // The program may still run and its files vanish, so errors on single files are passed over.
  // That goes for a file that exists in to as well: it is not overwritten.
  std::error_code gone;
  fs::create_directories(to);
  for (const auto& entry : fs::directory_iterator(from, gone)) {
    if (entry.is_directory(gone))
      copy_disk(entry.path(), to / entry.path().filename());
    else
      fs::copy_file(entry.path(), to / entry.path().filename(), gone);
  }
}

// Into the same files: a library that lies in another one takes itself for a copy.
static void put_back(const fs::path& from, const fs::path& to) {
  fs::create_directories(to);
  std::vector<fs::path> newer;
  for (const auto& entry : fs::recursive_directory_iterator(to))
    if (!entry.is_directory() && !fs::exists(from / entry.path().lexically_relative(to))) newer.push_back(entry);
  for (const fs::path& file : newer) fs::remove(file);
  fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
}

Ended break_off(World& world, std::unique_ptr<Computer>& here, Break kind, std::size_t at,
                const std::function<void()>& deed) {
  const char* const disks[] = {"here", "readers"};
  const fs::path at_the_end = world.folder.native() + " at the end";
  world.steps.begin(kind, at, [&] {
    for (const char* disk : disks) copy_disk(world.folder / disk, at_the_end / disk);
  });
  Ended ended;
  try {
    deed();
  } catch (const core::Failure& failure) {
    ended.told = failure.error().is_cancelled() ? "cancelled" : failure.error().message;
  } catch (const BrokenOff&) { ended.told = "nothing"; }
  const Break broken = world.steps.broken();
  const bool has_ended = broken == Break::program_ends;
  ended.steps = world.steps.taken();
  if (!has_ended) world.steps.end();
  if (broken == Break::sign_out) here->get((*here)->core->signOut());
  // Its files must be closed before they are put back. Where the program ends, steps are refused
  // until that is done, so what the computer still tries as it goes down reaches neither service
  // nor reader.
  here.reset();
  if (has_ended) {
    for (const char* disk : disks) put_back(at_the_end / disk, world.folder / disk);
    fs::remove_all(at_the_end);
    world.steps.end();
  }
  here = std::make_unique<Computer>(world, "here");
  return ended;
}

}  // namespace player
