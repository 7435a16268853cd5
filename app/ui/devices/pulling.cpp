// From a reader to the library: its books, its highlights, and how far each book was read.
#include <algorithm>

#include "app/ui/devices/model.h"
#include "app/ui/library/calibre_import.h"
#include "core/interface/highlights.h"

namespace app {

// --- Chores

// Books that are on their way into the library, or soon may be, since the first steps offer to import them, may be
// those of a reader, which would come a second time.
static bool isGrowing(LibraryModel& library) {
  return library.imports.importing.peek() || library.imports.isOffered.peek() ||
         (library.clients.calibre && library.get<CalibreImportModel>().isRunning());
}

void DevicesModel::putOffChore() {
  if (!chore) return;
  chores_[chore->deviceID].insert(chore->kind);
  chore_job_.cancel();
}

// What two looks at a reader have brought since it was plugged in. The second knows books that came after the first.
static model::HighlightCaptureReport ofBoth(const model::HighlightCaptureReport& first,
                                            model::HighlightCaptureReport second) {
  const std::uint32_t all = second.added + second.updated + second.unchanged,
                      linked = std::min(second.updated, first.unmatched);
  second.added += first.added;
  second.updated += first.updated - linked;
  second.unchanged = all - std::min(all, second.added + second.updated);
  second.unmatched += first.unmatched - linked;
  second.hidden += first.hidden;
  return second;
}

// Highlights before books, which take long, and once more behind them; and the selected reader before the others.
void DevicesModel::nextChore() {
  std::erase_if(chores_, [this](const auto& waiting) {
    const Device* const device = find(waiting.first);
    return waiting.second.empty() || !device || device->state != model::DeviceState::ready;
  });
  if (!library.account.isReady()) return;
  // What comes from a reader is compared with the library, which must be all here. Where the program starts without the
  // service, that is the one from before.
  const bool isHere =
      library.sync.hasSucceeded() || (library.sync.hasFailed.peek() && !library.browse.authors.peek().empty());
  const auto mayRun = [isHere, isGrowing = isGrowing(library)](Activity::Kind kind) {
    return kind == Activity::listing || (isHere && (kind != Activity::pulling || !isGrowing));
  };
  if (chore && !mayRun(chore->kind)) putOffChore();
  if (running()) return;
  const auto canRun = [&](const auto& waiting) { return std::ranges::any_of(waiting.second, mayRun); };
  auto next = chores_.find(selectedID);
  if (next == chores_.end() || !canRun(*next)) next = std::ranges::find_if(chores_, canRun);
  if (next == chores_.end()) return;
  auto& [id, kinds] = *next;
  const Device device = *find(id);
  const auto isNext = [&](Activity::Kind kind) { return kinds.contains(kind) && mayRun(kind); };
  const Activity::Kind kind = isNext(Activity::listing)               ? Activity::listing
                              : isNext(Activity::importingHighlights) ? Activity::importingHighlights
                                                                      : Activity::pulling;
  kinds.erase(kind);
  chore = Activity{id, kind};
  const auto progress = progressOf(chore_job_, chore);
  if (kind == Activity::listing)
    runChore(client_.listBooks(id, progress), [=, this](const auto&) { chores_[device.id].insert(Activity::pulling); });
  else if (kind == Activity::pulling)
    runChore(client_.syncWithLibrary(id, progress), [=, this](const auto& answer) { pulled(device, *answer); });
  else
    runChore(client_.importHighlights(id, progress), [=, this](const auto& answer) {
      const auto& before = resultsOf(device.id).highlights;
      captured(device.id, before ? ofBoth(*before, *answer) : *answer);
    });
}

template <class T, class F>
void DevicesModel::runChore(core::Call<T> call, F done) {
  chore_job_.run(std::move(call), [this, done](const core::Result<T>& answer) {
    const Activity was = **chore;
    chore = std::nullopt;
    if (answer)
      done(answer);
    else if (std::ranges::count(client_.devices(), was.deviceID, &Device::id))  // who unplugs a reader knows it
      report(answer.error());
    if (was.kind == Activity::pulling) libraryChanged();  // also by one that did not come to its end
    refresh();
  });
}

// The library has changed, and perhaps the service is there again, without which the last chores may have ended early.
void DevicesModel::reload() {
  if (const int returns = library.sync.returns.peek(); std::exchange(returns_, returns) != returns) {
    for (const Device& device : *devices) {
      if (device.is_listed) chores_[device.id].insert(Activity::pulling);
      if (device.can(&model::Capabilities::read_annotations)) chores_[device.id].insert(Activity::importingHighlights);
    }
  }
  countLooseHighlights();
  readAgain();
  nextChore();
}

// Of the highlights that came before their books, syncs link some by and by.
void DevicesModel::countLooseHighlights() {
  const auto hasLoose = [](const auto& one) { return one.second.highlights && one.second.highlights->unmatched > 0; };
  if (!library.clients.highlights || std::ranges::none_of(results_, hasLoose)) return;
  control_.run(library.clients.highlights->highlightCounts(),
               [=, this](const core::Result<model::HighlightCounts>& now) {
                 if (!now) return;
                 for (auto& one : results_) {
                   if (!hasLoose(one)) continue;
                   const std::uint32_t all = now->unmatched, told = one.second.highlights->unmatched;
                   auto& others = one.second.otherLoose;
                   if (!others) others = all - std::min(all, told);
                   if (all < *others + told) results(one.first).highlights->unmatched = all - std::min(all, *others);
                 }
               });
}

void DevicesModel::listBooks(const std::string& id) {
  chores_[id].insert(Activity::listing);
  nextChore();
}

void DevicesModel::libraryChanged() {
  pull_pause_.cancel();
  library.sync.settleInBackground();
}

// --- Highlights

void DevicesModel::importHighlights(const std::string& id) {
  const Device* const device = find(id);
  if (!device || !device->can(&model::Capabilities::read_annotations)) return;
  if (!begin({id, Activity::importingHighlights})) return;
  chores_[id].erase(Activity::importingHighlights);
  run(client_.importHighlights(id, progressOf(work_, activity)), [this, id](const auto& found) {
    results_[id].otherLoose.reset();
    captured(id, found);
  });
}

void DevicesModel::captured(const std::string& id, const model::HighlightCaptureReport& found) {
  results(id).highlights = found;
  countLooseHighlights();
  if (found.added || found.updated || found.hidden) libraryChanged();
}

// --- Books

void DevicesModel::addToLibrary(const Book& book, const std::string& id) {
  if (!begin({id, Activity::addingToLibrary})) return;
  say("Adding “" + book.title + "” to your library…", Toast::progress);
  run(client_.importFromDevice(id, book.device_key, progressOf(work_, activity)),
      [this, title = book.title](const core::Id&) { say("Added “" + title + "” to your library", Toast::success); });
}

void DevicesModel::addAllToLibrary(const std::string& id) {
  if (!begin({id, Activity::pulling})) return;
  run(client_.addAllToLibrary(id, progressOf(work_, activity)),
      [this, device = *find(id)](const auto& pull) { pulled(device, pull); });
}

void DevicesModel::pulled(const Device& device, const model::DevicePullReport& pull) {
  results(device.id).notAdded = pull.failed;
  // Those that were taken in while the books had to wait know theirs now.
  if (!pull.added.empty() && device.can(&model::Capabilities::read_annotations))
    chores_[device.id].insert(Activity::importingHighlights);
  // Nobody asked for it, and the window tells that the service is away: it would seem that a send was stopped.
  const bool isPutOff =
      !activity.peek() && library.sync.hasFailed.peek() && pull.end == model::DevicePullReport::End::stopped;
  const bool wentWrong = !pull.failed.empty() || (pull.is_interrupted() && !isPutOff);
  if (wentWrong || !pull.added.empty())
    say(model::summary(pull, device.name), wentWrong ? Toast::failure : Toast::success);
}

bool DevicesModel::autoAddBooks(const std::string& id) const {
  static_cast<void>(*settings_version_);
  return client_.autoAddBooks(id);
}

void DevicesModel::setAutoAddBooks(bool on, const std::string& id) {
  const core::Result<void> set = client_.setAutoAddBooks(id, on);
  settings_version_ = settings_version_.peek() + 1;
  if (!set) return report(set.error());
  if (on)
    chores_[id].insert(Activity::pulling);
  else if (chore && chore->kind == Activity::pulling && chore->deviceID == id)
    putOffChore();  // it began to add books, and goes on without
  nextChore();
}

}  // namespace app
