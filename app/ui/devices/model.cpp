/*
 * Keeps the state behind the views of connected readers: which are there, which one is selected,
 * its books, and the work being done on them. A change told by the client leads to refresh(),
 * which compares the new list with the old one, queues chores, mends the selection and reads the
 * books again. Work the user asks for passes through begin(), which allows one activity at a time,
 * and ended() clears it and refreshes. Background chores run beside this and give way to it. After
 * stop(), refresh() and begin() do nothing.
 */
#include "app/ui/devices/model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/devices/texts.h"
#include "app/ui/library/leave_question.h"
#include "core/base/log.h"
#include "core/json/codec.h"
#include "core/model/problem.h"

namespace app {

using model::Capabilities;
using model::DeviceState;

// The constructor dereferences the devices client, so the model may be asked for only when that
// client exists. Callers get null otherwise.
DevicesModel* devicesOf(LibraryModel& library) {
  return library.clients.devices ? &library.get<DevicesModel>() : nullptr;
}

DevicesModel::DevicesModel(LibraryModel& library)
    : library(library),
      whereabouts(*library.clients.devices),
      client_(*library.clients.devices),
      toast_time_(library.surroundings.after),
      pull_pause_(library.surroundings.after),
      last_words_(library.surroundings.after),
      details_([this] { return client_.booksOnDevice(selectedID.peek()); },
               [this](core::Result<std::vector<Book>> books) {
                 // A failed answer leaves the former list and selection as they are.
                 if (!books) return;
                 Ids kept;
                 // The selection is cut down to what is still there: with a and b selected and an
                 // answer of b and c, b stays. This has to come before the books are moved out.
                 for (const Book& book : *books)
                   if (selectedBookKeys.peek().contains(book.device_key)) kept.insert(book.device_key);
                 details = *std::move(books);
                 selectedBookKeys = std::move(kept);
               }),
      missing_([this] { return client_.notInLibrary(selectedID.peek()); },
               [this](const core::Result<std::uint32_t>& count) {
                 if (count) notInLibrary = *count;
               }) {
  selectedID.react([this] { showSelected(); });
  LeaveQuestion& question = library.get<LeaveQuestion>();
  question.addText([this]() -> std::optional<Unsaved> {
    // Holds its own share of the edit, so it lives on in this function even when editing is set to
    // null below.
    const std::shared_ptr<LinkedEdit> edit = *editing;
    if (!edit || !edit->editor->isDirty()) return {};
    const MetadataEditor& form = *edit->editor;
    if (!form.isSaving && !form.isTyped()) {  // left here by an earlier run: the next form shows it again
      edit->editor->leave(), editing = nullptr;
      return {};
    }
    // Asked before the test for saving that follows, which then sees whatever state keep() has
    // left the form in.
    if (!form.isSaving && form.issues->empty() && !*form.error) keep();  // typed since the others were
    if (form.isSaving) return Unsaved{};
    return Unsaved{form.question(), [this] { editing = nullptr; }};
  });
  // The handle is kept so that ended() can ask whether the user is waiting for this very work.
  sending_ = question.addWork([this]() -> std::optional<Unsaved> {
    if (!isSending()) return {};
    const LeaveWords words{"Books are still being sent", "Keep Sending", "Leave Anyway"};
    return Unsaved{"What isn't on the e-reader yet would have to be sent again.", {}, words};
  });
}

// --- Following the readers

void DevicesModel::watch() {
  // Listening begins before the client is started, so that changes told during the start aren't
  // missed.
  changes_ = client_.onChange([this](interface::DevicesChanged) { refresh(); });
  control_.run(client_.start(), [this](const core::Result<void>& started) {
    // A cancelled start is no failure to show. The refresh follows in either case.
    if (!started && !started.error().is_cancelled()) unavailable = readable(started.error());
    refresh();
  });
}

void DevicesModel::stop() {
  // Set first, so that a refresh or a new activity set off by the cancelling below finds the model
  // ended.
  has_ended_ = true;
  changes_ = {};
  work_.cancel(), chore_job_.cancel(), control_.cancel();
}

// Steps depend on their order: find() searches the old list until devices is assigned, and the new
// one from there on.
void DevicesModel::refresh() {
  if (has_ended_) return;
  std::vector<Device> now = client_.devices();
  const bool isPulling = running() && running()->kind == Activity::pulling;
  for (Device& device : now) {
    if (isPulling && running()->deviceID == device.id) device.busy = true;  // also between two books
    const Device* const before = find(device.id);
    // True for a reader that wasn't known, one that wasn't ready before, and one that was listed
    // and no longer is. Those get their chores again; a reader that was ready and stays as it was
    // gets none.
    const bool isNew = !before || before->state != DeviceState::ready || (before->is_listed && !device.is_listed);
    if (isNew && device.can(&Capabilities::list_books))  // it may be listed since another account was signed in
      chores_[device.id].insert(device.is_listed ? Activity::pulling : Activity::listing);
    if (isNew && device.can(&Capabilities::read_annotations)) chores_[device.id].insert(Activity::importingHighlights);
  }
  devices = now;
  // Results of a reader that has left go with it.
  std::erase_if(results_, [this](const auto& results) { return !find(results.first); });

  // If the selected reader is gone, the first one present takes over, or an empty id when none is
  // left.
  if (!selected()) selectedID = now.empty() ? "" : now.front().id;
  const SidebarItem& place = library.navigation.selection.peek();
  // A sidebar that stood on the vanished reader follows the selection, unless something lies on
  // top in the navigation.
  if (place.kind == devicesKind && !place.name.empty() && !find(place.name) && !library.navigation.top())
    library.navigation.selection = SidebarItem{devicesKind, selectedID.peek()};

  const auto isOrphan = [this](const std::optional<Activity>& job) { return job && !find(job->deviceID); };
  // Work whose reader has vanished gets a short while to end by itself. Both jobs are tested again
  // when the time is up, as the reader may have come back or the work ended by then. A chore is
  // cancelled silently, while a lost activity is also told to the user.
  if (isOrphan(running()) && !last_words_.isRunning())
    last_words_.start(lastWordsTime, [this, isOrphan] {
      if (isOrphan(chore)) chore_job_.cancel();
      if (!isOrphan(activity)) return;
      work_.cancel();
      say(std::string(model::headline(model::DeviceProblemKind::disconnected)), Toast::failure);
    });

  // A pull tells of each book; the library, and with it all that hangs on it, is read again now and then.
  if (!isPulling)
    readAgain();
  else if (!pull_pause_.isRunning())
    pull_pause_.start(Imports::refreshPause, [this] { library.reload(); });
  nextChore();
}

void DevicesModel::readAgain() {
  // Comes before the test for a selected reader, since the copies of library books matter without
  // one too.
  whereabouts.changed();
  if (selectedID.peek().empty()) return;
  details_.run();
  missing_.run();
}

// Requests still under way are cancelled first, or the former reader's answer could fill the lists
// just emptied for the new one.
void DevicesModel::showSelected() {
  details_.cancel(), missing_.cancel();
  selectedBookKeys = Ids();
  details = std::vector<Book>();
  notInLibrary = 0;
  readAgain();
}

// The pointer leads into the current list and holds only until refresh() assigns the next one.
const DevicesModel::Device* DevicesModel::find(const std::string& id) const {
  const auto found = std::ranges::find(*devices, id, &Device::id);
  return found == devices->end() ? nullptr : &*found;
}

// Null unless exactly one key is selected and its book is in the list.
const DevicesModel::Book* DevicesModel::selectedDetail() const {
  if (selectedBookKeys->size() != 1) return nullptr;
  const auto found = std::ranges::find(*details, *selectedBookKeys->begin(), &Book::device_key);
  return found == details->end() ? nullptr : &*found;
}

// --- What the user is told

const DevicesModel::Results& DevicesModel::resultsOf(const std::string& id) const {
  static const Results none;
  // The value isn't used; reading it ties whoever draws the results to the counter that results()
  // raises.
  static_cast<void>(*results_version_);
  const auto found = results_.find(id);
  return found == results_.end() ? none : found->second;
}

// For writing: raises the counter and creates an entry if the reader has none. Code that just
// reads should use resultsOf(), which does neither.
DevicesModel::Results& DevicesModel::results(const std::string& id) {
  results_version_ = results_version_.peek() + 1;
  return results_[id];
}

// A progress message stays until something replaces or dismisses it, and is remembered in working_
// so that ended() can recognise it. Messages of other styles go away after toastTime.
void DevicesModel::say(std::string message, Toast::Style style) {
  toast = Toast{std::move(message), style};
  if (style != Toast::progress) return toast_time_.start(toastTime, [this] { dismissToast(); });
  toast_time_.cancel();
  working_ = *toast;
}

static void logShown(const core::CoreError& error) {
  core::log(core::Level::warn, "app", "shown: " + json::encode(error.category) + ' ' + error.message,
            {{"category", "devices"}});
}

// Cancelling is the user's or the model's own doing and is neither logged nor shown.
void DevicesModel::report(const core::CoreError& error) {
  if (error.is_cancelled()) return;
  logShown(error);
  lastError = error;
}

// --- Operations

bool DevicesModel::begin(Activity next) {
  const Device* const device = find(next.deviceID);
  if (!device || has_ended_) return false;
  if (activity) {
    say(busyText(*device), Toast::failure);
    return false;
  }
  putOffChore();
  activity = std::move(next);
  return true;
}

// A pull reports many times for each book; the window is drawn again only for what the eye can tell.
static bool looksAlike(const DevicesModel::Activity& a, const DevicesModel::Activity& b) {
  const auto percent = [](const DevicesModel::Activity& activity) {
    // Cuts to whole percents: 0.451 and 0.459 both give 45 and look alike. An unknown part gives
    // -100, which no real share can equal.
    return int(100 * partDone(activity).value_or(-1));
  };
  // Without earlier progress nothing looks alike, so the first report is shown. For a pull a
  // change of phase alone doesn't count.
  return a.progress && percent(a) == percent(b) &&
         (a.kind == DevicesModel::Activity::pulling || a.progress->phase == b.progress->phase);
}

interface::DeviceClient::Report DevicesModel::progressOf(Job& job, Prop<std::optional<Activity>>& shown) {
  return job.report<model::Progress>([&shown](const model::Progress& progress) {
    // A report may arrive after the work has been cleared; it must not bring it back.
    if (!shown.peek()) return;
    Activity next = *shown.peek();
    next.progress = progress;
    // With several books, converting counts within one book. Had 2 of 5 been shown, those numbers
    // stay and just the phase changes, so the bar doesn't jump back.
    if (next.count > 1 && progress.phase == model::Progress::Phase::converting) {  // each from its own beginning
      const model::Progress ofAll = shown.peek()->progress.value_or(model::Progress{});
      next.progress->done = ofAll.done;
      next.progress->total = ofAll.total;
    }
    if (!looksAlike(*shown.peek(), next)) shown = std::move(next);
  });
}

// Said once: where its progress was shown, else in an alert.
void DevicesModel::failed(const core::CoreError& error) {
  if (error.is_cancelled() || !working_) return report(error);
  logShown(error);
  say(readable(error), Toast::failure);
}

void DevicesModel::ended() {
  // Read while activity is still set, because the next lines clear it.
  const bool hasAdded = activity->kind == Activity::pulling || activity->kind == Activity::addingToLibrary;
  const bool hasSent = isSending();
  activity = std::nullopt;
  // Dismisses the toast only if it is still the progress message; a success or failure said since
  // then stays.
  if (*toast == std::exchange(working_, {})) dismissToast();
  if (hasAdded) libraryChanged();
  refresh();
  // Anything but a success toast counts as failed, no toast included. Someone waiting to leave
  // until the sending is done is then kept here.
  const bool hasFailed = !toast.peek() || toast.peek()->style != Toast::success;
  if (LeaveQuestion& question = library.get<LeaveQuestion>(); hasSent && hasFailed && question.waitsFor(sending_))
    question.stay();  // and the reader sees why
}

// The user's activity goes first; a background chore is cancelled only when there is none.
void DevicesModel::cancel() { (activity ? work_ : chore_job_).cancel(); }

void DevicesModel::control(core::Call<void> call) {
  control_.run(std::move(call), [this](const core::Result<void>& done) {
    if (!done) report(done.error());
    refresh();
  });
}

// --- Removing

void DevicesModel::requestDelete(const Ids& keys) {
  // Keys that are no longer in the list drop out, and if none is left no question is asked. Of
  // three books, one linked and kept, one with a possible match and one with neither, the last
  // makes onlyCopies 1 and the second sets hasDoubtful.
  Removal removal{.deviceID = selectedID};
  for (const Book& book : *details) {
    if (!keys.contains(book.device_key)) continue;
    removal.titles[book.device_key] = book.title;
    removal.onlyCopies += !book.library_book_id && !book.possible_book;
    removal.hasDoubtful |= book.possible_book || (book.library_book_id && !book.is_kept);
  }
  if (!removal.titles.empty() && canDelete(*selected())) pendingDelete = removal;
}

void DevicesModel::requestDelete(const model::BookDevicePresence& copy) {
  const Device* const device = find(copy.device_id);
  if (!device || !copy.device_key || !device->can(&Capabilities::delete_books)) return;
  // Told before the question is asked, so the user doesn't confirm a removal that begin() would
  // refuse.
  if (activity) return say(busyText(*device), Toast::failure);
  // The book may have left the library. Its device key then stands in for the title, and the copy
  // counts as the only one.
  const auto book = library.clients.core->book(copy.book_id);
  pendingDelete = Removal{
      device->id, {{*copy.device_key, book ? displayTitle(*book) : *copy.device_key}}, !book, book && !copy.is_kept};
}

void DevicesModel::confirmDelete(const Removal& confirmed) {
  // Copied first, since the argument may refer to pendingDelete itself, which the next line
  // clears.
  const Removal removal = confirmed;
  pendingDelete = std::nullopt;
  if (!begin({removal.deviceID, Activity::deleting})) return;
  std::vector<std::string> keys;
  for (const auto& [key, title] : removal.titles) keys.push_back(key);
  run(client_.deleteBooks(removal.deviceID, keys),
      [this, removal](const std::vector<model::DeviceDeleteFailure>& failures) {
        std::vector<std::string> lines;
        for (const auto& [key, problem] : failures) {
          const auto title = removal.titles.find(key);
          const bool isBought = problem.kind == model::DeviceProblemKind::unsupported;  // from a Kobo's own store
          lines.push_back(
              (title == removal.titles.end() ? key : title->second) + ": " +
              (isBought ? "This book can only be removed on the reader itself." : model::problem_text(problem)));
        }
        // The problems are listed with the reader's results, so a toast is needed only when that
        // reader isn't in view. It tells the first one.
        const bool isInSight = library.navigation.selection->kind == devicesKind && selectedID == removal.deviceID;
        if (!lines.empty() && !isInSight) say(lines.front(), Toast::failure);
        // Replaces the former list, so a removal without failures clears old problems.
        results(removal.deviceID).problems = std::move(lines);
      });
}

}  // namespace app
