/*
 * Sends book files to the service one after the other and tells the reader how it went.
 * `importFiles` fills a queue and starts `next` only when no batch runs; the answer for a file
 * counts it, reports it as failed, queues it again or waits, and leads back to `next` until the
 * queue is empty. `importing` holds a value only while a batch runs. `cancel` raises `batch_`, by
 * which answers to the old batch are known and dropped.
 */
#include "app/ui/library/imports.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/leave_question.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/model/problem.h"

namespace app {

// Lower case and without the dot, as `importBooks` compares them; the file dialog gets the same
// list.
static const std::vector<std::string> importableEndings = {"epub", "pdf", "mobi", "azw3", "azw"};

// Of the service or the way to it, not of the file.
static bool isPassing(const core::CoreError& error) {
  using enum core::ErrorCategory;
  return error.category == unavailable || error.category == rate_limited || error.category == unauthenticated ||
         error.cause == core::Cause::service_away;
}

// Nothing new appears for it, and who opens a book from its folder wants to read it.
static void tellKnown(LibraryModel& library, const core::Id& id) {
  const auto book = library.clients.core->book(id);
  if (book)
    library.toasts.info("“" + displayTitle(*book) + "” is in your library already.", "import-known", "Read",
                        [&library, id] { library.navigation.openReader(id); });
}

// Where other things are in sight, as at the start, nothing changes when they have come. A single one may stand
// anywhere in the list.
static void tellAdded(LibraryModel& library, std::size_t books, const core::Id& single = {}) {
  Navigation& navigation = library.navigation;
  // A single book is never taken as seen, so outside the phone it gets the toast whose button
  // opens it.
  const bool isSeen = !single && navigation.selection.peek() == SidebarItem{} && !navigation.top();
  if (books == 0) return;
  const std::string words = "Added " + counted(books, "book") + " to your library.";
  if (navigation.phone || (isSeen && library.browse.query.peek().empty()))
    return library.surroundings.desktop.announce(words);
  library.toasts.info(words, "import-added", "Show", [&library, single] {
    library.browse.query = "";
    library.navigation.goTo({});
    if (single) library.navigation.openBook(single);
  });
}

Imports::Imports(LibraryModel& library)
    : library_(library), refresh_(library.surroundings.after), retry_(library.surroundings.after) {}

void Imports::importFiles(const std::vector<std::string>& paths) {
  if (paths.empty() || !library_.account.isReady()) return;
  for (const std::string& path : paths) waiting_.push_back({path});
  const bool isRunning = importing.peek().has_value();
  // Unread failures keep the sum going: after 3 files with one failure, 2 more make `total_` 5,
  // while the new batch counts 2.
  if (!isRunning && failed.peek().empty()) total_ = 0;
  total_ += paths.size();
  Count count = importing.peek().value_or(Count{});
  count.total += paths.size();
  importing = count;
  if (!isRunning) next();
}

bool Imports::importBooks(std::vector<std::string> paths) {
  const std::size_t others = std::erase_if(paths, [](const std::string& path) {
    // “A.EPUB” gives “.epub”, then “epub”. An empty ending is sorted out before `substr(1)`, which
    // would throw on it.
    const std::string ending = core::lower(std::filesystem::path(path).extension().string());
    return ending.empty() || !std::ranges::count(importableEndings, ending.substr(1));
  });
  importFiles(paths);
  if (others > 0)
    library_.toasts.info("Only EPUB, PDF, MOBI and AZW3 files can be added, and no folders.", "import-kind");
  return !paths.empty();
}

void Imports::choose() {
  library_.surroundings.desktop.openFiles(
      {.title = "Add Books", .endings = importableEndings, .many = true},
      [this, alive = library_.weak_from_this()](const std::vector<std::string>& files) {
        if (!alive.expired()) importBooks(files);
      });
}

void Imports::next() {
  if (waiting_.empty()) {
    // Of 3 files, 1 known and 2 added take this way; a file that came alone has been told of with
    // its answer.
    if (const Count& count = *importing.peek(); count.known > 0 && count.total > 1) {
      const std::string added = count.added > 0 ? "Added " + counted(count.added, "book") + ". " : "";
      library_.toasts.info(added + "Already in your library: " + std::to_string(count.known) + " of " +
                               counted(count.total, "file") + ".",
                           "import-known");
    } else if (count.known == 0 && total_ > 1) {
      tellAdded(library_, count.added);
    }
    return ended();
  }
  // Somebody else may be signing in.
  if (!library_.account.isReady()) return wait({.category = core::ErrorCategory::unauthenticated});
  // It stays at the front until its answer comes, so `left` names it too and a wait before sending
  // loses nothing.
  const File file = waiting_.front();
  const auto report = job_.report<model::Progress>([this](const model::Progress& now) {
    // Without a total, or with 0, there is nothing to divide by. 30 of 120 give 25, and `min`
    // keeps the result at 100 at most.
    if (now.phase != model::Progress::Phase::uploading || !now.total.value_or(0)) return;
    importing.edit(
        [&](auto& count) { count->percent = std::uint8_t(100 * std::min(now.done, *now.total) / *now.total); });
  });
  job_.run(library_.clients.core->importFile(file.path, report),
           [this, file, batch = batch_](const core::Result<interface::ImportResult>& done) {
             // Before the queue is touched: after a cancel its front may belong to a newer batch,
             // or be missing.
             if (batch != batch_) return;
             waiting_.pop_front();
             if (!done && done.error().is_cancelled()) return cancel();
             if (!done && isPassing(done.error()) && file.tries < mostTries) {
               // A rate limit costs no try. Other passing errors do, and with `tries` at 20 the
               // next one is final.
               const bool isLimit = done.error().category == core::ErrorCategory::rate_limited;
               waiting_.push_back({file.path, file.tries + !isLimit});  // the others need not wait for it
               return wait(done.error());
             }
             if (!done) fail(file, done.error());
             // After a counted try the book may be here from that very try, so it passes as added.
             const bool isKnown = done && done->deduplicated && !file.tries;
             if (done && total_ == 1)
               isKnown ? tellKnown(library_, done->book_id) : tellAdded(library_, 1, done->book_id);
             importing.edit([&](auto& count) {
               ++count->done, count->percent = 0;
               count->known += isKnown, count->added += done && !isKnown;
             });
             // A book that was added comes into the library with a sync, whose few words wait behind the next file.
             if (!refresh_.isRunning())
               refresh_.start(refreshPause, [this] { library_.sync.background(std::chrono::seconds(30), [] {}); });
             next();
           });
}

void Imports::fail(const File& file, const core::CoreError& why) {
  std::string line = why.message;  // without the path: the log may be sent to others
  if (const auto at = line.find(file.path.string()); at != line.npos)
    line.replace(at, file.path.string().size(), "the file");
  core::log(core::Level::warn, "app", "a file was not added to the library",
            {{"category", json::encode(why.category)}, {"error", line}});
  failed.edit([&](auto& files) { files.push_back({file.path.filename().string(), readable(why)}); });
}

// Until the service answers, so that its absence costs no file more than one try.
void Imports::wait(const core::CoreError& why) {
  // Only the first wait of a row shows the error; `waits` stays set through the retries.
  if (!importing.peek()->waits) library_.account.presentError(why, true);
  importing.edit([](auto& count) { count->waits = true; });
  retry_.start(why.category == core::ErrorCategory::rate_limited ? limitPause : retryPause, [this, why] {
    if (!library_.account.isReady()) return wait(why);  // the reader may sign in again
    // `me` is asked before a file is sent again. An error that isn't passing goes on as well, and
    // the file then gets its own answer.
    job_.run(library_.clients.core->me(), [this, batch = batch_](const core::Result<model::Me>& me) {
      if (batch != batch_) return;
      if (!me && isPassing(me.error())) return wait(me.error());
      importing.edit([](auto& count) { count->waits = false; });
      next();
    });
  });
}

// Emptying `importing` lets the next `importFiles` start a batch of its own. `failed` and `total_`
// stay for whoever reads the failures.
void Imports::ended() {
  refresh_.cancel();
  importing = std::nullopt;
  library_.sync.settleInBackground();
}

void Imports::cancel() {
  if (!importing.peek()) return;
  // Raised before the job is cancelled, so an answer that still arrives finds another number and
  // does nothing.
  ++batch_;
  waiting_.clear();
  retry_.cancel();
  job_.cancel();
  ended();  // what was added until now stays
}

std::vector<std::string> Imports::left() const {
  std::vector<std::string> paths;
  for (const File& file : waiting_) paths.push_back(file.path.string());
  return paths;
}

std::optional<Unsaved> Imports::unsaved() const {
  if (!*importing) return {};
  // With 2 of 5 files done it speaks of 3. No `discard` is given, so leaving only stops the wait
  // for them.
  return Unsaved{
      counted(importing->total - importing->done, "file") + " would have to be added again.", {}, importWords};
}

}  // namespace app
