// From the library to a reader: books, their details, and that they were read.
#include <algorithm>
#include <map>
#include <string_view>

#include "app/ui/design/texts.h"
#include "app/ui/devices/model.h"
#include "app/ui/devices/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/leave_question.h"
#include "core/interface/reading.h"

namespace app {

using model::Capabilities;

// --- Sending

std::vector<DevicesModel::Device> DevicesModel::sendTargets() const {
  std::vector<Device> targets = devices;
  // Only the capability counts here. A reader that is blocked for now stays in the list, so that
  // its reason can be shown.
  std::erase_if(targets, [](const Device& device) { return !device.can(&Capabilities::send_books); });
  return targets;
}

// As far as it can be told without the library.
std::optional<std::string> DevicesModel::refusal(const Books& books, const std::string& id) const {
  // The first reason that applies is the one told, and the reader must be found before the checks
  // that use it. Only `activity` refuses, as a chore would yield.
  const Device* const device = find(id);
  if (!device) return std::string(model::no_device_text);
  if (activity) return busyText(*device);
  if (auto blocked = model::why_not_sending(*device)) return blocked;
  if (books.empty()) return "Select books to send.";
  return {};
}

// The plan's own `blocked` does not count: beyond what `refusal` knows, it only tells of a chore, and that yields.
static std::optional<std::string> whyNone(const model::DeviceSendPlan& plan, const std::string& name) {
  if (plan.items.empty()) return plan.blocked.value_or("These books can't be sent to " + name + ".");
  // One book that can go is enough: of three books with two problems, the third is sent and no
  // reason is given. Only when each has a problem does the first one's speak for all.
  const bool any = std::ranges::any_of(plan.items, [](const auto& item) { return !item.problem; });
  return any ? std::nullopt : plan.items.front().problem;
}

std::optional<std::string> DevicesModel::sendUnavailableReason(const Books& books, const std::string& id) {
  if (auto reason = refusal(books, id)) return reason;
  // While there is no plan yet, no reason is given and the button stays enabled. `refusal` has
  // passed, so `find` does not return null.
  const model::DeviceSendPlan* const plan = whereabouts.plan(books, id);
  return plan ? whyNone(*plan, find(id)->name) : std::nullopt;
}

void DevicesModel::send(const Books& books, const std::string& id) {
  if (const auto reason = refusal(books, id)) return say(*reason, Toast::failure);
  // Taken before the plan is asked for, so that a second click meets a running operation. The
  // count is that of all chosen books until the plan has sorted them.
  if (!begin({id, Activity::sending, books.size()})) return;
  // The reader is copied, as it may have left the list when the plan arrives.
  run(client_.sendPlan(id, books), [this, device = *find(id)](const model::DeviceSendPlan& plan) {
    const auto reason = whyNone(plan, device.name);
    // sendPlanned starts its own `run` within this answer, so `steps_` goes from 1 to 2 and back
    // to 1. The operation thus ends only after the books were sent.
    reason ? say(*reason, Toast::failure) : sendPlanned(device, plan);
  });
}

void DevicesModel::sendPlanned(const Device& device, const model::DeviceSendPlan& plan) {
  Books sendable;
  std::optional<std::string> note;
  std::vector<std::pair<core::Id, std::string>> refused;
  for (const auto& [book, conversion, problem] : plan.items) {
    problem ? void(refused.emplace_back(book, *problem)) : sendable.push_back(book);
    // Of the books that can go, the first with a conversion gives the note.
    if (!note && !problem) note = conversion;
  }
  // The first storage that can be written to; if there is none, the main one is named.
  const auto writable = std::ranges::find(device.storages, false, &model::StorageInfo::read_only);
  const model::StorageId storage = writable == device.storages.end() ? model::StorageId::main : writable->id;

  // The operation already runs, so `begin` would refuse it. This only replaces the count and note:
  // five chosen books with two refused leave three.
  activity = Activity{device.id, Activity::sending, sendable.size(), note};
  say(note.value_or("Sending " + counted(sendable.size(), "book") + " to " + device.name + "…"), Toast::progress);
  run(client_.sendBooks(device.id, sendable, storage, progressOf(work_, activity)),
      [this, device, refused, asked = plan.items.size()](const std::vector<model::DeviceSendOutcome>& outcomes) {
        chores_[device.id].insert(Activity::pulling);  // which reads the progress of what is new there
        // What the plan refused counts as failed too, together with what the reader reports.
        auto failures = refused;
        std::size_t sent = 0, there = 0;
        for (const model::DeviceSendOutcome& outcome : outcomes)
          outcome.problem ? void(failures.emplace_back(outcome.book_id, model::problem_text(*outcome.problem)))
                          : void(++(outcome.already_present ? there : sent));
        // The keys are views of the texts in `failures`, which must not change while this map is
        // in use.
        std::map<std::string_view, std::size_t> reasons;
        // Assigned even when nothing failed, which clears the lines of the send before.
        std::vector<std::string>& lines = results(device.id).problems = {};
        for (const auto& [id, why] : failures) {
          ++reasons[why];
          const auto book = library.clients.core->book(id);
          lines.push_back(book ? displayTitle(*book) + ": " + why : why);
        }
        if (failures.empty() && sent == 0) return say("Already on " + device.name, Toast::success);
        if (failures.empty()) return say("Sent " + counted(sent, "book") + " to " + device.name, Toast::success);
        // The reason that most books share is told, and the earliest of them on a tie.
        const auto most = std::ranges::max_element(failures, {}, [&](const auto& one) { return reasons[one.second]; });
        // Books that were there already count as sent here: of five asked, two sent, one there and
        // two failed make “Sent 3 of 5”.
        say("Sent " + std::to_string(sent + there) + " of " + std::to_string(asked) + " to " + device.name + ". " +
                most->second,
            Toast::failure);
      });
}

// --- Updating

void DevicesModel::updateOnDevice(const Book& book, const std::string& id) {
  if (!find(id) || !book.library_book_id) return;
  const std::string name = find(id)->name;
  if (book.read_only_reason) return say(*book.read_only_reason, Toast::failure);
  if (!book.can_update_in_place) return send({*book.library_book_id}, id);  // the file keeps its name, place and notes
  if (!begin({id, Activity::updating})) return;
  say("Updating “" + book.title + "” on " + name + "…", Toast::progress);
  run(client_.updateOnDevice(id, book.device_key, *book.library_book_id, progressOf(work_, activity)),
      [this, id, name, key = book.device_key](const model::DeviceSendOutcome& sent) {
        chores_[id].insert(Activity::pulling);
        // The same key means that the file was replaced where it was. Another key means a new
        // file, beside which the old one remains.
        say(sent.device_key == key
                ? "Updated on " + name + ". Reading progress is kept."
                : "Sent to " + name + ". The copy that was there has another format, and stays beside the new one.",
            Toast::success);
      });
}

void DevicesModel::updateOnDevice(const model::BookDevicePresence& copy) {
  // A presence names only the reader and the key, so the full Book is looked up in the reader's
  // list first. This is no operation yet; the other updateOnDevice begins one.
  control_.run(client_.booksOnDevice(copy.device_id), [this, copy](const core::Result<std::vector<Book>>& books) {
    if (!books) return report(books.error());
    for (const Book& book : *books)
      if (book.device_key == copy.device_key) return updateOnDevice(book, copy.device_id);
  });
}

void DevicesModel::edit(const Book& book, const std::string& id) {
  const auto linked = library.clients.core->book(book.library_book_id.value_or(core::Id()));
  if (!linked) return report(linked.error());
  editing = std::make_shared<LinkedEdit>(id, book, std::make_shared<MetadataEditor>(library, *linked, "device-book"));
}

// Needs `editing` to be set, which `keep` checks before it calls this.
void DevicesModel::saveEdit(MetadataEditor::Part part) {
  const auto ended = [this, edit = editing.peek().get()](bool saved) {
    if (saved) {
      edit->saved = true;
      // The library's views show the new details only after they are read again.
      library.reload();
    } else if (const auto& error = edit->editor->error.peek(); error && !library.get<LeaveQuestion>().isLeaving()) {
      library.account.presentError(*error);
    }
  };
  editing->editor->save(ended, part);
}

void DevicesModel::keep() {
  // Saves only what was typed, and only while the account is ready to take it.
  if (editing.peek() && editing.peek()->editor->isTyped() && library.account.isReady()) saveEdit(MetadataEditor::typed);
}

bool DevicesModel::isSending() const {
  // An update counts too, since it also brings a book of the library to the reader.
  return *activity && (activity->kind == Activity::sending || activity->kind == Activity::updating);
}

// --- Read

bool DevicesModel::isRead(const Book& book) const {
  // Read only for its effect: whoever shows this book is thereby told to ask again when the
  // library changes.
  static_cast<void>(*library.get<LibraryChanges>().count);
  return book.library_book_id && library.clients.reading && library.clients.reading->isRead(*book.library_book_id);
}

void DevicesModel::markRead(const Book& book, const std::string& id) {
  if (!book.library_book_id) return say("Add this book to your library first.", Toast::failure);
  if (!library.clients.reading) return;
  // The library comes first and the reader second, so a reader is not marked when the library has
  // failed.
  control_.run(library.clients.reading->markAsRead(*book.library_book_id), [this, id, key = book.device_key](
                                                                               const core::Result<void>& marked) {
    // The answer may come after the model has ended, when nothing more should be shown or started.
    if (has_ended_) return;
    if (!marked) return say(readable(marked.error()), Toast::failure);
    library.reload();
    control_.run(client_.markReadOnDevice(id, key), [this](const core::Result<model::DeviceMarkReadOutcome>& outcome) {
      // Without an answer from the reader this is still a success, because the library has its
      // mark by now; the text then speaks of the library alone.
      say(outcome ? outcome->message : "Marked as read in your library", Toast::success);
      refresh();
    });
  });
}

}  // namespace app
