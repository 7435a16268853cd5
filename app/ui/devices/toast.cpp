// What the devices' model says and asks, wherever the user is.
#include "app/ui/design/texts.h"
#include "app/ui/design/toast_view.h"
#include "app/ui/devices/texts.h"
#include "app/ui/devices/views.h"

namespace app {
namespace {

using Toast = DevicesModel::Toast;

// The toast's own message stands unless the activity can say something more exact: a conversion
// that has a note, or a transfer that belongs to sending. A transfer during another kind of
// activity keeps the message, and so does a conversion without a note, where activityText() would
// only say "Converting…".
std::string progressText(const Toast& toast, const DevicesModel::Activity& activity) {
  using enum model::Progress::Phase;
  if (!activity.progress) return toast.message;
  const bool isConverting = activity.progress->phase == converting && activity.note;
  const bool isSending = activity.progress->phase == transferring && activity.kind == DevicesModel::Activity::sending;
  return isConverting || isSending ? activityText(activity) : toast.message;
}

struct DeviceToast {
  DevicesModel& devices;
  View body() const {
    const std::optional<Toast>& toast = devices.toast;
    if (!toast) return {};
    const auto hold = [&devices = devices](bool on) { devices.holdToast(on); };
    // A progress toast whose activity is already gone is drawn here too, with the green check
    // mark, since there is nothing left to measure or cancel. After this branch the activity is
    // known to be set, which the double dereferences below depend on.
    if (toast->style != Toast::progress || !devices.activity) {
      const bool hasFailed = toast->style == Toast::failure;
      return QvlToastView{.message = toast->message,
                          .symbol = hasFailed ? "exclamationmark.triangle.fill" : "checkmark.circle.fill",
                          .tint = hasFailed ? QvlColor::orange : QvlColor::green,
                          .dismiss = [&devices = devices] { devices.dismissToast(); },
                          .hold = hold};
    }
    // Empty while the total is unknown; a spinner then takes the place of the bar.
    const auto part = partDone(**devices.activity);
    return QvlToastView{
        .message = progressText(*toast, **devices.activity),
        .actionTitle = "Cancel",
        .action = [&devices = devices] { devices.cancel(); },
        .hold = hold,
        .progress =
            (part ? ProgressBar(*part).frame(60) : Spinner().controlSize(ControlSize::small)).label("Progress")};
  }
};

// Builds the question from what would be lost. For five books of which two are only copies, the
// text says that 2 of these books aren't in the library; for a single book the number is left out.
Alert removalQuestion(DevicesModel& devices, const DevicesModel::Removal& removal) {
  const std::size_t count = removal.titles.size(), lost = removal.onlyCopies;
  const model::ConnectedDevice* const device = devices.find(removal.deviceID);
  const std::string which =
      count == 1 ? "This book isn't"
                 : std::to_string(lost) + (lost == 1 ? " of these books isn't" : " of these books aren't");
  std::string kept;
  if (lost) kept = " " + which + " in your library, so no copy is left.";
  // Appended and not chosen instead, because a removal can hold both sure only copies and doubtful
  // editions.
  if (removal.hasDoubtful)
    kept += count == 1 ? " It may be another edition than your library has, so this may be the only copy."
                       : " Some may be other editions than your library has, so these may be the only copies.";
  // Reached empty only when no book is an only copy and none is doubtful, so this promise isn't
  // made beside a warning.
  if (kept.empty()) kept = count == 1 ? " It stays in your library." : " They stay in your library.";
  // The button's action holds its own copy of the removal, as the alert's binding empties
  // pendingDelete whenever it is set. The reader may have left meanwhile, hence the name to fall
  // back on.
  return {.title = count == 1 ? "Remove this book from the reader?"
                              : "Remove " + std::to_string(count) + " books from the reader?",
          .message = std::string(count == 1 ? "The file is" : "The files are") + " deleted from the reader." + kept,
          .buttons = {{"Remove from " + (device ? device->name : "the reader"),
                       [&devices, removal] { devices.confirmDelete(removal); }, ButtonRole::destructive}}};
}

}  // namespace

View DeviceToastView(DevicesModel& devices) { return View(DeviceToast{devices}).tag("device-toast"); }

View withDeviceQuestions(const View& window, LibraryModel& library) {
  if (!devicesOf(library)) return window;
  DevicesModel& devices = *devicesOf(library);
  // Both alerts are open as long as their optional is set, and closing them empties it. Their
  // contents check the optional again, so that building them after it was emptied gives an empty
  // alert and not a bad dereference.
  return window
      .alert({[&devices] { return bool(devices.pendingDelete); },
              [&devices](bool) { devices.pendingDelete = std::nullopt; }},
             [&devices] { return devices.pendingDelete ? removalQuestion(devices, **devices.pendingDelete) : Alert{}; })
      .alert({[&devices] { return bool(devices.lastError); }, [&devices](bool) { devices.lastError = std::nullopt; }},
             [&devices] {
               return Alert{.title = "Device problem",
                            .message = devices.lastError ? readable(**devices.lastError) : ""};
             });
}

}  // namespace app
